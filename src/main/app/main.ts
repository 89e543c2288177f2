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
import { inPlainWords } from "../games/files.ts";
import { ProjectStore } from "../games/project-store.ts";
import { moveGamesOut, moveOldDataFolder, moveOldGamesFolder } from "../games/upgrade.ts";
import { PicturePool } from "../imaging/pool.ts";
import { OpenSessions } from "../session/open-sessions.ts";
import { Settings } from "../settings/settings.ts";
import type { Deps } from "./deps.ts";
import { accountServer, isHeadless, projectsDirOverride } from "./environment.ts";
import { APP_NAME, appFolder, applicationData, appPaths, isPackaged, pageFolder, pictureProgram } from "./paths.ts";
import { quitInOrder, savePage } from "./quit.ts";

const { version } = packageFile;

async function start(): Promise<void> {
  const browser = findBrowser();
  if (!browser) return stop(noBrowser());

  const userData = process.env.PLUMORA_USER_DATA || join(applicationData(), APP_NAME);
  if (!process.env.PLUMORA_USER_DATA) await moveOldDataFolder(applicationData(), userData);
  let window: StudioWindow | null = null;
  async function showWindow(): Promise<boolean> {
    await window?.show();
    return window?.visible ?? true; // one that is still opening comes to the front by itself
  }
  const only = await becomeOnlyStudio(userData, showWindow).catch((error: Error) =>
    stop(`The studio can't write to its data folder. ${inPlainWords(error)}`),
  );
  if ("message" in only) {
    console.log(only.message);
    process.exit(only.answers ? 0 : 1);
  }

  const paths = appPaths(userData);
  const gamesMayMove = projectsDirOverride() === null;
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
  if (gamesMayMove && !isPackaged) {
    const inSources = join(appFolder, "projects");
    await followGames(settings, inSources, paths.defaultProjectsDir);
    await moveGamesOut(inSources, paths.defaultProjectsDir);
  }

  const bridge = new WindowBridge();
  const gamesFolder = () => projectsDirOverride() ?? settings.projectsDir;
  const store = new ProjectStore(gamesFolder, join(userData, "listings.json"));
  const sessions = new OpenSessions(store, { onChange: (state) => bridge.push("project:changed", state) });
  const server = await startLocalServer({
    addressFile: join(userData, "window.json"),
    pageFolder,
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
    pictures: new PicturePool({ script: pictureProgram }),
    games: { window: null, mcp: null },
  };
  answerWindow(deps);

  const quit = quitInOrder({ window: () => window, sessions, only });
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => void quit.now());
  process.on("uncaughtException", (error, origin) => {
    console.error(error);
    // A job that nobody waited for has failed as one does whose caller shows the reason: that harms nothing else.
    if (origin === "unhandledRejection") return;
    void quit.now(1); // nothing is known to be sound any more, but what was typed can still be saved
  });

  if (settings.lastVersion !== version) void settings.setLastVersion(version).catch(() => {}); // said again next time
  void store.list().catch(() => {}); // home asks for it as soon as it is there, and hears of a failure then
  try {
    window = await openWindow({
      browser,
      profile: join(userData, "window"),
      server,
      headless: isHeadless(),
      save: () => savePage(window),
      onClose: () => void quit.ask(),
    });
  } catch (error) {
    console.error(`${browser} can't show the studio's window: ${(error as Error).message}`);
    return quit.now(1);
  }
  await window.closed;
  await quit.now();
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
