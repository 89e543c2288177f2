/** One text out of two that were made from the same one. */

/** The pieces of `base` from one place to another, and what stands there instead. */
type Change = { from: number; to: number; pieces: readonly string[] };

/** Lines, and the breaks between them. */
const piecesOf = (text: string) => text.trim().split(/(\n+)/).filter(Boolean);
const isBreak = (piece: string | undefined) => piece?.startsWith("\n") ?? false;

/** The text with what both have changed. Where they changed the same line, mine stays. */
export function mergeText(base: string, mine: string, theirs: string): string {
  const from = piecesOf(base);
  const own = changesBetween(from, piecesOf(mine));
  /** Whether two changes are about the same line, or are the same one. */
  const clash = (a: Change, b: Change) =>
    from.slice(Math.max(a.from, b.from), Math.min(a.to, b.to)).some((piece) => !isBreak(piece)) ||
    (a.from === b.from && a.to === b.to && a.pieces.join("") === b.pieces.join(""));
  const others = changesBetween(from, piecesOf(theirs)).filter((change) => !own.some((one) => clash(one, change)));
  const merged: string[] = [];
  let done = 0;
  for (const change of [...own, ...others].sort((a, b) => a.from - b.from || a.to - b.to)) {
    merged.push(...from.slice(done, change.from), ...change.pieces);
    done = Math.max(done, change.to);
  }
  return joined([...merged, ...from.slice(done)]);
}

/** Between two lines there is one break, whoever it came from. */
function joined(pieces: readonly string[]): string {
  let text = "";
  let gap = "";
  for (const piece of pieces) {
    if (isBreak(piece)) {
      if (piece.length > gap.length) gap = piece;
      continue;
    }
    text += text && (gap || "\n\n");
    text += piece;
    gap = "";
  }
  return text;
}

/** How much two pieces are the same: lines count more than breaks, and a line that was changed a little is still the same. */
function likeness(a: string, b: string): number {
  if (isBreak(a) || isBreak(b)) return isBreak(a) && isBreak(b) ? 1 : 0;
  if (a === b) return 4;
  const [words, others] = [wordsOf(a), wordsOf(b)];
  const shared = [...words].filter((word) => others.has(word)).length;
  return shared * 2 > Math.min(words.size, others.size) ? 3 : 0;
}

const wordsOf = (line: string) => new Set(line.toLowerCase().match(/[\p{L}\p{N}]+/gu));

/** What leads from one list to the other, line by line. */
function changesBetween(before: readonly string[], after: readonly string[]): Change[] {
  let start = 0;
  while (start < before.length && before[start] === after[start]) start++;
  let end = 0;
  const most = Math.min(before.length, after.length) - start;
  while (end < most && before.at(-1 - end) === after.at(-1 - end)) end++;
  const old = before.slice(start, before.length - end);
  const next = after.slice(start, after.length - end);

  /** How much both have in common from a place in each on. */
  const common = Array.from({ length: old.length + 1 }, () => new Uint32Array(next.length + 1));
  const at = (row: number, column: number) => common[row]?.[column] ?? 0;
  const paired = (row: number, column: number) => {
    const alike = likeness(old[row] as string, next[column] as string);
    return alike > 0 ? alike + at(row + 1, column + 1) : -1;
  };
  for (let row = old.length - 1; row >= 0; row--) {
    for (let column = next.length - 1; column >= 0; column--) {
      const best = Math.max(at(row + 1, column), at(row, column + 1), paired(row, column));
      (common[row] as Uint32Array)[column] = best;
    }
  }

  const changes: Change[] = [];
  const change = (from: number, to: number, pieces: readonly string[]) => {
    if (to > from || pieces.length > 0) changes.push({ from: start + from, to: start + to, pieces });
  };
  let [row, column, fromRow, fromColumn] = [0, 0, 0, 0];
  while (row < old.length && column < next.length) {
    if (at(row, column) === paired(row, column)) {
      change(fromRow, row, next.slice(fromColumn, column));
      if (old[row] !== next[column]) change(row, row + 1, [next[column] as string]);
      [fromRow, fromColumn] = [++row, ++column];
    } else if (at(row, column) === at(row, column + 1)) column++;
    else row++;
  }
  change(fromRow, old.length, next.slice(fromColumn));
  return changes;
}
