import type { Mark, Node, Schema } from "@tiptap/pm/model";
import type { MarkedToken, Token, Tokens } from "marked";
import { named, tokensOf } from "../kit/markdown.tsx";

/** The Markdown that a block was made from. Who never changes a block gets back the very letters. */
const sources = new WeakMap<Node, string>();

export const sourceOf = (block: Node) => sources.get(block);

/** Raised inside a block that holds something the document has no element for: a picture, a footnote, a page's HTML. */
class Unknown extends Error {}

/**
 * Markdown as blocks of the document. What the document has no element for becomes a block that shows its Markdown as
 * it is.
 */
export function readMarkdown(text: string, schema: Schema): Node[] {
  return tokensOf(text).flatMap((token) => {
    if (token.type === "space") return [];
    const source = token.raw.replace(/^\n+/, "").trimEnd();
    const block = readBlock(token, schema) ?? schema.node("source", null, textOf(source, schema));
    // Code that nobody closed would swallow what is written behind it.
    if (token.type !== "code" || /^ {4}|(`{3}|~{3})$/.test(source)) sources.set(block, source);
    return [block];
  });
}

/** As above, with its top-level headings as titles of parts. */
export function readDocument(text: string, schema: Schema): Node[] {
  return tokensOf(text).flatMap((token) => {
    if (token.type !== "heading" || token.depth !== 1) return readMarkdown(token.raw, schema);
    const title = (readBlock(token, schema)?.textContent ?? token.text).trim();
    return title ? [schema.node("title", null, schema.text(title))] : [];
  });
}

const textOf = (text: string, schema: Schema) => (text ? [schema.text(text)] : []);

function readBlock(token: Token, schema: Schema): Node | undefined {
  try {
    return block(token as MarkedToken, schema);
  } catch (error) {
    if (error instanceof Unknown) return undefined;
    throw error;
  }
}

function block(token: MarkedToken, schema: Schema): Node {
  const lines = (tokens: Token[] = []) => inline(tokens, schema, []);
  const blocks = (tokens: Token[]) =>
    tokens.filter(({ type }) => type !== "space").map((one) => block(one as MarkedToken, schema));
  switch (token.type) {
    case "heading":
      // The first level is for the document's own parts: inside one of them, there are only smaller headings.
      return schema.node("heading", { level: Math.max(2, token.depth) }, lines(token.tokens));
    case "paragraph":
    case "text":
      return schema.node("paragraph", null, lines(token.type === "text" && !token.tokens ? [token] : token.tokens));
    case "blockquote":
      return quote(blocks(token.tokens), schema);
    case "list":
      return list(token, blocks, schema);
    case "code":
      // Of empty lines at its end the reader gives one too many, and every change of the code would add another.
      return schema.node("codeBlock", { language: token.lang || null }, textOf(token.text.replace(/\n$/, ""), schema));
    case "hr":
      return schema.node("horizontalRule");
    case "table":
      return table(token, lines, schema);
    default:
      throw new Unknown();
  }
}

/** One that is still empty has a line to write in. */
function quote(content: Node[], schema: Schema): Node {
  return schema.node("blockquote", null, content.length > 0 ? content : [schema.node("paragraph")]);
}

function list({ ordered, start, items }: Tokens.List, blocks: (tokens: Token[]) => Node[], schema: Schema): Node {
  const rows = items.map((item) => {
    if (item.task) throw new Unknown();
    const content = blocks(item.tokens);
    const first = content[0]?.type.name === "paragraph" ? [] : [schema.node("paragraph")];
    return schema.node("listItem", null, [...first, ...content]);
  });
  if (!ordered) return schema.node("bulletList", null, rows);
  return schema.node("orderedList", { start: Number(start || 1) }, rows);
}

function table({ header, rows }: Tokens.Table, lines: (tokens: Token[]) => Node[], schema: Schema): Node {
  const row = (cells: Tokens.TableCell[]) =>
    schema.node(
      "tableRow",
      null,
      cells.map(({ header, align, tokens }) =>
        schema.node(header ? "tableHeader" : "tableCell", { align }, schema.node("paragraph", null, lines(tokens))),
      ),
    );
  return schema.node("table", null, [header, ...rows].map(row));
}

function inline(tokens: Token[], schema: Schema, marks: readonly Mark[]): Node[] {
  const within = (inner: Token[], name: string, attrs?: Record<string, unknown>) =>
    inline(inner, schema, schema.mark(name, attrs).addToSet(marks));
  const plain = (text: string) => (text ? [schema.text(text, marks)] : []);
  return (tokens as MarkedToken[]).flatMap((token) => {
    switch (token.type) {
      case "text":
        return token.tokens ? inline(token.tokens, schema, marks) : plain(named(token.text));
      case "escape":
        return plain(token.text);
      case "html":
        return /^<br\s*\/?>$/i.test(token.raw) ? [schema.node("hardBreak")] : plain(token.raw);
      case "br":
        return [schema.node("hardBreak")];
      case "strong":
        return within(token.tokens, "bold");
      case "em":
        return within(token.tokens, "italic");
      case "del":
        return within(token.tokens, "strike");
      case "codespan":
        return token.text ? [schema.text(token.text, schema.mark("code").addToSet(marks))] : [];
      case "link":
        if (token.title) throw new Unknown();
        return within(token.tokens, "link", { href: named(token.href) });
      default:
        throw new Unknown();
    }
  });
}
