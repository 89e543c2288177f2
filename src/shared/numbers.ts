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
