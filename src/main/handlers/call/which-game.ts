/** Which game an AI agent works on, whatever the user looks at meanwhile. */
import type { Deps } from "../../app/deps.ts";
import type { ProjectSession } from "../../session/project-session.ts";
import type { McpCaller } from "../handler.ts";

export const NO_GAME = "No game is open. Call list_games, then open_game (or new_game).";

/**
 * An agent that the studio started works on the game it was started for, other AI apps on the one in the window; both on
 * another one once they have opened it.
 */
export async function gameOf(deps: Deps, { run, opened }: McpCaller): Promise<ProjectSession | null> {
  const { sessions, store, games, goals } = deps;
  if (run) return sessions.session(goals.get(run)?.game ?? run.projectId);
  const isThere = opened && store.dir(opened.id) === opened.dir;
  const id = isThere ? opened.id : games.window;
  return id === null ? null : sessions.session(id);
}

/** Has the caller's next calls work on a game that it has opened. */
export function takeUp(deps: Deps, caller: McpCaller, { id, dir }: ProjectSession): void {
  if (caller.run) {
    deps.goals.goOn(caller.run, id); // the user reads the reply beside its game: the window follows at its end
  } else {
    caller.opened = { id, dir };
    showGame(deps, id);
  }
}

/** Has the window open a game, and brings it to the front. */
export function showGame({ bridge, showWindow }: Deps, id: string): void {
  bridge.push("app:openProject", id);
  showWindow().catch(() => {}); // it is closing, or was closed just now
}
