/**
 * What the AI partner can ask the guide for, by name. The tool catalog needs these names and the guide's texts name the
 * tools, so they stand apart from both.
 */

export const GUIDE_TOPICS = ["workflow", "objects", "story", "audio", "build"] as const;
export type GuideTopic = (typeof GUIDE_TOPICS)[number];

/** In the order in which the skills are listed. */
export const SKILL_NAMES = [
  "game-document",
  "worldbuilding",
  "dialogue",
  "designing-objects",
  "level-design",
  "project-layout",
  "platformer-movement",
  "topdown-movement",
  "combat",
  "enemies",
  "camera",
  "levels-in-godot",
  "rooms-and-runs",
  "saves-and-settings",
  "menus-and-hud",
  "effects",
  "audio",
  "playtesting",
  "art-direction",
] as const;
type SkillName = (typeof SKILL_NAMES)[number];

/** A how-to that the partner reads before it works on that part of a game. */
export type Skill = {
  name: SkillName;
  /** What it covers, and when to read it. */
  description: string;
  body: string;
};
