/** The design written as Markdown for an AI, in sections that can be had by themselves and at three lengths. */
import { cutText } from "../cut-text.ts";
import { objectOfCharacter } from "../design/cast.ts";
import type { Design } from "../design/design.ts";
import { lintDesign } from "../design/lint.ts";
import type { Character } from "../design/records/story.ts";
import { uiThemeText } from "../design/records/ui-theme.ts";
import { CAMERAS, isPixelArt, SPRITE_STYLES } from "../look/styles.ts";
import { directionOf, followedReference } from "../references/references.ts";
import { gameResolution } from "../scale/sizes.ts";
import { scaleParagraph } from "../scale/text.ts";
import { objectsSection } from "./objects.ts";
import { audioSection } from "./sounds.ts";
import { thingName, worldGaps } from "./story-links.ts";

export type Detail = "full" | "summary" | "index";

/** Entities that are told in full whatever the detail: "section:s_1", "mechanic:m_1". */
export type Focus = readonly (string | { kind: string; id: string })[];

export type BriefSection = {
  id: string;
  title: string;
  /** Lower comes first. */
  order: number;
  /** Empty when the section has nothing to say. */
  render: (design: Design, detail: Detail, focus: ReadonlySet<string>) => string;
};

const PROBLEMS_SHOWN = 5;
const BIO_SHOWN = 80;

export const BRIEF_SECTIONS: BriefSection[] = [];

/** Adds a section, or puts it in the place of the one with its id. */
export function registerBriefSection(section: BriefSection): void {
  const index = BRIEF_SECTIONS.findIndex(({ id }) => id === section.id);
  if (index < 0) BRIEF_SECTIONS.push(section);
  else BRIEF_SECTIONS[index] = section;
  BRIEF_SECTIONS.sort((a, b) => a.order - b.order);
}

export function designBrief(design: Design, { focus }: { focus?: Focus } = {}): string {
  const keys = focusKeys(focus);
  return joined(BRIEF_SECTIONS.map(({ render }) => render(design, "full", keys)));
}

export function renderSection(design: Design, id: string, detail: Detail = "full", focus?: Focus): string {
  const section = BRIEF_SECTIONS.find((one) => one.id === id);
  return section ? section.render(design, detail, focusKeys(focus)) : "";
}

export function focusKeys(focus: Focus = []): Set<string> {
  return new Set(focus.map((item) => (typeof item === "string" ? item : `${item.kind}:${item.id}`)));
}

/** The first lines that say anything. */
export function firstLines(text: string, count: number): string {
  const lines = text.split("\n").filter((line) => line.trim() !== "");
  return lines
    .slice(0, count)
    .map((line) => line.trimEnd())
    .join("\n");
}

function joined(parts: readonly string[]): string {
  return parts.filter((part) => part !== "").join("\n\n");
}

/** A part of a document under its heading: whole, its first two lines, or its title alone. */
function entryText(title: string, text: string, detail: Detail, empty: string): string {
  if (detail === "index") return `- ${title}`;
  return `### ${title}\n${(detail === "full" ? text.trim() : firstLines(text, 2)) || empty}`;
}

function overviewSection({ title, concept }: Design, detail: Detail, focus: ReadonlySet<string>): string {
  const sections = concept.map((section) => {
    const level = focus.has(`section:${section.id}`) ? "full" : detail;
    return entryText(section.title, section.body, level, "(empty)");
  });
  return joined([`# ${title}`, "## Concept", ...(sections.length > 0 ? sections : ["(empty)"])]);
}

function styleSection(design: Design): string {
  const { style } = design;
  const { width, height } = gameResolution(style);
  const pixel = isPixelArt(style) ? ` (pixel art: the game runs at ${width}x${height} and sprites are drawn 1:1)` : "";
  const camera = style.camera && CAMERAS[style.camera];
  const reference = followedReference(style);
  const notes = directionOf(style);
  const bible = (["line", "shading", "proportions"] as const).flatMap((field) => {
    const words = style.bible?.[field];
    return words ? [`${field}: ${words}`] : [];
  });
  const ui = uiThemeText(style.ui);
  return joined([
    "## Style",
    [
      `Sprite style: ${style.preset ? SPRITE_STYLES[style.preset].label : "not chosen yet"}${pixel}`,
      `Camera: ${camera ? `${camera.label}, ${camera.blurb}` : "not chosen yet"}`,
      `Game resolution: ${width}x${height}; object sizes below are in these pixels.`,
    ].join("\n"),
    `### Scale\n${scaleParagraph(design)}`,
    reference
      ? `Follows the game reference ${reference.name} ("${reference.id}"): get_reference has its direction.`
      : "",
    notes && `Notes:\n${notes}`,
    style.palette.length > 0 ? `Palette: ${style.palette.join(", ")}` : "",
    bible.length > 0 ? `Art bible: ${bible.join("; ")}.` : "",
    ui && `UI look: ${ui}.`,
    style.references.length > 0 ? `Reference images: ${style.references.length}` : "",
  ]);
}

