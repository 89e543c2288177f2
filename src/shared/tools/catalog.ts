/** Every tool that the AI partner can call, in the order in which AI agents are told of them. */
import type { z } from "zod";
import { animationMethods } from "../brief/animation-methods.ts";
import { recordOf } from "../record.ts";
import { BUILD_TOOLS } from "./build.ts";
import { DESIGN_TOOLS } from "./document.ts";
import { LOOKS_TOOLS } from "./looks.ts";
import { DRAWING_TOOLS, PICTURE_TOOLS, TERRAIN_TOOLS } from "./objects/art.ts";
import { RECORD_TOOLS } from "./objects/records.ts";
import { RIG_SPECS } from "./objects/rigs.ts";
import { BLUEPRINT_TOOLS } from "./objects/stages.ts";
import { PLAY_TOOLS } from "./play.ts";
import { CHANGES_TOOLS, READ_TOOLS } from "./reading.ts";
import { REFERENCE_TOOLS } from "./references.ts";
import { ART_TOOLS } from "./scale.ts";
import { SESSION_TOOLS, SKILLS_TOOLS } from "./session.ts";
import { AUDIO_TOOLS } from "./sounds.ts";
import { CONTENT_TOOLS } from "./story.ts";
import type { ToolSpec } from "./tool.ts";

const OBJECTS_TOOLS = [...RECORD_TOOLS, ...DRAWING_TOOLS, ...RIG_SPECS, ...PICTURE_TOOLS];

const CATALOG = [
  ...SESSION_TOOLS,
  ...SKILLS_TOOLS,
  ...READ_TOOLS,
  ...REFERENCE_TOOLS,
  ...LOOKS_TOOLS,
  ...CHANGES_TOOLS,
  ...DESIGN_TOOLS,
  ...OBJECTS_TOOLS,
  ...BLUEPRINT_TOOLS,
  ...ART_TOOLS,
  ...CONTENT_TOOLS,
  ...AUDIO_TOOLS,
  ...TERRAIN_TOOLS,
  ...PLAY_TOOLS,
  ...BUILD_TOOLS,
];
export const TOOL_CATALOG: readonly ToolSpec[] = CATALOG;

type Spec = (typeof CATALOG)[number];
export type ToolName = Spec["name"];
/** What a tool's handler gets. */
export type ToolInput<Name extends ToolName> = z.output<Extract<Spec, { name: Name }>["input"]>;

/** What only serves cut-out rigs. */
export const RIG_TOOLS: ReadonlySet<string> = new Set(RIG_SPECS.map(({ name }) => name));

function offered({ name }: ToolSpec): boolean {
  return animationMethods().includes("rig") || !RIG_TOOLS.has(name);
}

function specsFor(surface: ToolSpec["surfaces"][number]): ToolSpec[] {
  return TOOL_CATALOG.filter((spec) => offered(spec) && spec.surfaces.includes(surface));
}

/** What every AI app is offered. */
export const MCP_SPECS: readonly ToolSpec[] = specsFor("mcp");

const BY_NAME: ReadonlyMap<string, ToolSpec> = new Map(TOOL_CATALOG.map((spec) => [spec.name, spec]));

/**
 * Gemini CLI hides every tool that is called like one of its own that is switched off, and without a terminal its own
 * `ask_user` always is.
 */
export const ASK_USER_IN_GEMINI = "ask_user_card";

export function specByName(name: string): ToolSpec | undefined {
  return BY_NAME.get(name === ASK_USER_IN_GEMINI ? "ask_user" : name);
}

/** What the chat says of a call, whatever the AI sent. */
export function activityLabel(name: string, input?: unknown, output?: unknown): string {
  const spec = specByName(name);
  if (!spec) return name.replaceAll("_", " ");
  try {
    return spec.activity.label(recordOf(input), output);
  } catch {
    return spec.title; // a chat must show, however odd one of its calls is
  }
}
