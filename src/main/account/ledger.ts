import { createHash, randomBytes } from "node:crypto";
import { readdir, readFile, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { z } from "zod";
import { hashText } from "../../shared/entities/canonical.ts";
import { isWritten } from "../../shared/entities/join-pieces.ts";
import type { SyncBase } from "../../shared/entities/sync.ts";
import { isProjectId } from "../../shared/games.ts";
import { readJson, writeText } from "../games/files.ts";
import { dataPath } from "../games/game-folder.ts";
import type { Exchange } from "./games-api.ts";

/** What a picture's file may be called, here and in the account. */
export const PICTURE_NAME = /^[A-Za-z0-9][A-Za-z0-9._-]{0,119}$/;
const BEING_WRITTEN = /\.(part|tmp)$/;

/** A picture's size, the time of its last change, and its SHA-256. */
const Seen = z.tuple([z.number(), z.number(), z.string()]);

const SyncState = z.looseObject({
  /** The account's id of the game, and the server that keeps it. */
  game: z.string(),
  server: z.string(),
  /** The mark of the account that had the game last. */
  account: z.string().optional().catch(undefined),
  /** Each ledger that a computer writes has another one. */
  id: z.string().optional().catch(undefined),
  /** The hash of the design's file when this was written. A cloud drive may bring the two in any order. */
  design: z.string().optional().catch(undefined),
  /** The account had the game no more when it was asked last. */
  gone: z.literal(true).optional().catch(undefined),
  /** The name of the game's folder when this was written: a copy of the folder has another one. */
  folder: z.string().optional().catch(undefined),
  /** What both sides agreed on last: the account's number for it, and the hash of each piece and each picture. */
  rev: z.number(),
  entities: z.record(z.string(), z.string()).catch({}),
  files: z.record(z.string(), z.string()).catch({}),
  /** The texts that both sides agreed on, to bring together what each writes from then on. Older studios leave them as they were. */
  texts: z.record(z.string(), z.string()).optional().catch(undefined),
  /** The pictures whose hash is known, so that only those that changed are read again. */
  seen: z.record(z.string(), Seen).catch({}),
  syncedAt: z.string().optional().catch(undefined),
  /**
   * What both sides may know without its being noted above: pieces and pictures on their way to the account, by their
   * hash, or null for a removed one. It is there after an exchange that was cut short.
   */
  underway: z.record(z.string(), z.string().nullable()).optional().catch(undefined),
  /** The pictures that are being brought here, by their hash. It is there after an exchange that was cut short. */
  fetching: z.record(z.string(), z.string()).optional().catch(undefined),
  /** Texts that are being joined with the account's: the hash of what was here, and what had been agreed on until then. */
  joining: z
    .record(z.string(), z.object({ mine: z.string(), entity: z.string(), text: z.string().optional() }))
    .optional()
    .catch(undefined),
  /** What the texts that were sent last had been made from. Another computer may have sent its own in the same moment. */
  sentOver: z.record(z.string(), z.string()).optional().catch(undefined),
  /** What counts as agreed once the account's changes are in the game's design. */
  next: z
    .object({
      rev: z.number(),
      entities: z.record(z.string(), z.string()),
      texts: z.record(z.string(), z.string()).optional(),
    })
    .optional()
    .catch(undefined),
});
export type SyncState = z.infer<typeof SyncState>;

export function syncFile(gameFolder: string): string {
  return dataPath(gameFolder, "sync.json");
}

/** Null when the account doesn't keep the game. */
export async function readSyncState(gameFolder: string): Promise<SyncState | null> {
  const state = await storedState(gameFolder);
  return state && !(await isCopy(gameFolder, state)) ? state : null;
}

async function storedState(gameFolder: string): Promise<SyncState | null> {
  return SyncState.safeParse(await readJson(syncFile(gameFolder))).data ?? null;
}

/** Whether the game that this was noted for is still there, in the folder beside. */
async function isCopy(gameFolder: string, { game, folder }: SyncState): Promise<boolean> {
  if (!isProjectId(folder) || folder === basename(gameFolder)) return false;
  const original = await storedState(join(dirname(gameFolder), folder)).catch(() => null);
  return original?.game === game;
}

/**
 * A copy of a game's folder is a game of its own. Kept in step, it would be no backup any more, and what is tried out in it
 * would be done to the original.
 */
export async function partCopy(gameFolder: string): Promise<void> {
  const state = await storedState(gameFolder);
  if (state && (await isCopy(gameFolder, state))) await rm(syncFile(gameFolder), { force: true });
}

export function writeSyncState(gameFolder: string, state: SyncState): Promise<void> {
  return writeText(syncFile(gameFolder), `${JSON.stringify(state)}\n`);
}

/** The ledger as this computer's, for the design that is on the disk now. */
export async function signed(gameFolder: string, state: SyncState): Promise<SyncState & { id: string }> {
  return { ...state, id: randomBytes(6).toString("hex"), design: await designHash(gameFolder) };
}

async function designHash(gameFolder: string): Promise<string | undefined> {
  const bytes = await readFile(dataPath(gameFolder, "design.json")).catch(() => null);
  return bytes ? sha256(bytes) : undefined; // a game that is being fetched has none yet
}

/**
 * Whether another computer's ledger is here, and its design isn't yet. What was changed here since that exchange, offline or
 * signed out, is newer than it.
 */
export async function isDesignLate(gameFolder: string, { design, syncedAt = "" }: SyncState): Promise<boolean> {
  const file = await stat(dataPath(gameFolder, "design.json")).catch(() => null);
  if (!file || design === undefined || !(file.mtimeMs < Date.parse(syncedAt))) return false;
  return (await designHash(gameFolder)) !== design;
}

/** As if all that is here, but for newer pictures, had been agreed on: none of it is sent, and all of the account's is news. */
export function asLate(
  { next, underway, fetching, joining, sentOver, ...state }: SyncState,
  here: SyncBase,
  pictures: Pictures,
): SyncState {
  const since = Date.parse(state.syncedAt ?? "");
  const old = [...pictures].filter(([, [, changed]]) => changed < since);
  return { ...state, rev: 0, entities: here, files: { ...state.files, ...hashesOf(old) } };
}

export type Pictures = Map<string, z.infer<typeof Seen>>;

/** The game's pictures, without what is still being written and what other programs left there. */
export async function localPictures(gameFolder: string, seen: SyncState["seen"]): Promise<Pictures> {
  const folder = dataPath(gameFolder, "images");
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []); // there is none yet
  const names = entries.filter((entry) => !entry.isDirectory()).map(({ name }) => name);
  const pictures: Pictures = new Map();
  await atOnce(4, names.sort(), async (name) => {
    if (!PICTURE_NAME.test(name) || BEING_WRITTEN.test(name)) return;
    const path = dataPath(gameFolder, "images", name);
    try {
      const { size, mtimeMs } = await stat(path);
      const known = seen[name];
      const hash = known?.[0] === size && known[1] === mtimeMs ? known[2] : sha256(await readFile(path));
      pictures.set(name, [size, mtimeMs, hash]);
    } catch {
      // It was deleted just now, or another program holds it: the next exchange looks again.
    }
  });
  return pictures;
}

