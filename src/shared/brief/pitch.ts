import { cutText } from "../cut-text.ts";
import type { Design } from "../design/design.ts";

/** What ends a sentence: in some scripts without a blank after it. */
const SENTENCE_ENDS = [". ", "! ", "? ", "؟ ", "। ", "。", "！", "？"];

/** More than any excerpt needs. A mark that is never closed is looked for to the text's end, from each one anew. */
const LOOKED_AT = 10_000;

/** Markdown as plain text of at most `max` characters, ending at a sentence where one ends late enough. */
export function plain(text: string, max: number): string {
  const words = text
    .trimStart()
    .slice(0, LOOKED_AT)
    .replace(/(?<![\w*_`])([*_`]{1,3})(?=\S)(.+?)(?<=\S)\1(?![\w*_`])/g, "$2") // or "**Wren**," would keep a gap
    .replace(/[#*_`>]+/g, " ")
    .replace(/\[([^\]]*)\]\([^)]*\)/g, "$1")
    .replace(/\s+/g, " ")
    .trim();
  if (words.length <= max) return words;
  const cut = cutText(words, max);
  const sentence = Math.max(...SENTENCE_ENDS.map((mark) => cut.lastIndexOf(mark)));
  if (sentence > max / 2) return cut.slice(0, sentence + 1);
  const whole = cut.replace(/\s*\S*$/, "");
  return `${whole.length > max / 2 ? whole : cut}…`; // Japanese has no blanks to cut at
}

/** What the game is, in its own first words. */
export function pitchOf(design: Design, max = 320): string {
  return plain(design.concept.find((section) => section.body.trim() !== "")?.body ?? "", max);
}
