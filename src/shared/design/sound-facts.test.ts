import { expect, test } from "vitest";
import type { Sound } from "./records/sound.ts";
import { madeSeconds, soundLoops } from "./sound-facts.ts";

test("music and ambience loop unless told otherwise, effects only when told", () => {
  expect((["sfx", "music", "ambience"] as const).map((kind) => soundLoops({ kind }))).toEqual([false, true, true]);
  expect(soundLoops({ kind: "music", loop: false })).toBe(false);
  expect(soundLoops({ kind: "sfx", loop: true })).toBe(true);
});

test.each<[Pick<Sound, "kind" | "loop" | "seconds">, number]>([
  [{ kind: "sfx" }, 1.5],
  [{ kind: "sfx", loop: true }, 10],
  [{ kind: "ambience", loop: false }, 20],
  [{ kind: "ambience", seconds: 4 }, 4],
])("%o is made %d s long", (sound, seconds) => {
  expect(madeSeconds(sound)).toBe(seconds);
});
