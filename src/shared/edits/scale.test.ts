import { expect, test } from "vitest";
import { Design } from "../design/design.ts";
import type { Edit } from "./edit.ts";
import { proveOk, proveRefused } from "./testing/prove-edit.ts";

const dash = { key: "dash", kind: "dash" };
const design = Design.parse({
  version: 3,
  style: {
    scale: { movement: { abilities: [dash], profiles: [{ id: "late", abilities: ["claw", "dash", "dive"] }] } },
  },
});

const scale = (patch: unknown): Edit => ({ type: "style.scale", patch });

test("the scale changes without naming an entity", () => {
  const result = proveOk(design, scale({ tile: 32, player: { object: null } }));
  expect(result.design.style.scale.tile).toBe(32);
  expect(result).not.toHaveProperty("id");
  expect(result).not.toHaveProperty("warnings");
});

test.each([
  [{ movement: { abilities: [dash] } }, ["late", "claw, dive"]],
  [{ movement: { abilities: null, profiles: [{ id: "early", abilities: ["dash"] }] } }, ["early", "dash"]],
])("the scale warns of ability sets that %j leaves with unknown abilities", (patch, [set, keys]) => {
  const warning = `Ability set "${set}" names abilities that don't exist: ${keys}.`;
  expect(proveOk(design, scale(patch)).warnings).toEqual([warning]);
});

test.each([
  [
    { tile: 200, movement: { abilities: [dash, dash] } },
    'patch.movement.abilities.1.key: ability "dash" is listed twice',
  ],
  [{ player: { object: "n_gone" } }, "patch.player.object: no object with id n_gone"],
  [{ tile: 200, movement: { jumpHeight: 0 } }, /^patch\.tile: .*; patch\.movement\.jumpHeight: /],
  [{ movement: { abilities: [null, null] } }, /^patch\.movement\.abilities\.0: /],
  [{ movement: "fast" }, "patch.movement must be a record"],
  [undefined, "patch must be a record"],
])("the scale refuses %j", (patch, error) => {
  proveRefused(design, scale(patch), error);
});
