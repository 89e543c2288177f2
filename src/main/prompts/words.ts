/**
 * What all prompts share: the game, its look, and what to do with the pictures that go along. A prompt is a list of
 * lines; the models read every word, so a line that says nothing is left out.
 */
import { cutText } from "../../shared/cut-text.ts";
import type { Design } from "../../shared/design/design.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Style } from "../../shared/design/records/style.ts";
import { CAMERAS, SPRITE_STYLES } from "../../shared/look/styles.ts";
import type { GameReference } from "../../shared/references/reference.ts";
import { directionOf, followedReference, REFERENCE_LOOK, referenceLookAt } from "../../shared/references/references.ts";

export const COPY_NOTHING =
  "Never copy the reference images' characters, creatures, places or content: only their style.";

export const COPY_STYLE_ONLY =
  "The other attached images are only for the style: never copy their characters, creatures, places or content.";

export const STYLE_REFERENCES_NOTE =
  "The attached style reference images are the look to match: paint this in the same way, with the same brushwork, shape language, level of detail, colour and lighting, so it could sit among them; never copy their characters or content.";

/** Goes with the game's own screenshot. */
export const FRAME_NOTE =
  "One attached picture is a screenshot of this game, a moment of play at its own scale: paint this so it could be cut straight out of that screenshot, in its colours, with its brushwork and only as much detail as things that size show there. Never draw the screenshot itself or any scene from it: only what's asked for.";

/** Signs, shirts and bottles have words of their own, in any language. */
export const BUT_ITS_OWN = "except for words that the description puts on it";

/** Swarms and twins are one object of the game. */
export const GROUP_IS_ONE = "A group that the description names counts as one figure.";

/** Cut-out art is keyed by this colour, so the line stands last, where later steps look for it. */
const KEY = "solid flat pure magenta (#FF00FF)";

/** Whether a picture was asked for on the key, by its prompt. */
export function isOnKey(prompt: string): boolean {
  return prompt.includes(KEY);
}

/** For a layer of a backdrop, which lets what lies behind it show. */
export const KEY_ABOVE = `Everywhere above it and in its gaps the image is ${KEY}, right up to its outline: no sky, clouds, mist, glow or gradient, which other layers have.`;

const KEY_BACKGROUND = `Background: ${KEY} everywhere around the subject, right up to its outline. Gaps and holes through the subject (between leaves, branches, limbs or bars) show the same flat magenta, never shaded, and the magenta casts no light or colour onto the subject. Only the subject is drawn: no paper, page, card, canvas or frame under it, no shadow, no ground, no scenery, no gradient, no border. No writing anywhere: no text, labels, notes, arrows, measurements or colour codes, ${BUT_ITS_OWN}.`;

/** The two faults for which a figure is asked for again. */
export const NOT_ON_A_CARD =
  "Important: the last attempt drew it on a sheet of paper with notes around it. Draw only the subject itself, cut out, straight on the magenta: no paper, page or card behind it and no writing.";
export const ONE_FIGURE = `Important: the last attempt drew the character more than once, side by side, like views on a model sheet. Draw exactly one figure, in the one view asked for, with nothing beside it. ${GROUP_IS_ONE}`;

/** Before the prompt of three views, and of one view, when the concept sheet is the first picture. */
export const SHEET_IS_FIRST =
  "The first attached image is this character's concept sheet (its front, three-quarter, side and back views): draw exactly this character, with the same design, proportions, costume, colours and markings, as the game needs it here. The sheet's grey background and its other views are not part of what's drawn.";
export const SHEET_IS_FIRST_ONE =
  "The first attached image is this character's concept sheet: the same character shown four times in a row (front, three-quarter, side and back), as a guide to its design. Take the design from it (proportions, costume, colours and markings), but draw the character only once, in the one view asked for below: never the sheet's row of views, a second view beside it, or its grey background.";
export const SHEET_IS_EXTRA =
  "The last attached image is this character's concept sheet (front, three-quarter, side and back): use it only to get right what the first image hides (its back, its far side, what's behind an arm), never instead of the first image.";

export function keyBackground(object: Pick<BoardNode, "kind">): string {
  return lineOf([KEY_BACKGROUND, glassNote([object])]);
}

/** Once the key shows through a thing, nothing can tell the two apart. An effect hides what it is around when it is solid. */
export function glassNote(objects: readonly Pick<BoardNode, "kind">[]): string {
  return objects.some(({ kind }) => kind === "effect")
    ? ""
    : "Glass, bubbles and wings are painted solid, in their own pale colour, never showing the backdrop.";
}

/** The lines that say something. */
export function promptOf(lines: readonly string[]): string {
  return lines.filter(Boolean).join("\n");
}

/** The parts that say something, as one line. */
export function lineOf(parts: readonly string[]): string {
  return parts.filter(Boolean).join(" ");
}

