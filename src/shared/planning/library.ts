/** The Library: a card for every object, what all of them need, and which of them a search or filter shows. */
import { playerNode } from "../design/cast.ts";
import type { Design } from "../design/design.ts";
import { formatOf } from "../design/node-facts.ts";
import { isOwnMove } from "../design/records/animation.ts";
import type { ImageRef } from "../design/records/image.ts";
import type { BoardNode } from "../design/records/node.ts";
import type { PendingReview } from "../history.ts";
import { ownMove } from "../moves/library.ts";
import { searchFor } from "../search.ts";
import {
  ATTENTION_GROUPS,
  type AttentionGroup,
  type AttentionInput,
  type AttentionItem,
  attentionOf,
  type Busy,
  problemsOf,
  stepKey,
  unknownToStory,
} from "./attention.ts";
import { isJobOf } from "./generating.ts";
import { priceSettings } from "./prices.ts";
import { characterOf, isPlayer, objectRole, type RoleId, roleInfo } from "./roles.ts";
import { type NextStep, nextStep, type StageState, stageStates } from "./stage-states.ts";
import { STAGES, type Stage } from "./stages.ts";
import { fights } from "./states.ts";

export const LIBRARY_GROUPS = [
  { id: "characters", label: "Characters", kind: "character", newLabel: "New character" },
  { id: "creatures", label: "Creatures", kind: "creature", newLabel: "New creature" },
  { id: "items", label: "Items", kind: "item", newLabel: "New item" },
  { id: "props", label: "Props", kind: "prop", newLabel: "New prop" },
  { id: "tiles", label: "Tiles", kind: "tile", newLabel: "New tile" },
  { id: "backgrounds", label: "Backgrounds", kind: "environment", newLabel: "New background" },
  { id: "ui", label: "UI", kind: "ui", newLabel: "New UI element" },
  { id: "effects", label: "Effects", kind: "effect", newLabel: "New effect" },
  { id: "vehicles", label: "Vehicles", kind: "vehicle", newLabel: "New vehicle" },
  { id: "other", label: "Other", kind: "other", newLabel: "New object" },
] as const;
export type LibraryGroup = (typeof LIBRARY_GROUPS)[number];
export type LibraryGroupId = LibraryGroup["id"];

export type LibraryCard = {
  id: string;
  name: string;
  key: string;
  group: LibraryGroupId;
  role: RoleId;
  roleLabel: string;
  image?: ImageRef;
  /** Plays while the pointer rests on the card. */
  hoverAnimation?: string;
  next: NextStep;
  attention: AttentionItem[];
  /** Changes by an AI that wait for review. */
  aiChanged: number;
  pips: { stage: Stage; state: StageState }[];
};

export type LibraryInput = AttentionInput & { aiChanged?: ReadonlyMap<string, number> };

function groupOf(object: BoardNode): LibraryGroupId {
  const format = formatOf(object);
  if (format === "tile") return "tiles";
  if (format === "background") return "backgrounds";
  return LIBRARY_GROUPS.find(({ kind }) => kind === object.kind)?.id ?? "other";
}

type KnownCard = { from: unknown[]; card: LibraryCard };

/** The last cards of each object, with all that they were made from besides the object itself. */
const cards = new WeakMap<BoardNode, KnownCard[]>();
/** The Library and the to-do counts ask in turns, each in its own way. */
const CARDS_KEPT = 3;

function libraryCard(design: Design, object: BoardNode, input: LibraryInput = {}): LibraryCard {
  const from = cardInputs(design, object, input);
  const known = cards.get(object) ?? [];
  const same = known.find((one) => one.from.length === from.length && one.from.every((part, i) => part === from[i]));
  if (same) return same.card;
  const card = makeCard(design, object, input);
  cards.set(object, [{ from, card }, ...known.slice(0, CARDS_KEPT - 1)]);
  return card;
}

/**
 * Everything outside an object that its card shows or that its prices and fixes depend on. An edit elsewhere leaves
 * these as they are for nearly every object, and its card is still good.
 */
