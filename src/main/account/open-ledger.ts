import { basename } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { ProjectSession } from "../session/project-session.ts";
import { SyncError } from "./games-api.ts";
import type { LastLedgers } from "./last-ledgers.ts";
import { type SyncState, signed, writeSyncState } from "./ledger.ts";

export type SyncOptions = {
  ledgers: LastLedgers;
  /** What the user has to know. It is told by the exchange that succeeds, also for those that failed before it. */
  untold: string[];
  signal?: AbortSignal;
};

/** A game's ledger during an exchange, which may be cut short anywhere: each step is noted before it is made. */
export class OpenLedger {
  state: SyncState;
  /** Whether it counts as this computer's from the next note on. Another's that is found stays that until its design is here. */
  isOurs: boolean;
  readonly #session: ProjectSession;
  readonly #options: SyncOptions;
  #written: SyncState;

  constructor(found: SyncState, isOurs: boolean, session: ProjectSession, options: SyncOptions) {
    this.state = found;
    this.isOurs = isOurs;
    this.#session = session;
    this.#options = options;
    this.#written = found;
  }

  /** What it says is agreed must be on the disk before it is. */
  async note(changes: Partial<SyncState>): Promise<void> {
    const { dir } = this.#session;
    const notSaved = await this.#session.unsaved();
    if (notSaved !== null) throw new SyncError(0, "not_saved", `It isn't saved on this computer yet: ${notSaved}`);
    this.#options.signal?.throwIfAborted(); // the game may be open anew, with an exchange of its own
    this.state = { ...this.state, ...changes, folder: basename(dir) };
    if (isSameButTime(this.state, this.#written)) return; // a large game's takes megabytes, every minute that it is open
    const ours = this.isOurs ? await signed(dir, this.state) : null;
    this.state = ours ?? this.state;
    await writeSyncState(dir, this.state);
    if (ours) await this.#options.ledgers.note(ours.game, ours);
    this.#written = this.state;
  }
}

function isSameButTime(one: SyncState, other: SyncState): boolean {
  const fields = Object.keys({ ...one, ...other }) as (keyof SyncState)[];
  return fields.every((name) => name === "syncedAt" || isDeepStrictEqual(one[name], other[name]));
}
