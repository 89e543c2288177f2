import { clamp } from "../../../shared/numbers.ts";
import { blank, copyOf, type Raster, SOLID } from "../../../shared/pictures/raster.ts";

/**
 * An opaque picture: what was clear gets the colour of the nearest solid pixel in its row or column. Four sweeps carry the
 * last solid pixel along; a search from every clear one takes many seconds.
 */
export function fillTransparent(picture: Raster): Raster {
  const { width, height } = picture;
  const out = copyOf(picture);
  const nearest = new Int32Array(width * height).fill(-1);
  const away = new Int32Array(width * height).fill(Math.max(width, height));
  const isSolid = (pixel: number) => picture.data[pixel * 4 + 3]! >= SOLID;
  const sweep = (lines: number, length: number, pixelAt: (line: number, i: number) => number) => {
    for (let line = 0; line < lines; line++) {
      let last = -1;
      for (let i = 0; i < length; i++) {
        const pixel = pixelAt(line, i);
        if (isSolid(pixel)) last = i;
        else if (last >= 0 && i - last < away[pixel]!) {
          away[pixel] = i - last;
          nearest[pixel] = pixelAt(line, last);
        }
      }
    }
  };
  // In this order, since of several as near the first one counts: above, below, left, right.
  sweep(width, height, (x, i) => i * width + x);
  sweep(width, height, (x, i) => (height - 1 - i) * width + x);
  sweep(height, width, (y, i) => y * width + i);
  sweep(height, width, (y, i) => y * width + width - 1 - i);
  for (let pixel = 0; pixel < nearest.length; pixel++) {
    const [to, from] = [pixel * 4, nearest[pixel]! * 4];
    for (let c = 0; from >= 0 && c < 3; c++) out.data[to + c] = picture.data[from + c]!;
    out.data[to + 3] = 255;
  }
  return out;
}

/**
 * A texture that repeats without a seam. Towards the left and right edges it fades into a copy moved by half its width, so
 * that the edges show neighbours; then the same upright. Both at once would bring the copy's own seam along.
 */
export function makeSeamless(picture: Raster, band = 0.12): Raster {
  return fadeEdges(fadeEdges(evenlyLit(picture), band, true), band, false);
}

/** A texture without the light that falls on it from one side: repeated, it would look like a row of pillars. */
function evenlyLit(picture: Raster): Raster {
  const { width, height } = picture;
  const out = copyOf(picture);
  const sums = [0, 1, 2].map(() => ({ across: 0, down: 0 }));
  const [middleX, middleY] = [(width - 1) / 2, (height - 1) / 2];
  const forEach = (visit: (at: number, x: number, y: number) => void) => {
    for (let i = 0; i < width * height; i++) visit(i * 4, (i % width) - middleX, Math.floor(i / width) - middleY);
  };
  forEach((at, x, y) => {
    sums.forEach((sum, c) => {
      sum.across += out.data[at + c]! * x;
      sum.down += out.data[at + c]! * y;
    });
  });
  // The slopes of the plane that comes nearest to each channel.
  const spread = (side: number, other: number) => Math.max(1, (other * side * (side * side - 1)) / 12);
  const slopes = sums.map(
    ({ across, down }) => [across / spread(width, height), down / spread(height, width)] as const,
  );
  forEach((at, x, y) => {
    slopes.forEach(([across, down], c) => {
      out.data[at + c] = clamp(Math.round(out.data[at + c]! - across * x - down * y), 0, 255);
    });
  });
  return out;
}

function fadeEdges({ width, height, data }: Raster, band: number, isAcross: boolean): Raster {
  const out = blank(width, height);
  const size = isAcross ? width : height;
  const half = Math.floor(size / 2);
  const wide = Math.max(1, size * band);
  for (let y = 0, at = 0; y < height; y++) {
    for (let x = 0; x < width; x++, at += 4) {
      const place = isAcross ? x : y;
      const own = Math.min(1, Math.min(place, size - 1 - place) / wide);
      const moved = (place + half) % size;
      const partner = (isAcross ? y * width + moved : moved * width + x) * 4;
      for (let c = 0; c < 4; c++) out.data[at + c] = Math.round(data[at + c]! * own + data[partner + c]! * (1 - own));
    }
  }
  return out;
}
