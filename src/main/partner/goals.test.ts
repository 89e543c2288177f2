import { describe, expect, test, vi } from "vitest";
import type { Effect, ToolOutput } from "../../shared/tools/tool.ts";
import { type GoalState, Goals, notDone } from "./goals.ts";
import { Questions } from "./questions.ts";

const CHAT = { projectId: "game-1", threadId: "main" };
const OK: ToolOutput = { ok: true };
const SEEN: ToolOutput = { ok: true, images: [{ path: "a.png", label: "", pixel: false }] };
const found = (problem: object): ToolOutput => ({
  ...SEEN,
  data: { findings: [{ kind: "note", severity: 9 }, problem] },
});

/** What a chat has done when it made these calls, and what it is told when it then wants to finish. */
function after(calls: Calls, game: object) {
  const goals = new Goals();
  goals.note(CHAT, { name: "write_file", effect: "build", output: OK }, 1); // nobody has asked for anything yet
  goals.begin(CHAT, { agent: "partner" }, 10);
  for (const [index, [name, effect, output]] of calls.entries()) goals.note(CHAT, { name, effect, output }, 11 + index);
  const state = goals.get(CHAT) as GoalState;
  return { changes: state.changes, told: notDone(state, { signature: true, inGame: true, ...game }).join("\n") };
}

type Calls = [name: string, effect: Effect, output: ToolOutput][];
const code: Calls[number] = ["write_file", "build", OK];
const play: Calls[number] = ["run_game", "build", SEEN];
const draw: Calls[number] = ["generate_object_images", "costs", OK];
const look: Calls[number] = ["view_object", "read", SEEN];
const hears: Calls[number] = ["wait_for_art", "read", { ok: true, text: "Made 1 image.\nNothing is being made now." }];

test.each<[string, Calls, object, number, string]>([
  ["reads", [["find", "read", OK]], {}, 0, ""],
  ["fails to write", [["write_file", "build", { ok: false, error: "no" }]], {}, 0, ""],
  ["writes code", [code], {}, 1, "haven't played it since"],
  ["writes code and plays", [code, play], {}, 1, ""],
  ["plays, then changes the project", [play, ["configure_project", "build", OK]], {}, 1, "haven't played it since"],
  ["breaks the game", [code, ["run_game", "build", found({ kind: "problem", severity: 3 })]], {}, 1, "breaks the game"],
  ["finds a lesser problem", [code, ["run_game", "build", found({ kind: "problem" })]], {}, 1, ""],
  ["has no signature", [code, play], { signature: false }, 1, "no signature"],
  ["draws and looks", [draw, look], {}, 1, "haven't seen it in the game"],
  ["draws and looks, without a game", [draw, look], { inGame: false }, 1, ""],
  ["hears of finished art", [hears], { inGame: false }, 0, "haven't looked at it"],
  ["has its question answered", [["ask_user", "read", { ok: true, text: "The user answered: blue" }]], {}, 1, ""],
])("a chat that %s", (_, calls, game, changes, told) => {
  const done = after(calls, game);
  expect(done.changes).toBe(changes);
  if (told)
    expect(done.told).toMatch(new RegExp(`^.*${told}.*$`)); // one line
  else expect(done.told).toBe("");
});

describe("a question", () => {
  test("is answered once; a newer one, a stop and a caller that is gone end it", async () => {
    const questions = new Questions();
    const gone = new AbortController();
    const first = questions.ask(CHAT);
    const second = questions.ask(CHAT);
    expect(await first).toEqual({ answered: false, why: "stopped" });
    expect(questions.answer({ ...CHAT, threadId: "levels" }, "no")).toBe(false);
    expect(questions.answer(CHAT, "blue")).toBe(true);
    expect(questions.answer(CHAT, "red")).toBe(false);
    expect(await second).toEqual({ answered: true, text: "blue" });
    const third = questions.ask(CHAT, gone.signal);
    gone.abort();
    expect(await third).toEqual({ answered: false, why: "stopped" });
    expect(await questions.ask(CHAT, gone.signal)).toEqual({ answered: false, why: "stopped" });
    expect(questions.isWaiting(CHAT)).toBe(false);
  });

  test("that nobody answers in time lets the agent go on, and still waits for the user's next message", async () => {
    vi.useFakeTimers();
    const questions = new Questions();
    const asked = questions.ask(CHAT);
    await vi.advanceTimersByTimeAsync(14 * 60_000);
    expect(await asked).toEqual({ answered: false, why: "timeout" });
    expect(questions.isWaiting(CHAT)).toBe(true);
    questions.clear(CHAT);
    expect(questions.isWaiting(CHAT)).toBe(false);
    vi.useRealTimers();
  });
});
