import type { WindowSettings } from "../../shared/window-settings.ts";
import type { Deps } from "../app/deps.ts";
import { chooseFolder } from "../desktop/system.ts";
import { findEngine } from "../engines/find-engine.ts";
import { fields } from "./arguments.ts";

/** The settings as the window sees them. */
export async function settingsForUi({ settings, store }: Deps): Promise<WindowSettings> {
  const { engine, ...rest } = await settings.toApi();
  return { ...rest, projectsDir: store.root, ai: { engine, installed: findEngine(engine) !== null } };
}

export function registerSettings(deps: Deps): void {
  const { bridge, settings, approvals } = deps;
  const forWindow = () => settingsForUi(deps);
  const tellWindow = async () => {
    const changed = await forWindow();
    bridge.push("settings:changed", changed);
    return changed;
  };

  bridge.handle("settings:get", [], forWindow);

  bridge.handle("settings:setModels", [fields], async (models) => {
    await settings.setModels(models);
    return tellWindow();
  });

  bridge.handle("settings:setChat", [fields], async (chat) => {
    await settings.setChat(chat);
    // Who no longer wants to be asked doesn't want to answer what still waits either.
    if (chat.art === settings.artMode && settings.artMode !== "ask") approvals.answerAll(settings.artMode === "yolo");
    return forWindow();
  });

  bridge.handle("settings:setLab", [fields], async (lab) => {
    await settings.setLab(lab);
    return forWindow();
  });

  bridge.handle("settings:setDesignSync", [(mode) => (mode === "ask" ? "ask" : "auto")], async (mode) => {
    await settings.setDesignSync(mode);
    return tellWindow();
  });

  bridge.handle("settings:chooseProjectsDir", [], async () => {
    const folder = await chooseFolder({ title: "Projects folder", from: deps.store.root });
    if (folder !== null && folder !== settings.projectsDir) await switchFolder(deps, folder);
    return forWindow();
  });
}

/** The games stay where they are; those that are open are closed, since another folder may have the same ids. */
async function switchFolder({ settings, sessions, games }: Deps, folder: string): Promise<void> {
  const working = (await sessions.all()).find((session) => session.generating.size > 0);
  if (working) throw new Error(`${working.design.title} is having art made. Choose the folder once that's done.`);
  try {
    await settings.setProjectsDir(folder);
  } finally {
    // Also when the choice couldn't be saved: it holds for this run.
    games.window = null;
    games.mcp = null;
    await sessions.closeAll();
  }
}
