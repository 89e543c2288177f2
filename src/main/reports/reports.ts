import { arch, platform, release } from "node:os";
import { setTimeout as wait } from "node:timers/promises";
import type { Done } from "../../shared/bridge.ts";
import { askServer } from "../account/account.ts";
import type { Settings } from "../settings/settings.ts";
import { redact, whoIsPrivate } from "./redact.ts";

const MAX_PER_SESSION = 20;
const MESSAGE_LENGTH = 500;
const DETAIL_LENGTH = 20_000;
const LIMIT_MS = 10_000;
const KEYCHAIN_LIMIT_MS = 2000;
/** The stack's top says whether two crashes are one. */
const KEY_LINES = 3;

type ReportDeps = {
  settings: Pick<Settings, "account" | "knownMcpToken" | "crashReports">;
  /** Where reports go while nobody is signed in. */
  server: () => string;
  version: string;
};

/** Tells the maker's server of crashes, if the user allows it, and of problems that the user describes. */
export class Reports {
  readonly #deps: ReportDeps;
  readonly #seen = new Set<string>();
  readonly #underway = new Set<Promise<unknown>>();

  constructor(deps: ReportDeps) {
    this.#deps = deps;
  }

  /** Never fails, and says each crash once: whoever reports one has enough to do. */
  async crash(place: "main" | "window", thrown: unknown, detail?: string): Promise<void> {
    const error = thrown instanceof Error ? thrown : new Error(String(thrown));
    const report = this.#reportCrash(`${place}: ${error.name}: ${error.message}`, detail ?? error.stack ?? "");
    this.#underway.add(report);
    await report.catch(() => {});
    this.#underway.delete(report);
  }

  async #reportCrash(message: string, detail: string): Promise<void> {
    if (!this.#deps.settings.crashReports) return;
    const key = `${message}\n${detail.split("\n").slice(0, KEY_LINES).join("\n")}`;
    if (this.#seen.has(key) || this.#seen.size >= MAX_PER_SESSION) return;
    this.#seen.add(key);
    await this.#send("crash", message, detail);
  }

  /** Over when no crash is on its way to the server any more. */
  async sent(): Promise<void> {
    await Promise.allSettled(this.#underway);
  }

  async problem(text: string): Promise<Done> {
    const told = text.trim();
    if (!told) return { ok: false, error: "Write what happened first." };
    try {
      const { ok } = await this.#send("feedback", told, told);
      return ok ? { ok } : { ok, error: "The report couldn't be sent. Try again in a minute." };
    } catch {
      return { ok: false, error: "The report couldn't be sent: check the internet connection." };
    }
  }

  async #send(kind: "crash" | "feedback", message: string, detail: string): Promise<Response> {
    const { settings, server, version } = this.#deps;
    // What a keychain hasn't given out yet isn't in any text either.
    const [account, mcpToken] = await Promise.all([soon(settings.account()), soon(settings.knownMcpToken())]);
    const secrets = [account?.token, account?.email, mcpToken].filter((secret) => typeof secret === "string");
    const known = whoIsPrivate(secrets);
    const response = await askServer(account?.server ?? server(), "/api/reports", {
      token: account?.token,
      limitMs: LIMIT_MS,
      body: {
        kind,
        // Cut only afterwards: half a secret has no form any more by which it could be found.
        message: redact(message, known).slice(0, MESSAGE_LENGTH),
        detail: redact(detail, known).slice(0, DETAIL_LENGTH),
        appVersion: version,
        platform: `${platform()} ${arch()} ${release()}`,
      },
    });
    await response.body?.cancel();
    return response;
  }
}

function soon<T>(secret: Promise<T>): Promise<T | null> {
  return Promise.race([secret.catch(() => null), wait(KEYCHAIN_LIMIT_MS, null, { ref: false })]);
}
