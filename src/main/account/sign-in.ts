import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { hostname } from "node:os";
import { recordOf } from "../../shared/record.ts";
import { handleErrors } from "../handle-errors.ts";
import type { Account } from "../settings/settings.ts";
import { reasonOf } from "./account.ts";

const BROWSER_LIMIT_MS = 600_000;
const STRANGER = "This sign-in didn't come from this copy of Plumora Engine. Start again from its Settings.";
export const CANCELLED = "Signing in was cancelled.";

/**
 * Signs in without a password ever passing through the studio: the user's browser shows the server's own page, comes back
 * to this computer with a code, and the code is traded for a token.
 */
export async function signIn(
  server: string,
  openPage: (address: string) => Promise<void>,
  signal: AbortSignal,
): Promise<Account> {
  const state = randomBytes(16).toString("base64url");
  const name = encodeURIComponent(computerName(hostname()));
  const code = await waitForCode({
    server,
    state,
    signal,
    open: (port) => openPage(`${server}/connect?port=${port}&state=${state}&name=${name}`),
  });
  return { server, ...(await tradeCode(server, code, signal)) };
}

/** What the account's page lists this computer as. */
export function computerName(host: string): string {
  return `Plumora Engine on ${host.split(".")[0] || "this computer"}`.slice(0, 80);
}

type Waiting = {
  server: string;
  /** What the browser must bring back: another program's or page's callback doesn't know it. */
  state: string;
  /** Sends the user to the server's page, which is told the port to come back to. */
  open(port: number): Promise<void>;
  signal?: AbortSignal;
  limitMs?: number;
};

/** The code that the browser brings back. Nothing listens any more once this is over. */
export async function waitForCode({
  server,
  state,
  open,
  signal,
  limitMs = BROWSER_LIMIT_MS,
}: Waiting): Promise<string> {
  const listener = createServer({ keepAlive: false });
  let timer: NodeJS.Timeout | undefined;
  try {
    return await new Promise<string>((resolve, reject) => {
      const cancel = () => reject(new Error(CANCELLED));
      handleErrors(listener, reject);
      signal?.addEventListener("abort", cancel, { once: true });
      if (signal?.aborted) cancel();
      timer = setTimeout(() => reject(new Error("Signing in took too long. Try again.")), limitMs);
      listener.on("request", ({ url = "" }, response) => {
        const [path, query] = url.split("?", 2);
        const told = new URLSearchParams(query);
        const code = told.get("code");
        if (path !== "/callback") return void answer(response, 404);
        if (told.get("state") !== state || !code) {
          return void answer(response, 400, { "Content-Type": "text/plain; charset=utf-8" }, STRANGER);
        }
        answer(response, 302, { Location: `${server}/connected` }).finally(() => resolve(code));
      });
      listener.listen(0, "127.0.0.1", () => {
        open((listener.address() as AddressInfo).port).catch(reject);
      });
    });
  } finally {
    clearTimeout(timer);
    listener.close();
    listener.closeAllConnections(); // browsers hold one open for later
  }
}

/** Over when the answer is on its way, or the browser has hung up. */
async function answer(response: ServerResponse, status: number, headers = {}, body = ""): Promise<void> {
  const sent = once(response, "close").catch(() => {});
  response.writeHead(status, { ...headers, Connection: "close" }).end(body);
  await sent;
}

/** No limit but the user's patience: they can cancel. */
async function tradeCode(
  server: string,
  code: string,
  signal?: AbortSignal,
): Promise<Pick<Account, "email" | "token">> {
  let response: Response;
  try {
    response = await fetch(`${server}/api/app/token`, {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({ code }),
      signal,
    });
  } catch (error) {
    throw new Error(signal?.aborted ? CANCELLED : `The account server couldn't be reached: ${reasonOf(error)}.`);
  }
  const { token, email, error } = recordOf(await response.json().catch(() => null));
  if (signal?.aborted) throw new Error(CANCELLED);
  if (response.ok && typeof token === "string" && token !== "") {
    return { token, email: typeof email === "string" ? email : "" };
  }
  const { message } = recordOf(error);
  throw new Error(
    typeof message === "string" && message ? message : `The account server answered with HTTP ${response.status}.`,
  );
}
