import type { ConceptSection, Mechanic } from "../../shared/design/design.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Sound } from "../../shared/design/records/sound.ts";
import type { Character, LoreEntry } from "../../shared/design/records/story.ts";
import type { Style } from "../../shared/design/records/style.ts";
import { parseTargetKey } from "../../shared/entities/collections.ts";

type Words<Entity> = Readonly<Record<Exclude<keyof Entity, "id">, string>>;

const OBJECT: Words<BoardNode> = {
  key: "name in the game's files",
  name: "name",
  kind: "what it is",
  description: "how it plays",
  imagePrompt: "what it looks like",
  format: "what it becomes in the game",
  size: "height on screen",
  cells: "height on screen",
  footprint: "cells wide and tall",
  solid: "whether it blocks walking",
  tiling: "how it's used in levels",
  animations: "animations",
  image: "picture",
  hands: "hands",
  held: "how it's held",
  grip: "grip",
  backdrop: "depth in the backdrop",
  terrain: "edges",
  light: "light",
  rig: "rig",
  animateBy: "how it's animated",
  humanoid: "how it's animated",
  style: "its own style",
  versions: "earlier versions",
  sheet: "concept sheet",
  sheetVersions: "earlier versions",
  from: "the story it belongs to",
};

const IN_STORY = {
  key: "name in the game's files",
  name: "name",
  parent: "what it's part of",
  looks: "appearance",
  panels: "panels",
  concept: "concept art",
  concepts: "earlier concept art",
  storyOnly: "whether it's only in the story",
  origin: "who made it",
};
const CHARACTER: Words<Character> = {
  ...IN_STORY,
  object: "which object they are in the game",
  many: "whether there are many of them",
  color: "name colour",
  role: "role",
  bio: "overview",
};
const LORE: Words<LoreEntry> = {
  ...IN_STORY,
  kind: "module",
  type: "what it is",
  description: "overview",
  pins: "pins on its map",
  when: "date",
};

const SOUND: Words<Sound> = {
  key: "key",
  name: "name",
  kind: "kind",
  source: "audio",
  prompt: "what it sounds like",
  seconds: "length",
  file: "audio",
  volume: "volume",
  pitch_var: "pitch variation",
  loop: "whether it loops",
  origin: "who made it",
};

const MECHANIC: Words<Mechanic> = {
  name: "name",
  description: "description",
  numbers: "numbers",
  object: "which object it belongs to",
  key: "key in the game's data",
};

const SECTION: Words<ConceptSection> = { title: "title", body: "text" };

const STYLE: Words<Style> = {
  preset: "sprite style",
  camera: "camera",
  direction: "notes on the look",
  palette: "colours",
  references: "pictures that art is drawn after",
  quality: "how detailed art is",
  scale: "sizes and movement",
  backdropReferences: "what backgrounds are drawn after",
  reference: "the game it takes after",
  ui: "menus and fonts",
  bible: "lines, shading and proportions",
  moodboard: "moodboard",
  snapshots: "looks to choose from",
  snapshot: "look in use",
  fit: "how closely art matches the game's colours",
};

const WORDS: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  node: OBJECT,
  character: CHARACTER,
  lore: LORE,
  sound: SOUND,
  mechanic: MECHANIC,
  section: SECTION,
  style: STYLE,
};

const PICTURES: ReadonlySet<string> = new Set(["image", "sheet", "concept", "versions", "sheetVersions", "concepts"]);

/** Whether an AI has written over what the user wrote. A new picture of a thing changes no word of theirs. */
export function changedText({ overwroteUser, summary }: { overwroteUser: boolean; summary: string }): boolean {
  return overwroteUser && !summary.split(", ").every((field) => PICTURES.has(field));
}

/** What has changed of a thing, as its page calls it: the history, which AI apps read too, names the fields. */
export function changeWords({ key, summary }: { key: string; summary: string }): string {
  const words = WORDS[parseTargetKey(key)?.kind ?? ""];
  if (!words) return summary;
  return [...new Set(summary.split(", ").map((field) => words[field] ?? field))].join(", ");
}
