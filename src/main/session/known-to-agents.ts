/**
 * What each AI knows of a game in which others write too: its files and texts, as the AI saw or wrote them last. So it
 * replaces nothing that it can't know of. It lies beside the game: an agent goes on with its conversation after the studio
 * was started anew, and writes from what it knew before.
 */
import { hostname } from "node:os";
import { recordOf } from "../../shared/record.ts";
import { type Agent, agentKey, type RunRef } from "../chats/agent-runs.ts";
import { readText, writeText } from "../games/files.ts";
import { dataPath } from "../games/game-folder.ts";
import type { ProjectSession } from "./project-session.ts";

/** What an AI knows, by what it is. */
type Known = Readonly<Record<string, unknown>>;

/** Of more, those are forgotten that have learnt nothing for the longest time. */
const MOST_AGENTS = 20;

const games = new WeakMap<ProjectSession, Promise<Map<string, Known>>>();

/** In one chat each AI has a conversation of its own, and it stays on its computer while the game may go to another. */
const keyOf = (agent: Agent) => [hostname(), agent.name, agentKey(agent)].join(" ");

const fileOf = ({ dir }: ProjectSession) => dataPath(dir, "cache", "known-to-agents.json");

function agentsOf(game: ProjectSession): Promise<Map<string, Known>> {
  const agents = games.get(game) ?? load(game);
  games.set(game, agents);
  return agents;
}

async function load(game: ProjectSession): Promise<Map<string, Known>> {
  try {
    const saved = recordOf(JSON.parse((await readText(fileOf(game))) ?? "{}"));
    return new Map(Object.entries(saved).map(([key, known]) => [key, recordOf(known)]));
  } catch {
    return new Map(); // then they have to read what they want to replace
  }
}

/** Gives nothing for what the AI has never seen. */
export async function knownTo(game: ProjectSession, agent: Agent): Promise<(what: string) => string | undefined> {
  const agents = await agentsOf(game);
  return (what) => {
    const state = agents.get(keyOf(agent))?.[what];
    return typeof state === "string" ? state : undefined;
  };
}

/** What was started for this begins a conversation anew: it knows nothing of what an earlier one has seen. */
export async function forget(game: ProjectSession, run: RunRef): Promise<void> {
  const agents = await agentsOf(game);
  const [here, there] = [`${hostname()} `, ` ${agentKey({ run })}`];
  const forgotten = [...agents.keys()].filter((key) => key.startsWith(here) && key.endsWith(there));
  for (const key of forgotten) agents.delete(key);
  if (forgotten.length > 0) await save(game, agents);
}

export async function learn(game: ProjectSession, agent: Agent, news: Readonly<Record<string, string>>): Promise<void> {
  const agents = await agentsOf(game);
  const key = keyOf(agent);
  const before = agents.get(key) ?? {};
  if (Object.entries(news).every(([what, state]) => before[what] === state)) return;
  agents.delete(key);
  agents.set(key, { ...before, ...news });
  for (const old of [...agents.keys()].slice(0, -MOST_AGENTS)) agents.delete(old);
  await save(game, agents);
}

async function save(game: ProjectSession, agents: ReadonlyMap<string, Known>): Promise<void> {
  if (game.refusal !== null) return;
  await writeText(fileOf(game), () => JSON.stringify(Object.fromEntries(agents))).catch(() => {}); // as when it can't be read
}
