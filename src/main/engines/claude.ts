/** Claude Code stays at work from message to message, and takes one also while it answers another. */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ReplyChunk } from "../../shared/chats.ts";
import type { ChatEffort, ChatModel } from "../../shared/engines.ts";
import { RUN_HEADER, type RunOptions } from "../chats/agent-runs.ts";
import {
  type Agent,
  endedWhy,
  hearOut,
  inOurWords,
  problemIn,
  type Question,
  type SignedIn,
  type Talker,
  Tries,
} from "./agent.ts";
import { inNewFolder, jsonIn } from "./answer.ts";
import { ClaudeStream } from "./claude-reply.ts";
import { cliDirs, findIn, onWindows, pathDirs } from "./cli-dirs.ts";
import { cliCommand, type Program, runCli, startProgram } from "./command.ts";
import {
  type EngineRun,
  eventOf,
  type Picture,
  SERVER,
  TOKEN_ENV,
  TOOL_TIMEOUT_MS,
  type TurnMessage,
  type TurnResult,
} from "./run.ts";

/**
 * How long the program may take to say whether somebody is signed in.
 */
const ASK_MS = 20_000;

/** Nothing but the studio's tools: no files, no shell, no other server, none of the user's own settings. */
function claudeArgs({ systemFile, mcp, model, effort, resume }: RunOptions): string[] {
  // The arguments hold only the variable's name; its value comes through claudeEnv, under the same
  // TOKEN_ENV. Without a run the second header is left out.
  const headers = {
    Authorization: `Bearer \${${TOKEN_ENV}}`, // Claude Code fills it in
    ...(mcp.run && { [RUN_HEADER]: mcp.run }),
  };
  // The two stream formats are what userLine writes and ClaudeStream reads. Replayed user messages
  // are how the reply counts what has been read: without them, everything said meanwhile would
  // still count as unread. Partial messages let text appear while it is being written.
  return [
    "-p",
    ...["--input-format", "stream-json"],
    ...["--output-format", "stream-json"],
    "--verbose",
    "--include-partial-messages",
    "--replay-user-messages",
    ...["--mcp-config", JSON.stringify({ mcpServers: { [SERVER]: { type: "http", url: mcp.url, headers } } })],
    "--strict-mcp-config",
    ...["--tools", ""],
    ...["--allowedTools", `mcp__${SERVER}`],
    ...["--permission-mode", "dontAsk"],
    ...["--setting-sources", ""],
    ...["--append-system-prompt-file", systemFile],
    ...(model ? ["--model", model] : []),
    ...(effort ? ["--effort", effort] : []),
    ...(resume ? ["--resume", resume] : []),
  ];
}

/** Since this version it reads what the user says during a turn without the attachments that are off below. */
const READS_MEANWHILE = "2.1.86";

/**
 * It takes "@~/.ssh/id_rsa" in a message for a file that the user attaches, and sends it to its model: whoever made the game
 * could have called an object so.
 */
const NO_ATTACHMENTS = { CLAUDE_CODE_DISABLE_ATTACHMENTS: "1" };

/**
 * Both time limits get the studio's own, so that a tool that works long, or long says nothing,
 * isn't given up earlier.
 */
function claudeEnv(token: string): NodeJS.ProcessEnv {
  return {
    ...NO_ATTACHMENTS,
    [TOKEN_ENV]: token,
    MAX_MCP_OUTPUT_TOKENS: "200000",
    MCP_TOOL_TIMEOUT: `${TOOL_TIMEOUT_MS}`,
    CLAUDE_CODE_MCP_TOOL_IDLE_TIMEOUT: `${TOOL_TIMEOUT_MS}`,
  };
}

/** A message as Claude Code reads it. */
function userLine(text: string, pictures: readonly Picture[]): string {
  // Pictures from a chat come without a type and count as PNG.
  const images = pictures.map(({ data, mediaType = "image/png" }) => {
    return { type: "image", source: { type: "base64", media_type: mediaType, data } };
  });
  // One message is one line: JSON escapes the line breaks in the text, and the only real one ends
  // the message.
  return `${JSON.stringify({ type: "user", message: { role: "user", content: [{ type: "text", text }, ...images] } })}\n`;
}

/**
 * Some patterns fit the words that ClaudeStream makes of a retry, status first: a status of 529
 * with the error "overloaded" reads "529: overloaded". Changing that form there means changing it
 * here.
 */
