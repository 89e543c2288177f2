import type { ConceptSection } from "../../../shared/design/design.ts";
import type { Agent } from "../../chats/agent-runs.ts";
import { knownTo, learn } from "../../session/known-to-agents.ts";
import type { ProjectSession } from "../../session/project-session.ts";

const keyOf = (id: string) => `section:${id}`;

/** Keeps the texts of the game document's sections as an AI has just read or written them. */
export function noteSections(
  game: ProjectSession,
  agent: Agent,
  sections: readonly Pick<ConceptSection, "id" | "body">[],
): Promise<void> {
  return learn(game, agent, Object.fromEntries(sections.map(({ id, body }) => [keyOf(id), body])));
}

/** Gives a section's text as the AI knows it, by the section's id: nothing when it hasn't read it. */
export async function sectionsRead(game: ProjectSession, agent: Agent): Promise<(id: string) => string | undefined> {
  const known = await knownTo(game, agent);
  return (id) => known(keyOf(id));
}
