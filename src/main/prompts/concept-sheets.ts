/** Model sheets of characters and creatures, which all their other art follows, and what the story says of them. */
import { storyOf } from "../../shared/brief/story-links.ts";
import { cutText } from "../../shared/cut-text.ts";
import type { Design } from "../../shared/design/design.ts";
import { byKey } from "../../shared/design/lookup.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Character, LoreEntry, Panel } from "../../shared/design/records/story.ts";
import { formOf, storyModule } from "../../shared/design/story-modules.ts";
import {
  article,
  asSentence,
  BUT_ITS_OWN,
  COPY_NOTHING,
  cameraWords,
  gameOf,
  lookOf,
  looksOf,
  promptOf,
  referencesLead,
  styleLine,
} from "./words.ts";

export type ConceptOptions = {
  /** Style reference pictures go along. */
  references?: boolean;
};

/**
 * Asks for grey with nothing else on it, because everything painted around the views would be
 * taken for part of the design by whoever draws from the sheet.
 */
const SHEET_BACKGROUND =
  "Background: plain flat light neutral grey, the same everywhere, with nothing else on it: no scenery, no floor, no props lying around, no frames or boxes around the views, no colour swatches, no notes.";

/** An object, or a Story entry that is drawn as one. */
export type SheetSubject = Pick<BoardNode, "name" | "kind" | "imagePrompt" | "description"> &
  Partial<Pick<BoardNode, "held">>;

/**
 * With references, the prompt opens with the request for the sheet and the style line, and the
 * lines about the game and its look stay out; COPY_NOTHING then closes it. Without them, the words
 * alone must carry the style, so gameOf and lookOf go in. The subject's own looks and the four
 * views are the same both ways.
 */
export function conceptSheetPrompt(design: Design, subject: SheetSubject, { references }: ConceptOptions): string {
  const { name, held } = subject;
  const isCreature = subject.kind === "creature";
  const who = isCreature ? "creature" : "character";
  const kind = { kind: subject.kind, format: "sprite" } as const;
  // A creature may have no feet, so its line speaks of standing, and the stance below leaves open
  // how it does so.
  const feet = `${isCreature ? "standing" : "feet"} on the same ground line (at the same height if it flies or swims)`;
  const stance = isCreature
    ? "in its natural stance (on all fours, coiled, hovering: however it stands), relaxed, nothing in motion"
    : "standing upright in a neutral, relaxed pose, arms slightly away from the body so the silhouette reads, nothing in motion";
  // When there are no camera words, `&&` passes their empty value on in place of a sentence that
  // would break off after "seen as in".
  const camera = cameraWords(design.style);
  return promptOf([
    ...(references
      ? [
          referencesLead(`a ${who} concept sheet (a model sheet, as a game studio draws one before animating)`),
          styleLine(design, kind),
        ]
      : [
          `A ${who} concept sheet for a 2D game, the model sheet a game studio draws before animating: ${name}.`,
          gameOf(design),
          lookOf(design, subject),
        ]),
    `The ${who}: ${name}. ${looksOf(subject)}`,
    camera && `In the game it is seen as in ${camera}; this sheet shows it from every side.`,
    `Show exactly this one ${who} four times, side by side in one row, left to right, all at the same size and scale, ${feet}, with clear space between the views, ${stance}:`,
    "1. front view, facing the viewer",
    "2. three-quarter view, turned halfway to the right",
    "3. side view, in profile facing right",
    "4. back view, facing away",
    `The same design in every view: identical proportions, costume, colours, markings and silhouette, as one ${who} turned around. Full colour, fully rendered at the game's level of detail, the whole ${who} visible in each view, nothing cut off by the edges.`,
    `Optionally, small beside the row: a close-up of the face or head with its usual expression.${held ? " If it carries a weapon or tool, it's in its hand in every view." : ""}`,
    `It's an illustration for the designer to approve: if there are view labels, they are tiny plain words under the views (FRONT, 3/4, SIDE, BACK); no other text, no arrows, no measurements, no colour codes, ${BUT_ITS_OWN}.`,
    SHEET_BACKGROUND,
    references ? COPY_NOTHING : "",
  ]);
}

export function characterConceptPrompt(design: Design, character: Character, options: ConceptOptions): string {
  const { name, bio, looks, panels } = character;
  // The bio stands in when the looks are blank, so the sheet has something to draw from. No `held`
  // is given, so the sentence about a weapon in the hand never appears for a Story character.
  const subject = { name, kind: "character", description: bio, imagePrompt: looks.trim() || bio.trim() } as const;
  return promptOf([
    conceptSheetPrompt(design, subject, options),
    detailsLine(panels),
    dressedFor(contextOf(design, character)),
  ]);
}

