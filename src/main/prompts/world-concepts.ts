/** Concept art of the story's world: its places, things, maps and ideas. */
import { cutText } from "../../shared/cut-text.ts";
import type { Design } from "../../shared/design/design.ts";
import { byKey } from "../../shared/design/lookup.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { LoreEntry, LoreKind } from "../../shared/design/records/story.ts";
import type { Camera } from "../../shared/design/records/style.ts";
import { formOf } from "../../shared/design/story-modules.ts";
import { CAMERAS } from "../../shared/look/styles.ts";
import { capital } from "../../shared/words.ts";
import { aTypeOf, type ConceptOptions, contextOf, creaturePrompt, detailsLine, typeOf } from "./concept-sheets.ts";
import { BUT_ITS_OWN, COPY_NOTHING, gameOf, lookOf, promptOf, referencesLead, styleLine } from "./words.ts";

/**
 * Picks the prompt by the form that formOf gives the entry's kind, so several kinds can share one
 * layout. A form without a case of its own falls to ideaPrompt, which has general words for kinds
 * it doesn't list.
 */
export function loreConceptPrompt(design: Design, entry: LoreEntry, options: ConceptOptions): string {
  switch (formOf(entry.kind)) {
    case "creature":
      return creaturePrompt(design, entry, options);
    case "place":
      return placePrompt(design, entry, options);
    case "thing":
      return thingPrompt(design, entry, options);
    case "map":
      return mapPrompt(design, entry, options);
    default:
      return ideaPrompt(design, entry, options);
  }
}

/**
 * The opening lines of the four prompts below. With references, the pictures carry the look and
 * styleLine only adds to them; without, the game and its look have to be told in words. The text
 * in what must fit both after "Paint" and, capitalised, at the start of a sentence, so callers
 * begin it in lower case and end it without a stop.
 */
function lead(design: Design, what: string, kind: BoardNode["kind"], { references }: ConceptOptions): string[] {
  return references
    ? [referencesLead(what), styleLine(design, { kind, format: kind === "environment" ? "background" : "sprite" })]
    : [`${capital(what)}, for a 2D game.`, gameOf(design), lookOf(design, { kind })];
}

/**
 * Keyed by the full Camera type, so a new camera doesn't compile until it has a view here. A
 * design without a camera is handled in placePrompt.
 */
const PLACE_VIEW: Readonly<Record<Camera, string>> = {
  side: "Seen from the side, as a side-view game shows it: the ground running across the picture, buildings and props standing on it, the sky and distant layers behind, as far as the place has them.",
  "top-down": `Seen from above at a slight angle (${CAMERAS["top-down"].prompt}): the ground, paths and the tops and fronts of the buildings.`,
  isometric: "Seen in an isometric view from above.",
  front: "Seen straight on, as a stage the game's scenes play in front of.",
};

function placePrompt(design: Design, entry: LoreEntry, options: ConceptOptions): string {
  const { name, panels } = entry;
  // Trimmed first, so that a field of only spaces counts as empty in the choices below.
  const [looks, story] = [entry.looks.trim(), entry.description.trim()];
  const { camera } = design.style;
  // With both texts, looks describes the place and the story follows for its mood, cut with a
  // limit of 600. A story alone takes the place of the looks, uncut, and isn't repeated.
  // Conditions that fail give an empty string, which promptOf drops.
  return promptOf([
    ...lead(
      design,
      `an environment concept painting of ${name}, ${aTypeOf(entry)} in the game's world`,
      "environment",
      options,
    ),
    looksLine(looks || story),
    looks && story ? `Its story, for its mood: ${cutText(story, 600)}` : "",
    detailsLine(panels),
    contextOf(design, entry),
    camera ? PLACE_VIEW[camera] : "Seen as the player would walk through it in the game.",
    `Show the place itself, clearly enough to build it from: its ground, buildings, props and the light. No people in front of it, no text, no labels, no frame or border, ${BUT_ITS_OWN}.`,
    options.references ? COPY_NOTHING : "",
  ]);
}

/**
 * Empty looks give an empty string and so no line; callers trim first, as spaces alone would still
 * make one.
 */
function looksLine(looks: string): string {
  return looks && `It looks like this: ${looks}`;
}

/**
 * Unlike placePrompt, this uses the description only when looks is empty, never both. The kind
 * "prop" makes lead choose what a followed study says of props.
 */
function thingPrompt(design: Design, entry: LoreEntry, options: ConceptOptions): string {
  return promptOf([
    ...lead(design, `an object concept sheet of ${entry.name}, ${aTypeOf(entry)} in the game's world`, "prop", options),
    looksLine(entry.looks.trim() || entry.description.trim()),
    detailsLine(entry.panels),
    contextOf(design, entry),
    "Show this one object three times side by side, at the same size: from the front, from the side, and a close-up of its most telling detail. Nothing holds it, nothing else is in the picture.",
    `Background: plain flat light neutral grey, the same everywhere. If there are view labels, they are tiny plain words under the views; no other text, ${BUT_ITS_OWN}.`,
    options.references ? COPY_NOTHING : "",
  ]);
}

/**
 * placesOn lists pinned places first, so when there are more than 24, the unpinned ones are the
 * first to drop out.
 */
