import { recordOf } from "../../shared/record.ts";
import { readJson, writeJson } from "../games/files.ts";

/** Some apps connect anew for every turn, and few of those sessions ever come back. */
const KEPT = 500;

/**
 * Which sessions had opened a game, also from earlier starts of the studio. An app that comes back with one of them must say again
 * which game it means: another one may be in the window by now, and would be changed in its place.
 */
export class ReturningApps {
  readonly #file: () => string;
  /** The app's name by session. */
  #sessions: Promise<Map<string, string>> | undefined;
  /** Those that came back, or are about to, until their app has said which game it means. */
  readonly #back = new Map<string, string>();

  constructor(file: () => string) {
    this.#file = file;
  }

  async hasGame(session: string, app: string): Promise<void> {
    const sessions = await this.#read();
    if (sessions.has(session)) return;
    sessions.set(session, app);
    for (const oldest of [...sessions.keys()].slice(0, -KEPT)) sessions.delete(oldest);
    await this.#write(sessions);
  }

  /**
   * The connection ends under these sessions. Some apps then greet anew and don't say which session was theirs. `hasSaid`: which
   * game it means, since it came back last.
   */
  async cutOff(cut: readonly { session: string; app: string; hasSaid: boolean }[]): Promise<void> {
    const sessions = await this.#read();
    for (const { session, app, hasSaid } of cut) {
      if (!hasSaid) await this.saidGame(app); // it goes on from one of those: they are the same app
      this.#back.set(session, app);
    }
    if (this.#back.size > 0) await this.#write(sessions);
  }

  async cameBack(session: string): Promise<void> {
    const app = (await this.#read()).get(session);
    if (app !== undefined) this.#back.set(session, app);
  }

  /** An app has said which game it means. Another of its name may have come back, too, and has to say so itself. */
  async saidGame(app: string): Promise<void> {
    const sessions = await this.#read();
    const session = [...this.#back].find(([, name]) => name === app)?.[0];
    if (session === undefined) return;
    this.#back.delete(session);
    sessions.delete(session); // its listening connection may yet come back by itself
  }

  /**
   * Whether an app that greets the studio may go on from a session that had opened a game. Of two that greet under one name
   * nobody can tell which it is: both have to say which game they mean.
   */
  async goesOn(app: string): Promise<boolean> {
    await this.#read();
    return [...this.#back.values()].includes(app);
  }

  #read(): Promise<Map<string, string>> {
    this.#sessions ??= readJson(this.#file())
      .catch(() => null) // an app must be able to connect all the same
      .then((kept) => {
        const sessions = new Map<string, string>();
        for (const [session, value] of Object.entries(recordOf(kept))) {
          const app = String(recordOf(value).cutOff ?? value);
          sessions.set(session, app);
          if (app !== value) this.#back.set(session, app);
        }
        return sessions;
      });
    return this.#sessions;
  }

  #write(sessions: ReadonlyMap<string, string>): Promise<void> {
    const entries = [...sessions].map(([session, app]) => [session, this.#back.has(session) ? { cutOff: app } : app]);
    return writeJson(this.#file(), Object.fromEntries(entries));
  }
}