export function creaturePrompt(design: Design, entry: LoreEntry, options: ConceptOptions): string {
  const { name, description, looks, panels } = entry;
  // Whatever kind of lore the entry is, it is drawn as a creature, with that wording for stance
  // and feet. Its type goes into the name, since the sheet has no other place that says it.
  const subject = {
    name: `${name} (${typeOf(entry)})`,
    kind: "creature",
    description,
    imagePrompt: looks.trim() || description.trim(),
  } as const;
  return promptOf([conceptSheetPrompt(design, subject, options), detailsLine(panels), contextOf(design, entry)]);
}

/** What the story says of the entry that an object stands for. */
export function storyLineOf(design: Design, object: BoardNode): string {
  // The link only holds a kind and a key. The key is looked up among the characters or in the
  // lore, depending on the kind; without a link, or when nothing has that key, the answer is an
  // empty string.
  const link = storyOf(design, object);
  if (link?.kind === "character") {
    const character = byKey(design.characters).get(link.key);
    return character ? promptOf([detailsLine(character.panels), dressedFor(contextOf(design, character))]) : "";
  }
  const entry = link && byKey(design.lore).get(link.key);
  return entry ? promptOf([detailsLine(entry.panels), contextOf(design, entry)]) : "";
}

function dressedFor(context: string): string {
  // An empty context stays empty, or the prompt would say "Dress them for it" with no place to
  // dress for.
  return context && `${context} Dress them for it.`;
}

/** The labelled details of a Story page, and the traits that lean to one side. */
export function detailsOf(panels: readonly Panel[]): string {
  const pieces = panels.flatMap((panel) => {
    if (panel.kind === "fields") {
      // A row with only a label or only a value says nothing useful, so both must be filled in.
      return panel.rows.flatMap(({ label, value }) =>
        label.trim() && value.trim() ? [`${label.trim()}: ${value.trim()}`] : [],
      );
    }
    if (panel.kind !== "bars") return [];
    // Both limits count as leaning: 30 gives the low word and 70 the high one, while 31 to 69 give
    // nothing. A blank word at the chosen end is dropped too.
    const leaning = panel.bars
      .map(({ low, high, value }) => (value <= 30 ? low : value >= 70 ? high : "").trim())
      .filter(Boolean);
    return leaning.length > 0 ? [`${panel.title.trim() || "Traits"}: ${leaning.join(", ").toLowerCase()}`] : [];
  });
  const details = pieces.join("; ");
  // Exactly 600 characters stay whole; the ellipsis is added only when something was cut.
  return details.length > 600 ? `${cutText(details, 600)}…` : details;
}

export function detailsLine(panels: readonly Panel[]): string {
  const details = detailsOf(panels);
  return details && `Details: ${details}.`;
}

/** Where in the world an entry belongs, nearest first, and what it looks like there. */
export function contextOf({ lore }: Pick<Design, "lore">, entry: Pick<Character | LoreEntry, "parent">): string {
  const chain: LoreEntry[] = [];
  let parent = byKey(lore).get(entry.parent);
  // Parents can form a circle, and this condition ends the climb: it stops after three links, at
  // the entry itself, or at a link it already has. The entry is recognised by identity, so pass
  // the object from this same lore; a copy of it could turn up in its own chain.
  while (parent && chain.length < 3 && parent !== entry && !chain.includes(parent)) {
    chain.push(parent);
    parent = byKey(lore).get(parent.parent);
  }
  if (chain.length === 0) return "";
  // Only the nearest place with looks is described. Links of other forms, or with blank looks, are
  // passed over here but are still named in the sentence.
  const place = chain.find(({ kind, looks }) => formOf(kind) === "place" && looks.trim());
  const looks = place ? ` ${place.name} looks like this: ${asSentence(cutText(place.looks.trim(), 400))}` : "";
  return `It belongs to ${chain.map((link) => `${link.name} (${typeOf(link)})`).join(", in ")}.${looks}`;
}

export function typeOf({ type, kind }: Pick<LoreEntry, "type" | "kind">): string {
  // The entry's own type wins; a blank one falls back to the type name of its kind's module.
  return type.trim() || storyModule(kind).typeName;
}

/** "An inn", as it stands inside a sentence. */
export function aTypeOf(entry: Pick<LoreEntry, "type" | "kind">): string {
  return article(typeOf(entry).toLowerCase());
}
