import { slugKey } from "../../../shared/design/keys.ts";
import { sheetFor } from "../../../shared/design/node-facts.ts";
import type { Animation, AnimEvent, SheetCut } from "../../../shared/design/records/animation.ts";
import type { Facing } from "../../../shared/design/records/primitives.ts";
import type { Rig } from "../../../shared/design/records/rig.ts";
import { animationEvents, isUseAnimation, jumpPartOf, sheetHolds, sheetLoops } from "../../../shared/moves/presets.ts";
import { round2 } from "../../../shared/numbers.ts";
import { bounds, type Point, type Raster } from "../../../shared/pictures/raster.ts";
import { rigFacings, rigFor, scaleRig } from "../../../shared/rig/views.ts";
import { ownColours } from "../../imaging/cutout/background.ts";
import { CLIP_WHITE, clearGaps, largestPatch } from "../../imaging/cutout/gaps.ts";
import { decodePng } from "../../imaging/files.ts";
import { handFrames, shoulderOf } from "../../imaging/hands/hand-frames.ts";
import { bakeRig } from "../../imaging/rig/bake.ts";
import { sheetCells, sheetFrame } from "../../imaging/sheets/compose.ts";
import { spritePalette } from "../../imaging/sheets/palette.ts";
import type { ArtOrder } from "./art-order.ts";
import type { Pictures } from "./pictures.ts";

/** An animation seen from one side, as the game plays it. */
export type Run = {
  name: string;
  fps: number;
  loop: boolean;
  /** Its pictures, all of one size. */
  frames: readonly Raster[];
  /** Their normal maps, where they came with some. */
  normals?: readonly Raster[];
  /** The frames in the order in which they are shown, when it isn't their own. */
  order?: readonly number[];
  /** How long each frame is shown, as a multiple of its time. */
  holds?: readonly number[];
  /** The front hand in each frame, and the direction of its arm. */
  hands?: readonly (Point & { angle: number })[];
  events: readonly AnimEvent[];
  /** A held item follows the arm. */
  use: boolean;
  cut?: SheetCut;
  /** The row of each frame that stands on the ground. */
  feet?: number;
  /** The speed in game px per second at which it looks right. */
  pace?: number;
};

/** All animations of an object; none for one that is a still picture in the game. `painting` is its cut-out. */
export async function animationRuns(
  order: ArtOrder,
  pictures: Pictures,
  painting: Raster,
  still: Raster,
): Promise<Run[]> {
  const posed = await riggedRuns(order, pictures, still);
  const runs = posed.length > 0 ? posed : await drawnRuns(order, pictures, painting);
  if (runs.length === 0 && order.facings.length === 1) return [];
  return [...(await stillIdles(order, pictures, painting, runs)), ...runs];
}

/** Names that game code can write, each only once: the engine would keep the last of two equal ones. */
function playedNames(animations: readonly Animation[]): string[] {
  const taken = new Set<string>();
  return animations.map(({ name }) => {
    const played = slugKey(name, taken, "file");
    taken.add(played);
    return played;
  });
}

function facingName(name: string, facing: Facing, { facings }: ArtOrder): string {
  return facings.length > 1 ? `${name}_${facing}` : name;
}

async function drawnRuns(order: ArtOrder, pictures: Pictures, painting: Raster): Promise<Run[]> {
  const names = playedNames(order.animations);
  const isFilmed = order.animations.some((animation) =>
    order.facings.some((facing) => sheetFor(animation, facing)?.video),
  );
  const white = isFilmed ? { own: ownColours(painting), ownPatch: largestPatch(painting, CLIP_WHITE) } : {};
  const runs: Run[] = [];
  for (const [i, animation] of order.animations.entries()) {
    for (const facing of order.facings) {
      const sheet = sheetFor(animation, facing);
      const png = sheet && (await pictures.stored(sheet.id, "sheet"));
      if (!png) continue;
      const { frames: count, frameWidth, frameHeight, video, normal, hands, order: played, cut, feet } = sheet;
      const cellsOf = (picture: Raster) => {
        const fitting = Math.floor(picture.width / frameWidth) * Math.floor(picture.height / frameHeight);
        const cells = { sheet: picture, frames: count, frameWidth, frameHeight };
        return Array.from({ length: Math.min(count, fitting) }, (_, frame) => sheetFrame(cells, frame));
      };
      const picture = await decodePng(png);
      const drawn = cellsOf(picture);
      if (drawn.length === 0) continue;
      const frames = video ? drawn.map((frame) => clearGaps(frame, CLIP_WHITE, white)) : drawn;
      const normals = normal ? await pictures.stored(sheet.id, "normal").then((map) => map && decodePng(map)) : null;
      const steps = played?.filter((frame) => frame < frames.length) ?? [];
      const shown = steps.length > 0 ? steps : undefined;
      const holds = sheetHolds(animation, { frames: frames.length, video });
      const loop = sheetLoops(animation, sheet);
      const part = cut ?? (video ? jumpPartOf(animation.name) : undefined);
      const found = () =>
        handFrames(
          frames,
          frames.map(() => null),
          0,
          { loop },
        );
      runs.push({
        name: facingName(names[i] as string, facing, order),
        fps: animation.fps,
        loop,
        frames,
        ...(normals?.width === picture.width && normals.height === picture.height && { normals: cellsOf(normals) }),
        ...(shown && { order: shown }),
        ...(holds?.some((hold) => hold !== 1) && { holds }),
        ...(order.isEmptyHanded && { hands: hands?.length ? hands : found() }),
        events: animationEvents({ ...animation, frames: shown?.length ?? frames.length }),
        use: isUseAnimation(animation),
        ...(part && { cut: part }),
        feet: feet ?? (video ? filmedFeet(frames, part, shown) : undefined),
      });
    }
  }
  return runs;
}

