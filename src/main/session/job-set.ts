import { recordOf } from "../../shared/record.ts";
import { readJson, writeJson } from "../games/files.ts";

export type JobRow = { key: string; startedAt: string };

/**
 * The art jobs of one game that run now, one per key, mirrored in a file: a game that was closed in the middle of
 * them can say so when it is opened again.
 */
export class JobSet extends Set<string> {
  #file: string | null;
  readonly #startedAt = new Map<string, string>();
  /** Those that end without having been begun, since the game closes. */
  readonly #cutShort = new Map<string, JobRow>();
  #written: Promise<void> = Promise.resolve();

  /** Without a file the jobs are kept in memory only: nothing is written to a game that is read-only. */
  constructor(file: string | null) {
    super();
    this.#file = file;
  }

  override add(key: string): this {
    if (this.has(key)) return this;
    super.add(key);
    this.#startedAt.set(key, new Date().toISOString());
    this.#save();
    return this;
  }

  override delete(key: string): boolean {
    if (!super.delete(key)) return false;
    this.#startedAt.delete(key);
    this.#save();
    return true;
  }

  /** The next opening tells of these, too, though they don't run any more. */
  cutShort(keys: readonly string[]): void {
    for (const row of this.rows()) if (keys.includes(row.key)) this.#cutShort.set(row.key, row);
  }

  rows(): JobRow[] {
    const running = [...this].map((key) => ({ key, startedAt: this.#startedAt.get(key) ?? "" }));
    return [...running, ...[...this.#cutShort.values()].filter(({ key }) => !this.has(key))];
  }

  flushed(): Promise<void> {
    return this.#written;
  }

  /** From then on the file stays as it is: what runs now was cut short, and the game may be gone or open anew. */
  close(): Promise<void> {
    this.#file = null;
    return this.flushed();
  }

  #save(): void {
    if (this.#file === null) return;
    this.#written = writeJson(this.#file, this.rows(), { compact: true }).catch(() => {}); // never the job's failure
  }

  /** The jobs that the last session was closed during; the file is cleared. */
  static async leftIn(file: string): Promise<JobRow[]> {
    const stored = await readJson(file).catch(() => null);
    const rows = (Array.isArray(stored) ? stored : []).flatMap((row): JobRow[] => {
      const { key, startedAt } = recordOf(row);
      // What waits for its turn has a second key, which says so.
      return typeof key === "string" && !key.endsWith(":queued")
        ? [{ key, startedAt: typeof startedAt === "string" ? startedAt : "" }]
        : [];
    });
    if (rows.length > 0) await writeJson(file, [], { compact: true }).catch(() => {});
    return rows;
  }
}
