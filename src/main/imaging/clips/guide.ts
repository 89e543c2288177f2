import type { Raster } from "../../../shared/pictures/raster.ts";

/** From this difference on, over all three channels, a pixel isn't the backdrop. */
const DRAWN = 90;

/** How many rows a figure takes in a film's frame, before it is cut out. */
export function figureHeight({ width, height, data }: Raster): number {
  const samples: number[] = [];
  for (let x = 0; x < width; x += 4) samples.push(x, (height - 1) * width + x);
  for (let y = 0; y < height; y += 4) samples.push(y * width, y * width + width - 1);
  const backdrop = [0, 1, 2].map(
    (c) => Uint8Array.from(samples, (pixel) => data[pixel * 4 + c]!).sort()[samples.length >> 1]!,
  );
  const [red, green, blue] = backdrop as [number, number, number];
  const isDrawn = (y: number) => {
    for (let x = 0, at = y * width * 4; x < width; x += 2, at += 8) {
      const apart = Math.abs(data[at]! - red) + Math.abs(data[at + 1]! - green) + Math.abs(data[at + 2]! - blue);
      if (apart > DRAWN) return true;
    }
    return false;
  };
  let first = 0;
  while (first < height && !isDrawn(first)) first++;
  let last = height - 1;
  while (last >= first && !isDrawn(last)) last--;
  return last - first + 1;
}

/**
 * How many frames a film runs behind its plan, from how tall the figure is in both over time: at most a second either way.
 * Heights that don't tell leave the film where it is.
 */
export function alignLag(planned: readonly number[], filmed: readonly number[], fps: number): number {
  let best = { lag: 0, likeness: Number.NEGATIVE_INFINITY };
  for (let step = 0; step <= 2 * fps; step++) {
    const lag = step % 2 === 0 ? step / 2 : -(step + 1) / 2; // 0, -1, 1, -2 …: the nearest to 0 wins a tie
    const pairs = planned.flatMap((height, i) => {
      const other = filmed[i + lag];
      return other === undefined ? [] : [[height, other] as const];
    });
    if (pairs.length < fps) continue;
    const likeness = correlation(pairs);
    if (likeness > best.likeness + 1e-9) best = { lag, likeness };
  }
  return best.lag;
}

function correlation(pairs: readonly (readonly [number, number])[]): number {
  const mean = (side: 0 | 1) => pairs.reduce((sum, pair) => sum + pair[side], 0) / pairs.length;
  const [meanA, meanB] = [mean(0), mean(1)];
  let [both, squaresA, squaresB] = [0, 0, 0];
  for (const [a, b] of pairs) {
    both += (a - meanA) * (b - meanB);
    squaresA += (a - meanA) ** 2;
    squaresB += (b - meanB) ** 2;
  }
  return both / (Math.sqrt(squaresA * squaresB) || 1);
}
