/** The game design document: what its parts are, the concept's sections as one text, and what many have written in it. */
import type { ConceptSection } from "../design/design.ts";
import { withAdded } from "../edits/document.ts";
import { sameName } from "../edits/edit.ts";
import { mergeText } from "./merge-text.ts";

export type DocumentPart = {
  title: string;
  /** What it holds, for the AI partner. */
  covers: string;
  /** The same for the user, shown until something is written. */
  hint: string;
  /** What the partner asks when the document says nothing on it. */
  question: string;
  /** Whether every game has it; the others appear when the game does. */
  always: boolean;
};

export const GDD_PARTS: readonly DocumentPart[] = [
  {
    title: "The game",
    covers:
      "The pitch in a line or two, the genre, who it is for and why they would play it, and the games that inspired it.",
    hint: "The pitch, the genre, who it's for, and the games that inspired it.",
    question: "What is the game in one sentence, and who would love it?",
    always: true,
  },
  {
    title: "Signature",
    covers:
      "The one or two things that the player does here and in no other game, and how they differ from the games that inspired it.",
    hint: "What the player does here that no other game does.",
    question: "What will players do in this game that they can't do in the ones you like?",
    always: true,
  },
  {
    title: "Gameplay",
    covers:
      "What the player does from minute to minute, the goal, how a level or run is won and lost, and what keeps it fresh after an hour.",
    hint: "Minute to minute, the goal, and how a level or run is won or lost.",
    question: "How is a level or a run won, and how is it lost?",
    always: true,
  },
  {
    title: "Controls",
    covers: "Each key, mouse button or pad button, and what it does.",
    hint: "Each key or button and what it does.",
    question: "Which keys or buttons does the player use, and for what?",
    always: true,
  },
  {
    title: "Player",
    covers: "Who the player is, how they move, their abilities and weapons, their health, and how they grow stronger.",
    hint: "What the player can do, their health, and how they grow stronger.",
    question: "What can the player do at the start, and what do they learn later?",
    always: false,
  },
  {
    title: "Challenges",
    covers: "The enemies, hazards, puzzles and bosses, what each asks of the player, and how they get harder.",
    hint: "Enemies, hazards and puzzles, and how they get harder.",
    question: "What stands in the player's way, and how does it get harder?",
    always: false,
  },
  {
    title: "Art style",
    covers: "The sprite style, the colours and the mood, and how the menus look.",
    hint: "Pixel art, painted, cartoon…; the colours, the mood, the menus' look.",
    question: "How should the game look and feel: pixel art, painted, cartoon, bright or gloomy?",
    always: true,
  },
  {
    title: "Camera",
    covers:
      "From where the world is seen (the side, above or a diagonal), how much of it one screen shows, and how the camera follows the player.",
    hint: "Side, top-down or isometric; how much one screen shows; how it follows.",
    question: "Do we see the world from the side, from above or at an angle?",
    always: true,
  },
  {
    title: "World and story",
    covers:
      "Where and when it takes place, what happened before, and who is in it. The Story holds the details of each person, creature and place.",
    hint: "Where it takes place, what happened before, and who's in it.",
    question: "Where does the game take place, and what happened there before the player arrives?",
    always: false,
  },
  {
    title: "Levels",
    covers: "How many levels or areas there are, what each is like, and how they get harder.",
    hint: "How many there are, what each is like, and how they get harder.",
    question: "How many levels or areas are there, and what makes each one different?",
    always: false,
  },
  {
    title: "Interface",
    covers: "What the screen shows during play, and the screens around it: title, pause, game over and ending.",
    hint: "The HUD during play, and the title, pause and game over screens.",
    question: "What does the player need to see on the screen while playing?",
    always: false,
  },
  {
    title: "Audio",
    covers: "The mood of the music, where it changes, and the sounds that matter most.",
    hint: "The music's mood and the sounds that matter.",
    question: "What should the music feel like, and which sounds must be just right?",
    always: false,
  },
];

/** The title of what stands before the first heading. */
export const GDD_INTRO = "Overview";

