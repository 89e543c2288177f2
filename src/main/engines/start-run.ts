/** What a run of the user's AI needs before it starts, whichever agent it is. */
import { mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { type ChatEffort, type ChatModel, ENGINES, type EngineId } from "../../shared/engines.ts";
import type { RunOptions } from "../chats/agent-runs.ts";
import { ClaudeProcess } from "./claude.ts";
import { CODEX, codexLimits } from "./codex.ts";
import { findEngine } from "./find-engine.ts";
import { GEMINI, GEMINI_TRUST, prepareGeminiFolder, writeChanged } from "./gemini.ts";
import type { EngineRun } from "./run.ts";
import { TurnRun } from "./turn-run.ts";

/** A chat with the user, or keeping a game's settings in step with its document. */
type Purpose = "chat" | "sync";

/** Why no chat can start, or null. `connected`: the studio's endpoint for AIs is there. */
export function engineProblem(engine: EngineId, connected: boolean): string | null {
  const { name, app } = ENGINES[engine];
  if (findEngine(engine) === null) {
    return `${name} works through ${app}, which isn't installed on this computer. Set it up in Settings (AI).`;
  }
  if (connected) return null;
  return `${name} works on your game through the app's connection for AIs, which is off. Turn it on in Settings (AI).`;
}

const SYNC_MODEL: ChatModel = "claude-sonnet-5-5";
const SYNC_EFFORT: ChatEffort = "medium";

/** For work that nobody waits for. */
export function backgroundChoices(engine: EngineId): Pick<RunOptions, "model" | "effort"> {
  if (engine === "claude") return { model: SYNC_MODEL, effort: SYNC_EFFORT };
  return engine === "codex" ? { effort: "medium" } : {};
}

/** An agent's working folder in the game's data folder, and the file there that it reads its instructions from. */
function runPlace(engine: EngineId, plumoraDir: string, purpose: Purpose): Pick<RunOptions, "cwd" | "systemFile"> {
  if (engine === "claude") {
    const cwd = join(plumoraDir, "claude");
    return { cwd, systemFile: join(cwd, purpose === "chat" ? "system.md" : "design-sync.md") };
  }
  const cwd =
    engine === "codex" ? join(plumoraDir, "codex", purpose) : join(plumoraDir, "gemini", `plumora-${purpose}`);
  return { cwd, systemFile: join(cwd, engine === "codex" ? "AGENTS.md" : "GEMINI.md") };
}

type Preparation = Omit<RunOptions, "cwd" | "systemFile"> & { plumoraDir: string; purpose: Purpose; guide: string };

/** Lays out the agent's folder. No secret is written there: games are shared and copied. */
export async function prepareRun({ plumoraDir, purpose, guide, ...options }: Preparation): Promise<RunOptions> {
  const { engine, exe, mcp } = options;
  const place = runPlace(engine, plumoraDir, purpose);
  await mkdir(place.cwd, { recursive: true });
  await writeChanged(place.systemFile, engine === "gemini" ? `${guide}\n\n${GEMINI_TRUST}\n` : guide);
  if (engine === "gemini") await prepareGeminiFolder(place.cwd, mcp.url);
  if (engine === "codex") {
    await rm(join(place.cwd, "AGENTS.override.md"), { force: true }); // Codex would read it in place of ours
    void codexLimits(exe); // a fifth of a second that the first message needn't wait for
  }
  return { ...options, ...place };
}

/** Claude Code starts at once, the others with their first message. */
export function startRun(options: RunOptions): EngineRun {
  if (options.engine === "claude") return new ClaudeProcess(options);
  return new TurnRun(options.engine === "codex" ? CODEX : GEMINI, options);
}
