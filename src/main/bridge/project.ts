/*
 * Lets the window edit one open game, refresh it, sync its design and walk its history. Parsers
 * check the arguments first; each handler then finds the session by game id and works on it. An
 * edit can carry the design version that it was made from, and is turned down if the session has
 * moved on since. The answer to an edit brings the session's state either way, so the window can
 * catch up.
 */
import { fail } from "../../shared/edits/edit.ts";
import { ChatContext } from "../../shared/entities/chat-context.ts";
import type { Deps } from "../app/deps.ts";
import { openFolder } from "../desktop/system.ts";
import { designSyncOf } from "../partner/design-sync.ts";
import { fields, flags, gameId, matching, text, texts } from "./arguments.ts";

const LISTED = 30;
const MOST_LISTED = 400;

/**
 * One shared object, because the edit handler recognises a late edit by identity and not by its
 * text.
 */
const LATE = fail("the game was changed meanwhile");
/**
 * Anything but a number becomes undefined, and such an edit is applied without a version check.
 */
const designVersion = (value: unknown) => (typeof value === "number" ? value : undefined);

/** What the window does with one open game: its edits, and their review, undo and redo. */
export function registerProject({ bridge, sessions }: Deps): void {
  bridge.handle("project:edit", [gameId, fields, designVersion], async (id, edit, madeFrom) => {
    const session = await sessions.session(id);
    // Passed as a function, so the version is compared when the session runs it and not when the
    // message arrives. An edit made from version 7 becomes LATE if the session is at 8 by then.
    const result = await session.edit(() =>
      madeFrom === undefined || madeFrom === session.designVersion ? edit : LATE,
    );
    // Read after the edit has settled, so it holds the outcome; read earlier, the window would be
    // sent the design from before its own edit.
    const state = session.state();
    if (!result.ok) return { ok: false, error: result.error, state, ...(result === LATE && { isLate: true }) };
    return { ok: true, id: result.id, warnings: result.warnings, state };
  });

  bridge.handle("project:refresh", [gameId], async (id) => {
    const session = await sessions.session(id);
    await session.refresh(); // a folder that is gone may be on a drive that comes back: what isn't saved waits for it
    const isCurrent = session.refusal === null; // else a newer studio may have the game now
    // A session that still refuses is replaced by what sessions.refreshed gives for the same id,
    // and that one's state is the answer.
    return (isCurrent ? session : await sessions.refreshed(id)).state();
  });

  bridge.handle("project:syncDesign", [gameId, flags("leaving")], async (id, options) => {
    const sync = designSyncOf(await sessions.session(id));
    // A game may have no design sync; then both calls are skipped and the window gets no error.
    await (options?.leaving ? sync?.leftDesign() : sync?.runDesignSync());
  });

  bridge.handle("project:setContext", [gameId, matching(ChatContext, "a chat context")], async (id, context) => {
    (await sessions.session(id)).context = context;
  });

  // For scripts that drive the page, which itself asks for "threads:history".
  bridge.handle("project:history", [gameId], async (id) => (await sessions.session(id)).threads.history("main"));

  bridge.handle("project:reveal", [gameId], async (id) => openFolder((await sessions.session(id)).dir));

  const changes = async (id: string) => (await sessions.session(id)).changes;
  const changeset = text("a changeset id");

  bridge.handle("changes:keep", [gameId, changeset, texts], async (id, changesetId, keys) => {
    (await changes(id)).keep(changesetId, keys);
  });

  bridge.handle("changes:undo", [gameId, changeset, texts, flags("force")], async (id, changesetId, keys, options) =>
    (await changes(id)).undo(changesetId, keys, options),
  );

  bridge.handle("changes:redo", [gameId, changeset, flags("force")], async (id, changesetId, options) =>
    (await changes(id)).redo(changesetId, options),
  );

  // A reply can span several changesets, so its ids come as a list; anything else becomes an empty
  // list, whereas keys that aren't a list stay undefined.
  const reply = (ids: unknown) => texts(ids) ?? [];
  bridge.handle("changes:undoReply", [gameId, reply, texts, flags("force")], async (id, changesetIds, keys, options) =>
    (await changes(id)).undoReply(changesetIds, keys, options),
  );

  bridge.handle("changes:redoReply", [gameId, reply, flags("force")], async (id, changesetIds, options) =>
    (await changes(id)).redoReply(changesetIds, options),
  );

  // Keeps the number of listed steps bounded: 50 stays 50, 5000 becomes 400, and text, a negative
  // number or nothing at all becomes 30.
  const count = (limit: unknown) =>
    typeof limit === "number" && limit > 0 ? Math.min(Math.floor(limit), MOST_LISTED) : LISTED;
  bridge.handle("changes:list", [gameId, count], async (id, limit) => (await changes(id)).list(limit));

  bridge.handle("changes:detail", [gameId, changeset, text("a key")], async (id, changesetId, key) =>
    (await changes(id)).detail(changesetId, key),
  );
}
