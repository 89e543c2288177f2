import type { Pcm } from "../pcm.ts";

/** A sound from a function of time, or one for each channel. */
export function sound(seconds: number, ...waves: ((t: number) => number)[]): Pcm {
  return soundAt(44_100, seconds, ...waves);
}

export function soundAt(sampleRate: number, seconds: number, ...waves: ((t: number) => number)[]): Pcm {
  const frames = Math.round(seconds * sampleRate);
  return {
    sampleRate,
    channels: waves.map((wave) => Float32Array.from({ length: frames }, (_, i) => wave(i / sampleRate))),
  };
}

export function sine(frequency: number, dbfs = 0): (t: number) => number {
  const level = 10 ** (dbfs / 20);
  return (t) => level * Math.sin(2 * Math.PI * frequency * t);
}

export function square(frequency: number, level: number): (t: number) => number {
  return (t) => ((t * frequency) % 1 < 0.5 ? level : -level);
}

/** The same noise in every run: a number from -1 to 1 for each sample. */
export function noise(level: number, seed = 1): () => number {
  let state = seed;
  return () => {
    state = (state * 1_664_525 + 1_013_904_223) >>> 0;
    return level * (state / 2 ** 31 - 1);
  };
}
