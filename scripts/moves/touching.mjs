import { solve } from "./skeleton.mjs";
import { add, clamp, dot, length, subtract, times } from "./vectors.mjs";

/** What a body is made of, from joint to joint, with half its thickness in metres. */
export const TRUNK = [
  ["belly", "pelvis", "chest", 0.1],
  ["chest", "chest", "neck", 0.1],
  ["head", "head", "head_top", 0.09],
  ["hips", "hip_l", "hip_r", 0.085],
];
export const LIMBS = [
  ["upper arm", "shoulder", "elbow", 0.043],
  ["forearm", "elbow", "wrist", 0.034],
  ["hand", "wrist", "hand", 0.03],
  ["thigh", "hip", "knee", 0.06],
  ["shin", "knee", "ankle", 0.045],
  ["foot", "ankle", "toe", 0.03],
];

const limb = (side, name) => {
  const [, from, to, size] = LIMBS.find(([one]) => one === name);
  return [`${name}_${side}`, `${from}_${side}`, `${to}_${side}`, size];
};
const both = (name) => [limb("l", name), limb("r", name)];

/** What could meet. Neighbours always do, and hands may hold each other. */
const PAIRS = [
  ...["l", "r"].flatMap((side) => [
    ...["forearm", "hand"].flatMap((name) =>
      [...TRUNK, ...both("thigh"), ...both("shin")].map((other) => [limb(side, name), other]),
    ),
    [limb(side, "upper arm"), TRUNK[0]],
    [limb(side, "upper arm"), TRUNK[2]],
    ...[...both("thigh"), ...both("shin")].map((other) => [limb(side, "upper arm"), other]),
    [limb(side, "shin"), TRUNK[0]],
  ]),
  ...["upper arm", "forearm"].flatMap((left) =>
    ["upper arm", "forearm"].map((right) => [limb("l", left), limb("r", right)]),
  ),
  ...["shin", "foot"].flatMap((left) => ["shin", "foot"].map((right) => [limb("l", left), limb("r", right)])),
];

/** Flesh gives way by so much, in metres. */
const SOFT = 0.025;

/** Where a limb passes through the body, at the frames or between them; nothing when it never does. */
export function touching({ length: frames, pose }) {
  for (let frame = 0; frame <= frames; frame += 0.5) {
    const { joints } = solve(pose(frame));
    for (const [[one, a, b, size], [other, c, d, otherSize]] of PAIRS) {
      const deep = size + otherSize - gap(joints[a], joints[b], joints[c], joints[d]);
      if (deep > SOFT) return `${one} is ${Math.round(deep * 100)} cm inside ${other} at frame ${frame}`;
    }
  }
  return undefined;
}

/** The distance between two lines from point to point. */
function gap(a, b, c, d) {
  const [first, second, between] = [subtract(b, a), subtract(d, c), subtract(a, c)];
  const [aa, bb, ab] = [dot(first, first), dot(second, second), dot(first, second)];
  const [fa, fb] = [dot(first, between), dot(second, between)];
  const slant = aa * bb - ab * ab;
  let s = slant > 1e-9 ? clamp((ab * fb - fa * bb) / slant, 0, 1) : 0;
  const t = clamp((ab * s + fb) / bb, 0, 1);
  s = clamp((ab * t - fa) / aa, 0, 1);
  return length(subtract(add(a, times(first, s)), add(c, times(second, t))));
}
