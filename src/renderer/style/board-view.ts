/** How the moodboard is looked at: the part that is in sight, and what is where on it. */
import type { MoodPin } from "../../shared/design/records/style.ts";
import { gameFile } from "../../shared/games.ts";
import { type Box, type Size, USUAL_ASPECT } from "../../shared/look/moodboard.ts";
import { clamp } from "../../shared/numbers.ts";
import { readStored, writeStored } from "../window/stored.ts";

export type Point = { x: number; y: number };
/** Where the board's origin stands in its frame, in screen pixels, and how large the board is drawn. */
export type View = Point & { zoom: number };

export const MOOD_GRID = 20;
const MIN_ZOOM = 0.1;
const MAX_ZOOM = 4;
const MARGIN = 48;

/** A small copy tells a picture's shape, only the picture itself how many pixels it has. */
type Known = Size & { isWhole: boolean };

/** The sizes of pictures that have been on screen. A picture never changes, so they hold for good. */
const natural = new Map<string, Known>();

export function learnSize(image: string, size: Known): void {
  if (size.w > 0 && size.h > 0 && !natural.get(image)?.isWhole) natural.set(image, size);
}

export const sizeOf = (image: string) => natural.get(image);

/** Pictures have a shape only once they have come: whoever shows all of them waits for that. */
export async function learnShapes(gameId: string, pins: readonly Pick<MoodPin, "image">[]): Promise<void> {
  const unknown = pins.flatMap(({ image }) => (sizeOf(image.id) ? [] : [image.id]));
  await Promise.all(
    unknown.map(async (id) => {
      const picture = new Image();
      picture.src = gameFile(gameId, `images/${id}.thumb.png`);
      await picture.decode().catch(() => {}); // one that is missing has the usual shape
      learnSize(id, { w: picture.naturalWidth, h: picture.naturalHeight, isWhole: false });
    }),
  );
}

/** A pin's place and size. Its height follows its picture. */
export function pinBox({ x, y, w, image }: Pick<MoodPin, "x" | "y" | "w" | "image">): Box {
  const { w: width, h: height } = sizeOf(image.id) ?? { w: USUAL_ASPECT, h: 1 };
  return { x, y, w, h: (w * height) / width };
}

function boundsOf(boxes: readonly Box[]): Box | undefined {
  if (boxes.length === 0) return undefined;
  const x = Math.min(...boxes.map((box) => box.x));
  const y = Math.min(...boxes.map((box) => box.y));
  const right = Math.max(...boxes.map((box) => box.x + box.w));
  const bottom = Math.max(...boxes.map((box) => box.y + box.h));
  return { x, y, w: right - x, h: bottom - y };
}

/** The nearest line of the grid. */
export function snapTo(value: number, grid = MOOD_GRID): number {
  return Math.round(value / grid) * grid + 0; // never -0
}

export function toBoard(view: View, { x, y }: Point): Point {
  return { x: (x - view.x) / view.zoom, y: (y - view.y) / view.zoom };
}

const heldZoom = (zoom: number) => clamp(zoom, MIN_ZOOM, MAX_ZOOM);

/** Zooms, and leaves what is under a point of the frame where it is. */
export function zoomAt(view: View, factor: number, at: Point): View {
  const zoom = heldZoom(view.zoom * factor);
  const times = zoom / view.zoom;
  return { x: at.x - (at.x - view.x) * times, y: at.y - (at.y - view.y) * times, zoom };
}

/** Shows all the boxes in the middle of a frame, none larger than it is. */
export function fitView(boxes: readonly Box[], { w, h }: Size): View {
  const all = boundsOf(boxes);
  if (!all || w <= 0 || h <= 0) return { x: MARGIN, y: MARGIN, zoom: 1 };
  const zoom = heldZoom(Math.min((w - 2 * MARGIN) / Math.max(1, all.w), (h - 2 * MARGIN) / Math.max(1, all.h), 1));
  return { x: (w - all.w * zoom) / 2 - all.x * zoom, y: (h - all.h * zoom) / 2 - all.y * zoom, zoom };
}

/** The ids of the boxes that a rubber band between two points overlaps. */
export function picked(boxes: readonly (Box & { id: string })[], a: Point, b: Point): string[] {
  const [left, right] = [Math.min(a.x, b.x), Math.max(a.x, b.x)];
  const [top, bottom] = [Math.min(a.y, b.y), Math.max(a.y, b.y)];
  return boxes.filter(({ x, y, w, h }) => x < right && x + w > left && y < bottom && y + h > top).map(({ id }) => id);
}

const viewKey = (projectId: string) => `plumora.moodboard.view.${projectId}`;

export function loadView(projectId: string): View | undefined {
  try {
    const { x, y, zoom } = JSON.parse(readStored(viewKey(projectId)) ?? "{}");
    return Number.isFinite(x) && Number.isFinite(y) && zoom > 0 ? { x, y, zoom: heldZoom(zoom) } : undefined;
  } catch {
    return undefined; // as nothing stored
  }
}

export function saveView(projectId: string, { x, y, zoom }: View): void {
  writeStored(viewKey(projectId), JSON.stringify({ x, y, zoom }));
}

/** What a picture with clear parts stands on, so that it can be seen. */
export type Backing = "none" | "light" | "dark" | "mid";

const backings = new Map<string, Backing>();
const SAMPLE = 40;

/** Worked out once for each picture, from a small copy. */
export function backingFor(image: string, picture: HTMLImageElement): Backing {
  const known = backings.get(image) ?? readBacking(picture);
  backings.set(image, known);
  return known;
}

function readBacking(picture: HTMLImageElement): Backing {
  const pen = new OffscreenCanvas(SAMPLE, SAMPLE).getContext("2d", { willReadFrequently: true });
  if (!pen) return "mid";
  pen.drawImage(picture, 0, 0, SAMPLE, SAMPLE);
  return backingOf(pen.getImageData(0, 0, SAMPLE, SAMPLE).data);
}

export function backingOf(pixels: Uint8ClampedArray): Backing {
  let clear = 0;
  let solid = 0;
  let light = 0;
  for (let at = 0; at < pixels.length; at += 4) {
    const [red = 0, green = 0, blue = 0, alpha = 0] = pixels.subarray(at, at + 4);
    if (alpha < 200) clear++;
    if (alpha <= 40) continue;
    solid++;
    light += (0.2126 * red + 0.7152 * green + 0.0722 * blue) / 255;
  }
  if (clear < pixels.length / 4 / 20) return "none";
  return solid > 0 && light / solid < 0.5 ? "light" : "dark";
}
