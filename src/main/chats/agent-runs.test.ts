import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type AgentRun, AgentRuns, isChat, type RunOptions, runHeader, runOf } from "./agent-runs.ts";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** An agent without a process: it has a conversation once it was spoken to. */
class Agent implements AgentRun {
  readonly options: RunOptions;
  sessionId: string | undefined;
  dead = false;
  busy = false;
  lastUsed = Date.now();
  heard: string[] = [];

  constructor(options: RunOptions) {
    this.options = options;
    // A resumed conversation counts as reached from the start, so a successor can carry it on.
    this.sessionId = options.resume;
  }

  steer({ text }: { text: string }): boolean {
    if (this.busy) this.heard.push(text);
    return this.busy;
  }

  close(): void {
    this.dead = true;
  }
}

const start = (options: RunOptions) => new Agent(options);
const OPTIONS: RunOptions = {
  engine: "claude",
  exe: "/bin/claude",
  cwd: "/games/a/.plumora/claude",
  systemFile: "/games/a/.plumora/claude/system.md",
  mcp: { url: "http://127.0.0.1:1/mcp", token: "t" },
  model: "one",
};

test("a chat keeps its run while the options stay the same, whatever conversation they name", () => {
  const runs = new AgentRuns(start);
  const run = runs.get("a::main", OPTIONS);
  // The copied mcp shows that its fields are compared and not the object; resume is left out of
  // the comparison.
  expect(runs.get("a::main", { ...OPTIONS, mcp: { ...OPTIONS.mcp }, resume: "older" })).toBe(run);
  expect(runs.get("a::levels", OPTIONS)).not.toBe(run);
});

// Each row gives the changed options, the conversation that the first run reached, and the one its
// successor must resume. "saved" is what the caller asks for, and it counts when the first run
// reached none or ran on another engine.
test.each<[string, Partial<RunOptions>, string | undefined, string]>([
  ["another model carries the conversation on", { model: "two" }, "reached", "reached"],
  ["another token too", { mcp: { ...OPTIONS.mcp, token: "u" } }, "reached", "reached"],
  ["a run that wasn't spoken to has none to carry on", { model: "two" }, undefined, "saved"],
  ["another engine doesn't know it", { engine: "codex" }, "reached", "saved"],
])("a run is closed before its successor starts: %s", (_, change, reached, resumed) => {
  const started: Agent[] = [];
  const runs = new AgentRuns((options) => {
    // Holds for the first run too, as nothing has started yet; for the second it fails unless get
    // closes the old run before it calls start.
    expect(started.every(({ dead }) => dead)).toBe(true);
    started.push(start(options));
    return started.at(-1) as Agent;
  });
  runs.get("a::main", OPTIONS).sessionId = reached;
  expect(runs.get("a::main", { ...OPTIONS, ...change, resume: "saved" }).options).toEqual({
    ...OPTIONS,
    ...change,
    resume: resumed,
  });
  expect(started).toHaveLength(2);
});

test("a run that died is replaced and its conversation goes on", () => {
  const runs = new AgentRuns(start);
  const run = runs.get("a::main", OPTIONS);
  // A dead run stays in the map until a sweep or the next get, which still reads its sessionId.
  Object.assign(run, { dead: true, sessionId: "reached" });
  expect(runs.get("a::main", OPTIONS)).toMatchObject({ dead: false, sessionId: "reached" });
});

test("idle runs end after 20 minutes, busy ones never", () => {
  const runs = new AgentRuns(start);
  const [idle, busy] = [runs.get("a::main", OPTIONS), runs.get("a::levels", OPTIONS)];
  busy.busy = true;
  // The sweep at minute 20 finds lastUsed exactly at the limit, and only an earlier time counts as
  // idle; the sweep at minute 21 closes the run.
  vi.advanceTimersByTime(20 * 60_000);
  expect(idle.dead).toBe(false);
  vi.advanceTimersByTime(60_000);
  expect([idle.dead, busy.dead]).toEqual([true, false]);
  expect(runs.steer("a::levels", { text: "and a cat" })).toBe(true);
  expect(busy.heard).toEqual(["and a cat"]);
  // The sweep has also removed the run from the map, so there is none to take the message.
  expect(runs.steer("a::main", { text: "and a cat" })).toBe(false);
});

test("a game's own runs end before its folder goes", () => {
  const runs = new AgentRuns(start);
  const a = runs.get("a::main", OPTIONS);
  // Its folder begins with the same letters as /games/a, which must not be enough: the comparison
  // includes the separator after the game's folder.
  const ab = runs.get("ab::main", { ...OPTIONS, cwd: "/games/ab/.plumora/claude" });
  // Needs no await here: the runs are closed before closeIn first waits, and these have no ended
  // to wait for.
  runs.closeIn("/games/a");
  expect([a.dead, ab.dead]).toEqual([true, false]);
  runs.closeAll();
  expect(ab.dead).toBe(true);
});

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

// The header is split at its last slash, so "../a/main" gives the game "../a", and "main" without
// a slash gives an empty one. The array fails for not being a string, and the last row because a
// line break after the thread's name doesn't match.
test.each([undefined, ["a/main"], "", "main", "/main", "a/", "Game/main", "game-1/Main", "../a/main", "a/main\n"])(
  "%j is no run's header",
  (header) => expect(runOf(header)).toBeNull(),
);
