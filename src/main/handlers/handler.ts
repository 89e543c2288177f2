/**
 * What serves a tool of the AI partner. A group of tools is one file: a table of handlers under the tools' names, which
 * `table.ts` lists. What a handler changes in the open game is by whoever called it, and what its work costs is told to
 * them, also when that work goes on after the answer.
 */
import type { ToolInput, ToolName } from "../../shared/tools/catalog.ts";
import type { ToolOutput } from "../../shared/tools/tool.ts";
import type { Deps } from "../app/deps.ts";
import type { RunRef } from "../chats/agent-runs.ts";
import type { ProjectSession } from "../session/project-session.ts";

/** An AI agent, for as long as it is connected. */
export type McpCaller = {
  /** As the user knows it, such as "Claude Code"; other AI apps make their edits under this name. */
  name: string;
  /** The chat, or purpose of the studio's own, that the studio started it for. The user's other AI apps have none. */
  run?: RunRef;
  /**
   * The game that another AI app has opened. Its folder tells it from one of the same name elsewhere. Null when it opened
   * one on an earlier connection, and nobody knows which.
   */
  opened?: { id: string; dir: string } | null;
};

export type ToolContext = {
  deps: Deps;
  caller: McpCaller;
  /** Fires when the caller has given up, or is gone. */
  signal: AbortSignal;
  /** The game that this call works on. Where none is open, reading it ends the call and tells the AI how to open one. */
  readonly game: ProjectSession;
  /** The same for tools that also work without. */
  openGame: ProjectSession | null;
};

/** A handler may also throw: the AI then reads the error's message. */
export type ToolHandlers = {
  [Name in ToolName]: (input: ToolInput<Name>, call: ToolContext) => ToolOutput | Promise<ToolOutput>;
};