function cardInputs(design: Design, object: BoardNode, input: LibraryInput): unknown[] {
  const { id, animations } = object;
  const player = isPlayer(design, object);
  const unknown = unknownToStory(design, object);
  const inputs: unknown[] = [
    design.style,
    player,
    player && fights(design),
    characterOf(design, id)?.id,
    unknown?.waiting,
    unknown && design.characters, // a new character's key depends on all others
    input.model,
    input.aiChanged?.get(id) ?? 0,
    priceSettings(),
    jobsOf(id, input.busy),
    ...problemsOf(design, object, input.problems ?? []).flatMap(({ message, severity, where }) => [
      message,
      severity,
      where.field,
    ]),
  ];
  // Moves of the user's own become known, and with them their price, after the game was opened.
  for (const { move } of animations) if (isOwnMove(move)) inputs.push(ownMove(move));
  return inputs;
}

function jobsOf(objectId: string, busy?: Busy): string {
  if (!busy?.size) return "";
  return [...busy].filter((key) => isJobOf(objectId, key)).join(" ");
}

function makeCard(design: Design, object: BoardNode, input: LibraryInput): LibraryCard {
  const { id, name, key, image, animations } = object;
  const attention = attentionOf(design, object, input);
  const states = stageStates(design, object, attention, input.busy);
  const role = objectRole(design, object);
  const drawn = animations.filter(({ sheet }) => sheet);
  const hover = drawn.find((animation) => animation.name === "idle") ?? drawn[0];
  return {
    id,
    name,
    key,
    group: groupOf(object),
    role,
    roleLabel: roleInfo(role).label,
    ...(image && { image }),
    ...(hover && { hoverAnimation: hover.id }),
    next: nextStep(attention, id, input.busy),
    attention,
    aiChanged: input.aiChanged?.get(id) ?? 0,
    pips: STAGES.flatMap((stage) => {
      const state = stage === "style" ? undefined : states[stage];
      return state ? [{ stage, state }] : [];
    }),
  };
}

export type LibraryFilter = "all" | "attention" | "notDrawn" | "aiChanged";
export type LibraryQuery = { filter?: LibraryFilter; group?: string | null; search?: string };

export type LibraryView = {
  /** With the cards that the query shows. */
  groups: (LibraryGroup & { cards: LibraryCard[] })[];
  /** Of the whole board, like `kinds` and `all`. */
  counts: Record<LibraryFilter, number>;
  kinds: { id: LibraryGroupId; label: string; count: number }[];
  all: LibraryCard[];
};

const FILTERS: Readonly<Record<LibraryFilter, (card: LibraryCard) => boolean>> = {
  all: () => true,
  attention: ({ attention }) => attention.length > 0,
  notDrawn: ({ attention }) => attention.some(({ group }) => group === "notDrawn"),
  aiChanged: ({ aiChanged }) => aiChanged > 0,
};

export function libraryView(
  design: Design,
  input: LibraryInput = {},
  { filter = "all", group, search = "" }: LibraryQuery = {},
): LibraryView {
  const all = design.board.map((object) => libraryCard(design, object, input));
  const count = (name: LibraryFilter) => all.filter(FILTERS[name]).length;
  const passes = Object.hasOwn(FILTERS, filter) ? FILTERS[filter] : () => false;
  const finds = searchFor(search);
  const isFound = ({ name, key, roleLabel }: LibraryCard, index: number) => {
    const { description, imagePrompt, kind } = design.board[index] as BoardNode;
    return finds(name, key, roleLabel, description, imagePrompt, kind);
  };
  const shown = all.filter((card, index) => {
    return passes(card) && (!group || card.group === group) && isFound(card, index);
  });

  const player = playerNode(design)?.id;
  const groups = LIBRARY_GROUPS.map((one) => {
    const own = shown.filter((card) => card.group === one.id);
    const first = own.filter(({ id }) => id === player);
    return { ...one, cards: first.length > 0 ? [...first, ...own.filter(({ id }) => id !== player)] : own };
  });
  const kinds = LIBRARY_GROUPS.map(({ id, label }) => {
    return { id, label, count: all.filter((card) => card.group === id).length };
  });
  return {
    groups: groups.filter((one) => one.cards.length > 0),
    counts: {
      all: all.length,
      attention: count("attention"),
      notDrawn: count("notDrawn"),
      aiChanged: count("aiChanged"),
    },
    kinds: kinds.filter((kind) => kind.count > 0),
    all,
  };
}

