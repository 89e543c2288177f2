/** What each AI knows of the game document: its sections' texts as it read or wrote them last. */
import type { ConceptSection } from "../../../shared/design/design.ts";
import type { ProjectSession } from "../../session/project-session.ts";
import type { ToolContext } from "../handler.ts";

const known = new WeakMap<ProjectSession, Map<string, Map<string, string>>>();

/** An agent of the studio's own is another one in each chat, and goes on there from message to message. */
const readerOf = ({ caller: { name, run } }: ToolContext) => (run ? `run:${run.threadId}` : `app:${name}`);

export function noteSections(call: ToolContext, sections: readonly Pick<ConceptSection, "id" | "body">[]): void {
  const readers = known.get(call.game) ?? new Map<string, Map<string, string>>();
  known.set(call.game, readers);
  const texts = readers.get(readerOf(call)) ?? new Map<string, string>();
  readers.set(readerOf(call), texts);
  for (const { id, body } of sections) texts.set(id, body);
}

/** Nothing when the AI hasn't read it, or did so before the game was opened. */
export function sectionRead(call: ToolContext, id: string): string | undefined {
  return known.get(call.game)?.get(readerOf(call))?.get(id);
}
