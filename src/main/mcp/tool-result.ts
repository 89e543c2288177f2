/** A tool's answer as AI agents get it. */
import { readFile } from "node:fs/promises";
import type { ToolImage, ToolOutput } from "../../shared/tools/tool.ts";
import { type ModelPicture, modelPicture } from "../imaging/files.ts";

export type ToolResult = {
  content: ({ type: "text"; text: string } | ({ type: "image" } & ModelPicture))[];
  isError?: true;
};

export function toolFailure(message: string): ToolResult {
  return { content: [textItem(message)], isError: true };
}

export async function toCallToolResult(output: ToolOutput): Promise<ToolResult> {
  const problems = output.problems?.length ? [`Problems: ${JSON.stringify(output.problems)}`] : [];
  if (!output.ok) return toolFailure([output.error, ...problems].join("\n"));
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
    content: [textItem(lines.filter(Boolean).join("\n")), ...pictures.filter((picture) => picture !== null)],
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
