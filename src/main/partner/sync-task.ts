/** What the agent is asked to do to keep a game's settings in step with its document, and how its answer is read. */
import { GDD_PARTS } from "../../shared/brief/game-document.ts";
import { MCP_INSTRUCTIONS } from "../../shared/guide/guide.ts";
import { pricedText } from "../../shared/planning/prices.ts";
import { nameForAgent } from "./message.ts";

/**
 * The task text asks for "at most three" in words of its own, so a new number here has to be
 * changed there as well.
 */
const MOST_QUESTIONS = 3;
const QUESTION_CHARS = 240;

/**
 * The standing instructions, to go with the request from syncTask. The title passes through
 * nameForAgent, so that line breaks or quotes in it can't end the sentence it stands in.
 */
export function syncGuide(title: string, id: string): string {
  return [
    `You keep the design of the user's game "${nameForAgent(title)}" (id ${id}) in step with its design document, in Plumora Engine, through the plumora tools.`,
    "",
    pricedText(MCP_INSTRUCTIONS),
  ].join("\n");
}

/**
 * Builds the request as numbered steps with blank lines between them. The last paragraph sets the
 * form of the reply that parseSyncReply reads, a "Questions:" line and then "- " items, so the two
 * must change together.
 */
export function syncTask(title: string): string {
  const parts = GDD_PARTS.filter(({ always }) => always).map((part) => `- ${part.title}: ${part.covers}`);
  // These parts are named without what they cover, as a game may do without them.
  const others = GDD_PARTS.filter(({ always }) => !always).map((part) => part.title);
  return [
    `The user changed the design document (the concept sections) of the game "${nameForAgent(title)}" open in Plumora Engine. Keep the game's settings in step with what the document says, so the user never fills them in by hand: its mechanics (How it plays), its art style and its camera.`,
    "1. Read the design as it is now: get_design (the document and the mechanics), view_style (the art style and the camera) and view_scale (how much of the world one screen shows).",
    [
      "2. Change only what the document now says differently:",
      "- Mechanics: add one it describes that's missing (write_mechanic), update one it describes differently, remove one it no longer has (remove_mechanic).",
      "- Art style: the sprite style, notes on the look and the palette (set_style preset, notes, palette), and the menus' look when it describes one (set_style ui).",
      "- Camera: the view (set_style camera: side, top-down, isometric or front), and how much of the world one screen shows (set_scale view, or viewRows when it gives a number).",
      "Keep the user's words; put numbers in only when the document gives them, and leave a setting it doesn't mention as it is.",
    ].join("\n"),
    "3. Don't change the document itself, the objects, the art, the moodboard or the code. If nothing needs to change, change nothing.",
    [
      "4. Then read the document as a game design document and find what it doesn't say yet that this game needs. These parts every game's document covers:",
      ...parts,
      `And these when the game has them: ${others.join(", ")}.`,
      "Ask about at most three things it's missing, most important first, as short plain questions to the user (such as \"How is a level won or lost?\"). Ask only about what the document doesn't answer anywhere, under any heading.",
    ].join("\n"),
    'End your reply with one short sentence saying what you changed (or "Nothing to change."), then a line "Questions:" with each question on its own line starting with "- ", or "Questions: none" when the document says what the game needs.',
  ].join("\n\n");
}

/** What was changed, in one line, and what the document doesn't say yet. */
export function parseSyncReply(text: string): { note: string; questions: string[] } {
  const lines = text.split("\n").map((line) => line.trim());
  // Capitals, a missing colon and asterisks around the word are all accepted, so "**Questions:**"
  // is found too. The first such line counts.
  const marker = lines.findIndex((line) => /^\**questions:?\**/i.test(line));
  const before = marker < 0 ? lines : lines.slice(0, marker);
  // Reading starts below the marker, so "Questions: none" gives an empty list. Lines that don't
  // start with a bullet are dropped, and without a marker nothing counts as a question, even if it
  // has a bullet.
  const asked = marker < 0 ? [] : lines.slice(marker + 1).flatMap((line) => /^[-*•]\s+(.*)$/.exec(line)?.[1] ?? []);
  // The note is the last line with words before the marker: "Changed the camera.", a blank line
  // and "Questions: none" give "Changed the camera." and no questions. A reply with nothing before
  // the marker gives "Done.".
  return {
    note: before.findLast((line) => line !== "") ?? "Done.",
    questions: asked
      .map((question) => question.trim().slice(0, QUESTION_CHARS))
      .filter(Boolean)
      .slice(0, MOST_QUESTIONS),
  };
}
