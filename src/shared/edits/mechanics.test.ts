/*
 * Runs `mechanic.upsert` and `mechanic.remove` on the shared small game. Its only mechanic,
 * `light`, is the base of most expectations, and whole mechanics are compared, so a field that
 * changes by mistake fails a test too.
 */
import { expect, test } from "vitest";
import type { Mechanic } from "../design/records/mechanic.ts";
import { proveOk, proveRefused } from "./testing/prove-edit.ts";
import { smallGame } from "./testing/small-game.ts";

const [light] = smallGame.mechanics as [Mechanic];

test.each<[string, Record<string, unknown>, Partial<Mechanic>]>([
  [
    "by id it is renamed and its description replaced",
    { id: "m_light", name: " Lamp " },
    { name: "Lamp", description: "" },
  ],
  ["by name it stays as spelled", { name: "LIGHT", description: "New." }, { description: "New." }],
  ["numbers are replaced whole", { name: "Light", description: "It fades.", numbers: [] }, { numbers: [] }],
  ["another object takes it", { name: "Light", description: "It fades.", object: "n_vial" }, { object: "n_vial" }],
])("mechanic.upsert: %s", (_, fields, expected) => {
  // Fields that a row leaves out of `expected` must equal those of `light`: numbers and object
  // stay when the edit doesn't give them, while a missing description is emptied.
  const { design, id } = proveOk(smallGame, { type: "mechanic.upsert", ...fields });
  expect(design.mechanics).toEqual([{ ...light, ...expected }]);
  expect(id).toBe("m_light");
});

test("a mechanic's object can be cleared", () => {
  const { object, ...rest } = light;
  const edit = { type: "mechanic.upsert", name: "Light", description: "It fades.", object: null };
  expect(proveOk(smallGame, edit).design.mechanics).toEqual([rest]);
});

test("a new mechanic comes last, with its numbers complete", () => {
  const numbers = [{ key: "heal", value: 2 }];
  // No mechanic has the id "m_none", so the edit adds one, under a fresh id.
  const edit = { type: "mechanic.upsert", id: "m_none", name: " Rest ", numbers, object: null };
  const { design, id } = proveOk(smallGame, edit);
  expect(design.mechanics[1]).toEqual({
    id,
    name: "Rest",
    description: "",
    numbers: [{ key: "heal", value: 2, unit: "", note: "" }],
  });
  expect(id).not.toBe("m_none");
  proveRefused(
    smallGame,
    { ...edit, numbers: [{ key: "Max HP", value: 1 }] },
    "numbers.0.key: lowercase snake_case, e.g. red_vial",
  );
});

test("mechanic.remove", () => {
  expect(proveOk(smallGame, { type: "mechanic.remove", id: "m_light" }).design.mechanics).toEqual([]);
  // Removing an id that isn't there succeeds and changes nothing.
  expect(proveOk(smallGame, { type: "mechanic.remove", id: "m_none" }).design.mechanics).toEqual([light]);
});
