/** Single questions to the user's AI, which it answers in the form of a schema: no tools, no conversation, nothing kept. */
import { z } from "zod";
import type { EngineId } from "../../shared/engines.ts";
import type { TextModel } from "../models/planner.ts";
import { ENGINE_AGENTS, findEngine } from "./agents.ts";
import type { Picture } from "./run.ts";

export const NO_AI = "This needs your AI, whose app isn't installed on this computer: set it up in Settings (AI).";

const IMAGE_TYPES = ["image/png", "image/jpeg", "image/gif", "image/webp"];

/** The agent as a model that answers questions, or null when it isn't installed. `folder` is one of the studio's own. */
export function jobModel(engine: EngineId, folder: string): TextModel | null {
  const exe = findEngine(engine);
  if (exe === null) return null;
  return async ({ instructions, text, picture, schema, abortSignal }) => {
    const { $schema, ...form } = z.toJSONSchema(schema, { io: "input" }); // Claude Code refuses the draft it names
    const question = {
      exe,
      folder,
      instructions,
      pictures: picture ? [pictureData(picture)] : [],
      schema: form,
      abortSignal,
    };
    const first = await ENGINE_AGENTS[engine].ask({ ...question, text });
    const checked = schema.safeParse(first);
    if (checked.success) return { answer: checked.data };
    // Not every agent holds its model to the schema.
    const problem = `This answer doesn't match the schema:\n${JSON.stringify(first)}\n\n${z.prettifyError(checked.error)}\n\nAnswer again, with that put right.`;
    const second = schema.safeParse(await ENGINE_AGENTS[engine].ask({ ...question, text: `${text}\n\n${problem}` }));
    if (second.success) return { answer: second.data };
    throw new Error(`The AI's answer wasn't in the form that was asked for: ${second.error.issues[0]?.message}.`);
  };
}

function pictureData(address: string): Picture {
  const [head = "", data] = address.split(",", 2);
  const mediaType = /^data:([^;]*).*;base64$/.exec(head)?.[1];
  if (mediaType === undefined || data === undefined) {
    throw new Error("Pictures go to the AI as their bytes, not as links.");
  }
  if (!IMAGE_TYPES.includes(mediaType)) throw new Error(`The AI can't read a ${mediaType} file here.`);
  return { data, mediaType };
}
