/** What a game takes over from a reference, as edits and as a sentence for each. The user tunes it later. */
import type { Design, MechanicNumber } from "../design/design.ts";
import { slugKey, tuningKey } from "../design/keys.ts";
import type { Ability } from "../design/records/scale-contract.ts";
import { uiThemeText } from "../design/records/ui-theme.ts";
import type { Edit } from "../edits/edit.ts";
import { clamp, round1 } from "../numbers.ts";
import { resolveScale } from "../scale/resolve.ts";
import type { GameReference, Support } from "./reference.ts";
import { REFERENCE_LOOK, referenceGaps } from "./references.ts";

/**
 * The cap applies after repeats are removed, so a colour shared by several roles counts once.
 */
const MOST_COLOURS = 24;

type Applied = { edits: Edit[]; applied: string[] };

/** A reference's movement in a game's own cells. */
type MovementChange = {
  movement: { [field: string]: unknown };
  words: string;
  feel: { edit: Edit; words: string } | undefined;
};

/** The whole look and feel: style, scale, movement and the controller's numbers. */
export function referenceEdits(design: Design, ref: GameReference): Applied & { gaps: Support[] } {
  const { look, angle, movement, camera, ui } = ref;
  // A Set keeps the order of first sight, so when the cap cuts, the colours of the last palette
  // roles are the ones to go.
  const palette = [...new Set(look.palette.flatMap(({ colors }) => colors))].slice(0, MOST_COLOURS);
  const edits: Edit[] = [
    {
      type: "style.set",
      preset: look.preset,
      camera: angle,
      direction: withLook(design.style.direction, look.direction),
      palette,
      reference: ref.id,
      ...(ui.theme && { ui: ui.theme }),
    },
  ];
  const theme = ui.theme ? `; the UI in ${uiThemeText(ui.theme)}` : "";
  const applied = [`Style: ${look.preset}, ${angle} view, its art direction and ${palette.length} colours${theme}.`];

  // Rows on screen are worked out from the camera's height, so a reference that lacks either this
  // or a movement gives the style edit alone.
  if (movement && camera.height) {
    // The edits aren't applied yet, so the scale has to be resolved against the style as it will
    // be, with the new preset and camera.
    const style = { ...design.style, preset: look.preset, camera: angle };
    // A pixel reference gives the player's height directly: 24 px on 16 px tiles is 1.5 cells.
    // Others take what the new style resolves to.
    const cells = look.pixel ? round1(look.pixel.playerHeight / look.pixel.tile) : resolveScale(style).player.h;
    const tile = look.pixel ? { tile: look.pixel.tile } : {};
    // The camera's height is in player heights, so 8 of them with a player of 1.5 cells make 12
    // rows.
    const viewRows = clamp(Math.round(camera.height.value * cells), 6, 80);
    // Resolved a second time, now with the new rows and tile, because the movement needs the final
    // px of a cell and the sentence needs the rows that really show.
    const after = resolveScale({ ...style, scale: { ...style.scale, ...tile, viewRows } });
    const change = movementOf(design, ref, cells, after.tile) as MovementChange; // it has a movement
    edits.push({
      type: "style.scale",
      patch: { ...tile, viewRows, player: { h: cells }, movement: change.movement },
    });
    const size = look.pixel ? `${look.pixel.tile} px tiles, ` : "";
    const shown =
      Math.abs(after.view.rows - viewRows) > 0.3
        ? ` (the screen shows ${round1(after.view.rows)} at a whole-number scale)`
        : "";
    applied.push(`Scale: ${size}the player ${cells} cells tall, ${viewRows} rows on screen${shown}; ${change.words}.`);
    addFeel({ edits, applied }, change);
  }
  applied.push(
    "Its systems, HUD, camera and game feel are for the game's code: get_reference has them, and the wiki the rest.",
  );
  return { edits, applied, gaps: referenceGaps(ref) };
}

/** The movement alone, for a game that keeps its own look and scale. */
export function referenceMovementEdits(design: Design, ref: GameReference): Applied {
  // The design's current scale is the measure here, and the patch below holds movement only, so
  // the player's height, tile and rows stay as they are.
  const { player, tile } = resolveScale(design.style);
  const change = movementOf(design, ref, player.h, tile);
  if (!change) {
    const why = `${ref.name} has no movement to take (the player doesn't move through a world).`;
    return { edits: [], applied: [why] };
  }
  const result: Applied = {
    edits: [{ type: "style.scale", patch: { movement: change.movement } }],
    applied: [
      `Movement, in this game's cells (the player ${player.h} cells tall, ${tile} px a cell): ${change.words}.`,
    ],
  };
  addFeel(result, change);
  return result;
}

