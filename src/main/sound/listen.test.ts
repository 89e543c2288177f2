/*
 * Made-up sounds go through `listen`, and its report is compared with the faults put into them, or
 * with none where the sound is as it should be. Recordings without their lengths go through
 * `readHeard` first.
 */
import { expect, test } from "vitest";
import { listen, readHeard } from "./listen.ts";
import { noise, sine, sound, square } from "./testing/sounds.ts";
import { encodePcmWav } from "./wav.ts";

/** Four notes a second, as an old console plays them. */
const chipTune = (t: number) => square([110, 220, 440, 330][Math.floor(t * 4) % 4] as number, 0.2)(t);

/** Ambience at its usual level, and now and then a hit at its own. */
function forest() {
  const leaves = noise(0.06);
  const bang = noise(0.6, 2);
  return (t: number) => leaves() + bang() * Math.exp(-8 * (t % 3)) * (t > 3 ? 1 : 0);
}

test("sounds that are right are heard as right", () => {
  // Every edge of the tune is a big jump, but `isWaveform` finds three more like it within 50 ms,
  // so none is a click.
  for (const wave of [chipTune, forest(), sine(60, -12)]) {
    expect(listen(sound(8, wave))).toMatchObject({ clicks: [], spikes: [], silences: [], clipped: { count: 0 } });
  }
});

test("each fault is heard where it is", () => {
  const step = (at: number, jump: number) => (t: number) => (t < at ? 0 : jump);
  const music = sine(220, -20);
  expect(listen(sound(4, (t) => music(t) + step(2, 0.4)(t))).clicks).toEqual([{ t: 2, jump: expect.closeTo(0.4, 1) }]);
  // Jumps less than 20 ms apart count as one click, so 15 ms gives one and 25 ms two.
  const apart = (gap: number) => listen(sound(1, (t) => step(0.5, 0.3)(t) - step(0.5 + gap, 0.2)(t))).clicks.length;
  expect([apart(0.015), apart(0.025)]).toEqual([1, 2]);

  const gap = listen(sound(10.03, (t) => (t > 2 && t < 3.9 ? 0 : t > 5 ? 0 : music(t))));
  expect(gap.silences).toEqual([
    { from: 5, to: 10.03 },
    { from: 2, to: 3.9 },
  ]);

  // The blast fills one second of eight, so the median moment stays at the quiet level, 18 dB
  // lower.
  const blast = listen(sound(8, (t) => sine(500, t > 5 && t < 6 ? -2 : -20)(t)));
  expect(blast.spikes).toEqual([{ t: expect.closeTo(5.5, 0), over: expect.closeTo(18, 0) }]);
  expect(blast.loudest?.lufs).toBeCloseTo(-5.7, 1);

  const both = (t: number) => (t > 1 ? 1 : 0.5);
  // `t > 1` leaves 440 frames at full level, and each counts once per channel.
  expect(listen(sound(1.01, both, both)).clipped).toEqual({ count: 2 * 440, t: 1 });
});

test("a recording that was broken off is read to its end, and silence has no loudness", () => {
  const file = Buffer.from(encodePcmWav(sound(2, () => 0)));
  file.writeUInt32LE(0, 4);
  // This zero is what makes `readHeard` work out both lengths from the file's size.
  file.writeUInt32LE(0, 40);
  const pcm = readHeard(file);
  expect(pcm && listen(pcm)).toEqual({
    seconds: 2,
    peak: -Infinity,
    clipped: { count: 0 },
    silences: [{ from: 0, to: 2 }],
    clicks: [],
    spikes: [],
  });
  expect(readHeard(Buffer.from("nothing"))).toBeNull();
});
