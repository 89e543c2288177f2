/** The people and the world of a game: one vocabulary for all that its Story shows. */
import {
  Castle,
  Church,
  Flag,
  Gem,
  Hourglass,
  Lightbulb,
  Map as MapIcon,
  PawPrint,
  ScrollText,
  UserRound,
  UsersRound,
  WandSparkles,
} from "lucide-react";
import { useMemo } from "react";
import { isCharacter } from "../../shared/brief/story-links.ts";
import type { Design } from "../../shared/design/design.ts";
import { slugKey } from "../../shared/design/keys.ts";
import { byKey, grouped, keptUnder } from "../../shared/design/lookup.ts";
import type { Character, ElementRef, LoreEntry } from "../../shared/design/records/story.ts";
import { type StoryModule, storyModule, templatePanels } from "../../shared/design/story-modules.ts";
import { elementOf } from "../../shared/design/story-refs.ts";
import { type Edit, type Failure, fail } from "../../shared/edits/edit.ts";
import { jobKey } from "../../shared/planning/generating.ts";
import type { Icon } from "../kit/labels.tsx";
import { useBlueprint } from "../state/blueprint.ts";

export type StoryElement = Character | LoreEntry;
export type ModuleKind = StoryModule["kind"];

export const MODULE_ICON: Readonly<Record<ModuleKind, Icon>> = {
  character: UserRound,
  creature: PawPrint,
  location: Castle,
  item: Gem,
  faction: Flag,
  culture: UsersRound,
  religion: Church,
  philosophy: Lightbulb,
  magic: WandSparkles,
  map: MapIcon,
  event: Hourglass,
  lore: ScrollText,
};

export const MODULE_BLURB: Readonly<Record<ModuleKind, string>> = {
  character: "The people of your world: who they are, how they look and who they know.",
  creature: "Species, monsters and animals: where they live and how they behave.",
  location:
    "Places at any scale, from the whole world to one room. Nest them: a tavern in its city, a city in its kingdom.",
  item: "Weapons, relics, tools and vehicles, and their stories.",
  faction: "Guilds, orders, kingdoms and gangs: who leads them and what they want.",
  culture: "Peoples and their customs, values, languages and dress.",
  religion: "Faiths and their gods, beliefs, rituals and holy places.",
  philosophy: "Schools of thought and the ideas people live by.",
  magic: "Magic and powers: where they come from, their rules and what they cost.",
  map: "Maps of your world: upload or draw one, then pin places, people and events on it.",
  event: "Your world's history, in order.",
  lore: "Myths, legends, prophecies, languages: anything else worth writing down.",
};

export function isLore(el: StoryElement): el is LoreEntry {
  return !isCharacter(el);
}

export const kindOf = (el: StoryElement): ModuleKind => (isLore(el) ? el.kind : "character");
export const refOf = (el: StoryElement): ElementRef => ({ kind: isLore(el) ? "lore" : "character", key: el.key });
export const overviewOf = (el: StoryElement): string => (isLore(el) ? el.description : el.bio);

/** What it is called: "Tavern", or else what its module calls it. */
export function typeLabel(el: StoryElement): string {
  return (isLore(el) && el.type.trim()) || storyModule(kindOf(el)).typeName;
}

/** What it is and where: "Tavern · in Old Town". */
export function aboutOf({ lore }: Pick<Design, "lore">, el: StoryElement): string {
  const around = byKey(lore).get(el.parent);
  return around ? `${typeLabel(el)} · in ${around.name}` : typeLabel(el);
}

/** With "a" or "an" before it, as the first words of a line. */
export function aNew(noun: string): string {
  return `${/^[aeiou]/i.test(noun) ? "An" : "A"} ${noun}`;
}

/** Characters first. */
export const elementsOf: (design: Design) => readonly StoryElement[] = keptUnder(({ characters, lore }: Design) => [
  ...characters,
  ...lore,
]);

export const byModule = keptUnder((design: Design) =>
  grouped<StoryElement>(elementsOf(design).map((el) => [kindOf(el), el] as const)),
);

/** More than anyone nests, and an end for entries that hold each other. */
const MOST_LEVELS = 12;

