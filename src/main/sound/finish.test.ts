/*
 * Feeds computed sounds to the finishing functions and measures what comes back: length, channels,
 * peaks, loudness and loop point. Since each sound is built from known times and tempos, the right
 * cut or loop can be worked out beforehand. The music tests compare loops in bars or beats rather
 * than in frames, so the loop may be placed anywhere that fits the rhythm.
 */
import { expect, test } from "vitest";
import { effectLoudness, finishAmbience, finishEffect, finishMusic } from "./finish.ts";
import { integratedLoudness, maxMomentaryLoudness } from "./loudness.ts";
import { type Pcm, pcmFrames, peakOf } from "./pcm.ts";
import { noise, sine, sound } from "./testing/sounds.ts";

function seconds(pcm: Pcm): number {
  return pcmFrames(pcm) / pcm.sampleRate;
}

test("an effect is cut to its sound, starts and ends without a click, and has its level", () => {
  // Outside 0.5 to 1.2 s there is a constant 0.0001, or -80 dB, which lies just under the trimming
  // threshold of 55 dB below the loudest window.
  const hit = (t: number) => (t < 0.5 || t > 1.2 ? 0.0001 : 0.1 * Math.exp(-3 * (t - 0.5)) * Math.sin(2000 * t));
  const source = sound(3, hit, hit);
  const { pcm, loopStart } = finishEffect(source, { key: "explosion" });
  expect(loopStart).toBeUndefined();
  expect(pcm.channels).toHaveLength(1);
  // The hit lasts 0.7 s, and 4 ms before and 30 ms after it are kept: about 0.734 s, plus a little
  // from rounding to whole windows.
  expect(seconds(pcm)).toBeCloseTo(0.73, 1);
  expect([pcm.channels[0]?.[0], pcm.channels[0]?.at(-1)]).toEqual([0, 0]);
  expect(maxMomentaryLoudness(pcm)).toBeCloseTo(-14, 1);
  expect(source.channels[0]?.[Math.round(44_100 * 0.6)]).toBeCloseTo(hit(0.6), 3); // as it was
});

test("what a model broke off gets time to end, and peaks hold the level down", () => {
  const { pcm } = finishEffect(sound(2, sine(440, -20)));
  const [samples = new Float32Array()] = pcm.channels;
  const end = samples.subarray(Math.round(-0.15 * 44_100));
  // The tone is still loud at its end, so it gets the long fade of 0.15 × 2 s = 0.3 s. Where the
  // last 0.15 s begin, the gain is already down to a half.
  expect(Math.max(...end)).toBeLessThan(0.65 * peakOf(pcm));
  const spike = finishEffect(
    sound(1, (t) => (Math.floor(t * 44_100) % 4410 === 0 ? 0.5 : 0.0005 * Math.sin(3000 * t))),
  ).pcm;
  // Clicks one frame long measure as quiet, so reaching -14 would take a gain that overshoots full
  // scale. The gain stops where the peak is 10^(-1/20), about 0.891, and the loudness stays far
  // below its target.
  expect(peakOf(spike)).toBeCloseTo(0.891, 2);
  expect(maxMomentaryLoudness(spike)).toBeLessThan(-20);
});

test("silence stays silence, and what loops keeps its length", () => {
  const silence = finishEffect(
    sound(
      1,
      () => 0,
      () => 0,
    ),
  ).pcm;
  // Silence is merged to one channel but returned before the trimming, so all 44,100 frames
  // remain.
  expect([silence.channels.length, pcmFrames(silence), peakOf(silence)]).toEqual([1, 44_100, 0]);
  // Two different noises, so that the channels aren't merged into one.
  const leaves = [noise(0.3), noise(0.3, 7)];
  for (const [finished, level] of [
    [finishEffect(sound(2, ...leaves), { loop: true }), -20],
    [finishAmbience(sound(2, ...leaves)), -26],
  ] as const) {
    expect(finished.loopStart).toBe(0);
    expect([finished.pcm.channels.length, seconds(finished.pcm)]).toEqual([2, 2]);
    expect(integratedLoudness(finished.pcm)).toBeCloseTo(level, 1);
  }
});

test("quiet effects are told by their keys", () => {
  for (const key of ["ui_click", "step_grass", "footsteps", "wood_step", "blip"]) expect(effectLoudness(key)).toBe(-24);
  for (const key of ["explosion", undefined]) expect(effectLoudness(key)).toBe(-14);
});

