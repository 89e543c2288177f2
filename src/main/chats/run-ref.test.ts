/*
 * Checks that a game's id and a thread's come back unchanged from a header, and that malformed
 * headers give null.
 */
import { expect, test } from "vitest";
import { isChat, runHeader, runOf } from "./run-ref.ts";

test("a run's header names its game, and a chat thread or a purpose", () => {
  for (const [threadId, chat] of [
    ["main", true],
    ["t_mjx0a1b2c3d4e5", true],
    ["sync", false],
  ] as const) {
    const run = runOf(runHeader("game-2026-01-02-1", threadId));
    expect(run).toEqual({ projectId: "game-2026-01-02-1", threadId });
    expect(run && isChat(run)).toBe(chat);
  }
});

// The last slash splits, so "../a/main" gives "../a" as the game's id.
test.each([undefined, ["a/main"], "", "main", "/main", "a/", "Game/main", "game-1/Main", "../a/main", "a/main\n"])(
  "%j is no run's header",
  (header) => expect(runOf(header)).toBeNull(),
);
