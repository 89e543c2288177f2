import { watchOf, watchWith } from "../../src/main/account/sync-watch.ts";
import { ProjectStore } from "../../src/main/games/project-store.ts";
import { OpenSessions } from "../../src/main/session/open-sessions.ts";
import type { Design } from "../../src/shared/design/design.ts";

/**
 * Every value in the game says which changes of whom it builds on, so that afterwards none may be gone that a later one
 * didn't know of.
 */
export type Versions = Record<string, number>;

export async function openGame(root: string, server: string, token: string) {
  const store = new ProjectStore(() => root);
  const account = async () => ({ server, token });
  const sessions = new OpenSessions(store, { onChange() {}, accompany: watchWith(account, `${root}.json`) });
  const [game] = await store.list();
  const session = await sessions.session(game?.id);
  return { session, watch: watchOf(session) };
}

/** A line for each writer, since what several write in one text is joined. */
export function versionsIn(text = ""): Versions {
  const versions: Versions = {};
  for (const [, who = "", version] of text.matchAll(/(\w+) (\d+)/g)) {
    versions[who] = Math.max(versions[who] ?? 0, Number(version));
  }
  return versions;
}

export function textOf(versions: Versions): string {
  return Object.entries(versions)
    .map(([who, version]) => `${who} ${version}`)
    .join("\n\n");
}

export function thingsIn(design: Design): Record<string, Versions> {
  return Object.fromEntries(design.board.map(({ id, description }) => [id, versionsIn(description)]));
}
