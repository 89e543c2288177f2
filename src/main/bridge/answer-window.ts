import type { Deps } from "../app/deps.ts";
import { registerChats } from "./chats.ts";
import { registerProject } from "./project.ts";
import { registerProjects } from "./projects.ts";
import { registerSettings } from "./settings.ts";

/** Has every request of the window answered, area by area. */
export function answerWindow(deps: Deps): void {
  for (const register of [registerSettings, registerProjects, registerProject, registerChats]) register(deps);
}
