import type { ConceptSection, Mechanic } from "../../shared/design/design.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Sound } from "../../shared/design/records/sound.ts";
import type { Character, LoreEntry } from "../../shared/design/records/story.ts";
import type { Style } from "../../shared/design/records/style.ts";
import { parseTargetKey } from "../../shared/entities/collections.ts";

type Words<Entity> = Readonly<Record<Exclude<keyof Entity, "id">, string>>;

const OBJECT: Words<BoardNode> = {
  key: "key",
  name: "name",
  kind: "what it is",
  description: "how it plays",
  imagePrompt: "what it looks like",
  format: "what it becomes in the game",
  size: "height on screen",
  cells: "height on screen",
  footprint: "cells wide and tall",
  solid: "solid",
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
  from: "where it is in the Story",
};

const IN_STORY = {
  key: "key",
  name: "name",
  parent: "what it's part of",
  looks: "appearance",
  panels: "panels",
  concept: "concept art",
  concepts: "earlier concept art",
  storyOnly: "story only",
  origin: "where it comes from",
};
const CHARACTER: Words<Character> = {
  ...IN_STORY,
  object: "who plays them",
  many: "one or many",
  color: "name colour",
  role: "role",
  bio: "overview",
};
const LORE: Words<LoreEntry> = {
  ...IN_STORY,
  kind: "module",
  type: "what it is",
  description: "overview",
  pins: "pins",
  when: "date",
};

const SOUND: Words<Sound> = {
  key: "key",
  name: "name",
  kind: "kind",
  source: "where its audio comes from",
  prompt: "what it sounds like",
  seconds: "length",
  file: "its audio",
  volume: "volume",
  pitch_var: "pitch variation",
  loop: "loops",
  origin: "where it comes from",
};

const MECHANIC: Words<Mechanic> = {
  name: "name",
  description: "description",
  numbers: "numbers",
  object: "whose numbers they are",
};

const SECTION: Words<ConceptSection> = { title: "title", body: "text" };

const STYLE: Words<Style> = {
  preset: "sprite style",
  camera: "camera",
  direction: "notes on the look",
  palette: "colours",
  references: "references",
  quality: "quality",
  scale: "sizes and movement",
  backdropReferences: "what backgrounds are drawn after",
  reference: "the game it follows",
  ui: "menus and fonts",
  bible: "lines, shading and proportions",
  moodboard: "moodboard",
  snapshots: "looks",
  snapshot: "look in use",
  fit: "how art is fitted together",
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

/** What has changed of a thing, as its page calls it: the history, which AI apps read too, names the fields. */
export function changeWords({ key, summary }: { key: string; summary: string }): string {
  const words = WORDS[parseTargetKey(key)?.kind ?? ""];
  if (!words) return summary;
  return [...new Set(summary.split(", ").map((field) => words[field] ?? field))].join(", ");
}
