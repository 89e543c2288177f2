import { createHash, randomBytes } from "node:crypto";
import { readdir, readFile, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { z } from "zod";
import { isProjectId } from "../../shared/games.ts";
import { atOnce } from "../at-once.ts";
import { readJson, writeText } from "../games/files.ts";
import { dataPath } from "../games/game-folder.ts";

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
