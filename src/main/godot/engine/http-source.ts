import { buffer } from "node:stream/consumers";
import { setTimeout as wait } from "node:timers/promises";
import { proxyAdvice } from "../../app/environment.ts";
import { whyUntrusted } from "../../certificates.ts";

/** A file on a web server, of which any part can be read without the rest. */
export type HttpSource = {
  size: number;
  read(offset: number, length: number): Promise<Buffer>;
  /** The same part piece by piece. A line that drops is taken up again where it broke. */
  stream(offset: number, length: number): AsyncIterable<Uint8Array>;
};

const MOST_REDIRECTS = 10;
const TRIES = 4;
/** Over a minute: a computer that wakes up has no network for a while. */
const TRIES_OF_DROPPED = 8;
const FIRST_WAIT_MS = 500;
/** A line on which nothing has come for so long is dead, though nobody says so. */
const SILENT_MS = 20_000;

/** Opens a file that the server gives in parts, or says why it can't. */
export async function openHttpSource(url: string, silentMs = SILENT_MS): Promise<HttpSource> {
  for (let tries = 1; ; tries++) {
    try {
      return await open(url, silentMs);
    } catch (error) {
      const isRefused = !(error as Error).cause; // and would be again; a line that fails or a busy server has a cause
      if (isRefused || tries >= TRIES) throw error;
      await wait(FIRST_WAIT_MS * 2 ** (tries - 1));
    }
  }
}

async function open(url: string, silentMs: number): Promise<HttpSource> {
  /** Where the last answer came from. Such addresses are good for minutes only, so after a failure the first one counts. */
  let address = url;

  async function request(first: number, last: number, signal: AbortSignal): Promise<Response> {
    const answer = await follow(address, { headers: { range: `bytes=${first}-${last}` }, signal });
    address = answer.status === 206 ? answer.url : url;
    return answer;
  }

  async function* stream(offset: number, length: number): AsyncGenerator<Uint8Array> {
    const end = offset + length;
    for (let [at, tries] = [offset, 1]; at < end; tries++) {
      const line = new AbortController();
      const silence = setTimeout(
        () => line.abort(new Error(`${url} has stopped answering`, { cause: "silence" })),
        silentMs,
      );
      try {
        const { status, body } = await request(at, end - 1, line.signal);
        if (status !== 206 || !body) throw new Error(`${url}: range ${offset}+${length} failed (HTTP ${status})`);
        for await (const piece of body) {
          yield piece;
          silence.refresh(); // whoever takes the pieces may be slow, too
          at += piece.length;
          tries = 1;
        }
        if (at < end) throw new Error(`${url}: range ${offset}+${length} ended early`);
      } catch (error) {
        address = url;
        const isDropped = (error as Error).cause !== undefined; // anything else is an answer
        if (tries >= (isDropped ? TRIES_OF_DROPPED : TRIES)) throw error;
        await wait(FIRST_WAIT_MS * 2 ** (tries - 1));
      } finally {
        clearTimeout(silence);
      }
    }
  }

  const probe = await request(0, 0, AbortSignal.timeout(silentMs));
  await probe.body?.cancel();
  if (probe.status !== 206) {
    const isBusy = probe.status === 429 || probe.status >= 500;
    throw new Error(`${url}: range requests not supported (HTTP ${probe.status})`, isBusy ? { cause: probe } : {});
  }
  const size = /\/(\d+)\s*$/.exec(probe.headers.get("content-range") ?? "")?.[1];
  if (size === undefined) throw new Error(`${url}: response has no Content-Range`);
  return { size: Number(size), read: (offset, length) => buffer(stream(offset, length)), stream };
}

/** What comes from there is run: every step must be on a line that nobody else can write to. */
async function follow(url: string, request: RequestInit): Promise<Response> {
  let address = new URL(url);
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    if (address.protocol !== "https:" && address.hostname !== "127.0.0.1") {
      throw new Error(`${address.origin} isn't a safe address to download programs from`);
    }
    const answer = await fetch(address, { ...request, redirect: "manual" }).catch((error: Error) => {
      const { message } = error.cause instanceof Error ? error.cause : error;
      const reason = whyUntrusted(error) ?? `${message}${proxyAdvice()}`;
      throw new Error(`${address.hostname} can't be reached: ${reason}`, { cause: error });
    });
    const location = answer.headers.get("location");
    if (answer.status < 300 || answer.status >= 400 || location === null) return answer;
    await answer.body?.cancel();
    address = new URL(location, address);
  }
  throw new Error(`${url} leads nowhere`);
}
