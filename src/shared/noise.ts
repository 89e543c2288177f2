/** A product modulo 2^32, as an unsigned integer. */
function imul32(a: number, b: number): number {
  return Math.imul(a, b) >>> 0;
}

/** Squirrel3 noise: the same 32 random-looking bits for the same position and seed. */
export function squirrel(n: number, seed: number): number {
  let x = imul32(n, 0xb5297a4d);
  x += seed >>> 0;
  x ^= x >>> 8;
  x += 0x68e31da4;
  x ^= x << 8;
  x = imul32(x, 0x1b56c4e9);
  return (x ^ (x >>> 8)) >>> 0;
}

/** The same for a place of three whole numbers. */
export function hash3(x: number, y: number, z: number, seed: number): number {
  return squirrel((x >>> 0) + imul32(0x0bd4bcb5, y) + imul32(0x0063d68d, z), seed);
}
