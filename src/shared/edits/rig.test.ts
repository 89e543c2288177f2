/*
 * These tests edit the rig of one hero whose side view and up view share part and clip names but
 * hold separate lists. A helper fills in the hero's id, proves the edit and returns the resulting
 * rig, while the table at the end collects refusals with their exact words or a pattern. Since the
 * views overlap in names, a change that lands on the wrong side shows up in the comparison.
 */
import { expect, test } from "vitest";
import { Design } from "../design/design.ts";
import { proveOk, proveRefused } from "./testing/prove-edit.ts";

const at = { x: 0, y: 0 };
const part = (name: string, links = {}) => ({ name, at, pivot: at, height: 10, ...links });
const walk = { name: "walk", keys: [{ t: 0, poses: [{ part: "arm" }, { part: "body" }] }] };
/**
 * The arm is tied in everywhere: far_arm copies it, and a socket, a motion entry and a pose name
 * it. The up view has a body and an arm of its own.
 */
const rig = {
  parts: [part("body"), part("arm", { parent: "body", z: 2 }), part("far_arm", { of: "arm" })],
  anims: [walk],
  sockets: [{ name: "hand", part: "arm", x: 0, y: 0 }],
  motion: { follow: [{ part: "arm" }, { part: "body" }] },
  views: { up: { parts: [part("body"), part("arm")], anims: [walk, { name: "wave" }] } },
};

const design = Design.parse({
  version: 3,
  board: [
    { id: "n_hero", key: "hero", name: "Hero", kind: "character", rig },
    { id: "n_rock", key: "rock", name: "Rock" },
  ],
});

const heroRig = (type: string, fields: object) => {
  const result = proveOk(design, { type, nodeId: "n_hero", ...fields });
  expect(result.id).toBe("n_hero");
  return result.design.board[0]?.rig;
};

test("a rig is set whole and removed", () => {
  expect(heroRig("rig.set", { rig: { plan: "solid", parts: [part("blob")] } })?.parts).toHaveLength(1);
  expect(heroRig("rig.set", { rig: null })).toBeUndefined();
  // Removing a rig from an object that has none succeeds and leaves the design equal.
  expect(proveOk(design, { type: "rig.set", nodeId: "n_rock", rig: null }).design).toEqual(design);
});

test("a rig gets a clip with its keys in order of time, beside or in place of one of that name", () => {
  // The times come as 1, 0, 0.5 and must be stored as 0, 0.5, 1.
  const keys = [{ t: 1 }, { t: 0 }, { t: 0.5 }];
  const replaced = heroRig("rig.anim", { anim: { name: "walk", keys } });
  expect(replaced?.anims.map((anim) => anim.keys.map((key) => key.t))).toEqual([[0, 0.5, 1]]);
  // Clip names are compared exactly, so "Walk" joins "walk" instead of replacing it.
  expect(heroRig("rig.anim", { anim: { name: "Walk" } })?.anims).toHaveLength(2);
  expect(heroRig("rig.anim", { facing: "up", anim: { name: "Walk" } })).toMatchObject({
    anims: [{ name: "walk" }],
    views: { up: { anims: [{ name: "walk" }, { name: "wave" }, { name: "Walk" }] } },
  });
});

test("a rig loses a clip from the side meant", () => {
  expect(heroRig("rig.anim.remove", { facing: "up", name: "walk" })).toMatchObject({
    anims: [{ name: "walk" }],
    views: { up: { anims: [{ name: "wave" }] } },
  });
});

test("a rig has a part changed only in the fields given", () => {
  const before = design.board[0]?.rig?.parts[1];
  // An undefined field counts as not given: z must keep its stored 2 instead of falling back to a
  // default.
  const changed = heroRig("rig.part", { part: { name: "arm", height: 12, z: undefined } });
  expect(changed?.parts[1]).toEqual({ ...before, height: 12 });
  // The leg brings its required fields along, so it becomes a third part of the up view.
  expect(heroRig("rig.part", { facing: "up", part: part("leg") })?.views?.up?.parts).toHaveLength(3);
});

test("a rig loses a part with all that rests on it", () => {
  // The copy has to go first, because removing the arm is refused while far_arm still refers to
  // it.
  const freed = proveOk(design, { type: "rig.part.remove", nodeId: "n_hero", name: "far_arm" }).design;
  const after = proveOk(freed, { type: "rig.part.remove", nodeId: "n_hero", name: "arm" }).design.board[0]?.rig;
  expect(after).toMatchObject({
    parts: [{ name: "body" }],
    sockets: [],
    motion: { follow: [{ part: "body" }] },
    anims: [{ keys: [{ poses: [{ part: "body" }] }] }],
  });
  // The up view has an arm too, with a pose of its own, and must come through untouched.
  expect(after?.views).toEqual(design.board[0]?.rig?.views);
});

// Without a facing the side view is meant, so "wave" isn't found there although the up view has
// it. Hanging the body on the arm closes a loop through both parts, and each of them is reported.
test.each([
  ["rig.set", { nodeId: "n_gone" }, "no object with id n_gone"],
  ["rig.set", { rig: { height: 0 } }, /^rig\.height: /],
  ["rig.set", { rig: { parts: [part("a", { parent: "b" })] } }, 'rig.parts.a.parent: no part "b"'],
  ["rig.anim", { nodeId: "n_rock", anim: walk }, "Rock has no rig (set one first)"],
  ["rig.anim", { facing: "side", anim: walk }, "Hero's rig has no side"],
  ["rig.anim", { facing: "down", anim: walk }, "Hero's rig has no front (facing down)"],
  ["rig.anim", { anim: { name: "" } }, /^anim\.name: /],
  [
    "rig.anim",
    { anim: { name: "hop", keys: [{ t: 0 }, { t: 0 }] } },
    "anim.keys: two keys share a time; merge their poses",
  ],
  ["rig.anim.remove", { name: "wave" }, 'Hero has no rig animation "wave"'],
  ["rig.anim.remove", { name: "walk", facing: "down" }, 'Hero has no rig animation "walk" front (facing down)'],
  ["rig.part", { part: { name: "leg" } }, /^part\.at: .*; part\.pivot: .*; part\.height: /],
  [
    "rig.part",
    { part: { name: "body", parent: "arm" } },
    "rig.parts.body.parent: the parents loop (body → arm → body); rig.parts.arm.parent: the parents loop (arm → body → arm)",
  ],
  ["rig.part.remove", { name: "leg", facing: "up" }, 'Hero has no rig part "leg" back (facing up)'],
  ["rig.part.remove", { name: "arm" }, 'far_arm hang from or copy "arm"; change them first'],
])("%s of %j is refused", (type, fields, error) => {
  // The row's fields come last, so a row can replace the hero's id with another.
  proveRefused(design, { type, nodeId: "n_hero", ...fields }, error);
});
