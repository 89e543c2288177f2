import { isHistoryTransaction } from "@tiptap/pm/history";
import type { Node } from "@tiptap/pm/model";
import { type EditorState, Plugin, PluginKey, type Transaction } from "@tiptap/pm/state";
import { Mapping } from "@tiptap/pm/transform";

/** What others have brought into the document, by its places and its words. */
type Others = { ranges: readonly Range[]; texts: readonly string[] };
type Range = { from: number; to: number };

/** Steps that far back are rarely taken. */
const MOST = 200;

const others = new PluginKey<Others>("others");

/** The user's steps back and forth, where others have written in the same place: they take nothing along that isn't the user's. */
export const stepsBack = () =>
  new Plugin<Others>({
    key: others,
    state: {
      init: () => ({ ranges: [], texts: [] }),
      apply(tr, { ranges, texts }) {
        if (!tr.docChanged) return { ranges, texts };
        const stay = ranges
          .map(({ from, to }) => ({ from: tr.mapping.map(from, 1), to: tr.mapping.map(to, -1) }))
          .filter(({ from, to }) => from < to);
        const added = tr.getMeta("addToHistory") === false ? insertedBy([tr]) : [];
        const words = added.map((range) => wordsIn(tr.doc, range)).filter((text) => text.trim());
        return { ranges: [...stay, ...added].slice(-MOST), texts: [...texts, ...words].slice(-MOST) };
      },
    },
    appendTransaction(changes, before, { doc, tr }) {
      if (!changes.some(isHistoryTransaction)) return null;
      const { ranges, texts } = others.getState(before) ?? { ranges: [], texts: [] };
      for (const range of insertedBy(changes)) if (texts.includes(wordsIn(doc, range))) dropDouble(tr, doc, range);
      bringBack(tr, before, ranges, new Mapping(changes.flatMap(({ mapping }) => mapping.maps)));
      return tr.docChanged ? tr : null;
    },
  });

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

/** Somebody has put back already, in the same place, what the user's step has put back now. */
function dropDouble(tr: Transaction, doc: Node, { from, to }: Range): void {
  const size = to - from;
  const isSame = (start: number) =>
    start >= 0 && start + size <= doc.content.size && doc.slice(start, start + size).eq(doc.slice(from, to));
  if (isSame(from - size) || isSame(to)) tr.delete(tr.mapping.map(from), tr.mapping.map(to));
}

/** What others wrote in words that a step took away: it stays, with its line where that went, too. */
function bringBack(tr: Transaction, { doc }: EditorState, ranges: readonly Range[], mapping: Mapping): void {
  const done = new Set<number>();
  for (const { from, to } of ranges) {
    if (mapping.map(from, 1) < mapping.map(to, -1)) continue;
    const $from = doc.resolve(from);
    const line = $from.depth > 1 ? $from.before(2) : from;
    if (done.has(line)) continue;
    const isLineGone = $from.depth < 2 || mapping.mapResult(line, 1).deletedAfter;
    const slice = isLineGone ? doc.slice(line, $from.depth < 2 ? to : $from.after(2)) : doc.slice(from, to);
    if (isLineGone) done.add(line);
    const place = tr.mapping.map(mapping.map(isLineGone ? line : from));
    tr.replace(place, place, slice);
  }
}
