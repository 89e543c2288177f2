import { type ImageRef, kept } from "../../shared/design/records/image.ts";
import { patched } from "../../shared/design/write.ts";
import { type Fields, isRecord } from "../../shared/record.ts";
import { changedFields } from "./diff.ts";

/** Where entities keep the picture that they show, and their earlier ones. */
const PICTURES = [
  ["image", "versions"],
  ["sheet", "sheetVersions"],
  ["concept", "concepts"],
] as const;

/**
 * What a step by force makes of an entity that was changed since: only the fields that the step changed go back. Pictures
 * drawn since were paid for, and join the earlier ones where they would vanish.
 */
export function withNewerWork(value: unknown, left: unknown, live: unknown): unknown {
  if (!isRecord(value) || !isRecord(left) || !isRecord(live)) return value;
  const fields = changedFields(left, value) ?? [];
  let restored = patched(live, Object.fromEntries(fields.map((field) => [field, value[field] ?? null])));
  for (const [shown, earlier] of PICTURES) {
    const known = new Set([left, restored].flatMap((entity) => picturesIn(entity, shown, earlier)).map(({ id }) => id));
    const lost = picturesIn(live, shown, earlier).filter(({ id }) => !known.has(id));
    const others = picturesIn(restored, earlier);
    if (lost.length > 0) restored = { ...restored, [earlier]: kept(undefined, [...lost, ...others]) };
  }
  return restored;
}

function picturesIn(entity: Fields, ...fields: string[]): ImageRef[] {
  return fields.flatMap((field) => (entity[field] ?? []) as ImageRef | ImageRef[]);
}
