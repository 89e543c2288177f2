/*
 * Makes one random edit that fits a given design. randomEdit draws a type and calls its maker,
 * which reads the design so that ids and keys mostly name something it holds, with a few misses
 * mixed in. All chance comes from the `pick` passed in, so the same design and the same draws give
 * the same edit; adding or reordering draws in a maker changes every edit that follows from a
 * seeded sequence. Nothing is applied here.
 */
import type { Design } from "../../design/design.ts";
import type { Pick } from "../../testing/random.ts";
import type { EditType } from "../apply.ts";
import type { Edit } from "../edit.ts";
import { frameSheet, picture } from "./small-game.ts";

/**
 * Gives the fields of an edit without its type. The loose record lets a maker give values that the
 * edit's own type would not allow.
 */
type Maker = (design: Design, pick: Pick) => Record<string, unknown>;

/**
 * Few enough to repeat often, with a pair that differs only in case, names without a letter, and
 * an empty one.
 */
const NAMES = ["Door", "door", "Red Vial", "Keeper", "7 Seas", "!?", "Old Town", "Walk", "idle", ""];

/**
 * `pick(n)` serves as an index from 0 to n - 1. An empty list gives undefined, which the makers
 * pass on as a missing value.
 */
function one<T>(pick: Pick, from: readonly T[]): T | undefined {
  return from[pick(from.length)];
}

/**
 * One draw in twenty names something that does not exist, to reach the refusals.
 */
const id = (pick: Pick, from: readonly { id: string }[]) => (pick(20) === 0 ? "x_none" : one(pick, from)?.id);
const key = (pick: Pick, from: readonly { key: string }[]) => (pick(20) === 0 ? "no_such" : one(pick, from)?.key);
/**
 * The fallback only satisfies the type, as NAMES is not empty.
 */
const name = (pick: Pick) => one(pick, NAMES) ?? "";
/**
 * One draw sets both id and time, so an id always comes with the same date: 3 gives img_3 at
 * 13:00. With six pictures in all, repeats are common.
 */
const image = (pick: Pick) => {
  const hour = pick(6);
  return { ...picture(`img_${hour}`), createdAt: `2025-03-01T1${hour}:00:00Z` };
};
/**
 * Gives the value one time in three. It is a function so that nothing is drawn when it is left
 * out; the field is then present but undefined.
 */
const maybe = <T>(pick: Pick, value: () => T) => (pick(3) === 0 ? value() : undefined);

/**
 * The animation id is drawn from the chosen node even when nodeId is replaced by n_none. An empty
 * board gives no animation id at all.
 */
const onNode: Maker = (design, pick) => {
  const node = one(pick, design.board);
  return { nodeId: pick(20) === 0 ? "n_none" : node?.id, id: node && id(pick, node.animations) };
};

/**
 * Shared by characters and world entries. With just three keys, upserts often meet an element that
 * is already there. The parent is a world entry in both cases, and may turn out to be the element
 * itself.
 */
const element: Maker = (design, pick) => ({
  name: name(pick),
  key: maybe(pick, () => one(pick, ["mara", "town", "new_one"])),
  parent: maybe(pick, () => key(pick, design.lore)),
  concept: maybe(pick, () => image(pick)),
});

