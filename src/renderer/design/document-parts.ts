/** The document as the design's sections and back, and changed one part at a time. */
import type { Node, Schema } from "@tiptap/pm/model";
import { type EditorState, Selection, type Transaction } from "@tiptap/pm/state";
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
    const line = Selection.near(tr.doc.resolve(pos), -1).$head.after(2);
    tr.insert(line, schema.node("paragraph")).setSelection(Selection.near(tr.doc.resolve(line + 1)));
  }
  return tr;
}

/** Replaces the blocks of a section that differ. */
function replaceSection(tr: Transaction, doc: Node, { from, to }: Section, next: Node): void {
  const part = doc.nodeAt(from);
  if (!part || from + part.nodeSize < to) {
    replace(tr, from, to, [next]); // it has empty titles in it
    return;
  }
  const [before, after] = [part.children, next.children];
  const first = before.findIndex((block, at) => !after[at]?.eq(block));
  const same = first < 0 ? before.length : first;
  let rest = 0;
  const most = Math.min(before.length, after.length) - same;
  while (rest < most && before.at(-1 - rest)?.eq(after.at(-1 - rest) as Node)) rest++;
  const size = (blocks: readonly Node[]) => blocks.reduce((sum, { nodeSize }) => sum + nodeSize, 0);
  const blocks = after.slice(same, after.length - rest);
  replace(tr, from + 1 + size(before.slice(0, same)), to - 1 - size(before.slice(before.length - rest)), blocks);
}

/** Puts nodes in place of a range, which is given as it lay before the transaction. */
function replace(tr: Transaction, from: number, to: number, nodes: Node[]): void {
  if (from === to && nodes.length === 0) return;
  const { head } = tr.selection;
  const start = tr.mapping.map(from, 1);
  const end = tr.mapping.map(to, 1);
  tr.replaceWith(start, end, nodes);
  if (head <= start || head >= end) return;
  // The cursor's own block was written anew: it stays as far from the beginning as it was.
  tr.setSelection(Selection.near(tr.doc.resolve(Math.min(head, tr.mapping.map(to, 1))), -1));
}
