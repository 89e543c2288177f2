/*
 * Sets up the main process's services around a fresh temporary folder, so that a test can call
 * tools against game files on disk. The games are written first, then settings, builds and
 * sessions are made over that folder and gathered in one object that tool calls receive. What is
 * pushed to the window lands in a list that the test can read. Disposing of the studio deletes the
 * folder, so nothing may use it afterwards.
 */
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Design } from "../../../shared/design/design.ts";
import { specByName } from "../../../shared/tools/catalog.ts";
import type { ToolOutput } from "../../../shared/tools/tool.ts";
import type { Deps } from "../../app/deps.ts";
import { keepArt, workshopOf } from "../../art/keep-art.ts";
import { WindowBridge } from "../../bridge/window-bridge.ts";
import { AgentRuns, type RunRef } from "../../chats/agent-runs.ts";
import { Approvals } from "../../chats/approvals.ts";
import { startRun } from "../../engines/agents.ts";
import { writeJson } from "../../games/files.ts";
import { dataPath } from "../../games/game-folder.ts";
import { ProjectStore } from "../../games/project-store.ts";
import { Builds } from "../../godot/builds/builds.ts";
import type { GodotInstall } from "../../godot/engine/godot-install.ts";
import { picturesHere } from "../../imaging/testing/pictures-here.ts";
import { mcpWithTools } from "../../mcp/connection.ts";
import { keepChats } from "../../partner/chats.ts";
import { keepInStep } from "../../partner/design-sync.ts";
import { Goal } from "../../partner/goals.ts";
import { Replies, Reply } from "../../partner/replies.ts";
import { accountWiki } from "../../partner/wiki.ts";
import { OpenSessions } from "../../session/open-sessions.ts";
import { together } from "../../session/project-session.ts";
import { Settings } from "../../settings/settings.ts";
import { callTool } from "../call/tool-call.ts";
import type { McpCaller } from "../handler.ts";

/** The keychain of a computer on which every secret is safe. */
const KEYCHAIN = {
  // Encrypting here is only the change from text to UTF-8 bytes and back, so a stored secret reads
  // the same again without the system's keychain.
  open: async () => ({
    encrypt: (text: string) => Buffer.from(text),
    decrypt: (bytes: Buffer) => bytes.toString(),
  }),
};

export type SmallStudio = AsyncDisposable & {
  deps: Deps;
  /** What the window was told, by channel. */
  pushed: [channel: string, value: unknown][];
  /** Calls a tool as an AI app does. Without another caller, it is always the same one. */
  call(tool: string, input?: object, caller?: McpCaller, signal?: AbortSignal): Promise<ToolOutput>;
  /** A reply that a chat's agent is giving, and what it works on. */
  reply(run: RunRef, title?: string): Reply & { goal: Goal };
};

/** What whoever called a tool reads. */
export const told = (output: ToolOutput) => (output.ok ? (output.text ?? "") : output.error);

/** A studio without a window, with these games in it. The first one is what the window would show. Without an engine, none is built. */
export async function smallStudio(
  games: Record<string, Design> = {},
  { godot }: { godot?: GodotInstall } = {},
): Promise<SmallStudio> {
  const folder = await mkdtemp(join(tmpdir(), "studio-"));
  const projectsDir = join(folder, "games");
  const store = new ProjectStore(() => projectsDir);
  // The games must be on disk before a session opens one. Only design.json is written for each,
  // and recursive makes the parent folders, which a new temporary folder lacks.
  for (const [id, design] of Object.entries(games)) {
    await mkdir(dataPath(store.dir(id)), { recursive: true });
    await writeJson(dataPath(store.dir(id), "design.json"), design);
  }
  const pushed: [string, unknown][] = [];
  const bridge = new WindowBridge();
  bridge.push = (channel, value) => void pushed.push([channel, value]);
  const defaults = { projectsDir, updateChannel: "stable" } as const;
  const settings = await Settings.load(join(folder, "settings.json"), defaults, KEYCHAIN, () => "https://account");
  const builds = new Builds({
    // Throws when a build asks for the engine, not when the studio is made, so tests that build
    // nothing need none.
    async godot() {
      if (!godot) throw new Error("this studio has no game engine");
      return godot;
    },
    runtimeDir: "resources/game",
    version: "1.2.3",
    pictures: picturesHere,
  });
  // Several parts take () => deps, since deps can't be read until this literal is complete: a part
  // that called it while being made would throw a ReferenceError.
  const deps = {
    paths: { userData: folder },
    settings,
    store,
    sessions: new OpenSessions(store, {
      onChange: () => {},
      accompany: together(
        builds.accompany,
        keepArt,
        keepChats(() => deps),
        keepInStep(() => deps),
      ),
      workshop: workshopOf({ settings, pictures: picturesHere, version: "1.2.3", folder }),
    }),
    approvals: new Approvals(() => {}),
    bridge,
    showWindow: async () => {},
    pictures: picturesHere,
    builds,
    mcp: mcpWithTools("1.2.3", () => deps),
    chatRuns: new AgentRuns(startRun),
    replies: new Replies(),
    wiki: accountWiki(async () => null),
    games: { window: Object.keys(games)[0] ?? null },
  } as Deps;
  const app: McpCaller = { name: "Codex" };
  return {
    deps,
    pushed,
    async call(tool, input = {}, caller = app, signal = new AbortController().signal) {
      // Rejects instead of giving a failed output, so a misspelt tool can't pass for a refusal
      // that a test expects.
      if (!specByName(tool)) throw new Error(`there is no tool ${tool}`);
      return callTool(deps, tool, input, caller, signal);
    },
    reply(run, title) {
      const goal = new Goal({ agent: "partner", threadId: run.threadId, title }, 7);
      // Object.assign adds the goal to the Reply itself, so the test holds the same object that
      // deps.replies is given.
      const reply = Object.assign(new Reply(run, { streamId: "", tell() {} }), { goal });
      // No agent is started for this reply, so an abort has to end it here. The listener is set
      // before the reply is added, so that a stop during the adding is heard too.
      reply.signal.addEventListener("abort", () => reply.end({ type: "end" }));
      void deps.replies.add(reply);
      return reply;
    },
    // The order matters: sessions work on files in the folder, so it goes last.
    async [Symbol.asyncDispose]() {
      await deps.mcp.stop();
      await deps.sessions.closeAll();
      await rm(folder, { recursive: true, force: true });
    },
  };
}