function mechanicsSection({ mechanics }: Design, detail: Detail, focus: ReadonlySet<string>): string {
  const rules = mechanics.map(({ id, name, description }) => {
    return entryText(name, description, focus.has(`mechanic:${id}`) ? "full" : detail, "(no description)");
  });
  return joined(["## Mechanics", ...(rules.length > 0 ? rules : ["(none yet)"])]);
}

function storySection(design: Design, detail: Detail): string {
  const { characters, lore } = design;
  const isTold = characters.length > 0 || lore.length > 0;
  const { notInStory, notInGame } = isTold ? worldGaps(design) : { notInStory: [], notInGame: [] };
  if (characters.length === 0 && notInStory.length === 0 && notInGame.length === 0) return "";

  const gaps: string[] = [];
  if (notInStory.length > 0) {
    const objects = notInStory.map(({ name, kind }) => {
      const thing = thingName(name, design.board);
      return `${name} (${kind}${thing === name ? "" : `, a view of ${thing}`})`;
    });
    gaps.push(
      `Not in the Story yet: ${objects.join(", ")}. Give each its Story entry: write_character with object for a character, write_lore with objects for a creature, vehicle or item (an object's views share one).`,
    );
  }
  if (notInGame.length > 0) {
    const entries = notInGame.map(({ name, key }) => `${name} (${key})`);
    gaps.push(
      `In the Story, not in the game yet: ${entries.join(", ")}. The user sends one to the Library, or storyOnly keeps it in the story.`,
    );
  }
  const cast = characters.map((character) => characterLine(design, character, detail));
  return joined([
    "## Story",
    cast.length > 0 ? `### Characters\n${cast.join("\n")}` : "",
    gaps.length > 0 ? `### The Story and the game\n${gaps.join("\n")}` : "",
    detail === "index" ? "" : problemsText(design),
  ]);
}

function characterLine(design: Design, character: Character, detail: Detail): string {
  const { name, key, role, object, bio, many, storyOnly } = character;
  if (detail === "index") return `- ${name} (${key})`;
  const played = objectOfCharacter(design, character)?.name ?? object;
  const facts = [
    role,
    ...(played ? [`object "${played}"`] : []),
    ...(many ? ["a type of person (the game has many)"] : []),
    ...(storyOnly ? ["only in the story"] : []),
  ];
  const [line = ""] = bio.trim().split(/\r?\n/, 1);
  const first = detail === "full" ? line : cutText(line, BIO_SHOWN);
  return `- ${name} (${key}) · ${facts.join(" · ")}${first && `: ${first}`}`;
}

function problemsText(design: Design): string {
  const problems = lintDesign(design);
  if (problems.length === 0) return "";
  const more = problems.length > PROBLEMS_SHOWN ? ` (the first ${PROBLEMS_SHOWN})` : "";
  const lines = problems.slice(0, PROBLEMS_SHOWN).map(({ severity, message }) => `- ${severity}: ${message}`);
  return `Problems: ${problems.length}${more}\n${lines.join("\n")}`;
}

registerBriefSection({ id: "overview", title: "Overview", order: 0, render: overviewSection });
registerBriefSection({ id: "style", title: "Style", order: 10, render: styleSection });
registerBriefSection({ id: "objects", title: "Objects", order: 20, render: objectsSection });
registerBriefSection({ id: "mechanics", title: "Mechanics", order: 30, render: mechanicsSection });
registerBriefSection({ id: "story", title: "Story", order: 60, render: storySection });
registerBriefSection({ id: "audio", title: "Audio", order: 80, render: audioSection });
