// Points and directions are [x, y, z]; a frame is its three axes [x, y, z] as unit vectors.

export const add = (a, b) => [a[0] + b[0], a[1] + b[1], a[2] + b[2]];
export const subtract = (a, b) => [a[0] - b[0], a[1] - b[1], a[2] - b[2]];
export const times = (a, n) => [a[0] * n, a[1] * n, a[2] * n];
export const dot = (a, b) => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
export const cross = (a, b) => [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]];
export const length = (a) => Math.hypot(a[0], a[1], a[2]);
export const unit = (a) => times(a, 1 / (length(a) || 1));
export const mix = (a, b, t) => a.map((value, i) => value + (b[i] - value) * t);
export const clamp = (value, low, high) => Math.max(low, Math.min(high, value));

export const UPRIGHT = [
  [1, 0, 0],
  [0, 1, 0],
  [0, 0, 1],
];

/** A vector given along a frame's axes, in the world. */
export const into = (frame, v) => add(add(times(frame[0], v[0]), times(frame[1], v[1])), times(frame[2], v[2]));

/** A frame turned within another one, in degrees: `turn` to its left, `pitch` forward, `tilt` to its left side. */
export function turned(frame, [turn, pitch, tilt]) {
  const [a, b, c] = [turn, pitch, -tilt].map((degrees) => (degrees * Math.PI) / 180);
  const [sa, ca, sb, cb, sc, cc] = [Math.sin(a), Math.cos(a), Math.sin(b), Math.cos(b), Math.sin(c), Math.cos(c)];
  const x = [ca * cc + sa * sb * sc, cb * sc, -sa * cc + ca * sb * sc];
  const y = [-ca * sc + sa * sb * cc, cb * cc, sa * sc + ca * sb * cc];
  const z = [sa * cb, -sb, ca * cb];
  return [x, y, z].map((axis) => into(frame, axis));
}

/** Between two frames; near enough for the small angles that it is used for. */
export function mixFrames(a, b, t) {
  if (t <= 0) return a;
  if (t >= 1) return b;
  const z = unit(mix(a[2], b[2], t));
  const y = mix(a[1], b[1], t);
  const x = unit(cross(y, z));
  return [x, cross(z, x), z];
}
