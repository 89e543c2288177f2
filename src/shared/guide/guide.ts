/**
 * The design guide, the standing instructions of every AI agent that works on a game; the parts of it that an agent can
 * ask for; and the skills.
 */
import { costsSection, gameSection, guideStorySection, lastSection } from "./game.ts";
import { GUIDE_TOPICS, type GuideTopic, type Skill } from "./names.ts";
import { guideAudioSection, guideObjectsSection } from "./objects-and-sounds.ts";
import { roleSection, talkSection, workflowSection, writingSection } from "./opening.ts";
import { coderInstructions } from "./programmer.ts";
import { ACTION_SKILLS } from "./skills/action.ts";
import { DESIGN_SKILLS } from "./skills/design.ts";
import { PLAY_SKILLS } from "./skills/play.ts";
import { SURROUNDING_SKILLS } from "./skills/surroundings.ts";
import { conceptSection, guideMechanicsSection, guideStyleSection, workRules, workspace } from "./workspace.ts";

/** How the game's code is written. */
const BUILD_SKILLS: readonly Skill[] = [...ACTION_SKILLS, ...SURROUNDING_SKILLS];

export const SKILLS: readonly Skill[] = [...DESIGN_SKILLS, ...BUILD_SKILLS, ...PLAY_SKILLS];

export function skillByName(name: string): Skill | undefined {
  return SKILLS.find((skill) => skill.name === name);
}

/** A line a skill. */
export function skillsList(): string {
  return SKILLS.map(({ name, description }) => `- ${name}: ${description}`).join("\n");
}

type Section = () => string;

const OPENING: readonly Section[] = [roleSection, talkSection, writingSection, workflowSection];

const TABS: readonly Section[] = [
  conceptSection,
  guideStyleSection,
  guideMechanicsSection,
  () => guideObjectsSection(),
  guideStorySection,
  guideAudioSection,
  gameSection,
];

const WORK: readonly Section[] = [workRules, skillsSection, () => costsSection(), lastSection];

const render = (sections: readonly Section[]) => sections.map((section) => section());

function skillsSection(): string {
  const list = skillsList().replace(/^/gm, "  ");
  return `- Skills: a how-to for each part of making a game. Read a part's skill (read_skill) before you work on it, then do it in this game's own way:\n${list}`;
}

function tabsBlock(): string {
  return `${workspace()}\n\nThe workspace, and what goes where:\n${render(TABS).join("\n")}`;
}

function workBlock(): string {
  return `How you work:\n${render(WORK).join("\n")}`;
}

export function designGuide(): string {
  return [...render(OPENING), tabsBlock(), workBlock()].join("\n\n");
}

/** With marks for prices, which are filled in when the text is served. */
export const MCP_INSTRUCTIONS = designGuide();

const TOPICS: Record<GuideTopic, Section> = {
  workflow: () => [workflowSection(), tabsBlock(), workBlock()].join("\n\n"),
  objects: () => guideObjectsSection(),
  story: guideStorySection,
  audio: guideAudioSection,
  build: () => `${gameSection()}\n\n${coderInstructions()}`,
};

/** One topic's text; empty for a topic that there isn't. */
export function getGuide(topic: string): string {
  const known = GUIDE_TOPICS.find((name) => name === topic);
  return known ? TOPICS[known]() : "";
}
