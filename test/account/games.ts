import { createHash, randomBytes } from "node:crypto";

type Change = { key: string; json: string | null };

/** A game as the account keeps it: the newest change of every piece wins. */
export class AccountGameCopy {
  readonly id = `g_${randomBytes(6).toString("hex")}`;
  updatedAt = new Date().toISOString();
  rev = 0;
  readonly pieces = new Map<string, { json: string | null; rev: number }>();
  readonly files = new Map<string, Buffer>();

  constructor(readonly name: string) {}

  /** What the sender changed is taken, and what others have changed since `base` is given back. */
  exchange({ base, changes }: { base: number; changes: Change[] }) {
    const sent = new Set(changes.map(({ key }) => key));
    const news = [...this.pieces].filter(([key, { rev }]) => rev > base && !sent.has(key));
    const conflicts = changes.filter(({ key }) => (this.pieces.get(key)?.rev ?? 0) > base).map(({ key }) => key);
    if (changes.length > 0) {
      this.rev++;
      this.updatedAt = new Date().toISOString();
      for (const { key, json } of changes) this.pieces.set(key, { json, rev: this.rev });
    }
    return {
      rev: this.rev,
      changes: news.map(([key, { json }]) => ({ key, json })),
      files: [...this.files].map(([name, bytes]) => ({ name, hash: createHash("sha256").update(bytes).digest("hex") })),
      conflicts,
    };
  }
}
