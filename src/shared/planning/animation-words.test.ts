/*
 * Checks which phrases of a description are reported for which kind of animation, and that the
 * studio's own texts pass.
 */
import { expect, test } from "vitest";
import { MOTION_LIBRARY } from "../moves/library.ts";
import { ANIMATION_PRESETS } from "../moves/presets.ts";
import { animationWordProblems } from "./animation-words.ts";

const words = (count: number) => Array(count).fill("nods").join(" ");

// Each row gives the phrases expected, in the order of the rules and not of the text: "camera"
// comes before "glowing". A rule reports its first hit only, so "tapping his foot" is missing
// after "Bounces". Where loop is left out it is true.
test.each<[name: string, description: string, phrases: string[], loop?: boolean]>([
  ["idle", "bobs gently", ["bobs"]],
  ["Restless", "Bounces in place, tapping his foot", ["Bounces"]],
  ["idle", "sways and yawns", ["sways", "yawns"]],
  ["idle", "doesn't hop, never really bounces, with no big leaps", []],
  ["idle", "not even one jump", ["jump"]],
  ["idle", "ties a knot, jumps", ["jumps"]],
  ["walk", "walks off screen", ["walks off"]],
  ["jump", "walks off screen", [], false],
  ["run", "runs away, hopping", [], false],
  ["attack", "winds up then slashes then returns", ["then slashes then"], false],
  ["attack", "winds up, then slashes. Then it rests", [], false],
  ["hurt", "staggers back from a laser blast", ["from a laser blast"], false],
  ["hurt", "flinches after the enemy's attack as it gets hit", ["after the enemy's attack", "the enemy"], false],
  ["dig", "never leaves the spot, no dust", []],
  ["dig", "glowing, the camera zooms as a friend picks up a coin", ["camera", "glowing", "friend", "picks up"]],
  ["dig", " \n", []],
])("%s: %s", (name, description, phrases, loop = true) => {
  const problems = animationWordProblems({ name, description, loop });
  // Takes the phrase out of the quotes that open a message. A message without them, like the one
  // on length, would give undefined and fail the row.
  expect(problems.map((problem) => /^"(.*?)"/.exec(problem)?.[1])).toEqual(phrases);
  // The rules' expressions are global and shared between calls, so a search position left behind
  // by the first call would change the second.
  expect(animationWordProblems({ name, description, loop })).toEqual(problems);
});

test("a description is one short sentence", () => {
  expect(animationWordProblems({ name: "dig", description: words(35) })).toEqual([]);
  expect(animationWordProblems({ name: "dig", description: words(36) })).toEqual([
    "Keep it to one short sentence of what the body does (it's 36 words).",
  ]);
});

test("nobody is told to mend what the studio wrote", () => {
  // A preset with a bodyOnly text is tested twice, once with each of its two descriptions.
  const presets = ANIMATION_PRESETS.flatMap(({ bodyOnly, ...preset }) => [
    preset,
    ...(bodyOnly ? [{ ...preset, description: bodyOnly }] : []),
  ]);
  expect(presets).toHaveLength(14);
  const moves = MOTION_LIBRARY.moves.map(({ name, loop, about }) => ({ name, loop, description: about }));
  expect([...presets, ...moves].flatMap(animationWordProblems)).toEqual([]);
});
