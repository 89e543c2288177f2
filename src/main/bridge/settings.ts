import type { WindowSettings } from "../../shared/window-settings.ts";
import type { Deps } from "../app/deps.ts";
import { projectsDirOverride } from "../app/environment.ts";
import { chooseFolder } from "../desktop/system.ts";
import { findEngine } from "../engines/find-engine.ts";
import { recordOf } from "../games/project-file.ts";

/** The settings as the window sees them. */
export function settingsForUi({ settings }: Deps): WindowSettings {
  const { engine, projectsDir, ...rest } = settings.toApi();
  return {
    ...rest,
    projectsDir: projectsDirOverride() ?? projectsDir,
    ai: { engine, installed: findEngine(engine) !== null },
  };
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
    const from = projectsDirOverride() ?? settings.projectsDir;
    const folder = await chooseFolder({ title: "Projects folder", from });
    if (folder !== null && folder !== settings.projectsDir) await switchFolder(deps, folder);
    return forWindow();
  });
}

/** The games stay where they are; those that are open are closed, since another folder may have the same ids. */
async function switchFolder({ settings, sessions, games }: Deps, folder: string): Promise<void> {
  const working = (await sessions.all()).find((session) => session.generating.size > 0);
  if (working) throw new Error(`${working.design.title} is having art made. Choose the folder once that's done.`);
  await settings.setProjectsDir(folder);
  await sessions.closeAll();
  games.window = null;
  games.mcp = null;
}
