import { existsSync, renameSync, writeFileSync } from "node:fs";
import { mkdir, readFile, rm } from "node:fs/promises";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { findBrowser } from "../src/main/desktop/browser.ts";
import { becomeOnlyStudio, type OtherStudio } from "../src/main/desktop/single.ts";
import { startAccountServer } from "./account/server.ts";
import { installAgents } from "./agent/install.ts";
import { story } from "./agent/story.ts";
import { installGodot } from "./engine/install.ts";
import { homeIn } from "./home.ts";

/** The studio remembers which server keeps a game. */
const ACCOUNT_PORT = 4178;
/** A studio that ends keeps its port a little longer than its data. */
const ENDS_MS = 500;
const KEEP_MS = 3000;

type Options = {
  /** Keeps what is made from one start to the next. */
  folder: string;
  /** Whether to clear the folder first. */
  anew: boolean;
  /** This file's folder. */
  tests: string;
  /** The stand-in for the engine. */
  built: string;
  port?: number;
};

/**
 * Everything that the studio needs from others, for whoever tries it by hand. Gives the environment for a studio that is
 * apart from the user's own, or says why there can't be another one now. Then it has touched nothing in the folder.
 */
export async function startStandIns(options: Options): Promise<{ env: Record<string, string> } | OtherStudio> {
  const { folder, anew, tests, built, port = ACCOUNT_PORT } = options;
  const only = await becomeOnlyStudio(join(folder, "data"));
  if ("message" in only) return only;
  await only.release(); // from here on the port keeps others away

  const account = join(folder, "account");
  const saved = () => readFile(account).catch(() => undefined);
  const start = async () => startAccountServer({ port, saved: anew ? undefined : await saved() });
  const server = await start()
    .catch(() => wait(ENDS_MS).then(start))
    .catch((error) => {
      if (error.code !== "EADDRINUSE") throw error;
    });
  if (!server) {
    const message = `Port ${port} is taken, most likely by another "npm run try": one runs at a time. Close it, then start again.`;
    return { answers: false, message };
  }
  if (anew) await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });
  const keep = () => {
    writeFileSync(`${account}.new`, server.save());
    renameSync(`${account}.new`, account);
  };
  setInterval(keep, KEEP_MS).unref(); // whoever kills the try-out is still signed in the next time
  process.once("exit", keep);

  const isNew = !existsSync(join(folder, "agents"));
  const agents = await installAgents(join(folder, "agents"), join(tests, "agent"));
  if (isNew) await agents.plan(...(await story(join(tests, "taught-game"))));

  const engine = join(folder, "engine");
  // Windows starts no script in a program's place: the studio brings the real engine there.
  const hasEngine = process.platform !== "win32";
  if (hasEngine) await installGodot(engine, undefined, Promise.resolve(built));
  const home = join(folder, "home");
  await mkdir(home, { recursive: true });
  const env = {
    ...homeIn(home),
    // What the window needs from the user's own home.
    PLUMORA_BROWSER: process.env.PLUMORA_BROWSER || findBrowser() || "",
    XAUTHORITY: process.env.XAUTHORITY || join(homedir(), ".Xauthority"),
    ...agents.env,
    PATH: [agents.env.PATH, process.env.PATH].join(delimiter),
    PLUMORA_ACCOUNT_SERVER: server.url,
    ...(hasEngine && { PLUMORA_GODOT_BASE: engine, GODOT_HAS_NO_WINDOW: "1" }),
    PLUMORA_MOCK_KEYCHAIN: "1",
    PLUMORA_PROJECTS_DIR: join(folder, "games"),
    PLUMORA_USER_DATA: join(folder, "data"),
  };
  return { env };
}
