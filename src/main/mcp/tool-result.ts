/** A tool's answer as AI agents get it. */
import { readFile } from "node:fs/promises";
import { BUILD_TOOLS } from "../../shared/tools/build.ts";
import { specByName } from "../../shared/tools/catalog.ts";
import { PLAY_TOOLS } from "../../shared/tools/play.ts";
import type { ToolImage, ToolOutput } from "../../shared/tools/tool.ts";
import { type ModelPicture, modelPicture } from "../imaging/files.ts";
import { plumoraNames } from "../models/names.ts";

export type ToolResult = {
  content: ({ type: "text"; text: string } | ({ type: "image" } & ModelPicture))[];
  isError?: true;
};

export function toolFailure(message: string): ToolResult {
  return { content: [textItem(message)], isError: true };
}

/** Their answers hold the game's own files and paths, which AIs write back: "runway/lights.tscn" is no vendor's model. */
const OF_GAME_FILES = new Set([...BUILD_TOOLS, ...PLAY_TOOLS].map(({ name }) => name as string));

export async function toCallToolResult(tool: string, output: ToolOutput): Promise<ToolResult> {
  const problems = output.problems?.length ? [`Problems: ${JSON.stringify(output.problems)}`] : [];
  const hasOwnWords = OF_GAME_FILES.has(tool) || specByName(tool)?.impl === "agent";
  const worded = (text: string) => (hasOwnWords ? text : plumoraNames(text));
  if (!output.ok) return toolFailure(worded([output.error, ...problems].join("\n")));
  const { text, data, warnings = [], images = [] } = output;
  const answer = data === undefined ? (text === undefined ? { ok: true } : undefined) : data;
  const lines = [
    text,
    answer !== undefined && JSON.stringify(answer),
    warnings.length > 0 && ["Warnings:", ...warnings.map((warning) => `- ${warning}`)].join("\n"),
    ...problems,
  ];
  const pictures = await Promise.all(images.map(pictureOf));
  return {
    content: [textItem(worded(lines.filter(Boolean).join("\n"))), ...pictures.filter((picture) => picture !== null)],
  };
}

/** Half an emoji, left by a cut, would have strict programs refuse the whole message. */
function textItem(text: string): { type: "text"; text: string } {
  return { type: "text", text: Buffer.from(text).toString() };
}

/** A picture that can't be read is left out: the answer's text says what there is. */
async function pictureOf({ path, pixel, max }: ToolImage): Promise<({ type: "image" } & ModelPicture) | null> {
  try {
    return { type: "image", ...(await modelPicture(await readFile(path), { pixel, max })) };
  } catch {
    return null;
  }
}
