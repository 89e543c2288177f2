/** The game's pages with how far each is, going to a page or an object by name, and adding an object. */
import { cutText } from "../cut-text.ts";
import { playerNode } from "../design/cast.ts";
import type { Design } from "../design/design.ts";
import { newId } from "../design/keys.ts";
import type { NodeKind } from "../design/records/primitives.ts";
import type { Edit } from "../edits/edit.ts";
import { CAMERAS, SPRITE_STYLES } from "../look/styles.ts";
import { searchable } from "../search.ts";
import { counted } from "../words.ts";
import type { LibraryGroupId } from "./library.ts";
import { objectRole, type RoleId, roleInfo } from "./roles.ts";

/**
 * A page added here isn't forced into `gameStrip` by the compiler, as the cards there are a plain
 * list; without a card `goTo` can't find the page either.
 */
export type GamePage = "concept" | "style" | "player" | "mechanics" | "story" | "sounds";

/** `unset` while the page's main thing is missing. */
export type PageCard = { page: GamePage; label: string; status: string; unset: boolean };

/**
 * The cards come in a fixed order, and `goTo` relies on it: with nothing typed it offers the first
 * few of them. Only the game document, the style and the player can be `unset`; an empty list of
 * rules or sounds reads "None yet" but leaves the flag false.
 */
export function gameStrip(design: Design): PageCard[] {
  const { concept, style, mechanics, characters, lore, sounds } = design;
  const player = playerNode(design);
  const sprites = style.preset ? SPRITE_STYLES[style.preset].label : "No sprite style";
  const camera = style.camera ? ` · ${CAMERAS[style.camera].label}` : "";
  const entries = `${lore.length} world ${lore.length === 1 ? "entry" : "entries"}`;
  // One filled list is enough to show both counts, so two lore entries without characters still
  // tell of the characters, as none.
  const story =
    characters.length + lore.length > 0 ? `${counted(characters.length, "character")} · ${entries}` : "None yet";
  const many = (list: readonly unknown[], word: string, none: string) =>
    list.length > 0 ? counted(list.length, word) : none;
  const card = (page: GamePage, label: string, status: string, unset = false) => ({ page, label, status, unset });
  return [
    card("concept", "Game document", many(concept, "section", "Not written"), concept.length === 0),
    card("style", "Style", sprites + camera, !style.preset),
    card("player", "Player", player?.name ?? "No player", !player),
    card("mechanics", "Mechanics", many(mechanics, "rule", "None yet")),
    card("story", "Story", story),
    card("sounds", "Sounds", many(sounds, "sound", "None yet")),
  ];
}

/**
 * `kind` decides whether `id` or `page` can be read. `detail` is searched as well as shown: an
 * object's role and kind, or a page's status.
 */
export type GoToResult = { name: string; detail: string } & (
  | { kind: "object"; id: string }
  | { kind: "page"; page: GamePage }
);

/** Pages offered before anything is typed. */
const PAGES_FIRST = 4;

/** What a search finds, best first: by the name's beginning, the name, the detail, then an object's own words. */
export function goTo(design: Design, query: string, limit = 12): GoToResult[] {
  const objects = design.board.map((object) => {
    const { id, name, kind, key, description, imagePrompt } = object;
    const detail = `${roleInfo(objectRole(design, object)).label} · ${kind}`;
    const result: GoToResult = { kind: "object", id, name, detail };
    // A function, so that the long text is joined and searched only for objects whose name and
    // detail didn't match.
    return { result, words: () => `${key} ${description} ${imagePrompt}` };
  });
  const pages = gameStrip(design).map(({ page, label, status }) => {
    const result: GoToResult = { kind: "page", page, name: label, detail: status };
    return { result, words: () => "" };
  });
  const typed = searchable(query).trim();
  // A query of nothing but spaces ends here too. Further on, an empty text would count as the
  // beginning of every name.
  if (!typed) {
    // With the limit of 12 that is up to 8 objects, then 4 pages. A limit of 3 gives no objects
    // and 3 pages: without `Math.max` the -1 would make `slice` take all objects but the last.
    const first = [...objects.slice(0, Math.max(0, limit - PAGES_FIRST)), ...pages.slice(0, PAGES_FIRST)];
    return first.slice(0, limit).map(({ result }) => result);
  }
  const found = [...objects, ...pages].flatMap(({ result, words }) => {
    const name = searchable(result.name);
    const has = (text: string) => searchable(text).includes(typed);
    // The first test that holds sets the score. For "fox", a name "fox den" scores 0 and "red fox"
    // 1; 4 means no match and is dropped below.
    const score = name.startsWith(typed) ? 0 : has(name) ? 1 : has(result.detail) ? 2 : has(words()) ? 3 : 4;
    return score < 4 ? [{ result, score }] : [];
  });
  // The sort is stable, so among equal scores objects stay in board order and ahead of pages.
  // Cutting comes after sorting, or a good match late on the board could be lost.
  return found
    .sort((a, b) => a.score - b.score)
    .slice(0, limit)
    .map(({ result }) => result);
}

