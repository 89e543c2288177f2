/**
 * A picture in memory. Four bytes a pixel: red, green, blue and alpha, the colour not multiplied by the alpha. Rows run
 * from the top, pixels from the left, so pixel (x, y) has the index y × width + x and its bytes begin at four times that.
 * Operations give a new picture and leave the one they were given alone; those that paint into it say so.
 */
export type Raster = { width: number; height: number; data: Uint8Array };

/** Whole pixels: columns x to x + w - 1, rows y to y + h - 1. */
export type Box = { x: number; y: number; w: number; h: number };

export type Point = { x: number; y: number };

/** A pixel belongs to the figure from this alpha on, wherever nothing else is said. */
export const SOLID = 128;

/** Up to this alpha a pixel is left out where a figure is measured: a picture's last traces would make it too large. */
export const VISIBLE = 24;

/** A transparent picture. A side may be 0. */
export function blank(width: number, height: number): Raster {
  return { width, height, data: new Uint8Array(width * height * 4) };
}

/** An opaque picture of one colour; without a colour a transparent one. */
export function filledRaster(width: number, height: number, colour?: readonly [number, number, number]): Raster {
  const picture = blank(width, height);
  if (!colour) return picture;
  const pixel = new Uint32Array(Uint8Array.of(...colour, 255).buffer)[0] as number;
  new Uint32Array(picture.data.buffer).fill(pixel);
  return picture;
}

export function copyOf({ width, height, data }: Raster): Raster {
  return { width, height, data: data.slice() };
}

export function alpha(raster: Raster, x: number, y: number): number {
  return raster.data[(y * raster.width + x) * 4 + 3]!;
}

/** The box must lie inside the picture. */
export function crop(raster: Raster, box: Box): Raster {
  const out = blank(box.w, box.h);
  for (let y = 0; y < box.h; y++) {
    const from = ((box.y + y) * raster.width + box.x) * 4;
    out.data.set(raster.data.subarray(from, from + box.w * 4), y * box.w * 4);
  }
  return out;
}

/** Copies a picture's pixels, the clear ones too, into another at a place where it fits whole. */
export function paste(target: Raster, source: Raster, x: number, y: number): void {
  for (let row = 0; row < source.height; row++) {
    const from = row * source.width * 4;
    target.data.set(source.data.subarray(from, from + source.width * 4), ((y + row) * target.width + x) * 4);
  }
}

export function wholeOf({ width, height }: Raster): Box {
  return { x: 0, y: 0, w: width, h: height };
}

/** The smallest box around every pixel of the area whose alpha is above the threshold, or null when there is none. */
export function bounds(raster: Raster, above = VISIBLE, area: Box = wholeOf(raster)): Box | null {
  const { width, data } = raster;
  let [left, right, top, bottom] = [area.x + area.w, -1, -1, -1];
  for (let y = area.y; y < area.y + area.h; y++) {
    const row = y * width;
    let x = area.x;
    while (x < area.x + area.w && data[(row + x) * 4 + 3]! <= above) x++;
    if (x === area.x + area.w) continue;
    if (top < 0) top = y;
    bottom = y;
    left = Math.min(left, x);
    let last = area.x + area.w - 1;
    while (last > right && data[(row + last) * 4 + 3]! <= above) last--;
    right = Math.max(right, last);
  }
  return top < 0 ? null : { x: left, y: top, w: right - left + 1, h: bottom - top + 1 };
}

/** The smallest box around all of these; null without any. */
export function around(boxes: readonly Box[]): Box | null {
  if (boxes.length === 0) return null;
  const [x, y] = [Math.min(...boxes.map((box) => box.x)), Math.min(...boxes.map((box) => box.y))];
  const right = Math.max(...boxes.map((box) => box.x + box.w));
  const bottom = Math.max(...boxes.map((box) => box.y + box.h));
  return { x, y, w: right - x, h: bottom - y };
}

/** The box of a figure's solid pixels; null when there are none. */
export function opaqueBox(raster: Raster, area?: Box): Box | null {
  return bounds(raster, SOLID - 1, area);
}

/** How much of a picture is see-through, from 0 to 1. */
export function transparentShare({ width, height, data }: Raster): number {
  let clear = 0;
  for (let i = 3; i < data.length; i += 4) if (data[i]! < SOLID) clear++;
  return clear / Math.max(1, width * height);
}

/**
 * Spreads from the pixels that the queue begins with to their neighbours at the left, right, above and below, as long as
 * `accept` takes them. It is asked for every neighbour, and must refuse those it has taken. Gives how many pixels the queue
 * then holds; it must be as long as the picture.
 */
export function spread(
  { width, height }: Pick<Raster, "width" | "height">,
  queue: Int32Array,
  count: number,
  accept: (pixel: number, from: number) => boolean,
): number {
  const last = width * (height - 1);
  let end = count;
  for (let next = 0; next < end; next++) {
    const pixel = queue[next]!;
    const x = pixel % width;
    if (x > 0 && accept(pixel - 1, pixel)) queue[end++] = pixel - 1;
    if (x < width - 1 && accept(pixel + 1, pixel)) queue[end++] = pixel + 1;
    if (pixel >= width && accept(pixel - width, pixel)) queue[end++] = pixel - width;
    if (pixel < last && accept(pixel + width, pixel)) queue[end++] = pixel + width;
  }
  return end;
}
