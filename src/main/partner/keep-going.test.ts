/*
 * Plays an agent's turns through nextChatStep to see when a chat goes on, ends or is stopped as
 * stuck, then checks the reminder sent between turns and the sentences made of errors.
 */
import { expect, test } from "vitest";
import { ModelCallError } from "../models/problems.ts";
import { describeError, keepGoingText, nextChatStep } from "./keep-going.ts";

/** "C" for a turn that changed something, "-" for one that didn't; behind it "u" when the user said something, "d" or "?". */
function after(turns: string): string {
  // Stands in for the loop around nextChatStep, which keeps no count itself: the idle count comes
  // back with each step, the turns are counted here, and hasWorked stays true after the first
  // change.
  let [idle, continues, hasWorked] = [0, 0, false];
  for (const [, changed, more] of turns.matchAll(/([C-])([ud?]?)/g)) {
    hasWorked ||= changed === "C";
    const step = nextChatStep({
      done: more === "d",
      waitingOnUser: more === "?",
      changed: changed === "C",
      hasWorked,
      continues,
      idle,
      inbox: more === "u" ? 1 : 0,
    });
    if (!step.go) return step.stuck ?? "done";
    idle = step.idle;
    continues++;
  }
  return "goes on";
}

// Words alone end a chat that has changed nothing yet. After a change, three idle turns in a row
// stop it; in "C--u--" the user's message breaks the row, so the four idle turns don't add up.
test.each([
  ["answers in words", "-", "done"],
  ["answers in words what the user adds", "-u-", "done"],
  ["changes something and doesn't finish", "C", "goes on"],
  ["finishes", "CC-d", "done"],
  ["waits for the user", "C-?", "done"],
  ["has nothing more to change", "C---", "Stopped: 3 turns in a row changed nothing."],
  ["changes something now and then", "C--C--", "goes on"],
  ["is told something in between", "C--u--", "goes on"],
  ["never finishes", "C".repeat(41), "Stopped after 40 turns: send a message to carry on."],
])("an agent that %s", (_, turns, outcome) => {
  expect(after(turns)).toBe(outcome);
});

test("the agent is reminded of what was asked, in short", () => {
  const text = keepGoingText(`Make\n\na ${"very ".repeat(200)}large wolf`);
  expect(text).toMatch(/^\(From Plumora Engine, not the user\.\) .*"Make a very .*…"\. Keep going/);
  expect(text.length).toBeLessThan(1000);
  // Each fox is two UTF-16 units, and encodeURIComponent throws on a lone one, so a cut through
  // the middle would fail here.
  expect(() => encodeURIComponent(keepGoingText("🦊".repeat(600)))).not.toThrow(); // half an emoji is no text
});

test.each<[unknown, string]>([
  [new DOMException("This operation was aborted", "AbortError"), "Stopped."],
  [new ModelCallError(402, "", "chat"), "Out of credits."],
  [Object.assign(new Error("x"), { statusCode: 429 }), "too many requests"],
  ["a text", "Something went wrong"],
  [Object.assign(new Error("ENOSPC: no space"), { code: "ENOSPC" }), "The disk is full."],
  [new Error("Claude isn't installed."), "Claude isn't installed."],
])("%s is told as a sentence", (error, sentence) => {
  expect(describeError(error)).toContain(sentence);
});