/** A drum on every beat and a bass that changes with every bar, with a quiet intro and a fading end. */
function song(length: number, bpm: number): Pcm {
  const drum = noise(0.4);
  return sound(length, (t) => {
    const beat = (t * bpm) / 60;
    // A new note every 4 beats and four notes in turn: the pattern repeats after 16 beats, which
    // at 100 bpm is 9.6 s.
    const bass = [55, 65.4, 49, 73.4][Math.floor(beat / 4) % 4] as number;
    // The last 4 s fall in a straight line: in a song of 60 s, the level is 1 at 56 s and 0.5 at
    // 58 s.
    const level = t < 4 ? 0.02 : Math.min(1, (length - t) / 4);
    return level * (drum() * Math.exp(-12 * (beat % 1)) + 0.3 * Math.sin(2 * Math.PI * 4 * bass * t));
  });
}

test("music loops over whole bars, from after its intro to before its end, without a seam", () => {
  const { pcm, loopStart = 0, bpm = 0 } = finishMusic(song(60, 100), { bpm: 100 });
  expect(Math.abs(bpm - 100)).toBeLessThan(0.5);
  const loop = (pcmFrames(pcm) - loopStart) / pcm.sampleRate;
  // A beat at 100 bpm takes 0.6 s, so a bar of four takes 2.4 s.
  const bars = loop / (4 * 0.6);
  expect(Math.abs(bars - Math.round(bars))).toBeLessThan(0.02);
  expect(Math.round(bars) % 4).toBe(0); // the bass is back where it was
  expect(loop).toBeGreaterThan(25);
  expect(loopStart / pcm.sampleRate).toBeGreaterThan(3.5);
  expect(seconds(pcm)).toBeLessThan(57);
  expect(integratedLoudness(pcm, loopStart)).toBeCloseTo(-18, 1);

  const [samples = new Float32Array()] = pcm.channels;
  // These frames lead up to the loop point. If the file ends on nearly the same ones, the jump
  // back carries on the wave without a click.
  const before = samples.subarray(loopStart - 100, loopStart);
  expect(
    samples
      .subarray(-100)
      .map((sample, i) => Math.abs(sample - (before[i] as number)))
      .every((gap) => gap < 0.05),
  ).toBe(true);
});

test("music doesn't stumble where it comes round", () => {
  const hiss = noise(0.25);
  const hit = (t: number) => Math.min(1, t / 0.003) * Math.exp(-25 * t);
  // Both waves take the beat counted from the start, the seconds since that beat began, and the
  // time in the whole piece.
  const drums = (beat: number, since: number, t: number) =>
    hit(since) * (Math.floor(beat) % 2 ? hiss() : sine(55, -6)(since)) +
    sine([196, 220, 262, 175][Math.floor(beat / 4) % 4] as number, -18)(t);
  const pipes = (beat: number, since: number, t: number) =>
    Math.min(1, since / 0.05) *
    Math.exp(-2 * since) *
    sine([392, 440, 523, 494, 330, 349, 294, 262][Math.floor(beat) % 8] as number, -10)(t);
  for (const [wave, bpm] of [
    [drums, 90],
    [pipes, 150],
  ] as const) {
    const length = 60 / bpm;
    // No tempo is passed, so the loop has to be found from the sound alone.
    const { pcm, loopStart = 0 } = finishMusic(sound(80, (t) => wave(t / length, t % length, t)));
    const beats = (pcmFrames(pcm) - loopStart) / pcm.sampleRate / length;
    expect(Math.round(beats) % 4).toBe(0);
    // Times the beat's length, the error is in seconds: under 6 ms, which at 150 bpm is 0.015 of a
    // beat.
    expect(Math.abs(beats - Math.round(beats)) * length).toBeLessThan(0.006);
  }
});

test("music without a beat, short music and music that ends", () => {
  const drone = (t: number) => 0.2 * Math.sin(2 * Math.PI * (110 + 5 * Math.sin(t / 5)) * t);
  expect(finishMusic(sound(30, drone))).toMatchObject({ loopStart: expect.any(Number) });
  const short = finishMusic(sound(7.9, drone));
  // At 44,100 frames a second, 33,075 is 0.75 s: the piece keeps its full length and comes back in
  // shortly after its start.
  expect(short).toMatchObject({ loopStart: 33_075, pcm: { channels: [{ length: 7.9 * 44_100 }] } });
  expect(short.bpm).toBeUndefined();
  const once = finishMusic(sound(9, drone), { loop: false });
  expect(once.loopStart).toBeUndefined();
  // Music that ends is trimmed and faded like an effect, but then levelled by its loudness as a
  // whole, hence -18 and not -14.
  expect(integratedLoudness(once.pcm)).toBeCloseTo(-18, 1);
});
