/*
 * Checks that merging two edits of one base text keeps the changes of both. A table of small cases
 * pins the exact result, line breaks included. Random insertions from seeds 1 to 500 then show
 * that no line is lost or doubled, and a last case merges 6000 rewritten lines under a time limit.
 */
import { expect, test } from "vitest";
import { numbers } from "../testing/random.ts";
import { mergeText } from "./merge-text.ts";

test.each([
  ["each adds a paragraph at another end", "a\n\nb", "mine\n\na\n\nb", "a\n\nb\n\ntheirs", "mine\n\na\n\nb\n\ntheirs"],
  ["one goes on behind the line that the other changes", "- a\n- b", "- a\n- B", "- a\n- b\n- c", "- a\n- B\n- c"],
  ["both add at the end", "a", "a\n\nmine", "a\n\ntheirs", "a\n\nmine\n\ntheirs"],
  ["both add the same", "a", "a\n\nb", "a\n\nb", "a\n\nb"],
  ["both change one line", "a\n\nb", "a mine\n\nb", "a theirs\n\nb theirs", "a mine\n\nb theirs"],
  [
    "one adds to an older text",
    "The fox runs fast, and jumps",
    "The fox runs fast, and jumps high",
    "The fox runs fast\n\ntheirs",
    "The fox runs fast, and jumps high\n\ntheirs",
  ],
  ["one deletes all, the other adds", "a\n\nb", "", "a\n\ntheirs\n\nb", "theirs"],
  ["both begin the text", "", "mine", "theirs", "mine\n\ntheirs"],
  ["they write all anew", "a fox\n\nb\n\nc", "a fox\n\nb mine\n\nc", "x\n\ny\n\nz\n\nnew", "x\n\nb mine\n\nz\n\nnew"],
  ["they go on with a list", "- a", "- a\n\nmine", "- a\n- theirs", "- a\n- theirs\n\nmine"],
  ["they go on with a table", "|a|\n|-|", "|a|\n|-|\n\nmine", "|a|\n|-|\n|b|", "|a|\n|-|\n|b|\n\nmine"],
  ["mine got there before and has grown since", "a", "a\n\nb one\n\nc", "a\n\nb", "a\n\nb one\n\nc"],
  [
    "they cut a line that I go on with",
    "one two three",
    "one two three four",
    "one two\n\nthree",
    "one two three four",
  ],
])("two texts from one: %s", (_, base, mine, theirs, merged) => {
  expect(mergeText(base, mine, theirs)).toBe(merged);
});

test("whatever both do to a text, no new line of either is lost unless both changed the same one", () => {
  for (let seed = 1; seed <= 500; seed++) {
    const pick = numbers(seed);
    const base = Array.from({ length: 1 + pick(6) }, (_, n) => `line${n}`);
    const change = (who: string) => {
      const lines = [...base];
      const added: string[] = [];
      // The bound is drawn anew at each check. The first pass runs whatever is drawn, so each
      // version gets at least one new line.
      for (let n = 0; n <= pick(3); n++) {
        added.push(`${who}${n}`);
        lines.splice(pick(lines.length + 1), 0, `${who}${n}`);
      }
      return { text: lines.join(["\n", "\n\n"][pick(2)]), added };
    };
    const [mine, theirs] = [change("mine"), change("theirs")];
    const merged = mergeText(base.join("\n\n"), mine.text, theirs.text).split(/\n+/);
    // Sorted, because the order of the new lines is left open here. Changes only insert, so every
    // base line must come through once as well.
    expect(merged.toSorted(), `seed ${seed}`).toEqual([...base, ...mine.added, ...theirs.added].toSorted());
  }
});

// Both change the line at index 9, so mine wins there, and the other 5999 are theirs.
test("a long part that they write anew while I add a word keeps nobody waiting", { timeout: 20_000 }, () => {
  const lines = (text: string) => Array.from({ length: 6000 }, (_, at) => `${text} ${at}`);
  const base = lines("The old fox runs over hill");
  const merged = mergeText(
    base.join("\n\n"),
    base.with(9, "mine").join("\n\n"),
    lines("A wolf howls in night").join("\n\n"),
  );
  expect(merged.split("\n\n")).toEqual(lines("A wolf howls in night").with(9, "mine"));
});
