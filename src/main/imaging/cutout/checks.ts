import { alpha, type Raster, SOLID } from "../../../shared/pictures/raster.ts";

/** The longest side of the coarse grid that figures are counted on. */
const GRID = 190;

/**
 * How many figures a cut-out holds that are at least this share of the tallest one's height: a picture of one character
 * should hold one.
 */
export function figuresIn(cutOut: Raster, least = 0.5): number {
  return countTall(cutOut, (pixel) => cutOut.data[pixel * 4 + 3]! >= SOLID, least);
}

/** The same for whatever is taken for a figure. */
function countTall(
  { width, height }: Pick<Raster, "width" | "height">,
  isFigure: (pixel: number) => boolean,
  least = 0.5,
): number {
  const step = Math.max(1, Math.ceil(Math.max(width, height) / GRID));
  const [columns, rows] = [Math.ceil(width / step), Math.ceil(height / step)];
  const isSolid = new Uint8Array(columns * rows);
  for (let y = 0; y < height; y++) {
    const row = Math.floor(y / step) * columns;
    for (let column = 0; column < columns; column++) {
      if (isSolid[row + column] === 1) continue;
      const end = y * width + Math.min(width, (column + 1) * step);
      let pixel = y * width + column * step;
      while (pixel < end && !isFigure(pixel)) pixel++;
      if (pixel < end) isSolid[row + column] = 1;
    }
  }
  const heights: number[] = [];
  for (let start = 0; start < isSolid.length; start++) {
    if (isSolid[start] === 0) continue;
    isSolid[start] = 0;
    const cells = [start];
    let bottom = 0;
    for (let cell = cells.pop(); cell !== undefined; cell = cells.pop()) {
      const x = cell % columns;
      const y = (cell - x) / columns;
      bottom = Math.max(bottom, y);
      for (let row = Math.max(0, y - 1); row <= Math.min(rows - 1, y + 1); row++) {
        for (let column = Math.max(0, x - 1); column <= Math.min(columns - 1, x + 1); column++) {
          const other = row * columns + column;
          if (isSolid[other] === 0) continue;
          isSolid[other] = 0;
          cells.push(other);
        }
      }
    }
    heights.push(bottom - Math.floor(start / columns) + 1); // the first cell met lies in the highest row
  }
  const tallest = Math.max(0, ...heights);
  return heights.filter((own) => own >= least * tallest).length;
}

/** Whether the figure was drawn on a card: a filled rectangle, closed along all four sides. */
export function drawnOnCard(cutOut: Raster): boolean {
  const { width, height } = cutOut;
  const isSolid = (x: number, y: number) => alpha(cutOut, x, y) >= SOLID;
  let [left, right, top, bottom, solid] = [width, -1, height, -1, 0];
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (!isSolid(x, y)) continue;
      solid++;
      left = Math.min(left, x);
      right = Math.max(right, x);
      top = Math.min(top, y);
      bottom = y;
    }
  }
  const [w, h] = [right - left + 1, bottom - top + 1];
  if (solid === 0 || w < 16 || h < 16 || solid < 0.9 * w * h) return false;
  const inset = Math.max(2, Math.round(0.02 * Math.min(w, h)));
  const share = (length: number, isSolidAt: (i: number) => boolean) => {
    let count = 0;
    for (let i = 0; i < length; i++) if (isSolidAt(i)) count++;
    return count / length;
  };
  const sides = [
    share(w, (i) => isSolid(left + i, top + inset)),
    share(w, (i) => isSolid(left + i, bottom - inset)),
    share(h, (i) => isSolid(left + inset, top + i)),
    share(h, (i) => isSolid(right - inset, top + i)),
  ];
  return Math.min(...sides) >= 0.85;
}
