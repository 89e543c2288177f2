/** What the Story lacks before a game can be made from it, worded for the AI partner that writes it. */
import type { Design } from "../design/design.ts";
import { byKey } from "../design/lookup.ts";
import type { Character, LoreEntry, Panel } from "../design/records/story.ts";
import { formOf, STORY_MODULES } from "../design/story-modules.ts";
import { belongsInGame, isCharacter, norm, thingName } from "./story-links.ts";

/** A text shorter than this counts as not written. */
const WRITTEN = 80;

/** "None.", "No story: it's a puzzle game", "no world", but not "Nonetheless…". */
const NO_WORLD = /^[^\p{L}\p{N}_]*(?:none|no (?:story|world))(?![\p{L}\p{N}_])/iu;

/** Whether a Story panel says something: a text of at least `min` characters, or anything filled in. */
export function says(panel: Panel | undefined, min = 1): boolean {
  switch (panel?.kind) {
    case "text":
      return isWritten(panel.body, min);
    case "fields":
      return panel.rows.some(({ value }) => isWritten(value));
    case "links":
      return panel.links.length > 0;
    case "bars":
      return panel.bars.some(({ value }) => value !== 50);
    default:
      return false;
  }
}

function isWritten(text: string, min = 1): boolean {
  return lengthOf(text) >= min;
}

