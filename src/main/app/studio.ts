import { homedir } from "node:os";
import { join } from "node:path";
import { watchWith } from "../account/sync-watch.ts";
import { finishCovers, keepArt, keepCover, workshopOf } from "../art/keep-art.ts";
import { useAccountMotions } from "../art/motions/account-motions.ts";
import { motionLibrary } from "../art/motions/motion-library.ts";
import { answerWindow } from "../bridge/answer-window.ts";
import { tellSettings } from "../bridge/settings.ts";
import { WindowBridge } from "../bridge/window-bridge.ts";
import { trustAsTheSystemDoes } from "../certificates.ts";
import { AgentRuns } from "../chats/agent-runs.ts";
import { Approvals } from "../chats/approvals.ts";
import type { CalledWindow } from "../desktop/call-window.ts";
import type { Listening } from "../desktop/listen.ts";
import { startLocalServer } from "../desktop/local-server.ts";
import { secretStore } from "../desktop/secrets.ts";
import type { OnlyStudio } from "../desktop/single.ts";
import { openWindow, type StudioWindow } from "../desktop/window.ts";
import { startRun } from "../engines/agents.ts";
import { readText } from "../games/files.ts";
import { ProjectStore } from "../games/project-store.ts";
import { moveGamesOut, moveOldGamesFolder } from "../games/upgrade.ts";
import { Builds } from "../godot/builds/builds.ts";
import { GodotEngine } from "../godot/engine/engine.ts";
import { withPreviewControls } from "../godot/project/export-presets.ts";
import { PicturePool } from "../imaging/pool.ts";
import { mcpWithTools, startMcp } from "../mcp/connection.ts";
import { abortAllChats, keepChats } from "../partner/chats.ts";
import { keepInStep } from "../partner/design-sync.ts";
import { Replies } from "../partner/replies.ts";
import { accountWiki } from "../partner/wiki.ts";
import { Reports } from "../reports/reports.ts";
import { OpenSessions } from "../session/open-sessions.ts";
import { together } from "../session/project-session.ts";
import { Settings } from "../settings/settings.ts";
import { Publisher, releaseFeed } from "../updates/releases.ts";
import { Updates, whatsNewOnStart } from "../updates/updates.ts";
import { hasStarted } from "../updates/versions.ts";
import type { Deps } from "./deps.ts";
import { accountServer, projectsDirOverride } from "./environment.ts";
import { type AppPaths, appFolder, appPaths, isPackaged, pageFolder, pictureProgram } from "./paths.ts";
import { leaveGame, mayReload, quitInOrder } from "./quit.ts";

/** What start-up has done before the rest of the studio was loaded. */
export type Started = {
  /** As this copy was published, not as it was built. */
  version: string;
  publisher: unknown;
  userData: string;
  only: OnlyStudio;
  browser: string;
  /** Gets its page and the games from here. */
  listening: Listening;
  called: CalledWindow;
};

