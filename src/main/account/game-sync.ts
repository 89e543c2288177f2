import { randomUUID } from "node:crypto";
import { mkdir, readFile, rename, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { hashText } from "../../shared/entities/canonical.ts";
import { isWritten } from "../../shared/entities/join-pieces.ts";
import {
  baseFromEntities,
  designFromEntities,
  type SyncChange,
  syncBase,
  syncEntities,
  syncStep,
  syncTexts,
} from "../../shared/entities/sync.ts";
import type { EditOrigin } from "../../shared/history.ts";
import { atOnce } from "../at-once.ts";
import { DesignFile } from "../games/design-file.ts";
import { writeJson, writeText } from "../games/files.ts";
import { dataPath } from "../games/game-folder.ts";
import type { ProjectStore } from "../games/project-store.ts";
import type { ProjectSession } from "../session/project-session.ts";
import { accountMark } from "./account.ts";
import { gaveWay, hasWritten, joinTexts } from "./both-wrote.ts";
import { afterCrossing, afterCutShort, afterFetching, afterJoining, afterTakingOver, asLate } from "./catch-up.ts";
import { type AccountAccess, type Exchange, type GamesApi, gamesApi, SyncError } from "./games-api.ts";
import {
  hashesOf,
  isDesignLate,
  localPictures,
  PICTURE_NAME,
  type Pictures,
  readSyncState,
  type SyncState,
  sha256,
  writeSyncState,
} from "./ledger.ts";
import { OpenLedger, type SyncOptions } from "./open-ledger.ts";

const TRANSFERS = 4;
const REASON = "sync";

/** The author of what comes from the account, each time as one step of the history. */
function fromAccount(): EditOrigin {
  return { author: { kind: "system", reason: REASON }, title: "From your account", batch: randomUUID() };
}

export function fromTheAccount({ author }: EditOrigin): boolean {
  return author.kind === "system" && author.reason === REASON;
}

/** What one exchange did. */
export type SyncResult = {
  rev: number;
  sent: number;
  received: number;
  conflicts: unknown;
  uploaded: number;
  downloaded: number;
};

const BACK =
  "Your account had a newer version of this game, and it is back. To have the copy instead, undo “From your account” in the history.";
const GONE =
  "Your account doesn't keep this game any more. To keep it there anew, choose “Keep in your account” in its menu at home.";

const bare = (server: string) => server.replace(/\/+$/, "");

/**
 * One exchange of an open game with the account's copy of it. What it does is noted down before and after, so that it can
 * be cut short anywhere and the next one goes on from there.
 */
export async function syncOnce(
  session: ProjectSession,
  account: AccountAccess,
  options: SyncOptions,
): Promise<SyncResult> {
  const api = gamesApi(account, options.signal);
  const state = await readSyncState(session.dir);
  if (!state) throw new SyncError(400, "not_kept", "This game isn't kept in your account.");
  const elsewhere = new SyncError(400, "other_account", "This game is kept in another account.");
  if (bare(state.server) !== bare(account.server)) throw elsewhere;
  const mark = accountMark(account);
  try {
    return await exchange(session, api, state, { ...options, mark });
  } catch (error) {
    if (!(error instanceof SyncError && error.status === 404)) throw error;
    if (mark && state.account && mark !== state.account) throw elsewhere;
    // Alone that proves nothing: a proxy or a server that is being moved answers so, too.
    const isGone = state.gone || !(await api.list()).some(({ id }) => id === state.game);
    if (!isGone) throw error;
    const now = (await readSyncState(session.dir)) ?? state;
    if (!now.gone) await writeSyncState(session.dir, { ...now, gone: true });
    throw new SyncError(404, "gone", GONE);
  }
}

async function exchange(
  session: ProjectSession,
  api: GamesApi,
  found: SyncState,
  { mark = found.account, ...options }: SyncOptions & { mark: string | undefined },
): Promise<SyncResult> {
  const { game } = found;
  const last = await options.ledgers.of(game);
  const isOwn = last?.id === found.id;
  const isLate = !isOwn && (await isDesignLate(session.dir, found));
  const ledger = new OpenLedger(found, !isLate, session, options);
  const here = () => syncBase(syncEntities(session.design));
  const pictures = await picturesOf(session, found.seen);
  ledger.state = isLate
    ? asLate(found, here(), pictures)
    : afterFetching(afterTakingOver(afterJoining(found, here()), here()), pictures);
  if (ledger.state.underway) {
    const known = await api.exchange(game, { base: ledger.state.rev, changes: [] });
    ledger.state = afterCutShort(ledger.state, here(), pictures, known);
  }
  const { rev, files } = ledger.state;

  const news = [...pictures].filter(([name, [, , hash]]) => files[name] !== hash);
  const uploads = hashesOf(news);
  if (news.length > 0) await ledger.note({ underway: uploads });
  await atOnce(TRANSFERS, news, async ([name, [, , hash]]) => {
    const bytes = await readFile(dataPath(session.dir, "images", name)).catch(() => null);
    if (bytes && sha256(bytes) === hash) await api.upload(game, name, bytes);
    else pictures.delete(name); // it was changed just now, and goes with the next exchange
  });

  const warnings = options.untold;
  if (ledger.state.sentOver || hasWritten(here(), ledger.state)) {
    const known = await api.exchange(game, { base: rev, changes: [] });
    ledger.state = afterCrossing(ledger.state, known);
    const note = (agreed: Partial<SyncState>) => ledger.note(agreed);
    warnings.push(...(await joinTexts(session, ledger.state, known, { origin: fromAccount(), note })));
    ledger.state = { ...ledger.state, joining: undefined };
  }
  let sentOver: SyncState["sentOver"];
  const step = await syncStep({
    design: () => session.design,
    base: ledger.state.entities,
    rev,
    async send(body) {
      const pieces = body.changes.map(({ key, json }) => [key, json === null ? null : hashText(json)] as const);
      const { texts = {}, entities } = ledger.state;
      const sentTexts = pieces.flatMap(([key, hash]) =>
        hash && key in entities && texts[key] ? [[key, texts[key]]] : [],
      );
      if (sentTexts.length > 0) sentOver = Object.fromEntries(sentTexts);
      // Should it be cut short, others may write on in what is new.
      const news = body.changes.flatMap(({ key, json }) =>
        json && !(key in entities) && isWritten(key) ? [[key, json]] : [],
      );
      const underway = { ...uploads, ...Object.fromEntries(pieces) };
      if (pieces.length > 0) await ledger.note({ underway, texts: { ...texts, ...Object.fromEntries(news) } });
      const answer = await api.exchange(game, body);
      return isLate ? withRemovals(answer, Object.keys(here()), body.changes) : answer;
    },
    beforeApply: ({ rev, base, texts }) => ledger.note({ next: { rev, entities: base, texts } }),
    async apply(edit) {
      const applied = await session.applyEdits((live) => [edit(live)], fromAccount());
      if (!applied.ok) throw cantOpen(applied.error);
      warnings.push(...(applied.warnings ?? []));
      return applied;
    },
  });

  ledger.isOurs = true;
  const { files: theirs, conflicts } = step.answer as Exchange;
  const known = new Set(theirs.map(({ name }) => name));
  const missing = theirs.filter(({ name, hash }) => pictures.get(name)?.[2] !== hash);
  await ledger.note({
    account: mark,
    rev: step.rev,
    entities: step.base,
    texts: step.texts,
    sentOver,
    next: undefined,
    // All that is here has been uploaded: where the account has another one by now, that one is the newer.
    files: { ...files, ...hashesOf([...pictures].filter(([name]) => known.has(name))) },
    seen: Object.fromEntries(pictures),
    underway: undefined,
    gone: undefined,
    fetching: missing.length > 0 ? Object.fromEntries(missing.map(({ name, hash }) => [name, hash])) : undefined,
    syncedAt: new Date().toISOString(), // before the design's hash is taken: a design that is older has to be that one
  });
  const fetched = await fetchPictures(api, game, session.dir, missing, pictures);
  const now = fetched.size > 0 ? await localPictures(session.dir, ledger.state.seen) : pictures;
  await ledger.note({
    files: { ...ledger.state.files, ...Object.fromEntries(fetched) },
    seen: Object.fromEntries(now),
    fetching: undefined,
  });
  const { sent, received } = step;
  warnings.push(...step.lost.map(gaveWay));
  if (received > 0 && last && !isOwn && found.rev < last.rev) warnings.push(BACK);
  return { rev: step.rev, sent, received, conflicts, uploaded: news.length, downloaded: fetched.size };
}

/** The account's whole design takes the place of the one here: what only the latter has goes, unless it was just sent. */
function withRemovals(answer: Exchange, here: string[], sent: readonly SyncChange[]): Exchange {
  const known = new Set([...answer.changes, ...sent].map(({ key }) => key));
  const removals = answer.changes.length > 0 ? here.filter((key) => !known.has(key)) : [];
  return { ...answer, changes: [...answer.changes, ...removals.map((key) => ({ key, json: null }))] };
}

/** The pictures as they were found last, by open game. To look at every file of thousands takes a second. */
const looks = new WeakMap<ProjectSession, { pictures: Pictures; folderTime: number; refreshed: number }>();
/** Two changes within this time may leave a folder with the same time. */
const FOLDER_TIME_MS = 3000;

/**
 * Every file is looked at when the game is opened or shown, and then only when the folder's own time has changed: the studio
 * moves each new picture into its place, which changes that.
 */
async function picturesOf(session: ProjectSession, seen: SyncState["seen"]): Promise<Pictures> {
  const { refreshed } = session;
  const folder = await stat(dataPath(session.dir, "images")).catch(() => null);
  const last = looks.get(session);
  if (last && last.refreshed === refreshed && last.folderTime === folder?.mtimeMs) return new Map(last.pictures);
  const pictures = await localPictures(session.dir, seen);
  if (folder && Date.now() - folder.mtimeMs > FOLDER_TIME_MS) {
    looks.set(session, { pictures: new Map(pictures), folderTime: folder.mtimeMs, refreshed });
  }
  return pictures;
}

function cantOpen(reason: string): SyncError {
  const problem = "The account's copy of this game has something this version of Plumora Engine can't open";
  return new SyncError(422, "cant_open", `${problem} (${reason}). Update Plumora Engine.`);
}

/**
 * Brings pictures of the account here, and gives their hashes. One that was changed here since it was looked at stays: it
 * goes to the account next.
 */
async function fetchPictures(
  api: GamesApi,
  game: string,
  gameFolder: string,
  wanted: Exchange["files"],
  seen: Pictures,
): Promise<Map<string, string>> {
  const strange = wanted.find(({ name }) => !PICTURE_NAME.test(name));
  if (strange) {
    const name = strange.name.slice(0, 60);
    const problem = `The account sent a picture named "${name}", which isn't a file name: nothing was written.`;
    throw new SyncError(502, "bad_file", problem);
  }
  const fetched = new Map<string, string>();
  await atOnce(TRANSFERS, wanted, async ({ name }) => {
    const bytes = await api.download(game, name);
    const path = dataPath(gameFolder, "images", name);
    await writeText(`${path}.part`, bytes);
    const now = await stat(path).catch(() => null);
    const [size, changed] = seen.get(name) ?? [];
    if (now?.size !== size || now?.mtimeMs !== changed) return void (await rm(`${path}.part`, { force: true }));
    await rename(`${path}.part`, path);
    fetched.set(name, sha256(bytes));
  });
  return fetched;
}

/** Begins to keep a game in the account, or brings one that it keeps already into step. */
export async function keepInAccount(
  session: ProjectSession,
  account: AccountAccess,
  options: SyncOptions,
): Promise<SyncResult> {
  const state = await readSyncState(session.dir);
  if (!state || state.gone) {
    const game = await gamesApi(account, options.signal).create(session.design.title);
    const { server } = account;
    const ledger = { game, server: bare(server), account: accountMark(account), rev: 0 };
    await writeSyncState(session.dir, { ...ledger, entities: {}, files: {}, seen: {} });
  }
  return syncOnce(session, account, options);
}

/**
 * Brings a game of the account to this computer and gives its id here. It is made in a folder that no list shows, and
 * becomes a game once it is whole; what a killed studio had fetched already is used.
 */
export async function fetchAccountGame(store: ProjectStore, account: AccountAccess, game: string): Promise<string> {
  const folder = join(store.root, `.${game}.part`);
  try {
    await fetchInto(folder, account, game);
    return await store.adopt(folder);
  } catch (error) {
    await rm(folder, { recursive: true, force: true }).catch(() => {}); // what went wrong first is told
    throw error;
  }
}

async function fetchInto(folder: string, account: AccountAccess, game: string): Promise<void> {
  const api = gamesApi(account);
  const { rev, changes, files } = await api.exchange(game, { base: 0, changes: [] });
  const pieces = changes.flatMap(({ key, json }) => (json === null ? [] : [[key, JSON.parse(json)]]));
  const entities = Object.fromEntries(pieces);
  const design = designFromEntities(entities);

  await mkdir(dataPath(folder, "images"), { recursive: true });
  const there = await localPictures(folder, {});
  const missing = files.filter(({ name, hash }) => there.get(name)?.[2] !== hash);
  await fetchPictures(api, game, folder, missing, there);
  const pictures = await localPictures(folder, {});
  const now = new Date().toISOString();
  await writeJson(dataPath(folder, "project.json"), { version: 2, createdAt: now, updatedAt: now, costUsd: 0 });
  const agreed = baseFromEntities(design, entities);
  await writeSyncState(folder, {
    game,
    server: bare(account.server),
    account: accountMark(account),
    rev,
    entities: agreed,
    texts: syncTexts(syncEntities(design), agreed),
    files: hashesOf(pictures),
    seen: Object.fromEntries(pictures),
    syncedAt: now,
  });
  await new DesignFile(folder).write(design);
}
