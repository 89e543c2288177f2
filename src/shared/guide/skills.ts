/** The how-to documents, in the order in which they are listed. */
import type { Skill } from "./names.ts";
import { ACTION_SKILLS } from "./skills/action.ts";
import { DESIGN_SKILLS } from "./skills/design.ts";
import { PLAY_SKILLS } from "./skills/play.ts";
import { SURROUNDING_SKILLS } from "./skills/surroundings.ts";

/** How the game's code is written. */
export const BUILD_SKILLS: readonly Skill[] = [...ACTION_SKILLS, ...SURROUNDING_SKILLS];

export const SKILLS: readonly Skill[] = [...DESIGN_SKILLS, ...BUILD_SKILLS, ...PLAY_SKILLS];

export function skillByName(name: string): Skill | undefined {
  return SKILLS.find((skill) => skill.name === name);
}

/** A line a skill. */
export function skillsList(): string {
  return SKILLS.map(({ name, description }) => `- ${name}: ${description}`).join("\n");
}