export function fold(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

export function withoutStop(text: string): string {
  return text.trim().replace(/[\s.]+$/, "");
}

/** The user's words as a sentence, so that the next one doesn't run on from them. */
export function asSentence(text: string): string {
  return /[.!?…]$/.test(text) ? text : `${text}.`;
}

export function article(noun: string): string {
  return `${/^[aeiou]/i.test(noun) ? "an" : "a"} ${noun}`;
}

/** What an object looks like, in its own words; its name when it has none. */
export function looksOf({ imagePrompt, description, name }: Pick<BoardNode, "imagePrompt" | "description" | "name">) {
  return imagePrompt.trim() || description.trim() || name;
}

/** How the game is seen, as in "a side-view game, everything seen from the side"; empty until a camera is chosen. */
export function cameraWords({ camera }: Pick<Style, "camera">): string {
  return camera ? article(CAMERAS[camera].prompt) : "";
}

/** For prompts that follow reference pictures, which show the look but not the view. */
export function cameraLine({ style }: Design): string {
  return style.camera ? `The camera: ${cameraWords(style)}.` : "";
}

export function gameOf({ title, style }: Design): string {
  return `For the 2D game "${title}"${style.camera ? `, ${cameraWords(style)}` : ""}.`;
}

/** What a study says of each kind of object. */
const KIND_LOOK: Readonly<Partial<Record<BoardNode["kind"], (look: GameReference["look"]) => string>>> = {
  character: (look) => look.characters,
  creature: (look) => look.enemies,
  prop: (look) => look.props,
  item: (look) => look.props,
  vehicle: (look) => look.props,
  tile: (look) => look.terrain,
  effect: (look) => look.effects.join(" "),
  ui: (look) => look.illustrations,
  environment: (look) => look.backgrounds || look.direction,
};

/** The notes on the game's look, split where those that a followed study brought begin. */
function notesOf(style: Style, kind?: BoardNode["kind"]) {
  const study = followedReference(style);
  const notes = directionOf(style);
  const at = study ? referenceLookAt(notes, study) : -1;
  return {
    notes,
    own: at < 0 ? notes : notes.slice(0, at).trim(),
    studied: at < 0 ? "" : notes.slice(at),
    ofKind: (study && kind && KIND_LOOK[kind]?.(study.look).trim()) ?? "",
    study,
  };
}

/** The look in words, for a prompt that takes no pictures along. */
export function lookOf({ style }: Design, object?: Pick<BoardNode, "kind">): string {
  const { notes, own, ofKind, study } = notesOf(style, object?.kind);
  const mood = study?.look.direction.split(/(?<=\.)\s/, 1)[0];
  const told = ofKind ? lineOf([own, REFERENCE_LOOK, mood ?? "", ofKind]) : notes;
  const colours = ofKind ? style.palette.slice(0, 8) : style.palette;
  const words = (style.preset && SPRITE_STYLES[style.preset].prompt) || DEFAULT_STYLE;
  return lineOf([
    `Art style: ${words}`,
    told && `Notes: ${asSentence(cutText(fold(told), 1000))}`,
    bibleOf(style),
    coloursLine(colours),
  ]);
}

const DEFAULT_STYLE = "polished 2D game art with clear outlines and rich shading.";

export function coloursLine(palette: readonly string[]): string {
  const colours = palette.filter((colour) => colour.toUpperCase() !== "#FF00FF"); // it would be cut away with the backdrop
  return colours.length > 0 ? `Paint with these colours (never written in the picture): ${colours.join(", ")}.` : "";
}

/** The look in a few words, beside the pictures that show it. */
export function styleCardOf({ style }: Design, object?: Pick<BoardNode, "kind" | "format">): string {
  const { own, studied, ofKind } = notesOf(style, object?.format === "background" ? "environment" : object?.kind);
  const words = style.preset ? SPRITE_STYLES[style.preset].prompt : "polished 2D game art.";
  const card = cutText(fold(lineOf([own, ofKind || studied]) || words), 1200);
  return style.bible ? `${card} ${bibleOf(style)}` : card;
}

export function styleLine(design: Design, object?: Pick<BoardNode, "kind" | "format">): string {
  const card = styleCardOf(design, object).trim();
  return card && `The style, as the references show it: ${card}`;
}

function bibleOf({ bible }: Pick<Style, "bible">): string {
  if (!bible) return "";
  const { line, shading, proportions } = bible;
  return lineOf([
    line && `Line: ${line}.`,
    shading && `Shading: ${shading}.`,
    proportions && `Proportions: ${proportions}.`,
  ]).replaceAll("..", ".");
}

export function referencesLead(what: string, plural = false): string {
  const [these, them] = plural ? ["these", "them"] : ["this", "it"];
  return `Paint ${what} in exactly the style of the attached reference images. They come from one 2D game; ${these} must look as if the same artist painted ${them} for that game, matching their brushwork, shape language, level of detail, colour and lighting.`;
}

/** `framed`: the game's screenshot goes along. Most styles speak of glow and shade, and the references show them. */
export function lightNote(framed = false): string {
  return `Light: ${framed ? "the screenshot's colours, " : ""}lit evenly from the front, the same on everything in the game (the game adds its own lights): its form in soft shading, both sides alike; no light from one side, no cast shadows, shine, rim light, glow or coloured light unless it gives off light itself. Any other light in the style belongs to the game's scenes, not to this.`;
}

const SURFACE =
  /\b(?:paper|pages?|sketch ?books?|note ?books?|card ?board|canvas|parchment|journal|margins?|marginalia|napkin)\b/i;

/** Styles that speak of a sketchbook would have every object come on a page of one. */
export function cutOutNote({ style }: Pick<Design, "style">): string {
  const words = style.preset ? SPRITE_STYLES[style.preset].prompt : "";
  return SURFACE.test(`${words} ${style.direction}`)
    ? "The style's paper or page, and any writing on it, belong to the game's backgrounds, not to this: draw only the subject itself, its own lines, shading and colour, with nothing around it."
    : "";
}
