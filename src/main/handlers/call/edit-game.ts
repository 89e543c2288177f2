import type { Design } from "../../../shared/design/design.ts";
import type { Edit } from "../../../shared/edits/edit.ts";
import { type ToolOutput, toolError } from "../../../shared/tools/tool.ts";
import type { ProjectSession } from "../../session/project-session.ts";

/** What the user should undo at once is one edit. */
export function oneStep(edits: readonly Edit[]): Edit {
  return edits.length === 1 ? (edits[0] as Edit) : { type: "batch", edits };
}

/**
 * Changes the game and gives the tool's answer, with the id of what was made or changed unless other data is given. An edit
 * that builds on what is there is a function: agents call several tools at once.
 */
export async function applied(
  game: ProjectSession,
  edit: Parameters<ProjectSession["edit"]>[0],
  answer: string | ((after: Design) => string),
  data?: object,
): Promise<ToolOutput> {
  const result = await game.edit(edit);
  if (!result.ok) return toolError(result.error);
  const { design, id, warnings } = result;
  return {
    ok: true,
    text: typeof answer === "string" ? answer : answer(design),
    ...(data ? { data } : id ? { data: { id } } : {}),
    ...(warnings?.length && { warnings }),
  };
}
