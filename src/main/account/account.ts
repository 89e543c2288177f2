import { createHash } from "node:crypto";
import { ZodError } from "zod";
import { AccountAnswer, type AccountStatus, PlanCatalog } from "../../shared/account.ts";
import { recordOf } from "../../shared/record.ts";
import { proxyAdvice } from "../app/environment.ts";
import { whyUntrusted } from "../certificates.ts";
import type { Account, Settings } from "../settings/settings.ts";

const ANSWER_LIMIT_MS = 15_000;
const GOODBYE_LIMIT_MS = 10_000;
const SIGNED_OUT = "This computer was signed out of the account. Sign in again.";

/** Tells accounts apart in files that are passed on with a game, where nobody's address belongs. */
export function accountMark({ server, email }: Pick<Account, "server"> & Partial<Account>): string | undefined {
  if (!email) return undefined;
  const name = `${server.replace(/\/+$/, "")} ${email.toLowerCase()}`;
  return createHash("sha256").update(name).digest("hex").slice(0, 16);
}

type Asked = { token?: string; body?: object; limitMs?: number; signal?: AbortSignal };

/** One question to the account server, with or without an account. Fails only when there is no answer. */
export function askServer(
  server: string,
  path: string,
  { token, body, limitMs = ANSWER_LIMIT_MS, signal }: Asked = {},
): Promise<Response> {
  const limit = AbortSignal.timeout(limitMs);
  return fetch(`${server}${path}`, {
    method: body ? "POST" : "GET",
    headers: {
      ...(token && { Authorization: `Bearer ${token}` }),
      ...(body && { "Content-Type": "application/json" }),
    },
    body: body && JSON.stringify(body),
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
  });
}

/** Why the network gave no answer, in words that fit into brackets. */
export function reasonOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  // A network that wants a sign-in of its own first answers in the server's place.
  if (error instanceof SyntaxError || error instanceof ZodError) return "its answer can't be read";
  if (error.name === "TimeoutError") return "it didn't answer in time";
  if (!(error instanceof TypeError && error.cause)) return error.message;
  return whyUntrusted(error) ?? `there is no connection to it${proxyAdvice()}`;
}

/** The user's account as it stands now. A server that ended this computer's sign-in has it forgotten here, too. */
export async function accountStatus(settings: Settings, defaultServer: string): Promise<AccountStatus> {
  let account: Account | null;
  try {
    account = await settings.account();
  } catch (error) {
    const { account: stored } = await settings.toApi();
    return unreached({ email: stored?.email ?? "", server: stored?.server ?? defaultServer }, error);
  }
  if (!account) return { signedIn: false, server: defaultServer };
  const { server, token } = account;
  try {
    const response = await askServer(server, "/api/me", { token });
    if (response.status === 401) {
      await response.body?.cancel();
      // The answer may be to a token that a new sign-in has replaced meanwhile.
      if ((await settings.account())?.token !== token) return accountStatus(settings, defaultServer);
      await settings.clearAccount();
      return { signedIn: false, server: defaultServer, error: SIGNED_OUT };
    }
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    const told = AccountAnswer.parse(await response.json());
    return { signedIn: true, ...told, email: told.email ?? account.email, server };
  } catch (error) {
    return unreached(account, error);
  }
}

function unreached({ email, server }: Pick<Account, "email" | "server">, error: unknown): AccountStatus {
  return { signedIn: true, email, server, error: `Couldn't reach your account just now (${reasonOf(error)}).` };
}

/** Forgets the account, whether its server can be told or not. */
export async function signOut(settings: Settings): Promise<void> {
  const account = await settings.account().catch(() => null); // nobody can read the token: it is as good as forgotten
  if (account) {
    const told = askServer(account.server, "/api/app/signout", {
      token: account.token,
      body: {},
      limitMs: GOODBYE_LIMIT_MS,
    });
    await told.then((response) => response.body?.cancel()).catch(() => {}); // the server can end it on the account's page
  }
  await settings.clearAccount();
}

/** What the server sells; null when it can't be asked. */
export async function planCatalog(server: string): Promise<PlanCatalog | null> {
  try {
    const response = await askServer(server, "/api/app/plans");
    return response.ok ? PlanCatalog.parse(await response.json()) : null;
  } catch {
    return null;
  }
}

/** Whether art may go on in credits past a plan's limits. The status, read anew, tells whether the server took it. */
export async function setOverflow({ server, token }: Account, on: boolean): Promise<void> {
  const told = askServer(server, "/api/app/overflow", { token, body: { on } });
  await told.then((response) => response.body?.cancel()).catch(() => {});
}

/** The account's pages that the studio can open; anything else is the one on which credits are bought. */
export function accountTarget(wanted: unknown): string {
  return typeof wanted === "string" && /^(buy|plans|portal|plan:[a-z]{1,20}|credits:\d{1,4})$/.test(wanted)
    ? wanted
    : "buy";
}

export function isAboutCredits(target: string): boolean {
  return target === "buy" || target.startsWith("credits:");
}

/** The address of an account's page on which the user is signed in already, or null when the server gives none. */
export async function accountLink({ server, token }: Account, target: string): Promise<string | null> {
  try {
    const response = await askServer(server, "/api/app/web", { token, body: { to: target } });
    const { url } = recordOf(response.ok ? await response.json() : null);
    return typeof url === "string" && /^https?:\/\//.test(url) ? url : null;
  } catch {
    return null;
  }
}

/** Whether an address is one to which a purchase leads. */
export function paidAt(address: string): boolean {
  return /\/buy\/done\b|[?&](bought|subscribed)=1\b/.test(address);
}