const MAP_PLACES = 24;

function mapPrompt(design: Design, map: LoreEntry, options: ConceptOptions): string {
  // Undefined when no lore entry has the key in map.parent; the map is then one of the game's
  // world as a whole.
  const parent = byKey(design.lore).get(map.parent);
  // The looks of a map say how it is drawn; how the land appears comes from the parent's looks.
  const [style, story] = [map.looks.trim(), map.description.trim()];
  const parentLooks = parent?.looks.trim();
  const places = placesOn(design, map, parent).slice(0, MAP_PLACES);
  return promptOf([
    ...lead(
      design,
      `an illustrated map of ${parent ? `${parent.name}, ${aTypeOf(parent)} in the game's world` : "the game's world"}`,
      "environment",
      options,
    ),
    style && `The map's style: ${style}`,
    story && `What it shows: ${cutText(story, 600)}`,
    parent && parentLooks ? `${parent.name} looks like this: ${cutText(parentLooks, 400)}` : "",
    places.length > 0
      ? `The places on it, each drawn as a small picture of itself (a city as its rooftops, a forest as its trees): ${places.join("; ")}.`
      : "",
    "Seen from above, as a map: the land and water, the roads and rivers between the places, the land's character (mountains as peaks, forests as trees). All of it fits in the picture with a margin around it.",
    "No written names, no labels, no legend, no lettering of any kind: the places are named in the app.",
    options.references ? COPY_NOTHING : "",
  ]);
}

/** What is pinned to the map, where it is pinned, then the places of the land that it shows. */
function placesOn({ lore }: Design, map: LoreEntry, parent: LoreEntry | undefined): string[] {
  // Pins to anything but lore, to a key that isn't found or to the parent itself are dropped: the
  // parent is the land that the whole map shows, not a spot on it.
  const pins = map.pins.flatMap(({ to, x, y }) => {
    const place = to.kind === "lore" ? byKey(lore).get(to.key) : undefined;
    return place && place !== parent ? [{ place, area: areaOf(x, y) }] : [];
  });
  // Called without a key, this finds the locations that have no parent, which are the top level of
  // the world.
  const within = (key?: string) => lore.filter((entry) => entry.kind === "location" && entry.parent === key);
  // Goes two levels deep, with each place followed by its own. If a land holds a city, the city a
  // tavern and the tavern a cellar, all of them locations, the city and the tavern are listed but
  // the cellar isn't.
  const others = within(parent?.key).flatMap((place) => [place, ...within(place.key)]);
  // Compares entries by identity, as the check against parent does, so byKey has to hand out the
  // very objects in lore; with copies, a pinned place would be listed again among the others.
  const pinned = new Set(pins.map(({ place }) => place));
  // Only the others are filtered, so a place pinned twice is named twice, once with each area.
  return [
    ...pins.map(({ place, area }) => `${place.name} (${typeOf(place)}), ${area}`),
    ...others.filter((place) => !pinned.has(place)).map((place) => `${place.name} (${typeOf(place)})`),
  ];
}

/** Where on a picture a point lies, in words. */
export function areaOf(x: number, y: number): string {
  // Expects 0 to 1 across the picture: 0.2 gives 0 and 0.5 gives 1, while 1 itself would give 3,
  // past the end of the lists below, but for the cap at 2.
  const third = (at: number) => Math.min(2, Math.floor(3 * at));
  const row = ["top", "", "bottom"][third(y)] ?? "";
  const column = ["left", "", "right"][third(x)] ?? "";
  // For x 0.9 and y 0.1 this is "top right", and for x 0.5 and y 0.9 just "bottom". The middle has
  // no word on either axis, so it needs one of its own.
  return [row, column].filter(Boolean).join(" ") || "centre";
}

/** What the key art of an idea shows. */
const SHOWS: Readonly<Partial<Record<LoreKind, string>>> = {
  faction: "its people, their dress and their emblem, where they gather",
  culture: "its people in their dress, at one of their customs, in their homeland",
  religion: "its faithful at a rite, its holy symbols, its gods if they are ever seen",
  philosophy: "its followers living by it, and the symbols it's known by",
  magic: "the magic being used: where it comes from, what it looks like when it's cast, what it costs",
  event: "the moment itself, as it happened",
};

function ideaPrompt(design: Design, entry: LoreEntry, options: ConceptOptions): string {
  // Without a when this is undefined, and with a blank label it is empty; either way the line
  // about the time is left out.
  const [looks, story, when] = [entry.looks.trim(), entry.description.trim(), entry.when?.label.trim()];
  // Kinds that SHOWS doesn't list get a scene general enough for any of them.
  const shows = SHOWS[entry.kind] ?? "the legend, the custom or the mystery, as one scene";
  return promptOf([
    ...lead(design, `key art for ${entry.name}, ${aTypeOf(entry)} of the game's world`, "environment", options),
    looks && `What to show: ${looks}`,
    story && `What it is: ${cutText(story, 800)}`,
    when ? `When: ${when}.` : "",
    detailsLine(entry.panels),
    contextOf(design, entry),
    `One illustration that shows what it is at a glance: ${shows}. No text, no labels, no frame or border, ${BUT_ITS_OWN}.`,
    options.references ? COPY_NOTHING : "",
  ]);
}