/** The pictures' hashes by their names. */
export function hashesOf(pictures: Iterable<[string, z.infer<typeof Seen>]>): Record<string, string> {
  return Object.fromEntries([...pictures].map(([name, [, , hash]]) => [name, hash]));
}

export function sha256(bytes: Uint8Array): string {
  return createHash("sha256").update(bytes).digest("hex");
}

/** Works on all items, a few at a time. The first failure ends it, once those that had begun are over. */
export async function atOnce<T>(count: number, items: readonly T[], work: (item: T) => Promise<void>): Promise<void> {
  const queue = [...items];
  let failed = false;
  const worker = async () => {
    for (let item = queue.shift(); item !== undefined && !failed; item = queue.shift()) {
      await work(item).catch((error) => {
        failed = true;
        throw error;
      });
    }
  };
  const ended = await Promise.allSettled(Array.from({ length: count }, worker));
  for (const end of ended) if (end.status === "rejected") throw end.reason;
}

/**
 * The studio was killed while it took over the account's changes. Either they are all in the design or none is: without
 * this, those that are would count as the user's own, and be sent back over newer ones. What was changed here since doesn't
 * tell.
 */
export function afterTakingOver({ next, ...state }: SyncState, here: SyncBase): SyncState {
  if (!next) return state;
  const taken = Object.keys({ ...next.entities, ...state.entities }).filter(
    (key) => next.entities[key] !== state.entities[key] && !(state.underway && key in state.underway),
  );
  const isIn = taken.length > 0 && !taken.some((key) => here[key] === state.entities[key]);
  return isIn ? { ...state, ...next } : state;
}

