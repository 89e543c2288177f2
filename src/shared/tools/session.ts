/** Beginning and ending a piece of work: guides and skills, the open game, questions to the user, finishing. */
import { z } from "zod";
import { GUIDE_TOPICS, SKILL_NAMES } from "../guide/names.ts";
import { counted } from "../words.ts";
import { activityQuote, activityText } from "./activity.ts";
import { defineTool } from "./tool.ts";

/**
 * One entry of ask_user's questions list, which takes one to four of them. The limits hold per
 * question: a single option or a fifth one fails the schema, and so does an empty question or
 * label. header, description and multiSelect have no default, so they stay undefined when left
 * out, and code that shows the question has to cope with that.
 */
const Question = z.object({
  question: z.string().min(1).max(300).describe("The question, in plain words"),
  header: z.string().max(24).optional().describe('A word or two that names it, such as "Camera"'),
  options: z
    .array(
      z.object({
        label: z.string().min(1).max(60).describe("The choice in a few words"),
        description: z.string().max(200).optional().describe("What it means, in a line"),
      }),
    )
    .min(2)
    .max(4)
    .describe("The choices"),
  multiSelect: z.boolean().optional().describe("The user may pick several"),
});

/**
 * These are declarations; nothing here carries out a call. defineTool hands each spec back
 * unchanged, but its const type parameter keeps names, surfaces and input schemas as exact types,
 * which annotating the list as ToolSpec[] would lose. None of the specs sets mcpEffect, so
 * effectOn gives the plain effect on every surface. impl is independent of effect: list_games and
 * wait_for_art only read, yet need the desktop side. wait_for_art takes whole seconds from 5 to 55
 * and has no default in its schema, so a call without seconds arrives with undefined.
 */
