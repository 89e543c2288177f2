import { realpathSync, statSync } from "node:fs";
import { rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { RUN_HEADER } from "../chats/agent-runs.ts";
import { type Agent, lastWords, type Question, type SignedIn } from "./agent.ts";
import { inNewFolder, jsonIn, looseAnswer, strictSchema } from "./answer.ts";
import { findIn, findLauncher, onWindows } from "./cli-dirs.ts";
import { CodexStream } from "./codex-reply.ts";
import { type CliCommand, cliCommand, runCli } from "./command.ts";
import { SERVER, TOKEN_ENV, TOOL_TIMEOUT_MS, writePictures } from "./run.ts";
import { type TurnAgent, TurnRun } from "./turn-run.ts";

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
const STATUS_MS = 20_000;

type CodexOptions = {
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

async function codexCommand(exe: string, options: CodexOptions, token?: string): Promise<CliCommand> {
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

function codexLimits(exe: string): Promise<string[]> {
  const key = `${exe}:${statSync(exe, { throwIfNoEntry: false })?.mtimeMs}`;
  const asked = known.get(key) ?? askLimits(exe, () => known.delete(key));
  known.set(key, asked);
  return asked;
}

/**
 * Codex says which of its features can be turned off, and takes or refuses settings in the same breath. Only one that
 * refuses them together is asked about each.
 */
async function askLimits(exe: string, onSilence: () => void): Promise<string[]> {
  const ask = (settings: string[]) => {
    const args = [...settings.flatMap((setting) => ["-c", setting]), "features", "list"];
    return runCli(codexProgram(exe, args), { timeoutMs: ASK_MS });
  };
  const together = await ask(NEWER_SETTINGS);
  const hasRefused = together.code !== 0 && together.code !== null;
  const [features = together, ...answers] = hasRefused
    ? await Promise.all([[], ...NEWER_SETTINGS.map((setting) => [setting])].map(ask))
    : [];
  // One that doesn't answer gets them all: it may refuse to start, but never does more than it should.
  const isSilent = features.code !== 0 || answers.some(({ code }) => code === null);
  if (isSilent) onSilence();
  const names = new Set(features.stdout.split("\n").map((line) => line.split(" ")[0]));
  const isTaken = (index: number) => isSilent || !hasRefused || answers[index]?.code === 0;
  return [
    ...CODEX_OFF.filter((name) => isSilent || names.has(name)).flatMap((name) => ["--disable", name]),
    ...NEWER_SETTINGS.filter((_, index) => isTaken(index)).flatMap((setting) => ["-c", setting]),
  ];
}

/** By system and processor: what Codex calls the folder of its program. */
const TRIPLES: Readonly<Record<string, string>> = {
  "darwin-arm64": "aarch64-apple-darwin",
  "darwin-x64": "x86_64-apple-darwin",
  "win32-x64": "x86_64-pc-windows-msvc",
  "win32-arm64": "aarch64-pc-windows-msvc",
  "linux-x64": "x86_64-unknown-linux-musl",
  "linux-arm64": "aarch64-unknown-linux-musl",
};

/** npm's launcher for Codex is a script that starts this program and stays between it and the studio. */
function programBehind(launcher: string): string | null {
  const system = `${process.platform}-${process.arch}`;
  const triple = TRIPLES[system];
  const codex = codexPackage(launcher);
  if (!triple || !codex) return null;
  const platformPackage = `codex-${system}`;
  const vendors = [
    join(codex, "node_modules", "@openai", platformPackage, "vendor"),
    join(dirname(codex), platformPackage, "vendor"),
    join(codex, "vendor"),
  ];
  const program = onWindows ? "codex.exe" : "codex";
  return findIn(
    vendors.map((vendor) => join(vendor, triple, "bin")),
    [program],
  );
}

function codexPackage(launcher: string): string | null {
  if (/\.exe$/i.test(launcher)) return null;
  if (/\.cmd$/i.test(launcher)) return join(dirname(launcher), "node_modules", "@openai", "codex");
  try {
    return dirname(dirname(realpathSync(launcher))); // the script lies in its package's "bin"
  } catch {
    return null; // a link that leads nowhere
  }
}

function findCodex(env: NodeJS.ProcessEnv, home: string): string | null {
  const launcher = findLauncher("codex", env, home);
  return launcher && (programBehind(launcher) ?? launcher);
}

const TALKER: TurnAgent = {
  engine: "codex",
  failures: [
    { problem: "signed out", says: /not logged in|codex login/i, seen: "0.177" },
    { problem: "signed out", says: /401 Unauthorized/, seen: "0.130, 0.177" },
    { problem: "signed out", says: /access token could not be refreshed/i, seen: "public reports" },
    { problem: "too old", says: /unexpected argument '--/, seen: "0.80" },
    { problem: "out of reach", says: /error sending request/, seen: "0.130, 0.177" },
    { problem: "overloaded", says: /model is at capacity|status:? (429|50[234]) /, seen: "0.177" },
    { problem: "lost", says: /no (rollout|thread) found|thread\/resume failed/i, seen: "0.177" },
  ],
  noise: /^\s*(Reading (additional )?(input|prompt) from stdin|warning:)/i,
  command: ({ exe, resume, mcp, model, effort, pictures }) =>
    codexCommand(exe, { resume, mcp, model, effort, pictures }, mcp.token),
  input: (text) => text,
  reader: (emit) => new CodexStream(emit),
};

function ask({ exe, instructions, text, schema, abortSignal, ...question }: Question): Promise<unknown> {
  return inNewFolder(async (cwd) => {
    const instructionsFile = join(cwd, "instructions.md");
    const schemaFile = "schema.json";
    await writeFile(instructionsFile, instructions);
    await writeFile(join(cwd, schemaFile), JSON.stringify(strictSchema(schema)));
    const pictures = await writePictures(cwd, question.pictures);
    const options = { ephemeral: true, instructionsFile, schemaFile, pictures, effort: "high" };
    const command = await codexCommand(exe, options);
    const answer = await lastWords(TALKER, new CodexStream(() => {}), command, { cwd, input: text, abortSignal });
    return looseAnswer(jsonIn(answer), schema);
  });
}

async function signedIn(exe: string): Promise<SignedIn> {
  const { code, stdout, stderr } = await runCli(cliCommand(exe, ["login", "status"]), { timeoutMs: STATUS_MS });
  const text = `${stdout}\n${stderr}`;
  const who = /chatgpt/i.test(text) ? "ChatGPT" : /api key/i.test(text) ? "an API key" : undefined;
  if (/not logged in/i.test(text)) return { signedIn: false };
  return who || /logged in/i.test(text) || code === 0 ? { signedIn: true, ...(who && { who }) } : { signedIn: null };
}

export const CODEX: Agent = {
  ...TALKER,
  find: findCodex,
  place: (purpose) => ({ folder: join("codex", purpose), file: "AGENTS.md" }),
  async prepare({ exe, cwd }) {
    // What a game brings along here, Codex would read in place of our instructions, or beside them.
    const theirs = ["AGENTS.override.md", ".agents", ".codex"];
    await Promise.all(theirs.map((name) => rm(join(cwd, name), { recursive: true, force: true })));
    void codexLimits(exe); // a fifth of a second that the first message needn't wait for
  },
  start: (options) => new TurnRun(TALKER, options),
  background: { effort: "medium" },
  ask,
  signedIn,
  login: ["login"],
};
