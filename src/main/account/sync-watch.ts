import { setTimeout as wait } from "node:timers/promises";
import type { AccountSync } from "../../shared/account.ts";
import type { EditOrigin } from "../../shared/history.ts";
import { exists, inPlainWords } from "../games/files.ts";
import { type Companion, type ProjectSession, registerStateSlice } from "../session/project-session.ts";
import { fromTheAccount, keepInAccount, syncOnce } from "./game-sync.ts";
import { type AccountAccess, SyncError, signInFirst } from "./games-api.ts";
import { LastLedgers } from "./last-ledgers.ts";
import { partCopy, syncFile } from "./ledger.ts";

const AFTER_EDIT_MS = 3000;
const EVERY_MS = 60_000;
const LAST_LIMIT_MS = 10_000;

/** Null when nobody is signed in; fails when the keychain doesn't answer. */
type GetAccount = () => Promise<AccountAccess | null>;

/** Keeps an open game in step with the account that keeps it, for as long as the game is open. */
export class SyncWatch implements Companion {
  status: AccountSync | null = null;
  readonly #session: ProjectSession;
  readonly #account: GetAccount;
  readonly #ledgers: LastLedgers;
  readonly #untold: string[] = [];
  /** Ends what is under way when the game can't wait for it any longer. */
  readonly #ending = new AbortController();
  #isKept = false;
  #isOver = false;
  #soon: NodeJS.Timeout | undefined;
  #next: NodeJS.Timeout | undefined;
  /** The latest exchange: they never overlap. */
  #latest: Promise<unknown> = Promise.resolve();

  constructor(session: ProjectSession, account: GetAccount, ledgers: LastLedgers) {
    this.#session = session;
    this.#account = account;
    this.#ledgers = ledgers;
  }

  changed(origin: EditOrigin): void {
    if (!fromTheAccount(origin)) this.soon();
  }

  /** One exchange for a burst of edits. */
  soon(ms = AFTER_EDIT_MS): void {
    if (!this.#isKept || this.#isOver) return;
    clearTimeout(this.#soon);
    this.#soon = setTimeout(() => this.run(), ms).unref();
  }

  /** One exchange behind the one under way, if the account keeps the game. It never fails: the status says how it went. */
  async run(): Promise<void> {
    clearTimeout(this.#soon);
    this.#soon = undefined;
    if (!this.#isKept) await partCopy(this.#session.dir).catch(() => {}); // it can't be read: the exchange says so
    this.#isKept ||= await exists(syncFile(this.#session.dir));
    if (!this.#isKept) return;
    const signedOut = "Sign in to your Plumora account to keep this game in step.";
    await this.#queue(syncOnce, new SyncError(401, "signed_out", signedOut)).catch(() => {});
  }

  /** Begins to keep the game in the account. Fails with a sentence for the user. */
  keep(): Promise<void> {
    return this.#queue(keepInAccount, signInFirst());
  }

  #queue(exchange: typeof syncOnce, signedOut: SyncError): Promise<void> {
    const run = this.#latest.then(async () => {
      clearTimeout(this.#next);
      const at = this.status?.at;
      try {
        const account = await this.#account();
        if (!account) throw signedOut;
        this.#tell({ state: "syncing", at });
        await exchange(this.#session, account, {
          ledgers: this.#ledgers,
          untold: this.#untold,
          signal: this.#ending.signal,
        });
        this.#isKept = true;
        const warnings = this.#untold.splice(0);
        this.#tell({ state: "synced", at: new Date().toISOString(), ...(warnings.length > 0 && { notes: warnings }) });
      } catch (error) {
        this.#isKept ||= await exists(syncFile(this.#session.dir));
        this.#tell(this.#isKept ? { ...problemOf(error), at } : null);
        throw error;
      } finally {
        if (this.#isKept && !this.#isOver) this.#next = setTimeout(() => this.run(), EVERY_MS).unref();
      }
    });
    this.#latest = run.catch(() => {});
    return run;
  }

  #tell(status: AccountSync | null): void {
    this.status = status;
    this.#session.changedSoon();
  }

  /** What was changed last still goes to the account, if that doesn't take too long. */
  async leave(): Promise<void> {
    if (this.#isOver) return;
    const isPending = this.#soon !== undefined;
    this.#isOver = true;
    if (isPending) void this.run();
    await Promise.race([this.#latest, wait(LAST_LIMIT_MS, undefined, { ref: false })]);
    clearTimeout(this.#next);
    this.#ending.abort();
  }
}

function problemOf(error: unknown): Extract<AccountSync, { error: string }> {
  const told = inPlainWords(error);
  if (!(error instanceof SyncError)) return { state: "error", error: told };
  if (error.status === 401) return { state: "signed_out", error: told };
  return { state: error.code === "offline" ? "offline" : "error", error: told };
}

const watches = new WeakMap<ProjectSession, SyncWatch>();

registerStateSlice("accountSync", (session) => {
  const status = watches.get(session)?.status;
  return status ? { accountSync: status } : {};
});

/** Has every game that opens watched; for the open games' `accompany`. The file is where this computer notes its ledgers. */
export function watchWith(account: GetAccount, ledgersFile: string) {
  const ledgers = new LastLedgers(ledgersFile);
  return (session: ProjectSession): Companion => {
    const watch = new SyncWatch(session, account, ledgers);
    watches.set(session, watch);
    void watch.run();
    return watch;
  };
}

/** Somebody has signed in: a game that the account keeps needn't wait for its next turn. */
export function syncNow(session: ProjectSession): void {
  void watches.get(session)?.run();
}

/** The watch over an open game; none over one that can only be read. */
export function watchOf(session: ProjectSession): SyncWatch {
  const watch = watches.get(session);
  if (!watch) throw new Error("This game can only be read here, so it can't be kept in the account from here.");
  return watch;
}
