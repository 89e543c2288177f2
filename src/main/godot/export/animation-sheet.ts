/*
 * Lays the frames of an object's runs into equal cells, packs the cells into sheets and writes
 * those with a Godot resource that names the animations. One layout is worked out from all runs
 * first, and the places in the sheets, the painted strips, the hand positions and the ground
 * height all rest on it. Each run is then painted as one long strip, from which its cells are cut
 * into the sheet that is open at the time. Sheets are filled and written one after another, so
 * runs and frames must be painted in the order in which their places were given out.
 */
import { blank, crop, type Point, paste, type Raster } from "../../../shared/pictures/raster.ts";
import { decodePng, encodePng } from "../../imaging/files.ts";
import { fitTo } from "../../imaging/light/look.ts";
import { lightMapCells } from "../../imaging/light/normal-map.ts";
import { figureBoxes, LIGHT_TAKEN_OUT, neutralize } from "../../imaging/light/painted-light.ts";
import type { GodotValue } from "../project/values.ts";
import { gd } from "../project/values.ts";
import { animationRuns, bottomOf, type Run } from "./animation-runs.ts";
import type { ObjectPicture } from "./object-art.ts";
import { packedFloat32, packedVector3, type SheetPicture, spriteFramesResource } from "./resource-text.ts";

/** What is known of an object's animations in the game. */
export type FramesRecord = {
  path: string;
  frameWidth: number;
  frameHeight: number;
  anchor: "bottom" | "center";
  /** It has every animation from three sides. */
  directional: boolean;
  /**
   * `frames` counts the steps that are shown, with repeats, while `holds` has one entry for each
   * drawn frame.
   */
  animations: { name: string; frames: number; fps: number; loop: boolean; holds?: number[]; pace?: number }[];
  sockets: string[];
  events: boolean;
  useAnimations: string[];
  /** How far the feet stand above the lower edge of a frame, when something hangs below them. */
  ground?: number;
};

/** Graphics cards take no larger picture, or only some do. */
const MOST_PIXELS = 8192;

/** Equal cells in which all frames of an object have their feet on one line, or their middles on one point. */
type Layout = {
  w: number;
  h: number;
  /** The row of a cell that stands on the ground. */
  feet: number;
  /** By run, where its frames lie in their cells. */
  offsets: Point[];
};

function layoutOf(runs: readonly Run[], anchor: "bottom" | "center"): Layout {
  const sizes = runs.map(({ frames }) => ({ w: frames[0]?.width ?? 1, h: frames[0]?.height ?? 1 }));
  const widest = Math.max(...sizes.map(({ w }) => w));
  // An even width keeps the middle of a cell on a whole pixel, from which hands are measured: 33
  // becomes 34, and a frame 21 wide then starts at x 6.
  const cellWidth = widest + (widest % 2);
  const x = (w: number) => Math.floor((cellWidth - w) / 2);
  if (anchor === "center") {
    const cellHeight = Math.max(...sizes.map(({ h }) => h));
    const offsets = sizes.map(({ w, h }) => ({ x: x(w), y: Math.floor((cellHeight - h) / 2) }));
    return { w: cellWidth, h: cellHeight, feet: cellHeight, offsets };
  }
  // Feet can't lie below their own frame, or the height left under them would be negative.
  const feet = runs.map((run, i) => Math.min(feetOf(run), sizes[i]?.h ?? 1));
  const line = Math.max(...feet);
  const below = Math.max(...sizes.map(({ h }, i) => h - (feet[i] ?? h)));
  const offsets = sizes.map(({ w }, i) => ({ x: x(w), y: line - (feet[i] ?? line) }));
  return { w: cellWidth, h: line + below, feet: line, offsets };
}

/** Drawn frames don't say where the ground is: the highest of them stands on it, and others may hang lower. */
function feetOf({ feet, frames }: Run): number {
  if (feet !== undefined) return feet;
  // Empty frames have no bottom and don't count. If all are empty, the lower edge of the first
  // frame is the ground.
  const bottoms = frames.flatMap((frame) => bottomOf(frame) ?? []);
  return bottoms.length > 0 ? Math.min(...bottoms) : (frames[0]?.height ?? 1);
}

type Place = { sheet: number; x: number; y: number };

