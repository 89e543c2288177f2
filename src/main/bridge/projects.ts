import { execFile } from "node:child_process";
import { promisify } from "node:util";
import type { Done } from "../../shared/bridge.ts";
import type { Deps } from "../app/deps.ts";
import { moveToTrash, showInFolder } from "../desktop/system.ts";
import { claimedTitle } from "../games/design-file.ts";
import { exists, inPlainWords } from "../games/files.ts";
import { boolean, flags, gameId } from "./arguments.ts";

/** The games as a whole: what home shows and does. */
export function registerProjects(deps: Deps): void {
  const { bridge, store, sessions, games } = deps;

  bridge.handle("projects:list", [flags("includeDamaged")], async (options) => {
    const all = await store.list();
    return options?.includeDamaged ? all : all.filter((game) => game.error === undefined);
  });

  const show = async (id: string) => {
    const session = await sessions.refreshed(id);
    games.window = session.id;
    return session.state();
  };
  bridge.handle("projects:create", [], async () => show(await store.create()));
  bridge.handle("projects:open", [gameId], show);

  bridge.handle("projects:close", [], () => {
    games.window = null;
  });

  bridge.handle("projects:unsaved", [], () => sessions.unsaved());

  bridge.handle("projects:reveal", [gameId], (id) => showInFolder(store.dir(id)));

  bridge.handle("projects:archive", [gameId, boolean("archived")], async (id, archived) => {
    try {
      const session = await sessions.session(id);
      await session.saveFile({ touch: false, archived: archived || undefined });
      return { ok: true };
    } catch (error) {
      return { ok: false, error: inPlainWords(error) };
    }
  });

  bridge.handle("projects:delete", [gameId], (id) => deleteGame(deps, id));
}

async function deleteGame({ store, sessions, games }: Deps, id: string): Promise<Done> {
  const dir = store.dir(id);
  if (!(await exists(dir))) return { ok: true };
  if (games.window === id) return { ok: false, error: "Close the game first." };

  const session = await sessions.find(id);
  const title = session?.design.title ?? (await claimedTitle(dir)) ?? "The game";
  if (session?.build.state === "building") {
    return { ok: false, error: `${title} is being built in the chat. Stop the chat's reply first.` };
  }
  if (session && session.generating.size > 0) {
    return { ok: false, error: `${title} is having art made. Delete it once that's done.` };
  }
  if (await isPlayed(dir)) return { ok: false, error: `${title} is running. Quit it first.` };

  try {
    await sessions.whileDeleting(id, async () => {
      if (games.mcp === id) games.mcp = null;
      await moveToTrash(dir);
    });
    return { ok: true };
  } catch (error) {
    const trash = process.platform === "win32" ? "Recycle Bin" : "Trash";
    return { ok: false, error: `Couldn't move ${title} to the ${trash}: ${inPlainWords(error)}` };
  }
}

/** Whether an engine plays the game now: not one that only waits for work, nor one that tests it unseen. */
async function isPlayed(dir: string): Promise<boolean> {
  if (process.platform === "win32") return false;
  const processes = await promisify(execFile)("ps", ["-axww", "-o", "args="], { maxBuffer: 64 * 1024 * 1024 }).then(
    ({ stdout }) => stdout.split("\n"),
    () => [],
  );
  return processes.some((line) => playsGame(line, dir));
}

export function playsGame(commandLine: string, dir: string): boolean {
  if (/--wait-for-args|--headless/.test(commandLine)) return false;
  const option = `--path ${dir}`;
  const at = commandLine.indexOf(option);
  return at >= 0 && ["", " ", "/"].includes(commandLine.charAt(at + option.length));
}
