/*
 * Covers what closing the window does with work that isn't saved, with the bridge and parts of the
 * browser stubbed.
 */
import { expect, test, vi } from "vitest";
import { keepUnsaved } from "../window/saving.ts";
import { questions } from "../window/telling.ts";
import { beforeClose, mayClose } from "./closing.ts";

test("an edit that a hanging disk never answers doesn't keep the question away", async () => {
  vi.stubGlobal("document", { activeElement: null });
  const lost = { id: "fox", title: "Fox", reason: "The disk doesn't answer." };
  vi.stubGlobal("plumora", { projects: { unsaved: async () => [lost] } });
  // This promise never settles, so `beforeClose` gets past it only by the one-second limit in
  // `saveInTime`, and then returns the games' reasons alone.
  const saved = keepUnsaved(() => new Promise(() => {}));
  expect(await beforeClose()).toEqual(["Fox: The disk doesn't answer."]);
  saved();
});

test("the question at the window's end goes with what it was about, and lets the window close", async () => {
  vi.useFakeTimers();
  const left = [{ id: "fox", title: "Fox", reason: "Still being made: Lamp." }];
  vi.stubGlobal("plumora", { projects: { unsaved: async () => left } });
  const answer = mayClose(["Fox: Still being made: Lamp."]);
  // The question is looked at again about every second. It outlasts five seconds while the game is
  // listed, then answers itself once the list is empty.
  await vi.advanceTimersByTimeAsync(5000);
  expect(questions.getState()?.ask.lines).toHaveLength(1);
  left.pop();
  await vi.advanceTimersByTimeAsync(2000);
  expect([await answer, questions.getState()]).toEqual([true, null]);
  vi.useRealTimers();
});
