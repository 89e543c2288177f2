import { expect, test } from "vitest";
import { listen } from "../sound/listen.ts";
import { noise, sound, square } from "../sound/testing/sounds.ts";
import { playtestFindings } from "./report.ts";

/** Recordings of runs: what is right, and the same with one fault. */
const chipTune = (t: number) => square([110, 220, 440, 330, 165][Math.floor(t * 4) % 5] as number, 0.15)(t);
const leaves = noise(0.05);
const owl = (t: number) => 0.3 * Math.sin(2 * Math.PI * 400 * t) * Math.max(0, Math.sin(t * 2)) ** 8;
const forest = (t: number) => leaves() + owl(t);
const organ = (t: number) => 0.2 * (Math.sin(2 * Math.PI * 220 * t) + Math.sin(2 * Math.PI * 330 * t));

test.each<[string, (t: number) => number, string[]]>([
  ["a chip tune", chipTune, []],
  ["a quiet forest", forest, []],
  [
    "a click",
    (t) => organ(t) + (t > 4 ? 0.3 : 0),
    ["1 click in the sound, at 4s: a sound starting or stopping without a fade."],
  ],
  [
    "a loop with a gap",
    (t) => (t % 3 > 2.9 ? 0 : organ((t % 3) + 0.001)),
    [expect.stringMatching(/clicks? in the sound, at 2\.9s/)],
  ],
  [
    "a blast",
    (t) => forest(t) + (t > 5 && t < 5.5 ? 0.8 * Math.sin(3000 * t) * Math.sin(2 * Math.PI * (t - 5)) : 0),
    [expect.stringMatching(/^A sound jumps \d+(\.\d)? LU over the rest of the mix at 5\./)],
  ],
])("a recording of %s", (_, wave, told) => {
  const heard = listen(sound(10, wave));
  const findings = playtestFindings({ finished: true, seconds: 10, errors: [], screens: [], heard });
  expect(findings.filter(({ kind }) => kind === "problem").map(({ text }) => text)).toEqual(told);
});
