/** Which game an AI agent works on, whatever the user looks at meanwhile. */
import type { Deps } from "../../app/deps.ts";
import type { ProjectSession } from "../../session/project-session.ts";
import type { McpCaller } from "../handler.ts";

export const NO_GAME = "No game is open. Call list_games, then open_game (or new_game).";
/** Another game may be in the window by now, and would be changed in its place. */
const OPEN_AGAIN =
  "Plumora Engine was started anew, or its games were moved: call open_game again with the game that you work on (list_games shows them).";

/**
 * An agent that the studio started works on the game it was started for, other AI apps on the one in the window; both on
 * another one once they have opened it.
 */
export async function gameOf(deps: Deps, { run, opened }: McpCaller): Promise<ProjectSession | null> {
  const { sessions, store, games, replies } = deps;
  if (run) return sessions.session(replies.of(run)?.goal?.game ?? run.projectId);
  if (opened === undefined) return games.window === null ? null : sessions.session(games.window);
  if (opened === null || store.dir(opened.id) !== opened.dir) throw new Error(OPEN_AGAIN);
  return sessions.session(opened.id);
}

/** Has the caller's next calls work on a game that it has opened. */
export function takeUp(deps: Deps, caller: McpCaller, { id, dir }: ProjectSession): void {
  if (caller.run) {
    const goal = deps.replies.of(caller.run)?.goal;
    if (goal) goal.game = id; // the user reads the reply beside its game: the window follows at its end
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
