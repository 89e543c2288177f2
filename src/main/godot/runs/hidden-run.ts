import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { readText } from "../../games/files.ts";
import type { GodotInstall } from "../engine/godot-install.ts";
import { RUN_SETTINGS, savesFolder } from "../project/project-file.ts";
import { type EngineOptions, type EngineProcess, type EngineResult, startGodot } from "./process.ts";

/** A game's project and the engine that plays it. */
export type EngineProject = {
  readonly dir: string;
  readonly godot: GodotInstall;
  /** Ends whatever the engine does with it. */
  readonly signal?: AbortSignal | undefined;
};

type HiddenOptions = EngineOptions & {
  /** The scene to begin with. The game's own main scene then never starts. */
  scene?: string | undefined;
};

/**
 * Starts the engine for the studio and not for the user: what the game saves goes to an empty folder of this run alone, and
 * its window never takes the keyboard from whoever is typing, nor the screen.
 */
export async function startHidden(
  project: EngineProject,
  args: readonly string[],
  { scene, ...options }: HiddenOptions = {},
): Promise<EngineProcess> {
  const settings = (await readText(join(project.dir, "project.godot"))) ?? "";
  project.signal?.throwIfAborted(); // or the folder would stay
  const folder = await mkdtemp(join(tmpdir(), "plumora-run-"));
  const { env, saves } = dataFolder(folder, savesFolder(settings));
  await mkdir(saves, { recursive: true });
  const own = ["[display]", "", "window/size/mode=0", "window/size/no_focus=true"];
  if (scene !== undefined) own.push("", "[application]", "", `run/main_scene=${JSON.stringify(scene)}`);
  await writeFile(join(saves, RUN_SETTINGS), `${own.join("\n")}\n`);
  const { godot, signal } = project;
  const engine = startGodot(godot.exe, args, { ...options, signal, env: { ...options.env, ...env } });
  void engine.closed.then(() => rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})); // temporary
  return engine;
}

export async function runHidden(
  project: EngineProject,
  args: readonly string[],
  { timeoutMs, ...options }: HiddenOptions & { timeoutMs: number },
): Promise<EngineResult> {
  return (await startHidden(project, args, options)).finish(timeoutMs);
}

/** What tells the engine where to keep what games save, and the game's own folder there. */
function dataFolder(folder: string, game: string): { env: Record<string, string>; saves: string } {
  if (process.platform === "win32") return { env: { APPDATA: folder }, saves: join(folder, game) };
  if (process.platform !== "darwin") return { env: { XDG_DATA_HOME: folder }, saves: join(folder, game) };
  return { env: { HOME: folder }, saves: join(folder, "Library", "Application Support", game) };
}
