import { length, times, unit } from "./vectors.mjs";

/** Standing at ease. Metres and degrees; the first number of what each side has counts outward from the body. */
export const AT_EASE = {
  /** The pelvis over the ground. */
  hips: [0, 0.868, 0],
  /** Turned to the left, pitched forward, tilted to the left; the spine from there. */
  pelvis: [0, 0, 0],
  spine: [0, 2, 0],
  /** At 1 the body rests on the ground with whatever part of it is lowest, and the height of `hips` counts no more. */
  lying: [0],
  /** In the world when `follow` is 0, so that the eyes stay on their mark; from the chest when it is 1. */
  head: [0, 4, 0],
  follow: [0],
  /** The wrist from the shoulder, the way that the elbow points, and how far the hand bends on. */
  hand: [0.055, -0.495, 0.03],
  elbow: [0.35, -0.1, -1],
  wrist: [12],
  shrug: [0],
  /** At 1 the wrist is at `grip` instead. */
  held: [0],
  /** The foot's place on the ground and its height over it; how far its toes are raised and turned outward. */
  foot: [0.095, 0, 0],
  sole: [0, 8],
  knee: [0.08],
  /** At 1 nothing bears the leg, and `leg` and `ankle` say how it hangs. */
  loose: [0],
};

const REST = {
  ...AT_EASE,
  /** A place in the world. */
  grip: [0.2, 1, 0.4],
  /** The ankle from the hip, and how far the toes point. */
  leg: [0.01, -0.77, 0],
  ankle: [20],
};

const MIDDLE = new Set(["hips", "pelvis", "spine", "lying", "head", "follow"]);

const CHANNELS = Object.keys(REST).flatMap((name) => (MIDDLE.has(name) ? [name] : [`${name}_l`, `${name}_r`]));

const restOf = (channel) => REST[channel.replace(/_[lr]$/, "")];

/**
 * A motion from key poses, `{ frame: { channel: numbers } }`: each channel goes through its own keys and slows where it
 * turns back. `hand` sets both sides and `hand_r` one. In a loop of `cycle` frames the last key leads to the first.
 */
export function keyed(keys, cycle) {
  const tracks = new Map(CHANNELS.map((channel) => [channel, []]));
  for (const frame of Object.keys(keys).sort((a, b) => a - b)) {
    for (const [name, value] of Object.entries(keys[frame])) {
      const channels = CHANNELS.includes(name) ? [name] : [`${name}_l`, `${name}_r`];
      for (const channel of channels) {
        const track = tracks.get(channel);
        if (!track) throw new Error(`no channel ${channel}`);
        // One side's own value comes after what both were given.
        if (track.at(-1)?.time === Number(frame)) track.pop();
        track.push({ time: Number(frame), value });
      }
    }
  }
  const curves = CHANNELS.map((channel) => {
    const track = tracks.get(channel);
    if (track.length === 0) return [channel, () => restOf(channel)];
    return [channel, /^(hand|leg)_/.test(channel) ? swinging(track, cycle) : smooth(track, cycle)];
  });
  return (frame) => Object.fromEntries(curves.map(([channel, at]) => [channel, at(frame)]));
}

/** The same pose with left and right changed over. */
export function mirrored(pose) {
  const flipped = { hips: [-1, 1, 1], pelvis: [-1, 1, -1], spine: [-1, 1, -1], head: [-1, 1, -1] };
  const other = { l: "r", r: "l" };
  return Object.fromEntries(
    Object.entries(pose).map(([name, value]) => [
      name.replace(/(?<=_)[lr]$/, (side) => other[side]),
      flipped[name] ? value.map((part, i) => part * flipped[name][i]) : value,
    ]),
  );
}

/**
 * A curve for a hand about its shoulder or a foot about its hip: the direction and the distance go their own ways, or
 * the limb would cut the corner.
 */
export function swinging(track, cycle) {
  const part = (of) => track.map(({ time, value }) => ({ time, value: of(value) }));
  const reach = smooth(
    part((value) => [length(value)]),
    cycle,
  );
  const way = smooth(part(unit), cycle);
  return (frame) => times(unit(way(frame)), reach(frame)[0]);
}

/** A curve through the keys that never swings past them, so what is held stays still. */
export function smooth(track, cycle) {
  const keys = cycle ? [...shifted(track, -cycle), ...track, ...shifted(track, cycle)] : track;
  const slopes = keys.map((_, i) => keys[i].value.map((_, part) => slopeAt(keys, i, part)));
  return (time) => {
    const frame = cycle ? ((time % cycle) + cycle) % cycle : time;
    if (frame <= keys[0].time) return keys[0].value;
    const next = keys.findIndex((key) => key.time > frame);
    if (next < 0) return keys.at(-1).value;
    const [a, b] = [keys[next - 1], keys[next]];
    const span = b.time - a.time;
    const t = (frame - a.time) / span;
    return a.value.map((from, part) => {
      const to = b.value[part];
      const [out, into] = [slopes[next - 1][part] * span, slopes[next][part] * span];
      return from + (to - from) * t * t * (3 - 2 * t) + out * t * (1 - t) ** 2 - into * t * t * (1 - t);
    });
  };
}

const shifted = (track, by) => track.map((key) => ({ ...key, time: key.time + by }));

function slopeAt(keys, i, part) {
  if (i === 0 || i === keys.length - 1) return 0;
  const rise = (a, b) => (b.value[part] - a.value[part]) / (b.time - a.time);
  const before = rise(keys[i - 1], keys[i]);
  const after = rise(keys[i], keys[i + 1]);
  if (before * after <= 0) return 0;
  const [h0, h1] = [keys[i].time - keys[i - 1].time, keys[i + 1].time - keys[i].time];
  const [w0, w1] = [2 * h1 + h0, h1 + 2 * h0];
  return (w0 + w1) / (w0 / before + w1 / after);
}
