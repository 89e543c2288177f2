/*
 * Proves how `applyEdit` chooses a handler, applies batches and words its refusals. Each case runs
 * against the small game, with batches nested to show how ids, warnings and errors travel outward.
 */
import { expect, test } from "vitest";
import type { Edit } from "./edit.ts";
import { proveOk, proveRefused } from "./testing/prove-edit.ts";
import { smallGame } from "./testing/small-game.ts";

const rename = (title: unknown = "New") => ({ type: "rename", title });
/**
 * The patch is empty, so the missing object is the only reason to refuse.
 */
const lost = { type: "node.update", id: "n_none", patch: {} };
const batch = (...edits: unknown[]) => ({ type: "batch", edits });

// Each batch of several edits puts the failing edit's type before the error, and a batch of one
// passes it on bare. Two nested batches of two therefore give "batch: node.update: ...".
test.each<[string, unknown, string]>([
  ["an inherited name", { type: "toString" }, 'unknown edit type "toString"'],
  ["a number", { type: 5 }, 'unknown edit type "5"'],
  ["no type", {}, 'unknown edit type "undefined"'],
  ["no list", { type: "batch" }, "batch: edits must be a list of edits"],
  ["a list too long", batch(...Array(2001).fill(rename())), "batch: at most 2000 edits"],
  ["one edit that fails", batch(lost), "no object with id n_none"],
  ["one of two", batch(rename(), lost), "node.update: no object with id n_none"],
  ["one of two in one of two", batch(rename(), batch(rename(), lost)), "batch: node.update: no object with id n_none"],
  ["one of two in one alone", batch(batch(rename(), lost)), "node.update: no object with id n_none"],
  ["null", batch(rename(), null), 'undefined: unknown edit type "undefined"'],
])("refused: %s", (_, edit, error) => {
  proveRefused(smallGame, edit as object, error);
});

// The last edit can point at `n_hero` only because it sees the design in which the edit before it
// added that object.
test("a batch builds on its own edits, and answers with the last id and every warning", () => {
  const silent = (key: string) => ({ type: "sound.upsert", sound: { key, name: key, source: "uploaded" } });
  const hero = { type: "node.add", node: { id: "n_hero", name: "Hero", kind: "character" } };
  const player = { type: "style.scale", patch: { player: { object: "n_hero" } } };
  const { design, id, warnings } = proveOk(smallGame, batch(silent("bell"), batch(silent("gong")), hero, player));
  expect([design.style.scale.player.object, id]).toEqual(["n_hero", "n_hero"]);
  expect(warnings).toEqual([expect.stringContaining('"bell"'), expect.stringContaining('"gong"')]);

  // An empty batch answers without `id` or `warnings`, and exactly 2000 edits are still allowed.
  expect(proveOk(smallGame, batch())).toEqual({ ok: true, design: smallGame });
  expect(proveOk(smallGame, batch(...Array(2000).fill(rename()))).design.title).toBe("New");
});

// The type check fails if the misspelt field is ever accepted, as the expected error would then be
// missing.
test("a field that designs don't have is dropped, and no code can write one", () => {
  // @ts-expect-error
  const misspelt: Edit = { type: "node.update", id: "n_vial", patch: { imagePromt: "Red glass" } };
  expect(proveOk(smallGame, misspelt).design).toEqual(smallGame);
});
