/*
 * Renders a sample form from a zod schema and a few fixed values. The schema becomes a list of
 * field descriptions once, when the module loads; the component holds the edited record in state
 * and hands the same list to a whole form and to a few single inputs.
 */
import { useState } from "react";
import { z } from "zod";
import { CondSrc, EffectsSrc, Hex, Point } from "../../../shared/design/records/primitives.ts";
import { Specimen } from "../../kit/gallery/specimen.tsx";
import { FieldInput } from "../field-input.tsx";
import type { FormRecord } from "../field-values.ts";
import { FormFields } from "../form-fields.tsx";
import { schemaFields } from "../schema-fields.ts";

const Door = z.object({
  name: z.string().max(12).describe("What the player reads on it"),
  width: z.int().min(1).max(8).default(2).describe("Cells"),
  open: z.boolean().optional().describe("Open from the start"),
  locked: z.boolean().default(true).describe("Needs a key"),
  look: z.enum(["wood", "iron", "bone_white"]).default("wood").describe("What it is made of"),
  glow: Hex.optional().describe("Light under it"),
  if: CondSrc.optional().describe("When it opens"),
  does: EffectsSrc.optional().describe("What happens then"),
  tags: z.array(z.string()).default([]).describe("Words to find it by"),
  edge: z.string().optional().describe("Where the player leaves the room"),
  keeper: z.string().optional().describe("Who stands at it"),
  creak: z.string().optional().describe("Its sound"),
  exit: z.string().optional().describe("Where it leads"),
  handle: Point.optional().describe("Where a hand takes it"),
  bolts: z
    .array(z.object({ at: z.number().min(0).max(1).describe("How far up"), tint: Hex.optional() }))
    .default([])
    .describe("What holds it shut"),
});

/**
 * Hints are keyed by schema property. The four hinted ones are plain optional strings in the
 * schema, so their kind has to be given here.
 */
const FIELDS = schemaFields(Door, {
  hints: {
    edge: { kind: "side" },
    keeper: { kind: "ref", ref: "node" },
    creak: { kind: "ref", ref: "sound" },
    exit: { kind: "ref", ref: "exit" },
  },
});
const LEVEL = {
  exits: [
    { id: "exit_1", label: "To the mill", kind: "door" },
    { id: "exit_2", kind: "stairs" },
  ],
};
/**
 * Values the schema wouldn't pass: "glass" isn't one of the three looks. The form has to show such
 * a record too, since nothing parses it first.
 */
const ODD: FormRecord = { name: "Old gate", width: 2, look: "glass", keeper: "gone", tags: ["old", "north"] };

/** A form made from a schema, with every kind of field and some values that it has never heard of. */
export function FormShow() {
  const [door, setDoor] = useState(ODD);
  // Runs on each render, so the global `door` follows the state after an edit and can be read from
  // outside React.
  Object.assign(globalThis, { door });
  return (
    <Specimen name="FormFields" wide>
      <div style={{ width: "100%" }}>
        <FormFields inline fields={FIELDS} value={door} level={LEVEL} onChange={(change) => setDoor(change)} />
      </div>
      {FIELDS.slice(0, 6).map((field) => (
        <FieldInput key={field.key} mixed field={field} value={undefined} onSet={() => "these stay as they are"} />
      ))}
    </Specimen>
  );
}
