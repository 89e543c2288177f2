import { statSync } from "node:fs";
import type { ReplyChunk } from "../../shared/chats.ts";
import { type Fields, recordOf } from "../../shared/record.ts";
import { RUN_HEADER } from "../chats/agent-runs.ts";
import { type CliCommand, cliCommand, runCli } from "./command.ts";
import { eventOf, type ReplyReader, SERVER, TOKEN_ENV, TOOL_TIMEOUT_MS, textOf, toolText } from "./run.ts";
import type { TurnAgent } from "./turn-run.ts";

/** All that Codex could otherwise do on the user's computer, or beside the studio's tools. */
const CODEX_OFF = [
  "unified_exec",
  "shell_tool",
  "view_image",
  "goals",
  "apps",
  "multi_agent",
  "plugins",
  "browser_use",
  "computer_use",
  "image_generation",
  "memories",
  "tool_suggest",
  "skill_search",
  "sleep_tool",
  "hooks",
];

/** What not every version of Codex knows. It doesn't start with a setting that it doesn't know. */
const NEWER_SETTINGS = [
  "agents.enabled=false",
  "skills.bundled.enabled=false",
  // It takes every AGENTS.md from the repository's first folder on for the user's orders: a game can come from anywhere.
  "project_root_markers=[]",
  // Its own question tool answers at once, in the user's place.
  "tools.experimental_request_user_input.enabled=false",
  // Newer models call tools from scripts, which hear nothing of a call that takes longer than half a minute.
  `features.code_mode.direct_only_tool_namespaces=["mcp__${SERVER}"]`,
];

const ASK_MS = 10_000;

export type CodexOptions = {
  resume?: string;
  /** For a single question, of which nothing is kept. */
  ephemeral?: boolean;
  /** These three are paths from the working folder: Codex takes a comma for the end of one. */
  instructionsFile?: string;
  schemaFile?: string;
  pictures?: readonly string[];
  mcp?: { url: string; run?: string };
  model?: string;
  effort?: string;
};

export async function codexCommand(exe: string, options: CodexOptions, token?: string): Promise<CliCommand> {
  const { resume, ephemeral, instructionsFile, schemaFile, pictures = [], mcp, model, effort } = options;
  const settings = [
    'sandbox_mode="read-only"',
    'approval_policy="never"',
    'web_search="disabled"',
    "project_doc_max_bytes=262144", // the instructions are longer than what it reads by itself
    ...(instructionsFile ? [`model_instructions_file=${toml(instructionsFile)}`] : []),
    ...(mcp ? serverSettings(mcp) : []),
    ...(effort ? [`model_reasoning_effort=${toml(effort)}`] : []),
  ];
  const args = [
    "exec",
    ...(resume ? ["resume", resume] : []),
    "-", // the message comes as its input
    "--json",
    "--skip-git-repo-check",
    "--ignore-user-config",
    ...(ephemeral ? ["--ephemeral"] : []),
    ...(await codexLimits(exe)),
    ...settings.flatMap((setting) => ["-c", setting]),
    ...(model ? ["-m", model] : []),
    ...(schemaFile ? ["--output-schema", schemaFile] : []),
    ...pictures.map((path) => `--image=${path}`),
  ];
  return codexProgram(exe, args, token);
}

function codexProgram(exe: string, args: string[], token?: string): CliCommand {
  // A trace of Codex's own functions would stand where its reasons are looked for.
  return cliCommand(exe, args, { RUST_BACKTRACE: "0", ...(token && { [TOKEN_ENV]: token }) });
}

function serverSettings({ url, run }: { url: string; run?: string }): string[] {
  const settings = [
    `url=${toml(url)}`,
    `bearer_token_env_var=${toml(TOKEN_ENV)}`,
    'default_tools_approval_mode="approve"',
    `tool_timeout_sec=${TOOL_TIMEOUT_MS / 1000}`,
    ...(run ? [`http_headers={ ${toml(RUN_HEADER)} = ${toml(run)} }`] : []),
  ];
  return settings.map((setting) => `mcp_servers.${SERVER}.${setting}`);
}

/** JSON's way to write a text is one of TOML's. */
function toml(text: string): string {
  return JSON.stringify(text);
}

/** By program and the time it was installed: the arguments that leave this Codex nothing but the studio's tools. */
const known = new Map<string, Promise<string[]>>();

export function codexLimits(exe: string): Promise<string[]> {
  const key = `${exe}:${statSync(exe, { throwIfNoEntry: false })?.mtimeMs}`;
  const asked = known.get(key) ?? askLimits(exe, () => known.delete(key));
  known.set(key, asked);
  return asked;
}

