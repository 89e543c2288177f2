import type { Design } from "../design/design.ts";
import type { Size, SpriteStyle } from "../design/records/primitives.ts";
import {
  type Ability,
  type AbilityKind,
  type MoveMode,
  ScaleContract,
  type ViewPreset,
} from "../design/records/scale-contract.ts";
import type { Camera } from "../design/records/style.ts";
import { SPRITE_STYLES } from "../look/styles.ts";
import { round4 } from "../numbers.ts";

/** The part of a style that decides its scale. */
export type ScaledStyle = { preset?: SpriteStyle; camera?: Camera; scale?: ScaleContract };

export type ResolvedAbility = Pick<Ability, "key" | "kind" | "air" | "unlock"> & { value: number };

export type ResolvedMovement = {
  mode: MoveMode;
  /** Cells. */
  jumpHeight: number;
  /** Cells covered by a running jump that lands at the height it started from. */
  jumpDistance: number;
  /** Cells per second. */
  runSpeed: number;
  /** Seconds to the top of a jump. */
  timeToApex: number;
  /** The longest fall, in cells, that levels may ask for. */
  maxDrop: number;
  /** Game px per second squared, downward. */
  gravity: number;
  /** The launch speed of a jump in game px per second: negative, since y grows downward. */
  jumpVelocity: number;
  abilities: ResolvedAbility[];
  profiles: { id: string; abilities: string[] }[];
};

export type ResolvedScale = {
  /** Game px per cell. */
  tile: number;
  /** The game's render resolution in game px. */
  viewport: Size;
  /** The window in which a pixel style's viewport is shown at a whole-number zoom; other styles fix none. */
  window: Size | null;
  /** The camera's zoom at the start: viewport px per game px of the world. */
  zoom: number;
  /** How many cells the screen shows; fractions are fine. */
  view: { cols: number; rows: number };
  /** The player's body in cells, and its board id when the contract names one. */
  player: { w: number; h: number; object?: string };
  movement: ResolvedMovement;
};

/** The rows of cells that each view asks for: 20, 30, 40 and 60 columns at 16:9. */
export const VIEW_ROWS: Readonly<Record<ViewPreset, number>> = {
  close: 11.25,
  medium: 16.875,
  wide: 22.5,
  vast: 33.75,
};

const DEFAULT_VIEW: Readonly<Record<Camera, ViewPreset>> = {
  "top-down": "close",
  isometric: "close",
  side: "medium",
  front: "close",
};

/** The player's body in cells. */
const PLAYER_DEFAULTS: Readonly<Record<Camera, { w: number; h: number }>> = {
  side: { w: 1, h: 2.5 },
  "top-down": { w: 1, h: 1.75 },
  isometric: { w: 1, h: 1.75 },
  front: { w: 2, h: 5 },
};

/** What an ability's number is when none is set; the kinds at 0 have no number. */
export const ABILITY_DEFAULT_VALUE: Readonly<Record<AbilityKind, number>> = {
  air_jump: 1,
  dash: 4,
  roll: 4,
  wall_jump: 4,
  glide: 3,
  slam: 2,
  wall_cling: 0,
  swim: 0,
  ledge_grab: 0,
  other: 0,
};

/** 7 is missing: it doesn't divide 1920 x 1080 into whole pixels. */
const PIXEL_ZOOMS: readonly number[] = [1, 2, 3, 4, 5, 6, 8];

const DEFAULT_CONTRACT: ScaleContract = ScaleContract.parse({});

const PIXEL_WINDOW = { width: 1920, height: 1080 };
const SMOOTH_VIEWPORT = { width: 1280, height: 720 };

type Screen = Pick<ResolvedScale, "tile" | "viewport" | "window" | "zoom">;

/** Every size and movement number that follows from a style. Cheap: ask again rather than keep a copy. */
export function resolveScale(style: ScaledStyle): ResolvedScale {
  const camera = style.camera ?? "top-down";
  const contract = style.scale ?? DEFAULT_CONTRACT;
  const rows = contract.viewRows ?? VIEW_ROWS[contract.view ?? DEFAULT_VIEW[camera]];
  const pixelTile = style.preset && SPRITE_STYLES[style.preset].pixel?.tile;
  const screen = pixelTile ? pixelScreen(rows, contract.tile ?? pixelTile) : smoothScreen(rows, contract.tile);

  const cell = screen.tile * screen.zoom;
  const { object, w = PLAYER_DEFAULTS[camera].w, h = PLAYER_DEFAULTS[camera].h } = contract.player;
  return {
    ...screen,
    view: { cols: screen.viewport.width / cell, rows: screen.viewport.height / cell },
    player: { w, h, ...(object && { object }) },
    movement: resolveMovement(contract.movement, camera, h, screen.tile),
  };
}

export function scaleOf(design: Pick<Design, "style">): ResolvedScale {
  return resolveScale(design.style);
}

/**
 * The part of the world that the screen shows, in game px. Texts and pages show these numbers as they are,
 * so what the division into cells and back leaves behind (809.9999999999999) is rounded away.
 */
export function viewPx(scale: Pick<ResolvedScale, "view" | "tile">): Size {
  return { width: round4(scale.view.cols * scale.tile), height: round4(scale.view.rows * scale.tile) };
}

/** Pixels stay square only at a whole-number zoom, so the rows asked for choose the nearest one. */
function pixelScreen(rows: number, tile: number): Screen {
  const distance = (zoom: number) => Math.abs(Math.log(PIXEL_WINDOW.height / zoom) - Math.log(rows * tile));
  const zoom = PIXEL_ZOOMS.reduce((best, next) => (distance(next) < distance(best) ? next : best));
  return {
    tile,
    viewport: { width: PIXEL_WINDOW.width / zoom, height: PIXEL_WINDOW.height / zoom },
    window: { ...PIXEL_WINDOW },
    zoom: 1,
  };
}

/** A tile of the user's own leaves the rows as asked for: the camera zooms instead. */
function smoothScreen(rows: number, tile: number | undefined): Screen {
  const { height } = SMOOTH_VIEWPORT;
  return {
    tile: tile ?? Math.round(height / rows),
    viewport: { ...SMOOTH_VIEWPORT },
    window: null,
    zoom: tile === undefined ? 1 : height / (rows * tile),
  };
}

function resolveMovement(
  movement: ScaleContract["movement"],
  camera: Camera,
  playerHeight: number,
  tile: number,
): ResolvedMovement {
  const mode = movement.mode ?? (camera === "side" ? "platformer" : "topdown");
  const jumps = mode === "platformer";
  const jumpHeight = movement.jumpHeight ?? (jumps ? round4(1.6 * playerHeight) : 0);
  const timeToApex = movement.timeToApex ?? 0.38;
  const jumpPx = jumpHeight * tile;
  return {
    mode,
    jumpHeight,
    jumpDistance: movement.jumpDistance ?? (jumps ? 6 : 0),
    runSpeed: movement.runSpeed ?? (jumps ? 8 : 5),
    timeToApex,
    maxDrop: movement.maxDrop ?? 15,
    gravity: (2 * jumpPx) / timeToApex ** 2,
    jumpVelocity: 0 - (2 * jumpPx) / timeToApex, // a plain minus would make -0 of no jump
    abilities: movement.abilities.map(({ key, kind, value, air, unlock }) => ({
      key,
      kind,
      value: value ?? ABILITY_DEFAULT_VALUE[kind],
      air,
      unlock,
    })),
    profiles: movement.profiles.map(({ id, abilities }) => ({ id, abilities: [...abilities] })),
  };
}
