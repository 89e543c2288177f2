/** What an animation says about each part of a rig at a moment. Angles are degrees, clockwise on screen. */
import type { Rig, RigAnim, RigEase } from "../design/records/rig.ts";
import type { RigPose } from "../design/records/rig-part.ts";

/** How a part is posed, as offsets from its rest. */
export type PartChannels = {
  r: number;
  /** A bending part's lower half, and its end. */
  b: number;
  f: number;
  x: number;
  y: number;
  sx: number;
  sy: number;
  skew: number;
  show: boolean;
  /** Its place in the drawing order while a pose holds it there. */
  z?: number | undefined;
};

/** By part, in the rig's order. The first, "", is the whole rig. */
export type ChannelMap = Map<string, PartChannels>;

/** The channels that glide from key to key. The others switch. */
const NUMERIC = ["r", "b", "f", "x", "y", "sx", "sy", "skew"] as const;

export const REST: Readonly<PartChannels> = { r: 0, b: 0, f: 0, x: 0, y: 0, sx: 1, sy: 1, skew: 0, show: true };

type Channel = (typeof NUMERIC)[number] | "show" | "z";
type Value = number | boolean;

const CHANNELS: readonly Channel[] = [...NUMERIC, "show", "z"];

/** The keys that set one channel of one part, by time. */
type Track = { times: number[]; values: Value[]; eases: RigEase[] };
type Tracks = ReadonlyMap<string, readonly (readonly [Channel, Track])[]>;

// Clips are values, so what follows from one is worked out once.
const tracksCache = new WeakMap<RigAnim, Tracks>();
const keyedCache = new WeakMap<RigAnim, ReadonlyMap<string, ReadonlySet<string>>>();

/** How far the way to a key is done, after a share `u` of the time. */
export function ease(kind: RigEase | undefined, u: number): number {
  const v = Math.min(1, Math.max(0, u));
  switch (kind) {
    case "linear":
      return v;
    case "in":
      return v * v;
    case "out":
      return 1 - (1 - v) ** 2;
    case "step":
      return v === 1 ? 1 : 0;
    default:
      return v * v * (3 - 2 * v);
  }
}

/** Keys of equal times stay in their order. */
export function keysSorted<Key extends { t: number }>({ keys }: { keys: readonly Key[] }): Key[] {
  return keys.toSorted((a, b) => a.t - b.t);
}

function tracksOf(clip: RigAnim): Tracks {
  const known = tracksCache.get(clip);
  if (known) return known;
  const parts = new Map<string, Map<Channel, Track>>();
  for (const key of keysSorted(clip)) {
    const posed = new Set<string>();
    for (const pose of key.poses) {
      if (posed.has(pose.part)) continue; // the first pose of a part counts
      posed.add(pose.part);
      const tracks = parts.get(pose.part) ?? new Map<Channel, Track>();
      parts.set(pose.part, tracks);
      for (const channel of CHANNELS) {
        const value = pose[channel];
        if (value === undefined) continue;
        const track = tracks.get(channel) ?? { times: [], values: [], eases: [] };
        tracks.set(channel, track);
        track.times.push(key.t);
        track.values.push(value);
        track.eases.push(key.ease);
      }
    }
  }
  const found: Tracks = new Map([...parts].map(([part, tracks]) => [part, [...tracks]]));
  tracksCache.set(clip, found);
  return found;
}

/**
 * A channel at a time. A key's ease shapes the way into it, and keys that don't set the channel aren't there for it. A loop
 * goes on from its last key to its first; before the first key of a clip that plays once, that key's value holds.
 */
function channelAt({ times, values, eases }: Track, { loop, length }: RigAnim, t: number, glides: boolean): Value {
  const last = times.length - 1;
  let next = 0;
  while (next <= last && (times[next] as number) <= t) next++;
  let previous = next - 1;
  let from = times[previous] ?? 0;
  let to = times[next] ?? 0;
  if (loop && last > 0) {
    const lap = Math.max(length, 1e-6);
    if (previous < 0) {
      previous = last;
      from = (times[last] as number) - lap;
    }
    if (next > last) {
      next = 0;
      to = (times[0] as number) + lap;
    }
  }
  if (previous < 0) return values[next] as Value;
  const before = values[previous] as Value;
  const after = values[next];
  if (!glides || typeof before !== "number" || typeof after !== "number") return before;
  const share = to - from <= 1e-9 ? 1 : ease(eases[next], (t - from) / (to - from));
  return before + (after - before) * share;
}

