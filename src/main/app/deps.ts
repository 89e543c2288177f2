import type { WindowBridge } from "../bridge/window-bridge.ts";
import type { AgentRuns } from "../chats/agent-runs.ts";
import type { Approvals } from "../chats/approvals.ts";
import type { EngineRun } from "../engines/run.ts";
import type { ProjectStore } from "../games/project-store.ts";
import type { Builds } from "../godot/builds/builds.ts";
import type { GodotEngine } from "../godot/engine/engine.ts";
import type { PicturePool } from "../imaging/pool.ts";
import type { McpHost } from "../mcp/host.ts";
import type { Replies } from "../partner/replies.ts";
import type { Wiki } from "../partner/wiki.ts";
import type { Reports } from "../reports/reports.ts";
import type { OpenSessions } from "../session/open-sessions.ts";
import type { Settings } from "../settings/settings.ts";
import type { Updates } from "../updates/updates.ts";
import type { AppPaths } from "./paths.ts";

/** What start-up makes once and hands to every module that answers the window. */
export type Deps = {
  paths: AppPaths;
  settings: Settings;
  store: ProjectStore;
  sessions: OpenSessions;
  approvals: Approvals;
  bridge: WindowBridge;
  /** Brings the window to the front. Fails when it is closing. */
  showWindow(): Promise<unknown>;
  /** Has the window save and show home. Gives what couldn't be saved; then the game stays on screen. */
  leaveGame(): Promise<string[]>;
  quit(options?: { andStartAgain?: boolean }): Promise<void>;
  reports: Reports;
  updates: Updates;
  /** All work on pictures runs on its threads. */
  pictures: PicturePool;
  /** The game engine, and what the open games' projects are built and played with. */
  godot: GodotEngine;
  builds: Builds;
  /** Where AI agents reach the studio's tools. */
  mcp: McpHost;
  /** The chats' agents, and the replies they are giving, with all that belongs to these. */
  chatRuns: AgentRuns<EngineRun>;
  replies: Replies;
  wiki: Wiki;
  /** The game that the window shows. */
  games: { window: string | null };
};