/** The studio was killed while it joined texts. Where what was here still stands alone, the account's text isn't in it yet. */
export function afterJoining({ joining = {}, ...state }: SyncState, here: SyncBase): SyncState {
  const [entities, texts] = [{ ...state.entities }, { ...state.texts }];
  for (const [key, { mine, entity, text }] of Object.entries(joining)) {
    if ((here[key] ?? "") !== mine) continue;
    entities[key] = entity;
    if (text === undefined) delete texts[key];
    else texts[key] = text;
  }
  return { ...state, entities, texts };
}

/** So long after a text was sent, one that knows nothing of it was written at the same time. Later, somebody wrote it anew. */
const CROSSED_MS = 90_000;

/**
 * Another computer sent its text in the same moment, and the account has it in place of ours. Both were made from what had been
 * agreed on before: that counts again, so that they are joined.
 */
export function afterCrossing(
  { sentOver = {}, ...state }: SyncState,
  { changes }: Pick<Exchange, "changes">,
): SyncState {
  const [entities, texts] = [{ ...state.entities }, { ...state.texts }];
  if (Date.now() - Date.parse(state.syncedAt ?? "") < CROSSED_MS) {
    for (const { key, json } of changes) {
      const [before, ours] = [sentOver[key], texts[key]];
      if (json === null || !before || !ours || json === before || !isUnknownTo(json, before, ours)) continue;
      entities[key] = hashText(before);
      texts[key] = before;
    }
  }
  return { ...state, entities, texts };
}

const segmenter = new Intl.Segmenter("ja", { granularity: "word" });

/** Whether a text has gone on from the earlier version: of the words that came and went since, it has at most half as in the later one. */
function isUnknownTo(text: string, before: string, after: string): boolean {
  const wordsIn = (text: string) =>
    new Set(Array.from(segmenter.segment(text), ({ segment, isWordLike }) => (isWordLike ? segment : "")));
  const [now, old, next] = [wordsIn(text), wordsIn(before), wordsIn(after)];
  const changed = [...old, ...next].filter((word) => old.has(word) !== next.has(word));
  const known = changed.filter((word) => now.has(word) === next.has(word));
  return changed.length > 0 && known.length <= changed.length / 2;
}

/**
 * The studio was killed while it fetched pictures. Those that got here are the account's own. What was drawn here since is newer
 * than the one that the account is known to have.
 */
export function afterFetching({ fetching = {}, ...state }: SyncState, pictures: Pictures): SyncState {
  const known = Object.entries(fetching).filter(([name]) => {
    const hash = pictures.get(name)?.[2];
    return hash !== undefined && hash !== state.seen[name]?.[2];
  });
  return { ...state, files: { ...state.files, ...Object.fromEntries(known) } };
}

/**
 * Something was on its way when an exchange was cut short, and this is what the account has now. What it knows of it isn't
 * news any more: sent again, it would take the place of what others have made of it since. What never got there stays news.
 */
export function afterCutShort(
  { underway = {}, ...state }: SyncState,
  here: SyncBase,
  pictures: Pictures,
  { changes, files }: Exchange,
): SyncState {
  const agreed = { entities: { ...state.entities }, files: { ...state.files } };
  const compare = (known: Record<string, string>, name: string, mine: string | null, theirs: string | null) => {
    const sent = underway[name];
    if (sent === undefined || theirs === (known[name] ?? null)) return; // what is there was there before
    if (theirs !== sent && mine !== sent) return; // both have gone on
    if (sent === null) delete known[name];
    else known[name] = sent;
  };
  const texts = { ...state.texts };
  for (const { key, json } of changes) {
    const hash = json === null ? null : hashText(json);
    // Where others have written on, it may have got there or not: then both texts are joined, on what was agreed before.
    if (isWritten(key) && json !== null && hash !== underway[key]) continue;
    compare(agreed.entities, key, here[key] ?? null, hash);
    if (isWritten(key) && json !== null) texts[key] = json;
  }
  for (const { name, hash } of files) compare(agreed.files, name, pictures.get(name)?.[2] ?? null, hash);
  return { ...state, ...agreed, texts };
}
