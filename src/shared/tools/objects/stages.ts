/** The stages in which an object is made: adding and removing them, and settling what is out of date. Nothing is drawn. */
import { z } from "zod";
import { animationMethods } from "../../brief/animation-methods.ts";
import { OPTIONAL_STAGES, STAGE_LABEL } from "../../planning/stages.ts";
import { activityText } from "../activity.ts";
import { defineTool } from "../tool.ts";

const OPTIONAL_STAGE = z.enum(OPTIONAL_STAGES);
const OBJECT_ID = z.string().describe("The object's id");

function stageLabel(stage: unknown): string | undefined {
  return typeof stage === "string" && Object.hasOwn(STAGE_LABEL, stage)
    ? STAGE_LABEL[stage as keyof typeof STAGE_LABEL]
    : undefined;
}

function theStage(stage: unknown): string {
  const label = stageLabel(stage);
  return label ? `the ${label} stage` : "a stage";
}

const AUTOTILE = "autotile (tiles: edges and corners, so that the tile joins up in levels)";
const ADDING = animationMethods().includes("rig")
  ? `Adds an optional stage to an object's blueprint, free, since nothing is drawn: rig (sprites: the concept split into parts that the game poses, best for characters and creatures), animations (sprites: drawn frames for each state, starting with idle) or ${AUTOTILE}. Drawing it costs money and is a step of its own, when the user asks: generate_rig, generate_animations or generate_terrain_art.`
  : `Adds an optional stage to an object's blueprint, free, since nothing is made: animations (sprites: a video clip for each state, starting with idle; rigs are off for now) or ${AUTOTILE}. Making it costs money and is a step of its own, when the user asks: generate_animations or generate_terrain_art.`;

export const BLUEPRINT_TOOLS = [
  defineTool({
    name: "add_stage",
    title: "Add a stage to an object",
    description: ADDING,
    input: z.object({ id: OBJECT_ID, stage: OPTIONAL_STAGE.describe("The stage to add") }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "shapes",
      label: ({ stage }) => `Objects · added ${theStage(stage)}`,
      detail: ({ stage }) => activityText(stage),
    },
  }),
  defineTool({
    name: "remove_stage",
    title: "Remove a stage from an object",
    description:
      "Removes an optional stage (rig, animations or autotile) from an object's blueprint, with what was made for it: drawn rig parts and moves, animations and their frames, edges and corners. It tells what went. Free, and can be undone, but ask the user before you remove drawn art.",
    input: z.object({ id: OBJECT_ID, stage: OPTIONAL_STAGE.describe("The stage to remove") }),
    surfaces: ["mcp"],
    effect: "destructive",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "shapes",
      label: ({ stage }) => `Objects · removed ${theStage(stage)}`,
      detail: ({ stage }) => activityText(stage),
    },
  }),
  defineTool({
    name: "keep_as_is",
    title: "Keep a stage as it is",
    description: [
      "Keeps what one of an object's stages made although its source changed since, free, for when the user is happy with it.",
      "concept: it counts as drawn from the current Looks like and style; rig: its parts count as cut from the current concept; animations: every state drawn from an earlier concept counts as drawn from the current one.",
      "The blueprint then shows the stage as current; nothing is redrawn.",
      "Mechanics have nothing to keep: when How it plays changed, bring them into line with write_mechanic.",
    ].join(" "),
    input: z.object({
      id: OBJECT_ID,
      stage: z.enum(["concept", "mechanics", "rig", "animations"]).describe("The stage that is to count as current"),
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "shapes",
      label({ stage }) {
        const label = stageLabel(stage)?.toLowerCase();
        return `Objects · kept ${label ? `the ${label}` : "a stage"} as it is`;
      },
      detail: ({ stage }) => activityText(stage),
    },
  }),
  defineTool({
    name: "use_concept_version",
    title: "Go back to an earlier concept",
    description:
      "Makes one of an object's earlier concepts current again, free, and can be undone. Every redraw or upload keeps the concept it replaces, up to eight, newest first; get_entity and view_object list their image ids, and the one that is current now joins them. Animation frames and rig parts drawn from the chosen concept become current again with it, and its art is processed for the object's present size and style.",
    input: z.object({
      id: OBJECT_ID,
      imageId: z.string().describe("The earlier concept's image id, such as img_ab12cd"),
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "image",
      label: () => "Objects · went back to an earlier concept",
      detail: ({ imageId }) => activityText(imageId),
    },
  }),
];
