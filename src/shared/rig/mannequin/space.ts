/** Points, directions and turns in space. Matrices are column-major, turns are quaternions [x, y, z, w]. */

export type Vector = readonly number[];
export type Matrix = readonly number[];

export const IDENTITY: Matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];

export function multiply(a: Matrix, b: Matrix): Matrix {
  const out = new Array<number>(16);
  for (let column = 0; column < 16; column += 4) {
    for (let row = 0; row < 4; row++) {
      let sum = 0;
      for (let k = 0; k < 4; k++) sum += (a[k * 4 + row] as number) * (b[column + k] as number);
      out[column + row] = sum;
    }
  }
  return out;
}

/** Scaled, then turned by a quaternion [x, y, z, w], then moved. */
export function compose(translation: Vector, rotation: Vector, scale: Vector): Matrix {
  const [x = 0, y = 0, z = 0, w = 1] = rotation;
  const [sx = 1, sy = 1, sz = 1] = scale;
  const [tx = 0, ty = 0, tz = 0] = translation;
  const across = [(1 - 2 * (y * y + z * z)) * sx, 2 * (x * y + w * z) * sx, 2 * (x * z - w * y) * sx, 0];
  const up = [2 * (x * y - w * z) * sy, (1 - 2 * (x * x + z * z)) * sy, 2 * (y * z + w * x) * sy, 0];
  const ahead = [2 * (x * z + w * y) * sz, 2 * (y * z - w * x) * sz, (1 - 2 * (x * x + y * y)) * sz, 0];
  return [...across, ...up, ...ahead, tx, ty, tz, 1];
}

export function position(matrix: Matrix): Vector {
  return matrix.slice(12, 15);
}

/** A node's own x, y or z axis in the world. */
export function axis(matrix: Matrix, k: number): Vector {
  const column = matrix.slice(k * 4, k * 4 + 3);
  const length = Math.hypot(...column);
  return length === 0 ? column : column.map((value) => value / length);
}

export function sub(a: Vector, b: Vector): Vector {
  return a.map((value, i) => value - (b[i] as number));
}

export function dot(a: Vector, b: Vector): number {
  return a.reduce((sum, value, i) => sum + value * (b[i] as number), 0);
}

export function unit(vector: Vector): Vector {
  const length = Math.hypot(...vector);
  return length === 0 ? vector : vector.map((value) => value / length);
}

export function add(a: Vector, b: Vector): Vector {
  return a.map((value, i) => value + (b[i] as number));
}

export function times(a: Vector, by: number): Vector {
  return a.map((value) => value * by);
}

export function cross([ax = 0, ay = 0, az = 0]: Vector, [bx = 0, by = 0, bz = 0]: Vector): Vector {
  return [ay * bz - az * by, az * bx - ax * bz, ax * by - ay * bx];
}

/** A turn from the three axes that it leads to. */
export function quaternionOf(columns: readonly Vector[]): Vector {
  const [[a = 1, b = 0, c = 0] = [], [d = 0, e = 1, f = 0] = [], [g = 0, h = 0, i = 1] = []] = columns;
  // Each way divides by another part: the largest of them is never near 0.
  const parts = [1 + a - e - i, 1 - a + e - i, 1 - a - e + i, 1 + a + e + i];
  const most = parts.indexOf(Math.max(...parts));
  const rows = [
    [parts[0], b + d, c + g, f - h],
    [b + d, parts[1], f + h, g - c],
    [c + g, f + h, parts[2], b - d],
    [f - h, g - c, b - d, parts[3]],
  ] as Vector[];
  return unit(rows[most] as Vector);
}

export function mix(a: Vector, b: Vector, share: number): Vector {
  return a.map((value, i) => value + ((b[i] as number) - value) * share);
}

/** The shorter way round: neighbouring keys often hold the same turn with other signs. */
export function slerp(a: Vector, b: Vector, share: number): Vector {
  const cos = a.reduce((sum, value, i) => sum + value * (b[i] as number), 0);
  const near = cos < 0 ? b.map((value) => -value) : b;
  const angle = Math.acos(Math.min(1, Math.abs(cos)));
  if (angle < 1e-4) return mix(a, near, share);
  const [from, to] = [Math.sin((1 - share) * angle), Math.sin(share * angle)];
  return a.map((value, i) => (value * from + (near[i] as number) * to) / Math.sin(angle));
}
