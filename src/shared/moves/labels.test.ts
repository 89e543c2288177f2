/*
 * Checks the label and note shown for a move, and the animation name and role derived from an own
 * move.
 */
import { expect, test } from "vitest";
import { moveLabel, moveNote, ownMoveRole, ownMoveSlug } from "./labels.ts";
import { type OwnMoveInfo, registerOwnMoves } from "./library.ts";

const own = (fields: Partial<OwnMoveInfo>): OwnMoveInfo => ({
  id: "my-pack:fighting/spin_kick",
  pack: "My pack",
  label: "Spin Kick (fast)",
  about: "kicks",
  kind: "attack",
  loop: false,
  fps: 24,
  frames: 10,
  seconds: 0.42,
  ...fields,
});

// Given both an `about` and a `detail`, the note expected below is the detail, "two turns".
registerOwnMoves([own({ detail: "two turns" })]);

// Ids that are not registered still get a readable label from their last part, with an empty note.
test.each([
  ["pick_up", "Pick up", "bends down, grasps and stands up"],
  ["hurt_head", "Hurt (head)", "reels back, its head snapping aside"],
  ["my-pack:fighting/spin_kick", "Spin Kick (fast)", "two turns"],
  ["other:fighting/high_kick", "high kick", ""],
  ["other:high_kick", "high kick", ""],
])("%s is called %s", (move, label, note) => {
  expect([moveLabel(move), moveNote(move)]).toEqual([label, note]);
});

test.each([
  ["Spin Kick (fast)", "spin_kick_fast"],
  ["Café", "cafe"],
  ["!?", "move"],
  [`${"a".repeat(31)} bcd`, "a".repeat(31)],
])("an animation made from %s is named %s", (label, slug) => {
  // A label with no usable characters falls back to "move", and the long one ends without a
  // trailing underscore.
  expect(ownMoveSlug(own({ label }))).toBe(slug);
});

test.each([
  ["move", "Sprint Loop", "run"],
  ["move", "Trunk carry", "walk"],
  ["hurt", "Ouch", "hurt"],
  ["gesture", "Run hands through hair", undefined],
] as const)("a %s called %s becomes %s", (kind, label, role) => {
  // "Trunk" must not count as "run", and a gesture gets no role even when its label starts with
  // "Run".
  expect(ownMoveRole(own({ kind, label }))).toBe(role);
});
