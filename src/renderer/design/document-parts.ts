/** The document as the design's sections and back, and changed one part at a time. */
import { Fragment, type Node, type Schema } from "@tiptap/pm/model";
import { type EditorState, Selection, type Transaction } from "@tiptap/pm/state";
import { alike } from "../../shared/alike.ts";
import { type DocumentSection, GDD_INTRO } from "../../shared/brief/game-document.ts";
import type { ConceptSection } from "../../shared/design/design.ts";
import { isLine } from "./document-schema.ts";
import { readMarkdown } from "./read-markdown.ts";
import { writeMarkdown } from "./write-markdown.ts";

type Section = DocumentSection & { from: number; to: number };

export const titleOf = ({ firstChild }: Node) =>
  firstChild?.type.name === "title" ? firstChild.textContent.trim() : "";

const written = new WeakMap<Node, string>();

/** After a key, only the part that was typed in is put together anew. */
function bodyOf(part: Node): string {
  const known = written.get(part);
  if (known !== undefined) return known;
  const blocks = part.children.filter(({ type }) => type.name !== "title");
  const body = blocks.map(writeMarkdown).filter(Boolean).join("\n\n");
  written.set(part, body);
  return body;
}

/** A body as it would be if each of its blocks had been typed in, whoever wrote it and in whatever manner. */
export function rewritten(body: string, schema: Schema): string {
  const blocks = readMarkdown(body, schema).map(({ type, attrs, content }) => type.create(attrs, content));
  return blocks.map(writeMarkdown).filter(Boolean).join("\n\n");
}

/** Text above the first title is a section of its own. What stands under an empty title belongs to the one before. */
function placedSections(doc: Node): Section[] {
  const sections: Section[] = [];
  let from = 0;
  doc.forEach((part, at) => {
    const to = at + part.nodeSize;
    const [title, body] = [titleOf(part), bodyOf(part)];
    const last = sections.at(-1);
    if (title || (!last && body)) sections.push({ title: title || GDD_INTRO, body, from, to });
    else if (last) Object.assign(last, { to, body: [last.body, body].filter(Boolean).join("\n\n") });
    else return; // an empty beginning is nobody's part: the next one takes it along
    from = to;
  });
  return sections;
}

export function sectionsOf(doc: Node): DocumentSection[] {
  return placedSections(doc).map(({ title, body }) => ({ title, body }));
}

/** An empty part has a line to write in. */
function partOf({ title, body }: DocumentSection, schema: Schema): Node {
  const heading = schema.node("title", null, schema.text(title.trim() || "Untitled"));
  const blocks = readMarkdown(body, schema);
  return schema.node("part", null, [heading, ...(blocks.length > 0 ? blocks : [schema.node("paragraph")])]);
}

export function documentOf(sections: readonly DocumentSection[], schema: Schema): Node {
  const parts = sections.map((section) => partOf(section, schema));
  const last = parts.pop() ?? schema.node("part", null, schema.node("paragraph"));
  const end = isLine(last.lastChild) ? last : last.copy(last.content.addToEnd(schema.node("paragraph")));
  return schema.node("doc", null, [...parts, end]);
}

/** The title of the part in which a place of the document lies. */
export function titleAt(doc: Node, at: number): string {
  const place = doc.resolve(at).index(0);
  const titles = doc.children.slice(0, place + 1).map(titleOf);
  return titles.findLast(Boolean) ?? GDD_INTRO;
}

export function sameSection(a: DocumentSection, b: DocumentSection | undefined): boolean {
  return a === b || (a.title.trim() === b?.title.trim() && a.body.trim() === b.body.trim());
}

export function sameSections(a: readonly DocumentSection[], b: readonly DocumentSection[]): boolean {
  return a.length === b.length && a.every((section, at) => sameSection(section, b[at]));
}

/**
 * Puts into the document what has changed in the design. Everything else stays as it is: its blocks, the user's steps
 * back, and the place of the cursor. `shown` is what the design had when the document last agreed with it. When somebody
 * `isWriting`, an empty line with the cursor in it stays a line of its own, or their next words would join another text.
 */
