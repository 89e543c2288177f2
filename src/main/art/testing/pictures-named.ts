import type { ProjectSession } from "../../session/project-session.ts";

/** All pictures that anything in the game names, asked of the game itself. */
export async function picturesNamedIn(session: ProjectSession): Promise<Set<string>> {
  const steps = session.changes.list(10_000);
  const values = await Promise.all(
    steps.flatMap(({ id, items }) => items.map(({ key }) => session.changes.detail(id, key))),
  );
  const chats = await Promise.all((await session.threads.list()).map(({ id }) => session.threads.history(id)));
  const text = JSON.stringify([session.design, session.file, values, chats]);
  return new Set(text.match(/img_[a-z0-9]+/g));
}
