import type { Node } from "@tiptap/pm/model";
import { getSchema } from "@tiptap/react";
import { expect, test } from "vitest";
import { EXTENSIONS } from "./document-schema.ts";
import { readDocument, readMarkdown } from "./read-markdown.ts";
import { writeMarkdown } from "./write-markdown.ts";

const schema = getSchema(EXTENSIONS);

/** The same block as it is after a key: nobody remembers its Markdown any more. */
const touched = (block: Node) => block.type.create(block.attrs, block.content, block.marks);

test.each([
  ["other signs for the same", "* one\n* two\n    * three", "- one\n- two\n  - three"],
  ["emphasis without blanks around it", "**「鍵」**を*拾う*。", "**「鍵」**を*拾う*。"],
  ["keys and names", "Press **`E`** [twice], max_hp * 2 < 10", "Press **`E`** [twice], max_hp * 2 < 10"],
  [
    "a table",
    "|Key|Does|\n|:-:|---|\n|`a\\|b`|run<br>jump|",
    "| Key | Does |\n| :---: | --- |\n| `a\\|b` | run<br>jump |",
  ],
  ["links", "See https://a.io/x_y or [this](https://b.io)", "See https://a.io/x_y or [this](https://b.io)"],
  ["a top heading inside a part", "# Deep", "## Deep"],
  ["code", "```gd\n# no heading\n```", "```gd\n# no heading\n```"],
  ["what has no element of its own", "![map](a.png) and *this*", "![map](a.png) and *this*"],
  ["tasks", "- [ ] one\n- [x] two", "- [ ] one\n- [x] two"],
])("Markdown stays letter for letter until its block is changed, and then says the same: %s", (_, text, after) => {
  const [block] = readMarkdown(text, schema) as [Node];
  expect(writeMarkdown(block)).toBe(text);
  expect(writeMarkdown(touched(block))).toBe(after);
});

test("a table from elsewhere keeps all its cells, and emphasis that overlaps stays", () => {
  const bold = schema.mark("bold");
  const italic = schema.mark("italic");
  const cell = (text: string, attrs = {}, marks = [bold]) =>
    schema.node("tableCell", attrs, schema.node("paragraph", null, schema.text(text, marks)));
  const table = schema.node("table", null, [
    schema.node("tableRow", null, [cell("Keys", { colspan: 2 }), cell("Since")]),
    schema.node("tableRow", null, [cell("E", { rowspan: 2 }), cell("open"), cell("3.5", { align: "right" }, [])]),
    schema.node("tableRow", null, [cell("shut"), cell("4", {}, [])]),
  ]);
  expect(writeMarkdown(table).split("\n")).toEqual([
    "| **Keys** |  | **Since** |",
    "| --- | --- | --- |",
    "| **E** | **open** | 3.5 |",
    "|  | **shut** | 4 |",
  ]);
  const words = [schema.text("run "), schema.text("and ", [bold]), schema.text("jump ", [bold, italic])];
  const line = schema.node("paragraph", null, [...words, schema.text("far", [italic])]);
  expect(writeMarkdown(line)).toBe("run **and *jump*** *far*");
});

test("code that nobody closed doesn't swallow what follows", () => {
  const [code] = readMarkdown("```js\nrun()", schema) as [Node];
  expect(writeMarkdown(code)).toBe("```js\nrun()\n```");
});

test("a pasted heading with a picture in it begins a part all the same", () => {
  const blocks = readDocument("# ![logo](a.png) Ember\n\nRun.", schema);
  expect(blocks.map(({ type, textContent }) => [type.name, textContent])).toEqual([
    ["title", "![logo](a.png) Ember"],
    ["paragraph", "Run."],
  ]);
});

test.each(["Audio", "Written in C#", "snake_case, *stars* and `code`", "1. First"])(
  "a copied part begins with its title when it is pasted as plain text: %s",
  (title) => {
    const node = schema.node("title", null, schema.text(title));
    expect(readDocument(writeMarkdown(node), schema).map((back) => back.toJSON())).toEqual([node.toJSON()]);
  },
);

test("empty lines at the end of code don't become more each time it is written", () => {
  const code = "```\nrun()\n\n```";
  const [block] = readMarkdown(code, schema) as [Node];
  expect(writeMarkdown(touched(block))).toBe(code);
});

test("a copy that ends where a heading begins has no sign of it", () => {
  expect(writeMarkdown(schema.node("title"))).toBe("");
});

const PIECES = [
  ..."# x|- y|1. z|a*b|*c*|**d**|_e_|snake_case|[E]|[a](b)|`f`|~~g~~|~|> h|<kbd>|</div>|\\|「鍵」|を|!".split("|"),
  ..."مرحبا,(i),---,===,```,j.,https://a.io/x_y,k@l.io,  ,&,#,+ o,![p](q),:,2**3,\t,|".split(","),
];

test("whatever is written, no word is lost on the way to the design and back", () => {
  let seed = 7;
  const random = (most: number) => {
    seed = (seed * 1103515245 + 12345) & 0x7fffffff;
    return (seed >> 8) % most;
  };
  const pick = <Item>(list: readonly Item[]) => list[random(list.length)] as Item;
  const text = () => Array.from({ length: 1 + random(4) }, () => pick(PIECES)).join(pick(["", " "]));
  const marks = () =>
    ["bold", "italic", "strike", "code"].filter(() => random(6) === 0).map((name) => schema.mark(name));
  const line = () =>
    Array.from({ length: 1 + random(4) }, () =>
      random(12) === 0 ? schema.node("hardBreak") : schema.text(text(), marks()),
    );
  const paragraph = (): Node => schema.node("paragraph", null, line());
  const item = (): Node => schema.node("listItem", null, random(4) === 0 ? [paragraph(), list()] : [paragraph()]);
  const list = (): Node => schema.node(pick(["bulletList", "orderedList"]), null, [item(), item()]);
  const row = (cell: string): Node =>
    schema.node("tableRow", null, [schema.node(cell, null, paragraph()), schema.node(cell, null, paragraph())]);
  const kinds = [
    paragraph,
    list,
    () => schema.node("heading", { level: 2 + random(3) }, schema.text(text())),
    () => schema.node("blockquote", null, [paragraph(), paragraph()]),
    () => schema.node("codeBlock", null, schema.text(text())),
    () => schema.node("table", null, [row("tableHeader"), row("tableCell")]),
  ];
  const words = (blocks: readonly Node[]) =>
    blocks
      .map((block) => block.textBetween(0, block.content.size, " ", " "))
      .join(" ")
      .replace(/\s+/g, " ")
      .trim();

  for (let round = 0; round < 1000; round++) {
    const block = pick(kinds)();
    const written = writeMarkdown(block);
    expect(words(readMarkdown(written, schema)), written).toBe(words([block]));
  }
});
