import { type Box, crop, type Raster, VISIBLE, wholeOf } from "../../../shared/pictures/raster.ts";

/** A box with some room around it, as far as the picture goes. */
export function withMargin(box: Box, margin: number, { width, height }: Pick<Raster, "width" | "height">): Box {
  const [x, y] = [Math.max(0, box.x - margin), Math.max(0, box.y - margin)];
  return { x, y, w: Math.min(width - x, box.w + 2 * margin), h: Math.min(height - y, box.h + 2 * margin) };
}

/**
 * One picture a box, with some margin. What belongs to another box's piece is cleared, where pieces reach into each other's
 * boxes; a blob belongs to the box that holds most of it.
 */
export function cutPieces(picture: Raster, boxes: readonly Box[], margin = 0): Raster[] {
  const blobs = labelBlobs(picture);
  const wider = boxes.map((box) => withMargin(box, margin, picture));
  return cutOwn(picture, wider, blobs.labels, blobOwners(picture, boxes, blobs));
}

/** A blob that one box holds so much of is that frame's alone. */
const HELD = 0.9;

/**
 * The frames of an animation, of which boxes were found. A sword that reaches over the next figure's feet stays whole, and
 * its frame grows to hold it. Figures that touch are one blob, and are cut where their boxes end.
 */
export function cutTouching(picture: Raster, boxes: readonly Box[]): Raster[] {
  const blobs = labelBlobs(picture);
  const owners = blobOwners(picture, boxes, blobs, HELD);
  const sides = boxes.map(({ x, y, w, h }) => ({ left: x, right: x + w, top: y, bottom: y + h }));
  forEachPixel(picture, wholeOf(picture), (pixel) => {
    const own = sides[owners[blobs.labels[pixel]!]!];
    if (!own) return;
    const x = pixel % picture.width;
    const y = (pixel - x) / picture.width;
    own.left = Math.min(own.left, x);
    own.right = Math.max(own.right, x + 1);
    own.top = Math.min(own.top, y);
    own.bottom = Math.max(own.bottom, y + 1);
  });
  const whole = sides.map(({ left, right, top, bottom }) => ({ x: left, y: top, w: right - left, h: bottom - top }));
  return cutOwn(picture, whole, blobs.labels, owners, boxes);
}

/** The box that each blob belongs to: the one that holds most of it, and at least this share. -1 when there is none. */
function blobOwners(picture: Raster, boxes: readonly Box[], { labels, sizes }: Blobs, least = 0): Int32Array {
  const shares = boxes.map((box) => {
    const inside = new Uint32Array(sizes.length);
    forEachPixel(picture, box, (pixel) => inside[labels[pixel]!]!++);
    return inside;
  });
  return Int32Array.from(sizes, (size, blob) => {
    const most = blob === 0 ? 0 : Math.max(...shares.map((inside) => inside[blob]!));
    return most === 0 || most < least * size ? -1 : shares.findIndex((inside) => inside[blob] === most);
  });
}

/** One picture a box, without the blobs of the others. Those that are nobody's reach no further than the `inner` boxes. */
function cutOwn(
  picture: Raster,
  boxes: readonly Box[],
  labels: Int32Array,
  owners: Int32Array,
  inner = boxes,
): Raster[] {
  return boxes.map((box, own) => {
    const piece = crop(picture, box);
    const { x, y, w, h } = inner[own]!;
    for (let row = 0, at = 0; row < box.h; row++) {
      for (let column = 0; column < box.w; column++, at += 4) {
        const [left, top] = [box.x + column, box.y + row];
        const owner = owners[labels[top * picture.width + left]!]!;
        const isInner = left >= x && left < x + w && top >= y && top < y + h;
        if (owner !== own && (owner !== -1 || !isInner)) piece.data.fill(0, at, at + 4);
      }
    }
    return piece;
  });
}

function forEachPixel({ width }: Raster, { x, y, w, h }: Box, visit: (pixel: number) => void): void {
  for (let row = y; row < y + h; row++) for (let column = x; column < x + w; column++) visit(row * width + column);
}

/** The blob that each pixel is part of, from 1 on, and how large they are. */
type Blobs = { labels: Int32Array; sizes: number[] };

/** Numbers the blobs of visible pixels that touch at a side or a corner. */
function labelBlobs({ width, height, data }: Raster): Blobs {
  const labels = new Int32Array(width * height);
  const queue = new Int32Array(width * height);
  const sizes = [0];
  for (let start = 0; start < labels.length; start++) {
    if (labels[start] !== 0 || data[start * 4 + 3]! <= VISIBLE) continue;
    const blob = sizes.length;
    labels[start] = blob;
    queue[0] = start;
    let end = 1;
    for (let next = 0; next < end; next++) {
      const x = queue[next]! % width;
      const y = (queue[next]! - x) / width;
      for (let row = Math.max(0, y - 1); row <= Math.min(height - 1, y + 1); row++) {
        for (let column = Math.max(0, x - 1); column <= Math.min(width - 1, x + 1); column++) {
          const pixel = row * width + column;
          if (labels[pixel] !== 0 || data[pixel * 4 + 3]! <= VISIBLE) continue;
          labels[pixel] = blob;
          queue[end++] = pixel;
        }
      }
    }
    sizes.push(end);
  }
  return { labels, sizes };
}
