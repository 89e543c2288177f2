import { type SyntheticEvent, useEffect } from "react";
import type { Design } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import type { SelectionRef } from "../../shared/entities/chat-context.ts";
import { useKeys, WRITING } from "../kit/layers.tsx";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";

/**
 * For a page of cards, each with its thing's id as `data-card`: the one that was pressed or entered last is selected. A
 * press beside them all selects none, and so does Escape outside a text.
 */
export function useSelectedCard<Thing extends { id: string }>(
  kind: SelectionRef["kind"],
  thingsOf: (design: Design) => readonly Thing[],
  refOf: (thing: Thing) => SelectionRef,
) {
  const { latest, select } = useBlueprint();
  const id = useBlueprintState(({ selected: [ref] }) => (ref?.kind === kind ? ref.id : undefined));
  const thing = useBlueprintState(({ project }) => byId(thingsOf(project.design)).get(id));

  // biome-ignore lint/correctness/useExhaustiveDependencies: what names a thing follows from the thing alone
  useEffect(() => {
    if (id !== undefined) select(thing ? [refOf(thing)] : []); // its name may have changed, or it is gone
  }, [id, thing, select]);

  useKeys(({ key, target }) => {
    if (key === "Escape" && !(target as Element).closest(WRITING)) select([]);
  });

  return {
    selected: id,
    /** For the page's `onPointerDownCapture` and `onFocus`. */
    onReach({ type, target }: SyntheticEvent): void {
      const reached = (target as Element).closest<HTMLElement>("[data-card]")?.dataset.card;
      const found = byId(thingsOf(latest())).get(reached);
      if (found) select([refOf(found)]);
      else if (type === "pointerdown") select([]);
    },
  };
}
