import { useMemo } from "react";
import { type LibraryInput, type PendingChange, pendingByObject } from "../../shared/planning/library.ts";
import { lintOf, useBlueprintState } from "../state/blueprint.ts";
import { useSettings } from "../window/settings.ts";

/** What an object's needs, stages and prices follow from, beside the design. */
export type ObjectsInput = Required<LibraryInput> & {
  /** Changes by an AI that wait for review, by object. */
  pending: ReadonlyMap<string, PendingChange[]>;
};

export function useObjectsInput(): ObjectsInput {
  const design = useBlueprintState(({ project }) => project.design);
  const generating = useBlueprintState(({ project }) => project.generating);
  const review = useBlueprintState(({ project }) => project.review);
  const model = useSettings().models.image;
  const { characters } = design;
  const pending = useMemo(() => pendingByObject({ characters }, review), [characters, review]);
  return useMemo(() => {
    const aiChanged = new Map([...pending].map(([id, changes]) => [id, changes.length]));
    return { problems: lintOf(design), busy: new Set(generating), model, pending, aiChanged };
  }, [design, generating, model, pending]);
}
