/*
 * Connects the window's requests to the code that answers them, by handing the same dependencies
 * to the register function of each area.
 */
import type { Deps } from "../app/deps.ts";
import { registerAccount } from "./account.ts";
import { registerAi } from "./ai.ts";
import { registerArt } from "./art.ts";
import { registerAudio } from "./audio.ts";
import { registerChats } from "./chats.ts";
import { registerGamesInGodot } from "./games-in-godot.ts";
import { registerProject } from "./project.ts";
import { registerProjects } from "./projects.ts";
import { registerSettings } from "./settings.ts";
import { registerUpkeep } from "./upkeep.ts";

/** Has every request of the window answered, area by area. */
export function answerWindow(deps: Deps): void {
  // A new area has to be added here, or its requests stay unanswered. Registering must not need a
  // running studio, since the test passes nothing but a bridge.
  for (const register of [
    registerSettings,
    registerAi,
    registerProjects,
    registerProject,
    registerArt,
    registerAudio,
    registerGamesInGodot,
    registerChats,
    registerAccount,
    registerUpkeep,
  ])
    register(deps);
}
