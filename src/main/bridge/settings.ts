import { recordOf } from "../../shared/record.ts";
import type { WindowSettings } from "../../shared/window-settings.ts";
import type { Deps } from "../app/deps.ts";
import { chooseFolder } from "../desktop/system.ts";
import { findEngine } from "../engines/find-engine.ts";

/** The settings as the window sees them. */
export function settingsForUi({ settings, store }: Deps): WindowSettings {
  const { engine, ...rest } = settings.toApi();
  return { ...rest, projectsDir: store.root, ai: { engine, installed: findEngine(engine) !== null } };
}

export function registerSettings(deps: Deps): void {
  const { bridge, settings, approvals } = deps;
  const forWindow = () => settingsForUi(deps);
  const tellWindow = () => {
    const changed = forWindow();
    bridge.push("settings:changed", changed);
    return changed;
  };

  bridge.handle("settings:get", forWindow);

  bridge.handle("settings:setModels", async ([models]) => {
    await settings.setModels(recordOf(models));
    return tellWindow();
  });

  bridge.handle("settings:setChat", async ([given]) => {
    const chat = recordOf(given);
    await settings.setChat(chat);
    // Who no longer wants to be asked doesn't want to answer what still waits either.
    if (chat.art === settings.artMode && settings.artMode !== "ask") approvals.answerAll(settings.artMode === "yolo");
    return forWindow();
  });

  bridge.handle("settings:setLab", async ([lab]) => {
    await settings.setLab(recordOf(lab));
    return forWindow();
  });

  bridge.handle("settings:setDesignSync", async ([mode]) => {
    await settings.setDesignSync(mode === "ask" ? "ask" : "auto");
    return tellWindow();
  });

  bridge.handle("settings:chooseProjectsDir", async () => {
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
