/*
 * Checks the way from a zod schema to form fields, and from typed text to a value. Some tests use
 * the real capability schemas, so a changed limit, description or default there can fail them; the
 * tables use small schemas and fields of their own. The completeness test holds the form's idea of
 * a finished record against the schema's own parse.
 */
import { expect, test } from "vitest";
import { z } from "zod";
import { CondSrc, EffectsSrc, Hex } from "../../shared/design/records/primitives.ts";
import { CAPABILITIES } from "../../shared/rig/capabilities.ts";
import { defaultsOf, isComplete, parseFieldText } from "./field-values.ts";
import { capabilityFields, type FieldSpec, schemaField } from "./schema-fields.ts";

test("a form says what its schema does", () => {
  const fields = new Map(capabilityFields("rig.pose").map((field) => [field.key, field]));
  // The key "r" is too short to tell much, so its label comes from the start of the description.
  // "x" is short too but is kept as a plain letter, and its description becomes the help.
  expect(fields.get("r")).toMatchObject({ label: "Rotation", kind: "number", optional: true, min: -1080, max: 1080 });
  expect(fields.get("x")).toMatchObject({ label: "X", help: "Offset, game px, in the parent's space" });
  expect(fields.get("z")).toMatchObject({ kind: "int", min: -50, max: 50 });
  const part = new Map(capabilityFields("rig.part").map((field) => [field.key, field]));
  // The order is that of the schema, without the properties that the capability lists as derived
  // or custom.
  expect([...part.keys()]).toEqual(["role", "description", "turn", "of", "tint", "bend"]);
  expect(part.get("tint")).toMatchObject({ kind: "color", optional: true });
  expect(defaultsOf(part.get("bend")?.fields ?? [])).toEqual({ at: 0.5, soft: 0.12 });
});

// A limit of 300 is still a one-line text, 301 is not. Wrappers are walked from the outside in and
// the first default found stays, so the outer true wins over the inner false. An array gets a
// field only if it holds texts or objects.
test.each<[string, z.ZodType, Partial<FieldSpec> | undefined]>([
  ["a text of 300", z.string().max(300), { kind: "text", maxLength: 300 }],
  ["a longer one", z.string().max(301), { kind: "longtext" }],
  ["a described condition", CondSrc.describe("When it opens"), { kind: "cond", optional: true, help: "When it opens" }],
  ["effects that may be absent", EffectsSrc.optional(), { kind: "effects", optional: true }],
  ["a colour with a default", Hex.default("#ffffff"), { kind: "color", optional: true, default: "#ffffff" }],
  ["the outer of two defaults", z.boolean().default(false).default(true), { kind: "bool", default: true }],
  ["texts", z.array(z.string()), { kind: "list", optional: false }],
  ["numbers", z.array(z.number()), undefined],
  ["either of two", z.union([z.string(), z.number()]), undefined],
])("the field for %s", (_, schema, field) => {
  const made = schemaField("opens", schema);
  // Only the listed properties are compared, so a row of the table names just what matters to it.
  if (field) expect(made).toMatchObject(field);
  else expect(made).toBeUndefined();
});

test("what a record can't be without is asked for before the design sees it", () => {
  for (const { id, schema } of CAPABILITIES) {
    const fields = capabilityFields(id);
    const custom = CAPABILITIES.find((one) => one.id === id)?.custom.length;
    const begun = defaultsOf(fields);
    // Records with custom properties are passed over, since their fields leave those out and can't
    // tell whether the record is complete. The id stands on both sides so that a failure names the
    // capability.
    if (!custom) expect([id, isComplete(fields, begun)]).toEqual([id, schema.safeParse(begun).success]);
  }
});

// The last column is the value that is read or, where the text is refused, the message. An
// undefined there means the text is accepted and the property is taken away.
test.each<[Partial<FieldSpec>, string, unknown]>([
  [{ kind: "int" }, " 2.5 ", 3],
  [{ kind: "int" }, "", undefined],
  [{ kind: "number" }, "1e", "should be a number"],
  [{ kind: "number", min: 0.05 }, "0", "at least 0.05"],
  [{ kind: "number", max: 180 }, "200", "at most 180"],
  [{ kind: "list" }, " a, ,b,", ["a", "b"]],
  [{ kind: "list" }, " , ", undefined],
  [{ kind: "longtext" }, " two \n", " two \n"],
  [{ kind: "text", maxLength: 3 }, " one ", "one"],
  [{ kind: "text", maxLength: 3 }, "four", "at most 3 characters"],
  [{ kind: "enum", options: ["", "in", "out"] }, "up", "one of in, out"],
  [{ kind: "color" }, "#12345", "a hex colour like #7ac74f"],
  [{ kind: "cond" }, "$key > 1 ", "$key > 1 "],
])("%o reads %o", (field, typed, meant) => {
  // The row's field is spread last, so its kind replaces the "text" that is only there to make a
  // whole FieldSpec.
  const read = parseFieldText({ key: "a", label: "A", optional: true, kind: "text", ...field }, typed);
  expect(read.ok ? read.value : read.error).toEqual(meant);
});