/** The pose at a time; without a clip, at rest. */
export function channelsAt(rig: Pick<Rig, "parts">, clip: RigAnim | undefined, t: number): ChannelMap {
  const tracks = clip && tracksOf(clip);
  const channels: ChannelMap = new Map();
  const add = (name: string, hidden: boolean | undefined) => {
    const own: PartChannels = { r: 0, b: 0, f: 0, x: 0, y: 0, sx: 1, sy: 1, skew: 0, show: !hidden };
    for (const [channel, track] of tracks?.get(name) ?? []) {
      (own as Record<string, Value | undefined>)[channel] = channelAt(track, clip as RigAnim, t, channel !== "z");
    }
    channels.set(name, own);
  };
  add("", false);
  for (const { name, hidden } of rig.parts) add(name, hidden);
  return channels;
}

/** The channels that a clip sets anywhere, by part. */
export function keyedChannels(clip: RigAnim): ReadonlyMap<string, ReadonlySet<string>> {
  const known = keyedCache.get(clip);
  if (known) return known;
  const keyed = new Map<string, Set<string>>();
  for (const { part, ...pose } of clip.keys.flatMap(({ poses }): RigPose[] => poses)) {
    const channels = keyed.get(part) ?? new Set();
    keyed.set(part, channels);
    for (const channel of CHANNELS) if (pose[channel] !== undefined) channels.add(channel);
  }
  keyedCache.set(clip, keyed);
  return keyed;
}

/** Lays a clip over another, from 0 to 1: only what it keys moves, so that a strike leaves the legs running. */
export function overlayChannels(
  base: ChannelMap,
  over: ChannelMap,
  keyed: ReadonlyMap<string, ReadonlySet<string>>,
  w: number,
): ChannelMap {
  return new Map(
    [...base].map(([name, under]) => {
      const [upper, channels] = [over.get(name), keyed.get(name)];
      return [name, upper && channels ? mixed(under, upper, w, (channel) => channels.has(channel)) : under];
    }),
  );
}

/** From one pose to another, 0 to 1. */
export function blendChannels(a: ChannelMap, b: ChannelMap, w: number): ChannelMap {
  return new Map([...b].map(([name, to]) => [name, mixed(a.get(name) ?? REST, to, w, () => true)]));
}

function mixed(a: PartChannels, b: PartChannels, w: number, takes: (channel: Channel) => boolean): PartChannels {
  const result = { ...a };
  for (const channel of NUMERIC) {
    if (!takes(channel)) continue;
    let gap = b[channel] - a[channel];
    // A swing that ends a whole turn on is back where it began: without this the arm would whirl all the way back.
    if (channel === "r") gap -= 360 * Math.round(gap / 360);
    result[channel] += gap * w;
  }
  if (w >= 0.5 && takes("show")) result.show = b.show;
  if (w >= 0.5 && takes("z")) result.z = b.z;
  return result;
}

/** What is played instead, the first that there is. A name that isn't here falls back to idle alone. */
export const RIG_FALLBACKS: Readonly<Record<string, readonly string[]>> = {
  run: ["walk", "idle"],
  walk: ["run", "idle"],
  roll: ["dash", "run", "idle"],
  dash: ["roll", "run", "idle"],
  land: ["idle"],
  climb: ["jump", "idle"],
  ledge: ["jump", "idle"],
  wall_slide: ["fall", "idle"],
  wall_cling: ["fall", "idle"],
  glide: ["fall", "idle"],
  swim: ["fall", "idle"],
  fly: ["idle"],
  fall: ["jump", "idle"],
  jump: ["fall", "idle"],
  use: ["attack", "idle"],
  punch: ["attack", "idle"],
  shoot: ["attack", "idle"],
  cast: ["attack", "idle"],
  focus: ["cast", "idle"],
  attack_up: ["attack", "idle"],
  attack2: ["attack", "idle"],
  attack_down: ["attack", "idle"],
  hurt: ["idle"],
  death: ["hurt", "idle"],
  talk: ["idle"],
};

/** The clip to play for a name; nothing for a rig without clips. */
export function resolveAnim({ anims }: Pick<Rig, "anims">, name: string): RigAnim | undefined {
  const instead = Object.hasOwn(RIG_FALLBACKS, name) ? RIG_FALLBACKS[name] : undefined;
  for (const wanted of [name, ...(instead ?? []), "idle"]) {
    const clip = anims.find((one) => one.name === wanted);
    if (clip) return clip;
  }
  return anims[0];
}

/** A time within the clip: round and round in a loop, held at the ends otherwise. */
export function wrapTime({ loop, length }: RigAnim, t: number): number {
  return loop ? ((t % length) + length) % length : Math.min(length, Math.max(0, t));
}
