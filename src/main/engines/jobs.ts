/** Single questions to the user's AI, which it answers in the form of a schema: no tools, no conversation, nothing kept. */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { z } from "zod";
import type { ChatEffort, ChatModel, EngineId } from "../../shared/engines.ts";
import type { TextModel } from "../models/planner.ts";
import { jsonIn, looseAnswer, type Schema, strictSchema } from "./answer.ts";
import { type ClaudeContent, resultError, userLine } from "./claude.ts";
import { CODEX, codexCommand } from "./codex.ts";
import { type CliCommand, type CliEnd, cliCommand, streamCli } from "./command.ts";
import { findEngine } from "./find-engine.ts";
import { forgetSession, GEMINI, geminiCommand, prepareGeminiFolder, withPictures } from "./gemini.ts";
import { endedWhy, eventOf, inOurWords, type Picture, type ReplyReader, removePictures, writePictures } from "./run.ts";
import type { TurnAgent } from "./turn-run.ts";

export const NO_AI = "This needs your AI, whose app isn't installed on this computer: set it up in Settings (AI).";

const CLAUDE_MODEL: ChatModel = "claude-opus-5-5";
const CLAUDE_EFFORT: ChatEffort = "max";
const IMAGE_TYPES = ["image/png", "image/jpeg", "image/gif", "image/webp"];

type Question = {
  exe: string;
  /** A folder that is the user's alone, for an agent that keeps a record of every folder it has worked in. */
  folder: string;
  instructions: string;
  text: string;
  pictures: Picture[];
  schema: Schema;
  abortSignal?: AbortSignal;
};

const ASK: Record<EngineId, (question: Question) => Promise<unknown>> = {
  claude: askClaude,
  codex: askCodex,
  gemini: askGemini,
};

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
    const first = await ASK[engine]({ ...question, text });
    const checked = schema.safeParse(first);
    if (checked.success) return { answer: checked.data };
    // Not every agent holds its model to the schema.
    const problem = `This answer doesn't match the schema:\n${JSON.stringify(first)}\n\n${z.prettifyError(checked.error)}\n\nAnswer again, with that put right.`;
    const second = schema.safeParse(await ASK[engine]({ ...question, text: `${text}\n\n${problem}` }));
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

/** Runs an agent to its end. Fails when it was stopped. */
async function run(
  command: CliCommand,
  { abortSignal }: Question,
  options: { cwd: string; input: string; onLine(line: string): void },
): Promise<CliEnd> {
  const end = await streamCli(command, { ...options, abortSignal });
  if (end.aborted) throw new Error("Stopped.");
  return end;
}

/** What an agent says last is its answer: before that it may have told what it is about to do. */
async function lastText(
  { engine, noise }: TurnAgent,
  reply: ReplyReader,
  command: CliCommand,
  question: Question,
  options: { cwd: string; input: string },
): Promise<string> {
  const end = await run(command, question, { ...options, onLine: (line) => reply.line(line) });
  if (reply.error !== undefined) throw new Error(inOurWords(engine, reply.error));
  if (reply.done && reply.last) return reply.last;
  throw new Error(endedWhy(engine, end, noise));
}

/** A folder that no other user of the computer can look into, for as long as the work takes. */
async function inFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), "plumora-job-"));
  try {
    return await work(folder);
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {}); // the system clears it up some day
  }
}

function askClaude(question: Question): Promise<unknown> {
  const { exe, instructions, text, pictures, schema } = question;
  return inFolder(async (cwd) => {
    const system = join(cwd, "system.md");
    await writeFile(system, instructions);
    const args = [
      "-p",
      ...["--input-format", "stream-json"],
      ...["--output-format", "stream-json"],
      "--verbose",
      ...["--model", CLAUDE_MODEL],
      ...["--effort", CLAUDE_EFFORT],
      ...["--tools", ""],
      "--strict-mcp-config",
      ...["--mcp-config", '{"mcpServers":{}}'],
      ...["--setting-sources", ""],
      "--no-session-persistence",
      ...["--permission-mode", "dontAsk"],
      ...["--system-prompt-file", system],
      ...["--json-schema", JSON.stringify(schema)],
    ];
    const content: ClaudeContent[] = [
      { type: "text", text },
      ...pictures.map(({ data, mediaType = "image/png" }) => {
        return { type: "image", source: { type: "base64", media_type: mediaType, data } } as const;
      }),
    ];
    let result: Record<string, unknown> | undefined;
    const onLine = (line: string) => {
      const event = eventOf(line);
      if (event?.type === "result") result ??= event;
    };
    const end = await run(cliCommand(exe, args), question, { cwd, input: userLine(content), onLine });
    if (!result) throw new Error(endedWhy("claude", end));
    const error = resultError(result);
    if (error !== undefined) throw new Error(inOurWords("claude", error));
    return result.structured_output ?? jsonIn(String(result.result ?? ""));
  });
}

function askCodex(question: Question): Promise<unknown> {
  const { exe, instructions, text, schema } = question;
  return inFolder(async (cwd) => {
    const instructionsFile = join(cwd, "instructions.md");
    const schemaFile = "schema.json";
    await writeFile(instructionsFile, instructions);
    await writeFile(join(cwd, schemaFile), JSON.stringify(strictSchema(schema)));
    const pictures = await writePictures(cwd, question.pictures);
    const options = { ephemeral: true, instructionsFile, schemaFile, pictures, effort: "high" };
    const command = await codexCommand(exe, options);
    const answer = await lastText(
      CODEX,
      CODEX.reader(() => {}),
      command,
      question,
      { cwd, input: text },
    );
    return looseAnswer(jsonIn(answer), schema);
  });
}

/** Gemini CLI works in one folder for all questions: it never forgets one that it was started in. */
async function askGemini(question: Question): Promise<unknown> {
  const { exe, folder, instructions, text, schema } = question;
  await prepareGeminiFolder(folder);
  const pictures = await writePictures(folder, question.pictures);
  const reply = GEMINI.reader(() => {});
  try {
    return await inFolder(async (own) => {
      const system = join(own, "system.md");
      await writeFile(system, instructions);
      const form =
        "Answer with only a JSON object (no other words, no code fence) that matches this JSON Schema:\n" +
        JSON.stringify(schema);
      const command = geminiCommand(exe, { isJob: true, variables: { GEMINI_SYSTEM_MD: system } });
      const input = `${withPictures(text, pictures)}\n\n${form}`;
      return jsonIn(await lastText(GEMINI, reply, command, question, { cwd: folder, input }));
    });
  } finally {
    await removePictures(folder, pictures);
    await forgetSession(reply.sessionId);
  }
}