/** `playerCells` is the player's height in cells, `tile` the game px of one. */
function movementOf(design: Design, ref: GameReference, playerCells: number, tile: number): MovementChange | undefined {
  if (!ref.movement) return undefined;
  const { run, jumpHeight, jumpDistance, timeToApex, abilities } = ref.movement;
  // Reference distances are in player heights: a jump of 3 with a player of 1.5 cells is 4.5
  // cells.
  const inCells = (heights: number) => round1(heights * playerCells);
  const moves = abilities.map(({ name, value }) => {
    return `${name.toLowerCase()}${value ? ` ${inCells(value.value)} cells` : ""}`;
  });
  const top = timeToApex ? ` (${timeToApex.value} s to the top)` : "";
  const [speed, height, distance] = [run, jumpHeight, jumpDistance].map(({ value }) => inCells(value)) as [
    number,
    number,
    number,
  ];
  return {
    movement: {
      runSpeed: clamp(speed, 0.5, 60),
      jumpHeight: clamp(height, 0.5, 40),
      jumpDistance: clamp(distance, 0.5, 60),
      ...(timeToApex && { timeToApex: clamp(timeToApex.value, 0.1, 1.5) }),
      abilities: mergedAbilities(design.style.scale.movement.abilities, abilities, inCells),
    },
    words: `run ${speed} cells/s, jumps ${height} high and ${distance} far${top}; ${moves.join(", ")}`,
    feel: feelOf(design, ref, playerCells * tile),
  };
}

type ReferenceAbility = NonNullable<GameReference["movement"]>["abilities"][number];

/** The game's own abilities with the reference's distances, then those that it lacks. */
function mergedAbilities(
  own: readonly Ability[],
  theirs: readonly ReferenceAbility[],
  inCells: (heights: number) => number,
): Ability[] {
  // Gives undefined for an ability without a distance, and spreading that adds no field, so a
  // value already there survives.
  const distance = (ability: ReferenceAbility | undefined) =>
    ability?.value && { value: clamp(inCells(ability.value.value), 0.5, 40) };
  // Own abilities keep their key, name and unlock; only the value changes. The search skips
  // entries without a distance, so a later one of the same kind can still supply it. "other" names
  // no particular move and is never matched.
  const merged = own.map((ability) => ({
    ...ability,
    ...(ability.kind !== "other" && distance(theirs.find(({ kind, value }) => kind === ability.kind && value))),
  }));
  for (const ability of theirs) {
    const { kind, name } = ability;
    // The check reads the growing list, so a second reference ability of the same kind is left out
    // too, while each "other" is added.
    if (kind !== "other" && merged.some((one) => one.kind === kind)) continue;
    // The taken keys are gathered anew each time round, so that they include those just added.
    const key = slugKey(name, new Set(merged.map((one) => one.key)), "key", kind);
    merged.push({ key, kind, name: name.slice(0, 40), air: true, unlock: "", ...distance(ability) });
  }
  return merged;
}

/** The controller's tuning numbers, laid over those of the game's Movement mechanic. */
function feelOf(design: Design, ref: GameReference, playerPx: number): MovementChange["feel"] {
  // A reference without movement and one with an empty feel list end alike: no mechanic edit and
  // no sentence.
  const feel = ref.movement?.feel ?? [];
  if (feel.length === 0) return undefined;
  const found = design.mechanics.find(({ name }) => tuningKey(name) === "movement");
  // Starting from the game's numbers keeps those that the reference doesn't mention. A key that
  // both have is overwritten in its old place, and new keys go to the end.
  const numbers = new Map<string, MechanicNumber>(found?.numbers.map((number) => [number.key, number]));
  const words = feel.map(({ key, value, unit, note }) => {
    const px = unit === "ph";
    // Player heights become whole px: 0.5 for a player of 1.5 cells at 16 px is 12 px. Seconds and
    // multipliers pass through unchanged.
    const own = px ? Math.round(value * playerPx) : value;
    numbers.set(key, { key, value: own, unit: px ? "px" : unit === "s" ? "s" : "", note: note.slice(0, 200) });
    return unit === "x" ? `${key} ×${own}` : `${key} ${own} ${px ? "px" : "s"}`;
  });
  // With a mechanic found, its id and name go back into the edit, and its description too unless
  // that is empty.
  return {
    edit: {
      type: "mechanic.upsert",
      ...(found && { id: found.id }),
      name: found?.name ?? "Movement",
      description:
        found?.description ||
        `How the player's controller feels, like ${ref.name}'s: the game's movement code uses these numbers.`,
      numbers: [...numbers.values()],
    },
    words: `Feel (the Movement mechanic): ${words.join(", ")}.`,
  };
}

/**
 * Pushes into the caller's own arrays, so it has to run after the scale edit and its sentence are
 * in place to come behind them.
 */
function addFeel({ edits, applied }: Applied, { feel }: MovementChange): void {
  if (!feel) return;
  edits.push(feel.edit);
  applied.push(feel.words);
}

/** The game's own notes with the reference's art direction behind them, once. */
function withLook(notes: string, direction: string): string {
  const own = notes.trim();
  // Taking the same reference again finds its direction already in the notes and doesn't add it
  // twice.
  if (own.includes(direction)) return own;
  const look = `${REFERENCE_LOOK} ${direction}`;
  return own ? `${own}\n\n${look}` : look;
}
