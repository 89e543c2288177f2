import { z } from "zod";
import { readJson, writeText } from "../games/files.ts";

const Ledgers = z.record(z.string(), z.object({ id: z.string(), rev: z.number() }));
type Ledger = z.infer<typeof Ledgers>[string];

/**
 * Which ledger this computer wrote last for each game of the account. The one in the game's folder may be another: a cloud
 * drive brings other computers' ledgers, and a user puts back an older copy of the game.
 */
export class LastLedgers {
  readonly #file: string;
  #ledgers: Promise<Map<string, Ledger>> | undefined;

  constructor(file: string) {
    this.#file = file;
  }

  async of(game: string): Promise<Ledger | undefined> {
    return (await this.#all()).get(game);
  }

  async note(game: string, { id, rev }: Ledger): Promise<void> {
    const ledgers = await this.#all();
    ledgers.set(game, { id, rev });
    await writeText(this.#file, () => JSON.stringify(Object.fromEntries(ledgers)));
  }

  #all(): Promise<Map<string, Ledger>> {
    this.#ledgers ??= readJson(this.#file).then(
      (stored) => new Map(Object.entries(Ledgers.safeParse(stored).data ?? {})),
    );
    this.#ledgers.catch(() => {
      this.#ledgers = undefined; // another program holds it for a moment
    });
    return this.#ledgers;
  }
}
