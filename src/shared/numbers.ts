export function clamp(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, value));
}

/** To so many decimals; halves go up. */
export function rounded(value: number, decimals: number): number {
  const scale = 10 ** decimals;
  return Math.round(value * scale) / scale + 0; // a plain result could be -0
}

export const round1 = (value: number) => rounded(value, 1);
export const round2 = (value: number) => rounded(value, 2);
export const round3 = (value: number) => rounded(value, 3);
export const round4 = (value: number) => rounded(value, 4);

/** The value in the middle of the sorted ones; of an even number the upper one. */
export function upperMedian(values: readonly number[]): number {
  return Float64Array.from(values).sort()[values.length >> 1] as number;
}
