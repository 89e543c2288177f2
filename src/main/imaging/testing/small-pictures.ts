import { blank, type Raster } from "../../../shared/pictures/raster.ts";

const COLOURS: Readonly<Record<string, readonly [number, number, number, number]>> = {
  ".": [0, 0, 0, 0],
  "#": [40, 40, 60, 255],
  R: [255, 0, 0, 255],
  G: [60, 160, 70, 255],
  B: [0, 0, 255, 255],
  W: [255, 255, 255, 255],
  K: [255, 0, 255, 255],
  S: [170, 0, 170, 255], // K in the shade
};

/** A picture from its rows, a letter a pixel. */
export function fromRows(...rows: string[]): Raster {
  const picture = blank(rows[0]?.length ?? 0, rows.length);
  picture.data.set(rows.flatMap((row) => [...row].flatMap((letter) => COLOURS[letter] as readonly number[])));
  return picture;
}

/** The rows again, for what has only these colours. Anything else is "?". */
export function toRows({ width, data }: Raster): string[] {
  const letters = Array.from({ length: data.length / 4 }, (_, i) => {
    const pixel = data.subarray(i * 4, i * 4 + 4);
    if (pixel[3] === 0) return ".";
    return Object.keys(COLOURS).find((letter) => COLOURS[letter]?.every((channel, c) => channel === pixel[c])) ?? "?";
  });
  return Array.from({ length: letters.length / width }, (_, y) => letters.slice(y * width, (y + 1) * width).join(""));
}

type Rect = [x: number, y: number, w: number, h: number, colour: string];

/** A clear picture with rectangles painted into it. */
export function fromRects(width: number, height: number, ...rects: Rect[]): Raster {
  const picture = blank(width, height);
  for (const [left, top, w, h, colour] of rects) {
    for (let y = top; y < top + h; y++) {
      for (let x = left; x < left + w; x++) picture.data.set(COLOURS[colour] ?? [], (y * width + x) * 4);
    }
  }
  return picture;
}
