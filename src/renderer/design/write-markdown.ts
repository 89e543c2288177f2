import type { Mark, Node } from "@tiptap/pm/model";
import { TableMap } from "@tiptap/pm/tables";
import { readDocument, readMarkdown, sourceOf } from "./read-markdown.ts";

/** Each block keeps its Markdown: after a key, only the block that was typed in is written anew. */
const written = new WeakMap<Node, string>();

/** The Markdown of a block; nothing for an empty one. */
export function writeMarkdown(block: Node): string {
  const known = sourceOf(block) ?? written.get(block);
  if (known !== undefined) return known;
  const text = write(block);
  written.set(block, text);
  return text;
}

/** How much is said with signs. The more careful, the less it reads like what a person would write. */
type Manner = {
  /** Every sign that could mean something is marked as a plain letter, not just those that usually do. */
  careful: boolean;
  /** The marks that are written. */
  marks: readonly string[];
};

const MARKS = ["link", "bold", "italic", "strike", "code"];
const MANNERS: readonly Manner[] = [
  { careful: false, marks: MARKS },
  { careful: true, marks: MARKS },
  { careful: true, marks: ["link", "bold", "code"] },
  { careful: true, marks: [] },
];

/**
 * Markdown has no way to write everything, and what one sign means hangs on those around it. So what was written is read
 * again: if it doesn't come back as it was, it is written more plainly. The words themselves are never lost.
 */
function write(block: Node): string {
  if (block.type.name === "source") return block.textContent.trim();
  if (block.type.name === "title" && block.content.size === 0) return "";
  const meant = meaning(block);
  const read = block.type.name === "title" ? readDocument : readMarkdown;
  let text = "";
  for (const manner of MANNERS) {
    text = blockText(block, manner);
    const back = read(text, block.type.schema);
    if (back.length <= 1 && meaning(back[0]) === meant) break;
  }
  return text;
}

