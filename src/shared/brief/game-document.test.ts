import { expect, test } from "vitest";
import { gddBase, gddMarkdown, gddSections, mergeGdd } from "./game-document.ts";

const section = (id: string, title: string, body = "") => ({ id, title, body });

test.each([
  [
    "headings, text before them, an empty one",
    "Hi\r\n# A \r\n\r\ntext\r# B\n",
    [
      ["Overview", "Hi"],
      ["A", "text"],
      ["B", ""],
    ],
  ],
  [
    "marks behind a blank are decoration",
    "# One ##\n# Written in C#\n# #1 rule",
    [
      ["One", ""],
      ["Written in C#", ""],
      ["#1 rule", ""],
    ],
  ],
  ["no headings", "\n## Two\n#tag\n # in\n#  \n", [["Overview", "## Two\n#tag\n # in\n#"]]],
  [
    "code keeps its headings",
    "# A\n```\n# in\n~~~\n# B",
    [
      ["A", "```\n# in\n~~~"],
      ["B", ""],
    ],
  ],
  ["nothing", " \n\n", []],
])("a document is cut at its headings: %s", (_, markdown, expected) => {
  expect(gddSections(markdown).map(({ title, body }) => [title, body])).toEqual(expected);
});

test("a document comes back as it was written, whatever its titles and bodies hold", () => {
  const titles = ["C#", "#1 rule", "Use #", "#", "A # b"];
  const written = titles.map((title) => ({ title, body: "## In it\n\n* one" }));
  expect(gddSections(gddMarkdown(written))).toEqual(written);
  const open = [section("a", "Code", "```js\n# in code"), section("b", "Levels", "Ten.")];
  expect(gddSections(gddMarkdown(open)).map(({ title }) => title)).toEqual(["Code", "Levels"]);
});

test("saving keeps what others wrote meanwhile, and the user's words where both did", () => {
  const base = [section("a", "A", "a"), section("b", "B", "b"), section("c", "C", "c"), section("d", "D", "d")];
  const mine = [
    { title: "c", body: "c" },
    { title: "A", body: "mine" },
    { title: "New", body: "" },
    { title: "D", body: "d" },
  ];
  const current = [
    section("x", "First"),
    section("a", "A", "theirs"),
    section("y", "Behind A"),
    section("b", "B", "theirs"),
    section("z", "Behind B"),
    section("c", "C", "theirs"),
  ];
  expect(mergeGdd(base, mine, current)).toEqual([
    section("x", "First"),
    section("c", "c", "theirs"),
    section("a", "A", "mine"),
    section("y", "Behind A"),
    { title: "New", body: "" },
    section("z", "Behind B"),
  ]);
  expect(mergeGdd(base, [{ title: "B", body: "mine" }], [])).toEqual([section("b", "B", "mine")]);
});

test("an editor's own way of writing doesn't count as the user's changes", () => {
  const loaded = [section("a", "Snake_case", "* one\n* two"), section("b", "Levels", "* ten")];
  const base = gddBase("# Snake\\_case\n\n- one\n- two\n\n# Levels\n\n- ten", loaded);
  const mine = base.map(({ title, body }) => ({ title, body: title === "Levels" ? `${body}\n- more` : body }));
  const current = [section("a", "Snake_case", "Rewritten."), section("b", "Levels", "* ten")];
  expect(mergeGdd(base, mine, current)).toEqual([current[0], section("b", "Levels", "- ten\n- more")]);
});
