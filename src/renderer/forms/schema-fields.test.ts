import { expect, test } from "vitest";
import { CAPABILITIES } from "../../shared/rig/capabilities.ts";
import { capabilityFields, defaultsOf, isComplete, withChanges } from "./schema-fields.ts";

test("a form says what its schema does", () => {
  const fields = new Map(capabilityFields("rig.pose").map((field) => [field.key, field]));
  expect(fields.get("r")).toMatchObject({ label: "Rotation", kind: "number", optional: true, min: -1080, max: 1080 });
  expect(fields.get("x")).toMatchObject({ label: "X", help: "Offset, game px, in the parent's space" });
  expect(fields.get("z")).toMatchObject({ kind: "int", min: -50, max: 50 });
  const part = new Map(capabilityFields("rig.part").map((field) => [field.key, field]));
  expect([...part.keys()]).toEqual(["role", "description", "turn", "of", "tint", "bend"]);
  expect(part.get("tint")).toMatchObject({ kind: "color", optional: true });
  expect(defaultsOf(part.get("bend")?.fields ?? [])).toEqual({ at: 0.5, soft: 0.12 });
});

test("what a record can't be without is asked for before the design sees it", () => {
  for (const { id, schema } of CAPABILITIES) {
    const fields = capabilityFields(id);
    const custom = CAPABILITIES.find((one) => one.id === id)?.custom.length;
    const begun = defaultsOf(fields);
    if (!custom) expect([id, isComplete(fields, begun)]).toEqual([id, schema.safeParse(begun).success]);
  }
});

test("a form changes only what was changed in it", () => {
  type Look = { a: number; b?: number; c: number };
  expect(withChanges<Look>({ a: 9, b: 2, c: 3 }, { a: 1, b: 2, c: 3 }, { a: 1, c: 4 })).toEqual({ a: 9, c: 4 });
});
