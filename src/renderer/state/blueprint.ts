import { createContext, useContext, useEffectEvent, useLayoutEffect } from "react";
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { Bridge } from "../../shared/bridge.ts";
import type { Design } from "../../shared/design/design.ts";
import { type LintIssue, lintDesign } from "../../shared/design/lint.ts";
import { byId } from "../../shared/design/lookup.ts";
import { type Edit, fail } from "../../shared/edits/edit.ts";
import type { SelectionRef } from "../../shared/entities/chat-context.ts";
import type { ProjectState } from "../../shared/games.ts";
import { authorName } from "../../shared/history.ts";
import { settled } from "../window/saving.ts";
import { forgetDrafts } from "../window/stored.ts";
import { confirm, type NoticeTone, type PlanAsk, say } from "../window/telling.ts";
import { type ApplyInput, type ApplyResult, createEditQueue } from "./edit-queue.ts";
import {
  type BlueprintRoute,
  goTo,
  leaveLost,
  type Place,
  pick,
  type RailTab,
  type Segment,
  savedPlace,
  savePlace,
} from "./places.ts";

/** The open game as its pages see it. */
type BlueprintState = {
  project: ProjectState;
  place: Place;
  /** What lies over the page: the game itself, to play it. */
  playing: boolean;
  /** The palette that goes to an object or a page by its name is open. */
  goingTo: boolean;
  /** What is selected on the page that is open. */
  selected: readonly SelectionRef[];
  /** The objects as the Library listed them last: an object's page leads from one to the next. */
  order: readonly string[];
};

export type Blueprint = ReturnType<typeof createBlueprint>;

/** An open game in the window: what is known of it, and everything that its pages do to it. */
export function createBlueprint(first: ProjectState, { edit }: Pick<Bridge["project"], "edit">, isNew = false) {
  const { id } = first;
  const edits = createEditQueue(
    first,
    (change, madeFrom) => edit(id, change, madeFrom),
    (text) => say(text, "warn"),
  );
  const { latest, apply } = edits;
  const { characters, lore, sounds } = first.design;
  forgetDrafts(id, (thing) => [characters, lore, sounds].some((list) => byId<{ id: string }>(list).has(thing)));

  const store = createStore<BlueprintState>(() => ({
    project: first,
    place: savedPlace(id, first.design),
    playing: false,
    goingTo: false,
    selected: [],
    order: [],
  }));
  store.subscribe(({ place }, before) => {
    if (place !== before.place) savePlace(id, place);
  });
  const { getState: get, setState: set } = store;

  return {
    ...store,
    id,
    /** It was made just now, and wants a name. */
    isNew,

    /** Takes in a state that the main process pushed. */
    follow(project: ProjectState): void {
      edits.follow(project);
      const before = get();
      const place = leaveLost(before.place, project.design);
      set({ project, place });
      const removal = place === before.place ? undefined : removalOnScreen(before, project);
      if (removal) say(removal);
    },

    go(route: BlueprintRoute): void {
      set({ place: goTo(get().place, route, latest()), playing: false, selected: [] });
    },
    /** Without a segment, the one of this tab that was open last. */
    pickTab(tab: RailTab, segment?: Segment): void {
      const place = pick(get().place, tab, segment);
      // On the page that is open already, what is selected stays so.
      const stays = place.tab === get().place.tab && place.segments[tab] === get().place.segments[tab];
      set({ place, playing: false, ...(stays ? {} : { selected: [] }) });
    },
    showGame(playing: boolean): void {
      set({ playing });
    },
    showGoTo(goingTo: boolean): void {
      set({ goingTo });
    },
    select(refs: readonly SelectionRef[]): void {
      // Pages hand over what they have at every drawing.
      if (JSON.stringify(refs) !== JSON.stringify(get().selected)) set({ selected: refs });
    },

    list(order: readonly string[]): void {
      set({ order });
    },

    latest,
    apply,
    /** For a field's `onSave`: gives the reason when the edit is refused, and leaves it to the field to show it. */
    save: edits.save,
    async applyPlan(plan: EditPlan): Promise<ApplyResult | undefined> {
      await settled(); // the words of the field that was just left belong to what the question is about
      return applyPlan({ latest, apply, confirm, say }, plan);
    },
  };
}

