import { existsSync, writeFileSync } from "node:fs";
import { mkdir, readFile } from "node:fs/promises";
import { delimiter, join } from "node:path";
import { startAccountServer } from "./account/server.ts";
import { installAgents } from "./agent/install.ts";
import { story } from "./agent/story.ts";
import { installGodot } from "./engine/install.ts";

/** The studio remembers which server keeps a game. */
const ACCOUNT_PORT = 4178;

/**
 * Everything that the studio needs from others, for whoever tries it by hand. Gives the environment for a studio that is
 * apart from the user's own. `tests` is this file's folder, and `built` the stand-in for the engine.
 */
export async function startStandIns(folder: string, tests: string, built: string): Promise<Record<string, string>> {
  await mkdir(folder, { recursive: true });
  const account = join(folder, "account");
  const server = await startAccountServer({
    port: ACCOUNT_PORT,
    saved: await readFile(account).catch(() => undefined),
  });
  process.once("exit", () => writeFileSync(account, server.save()));

  const isNew = !existsSync(join(folder, "agents"));
  const agents = await installAgents(join(folder, "agents"), join(tests, "agent"));
  if (isNew) await agents.plan(...(await story(join(tests, "taught-game"))));

  const engine = join(folder, "engine");
  // Windows starts no script in a program's place: the studio brings the real engine there.
  const hasEngine = process.platform !== "win32";
  if (hasEngine) await installGodot(engine, undefined, Promise.resolve(built));
  return {
    ...agents.env,
    PATH: [agents.env.PATH, process.env.PATH].join(delimiter),
    PLUMORA_ACCOUNT_SERVER: server.url,
    ...(hasEngine && { PLUMORA_GODOT_BASE: engine, GODOT_HAS_NO_WINDOW: "1" }),
    PLUMORA_MOCK_KEYCHAIN: "1",
    PLUMORA_PROJECTS_DIR: join(folder, "games"),
    PLUMORA_USER_DATA: join(folder, "data"),
  };
}
