import { priceBy } from "../../shared/planning/prices.ts";
import type { WindowSettings } from "../../shared/window-settings.ts";
import type { Deps } from "../app/deps.ts";
import { chooseFolder } from "../desktop/system.ts";
import { findEngine } from "../engines/agents.ts";
import { designSyncAutomatic } from "../partner/design-sync.ts";
import { keepGamesIn, useGamesFolder } from "../setup/games-folder.ts";
import { fields } from "./arguments.ts";

/** The settings as the window sees them. */
async function settingsForUi({ settings, store }: Deps): Promise<WindowSettings> {
  const { engine, ...rest } = await settings.toApi();
  return { ...rest, projectsDir: store.root, ai: { engine, installed: findEngine(engine) !== null } };
}

/** Whatever is said of a setting from now on, here and in the window, is as it stands now. */
export async function tellSettings(deps: Deps): Promise<WindowSettings> {
  const changed = await settingsForUi(deps);
  priceBy(changed);
  deps.bridge.push("settings:changed", changed);
  return changed;
}

export function registerSettings(deps: Deps): void {
  const { bridge, settings, approvals } = deps;
  const tellWindow = () => tellSettings(deps);

  bridge.handle("settings:get", [], () => settingsForUi(deps));

  bridge.handle("settings:setModels", [fields], async (models) => {
    await settings.setModels(models);
    return tellWindow();
  });

  bridge.handle("settings:setChat", [fields], async (chat) => {
    await settings.setChat(chat);
    // Who no longer wants to be asked doesn't want to answer what still waits either.
    if (chat.art === settings.artMode && settings.artMode !== "ask") approvals.answerAll(settings.artMode === "yolo");
    return tellWindow();
  });

  // For scripts that drive the page: nothing on it leads here.
  bridge.handle("settings:setLab", [fields], async (lab) => {
    await settings.setLab(lab);
    return tellWindow();
  });

  bridge.handle("settings:setDesignSync", [(mode) => (mode === "ask" ? "ask" : "auto")], async (mode) => {
    await settings.setDesignSync(mode);
    if (mode === "auto") void designSyncAutomatic(deps);
    return tellWindow();
  });

  bridge.handle("settings:chooseProjectsDir", [], async () => {
    const folder = await chooseFolder({ title: "Projects folder", from: deps.store.root });
    // The games stay where they are.
    if (folder !== null && folder !== settings.projectsDir) {
      await useGamesFolder(deps, () => keepGamesIn(settings, folder));
    }
    return tellWindow();
  });
}
