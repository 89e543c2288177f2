import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import packageFile from "../../../package.json" with { type: "json" };
import { answerWindow } from "../bridge/answer-window.ts";
import { WindowBridge } from "../bridge/window-bridge.ts";
import { Approvals } from "../chats/approvals.ts";
import { findBrowser, noBrowser } from "../desktop/browser.ts";
import { startLocalServer } from "../desktop/local-server.ts";
import { secretStore } from "../desktop/secrets.ts";
import { becomeOnlyStudio } from "../desktop/single.ts";
import { openWindow, type StudioWindow } from "../desktop/window.ts";
import { moveOldDataFolder, moveOldGamesFolder } from "../games/move-folder.ts";
import { ProjectStore } from "../games/project-store.ts";
import { OpenSessions } from "../session/open-sessions.ts";
import { Settings } from "../settings/settings.ts";
import type { Deps } from "./deps.ts";
import { accountServer, projectsDirOverride } from "./environment.ts";
import { APP_NAME, appFolder, applicationData, appPaths, isPackaged } from "./paths.ts";
import { quitInOrder, savePage } from "./quit.ts";

const { version } = packageFile;

async function start(): Promise<void> {
  const browser = findBrowser();
  if (!browser) return stop(noBrowser());

  const userData = process.env.PLUMORA_USER_DATA || join(applicationData(), APP_NAME);
  if (!process.env.PLUMORA_USER_DATA) await moveOldDataFolder(applicationData(), userData);
  let window: StudioWindow | null = null;
  const showWindow = () => void window?.show().catch(() => {}); // it is about to close
  const only = await becomeOnlyStudio(userData, showWindow).catch((error: Error) =>
    stop(`The studio can't write to its data folder: ${error.message}`),
  );
  if (!only) process.exit(0); // the studio that runs already has shown its window

  const paths = appPaths(userData);
  const gamesMayMove = isPackaged && projectsDirOverride() === null;
  const oldGames = gamesMayMove ? await moveOldGamesFolder(homedir(), paths.defaultProjectsDir) : null;
  const variables = join(appFolder, ".env.local");
  if (!isPackaged && existsSync(variables)) process.loadEnvFile(variables);

  const settings = await Settings.load(
    join(userData, "settings.json"),
    { projectsDir: paths.defaultProjectsDir, updateChannel: version.includes("-") ? "beta" : "stable" },
    secretStore(userData),
    accountServer,
  );
  if (oldGames !== null) await followGames(settings, oldGames, paths.defaultProjectsDir);

  const bridge = new WindowBridge();
  const gamesFolder = () => projectsDirOverride() ?? settings.projectsDir;
  const store = new ProjectStore(gamesFolder, join(userData, "listings.json"));
  const sessions = new OpenSessions(store, { onChange: (state) => bridge.push("project:changed", state) });
  const server = await startLocalServer({
    addressFile: join(userData, "window.json"),
    pageFolder: join(appFolder, "build", "page"),
    gameFolder: (id) => store.dir(id),
    onUpgrade: (request, socket, head) => bridge.accept(request, socket, head),
  });
  const deps: Deps = {
    paths,
    settings,
    store,
    sessions,
    approvals: new Approvals((requests) => bridge.push("approvals:changed", requests)),
    bridge,
    gameAddress: server.gameAddress,
    games: { window: null, mcp: null },
  };
  answerWindow(deps);

  const quit = quitInOrder({ window: () => window, sessions, only });
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => void quit());
  process.on("uncaughtException", (error) => {
    console.error(error);
    void quit(1); // nothing is known to be sound any more, but what was typed can still be saved
  });

  if (settings.lastVersion !== version) void settings.setLastVersion(version).catch(() => {}); // said again next time
  void store.list().catch(() => {}); // home asks for it as soon as it is there, and hears of a failure then
  try {
    window = await openWindow({
      browser,
      profile: join(userData, "window"),
      studio: server.studio,
      save: () => savePage(window),
    });
  } catch (error) {
    console.error(`${browser} can't show the studio's window: ${(error as Error).message}`);
    return quit(1);
  }
  await window.closed;
  await quit();
}

/** For what the user can put right. A fault of the studio's own keeps its stack trace. */
function stop(sentence: string): never {
  console.error(sentence);
  process.exit(1);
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

await start();
