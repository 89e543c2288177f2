import { expect, test } from "vitest";
import { gddMarkdown, mergeGdd } from "./game-document.ts";

const section = (id: string, title: string, body = "") => ({ id, title, body });

test("sections make one document, whatever their titles and bodies hold", () => {
  const written = [
    section("a", " Written in C# ", "```js\n# in code"),
    section("b", "Use #", "## In it\n\n* one\n"),
    section("c", "Levels"),
  ];
  expect(gddMarkdown(written)).toBe(
    "# Written in C#\n\n```js\n# in code\n```\n\n# Use # #\n\n## In it\n\n* one\n\n# Levels",
  );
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

test("a section whose title is changed is the same one, and keeps what others write in it meanwhile", () => {
  const base = [
    section("a", "A", "a"),
    section("b", "Audoi", "Drums."),
    section("c", "Levels"),
    section("d", "D", "d"),
  ];
  const mine = [
    { title: "A", body: "a" },
    { title: "Audio", body: "Drums." },
    { title: "Areas", body: "" },
    { title: "D!", body: "d\n\nmine" },
    { title: "New", body: "" },
  ];
  const current = base.map((one) => ({ ...one, body: `${one.body}\n\nTheirs.`.trim() }));
  expect(mergeGdd(base, mine, current)).toEqual([
    section("a", "A", "a\n\nTheirs."),
    section("b", "Audio", "Drums.\n\nTheirs."),
    section("c", "Areas", "Theirs."),
    section("d", "D!", "d\n\nmine\n\nTheirs."),
    { title: "New", body: "" },
  ]);
});

test("of two sections with one name, the one that is left keeps what others write in it", () => {
  const base = [section("a", "Enemies", "A wolf."), section("b", "Enemies", "A bear.")];
  const current = [section("a", "Enemies", "A wolf."), section("b", "Enemies", "A brown bear.")];
  expect(mergeGdd(base, [{ title: "Enemies", body: "A bear." }], current)).toEqual([current[1]]);
});

test("a section that was moved, renamed and written in at once is still the same", () => {
  const base = [section("a", "A", "a"), section("b", "B", "b\n\nc"), section("c", "C", "d")];
  const mine = [
    { title: "New", body: "b\n\nmine" },
    { title: "A", body: "a" },
    { title: "C", body: "d" },
  ];
  expect(mergeGdd(base, mine, base)[0]).toEqual(section("b", "New", "b\n\nmine"));
});
