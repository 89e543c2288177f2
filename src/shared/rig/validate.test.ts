/*
 * Holds the rig checks to their exact texts and order, since the expectations compare whole lists.
 * Input goes through `parse` first, so fields left out here take what the schema gives them, and
 * only faults that the schema lets through reach the checks. Whole rigs go to `rigProblems`,
 * single clips to `animProblems` beside a rig with one part.
 */
import { expect, test } from "vitest";
import { Rig, RigAnim } from "../design/records/rig.ts";
import { animProblems, rigProblems } from "./validate.ts";

const at = { x: 0, y: 0 };
const part = (name: string, links = {}) => ({ name, at, pivot: at, height: 10, ...links });
const rig = (fields: object) => Rig.parse(fields);

// A part that merely hangs from a loop is reported too: from c the way up is a, b and a again, so
// its chain ends on a name other than its own.
test.each([
  [
    [part("arm", { parent: "arm" })],
    ["arm.parent: a part can't hang from itself", "arm.parent: the parents loop (arm → arm)"],
  ],
  [
    [part("a", { parent: "b" }), part("b", { parent: "a" }), part("c", { parent: "a" })],
    [
      "a.parent: the parents loop (a → b → a)",
      "b.parent: the parents loop (b → a → b)",
      "c.parent: the parents loop (c → a → b → a)",
    ],
  ],
  [[part("a", { parent: "gone", of: "lost" })], ['a.parent: no part "gone"', 'a.of: no part "lost"']],
  [
    [part("a"), part("b", { of: "a" }), part("c", { of: "b" })],
    ['c.of: "b" is itself a copy; copy the part it copies'],
  ],
  [[part("a", { of: "a" })], ['a.of: "a" is itself a copy; copy the part it copies']],
  [[part("a", { pin: true })], ["a.pin: a pinned part needs a parent"]],
])("parts that don't hang together (%#)", (parts, problems) => {
  expect(rigProblems(rig({ parts }))).toEqual(problems.map((problem) => `parts.${problem}`));
});

test("names listed twice, and sockets and followers of missing parts", () => {
  // "Run" is no repeat of "run", because names are compared with their case. Each entry after the
  // first gives a text of its own, so three parts called "a" give two.
  const clip = { name: "run" };
  expect(
    rigProblems(
      rig({
        parts: [part("a"), part("a"), part("a")],
        sockets: [{ name: "hand", part: "b", x: 0, y: 0 }],
        motion: { follow: [{ part: "c" }] },
        anims: [clip, { name: "Run" }, clip],
      }),
    ),
  ).toEqual([
    'parts: "a" is listed twice',
    'parts: "a" is listed twice',
    'sockets.hand.part: no part "b"',
    'motion.follow: no part "c"',
    'anims: "run" is listed twice',
  ]);
});

test("a view is checked against its own parts, under its own path", () => {
  // The side has a "body" and stays silent. The views have no parts and can't borrow it; down is
  // reported first although up is written first.
  const anims = [{ name: "walk", keys: [{ t: 0, poses: [{ part: "body" }] }] }];
  expect(rigProblems(rig({ parts: [part("body")], anims, views: { up: { anims }, down: { anims } } }))).toEqual([
    'views.down.anims.walk.keys: no part "body" (at 0s)',
    'views.up.anims.walk.keys: no part "body" (at 0s)',
  ]);
});

test("a clip's keys and events keep to its length, its parts and one pose each", () => {
  const poses = (...parts: string[]) => parts.map((name) => ({ part: name }));
  const problems = (fields: object) =>
    animProblems(rig({ parts: [part("arm")] }), RigAnim.parse({ name: "hit", ...fields }));
  // The key lies a millionth of a second past the end, which the slack still allows.
  expect(problems({ length: 0.5, keys: [{ t: 0.500001, poses: poses("", "arm") }] })).toEqual([]);
  // No length is given, and the texts show that the clip then lasts 1s. Three keys at 1s still
  // give a single text about a shared time.
  expect(
    problems({
      keys: [{ t: 1.5, poses: poses("", "", "arm", "arm", "leg") }, { t: 1 }, { t: 1 }, { t: 1 }],
      events: [{ t: 1.25, type: "hit" }],
    }),
  ).toEqual([
    "keys: a key at 1.5s is past the end (1s)",
    'keys: "(whole rig)" is posed twice at 1.5s',
    'keys: "arm" is posed twice at 1.5s',
    'keys: no part "leg" (at 1.5s)',
    "keys: two keys share a time; merge their poses",
    "events: a hit event at 1.25s is past the end (1s)",
  ]);
});