/** Codex says which of its features can be turned off, and takes or refuses a setting in the same breath. */
async function askLimits(exe: string, onSilence: () => void): Promise<string[]> {
  const ask = (args: string[]) => runCli(codexProgram(exe, [...args, "features", "list"]), { timeoutMs: ASK_MS });
  const [features, ...answers] = await Promise.all([ask([]), ...NEWER_SETTINGS.map((setting) => ask(["-c", setting]))]);
  // One that doesn't answer gets them all: it may refuse to start, but never does more than it should.
  const isSilent = features.code !== 0 || answers.some(({ code }) => code === null);
  if (isSilent) onSilence();
  const names = new Set(features.stdout.split("\n").map((line) => line.split(" ")[0]));
  return [
    ...CODEX_OFF.filter((name) => isSilent || names.has(name)).flatMap((name) => ["--disable", name]),
    ...NEWER_SETTINGS.filter((_, index) => isSilent || answers[index]?.code === 0).flatMap((setting) => [
      "-c",
      setting,
    ]),
  ];
}

export const CODEX: TurnAgent = {
  engine: "codex",
  command: ({ exe, resume, mcp, model, effort, pictures }) =>
    codexCommand(exe, { resume, mcp, model, effort, pictures }, mcp.token),
  input: (text) => text,
  reader: (emit) => new CodexStream(emit),
  noise: /^\s*(Reading (additional )?(input|prompt) from stdin|warning:)/i,
};

class CodexStream implements ReplyReader {
  sessionId: string | undefined;
  error: string | undefined;
  done = false;
  last: string | undefined;
  readonly #emit: (chunk: ReplyChunk) => void;
  /** Its ids begin anew in every turn. */
  readonly #prefix = crypto.randomUUID().slice(0, 8);
  readonly #called = new Set<string>();
  /** The latest problem on the way, for a failure that gives no reason. */
  #trouble: string | undefined;

  constructor(emit: (chunk: ReplyChunk) => void) {
    this.#emit = emit;
  }

  line(raw: string): void {
    const event = eventOf(raw);
    if (!event) return;
    if (event.type === "thread.started") this.sessionId = textOf(event.thread_id) ?? this.sessionId;
    else if (event.type === "item.started") this.#item(recordOf(event.item), false);
    else if (event.type === "item.completed") this.#item(recordOf(event.item), true);
    else if (event.type === "error") this.#trouble = messageOf(event) ?? this.#trouble;
    else if (event.type === "turn.completed") this.done = true;
    else if (event.type === "turn.failed") {
      this.done = true;
      this.error = messageOf(event.error) ?? this.#trouble ?? "ChatGPT stopped before answering.";
    }
  }

  #item(item: Fields, isComplete: boolean): void {
    const id = `${this.#prefix}-${item.id ?? ""}`;
    if (item.type === "agent_message" && isComplete && typeof item.text === "string" && item.text !== "") {
      this.last = item.text;
      this.#emit({ type: "text-start", id });
      this.#emit({ type: "text-delta", id, delta: item.text });
      this.#emit({ type: "text-end", id });
    } else if (item.type === "mcp_tool_call") {
      this.#call(id, item, isComplete);
    } else if (item.type === "error" && isComplete) {
      this.#trouble = messageOf(item) ?? this.#trouble;
    }
  }

  #call(toolCallId: string, { tool, arguments: input, status, error, result }: Fields, isComplete: boolean): void {
    if (!this.#called.has(toolCallId)) {
      this.#called.add(toolCallId);
      const toolName = textOf(tool) ?? "tool";
      this.#emit({ type: "tool-input-available", toolCallId, toolName, input: recordOf(input) });
    }
    if (!isComplete) return;
    const text = toolText(recordOf(result).content);
    if (status === "failed" || error) {
      const errorText = (messageOf(error) ?? text) || "The tool failed.";
      this.#emit({ type: "tool-output-error", toolCallId, errorText });
    } else {
      this.#emit({ type: "tool-output-available", toolCallId, output: { ok: true, text } });
    }
  }
}

/** Codex gives its problems as texts, or as records that hold one; its server's as the whole answer, which is JSON. */
function messageOf(value: unknown): string | undefined {
  const message = textOf(value) ?? textOf(recordOf(value).message);
  const { error, detail } = eventOf(message ?? "") ?? {};
  return textOf(recordOf(error).message) ?? textOf(detail) ?? message;
}
