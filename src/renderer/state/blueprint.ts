import { createStore } from "zustand/vanilla";
import type { Bridge } from "../../shared/bridge.ts";
import type { SelectionRef } from "../../shared/entities/chat-context.ts";
import type { ProjectState } from "../../shared/games.ts";
import { createEditQueue } from "./edit-queue.ts";
import { say } from "./notices.ts";
import {
  type BlueprintRoute,
  goTo,
  leaveLost,
  type Place,
  pick,
  type RailTab,
  savedPlace,
  savePlace,
} from "./places.ts";
import { applyPlan, type EditPlan } from "./plans.ts";
import { confirm } from "./questions.ts";

/** The open game as its pages see it. */
export type BlueprintState = {
  project: ProjectState;
  place: Place;
  /** What is selected on the page that is open. */
  selected: readonly SelectionRef[];
};

export type Blueprint = ReturnType<typeof createBlueprint>;

/** An open game in the window: what is known of it, and everything that its pages do to it. */
export function createBlueprint(first: ProjectState, { edit }: Pick<Bridge["project"], "edit">) {
  const { id } = first;
  const edits = createEditQueue(
    first.design,
    (change) => edit(id, change),
    (text) => say(text, "warn"),
  );
  const { latest, apply } = edits;

  const store = createStore<BlueprintState>(() => ({
    project: first,
    place: savedPlace(id, first.design),
    selected: [],
  }));
  store.subscribe(({ place }, before) => {
    if (place !== before.place) savePlace(id, place);
  });
  const { getState: get, setState: set } = store;

  return {
    ...store,
    id,

    /** Takes in a state that the main process pushed. */
    follow(project: ProjectState): void {
      edits.follow(project.design);
      set({ project, place: leaveLost(get().place, project.design) });
    },

    go(route: BlueprintRoute): void {
      set({ place: goTo(get().place, route, latest()), selected: [] });
    },
    pickTab(tab: RailTab): void {
      set({ place: pick(get().place, tab), selected: [] });
    },
    select(refs: readonly SelectionRef[]): void {
      // Pages hand over what they have at every drawing.
      if (JSON.stringify(refs) !== JSON.stringify(get().selected)) set({ selected: refs });
    },

    latest,
    apply,
    applyPlan: (plan: EditPlan) => applyPlan({ latest, apply, confirm, say }, plan),
  };
}
