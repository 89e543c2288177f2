/*
 * These tests build patch schemas from record schemas with patchOf and apply patches to stored
 * values with applyPatch. The first half checks which input a schema lets through, keeps or
 * strips; the second checks how a patch merges into a copy. Small schemas made on the spot cover
 * wrappers and cases that the rig records don't offer.
 */
import { expect, test } from "vitest";
import { z } from "zod";
import { RigAnim, RigMotion } from "../design/records/rig.ts";
import { RigPart } from "../design/records/rig-part.ts";
import { applyPatch, patchOf } from "./patches.ts";

const PartPatch = patchOf(RigPart, { omit: ["name", "image", "bend.tip"], unsettable: true });

test("a patch adds no default and keeps the bounds, the order and the words of the fields", () => {
  // If the default of a nested field survived, parsing would fill it in and the patch would
  // overwrite a stored value nobody mentioned.
  expect(PartPatch.parse({ bend: {} })).toEqual({ bend: {} });
  expect(PartPatch.safeParse({ z: 51 }).success).toBe(false);
  expect(PartPatch.safeParse({ tint: null }).success).toBe(false);
  // Omitted fields are stripped silently and not refused, at the top and inside the nested record
  // alike.
  expect(PartPatch.parse({ name: "arm", bend: { at: 0.3, tip: { x: 0, y: 1 } } })).toEqual({ bend: { at: 0.3 } });
  const { properties } = z.toJSONSchema(PartPatch) as { properties: Record<string, { description: string }> };
  expect(Object.keys(properties).slice(0, 3)).toEqual(["role", "description", "parent"]);
  expect(properties.parent?.description).toBe(RigPart.shape.parent.description);
  expect(properties.at?.description).toBe(RigPart.shape.at.description);
});

test("only fields that can be empty can be cleared, and only where clearing is allowed", () => {
  expect(PartPatch.safeParse({ unset: ["parent", "description"], bend: { unset: ["end"] } }).success).toBe(true);
  // The place is required, while the name and image are omitted from the schema, so none of them
  // is among the names that unset accepts.
  for (const field of ["at", "name", "image"]) expect(PartPatch.safeParse({ unset: [field] }).success).toBe(false);
  expect(Object.keys(patchOf(RigMotion).shape)).toEqual(Object.keys(RigMotion.shape));
  // With no clearable field there is no unset either, even where clearing is allowed.
  expect(Object.keys(patchOf(z.object({ x: z.number() }), { unsettable: true }).shape)).toEqual(["x"]);
});

test("wrapped fields are seen through", () => {
  const record = z.object({
    nullable: z.int().nullable().describe("outer"),
    fallback: z.int().describe("inner").catch(1),
    required: z.int().optional().nonoptional(),
    frozen: z.int().readonly(),
  });
  const patch = patchOf(record, { unsettable: true });
  expect(patch.parse({})).toEqual({});
  expect([patch.shape.nullable?.description, patch.shape.fallback?.description]).toEqual(["outer", "inner"]);
  // The catch wrapper is gone from the patch: "x" is refused instead of turning into 1.
  expect(patch.safeParse({ fallback: "x" }).success).toBe(false);
  // One layer that is optional, nullable or has a default makes a field clearable, wherever it
  // sits; catch and readonly don't.
  expect(patch.safeParse({ unset: ["nullable", "required"] }).success).toBe(true);
  for (const field of ["fallback", "frozen"]) expect(patch.safeParse({ unset: [field] }).success).toBe(false);
});

test("a patch changes what it names and nothing else, in a copy", () => {
  // Freezing makes a write to the fields of the original throw, so the patch has to work on a
  // copy.
  const anim = Object.freeze(RigAnim.parse({ name: "run", stride: 40, keys: [{ t: 0 }, { t: 0.5 }] }));
  const keys = [{ t: 0.2 }];
  // Clearing runs before setting, so the length ends as 2. The undefined loop stays true, and the
  // null layer is deleted.
  const patched = applyPatch(anim, { unset: ["stride", "length"], length: 2, loop: undefined, layer: null, keys });
  expect(patched).toEqual({ name: "run", loop: true, length: 2, keys: [{ t: 0.2 }], events: [] });
  expect(patched.keys).not.toBe(keys);

  const part = { at: { x: 1, y: 2 }, bend: { at: 0.5, end: 0.9 } };
  // Stored records merge, so x stays 1 while y becomes 3; the pivot has no stored record and is
  // set whole.
  expect(applyPatch(part, { at: { y: 3 }, bend: { unset: ["end"] }, pivot: { x: 1 } })).toEqual({
    at: { x: 1, y: 3 },
    bend: { at: 0.5 },
    pivot: { x: 1 },
  });
});

test("a patch can't reach what every object shares", () => {
  // JSON.parse makes "__proto__" an own key, which an object literal wouldn't, so the patch really
  // carries it.
  applyPatch({}, JSON.parse('{ "__proto__": { "polluted": true } }'));
  expect({}).not.toHaveProperty("polluted");
});
