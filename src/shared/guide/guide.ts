/** The design guide: the standing instructions of every AI agent that works on a game, and the parts of it that one can ask for. */
import { costsSection, gameSection, guideStorySection, lastSection } from "./game.ts";
import { GUIDE_TOPICS, type GuideTopic } from "./names.ts";
import { guideAudioSection, guideObjectsSection } from "./objects-and-sounds.ts";
import { roleSection, talkSection, workflowSection, writingSection } from "./opening.ts";
import { coderInstructions } from "./programmer.ts";
import { skillsList } from "./skills.ts";
import { conceptSection, guideMechanicsSection, guideStyleSection, workRules, workspace } from "./workspace.ts";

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