/** Why a step can't be taken any more. */
export const SETTLED = { making: "It's being made", done: "Done" } as const;

export type AttentionRow = {
  object: Pick<LibraryCard, "id" | "name" | "image">;
  item: AttentionItem;
  /** None of its steps can be taken. */
  settled?: keyof typeof SETTLED;
};

export type AttentionRows = Record<AttentionGroup, AttentionRow[]>;

/** What many objects need, by what it is. */
export function attentionRows(shown: readonly LibraryCard[]): AttentionRows {
  const rows: AttentionRows = { outdated: [], notDrawn: [], needsData: [], problems: [] };
  for (const { id, name, image, attention } of shown) {
    const object = { id, name, ...(image && { image }) };
    for (const item of attention) rows[item.group].push({ object, item });
  }
  return rows;
}

/**
 * Rows and their steps as they were, each with what has become of it since: `gone` says it of those that aren't among
 * `now` any more. Nothing new comes in between.
 */
export function sameRows(rows: AttentionRows, now: AttentionRows, gone: keyof typeof SETTLED): AttentionRows {
  const keyOf = ({ object, item }: AttentionRow) => `${item.group} ${object.id} ${item.id}`;
  const newest = new Map(ATTENTION_GROUPS.flatMap(({ id }) => now[id].map((row) => [keyOf(row), row])));
  const same = (row: AttentionRow): AttentionRow => {
    const newer = newest.get(keyOf(row));
    if (!newer) return { ...row, settled: gone };
    const steps = new Map(newer.item.actions.map((action) => [stepKey(action), action]));
    const actions = row.item.actions.map(
      (action) => steps.get(stepKey(action)) ?? { ...action, disabled: SETTLED[gone] },
    );
    return { ...newer, item: { ...newer.item, actions } };
  };
  return {
    outdated: rows.outdated.map(same),
    notDrawn: rows.notDrawn.map(same),
    needsData: rows.needsData.map(same),
    problems: rows.problems.map(same),
  };
}

/** What the shown objects need. What is being made for them is still among it, at its place. */
export function toDoRows(design: Design, input: LibraryInput, query: Omit<LibraryQuery, "filter">): AttentionRows {
  const { busy: _, ...idle } = input;
  const { groups } = libraryView(design, idle, { ...query, filter: "attention" });
  const rows = attentionRows(groups.flatMap(({ cards }) => cards));
  return sameRows(rows, attentionRows(libraryView(design, input).all), "making");
}

/** A change by an AI that waits for review, with the stages of its object that it touches. */
export type PendingChange = Pick<PendingReview["items"][number], "key" | "label" | "summary" | "op"> & {
  changesetId: string;
  stages: Stage[];
};

const FIELD_STAGE: Readonly<Record<string, Stage>> = {
  style: "style",
  sheet: "sheet",
  sheetVersions: "sheet",
  image: "concept",
  versions: "concept",
  grip: "concept",
  light: "concept",
  rig: "rig",
  animateBy: "rig",
  animations: "animations",
  terrain: "autotile",
};

function stageOfField(field: string): Stage {
  return Object.hasOwn(FIELD_STAGE, field) ? (FIELD_STAGE[field] as Stage) : "brief";
}

/** The changes that wait for review, by the object that they belong to. */
export function pendingByObject(
  { characters }: Pick<Design, "characters">,
  review: readonly PendingReview[],
): Map<string, PendingChange[]> {
  const played = new Map(characters.flatMap(({ id, object }) => (object ? [[`character:${id}`, object]] : [])));
  const pending = new Map<string, PendingChange[]>();
  for (const { changesetId, items } of review) {
    for (const { key, label, summary, op, fields, owner } of items) {
      const own = key.startsWith("node:") ? key.slice("node:".length) : undefined;
      const object = own ?? owner ?? played.get(key);
      if (!object) continue;
      const isChange = own !== undefined && op === "change" && fields;
      const stages = isChange ? [...new Set(fields.map(stageOfField))] : (["brief"] as Stage[]);
      pending.set(object, [...(pending.get(object) ?? []), { changesetId, key, label, summary, op, stages }]);
    }
  }
  return pending;
}
