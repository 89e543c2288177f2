/*
 * Runs one hand-made ledger through afterTakingOver and then afterCutShort, checking that a text
 * written here over the account's isn't taken as agreed on.
 */
import { expect, test } from "vitest";
import { hashText } from "../../shared/entities/canonical.ts";
import { afterCutShort, afterTakingOver } from "./catch-up.ts";

test("what was written over the account's newest text stays news, also when the studio was killed in between", () => {
  const [old, theirs, mine] = ['"Old"', '"Theirs"', '"Mine, over theirs"'].map(hashText) as [string, string, string];
  const cut = { game: "g_1", server: "", rev: 1, entities: { title: old }, files: {}, seen: {} };
  const here = { title: mine };
  // Title differs from the old hash, so the account's change counts as taken over: rev becomes 2
  // and entities.title the hash of theirs.
  const state = afterTakingOver({ ...cut, next: { rev: 2, entities: { title: theirs } } }, here);
  // It was sent, and never got there: the account still has what it had.
  const changes = state.rev < 2 ? [{ key: "title", json: '"Theirs"' }] : [];
  const answer = { rev: 2, changes, files: [], conflicts: undefined };
  const next = afterCutShort({ ...state, underway: { title: mine } }, here, new Map(), answer);
  expect(next.entities.title).not.toBe(mine);
});
