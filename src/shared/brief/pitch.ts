import type { Design } from "../design/design.ts";

/** Markdown as plain text of at most `max` characters, ending at a sentence where one ends late enough. */
export function plain(text: string, max: number): string {
  const words = text
    .replace(/(?<![\w*_`])([*_`]{1,3})(?=\S)(.+?)(?<=\S)\1(?![\w*_`])/g, "$2") // or "**Wren**," would keep a gap
    .replace(/[#*_`>]+/g, " ")
    .replace(/\[([^\]]*)\]\([^)]*\)/g, "$1")
    .replace(/\s+/g, " ")
    .trim();
  if (words.length <= max) return words;
  const cut = words.slice(0, max);
  const sentence = Math.max(...[". ", "! ", "? "].map((mark) => cut.lastIndexOf(mark)));
  return sentence > max / 2 ? cut.slice(0, sentence + 1) : `${cut.replace(/\s*\S*$/, "")}…`;
}

/** What the game is, in its own first words. */
export function pitchOf(design: Design, max = 320): string {
  return plain(design.concept.find((section) => section.body.trim() !== "")?.body ?? "", max);
}
