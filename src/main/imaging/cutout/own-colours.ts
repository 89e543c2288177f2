import type { Raster } from "../../../shared/pictures/raster.ts";

/**
 * The colours that belong to a figure, so that its purple robe isn't taken for the magenta behind it: 1 for each of 32768
 * cells, five bits a channel.
 */
export type OwnColours = Uint8Array;

const CELLS = 32;

export function ownCell(red: number, green: number, blue: number): number {
  return ((red >> 3) << 10) | ((green >> 3) << 5) | (blue >> 3);
}

/** The colours that a picture has in the pixels that count; null when there are none. */
export function coloursAt({ data }: Raster, counts: (pixel: number) => boolean): OwnColours | null {
  const cells = new Uint32Array(CELLS ** 3);
  let total = 0;
  for (let pixel = 0, at = 0; at < data.length; pixel++, at += 4) {
    if (!counts(pixel)) continue;
    cells[ownCell(data[at]!, data[at + 1]!, data[at + 2]!)]!++;
    total++;
  }
  return total === 0 ? null : frequentColours(cells, total);
}

/** The cells counted often enough, and those around them: what is near a figure's colour is its own too. */
function frequentColours(counts: Uint32Array, total: number): OwnColours {
  const own = new Uint8Array(CELLS ** 3);
  const least = Math.max(3, 0.0002 * total);
  const around = (channel: number) => [Math.max(0, channel - 1), Math.min(CELLS - 1, channel + 1)] as const;
  counts.forEach((count, cell) => {
    if (count < least) return;
    const [r0, r1] = around(cell >> 10);
    const [g0, g1] = around((cell >> 5) & 31);
    const [b0, b1] = around(cell & 31);
    for (let r = r0; r <= r1; r++) {
      for (let g = g0; g <= g1; g++) own.fill(1, (r << 10) | (g << 5) | b0, ((r << 10) | (g << 5) | b1) + 1);
    }
  });
  return own;
}

/** What is in either; null when there is neither. */
export function joinColours(a: OwnColours | null | undefined, b: OwnColours | null | undefined): OwnColours | null {
  return a && b ? a.map((isOwn, cell) => isOwn | b[cell]!) : (a ?? b ?? null);
}
