import { alike } from "../alike.ts";

/** A line, and the line breaks before it: none before the first. */
type Line = { text: string; gap: string };

/** A text seen from the one that it was made from. */
type Version = {
  /** What became of each earlier line; nothing of one that was taken out. */
  lines: (Line | undefined)[];
  /** The new lines before each earlier one, and at the end. */
  added: Line[][];
};

const NEW_BLOCK = "\n\n";

/** Two people have changed one text, `base`. Gives it with the changes of both, and with mine where they changed the same line. */
export function mergeText(base: string, mine: string, theirs: string): string {
  const before = linesOf(base);
  const [own, others] = [versionOf(before, linesOf(mine)), versionOf(before, linesOf(theirs))];
  let text = "";
  /** The gap before lines that were just left out. What comes next is as far from the text above as they were. */
  let gone = "";
  const write = (line: string, gap: string) => {
    text += text && (gap || NEW_BLOCK);
    text += line;
    gone = "";
  };
  for (let at = 0; at <= before.length; at++) {
    for (const { text, gap } of bothAdded(before, own, others, at)) write(text, gone.length > gap.length ? gone : gap);
    const [old, line, other] = [before[at], own.lines[at], others.lines[at]];
    if (!old) break;
    const isMine = line !== undefined && unnumbered(line) !== unnumbered(old);
    if (!line || (!other && !isMine)) {
      if (old.gap.length > gone.length) gone = old.gap;
      continue;
    }
    const gap = line.gap && line.gap !== old.gap ? line.gap : other?.gap || old.gap;
    write((isMine || !other ? line : other).text, gap);
  }
  return text;
}

/** Whether a text has all lines of an earlier one, where somebody may have gone on with them. */
export function goesOnFrom(text: string, earlier: string): boolean {
  return holds(linesOf(text), linesOf(earlier));
}

/** A line with the same sign for every list: nobody writes the numbers, which change with each new item above. */
const unnumbered = ({ text }: Line) => text.replace(/^(\s*)(?:[*+]|\d+[.)])(?=\s|$)/, "$1-");

function linesOf(text: string): Line[] {
  const [first = "", ...more] = text.trim().split(/(\n+)/);
  const lines = first ? [{ text: first, gap: "" }] : [];
  for (let at = 0; at < more.length; at += 2) lines.push({ gap: more[at] ?? "", text: more[at + 1] ?? "" });
  return lines;
}

/** What both have added in one place. What is the same comes once, and a list or a table goes on before a new paragraph begins. */
function bothAdded(before: readonly Line[], own: Version, others: Version, at: number): Line[] {
  /** Half of a line that they have cut in two. It stays whole where I have changed it, too. */
  const isCutOff = ({ text }: Line) =>
    [at - 1, at].some((near) => {
      const [old, line, other] = [before[near]?.text, own.lines[near]?.text, others.lines[near]?.text];
      return old !== line && old?.includes(text) && line?.includes(text) && !other?.includes(text);
    });
  const mine = own.added[at] ?? [];
  const theirs = (others.added[at] ?? []).filter((line) => !isCutOff(line));
  if (holds(mine, theirs)) return mine;
  if (holds(theirs, mine)) return theirs;
  const [end, otherEnd] = [mine, theirs].map((lines) => {
    const block = lines.findIndex(({ gap }) => gap !== "\n");
    return block < 0 ? lines.length : block;
  });
  const news = [mine.slice(end), theirs.slice(otherEnd)];
  const goesOn = ({ lines }: Version) => lines[at]?.gap === "\n";
  if (goesOn(own) && !goesOn(others)) news.reverse();
  return [...mine.slice(0, end), ...theirs.slice(0, otherEnd), ...news.flat()];
}

/** Whether all these lines are among those, where somebody may have gone on with them. */
function holds(those: readonly Line[], these: readonly Line[]): boolean {
  let found = 0;
  for (const { text } of those) if (found < these.length && text.startsWith(these[found]?.text ?? "")) found++;
  return found === these.length;
}

function versionOf(before: readonly Line[], after: readonly Line[]): Version {
  const lines: Version["lines"] = before.map(() => undefined);
  const added: Line[][] = [...before, undefined].map(() => []);
  let [row, column] = [0, 0];
  /** Takes the lines up to the next pair. They have nothing in common, so each new one took the place of an earlier one. */
  const goTo = (nextRow: number, nextColumn: number) => {
    while (row < nextRow && column < nextColumn) lines[row++] = after[column++];
    added[row]?.push(...after.slice(column, nextColumn));
    [row, column] = [nextRow, nextColumn];
  };
  for (const [old, now] of alike(before.map(unnumbered), after.map(unnumbered))) {
    goTo(old, now);
    lines[row++] = after[column++];
  }
  goTo(before.length, after.length);
  return { lines, added };
}
