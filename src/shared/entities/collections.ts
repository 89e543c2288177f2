import { z } from "zod";
import { cut } from "../cut-text.ts";
import type { Design } from "../design/design.ts";
import type { LISTS } from "../design/frozen.ts";
import type { KeyKind } from "../design/keys.ts";
import { byId } from "../design/lookup.ts";
import { put, without } from "../design/write.ts";
import { isRecord } from "../record.ts";

export const WorkspaceTab = z.enum(["flow", "blueprints", "levels", "game"]).describe("A workspace tab");
export type WorkspaceTab = z.infer<typeof WorkspaceTab>;

export const TAB_NAMES: Record<WorkspaceTab, string> = {
  flow: "Game flow",
  blueprints: "Design or Library",
  levels: "Levels",
  game: "Play",
};

export function tabName(tab: string): string {
  return Object.hasOwn(TAB_NAMES, tab) ? TAB_NAMES[tab as WorkspaceTab] : tab;
}

export type EntityRef = { kind: string; id: string };

/** All entities of one kind, to be read and written without knowing where a design keeps them. */
export type Collection = {
  kind: string;
  /** The kind's name as users see it. */
  label: string;
  /** The workspace tab that shows its entities. */
  tab: WorkspaceTab;
  /** Where a design keeps them. The same value there in two designs means that no entity of the kind differs. */
  field: keyof Design;
  /** One field of the design rather than a list; the only entity's id is the kind. */
  singleton?: true;
  /** What its entities' keys may look like; absent where they have none. No two of a list have the same. */
  keys?: KeyKind;
  /** The part of a value that counts when entities are compared; the whole value when absent. */
  hashable?: (value: unknown) => unknown;
  /** In list order. */
  ids: (design: Design) => string[];
  get: (design: Design, id: string) => unknown;
  /** The design with the value put there: null removes, an index inserts or moves, without one it keeps its place. */
  put: (design: Design, id: string, value: unknown, index?: number) => Design;
  name: (value: unknown) => string;
  /** One line on how the entity changed; either side may be absent. */
  summarize: (before: unknown, after: unknown) => string;
};

type Entity = { id: string };
type ListField = (typeof LISTS)[number];

type ListOptions<Field extends ListField> = Pick<Collection, "kind" | "label" | "tab" | "keys" | "hashable"> & {
  field: Field;
  name: (value: Design[Field][number]) => string;
  /** Fields that the summary of a change leaves out. */
  skip?: readonly string[];
  summarize?: Collection["summarize"];
};

export function listCollection<Field extends ListField>(options: ListOptions<Field>): Collection {
  const { kind, label, tab, field, keys, hashable, skip } = options;
  const read = (design: Design) => design[field] as Entity[];
  return {
    kind,
    label,
    tab,
    field,
    ...(keys && { keys }),
    ...(hashable && { hashable }),
    ids: (design) => read(design).map((entity) => entity.id),
    get: (design, id) => byId(read(design)).get(id),
    put(design, id, value, index) {
      const list = read(design);
      const changed =
        value == null ? without(list, (entity) => entity.id === id) : put(list, { ...(value as Entity), id }, index);
      return { ...design, [field]: changed };
    },
    name: options.name as Collection["name"],
    summarize: options.summarize ?? ((before, after) => fieldSummary(before, after, skip)),
  };
}

export function singletonCollection(
  options: Pick<Collection, "label" | "tab"> & { kind: "title" | "style" },
): Collection {
  const { kind, label, tab } = options;
  return {
    kind,
    label,
    tab,
    field: kind,
    singleton: true,
    ids: () => [kind],
    get: (design, id) => (id === kind ? design[kind] : undefined),
    put: (design, id, value) => (id === kind && value != null ? { ...design, [kind]: value } : design),
    name: () => label,
    summarize: (before, after) =>
      typeof before === "string" || typeof after === "string"
        ? cut(`${before ?? ""} → ${after ?? ""}`, 120)
        : fieldSummary(before, after),
  };
}