/** Every frame's place in as few pictures as there can be. Each run begins a row. */
function placesOf(
  runs: readonly Run[],
  { w, h }: Layout,
): { places: Place[][]; sheets: { width: number; height: number }[] } {
  const longest = Math.max(...runs.map(({ frames }) => frames.length));
  // At least one column remains even if a single cell is wider than the limit, since the column
  // count is divided by below. Cells 1000 wide fit 8 to a row, so a run of 20 frames takes 3 rows.
  const columns = Math.max(1, Math.min(longest, Math.floor(MOST_PIXELS / w)));
  const rowsEach = Math.max(1, Math.floor(MOST_PIXELS / h));
  let rows = 0;
  const places = runs.map(({ frames }) => {
    const first = rows;
    rows += Math.ceil(frames.length / columns);
    return frames.map((_, i) => {
      const row = first + Math.floor(i / columns);
      // Rows are counted through all sheets and split here: with 8 rows to a sheet, row 9 is the
      // second row of sheet 1.
      return { sheet: Math.floor(row / rowsEach), x: (i % columns) * w, y: (row % rowsEach) * h };
    });
  });
  // The last sheet is only as high as the rows left for it: 11 rows at 8 each make sheets of 8 and
  // 3.
  const sheets = Array.from({ length: Math.ceil(rows / rowsEach) }, (_, sheet) => ({
    width: columns * w,
    height: Math.min(rowsEach, rows - sheet * rowsEach) * h,
  }));
  return { places, sheets };
}

/** Makes an object's frame sheets and the resource that names their animations. Null for a still picture. */
export async function exportAnimations(object: ObjectPicture): Promise<FramesRecord | null> {
  const { order, files, pictures, painting, still } = object;
  const runs = await animationRuns(order, pictures, painting, still);
  // The layout takes maxima over the runs, which have no sensible value for an empty list.
  if (runs.length === 0) return null;
  const layout = layoutOf(runs, order.anchor);
  const { places, sheets } = placesOf(runs, layout);
  const base = `assets/${order.key}`;

  const written: SheetPicture[] = [];
  let open: { colours: Raster; normals: Raster } | null = null;
  // Writes the open sheet and adds it to `written`, whose length is therefore the index of the
  // sheet that is still open. It leaves `open` set, so the caller has to replace it or be done.
  const close = async () => {
    if (!open) return;
    const name = written.length === 0 ? "frames" : `frames_${written.length + 1}`;
    if (order.isLit) await files.write(`${base}.${name}.normal.png`, await encodePng(open.normals));
    await files.write(`${base}.${name}.png`, await encodePng(open.colours));
    const path = `res://${base}.${name}`;
    written.push({ path: `${path}.png`, ...(order.isLit && { normal: `${path}.normal.png` }) });
  };
  for (const [i, run] of runs.entries()) {
    const { colours, normals } = await paintedStrip(object, run, layout, layout.offsets[i] as Point);
    for (const [frame, { sheet, x, y }] of (places[i] ?? []).entries()) {
      // A frame whose sheet number is above the count of written ones belongs to the next sheet.
      // At the first frame nothing is open, and closing does nothing.
      if (!open || sheet > written.length) {
        await close();
        const { width, height } = sheets[sheet] as (typeof sheets)[number];
        open = { colours: blank(width, height), normals: order.isLit ? blank(width, height) : blank(0, 0) };
      }
      const cell = { x: frame * layout.w, y: 0, w: layout.w, h: layout.h };
      paste(open.colours, crop(colours, cell), x, y);
      if (normals) paste(open.normals, crop(normals, cell), x, y);
    }
  }
  // The loop closes a sheet only when another begins, so the last one is written here.
  await close();

  const ground = order.anchor === "bottom" ? layout.h - layout.feet : 0;
  const animations = runs.map(({ name, fps, loop, frames, order: shown, holds }, i) => {
    // A frame shown twice is stored once: the order 0, 1, 2, 1 gives four regions over three
    // cells, and each step takes the hold of its frame.
    const steps = shown ?? frames.map((_, frame) => frame);
    const regions = steps.map((frame) => ({ ...(places[i]?.[frame] as Place), w: layout.w, h: layout.h }));
    return { name, fps, loop, frames: regions, ...(holds && { durations: steps.map((frame) => holds[frame]) }) };
  });
  await files.write(
    `${base}.tres`,
    spriteFramesResource(written, animations, framesMeta(object, runs, layout, ground)),
  );

  return {
    path: `res://${base}.tres`,
    frameWidth: layout.w,
    frameHeight: layout.h,
    anchor: order.anchor,
    directional: order.facings.length > 1,
    animations: runs.map(({ name, fps, loop, frames, order: shown, holds, pace }) => ({
      ...{ name, frames: (shown ?? frames).length, fps, loop },
      ...(holds && { holds: frames.map((_, frame) => holds[frame] ?? 1) }),
      ...(pace !== undefined && { pace }),
    })),
    sockets: runs.some(({ hands }) => hands) ? ["hand"] : [],
    events: runs.some(({ events }) => events.length > 0),
    useAnimations: runs.filter(({ use }) => use).map(({ name }) => name),
    ...(ground > 0 && { ground }),
  };
}

