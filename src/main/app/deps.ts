import type { WindowBridge } from "../bridge/window-bridge.ts";
import type { Approvals } from "../chats/approvals.ts";
import type { ProjectStore } from "../games/project-store.ts";
import type { PicturePool } from "../imaging/pool.ts";
import type { OpenSessions } from "../session/open-sessions.ts";
import type { Settings } from "../settings/settings.ts";
import type { AppPaths } from "./paths.ts";

/** What start-up makes once and hands to every module that answers the window. */
export type Deps = {
  paths: AppPaths;
  settings: Settings;
  store: ProjectStore;
  sessions: OpenSessions;
  approvals: Approvals;
  bridge: WindowBridge;
  /** All work on pictures runs on its threads. */
  pictures: PicturePool;
  /** The game that the window shows, and the one that AI apps work on. */
  games: { window: string | null; mcp: string | null };
};