/** The studio, from its settings to the end of its window. */
export async function runStudio(started: Started): Promise<void> {
  const { version, publisher, userData, only, browser, listening, called } = started;
  let window: StudioWindow | null = null;
  async function showWindow(): Promise<boolean> {
    await window?.show();
    return window?.visible ?? true; // one that is still opening comes to the front by itself
  }
  only.onSecondStart(showWindow);

  trustAsTheSystemDoes();
  const paths = appPaths(userData);
  const versions = join(userData, "versions");
  const settings = await loadSettings(paths, version);
  const bridge = new WindowBridge();
  const gamesFolder = () => projectsDirOverride() ?? settings.projectsDir;
  const store = new ProjectStore(gamesFolder, join(userData, "listings.json"));
  const pictures = new PicturePool({ script: pictureProgram });
  const godot = new GodotEngine({
    baseDir: paths.godotBase,
    background: paths.background,
    onStatus: (status) => bridge.push("godot:status", status),
  });
  const builds = new Builds({ godot: () => godot.ensure(), runtimeDir: paths.runtimeDir, version, pictures });
  const sessions = new OpenSessions(store, {
    onChange: (state) => bridge.push("project:changed", state),
    accompany: together(
      builds.accompany,
      keepArt,
      watchWith(() => settings.account(), join(userData, "ledgers.json")),
      keepChats(() => deps),
      keepInStep(() => deps),
    ),
    accompanyReadOnly: together(
      keepCover,
      keepChats(() => deps),
    ),
    workshop: workshopOf({ settings, pictures, version, folder: join(userData, "questions") }),
  });
  let opened: (window: StudioWindow) => void = () => {};
  const openedWindow = new Promise<StudioWindow>((resolve) => {
    opened = resolve;
  });
  const server = startLocalServer({
    listening,
    pageFolder,
    gameFolder: (id) => store.dir(id),
    previewControls: withPreviewControls,
    beforePlay: async (id) => (await openedWindow).dropWorkers(server.gameOrigin(id)),
    onUpgrade: (request, socket, head) => bridge.accept(request, socket, head),
  });
  const reports = new Reports({ settings, server: accountServer, version });
  process.on("uncaughtExceptionMonitor", (error) => void reports.crash("main", error));
  const updates = new Updates({
    version,
    updater: isPackaged ? releaseFeed(Publisher.parse(publisher), versions, version) : null,
    channel: () => settings.updateChannel,
    onStatus: (status) => bridge.push("updates:status", status),
    onDrawn: () => void (isPackaged && hasStarted(versions, version)),
  });
  const deps: Deps = {
    paths,
    settings,
    store,
    sessions,
    approvals: new Approvals((requests) => bridge.push("approvals:changed", requests)),
    bridge,
    showWindow,
    leaveGame: () => leaveGame(window),
    quit: (options) => quit.ask(options),
    reports,
    updates,
    pictures,
    godot,
    builds,
    mcp: mcpWithTools(version, () => deps),
    chatRuns: new AgentRuns(startRun),
    replies: new Replies(),
    wiki: accountWiki(async () => {
      const account = await settings.account();
      return account && { ...account, version };
    }),
    games: { window: null },
  };
  answerWindow(deps);
  useAccountMotions(() => settings.account());
  void tellSettings(deps); // prices are as they say

  const quit = quitInOrder({
    window: () => window,
    endChats: () => abortAllChats(deps),
    mcp: deps.mcp,
    sessions,
    reports,
    only,
  });
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => void quit.now());
  process.on("uncaughtException", (error, origin) => {
    console.error(error);
    // A job that nobody waited for has failed as one does whose caller shows the reason: that harms nothing else.
    if (origin === "unhandledRejection") return;
    void quit.now(1); // nothing is known to be sound any more, but what was typed can still be saved
  });

  if (settings.lastVersion !== version) {
    const previous = settings.lastVersion ?? (settings.existed ? "earlier" : undefined);
    const changelog = isPackaged ? await readText(join(appFolder, "CHANGELOG.md")).catch(() => null) : null;
    updates.setWhatsNew(whatsNewOnStart(previous, version, changelog));
    void settings.setLastVersion(version).catch(() => {}); // said again next time
  }
  // Before the window, which has the AI partner made ready at once. The settings show why it couldn't start.
  if (settings.mcpEnabled) void startMcp(deps).catch(() => {});
  try {
    window = await openWindow({
      called,
      listening,
      server,
      mayReload: () => mayReload(window),
      onClose: () => void quit.ask(),
    });
    if (window) opened(window);
  } catch (error) {
    console.error(`${browser} can't show the studio's window: ${(error as Error).message}`);
    return quit.now(1);
  }
  // What the page would otherwise wait for.
  updates.start();
  void godot.update();
  void motionLibrary().catch(() => {}); // known before the first animation needs them; asked again then
  void finishCovers(store, sessions).catch(() => {}); // home asks for the list, too, and hears of a failure then
  await window?.closed;
  await quit.now();
}

/** The settings. The games are moved first to where this version of the studio keeps them. */
async function loadSettings(paths: AppPaths, version: string): Promise<Settings> {
  const gamesMayMove = projectsDirOverride() === null;
  const oldGames = gamesMayMove ? await moveOldGamesFolder(homedir(), paths.defaultProjectsDir) : null;

  const settings = await Settings.load(
    join(paths.userData, "settings.json"),
    { projectsDir: paths.defaultProjectsDir, updateChannel: version.includes("-") ? "beta" : "stable" },
    secretStore(paths.userData),
    accountServer,
  );
  if (oldGames !== null) await followGames(settings, oldGames, paths.defaultProjectsDir);
  if (gamesMayMove && !isPackaged) {
    const inSources = join(appFolder, "projects");
    await followGames(settings, inSources, paths.defaultProjectsDir);
    await moveGamesOut(inSources, paths.defaultProjectsDir);
  }
  return settings;
}

/** The games moved with the product's new name: a chosen folder inside the old one is now inside the new one. */
async function followGames(settings: Settings, from: string, to: string): Promise<void> {
  const { projectsDir } = settings;
  const inside = projectsDir === from || projectsDir.startsWith(join(from, "/"));
  if (!inside) return;
  await settings.setProjectsDir(join(to, projectsDir.slice(from.length))).catch(() => {
    // It holds from now on all the same, and is written with the next setting.
  });
}