const TALKER: Talker = {
  engine: "claude",
  update: "claude update",
  failures: [
    { problem: "signed out", says: /\/login\b/i, seen: "2.1.100 to 2.1.358" },
    { problem: "signed out", says: /^401: |Failed to authenticate/, seen: "2.1.358" },
    { problem: "too old", says: /unknown option '--/, seen: "2.0.77, 2.1.37" },
    {
      problem: "out of reach",
      says: /^no connection: |API Error: (Connection|Unable to connect)/,
      seen: "2.1.42 to 2.1.358",
    },
    { problem: "overloaded", says: /^529: |API Error: 529 /, seen: "2.1.358" },
    { problem: "lost", says: /no conversation found/i, seen: "2.1.358" },
  ],
};

/**
 * What belongs to one message and its answer. `hasSpoken` turns true with the first chunk that
 * isn't just the user's own words sent meanwhile.
 */
type Turn = { reply: ClaudeStream; tries: Tries; hasSpoken: boolean; settle(result: TurnResult): void };

/**
 * One running Claude Code, which answers one turn at a time. A turn writes its message and waits,
 * while each line of output goes into its ClaudeStream. It ends when the reply is done, when it is
 * stopped or hopeless, or when the process ends; all of these lead to #settle, which takes the
 * turn away, so that whatever comes second finds nothing to do.
 */
class ClaudeProcess implements EngineRun {
  readonly options: RunOptions;
  sessionId: string | undefined;
  dead = false;
  lastUsed = Date.now();
  unused = true;
  readonly #program: Program;
  #turn: Turn | null = null;
  #readsMeanwhile = false;

  constructor(options: RunOptions) {
    this.options = options;
    this.sessionId = options.resume;
    const { exe, cwd, mcp } = options;
    this.#program = startProgram(cliCommand(exe, claudeArgs(options), claudeEnv(mcp.token)), {
      cwd,
      onLine: (line) => this.#line(line),
    });
    // This answers a turn whose process ended by itself. After close() the turn is already gone.
    void this.#program.ended.then((end) => {
      this.dead = true;
      this.#settle(endedWhy(TALKER, end));
    });
  }

  get busy(): boolean {
    return this.#turn !== null;
  }

  get ended(): Promise<unknown> {
    return this.#program.ended;
  }

  turn(message: TurnMessage, onChunk: (chunk: ReplyChunk) => void, abortSignal?: AbortSignal): Promise<TurnResult> {
    // A signal that was aborted earlier sends no event any more, so it is checked before anything
    // listens to it.
    const refusal = abortSignal?.aborted
      ? "Stopped."
      : this.dead
        ? "Claude Code isn't running."
        : this.busy && "Claude is still answering the last message.";
    if (refusal) return Promise.resolve({ costUsd: 0, error: refusal });
    // Stopping a turn ends the whole process, not just the answer.
    const stop = () => this.close();
    abortSignal?.addEventListener("abort", stop);
    this.lastUsed = Date.now();
    this.unused = false;
    return new Promise((resolve) => {
      const turn: Turn = {
        reply: new ClaudeStream((chunk) => {
          turn.hasSpoken ||= chunk.type !== "data-steer";
          onChunk(chunk);
        }),
        tries: new Tries(TALKER),
        hasSpoken: false,
        // The listener has to go: a late abort of this turn would otherwise close the process
        // during a later one.
        settle: (result) => {
          abortSignal?.removeEventListener("abort", stop);
          this.lastUsed = Date.now();
          resolve(result);
        },
      };
      // The turn has to stand before the message is written, since lines that arrive without one
      // are dropped.
      this.#turn = turn;
      this.#write(message);
    });
  }

  steer(message: TurnMessage): boolean {
    // Whether it reads meanwhile is known only once its first lines have told the version; until
    // then the caller gets false and has to keep the message.
    if (this.dead || !this.#turn || !this.#readsMeanwhile) return false;
    this.lastUsed = Date.now();
    // The reply keeps the user's own words, which come back as unread if the turn fails; only
    // Claude gets the sentence before them.
    this.#turn.reply.note(message.text);
    this.#write({ ...message, text: `(Sent while you were working on my last message.)\n\n${message.text}` });
    return true;
  }

  /** The conversation stays with Claude Code: a new process can carry it on. */
  close(): void {
    this.#end("Stopped.");
  }

  /**
   * The turn is answered at once, without waiting for the process to be gone.
   */
  #end(why: string): void {
    this.dead = true;
    this.#program.stop();
    this.#settle(why);
  }

  #write({ text, pictures = [] }: TurnMessage): void {
    this.#program.write(
      userLine(
        text,
        pictures.map((data) => ({ data })),
      ),
    );
  }

  #line(line: string): void {
    if (!this.#turn) return; // between two messages it says nothing that matters
    const { reply, tries } = this.#turn;
    reply.line(line);
    this.sessionId = reply.sessionId ?? this.sessionId;
    // Each turn has a new reply that doesn't know the version yet, so a yes is kept for as long as
    // the process lives.
    this.#readsMeanwhile ||= reply.version !== undefined && !isOlder(reply.version, READS_MEANWHILE);
    if (reply.done) this.#settle(reply.error);
    else if (tries.areHopeless(reply.trouble)) this.#end(reply.trouble ?? "");
  }

  #settle(error: string | undefined): void {
    if (!this.#turn) return;
    const { reply, hasSpoken, settle } = this.#turn;
    const { costUsd, unread } = reply;
    this.#turn = null;
    const { sessionId } = this;
    // Only a turn that failed before its first word can have lost its conversation. The old id is
    // then forgotten.
    const isLost = error !== undefined && !hasSpoken && problemIn(TALKER, error) === "lost";
    if (isLost) this.sessionId = undefined;
    // A failure without a word brings no session id, so the caller doesn't take one from a turn
    // that never got going. Unread messages are handed back only with an error.
    settle({
      costUsd,
      ...((hasSpoken || error === undefined) && { sessionId }),
      ...(error !== undefined && { error: inOurWords(TALKER, error), ...(unread.length > 0 && { unread }) }),
      ...(isLost && { lost: true }),
    });
  }
}

