import type { ConceptSection } from "../../../shared/design/design.ts";
import { type Agent, agentKey } from "../../chats/agent-runs.ts";
import type { ProjectSession } from "../../session/project-session.ts";

/** The texts of the game document's sections, as each AI read or wrote them last. */
const known = new WeakMap<ProjectSession, Map<string, string>>();

const keyOf = (agent: Agent, sectionId: string) => `${agentKey(agent)} ${sectionId}`;

export function noteSections(
  game: ProjectSession,
  agent: Agent,
  sections: readonly Pick<ConceptSection, "id" | "body">[],
): void {
  const texts = known.get(game) ?? new Map<string, string>();
  known.set(game, texts);
  for (const { id, body } of sections) texts.set(keyOf(agent, id), body);
}

/** Nothing when the AI hasn't read it, or did so before the game was opened. */
export function sectionRead(game: ProjectSession, agent: Agent, id: string): string | undefined {
  return known.get(game)?.get(keyOf(agent, id));
}
