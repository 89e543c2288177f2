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
      for (let n = 0; n <= pick(3); n++) {
        added.push(`${who}${n}`);
        lines.splice(pick(lines.length + 1), 0, `${who}${n}`);
      }
      return { text: lines.join(["\n", "\n\n"][pick(2)]), added };
    };
    const [mine, theirs] = [change("mine"), change("theirs")];
    const merged = mergeText(base.join("\n\n"), mine.text, theirs.text).split(/\n+/);
    expect(merged.toSorted(), `seed ${seed}`).toEqual([...base, ...mine.added, ...theirs.added].toSorted());
  }
});