function isOlder(version: string, than: string): boolean {
  // Numbers are compared as numbers: 2.1.100 is not older than 2.1.86, though letter by letter it
  // would come first.
  return version.localeCompare(than, "en", { numeric: true }) < 0;
}

function findClaude(env: NodeJS.ProcessEnv, home: string): string | null {
  const dirs = [...pathDirs(env), join(home, ".local", "bin"), join(home, ".claude", "local"), ...cliDirs(env, home)];
  // npm's "claude.cmd" only starts the program that lies in the package beside it.
  const inPackage = join("node_modules", "@anthropic-ai", "claude-code", "bin", "claude.exe");
  return findIn(dirs, onWindows ? ["claude.exe", inPackage] : ["claude"]);
}

/**
 * For single questions; chats bring their own model and effort.
 */
const JOB_MODEL: ChatModel = "claude-opus-5-5";
const JOB_EFFORT: ChatEffort = "max";

/**
 * One question to a process of its own, which keeps no session and gets no server. Unlike in a
 * chat, the instructions replace Claude Code's system prompt instead of being added to it. A
 * failure rejects the promise.
 */
function ask({ exe, instructions, text, pictures, schema, abortSignal }: Question): Promise<unknown> {
  return inNewFolder(async (cwd) => {
    const system = join(cwd, "system.md");
    await writeFile(system, instructions);
    const args = [
      "-p",
      ...["--input-format", "stream-json"],
      ...["--output-format", "stream-json"],
      "--verbose",
      ...["--model", JOB_MODEL],
      ...["--effort", JOB_EFFORT],
      ...["--tools", ""],
      "--strict-mcp-config",
      ...["--mcp-config", '{"mcpServers":{}}'],
      ...["--setting-sources", ""],
      "--no-session-persistence",
      ...["--permission-mode", "dontAsk"],
      ...["--system-prompt-file", system],
      ...["--json-schema", JSON.stringify(schema)],
    ];
    // Nobody watches this reply being written; only its error and its final answer count.
    const reply = new ClaudeStream(() => {});
    const command = cliCommand(exe, args, NO_ATTACHMENTS);
    const { error } = await hearOut(TALKER, reply, command, { cwd, input: userLine(text, pictures), abortSignal });
    if (error !== undefined) throw new Error(error);
    // The answer in the form of the schema comes first; without one, the JSON is looked for in the
    // last text.
    return reply.answer ?? jsonIn(reply.last ?? "");
  });
}

/**
 * Null means that the program gave no clear answer, which is not the same as signed out.
 */
async function signedIn(exe: string): Promise<SignedIn> {
  const { stdout } = await runCli(cliCommand(exe, ["auth", "status", "--json"]), { timeoutMs: ASK_MS });
  const loggedIn = eventOf(stdout)?.loggedIn;
  return { signedIn: typeof loggedIn === "boolean" ? loggedIn : null };
}

const SYNC_MODEL: ChatModel = "claude-sonnet-5-5";
const SYNC_EFFORT: ChatEffort = "medium";

export const CLAUDE: Agent = {
  ...TALKER,
  find: findClaude,
  // Chats and other work get different files for their instructions, so neither writes over the
  // other's.
  place: (purpose) => ({ folder: "claude", file: purpose === "chat" ? "system.md" : "design-sync.md" }),
  start: (options) => new ClaudeProcess(options),
  background: { model: SYNC_MODEL, effort: SYNC_EFFORT },
  ask,
  signedIn,
  login: ["auth", "login"],
};
