/*
 * Takes one game's design sync through its states, from an edit of the document to the settings an
 * agent changes. Before a test, a small studio opens the game "light" with agents installed in a
 * temporary folder; the setting is "ask", so no run begins by itself. The tests write into the
 * document, plan what the agent will say, start a run and read the outcome from the sync's state.
 * A plan has to stand before the run that uses it.
 */
import { existsSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Agents, installAgents } from "../../../test/agent/install.ts";
import { emptyDesign } from "../../shared/design/load.ts";
import type { DesignSyncState } from "../../shared/games.ts";
import { type SmallStudio, smallStudio } from "../handlers/testing/small-studio.ts";
import type { ProjectSession } from "../session/project-session.ts";
import {
  type DesignSync,
  designSyncAutomatic,
  designSyncOf,
  designSyncPossible,
  stopDesignSyncs,
} from "./design-sync.ts";
import { parseSyncReply } from "./sync-task.ts";

let folder: string;
let agents: Agents;
let studio: SmallStudio;
let game: ProjectSession;
let sync: DesignSync;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "sync-"));
  agents = await installAgents(folder);
  for (const [name, value] of Object.entries({ ...agents.env, HOME: folder })) vi.stubEnv(name, value);
  studio = await smallStudio({ light: emptyDesign() });
  // Gives a port from 46000 to 46999, so that test processes side by side seldom want the same
  // one: process 12345 takes 46345.
  await studio.deps.mcp.start(46_000 + (process.pid % 1000));
  await studio.deps.settings.setDesignSync("ask");
  game = await studio.deps.sessions.session("light");
  sync = designSyncOf(game) as DesignSync;
});
afterEach(async () => {
  // Real timers come back before anything is awaited, since a faked setTimeout fires only when a
  // test advances it.
  vi.useRealTimers();
  await studio[Symbol.asyncDispose]();
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 50 });
});

const write = (body: string) => game.edit({ type: "section.upsert", id: "s_game", title: "The game", body });
const become = (state: DesignSyncState["state"]) => expect.poll(() => sync.state?.state).toBe(state);
/**
 * The note is the line before the heading, and of the four questions the first three are kept,
 * whichever bullet they have.
 */
const REPLY = "I looked.\n\nSet the camera.\n**Questions:**\n- How is it won?\n* Who plays?\n- Why?\n- When?";

test("the settings follow the document when the user wants it, by one run at a time", async () => {
  await sync.runDesignSync();
  expect(sync.state).toMatchObject({ state: "done", note: "Nothing written yet." });
  // A new node leaves the concept as it was, so the sync stays "done".
  await game.edit({ type: "node.add", node: { name: "Keeper" } });
  expect(sync.state?.state).toBe("done");
  await write("A lighthouse.");
  expect(sync.state?.state).toBe("waiting");
  await sync.leftDesign(); // only in automatic mode

  await agents.plan(
    { call: "write_mechanic", input: { name: "Light", description: "Turns." } }, // without a story: that is for chats
    { say: "Set. ", goesOn: true },
    { say: REPLY },
  );
  // The second call finds the first one running and just asks for another run. That one finds the
  // document equal to what was synced and ends without an agent, so one message is heard below.
  await Promise.all([sync.runDesignSync(), sync.runDesignSync()]);
  await become("done");
  expect(game.state().designSync).toEqual({
    state: "done",
    at: expect.any(String),
    note: "Set the camera.",
    questions: ["How is it won?", "Who plays?", "Why?"],
  });
  expect(game.design.mechanics.map(({ name }) => name)).toEqual(["Light"]);
  const heard = await agents.heard();
  expect(heard).toHaveLength(1);
  expect(heard[0]?.text).toContain("- Signature: The one or two things");
});

test("a change during a run, a failure and a missing agent leave something to do", async () => {
  await write("A lighthouse.");
  await agents.plan({ say: "One moment. ", goesOn: true }, { say: "Nothing to change.\nQuestions: none", wait: 300 });
  const running = sync.runDesignSync();
  // Comes while the agent still waits its 300 ms. The run took its copy of the document before
  // this, so it ends as "waiting", and the next run finds a text that differs from the synced one.
  await write("Two lighthouses.");
  await running;
  expect(sync.state).toMatchObject({ state: "waiting", note: "Nothing to change.", questions: [] });
  await agents.plan({ fail: "No more today." });
  await sync.runDesignSync();
  expect(sync.state).toMatchObject({ state: "failed", note: "No more today." });
  vi.stubEnv("PATH", "/nowhere");
  await sync.runDesignSync();
  expect(sync.state?.note).toMatch(/^Claude Code isn't installed/);
});

test("by itself it begins when the user has left the document, or has written nothing for five minutes", async () => {
  await write("A lighthouse.");
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const run = vi.spyOn(sync, "runDesignSync").mockResolvedValue();
  await studio.deps.settings.setDesignSync("auto");
  await designSyncAutomatic(studio.deps);
  vi.advanceTimersByTime(4 * 60_000);
  await write("A tall lighthouse.");
  // Eight minutes after the first write but four after the second, which started the delay of five
  // anew; the next minute completes it.
  vi.advanceTimersByTime(4 * 60_000);
  expect(run).not.toHaveBeenCalled();
  vi.advanceTimersByTime(60_000);
  expect(run).toHaveBeenCalledTimes(1);
  // The mocked run left the state at "waiting", so leaving the document asks for one more.
  await sync.leftDesign();
  expect(run).toHaveBeenCalledTimes(2);
});

test("what was written while the connection for AIs was off has its turn once it is on", async () => {
  const { url } = studio.deps.mcp;
  await studio.deps.mcp.stop();
  await write("A lighthouse.");
  expect(sync.state?.state).toBe("off");
  const starting = studio.deps.mcp.start(Number(new URL(url ?? "").port));
  await designSyncPossible(studio.deps); // a start can take a minute, and counts as on
  expect(sync.state).toEqual({ state: "waiting" });
  await starting;
});

test.each([
  { name: "a game that closes", ends: () => studio.deps.sessions.close("light"), state: "failed" as const },
  {
    name: "the user, who turns the connection off,",
    async ends() {
      // The connection goes first: the aborted run then looks for a reason and finds it off. When
      // the game closes it is still on, so that run counts as failed.
      await studio.deps.mcp.stop();
      await stopDesignSyncs(studio.deps);
    },
    state: "off" as const,
  },
])("$name ends its run", async ({ ends, state }) => {
  await write("A lighthouse.");
  await agents.plan({ say: "Slow. ", goesOn: true }, { say: "Too slow.", wait: 60_000 });
  void sync.runDesignSync();
  // Waits until the agent has its message, so that a turn under way is ended and not its
  // preparations.
  await expect.poll(() => agents.heard()).toHaveLength(1);
  await ends();
  await become(state);
});

test("a game that closes as a run begins is written in no more", async () => {
  await write("A lighthouse.");
  void sync.runDesignSync();
  // Nothing is awaited between the two calls, so the run is stopped before its agent starts.
  // Leaving waits for the run to give up, and nothing may lay the folder out again after the
  // removal.
  await sync.leave();
  await rm(game.dir, { recursive: true });
  await become("failed");
  expect(existsSync(game.dir)).toBe(false);
});

test.each([
  ["", { note: "Done.", questions: [] }],
  ["Changed it.\nIn full.", { note: "In full.", questions: [] }],
  ["Nothing to change.\nQuestions: none", { note: "Nothing to change.", questions: [] }],
])("the reply %j is read as %j", (text, read) => {
  expect(parseSyncReply(text)).toEqual(read);
});