/** Who took away the object whose page was on screen, if it was an AI: the user knows what they do themselves. */
function removalOnScreen({ place, project }: BlueprintState, { review }: ProjectState): string | undefined {
  const { tab, segments, route } = place;
  if (tab !== "library" || segments.library !== "objects" || route.view !== "object") return undefined;
  const step = removalByAi(review, route.id);
  const name = byId(project.design.board).get(route.id)?.name;
  return step && `${authorName(step.author)} removed ${name}`;
}

/** The step in which an AI has removed an object, while the user can still keep it or take it back. */
export function removalByAi(review: ProjectState["review"], objectId: string) {
  const key = `node:${objectId}`;
  return review.find(({ items }) => items.some((item) => item.key === key && item.op === "remove"));
}

/** What a step would do to a design, and what the user must agree to first. */
export type EditPlan = (design: Design) => { error: string } | { edits: Edit[]; ask?: PlanAsk };

type PlanHost = {
  latest(): Design;
  confirm(ask: PlanAsk): Promise<boolean>;
  apply(input: ApplyInput): Promise<ApplyResult>;
  say(text: string, tone?: NoticeTone): void;
};

/** Asks again only when the design changed under the question so much that it reads differently. */
export async function applyPlan(host: PlanHost, plan: EditPlan): Promise<ApplyResult | undefined> {
  let confirmed: string | undefined;
  const isOpen = (ask?: PlanAsk): ask is PlanAsk => ask !== undefined && questionOf(ask) !== confirmed;
  for (;;) {
    const planned = plan(host.latest());
    if ("error" in planned) {
      host.say(planned.error, "warn");
      return undefined;
    }
    const { ask } = planned;
    if (!isOpen(ask)) break;
    if (!(await host.confirm(ask))) return undefined;
    confirmed = questionOf(ask);
  }
  return host.apply((newest) => {
    const planned = plan(newest);
    if ("error" in planned) return fail(planned.error);
    return isOpen(planned.ask) ? fail("the game was changed meanwhile: try again") : planned.edits;
  });
}

function questionOf({ title, lines = [] }: PlanAsk): string {
  return JSON.stringify([title, lines]);
}

const found = new WeakMap<Design, LintIssue[]>();

/** The design's problems. Every view that asks about the same design gets the same list. */
export function lintOf(design: Design): LintIssue[] {
  const known = found.get(design) ?? lintDesign(design);
  found.set(design, known);
  return known;
}

export const BlueprintContext = createContext<Blueprint | null>(null);

/** The open game, to do something to it. What it holds is for `useBlueprintState`. */
export function useBlueprint(): Blueprint {
  const blueprint = useContext(BlueprintContext);
  if (!blueprint) throw new Error("useBlueprint outside the Blueprints tab");
  return blueprint;
}

/**
 * What a view shows of the open game. It is drawn again only when that changes: a view that picks one object doesn't
 * notice what happens to the others.
 */
export function useBlueprintState<Part>(pick: (state: BlueprintState) => Part): Part {
  return useStore(useBlueprint(), pick);
}

/** The visit that a game's page has answered last. */
const answered = new WeakMap<Blueprint, number>();

/**
 * Has a page open what the user was sent to on it, each time they are sent there. To come back to the page later leads to
 * where they left it.
 */
export function useSentTo(id: string | undefined, open: (id: string) => void): void {
  const game = useBlueprint();
  const visit = useBlueprintState(({ place }) => place.visit);
  const openIt = useEffectEvent(open);
  useLayoutEffect(() => {
    if (id === undefined || (answered.get(game) ?? 0) === visit) return;
    answered.set(game, visit);
    openIt(id);
  }, [game, id, visit]);
}
