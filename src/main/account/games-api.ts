/*
 * Turns calls about an account's games into authorized HTTP requests and checks what comes back.
 * Requests go through one function that yields the raw body or throws; JSON answers are then
 * parsed and held against a schema, while picture bytes pass through untouched. Failures carry a
 * status and a code, which callers branch on: the exchange treats 404 as a sign that the game may
 * be gone.
 */
import { z } from "zod";
import type { SyncChange } from "../../shared/entities/sync.ts";
import { recordOf } from "../../shared/record.ts";
import type { Account } from "../settings/settings.ts";
import { reasonOf } from "./account.ts";

const ANSWER_LIMIT_MS = 120_000;
const PICTURE_LIMIT_MS = 300_000;

export type AccountAccess = Pick<Account, "server" | "token"> & Partial<Account>;

/** What keeps a game from being exchanged with the account, as a sentence for the user. */
export class SyncError extends Error {
  readonly status: number;
  readonly code: string;

  constructor(status: number, code: string, message: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

export function signInFirst(): SyncError {
  return new SyncError(401, "signed_out", "Sign in to your Plumora account first (Settings).");
}

const Game = z.object({ id: z.string(), name: z.string(), updatedAt: z.string() });

/** What the account answers to an exchange; the design's part of it is read by whoever exchanges it. */
const Exchange = z.looseObject({
  rev: z.number(),
  changes: z.array(z.object({ key: z.string(), json: z.string().nullable() })),
  /** Every picture that the account has of the game. */
  files: z.array(z.object({ name: z.string(), hash: z.string() })).default([]),
  conflicts: z.unknown(),
});
export type Exchange = z.infer<typeof Exchange>;

/** The games that an account keeps. Everything fails with a `SyncError`, the network too. */
export function gamesApi({ server, token }: AccountAccess, signal?: AbortSignal) {
  // Without the trimming, a server noted with a slash at its end would give a double slash before
  // "api".
  const root = `${server.replace(/\/+$/, "")}/api/games`;

  async function ask(path: string, options: RequestInit = {}, limitMs = ANSWER_LIMIT_MS): Promise<Buffer> {
    // Made anew for each request, and it covers reading the body too, so an answer that stalls
    // halfway also ends.
    const limit = AbortSignal.timeout(limitMs);
    let response: Response;
    let body: Buffer;
    try {
      response = await fetch(`${root}${path}`, {
        ...options,
        headers: { ...options.headers, Authorization: `Bearer ${token}` },
        signal: signal ? AbortSignal.any([signal, limit]) : limit,
      });
      body = Buffer.from(await response.arrayBuffer());
    } catch (error) {
      // A cancel by the caller and a passed time limit land here as well, so they come out as
      // "offline" with status 0.
      throw unreached(error);
    }
    if (!response.ok) throw refusal(response.status, body);
    return body;
  }

  function send(path: string, body: object): Promise<unknown> {
    const headers = { "Content-Type": "application/json" };
    return ask(path, { method: "POST", headers, body: JSON.stringify(body) }).then(parsed);
  }

  // Encoding keeps an id or name within one segment of the path: "a/b" becomes "a%2Fb".
  const game = (id: string) => `/${encodeURIComponent(id)}`;
  const picture = (id: string, name: string) => `${game(id)}/files/${encodeURIComponent(name)}`;

  return {
    async list(): Promise<z.infer<typeof Game>[]> {
      return read(z.object({ games: z.array(Game) }), parsed(await ask(""))).games;
    },
    async create(name: string): Promise<string> {
      return read(z.object({ id: z.string().min(1) }), await send("", { name })).id;
    },
    // With no changes this only asks for what the account has since the base; a first fetch does
    // so with base 0.
    async exchange(id: string, body: { base: number; changes: readonly SyncChange[] }): Promise<Exchange> {
      return read(Exchange, await send(`${game(id)}/sync`, body));
    },
    async upload(id: string, name: string, bytes: Uint8Array<ArrayBuffer>): Promise<void> {
      const headers = { "Content-Type": "application/octet-stream" };
      await ask(picture(id, name), { method: "PUT", headers, body: bytes }, PICTURE_LIMIT_MS);
    },
    download(id: string, name: string): Promise<Buffer> {
      return ask(picture(id, name), {}, PICTURE_LIMIT_MS);
    },
  };
}
export type GamesApi = ReturnType<typeof gamesApi>;

function unreached(error: unknown): SyncError {
  return new SyncError(0, "offline", `Couldn't reach your account (${reasonOf(error)}).`);
}

/**
 * An answer of the wrong shape counts as not having reached the account, even when its HTTP status
 * was a success.
 */
function read<T>(form: z.ZodType<T>, answer: unknown): T {
  const { data, error } = form.safeParse(answer);
  if (error) throw unreached(error);
  return data;
}

/**
 * A body that isn't JSON becomes an empty object, so a success fails the schema's required fields
 * and a refusal falls back to its status.
 */
function parsed(body: Buffer): unknown {
  try {
    return JSON.parse(body.toString("utf8"));
  } catch {
    return {};
  }
}

/**
 * A 401 with an HTML page, for example, gives the code "signed_out" and the message "The account
 * answered with HTTP 401."
 */
function refusal(status: number, body: Buffer): SyncError {
  const { code, message } = recordOf(recordOf(parsed(body)).error);
  return new SyncError(
    status,
    typeof code === "string" ? code : status === 401 ? "signed_out" : "http",
    typeof message === "string" && message ? message : `The account answered with HTTP ${status}.`,
  );
}