function blockText(block: Node, manner: Manner): string {
  switch (block.type.name) {
    case "title":
    case "heading":
      // Signs at its end would be taken for decoration.
      return `${"#".repeat(block.attrs.level ?? 1)} ${lineText(block, manner).replaceAll("\n", " ").replace(/#$/, "\\#")}`;
    case "bulletList":
      return items(block, () => "- ", manner);
    case "orderedList":
      return items(block, (at) => `${block.attrs.start + at}. `, manner);
    case "blockquote":
      return blocksText(block, manner).replace(/^/gm, "> ").replace(/ $/gm, "");
    case "codeBlock": {
      const fence = "`".repeat(Math.max(3, ...[...block.textContent.matchAll(/^ {0,3}(`{3,})/gm)].map(longer)));
      return `${fence}${block.attrs.language ?? ""}\n${block.textContent}\n${fence}`;
    }
    case "horizontalRule":
      return "---";
    case "table":
      return tableText(block, manner);
    case "source":
      return block.textContent.trim();
    default:
      return lineText(block, manner).split("\n").map(lineStart).join("\n");
  }
}

const longer = ([, fence = ""]: RegExpMatchArray) => fence.length + 1;

/** Blocks one below the other. */
function blocksText(parent: Node, manner: Manner): string {
  return parent.children
    .map((child) => blockText(child, manner))
    .filter(Boolean)
    .join("\n\n");
}

function items(list: Node, marker: (at: number) => string, manner: Manner): string {
  return list.children
    .map((item, at) => {
      const sign = marker(at);
      const [first = "", ...more] = item.children.map((child) => blockText(child, manner)).filter(Boolean);
      // A list inside an item stands right under its first line, if it can be told from text there.
      const isTight = more.every((inner) => /^(?:-|1\.) \S/.test(inner)) && item.childCount < 3;
      const text = [first, ...more].join(isTight ? "\n" : "\n\n");
      return `${sign}${text.replace(/\n(?=.)/g, `\n${" ".repeat(sign.length)}`)}`.trimEnd();
    })
    .join("\n");
}

function tableText(table: Node, manner: Manner): string {
  const cells = cellsOf(table);
  const [head, ...rows] = cells.map((row) =>
    row.map((cell) => lineText(cell?.firstChild, manner).replaceAll("\n", "<br>").replaceAll("|", "\\|")),
  );
  const line = (texts: readonly string[] = []) => `| ${texts.join(" | ")} |`;
  const rule = alignsOf(cells).map(
    (align) => ({ left: ":---", center: ":---:", right: "---:" })[align as string] ?? "---",
  );
  return [line(head), line(rule), ...rows.map(line)].join("\n");
}

/**
 * A table's cells, every row as long as the others: Markdown drops what stands behind the end of the first one. A cell
 * from elsewhere can cover several places, and leaves all but its first one empty.
 */
function cellsOf(table: Node): (Node | null)[][] {
  const { map, width } = TableMap.get(table);
  const taken = new Set([0]); // where a row is too short
  return table.children.map((_, row) =>
    map.slice(row * width, (row + 1) * width).map((at) => {
      if (taken.has(at)) return null;
      taken.add(at);
      return table.nodeAt(at);
    }),
  );
}

/** The first row's cells speak for their columns. */
const alignsOf = ([head = []]: (Node | null)[][]): unknown[] => head.map((cell) => cell?.attrs.align ?? null);

/** What would make a line something else than text. */
const LINE_STARTS = /^(#{1,6}(?=\s|$)|[-+*](?=\s|$)|>|\||=+\s*$|-{2,}\s*$|`{3}|~{3}|<(?=[a-z/!?]))/i;

function lineStart(line: string): string {
  return line.replace(LINE_STARTS, "\\$1").replace(/^(\d{1,9})([.)])(?=\s|$)/, "$1\\$2");
}

const SIGNS: Readonly<Record<string, string>> = { bold: "**", italic: "*", strike: "~~" };

function lineText(line: Node | null | undefined, { careful, marks }: Manner): string {
  let text = "";
  let open: string[] = [];
  const change = (to: string[]) => {
    let kept = 0;
    while (kept < open.length && open[kept] === to[kept]) kept++;
    for (const mark of open.slice(kept).reverse()) text += SIGNS[mark] ?? `](${mark.slice("link:".length)})`;
    for (const mark of to.slice(kept)) text += SIGNS[mark] ?? "[";
    open = to;
  };
  for (const run of runsOf(line)) {
    const has = run.marks.filter((mark) => marks.some((name) => mark.startsWith(name)));
    change(has.filter((mark) => mark !== "code"));
    text += has.includes("code") ? codeText(run.text) : escaped(run.text, careful);
  }
  change([]);
  return text;
}

function codeText(text: string): string {
  const fence = "`".repeat(Math.max(0, ...[...text.matchAll(/`+/g)].map(([ticks]) => ticks.length)) + 1);
  const gap = /^`|`$|^ .* $/.test(text) ? " " : "";
  return `${fence}${gap}${text}${gap}${fence}`;
}

/** Marks the signs in a text as plain letters, those in "snake_case" and "[E]" only when they must be. */
function escaped(text: string, careful: boolean): string {
  if (careful) return text.replace(/[!-/:-@[-`{}~]/g, "\\$&");
  return text.replace(
    /[\\`~]|(?<!\s)\*|\*(?!\s)|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])|\[(?=[^\]]*\][([:])|&(?=#?\w+;)/gu,
    "\\$&",
  );
}

type Run = { text: string; marks: readonly string[] };

/**
 * A line's text in pieces with the same marks, as Markdown can hold it: no blanks at the ends of lines, and none at the
 * edges of a mark. A line break is a piece of its own.
 */
function runsOf(line: Node | null | undefined): Run[] {
  const runs: Run[] = [];
  for (const { text, marks } of wordsOf(line)) {
    const last = runs.at(-1);
    if (last && last.text !== "\n" && text !== "\n" && String(last.marks) === String(marks)) last.text += text;
    else runs.push({ text, marks });
  }
  return runs;
}

/** The words of a line, the blanks between them, and its breaks. */
function wordsOf(line: Node | null | undefined): Run[] {
  const pieces = (line?.children ?? []).flatMap((child): Run[] => {
    if (child.type.name === "hardBreak") return [{ text: "\n", marks: [] }];
    const { text = "" } = child;
    const marks = MARKS.flatMap((name) =>
      nameOf(
        child.marks.find(({ type }) => type.name === name),
        text,
      ),
    );
    if (marks.includes("code")) return [{ text, marks }];
    return (text.match(/\s+|\S+/g) ?? []).map((text) => ({ text: text.replaceAll("\n", " "), marks }));
  });
  const isBlank = ({ text, marks }: Run) => !text.trim() && !marks.includes("code");
  const words: Run[] = [];
  let gap: Run | undefined;
  for (const piece of pieces) {
    if (isBlank(piece)) {
      // Where a line breaks, the blanks around the break go.
      const breaks = piece.text === "\n" || gap?.text === "\n";
      const marks = gap ? gap.marks.filter((mark) => piece.marks.includes(mark)) : piece.marks;
      gap = breaks ? { text: "\n", marks: [] } : { text: (gap?.text ?? "") + piece.text, marks };
      continue;
    }
    const before = words.at(-1);
    if (gap && before) {
      // A mark goes on over the blank only if those around it do: where one ends, all inside it are written anew.
      const ends = before.marks.findIndex((mark, at) => mark !== piece.marks[at]);
      const shared = before.marks.slice(0, ends < 0 ? undefined : ends).filter((mark) => gap?.marks.includes(mark));
      words.push({ text: gap.text, marks: shared });
    }
    gap = undefined;
    words.push(piece);
  }
  return words;
}

/** A link whose text is its own address is only text: whoever reads the document makes it a link again. */
function nameOf(mark: Mark | undefined, text: string): string[] {
  if (!mark) return [];
  if (mark.type.name !== "link") return [mark.type.name];
  const address = String(mark.attrs.href);
  return [text, `mailto:${text}`, `http://${text}`, `https://${text}`].includes(address) ? [] : [`link:${address}`];
}

/** What a block says, for comparing: two texts that read the same have the same meaning. */
function meaning(block: Node | undefined): string {
  return JSON.stringify(contentOf(block));
}

function contentOf(block: Node | null | undefined): unknown {
  if (!block || (block.type.name === "paragraph" && runsOf(block).length === 0)) return null;
  const { type, attrs, children, isTextblock } = block;
  if (type.spec.code) return [type.name, attrs.language, block.textContent];
  if (isTextblock) return [type.name, attrs.level, runsOf(block)];
  if (type.name === "table") {
    const cells = cellsOf(block);
    return [type.name, alignsOf(cells), cells.map((row) => row.map((cell) => contentOf(cell?.firstChild)))];
  }
  const inner = children.map(contentOf);
  return [type.name, attrs.start, type.name === "blockquote" ? inner.filter(Boolean) : inner];
}