export function withChanges(
  { tr, doc, schema, selection: { $head } }: EditorState,
  shown: readonly ConceptSection[],
  next: readonly ConceptSection[],
  isWriting: boolean,
): Transaction {
  if (next.length === 0) return tr.replaceWith(0, doc.content.size, documentOf([], schema).content);
  const sections = placedSections(doc);
  const places = new Map(shown.map(({ id }, at) => [id, at]));
  let done = -1;
  let end = 0;
  for (const section of next) {
    const at = places.get(section.id) ?? -1;
    const now = sections[at];
    if (!now || at <= done) {
      replace(tr, end, end, [partOf(section, schema)]); // new, or moved up
      continue;
    }
    replace(tr, end, now.from, []); // those in between are gone, or come later
    if (!sameSection(section, shown[at])) replaceSection(tr, doc, now, partOf(section, schema));
    done = at;
    end = now.to;
  }
  replace(tr, end, doc.content.size, []);
  const { pos, deleted } = tr.mapping.mapResult($head.pos);
  if (isWriting && deleted && $head.parent.childCount === 0) {
    const $above = Selection.near(tr.doc.resolve(pos), -1).$head;
    const isItem = [$head, $above].every((line) => line.node(-1).type.name === "listItem");
    const line = $above.after(isItem ? -1 : 2);
    tr.insert(line, isItem ? $head.node(-1).copy(Fragment.from($head.parent)) : $head.parent.copy());
    tr.setSelection(Selection.near(tr.doc.resolve(line + 1)));
  }
  return tr;
}

function replaceSection(tr: Transaction, doc: Node, { from, to }: Section, next: Node): void {
  const part = doc.nodeAt(from);
  if (part && from + part.nodeSize === to) update(tr, from + 1, part, next);
  else replace(tr, from, to, [next]); // it has empty titles in it
}

/**
 * Gives a node what another one holds, and touches nothing but what differs: the user may be at work beside it, and can take
 * back only what nobody has replaced. `start` is where its content lay before the transaction.
 */
function update(tr: Transaction, start: number, now: Node, next: Node): void {
  const [before, after] = [piecesOf(now), piecesOf(next)];
  const pairs = alike(before.map(textIn), after.map(textIn)).filter(([old, one]) => {
    const [piece, changed] = [before[old], after[one]] as [Node, Node];
    return piece.isText ? piece.eq(changed) : piece.sameMarkup(changed);
  });
  let [at, old, one] = [start, 0, 0];
  for (const [nextOld, nextOne] of [...pairs, [before.length, after.length] as const]) {
    const end = before.slice(old, nextOld).reduce((sum, { nodeSize }) => sum + nodeSize, at);
    replace(tr, at, end, after.slice(one, nextOne));
    const [piece, changed] = [before[nextOld], after[nextOne]];
    if (piece && changed && !piece.eq(changed)) update(tr, end + 1, piece, changed);
    at = end + (piece?.nodeSize ?? 0);
    [old, one] = [nextOld + 1, nextOne + 1];
  }
}

/** What a node holds: its blocks, or a line's words and the gaps between them, each by itself. */
function piecesOf({ children }: Node): Node[] {
  return children.flatMap((child) => {
    const words = child.text?.matchAll(/\s|\S+/g);
    return words ? Array.from(words, ({ 0: word, index }) => child.cut(index, index + word.length)) : [child];
  });
}

const textIn = (piece: Node) => piece.text ?? piece.textBetween(0, piece.content.size, " ", " ");

/** Puts nodes in place of a range, which is given as it lay before the transaction. */
function replace(tr: Transaction, from: number, to: number, nodes: readonly Node[]): void {
  if (from === to && nodes.length === 0) return;
  const { head, empty } = tr.selection;
  const start = tr.mapping.map(from, 1);
  const end = tr.mapping.map(to, 1);
  tr.replaceWith(start, end, nodes);
  const isBefore = empty && head === start && head === end; // what comes in at the cursor comes behind it
  if (!isBefore && (head <= start || head >= end)) return;
  // The cursor's own text was written anew: it stays as far from the beginning as it was.
  tr.setSelection(Selection.near(tr.doc.resolve(Math.min(head, tr.mapping.map(to, 1))), -1));
}
