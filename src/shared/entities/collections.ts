import type { Design } from "../design/design.ts";
import { withoutDrafts } from "../drafts.ts";
import { isRecord } from "../record.ts";
import type { WorkspaceTab } from "./workspace.ts";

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
  /** The part of a value that counts when entities are compared; the whole value when absent. */
  hashable?: (value: unknown) => unknown;
  /** In list order. */
  ids: (design: Design) => string[];
  get: (design: Design, id: string) => unknown;
  /** Changes the design in place. Null removes; an index inserts or moves; without one the entity keeps its place. */
  put: (design: Design, id: string, value: unknown, index?: number | null) => void;
  name: (value: unknown) => string;
  /** One line on how the entity changed; either side may be absent. */
  summarize: (before: unknown, after: unknown) => string;
};

type Entity = { id: string };
type ListField = "concept" | "board" | "mechanics" | "characters" | "lore" | "sounds";

type ListOptions<Field extends ListField> = Pick<Collection, "kind" | "label" | "tab" | "hashable"> & {
  field: Field;
  name: (value: Design[Field][number]) => string;
  /** Fields that the summary of a change leaves out. */
  skip?: readonly string[];
  summarize?: Collection["summarize"];
};

export function listCollection<Field extends ListField>(options: ListOptions<Field>): Collection {
  const { kind, label, tab, field, hashable, skip } = options;
  const read = (design: Design) => withoutDrafts(design[field] as Entity[]);
  // A splice within a draft would first make a draft of every entity behind it, so the list is replaced.
  const replace = (design: Design, list: Entity[]) => Object.assign(design, { [field]: list });
  return {
    kind,
    label,
    tab,
    field,
    ...(hashable && { hashable }),
    ids: (design) => read(design).map((entity) => entity.id),
    get: (design, id) => find(read(design), id),
    put(design, id, value, index) {
      const list = read(design);
      const at = list.findIndex((entity) => entity.id === id);
      const others = () => (at < 0 ? [...list] : list.toSpliced(at, 1));
      if (value == null) {
        if (at >= 0) replace(design, others());
        return;
      }
      const entity = (value as Entity).id === id ? (value as Entity) : { ...value, id };
      if (index == null) (design[field] as Entity[])[at < 0 ? list.length : at] = entity;
      else replace(design, others().toSpliced(Math.max(0, index), 0, entity));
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
    put(design, id, value) {
      if (id === kind && value != null) Object.assign(design, { [kind]: value });
    },
    name: () => label,
    summarize: (before, after) =>
      typeof before === "string" || typeof after === "string"
        ? cut(`${before ?? ""} → ${after ?? ""}`, 120)
        : fieldSummary(before, after),
  };
}

const indexes = new WeakMap<readonly Entity[], Map<string, Entity>>();

function find(list: readonly Entity[], id: string): Entity | undefined {
  if (!Object.isFrozen(list)) return list.find((entity) => entity.id === id);
  let index = indexes.get(list);
  if (!index) {
    index = new Map();
    for (const entity of list) if (!index.has(entity.id)) index.set(entity.id, entity);
    indexes.set(list, index);
  }
  return index.get(id);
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
  listCollection({ kind: "node", label: "Object", tab: "blueprints", field: "board", name: (node) => node.name }),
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
    name: (character) => character.name,
  }),
  listCollection({ kind: "lore", label: "World entry", tab: "blueprints", field: "lore", name: (entry) => entry.name }),
  listCollection({ kind: "sound", label: "Sound", tab: "blueprints", field: "sounds", name: named }),
];

const registry = [...BUILTIN_COLLECTIONS];

/** Adds a kind, or replaces the one of the same name in its place. Only for use while the program starts. */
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

/** The text within `max` characters, ending in "…" when something is missing. */
export function cut(text: string, max = 300): string {
  return text.length <= max ? text : `${text.slice(0, max - 1)}…`;
}
