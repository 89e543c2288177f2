/** The three agents that can be the user's AI, each through what it has in common with the others. */
import { mkdir } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join, relative } from "node:path";
import { ENGINES, type EngineId, type EngineStatus } from "../../shared/engines.ts";
import type { RunOptions } from "../chats/agent-runs.ts";
import { refuseLinksOut } from "../games/game-folder.ts";
import type { Agent, Purpose } from "./agent.ts";
import { CLAUDE } from "./claude.ts";
import { CODEX } from "./codex.ts";
import { GEMINI } from "./gemini.ts";
import { type EngineRun, writeChanged } from "./run.ts";

export const ENGINE_AGENTS: Readonly<Record<EngineId, Agent>> = { claude: CLAUDE, codex: CODEX, gemini: GEMINI };

/** The agent's program, or null when the user hasn't installed it. Looks at the disk anew at every call. */
export function findEngine(engine: EngineId, env = process.env, home = homedir()): string | null {
  return ENGINE_AGENTS[engine].find(env, home);
}

/** Why no chat can start, or null. `connected`: the studio's endpoint for AIs is there. */
export function engineProblem(engine: EngineId, connected: boolean): string | null {
  const { name, app } = ENGINES[engine];
  if (findEngine(engine) === null) {
    return `${name} works through ${app}, which isn't installed on this computer. Set it up in Settings (AI).`;
  }
  if (connected) return null;
  return `${name} works on your game through the app's connection for AIs, which is off. Turn it on in Settings (AI).`;
}

/** Whether the user's AI is there and signed in. `connected`: the studio's connection for AIs is on. */
export async function engineStatus(engine: EngineId, connected: boolean): Promise<EngineStatus> {
  const exe = findEngine(engine);
  if (exe === null) return { engine, installed: false, signedIn: null, connected };
  return { engine, installed: true, ...(await ENGINE_AGENTS[engine].signedIn(exe)), connected };
}

type Preparation = Omit<RunOptions, "cwd" | "systemFile"> & { plumoraDir: string; purpose: Purpose; guide: string };

/**
 * Lays out the agent's folder. No secret is written there: games are shared and copied. They also come from anywhere, and the
 * agent deletes and writes there by itself, so no link there may lead out of the game.
 */
export async function prepareRun({ plumoraDir, purpose, guide, ...rest }: Preparation): Promise<RunOptions> {
  const agent = ENGINE_AGENTS[rest.engine];
  const { folder, file } = agent.place(purpose);
  const cwd = join(plumoraDir, folder);
  const options = { ...rest, cwd, systemFile: join(cwd, file) };
  await refuseLinksOut(dirname(plumoraDir), relative(dirname(plumoraDir), cwd), true);
  await mkdir(cwd, { recursive: true });
  await writeChanged(options.systemFile, agent.guide?.(guide) ?? guide);
  await agent.prepare?.(options);
  return options;
}

/** Claude Code starts at once, the others with their first message. */
export function startRun(options: RunOptions): EngineRun {
  return ENGINE_AGENTS[options.engine].start(options);
}
