/*
 * Registers handlers for a game's history that take their arguments as one raw list. Each checks
 * the ids it needs before it opens the session, so a bad id fails without touching a game, and
 * then passes the call to that session's changes. Undo and redo also read a force flag from their
 * options.
 */
import type { Deps } from "../app/deps.ts";
import { flag, text, textList } from "./arguments.ts";

const LISTED = 30;
const MOST_LISTED = 400;

/** The history of a game: its steps, their review, undo and redo. */
export function registerChanges({ bridge, sessions }: Deps): void {
  const changes = async (id: unknown) => (await sessions.session(id)).changes;

  bridge.handle("changes:keep", async ([id, changesetId, keys]) => {
    const changeset = text(changesetId, "a changeset id");
    (await changes(id)).keep(changeset, textList(keys));
  });

  bridge.handle("changes:undo", async ([id, changesetId, keys, options]) => {
    const changeset = text(changesetId, "a changeset id");
    return (await changes(id)).undo(changeset, textList(keys), { force: flag(options, "force") });
  });

  bridge.handle("changes:redo", async ([id, changesetId, options]) => {
    const changeset = text(changesetId, "a changeset id");
    return (await changes(id)).redo(changeset, { force: flag(options, "force") });
  });

  bridge.handle("changes:list", async ([id, limit]) => {
    // Fractions are rounded down and the limit is capped: 12.7 gives 12, 1000 gives 400, and a
    // missing or negative limit gives 30.
    const count = typeof limit === "number" && limit > 0 ? Math.min(Math.floor(limit), MOST_LISTED) : LISTED;
    return (await changes(id)).list(count);
  });

  bridge.handle("changes:detail", async ([id, changesetId, key]) => {
    const changeset = text(changesetId, "a changeset id");
    const entity = text(key, "a key");
    return (await changes(id)).detail(changeset, entity);
  });
}