/** One Chinese, Japanese or Korean character says as much as three letters. */
function lengthOf(text: string): number {
  const dense = text.match(/[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/gu) ?? [];
  return text.trim().length + 2 * dense.length;
}

/** Whether a title has one of these words. In another script it can't be told, so whatever is written there counts. */
export function isTitled(title: string, words: RegExp): boolean {
  return words.test(title) || /[^\P{L}\p{Script=Latin}]/u.test(title);
}

/** Any such panel counts: a "Favourite pastimes" above the "Backstory" must not hide it. */
function hasPanel({ panels }: Character | LoreEntry, title: RegExp, min = 1): boolean {
  return panels.some((panel) => isTitled(panel.title, title) && says(panel, min));
}

/** Whether a text is long enough, and whether it is there at all. */
type Written = readonly [isLong: boolean, isThere: boolean];

function writing(text: string): Written {
  return [isWritten(text, WRITTEN), isWritten(text)];
}

function panelWriting(entry: Character | LoreEntry, title: RegExp): Written {
  return [hasPanel(entry, title, WRITTEN), hasPanel(entry, title)];
}

function hasField({ panels }: Character | LoreEntry, label: RegExp): boolean {
  const rows = panels.flatMap((panel) => (panel.kind === "fields" ? panel.rows : []));
  return rows.some((row) => isTitled(row.label, label) && isWritten(row.value));
}

const ASKED = /personality|traits|backstory|history|past|behaviou?r|\b(?:goals?|wants?)\b/i;
const OF_TEMPLATES = new Set(
  STORY_MODULES.flatMap(({ template }) =>
    template.flatMap((panel) => [panel.title, ...(panel.kind === "fields" ? panel.rows : [])].map(norm)),
  ),
);

/**
 * What is written under titles of its own may be what is asked for, in another language: the empty panels that a page starts
 * with stand beside it. Each stands in for one of them.
 */
function standInsOf({ panels }: Character | LoreEntry): (min?: number) => boolean {
  const isOwn = (title: string) => !ASKED.test(title) && !OF_TEMPLATES.has(norm(title));
  const lengths = panels
    .flatMap((panel) => {
      if (panel.kind === "fields") return panel.rows.map(({ label, value }) => (isOwn(label) ? lengthOf(value) : 0));
      return isOwn(panel.title) && says(panel) ? [panel.kind === "text" ? lengthOf(panel.body) : 1] : [];
    })
    .sort((a, b) => a - b);
  return (min = 1) => {
    const at = lengths.findIndex((length) => length >= min);
    if (at >= 0) lengths.splice(at, 1);
    return at >= 0;
  };
}

/** What a character or world entry still lacks. */
export function entryGaps(design: Design, entry: Character | LoreEntry): string[] {
  const standsIn = standInsOf(entry);
  const told = (title: RegExp): Written => {
    const there = panelWriting(entry, title);
    return there[1] ? there : [standsIn(WRITTEN), false];
  };
  if (isCharacter(entry)) {
    const { bio, looks, many, role, parent } = entry;
    return missing([
      [writing(bio), "bio", " (who they are, what they want, how they talk)"],
      [isWritten(looks), "looks"],
      [hasPanel(entry, /personality|traits/i) || standsIn(), "Personality"],
      [many || told(/backstory|history|past/i), "Backstory"],
      [many || hasField(entry, /\b(?:goals?|wants?)\b/i) || standsIn(), "Goal (in Details)"],
      [role !== "player" || byKey(design.lore).has(parent), "parent (the place they live or belong)"],
    ]);
  }
  if (formOf(entry.kind) !== "creature") return [];
  return missing([
    [writing(entry.description), "description", " (what it is, where it comes from, why it's in the way)"],
    [isWritten(entry.looks), "looks"],
    [told(/behaviou?r/i), "Behaviour", " (how it acts: its mechanics are made from it)"],
  ]);
}

function missing(parts: readonly [there: Written | boolean | undefined, name: string, about?: string][]): string[] {
  return parts.flatMap(([there, name, about = ""]) => {
    const [isLong, isThere] = typeof there === "object" ? there : [there, false];
    if (isLong) return [];
    return [isThere ? `${name} (too short: at least ${WRITTEN} characters)` : name + about];
  });
}

/** Whether the game has anybody in it. */
export function hasWorld({ board, characters }: Design): boolean {
  return (
    board.some(({ kind }) => kind === "character" || kind === "creature") ||
    characters.some(({ storyOnly }) => !storyOnly)
  );
}

/** What is to be written before game-making goes on, a line each. */
export function storyGaps(design: Design): string[] {
  const { concept, characters, lore } = design;
  const world = concept.find(({ title }) => /world|story/i.test(title));
  if (world && NO_WORLD.test(world.body) && !hasWorld(design)) return [];
  const lines: string[] = [];
  if (!characters.some(({ role }) => role === "player")) {
    lines.push(
      "The player character: write_character with role player, with their bio, looks, Personality, Backstory and Goal, and parent in the place they belong.",
    );
  }
  if (!lore.some(({ kind, description }) => formOf(kind) === "place" && isWritten(description))) {
    lines.push(
      "A place the game happens in: write_lore kind location, with its description (what it is, what happened there) and looks.",
    );
  }
  return [...lines, ...[...characters, ...lore].filter(belongsInGame).flatMap((entry) => entryLines(design, entry))];
}

/** The same for characters and creatures that are about to become objects. */
export function storyGapsFor(design: Design, objects: readonly { name: string; kind?: string }[]): string[] {
  const creatures = design.lore.filter(({ kind }) => formOf(kind) === "creature");
  const all = [...design.board, ...objects];
  return objects.flatMap(({ name, kind }) => {
    if (kind !== "character" && kind !== "creature") return [];
    const names = [norm(name), norm(thingName(name, all))];
    const entry =
      design.characters.find((character) => names.includes(norm(character.name))) ??
      creatures.find((one) => names.includes(norm(one.name)) || names.includes(norm(thingName(one.name, all))));
    if (entry) return entryLines(design, entry);
    const tool = kind === "character" ? "write_character" : "write_lore kind creature";
    return [`${name} has no Story entry by this name: write it first (${tool}), named as the object is.`];
  });
}

function entryLines(design: Design, entry: Character | LoreEntry): string[] {
  const gaps = entryGaps(design, entry);
  return gaps.length > 0 ? [entryLine(entry, gaps)] : [];
}

function entryLine(entry: Character | LoreEntry, missing: readonly string[]): string {
  const tool = isCharacter(entry) ? "write_character" : "write_lore";
  return `${entry.name} (${tool} ${entry.key}) still needs: ${missing.join("; ")}`;
}
