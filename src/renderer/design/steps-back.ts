import { isHistoryTransaction, redoDepth, undoDepth } from "@tiptap/pm/history";
import type { Node } from "@tiptap/pm/model";
import { type EditorState, Plugin, PluginKey, type Transaction } from "@tiptap/pm/state";
import { Mapping } from "@tiptap/pm/transform";

type Range = { from: number; to: number };
/** How many of the user's steps could be taken back, and forth again, when it came. */
type Theirs = Range & { back: number; forth: number };

/** Steps that far back are rarely taken. */
const MOST = 200;

/** Where others have brought something into the document. */
const others = new PluginKey<readonly Theirs[]>("others");

/** The user's steps back and forth, where others have written in the same place: they take nothing along that isn't the user's. */
export const stepsBack = () =>
  new Plugin<readonly Theirs[]>({
    key: others,
    state: {
      init: () => [],
      apply(tr, ranges, before) {
        if (!tr.docChanged) return ranges;
        const depth = { back: undoDepth(before), forth: redoDepth(before) };
        const isTheirs = tr.getMeta("addToHistory") === false;
        const stay = ranges.map(({ from, to, back, forth }) => ({
          from: tr.mapping.map(from, 1),
          to: tr.mapping.map(to, -1),
          back: isTheirs ? back : Math.min(back, depth.back), // steps that come from now on are newer
          forth: isTheirs ? forth : Math.min(forth, depth.forth),
        }));
        const added = isTheirs ? insertedBy([tr]).map((range) => ({ ...range, ...depth })) : [];
        return [...stay.filter(({ from, to }) => from < to), ...added].slice(-MOST);
      },
    },
    appendTransaction(changes, before, after) {
      if (!changes.some(isHistoryTransaction)) return null;
      const { doc, tr } = after;
      const ranges = others.getState(before) ?? [];
      const [back, forth] = [undoDepth(before), redoDepth(before)];
      const isForth = redoDepth(after) < forth;
      // Only what came after the step was taken can have put back the same.
      const since = others.getState(after)?.filter((theirs) => (isForth ? theirs.forth >= forth : theirs.back >= back));
      const brought = bringBack(tr, before, ranges, new Mapping(changes.flatMap(({ mapping }) => mapping.maps)));
      for (const range of insertedBy(changes)) dropDoubles(tr, doc, range, since ?? [], brought);
      return tr.docChanged ? tr : null;
    },
  });

/**
 * The editor's history, minding what is changed along with a step back or forth, as this page does: by itself it tells only
 * the way that leads back, and every step further on would take out or put in words beside their place.
 */
export function minding(history: Plugin): Plugin {
  const { spec } = history;
  const state = spec.state as NonNullable<typeof spec.state>;
  return new Plugin({
    ...spec,
    state: {
      ...state,
      apply(tr, ...states) {
        const next = state.apply.call(this, tr, ...states);
        const step = tr.getMeta("appendedTransaction")?.getMeta(history);
        if (!step || !tr.docChanged) return next;
        const onwards = step.redo ? "undone" : "done";
        next[onwards] = next[onwards].addMaps(tr.mapping.maps);
        return next;
      },
    },
  });
}

const wordsIn = (doc: Node, { from, to }: Range) => doc.textBetween(from, to, "\n", "\n");

/** Where something new stands, once all is changed. */
function insertedBy(changes: readonly Transaction[]): Range[] {
  const maps = changes.flatMap(({ mapping }) => mapping.maps);
  return maps.flatMap((map, at) => {
    const rest = new Mapping(maps.slice(at + 1));
    const found: Range[] = [];
    map.forEach((_start, _end, from, to) => {
      found.push({ from: rest.map(from, 1), to: rest.map(to, -1) });
    });
    return found.filter(({ from, to }) => from < to);
  });
}

/**
 * Somebody has put back already what the user's step has put back now, in the same part: perhaps elsewhere, or they have gone on
 * with it. Theirs stays, also where it was `brought` back just now.
 */
function dropDoubles(
  tr: Transaction,
  doc: Node,
  { from, to }: Range,
  ranges: readonly Range[],
  brought: readonly string[],
): void {
  const lines: Range[] = [];
  const [first, last] = [doc.resolve(from).index(0), doc.resolve(to).index(0)];
  doc.forEach((part, start, at) => {
    if (at < first || at > last) return;
    part.descendants((node, offset) => {
      const begin = start + offset + 2;
      if (node.isTextblock) lines.push({ from: begin, to: begin + node.content.size });
    });
  });
  const isNew = (line: Range) => from <= line.from && line.to <= to;
  const theirsIn = (line: Range) =>
    ranges.flatMap((range) => {
      const within = { from: Math.max(range.from, line.from), to: Math.min(range.to, line.to) };
      const around = [
        { ...within, to: Math.min(within.to, from) },
        { ...within, from: Math.max(within.from, to) },
      ];
      return around.flatMap((one) => (one.from < one.to ? wordsIn(doc, one).trim() : []));
    });
  const known = lines.filter((line) => !isNew(line));
  const theirs = [...known.flatMap(theirsIn), ...brought];
  const line = known.find((line) => line.from <= from && to <= line.to);
  if (line) {
    if (theirsIn(line).some((words) => holds(words, wordsIn(doc, { from, to })))) drop(tr, { from, to });
    return;
  }
  for (const line of lines.filter(isNew)) {
    const words = wordsIn(doc, line);
    if (theirs.some((one) => one.startsWith(words.trim()) && holds(one, words))) drop(tr, wholeLine(doc, line));
  }
}

const drop = (tr: Transaction, { from, to }: Range) => void tr.delete(tr.mapping.map(from, 1), tr.mapping.map(to, -1));

/** Whether a text has these words, and not just as a part of others. */
function holds(text: string, some: string): boolean {
  const words = some.trim();
  const at = /[\p{L}\p{N}]/u.test(words) ? text.indexOf(words) : -1;
  const isLetter = (sign: string | undefined) => sign !== undefined && /[\p{L}\p{N}]/u.test(sign);
  return at >= 0 && !isLetter(text[at - 1]) && !(isLetter(words.at(-1)) && isLetter(text[at + words.length]));
}

/** With whatever holds nothing else: a list's item, say. A table's cells stay. */
function wholeLine(doc: Node, { from, to }: Range): Range {
  const $from = doc.resolve(from);
  if ($from.depth < 2 || $from.node(-1).type.spec.tableRole) return { from, to };
  let depth = $from.depth;
  while (depth > 2 && $from.node(depth - 1).childCount === 1) depth--;
  return { from: $from.before(depth), to: $from.after(depth) };
}

/** What others wrote in words that a step took away: it stays, with its line where that went, too. Gives those lines. */
function bringBack(tr: Transaction, { doc }: EditorState, ranges: readonly Range[], mapping: Mapping): string[] {
  const done = new Set<number>();
  const lines: string[] = [];
  for (const { from, to } of ranges) {
    if (mapping.map(from, 1) < mapping.map(to, -1)) continue;
    const $from = doc.resolve(from);
    const line = $from.depth > 1 ? $from.before(2) : from;
    if (done.has(line)) continue;
    const isLineGone = $from.depth < 2 || mapping.mapResult(line, 1).deletedAfter;
    const slice = isLineGone ? doc.slice(line, $from.depth < 2 ? to : $from.after(2)) : doc.slice(from, to);
    if (isLineGone) {
      done.add(line);
      lines.push(slice.content.textBetween(0, slice.content.size, "\n").trim());
    }
    const place = tr.mapping.map(mapping.map(isLineGone ? line : from));
    tr.replace(place, place, slice);
  }
  return lines;
}