/** The row below the lowest pixel; null for an empty picture. */
export function bottomOf(picture: Raster): number | null {
  const box = bounds(picture, 0);
  return box && box.y + box.h;
}

/**
 * Where the ground is in a film that doesn't say it: in a walk below the lowest foot, otherwise below the first picture
 * shown, from which a jump rises.
 */
function filmedFeet(frames: readonly Raster[], cut: SheetCut | undefined, order: readonly number[] = [0]): number {
  const looked = cut === "cycle" ? frames : frames.slice(order[0], (order[0] ?? 0) + 1);
  const bottoms = looked.flatMap((frame) => bottomOf(frame) ?? []);
  return bottoms.length > 0 ? Math.max(...bottoms) : (frames[0]?.height ?? 0);
}

/** A rig's moves as pictures, for pixel art and for views from above. Smooth side views move their rig in the game itself. */
async function riggedRuns(order: ArtOrder, pictures: Pictures, still: Raster): Promise<Run[]> {
  const { rig, isRigged, isPixelArt, facings, height, texels } = order;
  const isDirectional = facings.length > 1;
  if (!rig || !isRigged || !(isDirectional || isPixelArt)) return [];

  const names = order.animations.map(({ name }) => slugKey(name, new Set(), "file"));
  const loops = Object.fromEntries(order.animations.map(({ loop }, i) => [names[i], loop]));
  // Pixel art is drawn on its own pixels, so there the rig itself gets the size of the pictures.
  const drawnHeight = isPixelArt ? height * texels : height;
  const scaled = rig.height ? scaleRig(rig, drawnHeight / rig.height) : rig;
  const palette = isPixelArt ? spritePalette([still, ...(await viewsOf(order, pictures))]) : undefined;

  const runs: Run[] = [];
  for (const facing of isDirectional ? rigFacings(rig) : (["side"] as const)) {
    const side = rigFor(scaled, facing);
    const parts = await partPictures(side, pictures);
    if (parts.size === 0) continue;
    const wanted = new Set(["idle", "walk", ...names, ...(isDirectional ? [] : side.anims.map(({ name }) => name))]);
    const { feet, w, h, anims } = bakeRig(side, parts, [...wanted], {
      texel: texels,
      loops,
      ...(palette && { palette }),
    });
    const taken = new Set<string>();
    for (const { name, fps, loop, sheet, frames, hands, events, use, pace } of anims) {
      const played = /^[\w\- ]+$/.test(name) && !taken.has(name) ? name : slugKey(name, taken, "file");
      taken.add(played);
      runs.push({
        name: facingName(played, facing, order),
        ...{ fps, loop, events, use, feet },
        frames: sheetCells({ sheet, frames, frameWidth: w, frameHeight: h }),
        ...(order.isEmptyHanded && hands && { hands }),
        ...(pace && { pace: isPixelArt ? pace / texels : pace }),
      });
    }
  }
  return runs;
}

async function viewsOf({ image }: ArtOrder, pictures: Pictures): Promise<Raster[]> {
  const views = await Promise.all((["side", "up"] as const).map((facing) => pictures.decoded(image.id, facing)));
  return views.flatMap((view) => view ?? []);
}

/** The pictures of the parts that aren't copies of others, as far as they are drawn. */
export async function partPictures({ parts }: Pick<Rig, "parts">, pictures: Pictures): Promise<Map<string, Raster>> {
  const drawn = parts.flatMap(({ name, of, image }) => (image && of === undefined ? [{ name, id: image.id }] : []));
  const read = await Promise.all(drawn.map(async ({ name, id }) => [name, await pictures.decoded(id)] as const));
  return new Map(read.flatMap(([name, picture]) => (picture ? [[name, picture]] : [])));
}

/** Standing still, for every side that has no idle of its own. */
async function stillIdles(order: ArtOrder, pictures: Pictures, painting: Raster, runs: readonly Run[]): Promise<Run[]> {
  const { image } = order;
  const idles: Run[] = [];
  for (const facing of order.facings) {
    const name = facingName("idle", facing, order);
    if (runs.some((run) => run.name === name)) continue;
    const picture = facing === "down" ? painting : await pictures.decoded(image.id, facing);
    if (!picture) continue;
    const size = facing === "down" ? image.sprite : image.views?.[facing];
    const hand = order.isEmptyHanded ? size?.hand : undefined;
    idles.push({
      ...{ name, fps: 1, loop: true, frames: [picture], events: [], use: false },
      ...(hand && { hands: [{ ...hand, angle: armAngle(hand, picture) }] }),
    });
  }
  return idles;
}

function armAngle(hand: Point, figure: Raster): number {
  const shoulder = shoulderOf(figure);
  return round2((Math.atan2(hand.y - shoulder.y, hand.x - shoulder.x) * 180) / Math.PI);
}
