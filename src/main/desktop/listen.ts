import { createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import { readFile, writeFile } from "node:fs/promises";
import { createServer, type RequestListener, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { handleErrors } from "../handle-errors.ts";

/**
 * Where the window's browser finds the studio's page and the games: this machine alone, under host names that are keys.
 * What it answers, `startLocalServer` says. A browser may ask before that: it waits.
 */
export type Listening = {
  server: Server;
  port: number;
  /** The host of "studio" or "game <id>", which no other program or website can guess. It is the same at every start. */
  host(name: string): string;
  /** Made anew at each start, and known to the window's browser alone. */
  cookie: { name: string; value: string };
  /** The same at every start: by it the first address knows the window's browser again. */
  lastingCookie: { name: string; value: string };
  /** A browser is called, which the first address may lead to the studio's page: once. */
  expect(): void;
  /** Whether a browser has come for a page: then it has shown its window. */
  wasAsked(): boolean;
  /** Where the first address leads a browser with this cookie, or null when nothing shows that it is the window's. */
  lead(cookie: string | undefined): string | null;
  /** Whether an address is one that `lead` gave. From then on it is none. */
  enters(host: string | undefined, path: string | undefined): boolean;
  answerWith(listener: RequestListener): void;
};

/**
 * What the window's browser is started with. Every user of this computer can read that, and the address of the studio's page
 * is a key: this one is no secret, and leads there only who is known. Under it the browser remembers the window's place, as
 * long as the host has no dot in it.
 */
export const FIRST_ADDRESS = "http://localhost/plumora-engine";

/** `addressFile` keeps the key: a page's local storage belongs to its origin, and must be there after a restart. */
export async function listen(addressFile: string): Promise<Listening> {
  const key = (await keptKey(addressFile)) ?? (await newKey(addressFile));
  const keyed = (name: string) => createHmac("sha256", key).update(name).digest("hex").slice(0, 32);
  const host = (name: string) => `${name.split(" ")[0]}.${keyed(name)}.localhost`;
  const lastingCookie = { name: "window", value: keyed("window") };
  let isExpected = false;
  let entrance: string | null = null;

  let answerWith: (listener: RequestListener) => void = () => {};
  const answering = new Promise<RequestListener>((resolve) => {
    answerWith = resolve;
  });
  let wasAsked = false;
  const server = createServer((request, response) => {
    wasAsked = true;
    void answering.then((answer) => answer(request, response));
  });
  handleErrors(server, (error) => console.warn(`the window's server: ${error.message}`));
  await once(server.listen(0, "127.0.0.1"), "listening");
  return {
    ...{ server, host, answerWith },
    port: (server.address() as AddressInfo).port,
    cookie: { name: "studio", value: secret() },
    lastingCookie,
    expect() {
      isExpected = true;
    },
    wasAsked: () => wasAsked,
    lead(cookie) {
      if (!isExpected || !isSame(cookie, `${lastingCookie.name}=${lastingCookie.value}`)) return null;
      isExpected = false;
      entrance = `${host("studio")}/?${secret()}`;
      return `http://${entrance}`;
    },
    enters(host, path) {
      if (entrance === null || !isSame(`${host}${path}`, entrance)) return false;
      entrance = null;
      return true;
    },
  };
}

/** Takes as long whatever is sent, so that nobody can guess a secret letter by letter. */
export function isSame(sent: string | undefined, wanted: string): boolean {
  const [a, b] = [Buffer.from(sent ?? ""), Buffer.from(wanted)];
  return a.length === b.length && timingSafeEqual(a, b);
}

const secret = () => randomBytes(32).toString("hex");

/** A file that can't be read is as good as none: only the page's own preferences hang on it. */
async function keptKey(file: string): Promise<string | null> {
  try {
    const { key } = JSON.parse(await readFile(file, "utf8"));
    return typeof key === "string" && key.length >= 32 ? key : null;
  } catch {
    return null;
  }
}

async function newKey(file: string): Promise<string> {
  const key = secret();
  await writeFile(file, JSON.stringify({ key }), { mode: 0o600 }).catch((error: Error) =>
    console.warn(`the window's preferences won't be there at the next start: ${error.message}`),
  );
  return key;
}
