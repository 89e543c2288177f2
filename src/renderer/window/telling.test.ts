/*
 * Checks on a mocked clock when failures gather in the one notice on screen and when a new one
 * replaces them.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { failureTeller, notices } from "./telling.ts";

beforeEach(() => {
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

test("what fails at the same time can all be read, and what fails later stands alone", () => {
  const tell = failureTeller();
  tell("Heart · idle: no credits");
  expect(notices.getState()?.text).toBe("Heart · idle: no credits");
  vi.advanceTimersByTime(600);
  tell("Wolf · walk: no credits");
  vi.advanceTimersByTime(600);
  // This comes 1200 ms after the first failure but 600 after the second: each failure starts the
  // 1000 ms anew.
  tell("Owl · concept: no credits");
  expect(notices.getState()?.text.split("\n")).toHaveLength(3);
  vi.advanceTimersByTime(3000);
  tell("Hare · concept: no answer");
  expect(notices.getState()).toMatchObject({ text: "Hare · concept: no answer", tone: "warn" });
});
