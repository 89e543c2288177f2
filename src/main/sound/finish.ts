import { integratedLoudness, maxMomentaryLoudness } from "./loudness.ts";
import { loopMusic } from "./music-loop.ts";
import { copyOf, monoMix, type Pcm, pcmFrames, peakOf, removeDc, scalePcm, slicePcm } from "./pcm.ts";
import { decodeWav, encodePcmWav } from "./wav.ts";

/** Loudness targets in LUFS: of one-shots the loudest moment counts, of what loops the whole. */
const EFFECT_LOUDNESS = -14;
const QUIET_EFFECT_LOUDNESS = -24;
const LOOPED_EFFECT_LOUDNESS = -20;
const AMBIENCE_LOUDNESS = -26;
const MUSIC_LOUDNESS = -18;

const PEAK_CEILING = 10 ** (-1 / 20);

/** Sounds that are heard all the time: the interface's, letters that appear, steps. */
const QUIET_EFFECT = /^(ui_|blip|step)|step$|steps?_|footstep/;

/** What a sound is to the game, as far as it matters for its end and its level. */
export type SoundUse =
  | { kind: "effect"; loop?: boolean; key?: string }
  | { kind: "ambience" }
  | { kind: "music"; loop?: boolean; bpm?: number };

/** A sound as it is stored. One that loops plays on from the frame `loopStart` when it comes to its end. */
export type FinishedSound = { pcm: Pcm; loopStart?: number };

export function effectLoudness(key = ""): number {
  return QUIET_EFFECT.test(key) ? QUIET_EFFECT_LOUDNESS : EFFECT_LOUDNESS;
}

/** Brings a sound that measures `loudness` to `target`, or as near as its peaks allow. Changes the sound it is given. */
function levelTo(pcm: Pcm, loudness: number, target: number): Pcm {
  const peak = peakOf(pcm);
  if (!Number.isFinite(loudness) || peak === 0) return pcm;
  return scalePcm(pcm, Math.min(10 ** ((target - loudness) / 20), PEAK_CEILING / peak));
}

/** One channel in place of several that say the same. */
function monoIfSame(pcm: Pcm, tolerance = 0.01): Pcm {
  const [first, ...others] = pcm.channels;
  if (!first || others.length === 0) return pcm;
  let [total, apart] = [0, 0];
  for (const other of others) {
    for (let i = 0; i < first.length; i++) {
      const [a, b] = [first[i] as number, other[i] as number];
      total += a * a + b * b;
      apart += (a - b) ** 2;
    }
  }
  if (total > 0 && apart / total > tolerance) return pcm;
  return { sampleRate: pcm.sampleRate, channels: [monoMix(pcm)] };
}

/** Fades `length` frames from `from` on. Changes the sound it is given. */
function fadePcm(pcm: Pcm, from: number, length: number, direction: "in" | "out"): Pcm {
  const count = Math.max(0, Math.min(Math.round(length), pcmFrames(pcm) - from));
  for (let i = 0; i < count; i++) {
    const rise = 0.5 - 0.5 * Math.cos(Math.PI * (count === 1 ? 1 : i / (count - 1)));
    const gain = direction === "in" ? rise : 1 - rise;
    for (const channel of pcm.channels) channel[from + i] = (channel[from + i] as number) * gain;
  }
  return pcm;
}

const SILENCE_DB = -120;

/** The level of each `win` frames in dB, all channels together. */
function envelope(pcm: Pcm, win: number): number[] {
  const frames = pcmFrames(pcm);
  const levels: number[] = [];
  for (let start = 0; start < frames; start += win) {
    const end = Math.min(frames, start + win);
    let sum = 0;
    for (const channel of pcm.channels) for (let i = start; i < end; i++) sum += (channel[i] as number) ** 2;
    const power = sum / (end - start) / pcm.channels.length;
    levels.push(Math.max(SILENCE_DB, 10 * Math.log10(power)));
  }
  return levels;
}

/** An effect, trimmed to its sound, faded and levelled. One that loops is only levelled: its pauses belong to it. */
export function finishEffect(source: Pcm, { loop, key }: { loop?: boolean; key?: string } = {}): FinishedSound {
  const pcm = monoIfSame(copyOf(source));
  if (loop) {
    removeDc(pcm);
    return { pcm: levelTo(pcm, integratedLoudness(pcm), LOOPED_EFFECT_LOUDNESS), loopStart: 0 };
  }
  const rate = pcm.sampleRate;
  const win = Math.max(1, Math.round(0.005 * rate));
  const levels = envelope(pcm, win);
  const top = levels.reduce((most, level) => Math.max(most, level), SILENCE_DB);
  if (top <= -100) return { pcm };

  const first = levels.findIndex((level) => level > top - 45);
  const last = levels.findLastIndex((level) => level > top - 55);
  const from = Math.max(0, first * win - Math.round(0.004 * rate));
  const to = Math.min(pcmFrames(pcm), (last + 1) * win + Math.round(0.03 * rate));
  const cut = removeDc(slicePcm(pcm, from, to));
  const frames = to - from;
  const seconds = frames / rate;
  fadePcm(cut, 0, 0.002 * rate, "in");
  const tailFrames = Math.round(0.05 * rate);
  const [tail = SILENCE_DB] = envelope(slicePcm(cut, Math.max(0, frames - tailFrames), frames), tailFrames);
  // What is still loud was broken off by the model, and needs time to end.
  const fade = tail > top - 20 ? Math.min(0.4, 0.15 * seconds) : Math.min(0.05, 0.1 * seconds);
  const fadeFrames = Math.max(1, Math.round(fade * rate));
  fadePcm(cut, frames - fadeFrames, fadeFrames, "out");
  return { pcm: levelTo(cut, maxMomentaryLoudness(cut), effectLoudness(key)) };
}

export function finishAmbience(source: Pcm): FinishedSound {
  const pcm = monoIfSame(removeDc(copyOf(source)));
  return { pcm: levelTo(pcm, integratedLoudness(pcm), AMBIENCE_LOUDNESS), loopStart: 0 };
}

/** Music, made into a loop unless `loop` is false. `bpm` is the tempo that was asked for, and then the one found. */
export function finishMusic(
  source: Pcm,
  { loop = true, bpm }: { loop?: boolean; bpm?: number } = {},
): FinishedSound & { bpm?: number } {
  if (!loop) {
    const { pcm } = finishEffect(source);
    return { pcm: levelTo(pcm, integratedLoudness(pcm), MUSIC_LOUDNESS) };
  }
  const looped = loopMusic(removeDc(copyOf(source)), { bpm });
  levelTo(looped.pcm, integratedLoudness(looped.pcm, looped.loopStart), MUSIC_LOUDNESS);
  return { pcm: looped.pcm, loopStart: looped.loopStart, ...(looped.bpm !== undefined && { bpm: looped.bpm }) };
}

/** Makes a model's WAV file into the one that the game gets, or gives null when there is no sound in it to be read. */
export function finishSound(
  file: Uint8Array,
  use: SoundUse,
): { file: Uint8Array; seconds: number; bpm?: number } | null {
  const source = decodeWav(file);
  if (!source) return null;
  const finished: FinishedSound & { bpm?: number } =
    use.kind === "music"
      ? finishMusic(source, use)
      : use.kind === "ambience"
        ? finishAmbience(source)
        : finishEffect(source, use);
  const { pcm, loopStart, bpm } = finished;
  return {
    file: encodePcmWav(pcm, { loopStart }),
    seconds: pcmFrames(pcm) / pcm.sampleRate,
    ...(bpm !== undefined && { bpm }),
  };
}
