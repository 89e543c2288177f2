import { type Pcm, pcmFrames } from "./pcm.ts";

/**
 * Loudness as ITU-R BS.1770 measures it: the sound is weighted as ears hear it, and the power of overlapping blocks of
 * 400 ms becomes LUFS. Silence is minus infinity.
 */

type Stage = { b0: number; b1: number; b2: number; a1: number; a2: number };

/** The two filters of K-weighting, a high shelf and then a high-pass, for any sample rate. */
function kWeighting(rate: number): [Stage, Stage] {
  const shelf = poles(rate, 1681.974450955533, 0.7071752369554196);
  const gain = 10 ** (3.999843853973347 / 20);
  const middle = gain ** 0.4996667741545416;
  const { k, q, a0 } = shelf;
  const highPass = poles(rate, 38.13547087602444, 0.5003270373238773);
  return [
    {
      b0: (gain + (middle * k) / q + k * k) / a0,
      b1: (2 * (k * k - gain)) / a0,
      b2: (gain - (middle * k) / q + k * k) / a0,
      a1: shelf.a1,
      a2: shelf.a2,
    },
    { b0: 1, b1: -2, b2: 1, a1: highPass.a1, a2: highPass.a2 },
  ];
}

function poles(rate: number, frequency: number, q: number) {
  const k = Math.tan((Math.PI * frequency) / rate);
  const a0 = 1 + k / q + k * k;
  return { k, q, a0, a1: (2 * (k * k - 1)) / a0, a2: (1 - k / q + k * k) / a0 };
}

/** Below this a filter's echo of a sound long gone is nothing, and processors are slow with numbers that small. */
const NOTHING = 1e-30;

function filter(samples: Float32Array, { b0, b1, b2, a1, a2 }: Stage): Float32Array {
  const filtered = new Float32Array(samples.length);
  let [x1, x2, y1, y2] = [0, 0, 0, 0];
  for (let i = 0; i < samples.length; i++) {
    const x = samples[i] as number;
    let y = b0 * x + b1 * x1 + b2 * x2 - a1 * y1 - a2 * y2;
    if (y < NOTHING && y > -NOTHING) y = 0;
    filtered[i] = y;
    x2 = x1;
    x1 = x;
    y2 = y1;
    y1 = y;
  }
  return filtered;
}

const BLOCK_S = 0.4;
const HOP_S = 0.1;

/** The blocks of a stretch of the sound, each with the frame where it starts and its mean power in all channels. */
function blocks(pcm: Pcm, from = 0, to = pcmFrames(pcm)): { start: number; power: number }[] {
  const frames = Math.max(0, to - from);
  const block = Math.round(BLOCK_S * pcm.sampleRate);
  const hop = Math.round(HOP_S * pcm.sampleRate);
  const [shelf, highPass] = kWeighting(pcm.sampleRate);
  const energy = new Float64Array(frames + 1); // up to each frame, so that a block's is a difference
  for (const channel of pcm.channels) {
    const weighted = filter(filter(channel.subarray(from, to), shelf), highPass);
    let sum = 0;
    for (let i = 0; i < frames; i++) {
      const sample = weighted[i] as number;
      sum += sample * sample;
      energy[i + 1] = (energy[i + 1] as number) + sum;
    }
  }
  const count = Math.max(1, Math.floor((frames - block) / hop) + 1);
  return Array.from({ length: count }, (_, n) => {
    const [first, end] = [n * hop, Math.min(frames, n * hop + block)];
    return { start: from + first, power: ((energy[end] as number) - (energy[first] as number)) / block };
  });
}

function lufs(power: number): number {
  return power > 0 ? -0.691 + 10 * Math.log10(power) : Number.NEGATIVE_INFINITY;
}

const ABSOLUTE_GATE = -70;
const RELATIVE_GATE = 10;

/** How loud a stretch is as a whole. Its pauses don't count. */
export function integratedLoudness(pcm: Pcm, from?: number, to?: number): number {
  return gatedLoudness(blocks(pcm, from, to));
}

export function gatedLoudness(blocks: readonly { power: number }[]): number {
  const sounding = blocks.map(({ power }) => power).filter((power) => lufs(power) > ABSOLUTE_GATE);
  const gate = lufs(mean(sounding)) - RELATIVE_GATE;
  return lufs(mean(sounding.filter((power) => lufs(power) > gate)));
}

function mean(values: readonly number[]): number {
  return values.length === 0 ? 0 : values.reduce((sum, value) => sum + value, 0) / values.length;
}

/** How loud each moment is, at the frame in the middle of its block. */
export function momentary(pcm: Pcm): { at: number; power: number; lufs: number }[] {
  const half = Math.round((BLOCK_S / 2) * pcm.sampleRate);
  return blocks(pcm).map(({ start, power }) => ({ at: start + half, power, lufs: lufs(power) }));
}

export function maxMomentaryLoudness(pcm: Pcm): number {
  return momentary(pcm).reduce((loudest, { lufs }) => Math.max(loudest, lufs), Number.NEGATIVE_INFINITY);
}
