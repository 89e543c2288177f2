import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { moveLabel, moveNote, ownMoveRole, ownMoveSlug } from "./labels.ts";
import { type OwnMoveInfo, registerOwnMoves } from "./library.ts";
import { moveFor } from "./words.ts";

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

describe("the move that an animation follows", () => {
  test.each([
    ["walk_up", "", "walk"],
    ["Big_Attack", "", "slash"],
    ["hurt_run", "", "hurt"],
    ["KO", "", "death"],
    ["kos", "", "death"],
    ["punches", "", "punch"],
    ["in_air", "", "fall"],
    ["in-air", "", "fall"],
    ["breathes", "", "idle"],
    ["spin", "spins and falls over", "fall"],
    ["spin", "is in_air for a moment", "fall"],
    ["walk", "jumps", "walk"],
    ["kick", "", undefined],
    ["hitting", "", undefined],
    ["rerun", "", undefined],
    ["spin", "a walk_cycle", undefined],
    ["wave", "stands still, waving", undefined],
  ])("%s, %j: %s", (name, description, move) => {
    expect(moveFor({ name, description })?.name).toBe(move);
  });

  test("a chosen move counts, and its words no more, even when it can't be reached", () => {
    expect(moveFor({ name: "walk", move: "jab" })?.name).toBe("jab");
    expect(moveFor({ name: "walk", move: "my-pack:gone" })).toBeUndefined();
  });
});

describe("what moves are called", () => {
  beforeAll(() => registerOwnMoves([own({ detail: "two turns" })]));
  afterAll(() => registerOwnMoves([]));

  test.each([
    ["pick_up", "Pick up", "bends down, grasps and stands up"],
    ["hurt_head", "Hurt (head)", "reels back, its head snapping aside"],
    ["my-pack:fighting/spin_kick", "Spin Kick (fast)", "two turns"],
    ["other:fighting/high_kick", "high kick", ""],
    ["other:high_kick", "high kick", ""],
  ])("%s: %s", (move, label, note) => {
    expect([moveLabel(move), moveNote(move)]).toEqual([label, note]);
  });

  test.each([
    ["Spin Kick (fast)", "spin_kick_fast"],
    ["Café", "cafe"],
    ["!?", "move"],
    [`${"a".repeat(31)} bcd`, "a".repeat(31)],
  ])("an animation made from %s is named %s", (label, slug) => {
    expect(ownMoveSlug(own({ label }))).toBe(slug);
  });

  test.each([
    ["move", "Sprint Loop", "run"],
    ["move", "Trunk carry", "walk"],
    ["hurt", "Ouch", "hurt"],
    ["gesture", "Run hands through hair", undefined],
  ] as const)("a %s called %s becomes %s", (kind, label, role) => {
    expect(ownMoveRole(own({ kind, label }))).toBe(role);
  });
});