/** A section of an edited document; without an id it is new. */
export type DocumentSection = Pick<ConceptSection, "title" | "body"> & { id?: string };

const FENCE = /^ {0,3}(`{3,}|~{3,})/;

export function gddMarkdown(sections: readonly Pick<ConceptSection, "title" | "body">[]): string {
  return sections.map(({ title, body }) => `# ${heading(title)}\n\n${closed(body.trim())}`.trimEnd()).join("\n\n");
}

/** Marks at a heading's end are decoration to whoever reads it, so those of the title itself need some behind them. */
function heading(title: string): string {
  const text = title.trim().replace(/\s*[\r\n]\s*/g, " ");
  return /(?:^|[ \t])#+$/.test(text) ? `${text} #` : text;
}

/** With its last code fence closed: an open one would swallow every section behind it. */
function closed(body: string): string {
  let open: string | undefined;
  for (const line of body.split("\n")) {
    const fence = FENCE.exec(line)?.[1];
    if (fence) open = open ? undefined : fence;
  }
  return open ? `${body}\n${open}` : body;
}

/**
 * The user's document laid over the design while others may have written in it too. `base` is the document as it was
 * when the user began, in the editor's own Markdown, `mine` as it is now, `current` what the design holds, and `read` writes
 * a body as the editor would. What the user didn't touch is as in `current`; where both wrote in one line, the
 * user's words stay.
 */
export function mergeGdd(
  base: readonly ConceptSection[],
  mine: readonly DocumentSection[],
  current: readonly ConceptSection[],
  read = (body: string) => body,
): DocumentSection[] {
  const before = formerSections(base, mine);
  /** For where others wrote, too. A list that was only written in another manner would count as changed in every line. */
  const withTheirs = (old: string, body: string, now: string) => {
    if (old.trim() === now.trim()) return body;
    const [was, theirs] = [read(old), read(now)];
    return was === theirs ? body : read(mergeText(was, read(body), theirs));
  };
  const merged = mine.flatMap(({ title, body }, at): DocumentSection[] => {
    const old = before[at];
    if (!old) return [{ title, body }];
    const sameTitle = old.title.trim() === title.trim();
    const sameBody = old.body.trim() === body.trim();
    const now = current.find(({ id }) => id === old.id);
    if (!now) return sameTitle && sameBody ? [] : [{ id: old.id, title, body }];
    const text = sameBody ? now.body : withTheirs(old.body, body, now.body);
    return [{ id: old.id, title: sameTitle ? now.title : title, body: text }];
  });

  return withAdded(merged, current, new Set(base.map(({ id }) => id)));
}

/** What each section was when the user began, by the surest sign that it has left: titles and texts change. */
function formerSections(base: readonly ConceptSection[], mine: readonly DocumentSection[]) {
  const found: (ConceptSection | undefined)[] = mine.map(() => undefined);
  const isSameTitle = (old: ConceptSection, { title }: DocumentSection) => sameName(old.title, title);
  const isSameText = (old: ConceptSection, { body }: DocumentSection) => old.body.trim() === body.trim();
  const signs: ((old: ConceptSection, section: DocumentSection, at: number) => boolean)[] = [
    (old, section) => isSameTitle(old, section) && isSameText(old, section), // there may be two of one name
    isSameTitle,
    (old, section) => section.body.trim() !== "" && isSameText(old, section),
    (old, { body }) => {
      const lines = new Set(old.body.split("\n").filter((line) => /[\p{L}\p{N}]/u.test(line)));
      return body.split("\n").some((line) => lines.has(line));
    },
    // One without a text can only be told by the section before it.
    (old, _, at) => old.body.trim() === "" && (at === 0 ? old === base[0] : isBehind(old, found[at - 1])),
  ];
  const isBehind = (old: ConceptSection, before: ConceptSection | undefined) =>
    before !== undefined && base[base.indexOf(before) + 1] === old;
  for (const isSame of signs) {
    for (const [at, section] of mine.entries()) {
      found[at] ??= base.find((old) => !found.includes(old) && isSame(old, section, at));
    }
  }
  return found;
}
