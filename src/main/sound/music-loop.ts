import { clamp, round1 } from "../../shared/numbers.ts";
import { analyse, BANDS, findBeat, type MusicAnalysis } from "./music-analysis.ts";
import { monoMix, type Pcm, pcmFrames, slicePcm } from "./pcm.ts";

export type MusicLoop = {
  /** The track up to the loop's end, which turns into what comes before its start. */
  pcm: Pcm;
  loopStart: number;
  bpm?: number;
  /** How alike the loop's two ends sound, 0 to 1. */
  likeness: number;
};

/** Makes a track play on for ever: its intro once, and then from `loopStart` to the end, without a seam to be heard. */
export function loopMusic(pcm: Pcm, { bpm }: { bpm?: number } = {}): MusicLoop {
  const rate = pcm.sampleRate;
  const frames = pcmFrames(pcm);
  if (frames < 8 * rate) return loopWhole(pcm);
  const music = analyse(pcm);
  const beat = findBeat(music.onset, music.fps, bpm !== undefined && bpm >= 40 && bpm <= 240 ? bpm : 120);
  const period = beat?.period ?? music.fps / 2;
  const fadeSeconds = beat ? clamp(period / music.fps, 0.12, 0.5) : 0.75;
  const found = bestLoop(music, {
    period,
    phase: beat?.phase ?? 0,
    bar: beat ? 4 : 1,
    fade: (fadeSeconds * rate) / music.scale,
  });
  if (!found) return loopWhole(pcm);

  const fade = Math.round(fadeSeconds * rate);
  const start = Math.max(fade, Math.round(found.start * music.scale));
  const mix = monoMix(pcm);
  const rough = Math.round(found.end * music.scale);
  const near = beat ? onBeat(mix, rate, start, rough, (period / music.fps) * 1000) : rough;
  const compared = Math.min(Math.round(0.05 * rate), frames - near);
  const aligned = near + alignAt(mix, start, near, beat ? Math.round(0.004 * rate) : music.scale, compared);
  const end = Math.min(frames, Math.max(start + fade + 1, aligned));
  return {
    pcm: crossfaded(pcm, start, end, fade),
    loopStart: start,
    ...(beat && { bpm: round1((60 * music.fps) / period) }),
    likeness: clamp(found.likeness, 0, 1),
  };
}

function loopWhole(pcm: Pcm): MusicLoop {
  const frames = pcmFrames(pcm);
  const fade = Math.min(Math.round(0.75 * pcm.sampleRate), Math.floor(frames / 4));
  return { pcm: crossfaded(pcm, fade, frames, fade), loopStart: fade, likeness: 0 };
}

/** In analysis frames. Loops are whole bars long: `bar` beats of `period`, counted from `phase`. */
type Grid = { period: number; phase: number; bar: number; fade: number };

type Found = { start: number; end: number; likeness: number };

/** The start on the grid and the end some bars later at which the music sounds most alike. Longer loops win by a little. */
function bestLoop(music: MusicAnalysis, { period, phase, bar, fade }: Grid): Found | null {
  const { level, count } = music;
  const body = level.toSorted()[Math.floor(0.75 * count)] ?? 0;
  const introEnd = Math.max(
    0,
    level.findIndex((value) => value >= body - 10),
  );
  const outroStart = Math.max(
    0,
    level.findLastIndex((value) => value >= body - 6),
  );
  const reach = Math.max(4, Math.round(4 * period));
  const first = Math.max(introEnd, fade + 2, reach);
  const bodyBeats = Math.max(0, (outroStart - first) / period);
  const fewest = Math.min(Math.floor(bodyBeats / bar) * bar, Math.max(16, Math.ceil((0.5 * bodyBeats) / bar) * bar));
  const likeness = likenessIn(music, reach);

  let best: (Found & { score: number }) | null = null;
  for (let start = phase; start < first + 0.4 * (outroStart - first); start += period * bar) {
    if (start < first) continue;
    const from = Math.round(start);
    const longest = Math.floor((outroStart - start) / period / bar) * bar;
    for (let beats = longest; beats >= Math.max(bar, fewest); beats -= bar) {
      const ideal = start + beats * period;
      const slack = Math.max(1, Math.round(period / 4 + beats * period * 0.002));
      for (let end = Math.round(ideal) - slack; end <= Math.round(ideal) + slack; end++) {
        if (end <= start || end + reach >= count) continue;
        const alike = likeness(from, end);
        const isPhrase = bar > 1 && beats % 16 === 0;
        const score = alike + (0.05 * beats) / Math.max(1, bodyBeats) + (isPhrase ? 0.01 : 0);
        if (!best || score > best.score) best = { start, end, likeness: alike, score };
      }
    }
  }
  return best;
}

