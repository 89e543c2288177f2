/** The packs of moves that come with the user's account. Nothing here ever fails: without them the studio goes on. */
import { createHash } from "node:crypto";
import { isRecord, recordOf } from "../../../shared/record.ts";
import type { AccountAccess } from "../../account/games-api.ts";
import { PACK_ID } from "./motion-packs.ts";

export const MAX_CLIP_BYTES = 64 * 1024 * 1024;
const ACCOUNT_CLIPS_BYTES = 64 * 1024 * 1024;
/** A listing is used so long without asking again. */
const ACCOUNT_FRESH_MS = 30_000;
const LISTING_LIMIT_MS = 15_000;
const CLIP_LIMIT_MS = 60_000;

export type AccountPack = { id: string; stamp: string; pack: unknown };
type Listing = { who: string; etag: string; takenAt: number; packs: AccountPack[] };

type GetAccount = () => Promise<AccountAccess | null>;

let account: GetAccount = async () => null;
let listing: Listing | null = null;
let asking: { who: string; answer: Promise<Listing> } | null = null;
/** By who, pack, stamp and file; the least recently used first. */
const clips = new Map<string, Uint8Array>();
const fetching = new Map<string, Promise<Uint8Array | null>>();

/** Says whose account it is. What is known of another one is forgotten. */
export function useAccountMotions(source: GetAccount): void {
  account = source;
  forget();
}

function forget(): void {
  listing = null;
  asking = null;
  clips.clear();
}

/** Who is signed in, and where. */
async function signedIn() {
  const access = await account().catch(() => null); // a keychain that doesn't open
  if (!access) return null;
  const server = access.server.replace(/\/+$/, "");
  const who = createHash("sha256").update(`${access.server}\n${access.token}`).digest("hex").slice(0, 16);
  return { who, url: `${server}/api/motion-library`, headers: { Authorization: `Bearer ${access.token}` } };
}

type Access = NonNullable<Awaited<ReturnType<typeof signedIn>>>;

export async function accountPacks(): Promise<AccountPack[]> {
  const access = await signedIn();
  if (listing && listing.who !== access?.who) forget();
  if (!access) return [];
  if (listing && Date.now() - listing.takenAt < ACCOUNT_FRESH_MS) return listing.packs;
  if (asking?.who !== access.who) {
    const request = { who: access.who, answer: askForListing(access, listing) };
    asking = request;
    void request.answer.then((answer) => {
      if (asking !== request) return; // somebody else has signed in meanwhile
      listing = answer;
      asking = null;
    });
  }
  return (await asking.answer).packs;
}

async function askForListing({ who, url, headers }: Access, last: Listing | null): Promise<Listing> {
  const same = { who, etag: last?.etag ?? "", takenAt: Date.now(), packs: last?.packs ?? [] };
  try {
    const response = await fetch(url, {
      headers: { ...headers, ...(last?.etag && { "If-None-Match": last.etag }) },
      signal: AbortSignal.timeout(LISTING_LIMIT_MS),
    });
    if (!response.ok) return { ...same, takenAt: Date.now() }; // also when nothing has changed
    const { packs } = recordOf(await response.json());
    return {
      who,
      etag: response.headers.get("etag") ?? "",
      takenAt: Date.now(),
      packs: (Array.isArray(packs) ? packs : []).filter(isPack),
    };
  } catch {
    return { ...same, takenAt: Date.now() }; // offline: asked again a little later
  }
}

function isPack(value: unknown): value is AccountPack {
  if (!isRecord(value)) return false;
  const { id, stamp, pack } = value;
  return typeof id === "string" && PACK_ID.test(id) && typeof stamp === "string" && Boolean(pack);
}

/** A file of a pack, as it was in that state of the pack. */
export async function accountClip(packId: string, stamp: string, file: string): Promise<Uint8Array | null> {
  const access = await signedIn();
  if (!access) return null;
  const key = `${access.who}/${packId}@${stamp}/${file}`;
  const known = clips.get(key);
  if (known) {
    clips.delete(key);
    clips.set(key, known);
    return known;
  }
  const made = fetching.get(key) ?? fetchClip(access, packId, file).finally(() => fetching.delete(key));
  fetching.set(key, made);
  const clip = await made;
  if (clip) keep(key, clip);
  return clip;
}

async function fetchClip({ url, headers }: Access, packId: string, file: string): Promise<Uint8Array | null> {
  try {
    const path = file.split("/").map(encodeURIComponent).join("/");
    const response = await fetch(`${url}/${packId}/${path}`, { headers, signal: AbortSignal.timeout(CLIP_LIMIT_MS) });
    if (!response.ok || Number(response.headers.get("content-length")) > MAX_CLIP_BYTES) return null;
    const clip = new Uint8Array(await response.arrayBuffer());
    return clip.byteLength <= MAX_CLIP_BYTES ? clip : null;
  } catch {
    return null; // offline: whoever wants the move is told that it can't be reached
  }
}

function keep(key: string, clip: Uint8Array): void {
  clips.set(key, clip);
  let total = [...clips.values()].reduce((sum, { byteLength }) => sum + byteLength, 0);
  for (const [oldest, { byteLength }] of clips) {
    if (total <= ACCOUNT_CLIPS_BYTES) return;
    clips.delete(oldest);
    total -= byteLength;
  }
}
