/*
 * Tones of known level are measured and compared with the loudness expected of them. A sine's mean
 * power is 3 dB under that of its peak, and two equal channels add those 3 dB back, so a tone in
 * both reads as its dBFS.
 */
import { expect, test } from "vitest";
import { integratedLoudness, maxMomentaryLoudness } from "./loudness.ts";
import { sine, soundAt } from "./testing/sounds.ts";

/** A tone of 1 kHz in both channels that changes its level, as EBU Tech 3341 lays them out. */
function tone(rate: number, parts: readonly { seconds: number; dbfs: number }[]) {
  const levels = parts.flatMap(({ seconds, dbfs }) => Array.from({ length: seconds * 10 }, () => dbfs)); // each 0.1 s
  const wave = (t: number) => sine(1000, levels[Math.floor(t * 10)])(t);
  return soundAt(rate, levels.length / 10, wave, wave);
}

const part = (seconds: number, dbfs: number) => ({ seconds, dbfs });

// With quiet ends, the mean of all blocks is about -24.2, so the relative gate lies near -34.2 and
// drops the ends at -36. Without it the result would stay at -24.2.
test.each([
  ["a steady tone", 44_100, [part(20, -23)], -23],
  ["a quiet one", 48_000, [part(20, -33)], -33],
  ["quiet ends, below the relative gate", 22_050, [part(10, -36), part(60, -23), part(10, -36)], -23],
  ["silent ends too", 22_050, [part(10, -72), part(10, -36), part(60, -23), part(10, -36), part(10, -72)], -23],
  ["parts that all count", 32_000, [part(20, -26), part(20.1, -20), part(20, -26)], -23],
])("%s at %d Hz measures what the standard says", (_, rate, parts, expected) => {
  expect(Math.abs(integratedLoudness(tone(rate, parts)) - expected)).toBeLessThan(0.1);
});

test("one channel at full scale, short sounds and silence", () => {
  const full = soundAt(48_000, 3, sine(997), () => 0);
  expect(integratedLoudness(full)).toBeCloseTo(-3.01, 1);
  // The power is divided by a whole block even when the sound is shorter, which costs 3 dB here.
  expect(maxMomentaryLoudness(soundAt(48_000, 0.2, sine(997)))).toBeCloseTo(-6.02, 1); // half a block of it
  // Even 0 seconds make one block, of power 0.
  for (const seconds of [0, 0.1, 3]) {
    expect(integratedLoudness(soundAt(48_000, seconds, () => 0))).toBe(-Infinity);
    expect(maxMomentaryLoudness(soundAt(48_000, seconds, () => 0))).toBe(-Infinity);
  }
});