/** A run's frames side by side in their cells, as the game shows them, and their normal map when it lights them. */
async function paintedStrip(
  { order, pictures, source, still, light, side, bevel, look }: ObjectPicture,
  run: Run,
  { w, h }: Layout,
  offset: Point,
): Promise<{ colours: Raster; normals: Raster | null }> {
  const strip = (frames: readonly Raster[]) => {
    const row = blank(w * frames.length, h);
    frames.forEach((frame, i) => {
      paste(row, frame, i * w + offset.x, offset.y);
    });
    return row;
  };
  const drawn = strip(run.frames);
  const size = `${w}x${h}`;
  // A function, so that the painted light is taken out only when a derived picture has to be made.
  const flat = () => (light ? neutralize(drawn, light, LIGHT_TAKEN_OUT, figureBoxes(drawn, w, h)) : drawn);
  const unlit = light ? [`unlit${LIGHT_TAKEN_OUT}`] : [];
  let colours = drawn;
  // Fitting starts from the unlit strip, so both steps end in one derived picture. With neither a
  // share nor a light the strip stays as drawn.
  if (order.share > 0) {
    const from = ["fit-frames", drawn.data, size, source, JSON.stringify(look), `${order.share}`, ...unlit];
    colours = await decodePng(await pictures.derived(from, () => fitTo(flat(), look.target, order.share, still)));
  } else if (light) {
    colours = await decodePng(await pictures.derived(["unlit-frames", drawn.data, size, source, ...unlit], flat));
  }
  if (!order.isLit) return { colours, normals: null };

  const own = run.normals && strip(run.normals);
  const map = () => {
    const normals = lightMapCells(drawn, w, h, bevel, side);
    // Where the run's own normal map isn't fully transparent, its pixels replace the computed
    // ones. Both strips use the same offsets, so equal positions mean the same pixel.
    for (let at = 0; own && at < own.data.length; at += 4) {
      if (own.data[at + 3] !== 0) normals.data.set(own.data.subarray(at, at + 4), at);
    }
    return normals;
  };
  // The map follows from the drawn strip, not from the fitted colours, so another look doesn't
  // change this key.
  const from = ["form-frames", drawn.data, `${bevel}`, size, JSON.stringify(side), ...(own ? [own.data] : [])];
  return { colours, normals: await decodePng(await pictures.derived(from, map)) };
}

/** What game code reads of an object's animations besides their frames. */
function framesMeta(
  { order }: ObjectPicture,
  runs: readonly Run[],
  { w, h, feet, offsets }: Layout,
  ground: number,
): Record<string, GodotValue> {
  // Gathers one value per run under the run's name and leaves out runs without one. If none has a
  // value the result is null, and the entry is dropped at the end.
  const named = (of: (run: Run, place: number) => GodotValue | undefined) => {
    const values = runs.flatMap((run, i) => {
      const value = of(run, i);
      return value === undefined ? [] : [[run.name, value] as const];
    });
    return values.length > 0 ? Object.fromEntries(values) : null;
  };
  const hand = named(({ hands, frames, order: shown }, i) => {
    if (!hands) return undefined;
    const offset = offsets[i] as Point;
    const origin = order.anchor === "center" ? h / 2 : feet;
    const steps = shown ?? frames.map((_, frame) => frame);
    // Each shown step gives x from the middle of the cell, y from the ground line or the cell's
    // centre, and the arm's angle. In a cell 64 wide with feet at 50, a hand at 30, 20 with offset
    // 8, 14 comes to 6, -16; negative y is above the ground.
    return packedVector3(
      steps.map((frame) => {
        // Frames beyond the end of the list keep the last known hand, so the list must hold at
        // least one.
        const { x, y, angle } = (hands[frame] ?? hands.at(-1)) as (typeof hands)[number];
        return [x + offset.x - w / 2, y + offset.y - origin, angle];
      }),
    );
  });
  const used = runs.filter(({ use }) => use).map(({ name }) => name);
  const metadata: Record<string, GodotValue> = {
    sockets: hand && { hand },
    events: named(({ events }) =>
      events.length === 0 ? undefined : events.map(({ frame, type, name }) => ({ frame, type, ...(name && { name }) })),
    ),
    use_animations: used.length > 0 ? gd.strings(used) : null,
    holds: named(({ holds, frames }) => holds && packedFloat32(frames.map((_, frame) => holds[frame] ?? 1))),
    paces: named(({ pace }) => pace),
    cuts: named(({ cut }) => cut),
    ground: ground > 0 ? ground : null,
    hands: order.kind === "character" && !order.isEmptyHanded ? "drawn" : null,
  };
  return Object.fromEntries(Object.entries(metadata).filter(([, value]) => value !== null));
}
