import { monoMix, type Pcm } from "./pcm.ts";

const FFT_SIZE = 1024;
const HOP = 512;
export const BANDS = 36;

/** A track as a listener follows it: frame by frame its colour, where notes begin, and how loud it is. */
export type MusicAnalysis = {
  /** Analysis frames a second, and frames of the sound in one of them. */
  fps: number;
  scale: number;
  count: number;
  /** For each frame, 36 values: how strong each band is beside what it is in the whole track. */
  bands: Float32Array;
  /** How much the bands rose since the frame before. */
  onset: Float32Array;
  /** Energy of about a second around the frame, in dB. */
  level: Float32Array;
};

/** A steady beat: its length and the place of one of its strokes, in analysis frames. */
export type Beat = { period: number; phase: number };

const TWIDDLES = Float64Array.from({ length: FFT_SIZE }, (_, i) =>
  (i % 2 === 0 ? Math.cos : Math.sin)((-2 * Math.PI * (i >> 1)) / FFT_SIZE),
);

/** A fast Fourier transform in place, of a power of two up to 1024. */
function fft(re: Float64Array, im: Float64Array): void {
  const size = re.length;
  for (let i = 1, j = 0; i < size; i++) {
    let bit = size >> 1;
    for (; j & bit; bit >>= 1) j ^= bit;
    j ^= bit;
    if (i >= j) continue;
    [re[i], re[j]] = [re[j] as number, re[i] as number];
    [im[i], im[j]] = [im[j] as number, im[i] as number];
  }
  for (let length = 2; length <= size; length *= 2) {
    const half = length / 2;
    const step = (FFT_SIZE / length) * 2;
    for (let start = 0; start < size; start += length) {
      for (let k = 0; k < half; k++) {
        const cos = TWIDDLES[k * step] as number;
        const sin = TWIDDLES[k * step + 1] as number;
        const [low, high] = [start + k, start + k + half];
        const [highRe, highIm] = [re[high] as number, im[high] as number];
        const turnedRe = highRe * cos - highIm * sin;
        const turnedIm = highRe * sin + highIm * cos;
        re[high] = (re[low] as number) - turnedRe;
        im[high] = (im[low] as number) - turnedIm;
        re[low] = (re[low] as number) + turnedRe;
        im[low] = (im[low] as number) + turnedIm;
      }
    }
  }
}

export function analyse(pcm: Pcm): MusicAnalysis {
  const factor = pcm.sampleRate >= 32_000 ? 2 : 1;
  const samples = factor === 2 ? halved(monoMix(pcm)) : monoMix(pcm);
  const rate = pcm.sampleRate / factor;
  const count = samples.length < FFT_SIZE ? 0 : Math.floor((samples.length - FFT_SIZE) / HOP) + 1;
  const edges = bandEdges(rate);
  const window = Float64Array.from({ length: FFT_SIZE }, (_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / FFT_SIZE));

  const bands = new Float32Array(count * BANDS);
  const energy = new Float64Array(count);
  const onset = new Float32Array(count);
  const re = new Float64Array(FFT_SIZE);
  const im = new Float64Array(FFT_SIZE);
  for (let frame = 0; frame < count; frame++) {
    for (let i = 0; i < FFT_SIZE; i++) re[i] = (samples[frame * HOP + i] as number) * (window[i] as number);
    im.fill(0);
    fft(re, im);
    for (let band = 0; band < BANDS; band++) {
      let sum = 0;
      for (let bin = edges[band] as number; bin < (edges[band + 1] as number); bin++) {
        sum += (re[bin] as number) ** 2 + (im[bin] as number) ** 2;
      }
      energy[frame] = (energy[frame] as number) + sum;
      const value = Math.log10(1e-10 + sum);
      bands[frame * BANDS + band] = value;
      const rise = frame === 0 ? 0 : value - (bands[(frame - 1) * BANDS + band] as number);
      if (rise > 0) onset[frame] = (onset[frame] as number) + rise;
    }
  }
  const fps = rate / HOP;
  const level = around(energy, Math.max(1, Math.round(fps / 2))).map((mean) => 10 * Math.log10(1e-12 + mean));
  standardise(bands, count);
  return { fps, scale: HOP * factor, count, bands, onset, level: Float32Array.from(level) };
}

function halved(samples: Float32Array): Float32Array {
  const half = new Float32Array(samples.length >> 1);
  for (let i = 0; i < half.length; i++) half[i] = ((samples[2 * i] as number) + (samples[2 * i + 1] as number)) / 2;
  return half;
}

