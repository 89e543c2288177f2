/*
 * Checks how Markdown is boiled down to a short plain excerpt, that huge texts with unclosed marks
 * stay quick, and which concept section becomes the pitch.
 */
import { expect, test } from "vitest";
import { smallGame } from "../edits/testing/small-game.ts";
import { pitchOf, plain } from "./pitch.ts";

// With a limit of 20, a sentence end must lie past index 10. In "One two three. Four" it is at 13,
// so the cut falls there; in "One. Two" it is at 3, so whole words and an ellipsis are used.
test.each([
  [
    "emphasis leaves no gaps",
    "You are **Wren**, the `last` _keeper_. Use snake_case, 2 * 3",
    99,
    "You are Wren, the last keeper. Use snake case, 2 3",
  ],
  ["other marks become spaces", "# The sea\n> gives [back](https://a.b)\n- what", 99, "The sea gives back - what"],
  ["cut at a sentence that ends late enough", "One two three. Four five six seven", 20, "One two three."],
  ["else at a word", "One. Two three four five six seven", 20, "One. Two three four…"],
  ["anywhere where there are no blanks", "霧の深い海に立つ灯台で番人が", 8, "霧の深い海に立つ…"],
  ["at a sentence without a blank after it", "番人が毎晩あかりをともす。霧の深い海", 15, "番人が毎晩あかりをともす。"],
])("%s", (_, text, max, expected) => expect(plain(text, max)).toBe(expected));

test.each(["**a ", "[", "`"])("a book of %j doesn't hold up the list of games", (mark) => {
  const since = performance.now();
  // The longest of these has 2,000,000 characters, of which only the first 10,000 reach the
  // patterns.
  plain(mark.repeat(500_000), 240);
  expect(performance.now() - since).toBeLessThan(5000); // it took minutes
});

test("a game's pitch is its first section that says anything", () => {
  const [pitch, world] = smallGame.concept.map((section) => ({ ...section }));
  if (!pitch || !world) throw new Error("no sections");
  // A body of blanks counts as empty, so the second section is taken.
  expect(pitchOf({ ...smallGame, concept: [{ ...pitch, body: " \n" }, world] })).toBe("A town on a cliff.");
  expect(pitchOf({ ...smallGame, concept: [] })).toBe("");
});
