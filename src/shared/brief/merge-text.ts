/** One text out of two that were made from the same one. */

/** A line, and the break before it: the text's first has none. */
type Line = { text: string; gap: string };

/** What became of a text's lines: each as it is now, unless it is gone, and the new ones before each and at the end. */
type Version = { lines: (Line | undefined)[]; added: Line[][] };

const NEW_BLOCK = "\n\n";

/** The text with what both have changed. Where they changed the same line, mine stays. */
export function mergeText(base: string, mine: string, theirs: string): string {
  const before = linesOf(base);
  const [own, others] = [versionOf(before, linesOf(mine)), versionOf(before, linesOf(theirs))];
  let text = "";
  /** The break before what was taken out here: new lines that stood below it begin where it began. */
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

/** Without what nobody has written: a new item in a list changes the numbers below it, and one who writes "-" another's "*". */
const unnumbered = ({ text }: Line) => text.replace(/^(\s*)(?:[*+]|\d+[.)])(?=\s|$)/, "$1-");

function linesOf(text: string): Line[] {
  const [first = "", ...more] = text.trim().split(/(\n+)/);
  const lines = first ? [{ text: first, gap: "" }] : [];
  for (let at = 0; at < more.length; at += 2) lines.push({ gap: more[at] ?? "", text: more[at + 1] ?? "" });
  return lines;
}

/** What both have written in one place, once if it is the same. A list or a table goes on before a new paragraph begins. */
function bothAdded(before: readonly Line[], own: Version, others: Version, at: number): Line[] {
  /** They have cut a line in two that stays whole, since I changed it. */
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

/** Whether all these lines, or what they have become since, are among those. */
function holds(those: readonly Line[], these: readonly Line[]): boolean {
  let found = 0;
  for (const { text } of those) if (found < these.length && text.startsWith(these[found]?.text ?? "")) found++;
  return found === these.length;
}

function versionOf(before: readonly Line[], after: readonly Line[]): Version {
  const lines: Version["lines"] = before.map(() => undefined);
  const added: Line[][] = [...before, undefined].map(() => []);
  let [row, column] = [0, 0];
  /** Lines that have nothing in common took each other's place one by one. */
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

/** More pairs of lines than this aren't compared: the window would stand still. */
const MOST_PAIRS = 5e6;

/** The places of the lines that both lists have, in both: the same ones, or else those that were changed a little. */
export function alike(before: readonly string[], after: readonly string[]): [number, number][] {
  let start = 0;
  while (start < before.length && before[start] === after[start]) start++;
  let end = 0;
  const most = Math.min(before.length, after.length) - start;
  while (end < most && before.at(-1 - end) === after.at(-1 - end)) end++;
  const same = (from: number, to: number, shift: number) =>
    Array.from({ length: to - from }, (_, at): [number, number] => [from + at, from + at + shift]);
  const old = before.slice(start, before.length - end);
  const next = after.slice(start, after.length - end);
  return [
    ...same(0, start, 0),
    ...changedPairs(old, next).map(([row, column]): [number, number] => [start + row, start + column]),
    ...same(before.length - end, before.length, after.length - before.length),
  ];
}

/** The way through both lists on which they have most in common: the same lines, and those that share most of their words. */
function changedPairs(old: readonly string[], next: readonly string[]): [number, number][] {
  if (old.length * next.length > MOST_PAIRS) return [];
  const likeness = likenessOf(old, next);
  const at = (table: readonly (Uint8Array | Uint32Array)[], row: number, column: number) => table[row]?.[column] ?? 0;
  /** How much both have in common from a place in each on. */
  const common = Array.from({ length: old.length + 1 }, () => new Uint32Array(next.length + 1));
  const paired = (row: number, column: number) => {
    const alike = at(likeness, row, column);
    return alike > 0 ? alike + at(common, row + 1, column + 1) : -1;
  };
  for (let row = old.length - 1; row >= 0; row--) {
    for (let column = next.length - 1; column >= 0; column--) {
      const best = Math.max(at(common, row + 1, column), at(common, row, column + 1), paired(row, column));
      (common[row] as Uint32Array)[column] = best;
    }
  }
  const pairs: [number, number][] = [];
  let [row, column] = [0, 0];
  while (row < old.length && column < next.length) {
    const most = at(common, row, column);
    if (most === paired(row, column)) pairs.push([row++, column++]);
    else if (most === at(common, row, column + 1)) column++;
    else row++;
  }
  return pairs;
}

const [SAME, CHANGED] = [4, 3];

/** How much each line of one list is each of the other: every word is looked up once, not compared with all others. */
function likenessOf(old: readonly string[], next: readonly string[]): Uint8Array[] {
  const sizes = next.map((line) => wordsOf(line).size);
  const places = placesOf(next);
  const shared = new Uint16Array(next.length);
  return old.map((line) => {
    const alike = new Uint8Array(next.length);
    const words = wordsOf(line);
    shared.fill(0);
    for (const word of words) {
      for (const at of places.get(word) ?? []) {
        const count = (shared[at] as number) + 1;
        shared[at] = count;
        if (count * 2 > Math.min(words.size, sizes[at] as number)) alike[at] = CHANGED;
      }
    }
    for (const at of places.get(`=${line}`) ?? []) alike[at] = SAME;
    return alike;
  });
}

const wordsOf = (line: string) => new Set(line.toLowerCase().match(/[\p{L}\p{N}]+/gu));

/** Where each word stands, and each whole line behind a "=". */
function placesOf(lines: readonly string[]): Map<string, number[]> {
  const places = new Map<string, number[]>();
  for (const [at, line] of lines.entries()) {
    for (const key of [...wordsOf(line), `=${line}`]) {
      const known = places.get(key);
      if (known) known.push(at);
      else places.set(key, [at]);
    }
  }
  return places;
}
