import type { Deps } from "../app/deps.ts";
import { registerApprovals } from "./approvals.ts";
import { registerChanges } from "./changes.ts";
import { registerProject } from "./project.ts";
import { registerProjects } from "./projects.ts";
import { registerSettings } from "./settings.ts";

/** Has every request of the window answered, area by area. */
export function answerWindow(deps: Deps): void {
  const areas = [registerSettings, registerProjects, registerProject, registerChanges, registerApprovals];
  for (const register of areas) register(deps);
}
