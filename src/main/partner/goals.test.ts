/*
 * Checks when a chat may end its reply: what counts as a change, and what is still asked of the
 * agent. Calls are noted on a Goal, which keeps the times of the last code, play, art and look,
 * and notDone compares those times. The picture cases go through a Reply, which marks the goal
 * when something was made. The question tests stand apart and follow one Questions object through
 * answers, replacement, abort and timeout.
 */
import { describe, expect, test, vi } from "vitest";
import type { Effect, ToolOutput } from "../../shared/tools/tool.ts";
import type { Making } from "../chats/approvals.ts";
import { Goal, notDone } from "./goals.ts";
import { Questions } from "./questions.ts";
import { Reply } from "./replies.ts";

const OK: ToolOutput = { ok: true };
const SEEN: ToolOutput = { ok: true, images: [{ path: "a.png", label: "", pixel: false }] };
/**
 * The note of severity 9 must not count, because the worst finding is taken from problems alone. A
 * problem without a severity counts as 2.
 */
const found = (problem: object): ToolOutput => ({
  ...SEEN,
  data: { findings: [{ kind: "note", severity: 9 }, problem] },
});

/** What a chat has done when it made these calls, and what it is told when it then wants to finish. */
function after(calls: Calls, game: object) {
  const goal = new Goal({ agent: "partner", threadId: "main" });
  // Each call gets a later time, from 11 on. The order of the calls is what matters, and a time of
  // 0 would read as no code written at all.
  for (const [index, [name, effect, output]] of calls.entries()) goal.note({ name, effect, output }, 11 + index);
  return { changes: goal.changes, told: notDone(goal, { signature: true, inGame: true, ...game }).join("\n") };
}

type Calls = [name: string, effect: Effect, output: ToolOutput][];
/**
 * The effect "build" doesn't count as a change; the tool's name does that here.
 */
const code: Calls[number] = ["write_file", "build", OK];
const play: Calls[number] = ["run_game", "build", SEEN];

// The number is how many calls count as changes, the text what the agent is told. Playing at 11
// and configuring at 12 asks for another run, since 11 is less than 12. An answered question
// counts although its effect is "read".
test.each<[string, Calls, object, number, string]>([
  ["reads", [["find", "read", OK]], {}, 0, ""],
  ["fails to write", [["write_file", "build", { ok: false, error: "no" }]], {}, 0, ""],
  ["writes code", [code], {}, 1, "haven't played it since"],
  ["writes code and plays", [code, play], {}, 1, ""],
  ["plays, then changes the project", [play, ["configure_project", "build", OK]], {}, 1, "haven't played it since"],
  ["breaks the game", [code, ["run_game", "build", found({ kind: "problem", severity: 3 })]], {}, 1, "breaks the game"],
  ["finds a lesser problem", [code, ["run_game", "build", found({ kind: "problem" })]], {}, 1, ""],
  ["has no signature", [code, play], { signature: false }, 1, "no signature"],
  ["has its question answered", [["ask_user", "read", { ok: true, text: "The user answered: blue" }]], {}, 1, ""],
])("a chat that %s", (_, calls, game, changes, told) => {
  const done = after(calls, game);
  expect(done.changes).toBe(changes);
  if (told)
    expect(done.told).toMatch(new RegExp(`^.*${told}.*$`)); // one line
  else expect(done.told).toBe("");
});

const image = { count: 1, noun: "picture" } as const;

// What is made comes as a list or as a single output. A failed picture and a sound ask for no look
// afterwards.
test.each<[string, Making, object, Record<"alone" | "inGame", string>]>([
  ["a picture", image, [{ ok: true }], { alone: "haven't looked at it", inGame: "haven't seen it in the game" }],
  ["a screenshot of the game", image, { ok: true }, { alone: "haven't looked", inGame: "haven't seen it in the game" }],
  ["a picture that couldn't be drawn", image, [{ ok: false, error: "Out of credits." }], { alone: "", inGame: "" }],
  ["a sound", { count: 1, noun: "sound" }, [{ ok: true }], { alone: "", inGame: "" }],
])("a chat that made %s wants to have looked at what there is", async (_, making, made, told) => {
  const reply = new Reply({ projectId: "game-1", threadId: "main" }, { streamId: "", tell() {} });
  const goal = new Goal({ agent: "partner", threadId: "main" });
  // The goal has to be on the reply before the work is followed, or the picture would not be
  // counted toward it.
  reply.goal = goal;
  await reply.follow(async () => made, making);
  const missing = (inGame: boolean) => notDone(goal, { signature: true, inGame }).join("\n");
  for (const [text, inGame] of [
    [told.alone, false],
    [told.inGame, true],
  ] as const) {
    if (text) expect(missing(inGame)).toContain(text);
    else expect(missing(inGame)).toBe("");
  }
  // Looking at the object is enough outside a game. It holds even within the same millisecond as
  // the making, because a look is missing only when its time is less than the art's. Within the
  // game, a run with pictures would still be needed.
  goal.note({ name: "view_object", effect: "read", output: SEEN });
  expect(missing(false)).toBe("");
});

describe("a question", () => {
  test("is answered once; a newer one and the reply's end take its place", async () => {
    const questions = new Questions();
    const end = new AbortController();
    const first = questions.ask(end.signal);
    // Asking again ends the first question as "stopped", so one answer can't go to both.
    const second = questions.ask(end.signal);
    expect(await first).toEqual({ answered: false, why: "stopped" });
    expect([questions.answer("blue"), questions.answer("red")]).toEqual([true, false]);
    expect(await second).toEqual({ answered: true, text: "blue" });
    const third = questions.ask(end.signal);
    end.abort();
    expect(await third).toEqual({ answered: false, why: "stopped" });
    // A signal that has already aborted ends the question at once, and leaves none open.
    expect(await questions.ask(end.signal)).toEqual({ answered: false, why: "stopped" });
    expect(questions.areOpen).toBe(false);
  });

  test("that nobody answers in time lets the agent go on, and still waits for the user's next message", async () => {
    vi.useFakeTimers();
    const questions = new Questions();
    const asked = questions.ask(new AbortController().signal);
    // The async form also lets promises settle between timers, so the timeout has reached the
    // question when it is awaited. The question stays open after that, until it is cleared.
    await vi.advanceTimersByTimeAsync(14 * 60_000);
    expect(await asked).toEqual({ answered: false, why: "timeout" });
    expect(questions.areOpen).toBe(true);
    questions.clear();
    expect(questions.areOpen).toBe(false);
    vi.useRealTimers();
  });
});
