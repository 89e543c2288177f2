import { rounded } from "../../shared/numbers.ts";
import { gatedLoudness, momentary } from "./loudness.ts";
import { monoMix, type Pcm, pcmFrames } from "./pcm.ts";
import { decodeWav } from "./wav.ts";

/** What a recording of a play-test sounds like. Times are in seconds. */
export type HeardReport = {
  seconds: number;
  /** In LUFS; absent when nothing is heard. */
  loudness?: number;
  /** The loudest moment. */
  loudest?: { lufs: number; t: number };
  /** In dBFS, minus infinity for silence. */
  peak: number;
  clipped: { count: number; t?: number };
  /** The longest first. */
  silences: { from: number; to: number }[];
  clicks: { t: number; jump: number }[];
  /** Moments that drown out the rest, by how many LU. */
  spikes: { t: number; over: number }[];
};

const SILENT_DBFS = -60;
const CLICK_MIN = 0.1;
const CLICK_RATIO = 6;
const SPIKE_LU = 10;
const CLIPPED = 0.9999;

/** A mix is too loud above this loudness, in LUFS. */
export const MIX_LOUD = -10;

/** A recording, even one whose program ended before it noted its length. */
export function readHeard(bytes: Uint8Array): Pcm | null {
  const file = Buffer.from(bytes); // a copy, since the length is written into it
  if (file.length > 44 && file.toString("latin1", 36, 40) === "data" && file.readUInt32LE(40) === 0) {
    file.writeUInt32LE(file.length - 8, 4);
    file.writeUInt32LE(file.length - 44, 40);
  }
  return decodeWav(file);
}

export function listen(pcm: Pcm): HeardReport {
  const rate = pcm.sampleRate;
  const time = (frame: number) => rounded(frame / rate, 2);
  const mix = monoMix(pcm);
  const { peak, clipped, firstClipped } = peaks(pcm);
  const moments = momentary(pcm);
  const loudness = gatedLoudness(moments);
  const loudest = moments.reduce((most, moment) => (moment.lufs > most.lufs ? moment : most));
  return {
    seconds: time(pcmFrames(pcm)),
    ...(Number.isFinite(loudness) && { loudness: rounded(loudness, 1) }),
    ...(Number.isFinite(loudest.lufs) && { loudest: { lufs: rounded(loudest.lufs, 1), t: time(loudest.at) } }),
    peak: peak === 0 ? -Infinity : rounded(20 * Math.log10(peak), 1),
    clipped: clipped === 0 ? { count: 0 } : { count: clipped, t: time(firstClipped) },
    silences: silences(mix, rate).map(({ from, to }) => ({ from: time(from), to: time(to) })),
    clicks: clicks(mix, rate).map(({ frame, jump }) => ({ t: time(frame), jump: rounded(jump, 3) })),
    spikes: spikes(moments, rate).map(({ at, over }) => ({ t: time(at), over: rounded(over, 1) })),
  };
}

function peaks({ channels }: Pcm) {
  let [peak, clipped, firstClipped] = [0, 0, Infinity];
  for (const channel of channels) {
    for (let i = 0; i < channel.length; i++) {
      const size = Math.abs(channel[i] as number);
      if (size > peak) peak = size;
      if (size < CLIPPED) continue;
      clipped++;
      if (i < firstClipped) firstClipped = i;
    }
  }
  return { peak, clipped, firstClipped };
}

/** Stretches of a second and more without sound, looked at in windows of a tenth. */
function silences(mix: Float32Array, rate: number): { from: number; to: number }[] {
  const size = Math.max(1, Math.round(rate / 10));
  const limit = 10 ** (SILENT_DBFS / 20);
  const found: { from: number; to: number }[] = [];
  let from: number | undefined;
  for (let start = 0; start <= mix.length; start += size) {
    const isSilent =
      start < mix.length && mix.subarray(start, start + size).every((sample) => Math.abs(sample) < limit);
    if (isSilent) from ??= start;
    else if (from !== undefined) {
      found.push({ from, to: start });
      from = undefined;
    }
  }
  if (from !== undefined) found.push({ from, to: mix.length });
  return found
    .filter(({ from, to }) => to - from >= rate)
    .sort((a, b) => b.to - b.from - (a.to - a.from))
    .slice(0, 5);
}

type Click = { frame: number; jump: number };

/** Jumps from one sample to the next that stick out of the sound around them. */
function clicks(mix: Float32Array, rate: number): Click[] {
  const last = mix.length - 1;
  const jump = (frame: number) => Math.abs((mix[frame] as number) - (mix[frame - 1] as number));
  const energy = new Float64Array(mix.length + 1); // of the jumps before each frame
  for (let i = 1; i <= last; i++) energy[i + 1] = (energy[i] as number) + jump(i) ** 2;

  const half = Math.max(2, Math.round(rate / 200));
  const near = rate / 50;
  const kept: Click[] = [];
  for (let i = 1; i <= last; i++) {
    const size = jump(i);
    if (size < CLICK_MIN) continue;
    const [from, to] = [Math.max(1, i - half), Math.min(last, i + half)];
    const others = (energy[to + 1] as number) - (energy[from] as number) - size ** 2;
    if (size < CLICK_RATIO * Math.sqrt(Math.max(0, others) / Math.max(1, to - from))) continue;
    if (isWaveform(jump, i, last, rate)) continue;
    const before = kept.at(-1);
    if (!before || i - before.frame >= near) kept.push({ frame: i, jump: size });
    else if (size > before.jump) kept[kept.length - 1] = { frame: i, jump: size };
  }
  return mostOf(
    kept,
    ({ jump }) => jump,
    10,
    ({ frame }) => frame,
  );
}

/** A square or a saw wave jumps at every edge. That is its sound: what makes a click is that it is alone. */
function isWaveform(jump: (frame: number) => number, click: number, last: number, rate: number): boolean {
  const reach = Math.round(rate / 20);
  const size = jump(click) / 2;
  let others = 0;
  for (let i = Math.max(1, click - reach); i <= Math.min(last, click + reach); i++) {
    if (i !== click && jump(i) >= size && ++others === 3) return true;
  }
  return false;
}

type Spike = { at: number; over: number };

function spikes(moments: readonly { at: number; lufs: number }[], rate: number): Spike[] {
  const sounding = moments.map(({ lufs }) => lufs).filter((lufs) => lufs > -70);
  const typical = sounding.sort((a, b) => a - b)[Math.floor(sounding.length / 2)];
  if (typical === undefined) return [];
  const kept: Spike[] = [];
  for (const { at, lufs } of moments) {
    // Over quiet ambience every ordinary hit is that much louder, and is meant to be.
    if (lufs < typical + SPIKE_LU || lufs <= MIX_LOUD) continue;
    const spike = { at, over: lufs - typical };
    const before = kept.at(-1);
    if (!before || at - before.at >= rate / 2) kept.push(spike);
    else if (spike.over > before.over) kept[kept.length - 1] = spike;
  }
  return mostOf(
    kept,
    ({ over }) => over,
    5,
    ({ at }) => at,
  );
}

/** The `count` largest, in the order of time. */
function mostOf<T>(list: T[], size: (item: T) => number, count: number, time: (item: T) => number): T[] {
  return list
    .sort((a, b) => size(b) - size(a))
    .slice(0, count)
    .sort((a, b) => time(a) - time(b));
}