/** One edit of each type that a user or an AI makes, often a sensible one, sometimes one to be refused. */
const MAKERS: Partial<Record<EditType, Maker>> = {
  // The title can be empty, as NAMES holds an empty name.
  rename: (_, pick) => ({ title: name(pick) }),
  "section.upsert": ({ concept }, pick) => ({
    id: maybe(pick, () => id(pick, concept)),
    title: name(pick),
    body: `${pick(99)}`,
    after: maybe(pick, () => id(pick, concept)),
  }),
  "section.remove": ({ concept }, pick) => ({ id: id(pick, concept) }),
  "section.move": ({ concept }, pick) => ({ id: id(pick, concept), index: pick(5) }),
  "style.set": (_, pick) => ({
    preset: maybe(pick, () => one(pick, ["painted", "pixel-16", "pixel-hd", "flat"])),
    camera: maybe(pick, () => one(pick, ["side", "top-down", "isometric", "front"])),
    palette: maybe(pick, () => ["#102030", "#aabbcc"]),
    fit: maybe(pick, () => pick(3) / 2),
    bible: maybe(pick, () => (pick(3) === 0 ? null : { line: "thin" })),
  }),
  "style.scale": ({ board }, pick) => ({
    patch: {
      view: maybe(pick, () => one(pick, ["close", "medium", "wide", null])),
      tile: maybe(pick, () => one(pick, [16, 32, 64, null])),
      player: maybe(pick, () => ({ object: id(pick, board), h: 1 + pick(4) })),
    },
  }),
  "style.addReference": (_, pick) => ({ image: image(pick) }),
  "style.removeReference": (_, pick) => ({ id: `img_${pick(6)}` }),
  "node.add": (_, pick) => ({
    node: {
      name: name(pick),
      kind: one(pick, ["character", "item", "ui", "tile", "other"]),
      cells: maybe(pick, () => 2),
    },
  }),
  "node.update": ({ board, characters }, pick) => ({
    id: id(pick, board),
    patch: {
      name: maybe(pick, () => name(pick)),
      cells: maybe(pick, () => pick(30)),
      image: maybe(pick, () => (pick(3) === 0 ? null : image(pick))),
      sheet: maybe(pick, () => (pick(3) === 0 ? null : image(pick))),
      from: maybe(pick, () => (pick(3) === 0 ? null : { kind: "character", key: key(pick, characters) })),
      kind: maybe(pick, () => one(pick, ["character", "creature", "item"])),
    },
  }),
  "node.remove": ({ board }, pick) => ({ id: id(pick, board) }),
  "animation.upsert": (design, pick) => ({
    ...onNode(design, pick),
    name: name(pick),
    frames: 2 + pick(10),
    fps: 6 + pick(9),
  }),
  "animation.remove": onNode,
  "animation.keep": onNode,
  "animation.sheet": (design, pick) => ({
    ...onNode(design, pick),
    facing: one(pick, ["down", "side", "up"]),
    sheet: frameSheet(`img_${pick(6)}`),
  }),
  "mechanic.upsert": ({ mechanics, board }, pick) => ({
    id: maybe(pick, () => id(pick, mechanics)),
    name: name(pick),
    description: "It does.",
    object: maybe(pick, () => id(pick, board)),
  }),
  "mechanic.remove": ({ mechanics }, pick) => ({ id: id(pick, mechanics) }),
  "character.upsert": (design, pick) => ({
    character: {
      ...element(design, pick),
      object: maybe(pick, () => id(pick, design.board)),
      role: maybe(pick, () => "player"),
    },
  }),
  "character.remove": ({ characters }, pick) => ({ key: key(pick, characters) }),
  "lore.upsert": (design, pick) => ({
    entry: { ...element(design, pick), kind: one(pick, ["location", "item", "lore"]) },
  }),
  "lore.remove": ({ lore }, pick) => ({ key: key(pick, lore) }),
  "sound.upsert": ({ sounds }, pick) => ({
    sound: { id: maybe(pick, () => id(pick, sounds)), name: name(pick), key: maybe(pick, () => "hum") },
  }),
  "sound.remove": ({ sounds }, pick) => ({ key: key(pick, sounds) }),
  "node.sheet": ({ board }, pick) => ({ id: id(pick, board), sheet: image(pick) }),
};
/**
 * Taken from the makers, so a new maker joins the draw by itself, and each type is equally likely.
 */
const TYPES = Object.keys(MAKERS) as (keyof typeof MAKERS)[];

/**
 * The cast skips type checking on purpose: the result may be an edit that has to be refused, so
 * callers must expect both outcomes.
 */
export function randomEdit(design: Design, pick: Pick): Edit {
  const type = TYPES[pick(TYPES.length)] as EditType;
  return { type, ...MAKERS[type]?.(design, pick) } as Edit;
}