/** The entries around an entry, from the outermost one down to itself. */
export function pathOf({ lore }: Pick<Design, "lore">, key: string | undefined): LoreEntry[] {
  const path: LoreEntry[] = [];
  let entry = byKey(lore).get(key);
  while (entry && path.length < MOST_LEVELS && !path.includes(entry)) {
    path.unshift(entry);
    entry = byKey(lore).get(entry.parent);
  }
  return path;
}

export function isInside(design: Pick<Design, "lore">, key: string, outer: string): boolean {
  return pathOf(design, byKey(design.lore).get(key)?.parent).some((entry) => entry.key === outer);
}

const byParent = keptUnder((design: Design) =>
  grouped<StoryElement>(elementsOf(design).flatMap((el) => (el.parent ? [[el.parent, el] as const] : []))),
);

/** What lies directly inside an entry. */
export function childrenOf(design: Design, key: string): readonly StoryElement[] {
  return byParent(design).get(key) ?? [];
}

/** The world's events from the first to the last; those without a date come after them. */
export const timelineOf: (design: Design) => readonly LoreEntry[] = keptUnder(({ lore }: Design) =>
  lore
    .filter(({ kind }) => kind === "event")
    .sort(
      (a, b) =>
        Number(!a.when) - Number(!b.when) ||
        (a.when?.order ?? 0) - (b.when?.order ?? 0) ||
        a.name.localeCompare(b.name),
    ),
);

/** Writes an element back as a whole. */
export function upsertOf(el: StoryElement): Edit {
  return isLore(el) ? { type: "lore.upsert", entry: el } : { type: "character.upsert", character: el };
}

/**
 * Makes an element of a module, with a name that no other has and the panels that its page starts with. `generating` lists
 * what is being made for the game.
 */
export function newElement(
  design: Design,
  kind: ModuleKind,
  parent?: string,
  generating: readonly string[] = [],
): { edit: Edit; ref: ElementRef } {
  const { noun } = storyModule(kind);
  const names = new Set(elementsOf(design).map(({ name }) => name.toLowerCase()));
  let name = `New ${noun}`;
  for (let n = 2; names.has(name.toLowerCase()); n++) name = `New ${noun} ${n}`;
  const collection = kind === "character" ? "character" : "lore";
  const others = kind === "character" ? design.characters : design.lore;
  // The objects of an element that was removed still name it, and so does art on its way: a new one under its key would
  // take them over.
  const objects = design.board.flatMap(({ from }) => (from?.kind === collection ? [from.key] : []));
  const jobs = jobKey.story({ kind: collection, key: "" });
  const art = generating.flatMap((job) => (job.startsWith(jobs) ? [job.slice(jobs.length)] : []));
  const taken = new Set([...others.map((el) => el.key), ...objects, ...art]);
  const key = slugKey(name, taken, "key", noun.replaceAll(" ", "_"));
  const made = { key, name, panels: templatePanels(kind), ...(parent === undefined ? {} : { parent }) };
  if (kind === "character") {
    return { edit: { type: "character.upsert", character: made }, ref: { kind: "character", key } };
  }
  const last = Math.max(0, ...timelineOf(design).map(({ when }) => when?.order ?? 0));
  const when = kind === "event" ? { when: { label: "", order: last + 1 } } : {};
  return { edit: { type: "lore.upsert", entry: { ...made, kind, ...when } }, ref: { kind: "lore", key } };
}

/** What a change makes of an element as it is by then; nothing when there is nothing to change. */
export type Change = (el: StoryElement) => StoryElement | null;

/** The edit that a change comes to when its turn comes. */
export function changeElement(ref: ElementRef, change: Change): (design: Design) => Edit | Failure | null {
  return (design) => {
    const el = elementOf(design, ref);
    if (!el) return fail("it was removed meanwhile");
    const changed = change(el);
    return changed && upsertOf(changed);
  };
}

/** The ways in which a page changes its element: always the newest one, and as a whole. */
export function useElementEdits({ kind, key }: ElementRef) {
  const { apply, save } = useBlueprint();
  return useMemo(() => {
    const ref = { kind, key };
    return {
      /** For buttons: a refusal is said in a notice. */
      change: (change: Change) => apply(changeElement(ref, change)),
      /** For fields, which show the reason themselves. */
      save: (change: Change) => save(changeElement(ref, change)),
    };
  }, [kind, key, apply, save]);
}