export const SESSION_TOOLS = [
  defineTool({
    name: "get_started",
    title: "How Plumora Engine works",
    description:
      "Read this first: it explains Plumora Engine, its workflow (Story, Design, Style, Objects, the game loop and levels, Play), and how to talk to the user and write in the studio.",
    input: z.object({}),
    surfaces: ["mcp"],
    effect: "read",
    impl: "desktop",
    activity: { tab: "blueprints", icon: "file", label: () => "Read the design" },
  }),
  defineTool({
    name: "get_guide",
    title: "Read a guide",
    description:
      "Gives the guide for one area of the work: workflow, objects, story, audio or build (the programmer's guide). Read an area's guide before you work in it. How to make each part of a game stands in the skills (list_skills). Free.",
    input: z.object({ topic: z.enum(GUIDE_TOPICS).describe("The area, such as objects or build") }),
    surfaces: ["mcp"],
    effect: "read",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "file",
      // No blank stands before the placeholder, so the one that separates the words has to come
      // from activityQuote. Adding one here would double it, or leave two in a row when there is
      // no topic to quote. The topic hasn't passed the enum at this point and may be anything.
      label: ({ topic }) => `Read the${activityQuote(topic)} guide`,
      // Gives the bare topic without the sentence around it; undefined is a valid result and means
      // that the call has no detail.
      detail: ({ topic }) => activityText(topic),
    },
  }),
  defineTool({
    name: "list_games",
    title: "List games",
    description: "Lists the user's games in the studio, and says which of them is open.",
    input: z.object({}),
    surfaces: ["mcp"],
    effect: "read",
    impl: "desktop",
    activity: { tab: "blueprints", icon: "file", label: () => "Read the design" },
  }),
  defineTool({
    name: "open_game",
    title: "Open a game",
    description:
      "Opens one of the user's games: the studio's window shows it and the other tools act on it. Returns its design.",
    input: z.object({ game: z.string().describe("The game's id, from list_games") }),
    surfaces: ["mcp"],
    effect: "session",
    impl: "desktop",
    activity: { tab: "blueprints", icon: "file", label: () => "Opened the game" },
  }),
  defineTool({
    name: "new_game",
    title: "New game",
    description: "Creates a new, empty game and opens it.",
    input: z.object({ title: z.string().min(1).max(60).optional().describe("A working title") }),
    surfaces: ["mcp"],
    effect: "session",
    impl: "desktop",
    activity: {
      tab: "blueprints",
      icon: "file",
      // title is optional in the input, so the label has to read well without it. That is why the
      // placeholder touches the word before it: an empty quote leaves "Made a new game" with no
      // blank at the end.
      label: ({ title }) => `Made a new game${activityQuote(title)}`,
      // Without a title there is nothing to name here, and the new game's id isn't available
      // either, since detail gets the input but not the output.
      detail: ({ title }) => activityText(title),
    },
  }),
  defineTool({
    name: "ask_user",
    title: "Ask the user",
    description:
      "Asks the user one to four questions, each with two to four short options (several may be picked with multiSelect). The chat shows a card: the user picks there and may add words of their own. Use it whenever you would have them choose (the camera, the vibe, the core loop), instead of listing the options in your reply. The result holds the answers, or says how they will come. Free.",
    input: z.object({ questions: z.array(Question).min(1).max(4) }),
    surfaces: [], // added to the sessions of the studio's own chats; other AI apps ask in their own way
    effect: "read",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "file",
      // The check comes first because questions may be missing or of another type: reading length
      // from undefined would throw, and a string would be counted by its characters. Three
      // questions are counted as 3, while anything that isn't an array counts as 0.
      label: ({ questions }) => `Asked ${counted(Array.isArray(questions) ? questions.length : 0, "question")}`,
    },
  }),
  defineTool({
    name: "finish_request",
    title: "Finish the request",
    description:
      "Declares the user's request finished: everything it asked for is made and checked. When you changed the game's code, it also runs the final check and exports the game, so that the user plays what you made. It checks your work first and refuses with what is left: code changed and not played since, a playtest that found something that breaks the game, code that doesn't compile, art made and not looked at, or new code for a game whose document has no Signature section. In the studio's own chat the reply goes on until you call it, so an answered question or a small change needs it too. Free.",
    input: z.object({
      summary: z.string().min(1).max(2000).describe("What you made or changed, in a few plain lines"),
      checked: z
        .string()
        .max(1000)
        .optional()
        .describe("How you checked it: what you played and saw, what you looked at"),
      controls: z
        .string()
        .max(500)
        .optional()
        .describe("The game's controls, when you built or changed them; the Play tab shows them"),
    }),
    surfaces: ["mcp"],
    effect: "session",
    impl: "desktop",
    activity: { tab: "blueprints", icon: "file", label: () => "Finished", running: "Finishing…" },
  }),
  defineTool({
    name: "wait_for_art",
    title: "Wait for art",
    description:
      "Waits until the art being made is done, at most the given number of seconds, and reports how it went.",
    input: z.object({ seconds: z.int().min(5).max(55).optional() }),
    surfaces: ["mcp"],
    effect: "read",
    impl: "desktop",
    activity: { tab: "blueprints", icon: "image", label: () => "Art · waited for the drawings" },
  }),
];

/**
 * Kept apart from SESSION_TOOLS, so that either list can be taken without the other. The two work
 * in sequence: list_skills takes no input and gives the names, and read_skill takes one of them.
 * Its schema accepts just the entries of SKILL_NAMES, so a skill that is missing from that list
 * can't be asked for.
 */
export const SKILLS_TOOLS = [
  defineTool({
    name: "list_skills",
    title: "List the skills",
    description:
      "Lists the skills: a how-to for each part of making a game (the Game document, the world, dialogue, objects, levels, the code's systems, playtesting, art), each with a line on when to read it. Free.",
    input: z.object({}),
    surfaces: ["mcp"],
    effect: "read",
    impl: "agent",
    activity: { tab: "blueprints", icon: "file", label: () => "Looked at the skills" },
  }),
  defineTool({
    name: "read_skill",
    title: "Read a skill",
    description:
      "Gives one skill in full. Read it before you work on its part of the game: platformer-movement before you write the player, level-design before you make a level. Free.",
    input: z.object({ name: z.enum(SKILL_NAMES).describe("The skill, as list_skills names it, such as camera") }),
    surfaces: ["mcp"],
    effect: "read",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "file",
      // The name is quoted as it was sent, so a misspelt skill still shows up in the label
      // although the schema turns the call down.
      label: ({ name }) => `Read the${activityQuote(name)} skill`,
      // Takes the same field as the label, so the two can't name different skills.
      detail: ({ name }) => activityText(name),
    },
  }),
];