/** How alike the music sounds around two frames, over `reach` frames to each side: the mean cosine of their bands. */
function likenessIn({ bands, count }: MusicAnalysis, reach: number): (a: number, b: number) => number {
  const units = new Float32Array(bands.length);
  for (let frame = 0; frame < bands.length; frame += BANDS) {
    let squares = 0;
    for (let i = frame; i < frame + BANDS; i++) squares += (bands[i] as number) ** 2;
    const length = Math.sqrt(squares) || 1;
    for (let i = frame; i < frame + BANDS; i++) units[i] = (bands[i] as number) / length;
  }
  return (a, b) => {
    let [sum, pairs] = [0, 0];
    for (let k = Math.max(-reach, -a, -b); k <= reach && a + k < count && b + k < count; k++) {
      const [left, right] = [(a + k) * BANDS, (b + k) * BANDS];
      for (let i = 0; i < BANDS; i++) sum += (units[left + i] as number) * (units[right + i] as number);
      pairs++;
    }
    return pairs === 0 ? 0 : sum / pairs;
  };
}

/**
 * The end at which the strokes around it fall as those around the start do. The sound of one moment can't tell: a drum that
 * fades away is like itself a few hundredths of a second later, and music that comes back so much too early stumbles.
 */
function onBeat(mix: Float32Array, rate: number, start: number, end: number, beatMs: number): number {
  const strokes = strokesOf(mix, rate);
  const [from, to] = [start, end].map((frame) => Math.round((frame / rate) * 1000)) as [number, number];
  const range = Math.round(beatMs / 4);
  const reach = Math.max(0, Math.min(Math.round(4 * beatMs), from, strokes.length - to - range));
  const shift = alignAt(strokes, from - reach, to - reach, range, 2 * reach);
  return start + Math.round(((to + shift - from) / 1000) * rate);
}

/** How much louder the music gets in each millisecond. */
function strokesOf(mix: Float32Array, rate: number): Float32Array {
  const energy = new Float64Array(mix.length + 1);
  for (let i = 0; i < mix.length; i++) energy[i + 1] = (energy[i] as number) + (mix[i] as number) ** 2;
  const at = (ms: number) => energy[Math.min(mix.length, Math.max(0, Math.round((ms / 1000) * rate)))] as number;
  const loudness = (ms: number) => Math.sqrt(Math.max(0, at(ms + 10) - at(ms)));
  return Float32Array.from({ length: Math.floor((mix.length / rate) * 1000) }, (_, ms) =>
    Math.max(0, loudness(ms) - loudness(ms - 10)),
  );
}

/** The shift, up to `range` either way, that best lines up the samples from `b` on with those from `a` on. */
function alignAt(samples: Float32Array, a: number, b: number, range: number, length: number): number {
  let best = { shift: 0, score: -Infinity };
  for (let shift = -range; shift <= range; shift++) {
    const from = b + shift;
    if (from < 0 || from + length > samples.length || a + length > samples.length) continue;
    let [product, energy] = [0, 0];
    for (let i = 0; i < length; i++) {
      const sample = samples[from + i] as number;
      product += (samples[a + i] as number) * sample;
      energy += sample * sample;
    }
    const score = energy > 0 ? product / Math.sqrt(energy) : -Infinity;
    if (score > best.score) best = { shift, score };
  }
  return best.shift;
}

/** The frames before `end`, of which the last turn into those before `start`: from there on it continues as it should. */
function crossfaded(pcm: Pcm, start: number, end: number, fade: number): Pcm {
  const result = slicePcm(pcm, 0, end);
  const count = Math.min(fade, start, end);
  for (let i = 0; i < count; i++) {
    const gain = 0.5 - 0.5 * Math.cos((Math.PI * (i + 1)) / count);
    for (const [n, channel] of result.channels.entries()) {
      const before = pcm.channels[n]?.[start - count + i] as number;
      channel[end - count + i] = (1 - gain) * (channel[end - count + i] as number) + gain * before;
    }
  }
  return result;
}
