/** Which lines of two texts belong together. */

/** The places of a line in the earlier text and in the later one. */
type Pair = [old: number, now: number];

/** More aren't compared: the window would stand still. */
const MOST_PAIRS = 5e5;

/** Pairs the lines that both lists have, be they changed a little. They come in order, and none crosses another. */
export function alike(before: readonly string[], after: readonly string[]): Pair[] {
  const most = Math.min(before.length, after.length);
  let start = 0;
  while (start < most && before[start] === after[start]) start++;
  let end = 0;
  while (end < most - start && before.at(-1 - end) === after.at(-1 - end)) end++;
  const between = changedPairs(before.slice(start, before.length - end), after.slice(start, after.length - end));
  return [
    ...Array.from({ length: start }, (_, at): Pair => [at, at]),
    ...between.map(([old, now]): Pair => [start + old, start + now]),
    ...Array.from({ length: end }, (_, at): Pair => [before.length - end + at, after.length - end + at]),
  ];
}

/** Of all ways to pair the lines, the one on which they have most in common. */
function changedPairs(before: readonly string[], after: readonly string[]): Pair[] {
  if (before.length * after.length > MOST_PAIRS) return [];
  const [old, now] = [before.map(lineOf), after.map(lineOf)];
  /** How much the lines from these two on have in common. */
  const common = Array.from({ length: old.length + 1 }, () => new Uint32Array(now.length + 1));
  const from = (row: number, column: number) => common[row]?.[column] ?? 0;
  const paired = (row: number, column: number) => {
    const likeness = likenessOf(old[row] as Line, now[column] as Line);
    return likeness > 0 ? likeness + from(row + 1, column + 1) : -1;
  };
  for (let row = old.length - 1; row >= 0; row--) {
    for (let column = now.length - 1; column >= 0; column--) {
      const most = Math.max(from(row + 1, column), from(row, column + 1), paired(row, column));
      (common[row] as Uint32Array)[column] = most;
    }
  }
  const pairs: Pair[] = [];
  let [row, column] = [0, 0];
  while (row < old.length && column < now.length) {
    if (from(row, column) === paired(row, column)) pairs.push([row++, column++]);
    else if (from(row, column) === from(row, column + 1)) column++;
    else row++;
  }
  return pairs;
}

type Line = { text: string; words: ReadonlySet<string> };

const lineOf = (text: string): Line => ({ text, words: new Set(text.toLowerCase().match(/[\p{L}\p{N}]+/gu)) });

/** The same words count most, and what has none, such as a gap or a rule, least. */
function likenessOf(a: Line, b: Line): number {
  if (a.text === b.text) return a.words.size > 0 ? 4 : 1;
  const [fewer, more] = a.words.size < b.words.size ? [a.words, b.words] : [b.words, a.words];
  let shared = 0;
  for (const word of fewer) if (more.has(word)) shared++;
  return shared * 2 > fewer.size ? 3 : 0;
}