export type NewEntry = {
  id: string;
  label: string;
  hint: string;
  /** What the new object starts with. */
  node: { kind: NodeKind };
  /**
   * `newObjectEdit` acts only on "player"; the other roles aren't written into the added node.
   */
  role?: RoleId;
};

export const NEW_MENU: readonly NewEntry[] = [
  { id: "player", label: "Player", hint: "The one you control", node: { kind: "character" }, role: "player" },
  { id: "character", label: "Character", hint: "Someone in the game", node: { kind: "character" }, role: "character" },
  {
    id: "creature",
    label: "Creature",
    hint: "An animal, a monster, an enemy",
    node: { kind: "creature" },
    role: "creature",
  },
  { id: "item", label: "Item", hint: "Picked up and carried", node: { kind: "item" }, role: "item" },
  { id: "prop", label: "Prop", hint: "A thing in the world: door, chest, sign…", node: { kind: "prop" } },
  { id: "tile", label: "Tile", hint: "Ground and walls the game's levels are built from", node: { kind: "tile" } },
  { id: "background", label: "Background", hint: "A painted backdrop layer", node: { kind: "environment" } },
  { id: "ui", label: "UI element", hint: "HUD pieces, icons, panels", node: { kind: "ui" } },
  { id: "effect", label: "Effect", hint: "Sparks, dust, magic", node: { kind: "effect" } },
  { id: "vehicle", label: "Vehicle", hint: "Ridden or driven", node: { kind: "vehicle" } },
  { id: "other", label: "Other", hint: "Anything else", node: { kind: "other" } },
];

/**
 * The compiler asks for an entry for each group, but the values are plain strings: an id renamed
 * in `NEW_MENU` has to be renamed here by hand, or its group finds nothing.
 */
const GROUP_ENTRY: Readonly<Record<LibraryGroupId, string>> = {
  characters: "character",
  creatures: "creature",
  items: "item",
  props: "prop",
  tiles: "tile",
  backgrounds: "background",
  ui: "ui",
  effects: "effect",
  vehicles: "vehicle",
  other: "other",
};

export function newEntryForGroup(group: string): NewEntry | undefined {
  // `group` is any string, and `hasOwn` keeps one like "toString" from reaching an inherited
  // property. An unknown group becomes undefined, which matches no entry's id.
  const id = Object.hasOwn(GROUP_ENTRY, group) ? GROUP_ENTRY[group as LibraryGroupId] : undefined;
  return NEW_MENU.find((entry) => entry.id === id);
}

const NAME_MAX = 60;

/** Adds an object under a name that no other has. */
export function newObjectEdit(
  design: Design,
  { label, node, role }: NewEntry,
  name = `New ${label.toLowerCase()}`,
): { ok: true; edit: Edit; id: string } {
  // Names are compared in lower case, so "fox" is taken once there is a "Fox".
  const taken = new Set(design.board.map((object) => object.name.toLowerCase()));
  const base = cutText(name.trim(), NAME_MAX) || "New object";
  let free = base;
  // With "Fox" and "Fox 2" on the board the result is "Fox 3". Each try starts from `base` again,
  // so numbers don't pile up, and the 4 characters held back have room for a space and three
  // digits.
  for (let n = 2; taken.has(free.toLowerCase()); n++) free = `${cutText(base, NAME_MAX - 4)} ${n}`;
  const id = newId("n_");
  const added: Edit = { type: "node.add", node: { ...node, id, name: free } };
  if (role !== "player") return { ok: true, edit: added, id };
  const pick: Edit = { type: "style.scale", patch: { player: { object: id } } };
  // Order matters in the batch: the object is added before the style names it as the player. `id`
  // is returned separately, so callers needn't look for it inside either form of edit.
  return { ok: true, edit: { type: "batch", edits: [added, pick] }, id };
}