const BUILTIN_COLLECTIONS: readonly Collection[] = [
  singletonCollection({ kind: "title", label: "Title", tab: "blueprints" }),
  singletonCollection({ kind: "style", label: "Style", tab: "blueprints" }),
  listCollection({
    kind: "section",
    label: "Concept section",
    tab: "blueprints",
    field: "concept",
    name: (section) => section.title,
  }),
  listCollection({
    kind: "node",
    label: "Object",
    tab: "blueprints",
    field: "board",
    keys: "file",
    name: (node) => node.name,
  }),
  listCollection({
    kind: "mechanic",
    label: "Mechanic",
    tab: "blueprints",
    field: "mechanics",
    name: (mechanic) => mechanic.name,
  }),
  listCollection({
    kind: "character",
    label: "Character",
    tab: "blueprints",
    field: "characters",
    keys: "key",
    name: (character) => character.name,
  }),
  listCollection({
    kind: "lore",
    label: "World entry",
    tab: "blueprints",
    field: "lore",
    keys: "key",
    name: (entry) => entry.name,
  }),
  listCollection({ kind: "sound", label: "Sound", tab: "blueprints", field: "sounds", keys: "file", name: named }),
];

const registry = [...BUILTIN_COLLECTIONS];

/** For code that keeps a kind of its own in designs, as it starts: adds it, or replaces the one of that name in its place. */
export function registerCollection(collection: Collection): void {
  const at = registry.findIndex(({ kind }) => kind === collection.kind);
  registry[at < 0 ? registry.length : at] = collection;
}

/** Every kind, in the order in which history and account sync go through them. */
export function collections(): readonly Collection[] {
  return registry;
}

export function collectionOf(kind: string): Collection | undefined {
  return registry.find((collection) => collection.kind === kind);
}

export function targetKey(ref: EntityRef): string {
  return `${ref.kind}:${ref.id}`;
}

export function parseTargetKey(key: string): EntityRef | undefined {
  const colon = key.indexOf(":");
  if (colon < 1 || colon === key.length - 1) return undefined;
  return { kind: key.slice(0, colon), id: key.slice(colon + 1) };
}

/** What titles an entity in lists of changes: "Object · Wooden door". */
export function entityLabel(ref: EntityRef, value?: unknown): string {
  const collection = collectionOf(ref.kind);
  if (!collection) return targetKey(ref);
  if (collection.singleton) return collection.label;
  return `${collection.label} · ${(value != null && collection.name(value)) || ref.id}`;
}

/** The name alone, of what `entityLabel` has titled. */
export function nameInLabel(label: string): string {
  return label.replace(/^[^·]* · /, "");
}

export type Keyed = { id: string; key: string };

/** Tells that an entity had to leave its key to another, which the code of the game then means. */
export function keyNote({ label, name }: Collection, entity: Keyed, old: string): string {
  const noun = label.toLowerCase();
  return `"${name(entity)}" has the key "${entity.key}" now, since another ${noun} has "${old}": change the game's code where it means this one`;
}

export function named(value: { name?: string; title?: string; key?: string; id?: string }): string {
  return value.name || value.title || value.key || value.id || "";
}

/** The names of the top-level fields that differ, sorted. */
export function changedFields(before: unknown, after: unknown, skip: readonly string[] = []): string[] {
  const old = isRecord(before) ? before : {};
  const now = isRecord(after) ? after : {};
  return [...new Set([...Object.keys(old), ...Object.keys(now)])]
    .filter((field) => !skip.includes(field))
    .sort()
    .filter((field) => old[field] !== now[field] && JSON.stringify(old[field]) !== JSON.stringify(now[field]));
}

export function fieldSummary(before: unknown, after: unknown, skip?: readonly string[]): string {
  if (before == null) return "added";
  if (after == null) return "removed";
  return cut(changedFields(before, after, skip).join(", ")) || "no visible change";
}
