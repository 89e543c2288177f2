/*
 * Checks undo and redo on a real OpenGame by comparing the whole design before and after. The two
 * helpers pick a step out of the history that the game reports, and the tests hand its id to the
 * undo and redo of the same game. One test mixes edits of three writers with key presses, the
 * other goes down a long row of edits and up again.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import type { EditOrigin } from "../../shared/history.ts";
import { numbers } from "../../shared/testing/random.ts";
import { AI, OpenGame, put, remove, USER } from "./testing/open-game.ts";

let game: OpenGame;
beforeEach(async () => {
  game = await OpenGame.create(...[..."abcdef"].map((id) => put(id)));
});
afterEach(() => game.delete());

/** What the undo key takes back, going by what the window knows of the history. */
const newest = () =>
  game.changes.state().history.find(({ items, undone, author }) => items > undone && author.kind !== "system")?.id;

/** What the redo key brings back. */
function latestUndone(): string | undefined {
  const { history } = game.changes.state();
  // Goes through the undo entries in list order and takes the first whose target still counts as
  // undone.
  return history.flatMap(({ undoOf }) => history.filter(({ id, undone }) => id === undoOf && undone > 0))[0]?.id;
}

test("while three write at once, undo takes back the newest step and redo brings it back, without a question", async () => {
  const pick = numbers(1);
  let [turn, presses] = [1, 0];
  while (presses < 100) {
    const partner: EditOrigin = { author: { kind: "agent", agent: "partner", threadId: "main" }, turn };
    const origin = [USER, AI, partner][pick(3)] as EditOrigin;
    // The game starts with a to f, so g and h are missing until a put makes them.
    const id = "abcdefgh"[pick(8)] as string;
    // Of ten, 0 removes, 1 to 5 put, 6 closes the partner's turn, and the rest press undo.
    const action = pick(10);
    if (action === 0) game.edit(origin, remove(id));
    else if (action < 6)
      game.edit(origin, put(id, { description: `${pick(1000)}` }, pick(3) === 0 ? pick(8) : undefined));
    else if (action === 6) game.changes.closeFor({ ...partner, turn: turn++ });
    else {
      const step = newest();
      // Rounds with nothing to undo don't count, so 100 undos really happen.
      if (!step) continue;
      presses++;
      const found = game.design;
      expect(await game.changes.undo(step)).toEqual({ ok: true, conflicts: [], warnings: [] });
      if (pick(2) === 0) continue;
      expect(await game.changes.redo(step)).toEqual({ ok: true, conflicts: [] });
      expect(game.design).toEqual(found);
    }
  }
});

test("the keys go all the way back and forth again, however many steps that makes", async () => {
  const start = game.design;
  for (let n = 0; n < 30; n++) game.edit(USER, put("abc"[n % 3] as string, { description: `${n}` }));
  const end = game.design;
  // The step is looked up anew each time, as the undo before it changed the history.
  for (let n = 0; n < 30; n++) await game.changes.undo(newest() ?? "");
  expect(game.design).toEqual(start);
  for (let n = 0; n < 30; n++) await game.changes.redo(latestUndone() ?? "");
  expect(game.design).toEqual(end);
});
