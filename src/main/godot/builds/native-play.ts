import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { handleErrors } from "../../handle-errors.ts";
import type { Settings } from "../../settings/settings.ts";
import { GODOT_VERSION, type GodotInstall } from "../engine/godot-install.ts";
import { withoutConsole } from "../runs/process.ts";
import { gameApp, type PlayedGame } from "./mac-app.ts";
import type { OpenProject } from "./open-project.ts";

/** A game that ends with an error so soon never got a window. */
const START_MS = 8000;

/** Starts a game in a window of its own, which stays when the studio ends. */
export async function playNative(
  project: OpenProject,
  settings: Pick<Settings, "godotWindow" | "setGodotWindow">,
  playFolder: string,
): Promise<void> {
  const { session } = project;
  const workspace = session.readOnly ? await project.workspace() : await project.ready();
  await workspace.importIfStale();
  const game = { id: session.id, title: session.design.title, dir: session.dir };
  const program = await programFor(workspace.godot, game, playFolder);
  const start = async (...args: string[]): Promise<ChildProcess> => {
    const child = spawn(program, ["--path", session.dir, ...args], { detached: true, stdio: "ignore" });
    child.unref();
    const started = once(child, "spawn"); // fails when it can't be started
    handleErrors(child);
    await started;
    return child;
  };
  const withDirectX = () => start("--rendering-driver", "d3d12");

  if (settings.godotWindow?.driver === "d3d12") {
    await withDirectX();
    return;
  }
  const since = Date.now();
  const child = await start();
  if (process.platform !== "win32") return;
  child.on("exit", (code) => {
    if (!code || Date.now() - since > START_MS) return;
    void withDirectX().catch(() => {}); // the player sees that there is no window
    void settings.setGodotWindow({ driver: "d3d12", godot: GODOT_VERSION }).catch(() => {}); // found out anew next time
  });
}

async function programFor(install: GodotInstall, game: PlayedGame, playFolder: string): Promise<string> {
  const app = await gameApp(install, game, playFolder).catch(() => null); // the engine plays it under its own name then
  return app ?? withoutConsole(install.exe);
}