/** The first bin of each band, and the end of the last: evenly spaced for the ear, from 80 Hz to 10 kHz at most. */
function bandEdges(rate: number): number[] {
  const binHz = rate / FFT_SIZE;
  const top = Math.min(10_000, rate / 2 - binHz);
  const edges: number[] = [];
  for (let edge = 0; edge <= BANDS; edge++) {
    const bin = Math.max(1, Math.round((80 * (top / 80) ** (edge / BANDS)) / binHz));
    edges.push(Math.max(bin, (edges.at(-1) ?? 0) + 1));
  }
  return edges;
}

/** For each place the mean of the values up to `half` places away. */
function around(values: Float64Array | Float32Array, half: number): Float64Array {
  const sums = new Float64Array(values.length + 1);
  for (let i = 0; i < values.length; i++) sums[i + 1] = (sums[i] as number) + (values[i] as number);
  return Float64Array.from(values, (_, i) => {
    const [from, to] = [Math.max(0, i - half), Math.min(values.length, i + half + 1)];
    return ((sums[to] as number) - (sums[from] as number)) / (to - from);
  });
}

function standardise(bands: Float32Array, count: number): void {
  for (let band = 0; band < BANDS; band++) {
    let [sum, squares] = [0, 0];
    for (let i = band; i < bands.length; i += BANDS) sum += bands[i] as number;
    const mean = sum / count;
    for (let i = band; i < bands.length; i += BANDS) squares += ((bands[i] as number) - mean) ** 2;
    const deviation = Math.sqrt(squares / count) || 1;
    for (let i = band; i < bands.length; i += BANDS) bands[i] = ((bands[i] as number) - mean) / deviation;
  }
}

/** The value between two places. */
function at(values: Float32Array | Float64Array, i: number): number {
  const place = Math.floor(i);
  const [value, next] = [values[place], values[place + 1]];
  if (value === undefined) return 0;
  return next === undefined ? value : value + (next - value) * (i - place);
}

/** The beat that the notes follow, or null when they follow none. `prior` is the expected tempo in beats a minute. */
export function findBeat(onset: Float32Array, fps: number, prior: number): Beat | null {
  const count = onset.length;
  const mean = around(onset, Math.max(1, Math.round(fps / 2)));
  const sharp = onset.map((value, i) => Math.max(0, value - (mean[i] as number)));
  const kernel = [0.054, 0.242, 0.399, 0.242, 0.054];
  const strokes = sharp.map((_, i) => kernel.reduce((sum, weight, k) => sum + weight * (sharp[i + k - 2] ?? 0), 0));

  const alike = (lag: number) => {
    let sum = 0;
    for (let i = 0; i + lag < count; i++) sum += (strokes[i] as number) * (strokes[i + lag] as number);
    return sum / Math.max(1, count - lag);
  };
  const most = alike(0);
  const minLag = Math.max(2, Math.floor((60 * fps) / 200));
  const maxLag = Math.min(Math.ceil((60 * fps) / 60), Math.floor(count / 8));
  if (!(most > 0) || maxLag <= minLag + 2) return null;
  const table = Float64Array.from({ length: 4 * maxLag + 2 }, (_, lag) => (lag < minLag - 1 ? 0 : alike(lag)));

  let best = { lag: 0, comb: 0, score: -Infinity };
  for (let lag = minLag; lag <= maxLag; lag += 0.125) {
    const comb = (at(table, lag) + at(table, 2 * lag) + at(table, 3 * lag) + at(table, 4 * lag)) / 4;
    const octaves = Math.log2((60 * fps) / lag / prior);
    const score = comb * Math.exp(-0.5 * (octaves / 0.9) ** 2);
    if (score > best.score) best = { lag, comb, score };
  }
  if (best.comb < 0.12 * most) return null;

  const found = bestPhase(strokes, best.lag);
  let refined = { period: best.lag, ...found };
  for (let step = -30; step <= 30; step++) {
    const period = best.lag * (1 + step * 0.0005);
    const phase = bestPhase(strokes, period);
    if (phase.sum * period > refined.sum * refined.period) refined = { period, ...phase };
  }
  return { period: refined.period, phase: refined.phase };
}

function bestPhase(strokes: Float32Array, period: number): { phase: number; sum: number } {
  let best = { phase: 0, sum: -Infinity };
  for (let phase = 0; phase < period; phase += 0.25) {
    let sum = 0;
    for (let t = phase; t < strokes.length; t += period) sum += at(strokes, t);
    if (sum > best.sum) best = { phase, sum };
  }
  return best;
}
