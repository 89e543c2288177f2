/** The forms of a rig's records that no canvas can show. */
import { useMemo } from "react";
import type { Rig, RigAnim, RigMotion } from "../../shared/design/records/rig.ts";
import type { RigPart } from "../../shared/design/records/rig-part.ts";
import type { SaveAnswer } from "../kit/fields/use-draft.ts";
import type { FormRecord } from "./field-values.ts";
import { type FormChange, FormFields } from "./form-fields.tsx";
import { capabilityFields, type FieldSpec } from "./schema-fields.ts";

type Named = Pick<Rig, "parts">;

/** The fields are made once for the same parts, not at every drawing. */
function usePartNames<Fields>({ parts }: Named, make: (names: string[]) => Fields): Fields {
  const key = parts.map(({ name }) => name).join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: they follow from the names alone
  return useMemo(() => make(key ? key.split(",") : []), [key]);
}

const anyPart = (names: readonly string[]) => ({ part: { kind: "enum", options: names } }) as const;

/** A form knows a record only by its fields; the schema that these were made from is the record's own. */
const typed =
  <Fields extends object>(change: FormChange) =>
  (live: Fields) =>
    change(live as FormRecord) as Fields;

type PartFormProps = { rig: Rig; part: RigPart; onChange(change: (part: RigPart) => RigPart): SaveAnswer };

/** How a part looks and bends. */
export function PartForm({ rig, part, onChange }: PartFormProps) {
  // A part can only use the picture of one that has its own.
  const others = rig.parts.flatMap(({ name, of }) => (name !== part.name && of === undefined ? [name] : []));
  const fields = capabilityFields("rig.part", {
    description: { kind: "longtext" },
    of: { kind: "enum", label: "Reuses the image of", options: others },
  });
  return <FormFields inline fields={fields} value={part} onChange={(change) => onChange(typed(change))} />;
}

type MotionFormProps = { rig: Rig; onChange(change: (rig: Rig) => Rig): SaveAnswer };

/** What moves in every animation: how the rig leans, and what trails behind. */
export function MotionForm({ rig, onChange }: MotionFormProps) {
  const { motion, sockets } = usePartNames(rig, (names) => ({
    motion: capabilityFields("rig.motion", { follow: { fields: capabilityFields("rig.follow", anyPart(names)) } }),
    sockets: [
      {
        key: "sockets",
        kind: "rows",
        label: "Sockets",
        help: "Named points on parts: hand, muzzle, mouth",
        optional: true,
        fields: capabilityFields("rig.socket", anyPart(names)),
      },
    ] satisfies FieldSpec[],
  }));
  return (
    <>
      <FormFields
        inline
        fields={motion}
        value={rig.motion}
        onChange={(change) => onChange((live) => ({ ...live, motion: typed<RigMotion>(change)(live.motion) }))}
      />
      <FormFields
        fields={sockets}
        value={rig}
        onChange={(change) =>
          onChange((live) => ({ ...live, sockets: typed<Partial<Rig>>(change)(live).sockets ?? [] }))
        }
      />
    </>
  );
}

type AnimFormProps = { rig: Rig; anim: RigAnim; onChange(change: (anim: RigAnim) => RigAnim): SaveAnswer };

/** A move in numbers: its length, its keys and what happens in it. */
export function AnimForm({ rig, anim, onChange }: AnimFormProps) {
  const fields = usePartNames(rig, (names) => {
    const poses = capabilityFields("rig.pose", anyPart(["", ...names]));
    return capabilityFields("rig.anim", {
      keys: { fields: capabilityFields("rig.key", { poses: { fields: poses } }) },
      events: { fields: capabilityFields("rig.event") },
    });
  });
  return <FormFields inline fields={fields} value={anim} onChange={(change) => onChange(typed(change))} />;
}
