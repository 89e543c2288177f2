import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { Design } from "../../../shared/design/design.ts";
import { emptyDesign } from "../../../shared/design/load.ts";
import { applyEdit } from "../../../shared/edits/apply.ts";
import type { Edit } from "../../../shared/edits/edit.ts";
import type { EditOrigin } from "../../../shared/history.ts";
import { ChangeStore } from "../change-store.ts";

export const USER: EditOrigin = { author: { kind: "user" } };
export const AI: EditOrigin = { author: { kind: "mcp", client: "Claude" } };

export function put(id: string, fields: object = {}, index?: number): Edit {
  return { type: "entity.restore", kind: "node", id, value: { id, key: id, name: id, ...fields }, index };
}

export function remove(id: string): Edit {
  return { type: "entity.restore", kind: "node", id, value: null };
}

type Committed = (before: Design, after: Design) => void;

/** A game with its history on the disk, changed as the studio does it: one edit at a time, each recorded. */
export class OpenGame {
  design: Design = emptyDesign();
  changes!: ChangeStore;
  /** The latest write of the design, which this game only pretends to have. */
  designWritten: Promise<void> = Promise.resolve();
  /** Why the studio refuses the steps of undo and redo. */
  refusal: string | undefined;
  readonly folder: string;

  private constructor(folder: string) {
    this.folder = folder;
  }

  static async create(...edits: Edit[]): Promise<OpenGame> {
    const game = new OpenGame(join(await mkdtemp(join(tmpdir(), "history-")), ".plumora", "history"));
    await mkdir(game.folder, { recursive: true });
    await game.reopen();
    if (edits.length > 0) await game.apply(edits, { author: { kind: "system", reason: "start" } });
    return game;
  }

  /** As after a crash: nothing is closed first. */
  async reopen(options: { readOnly?: boolean } = {}): Promise<void> {
    const deps = {
      apply: (edits: (live: Design) => Edit[], origin: EditOrigin, committed: Committed) =>
        this.apply(edits(this.design), origin, committed),
      onChange: () => {},
    };
    this.changes = await ChangeStore.load(this.folder, deps, { designWritten: () => this.designWritten, ...options });
  }

  async delete(): Promise<void> {
    await this.changes.close().catch(() => {});
    await rm(dirname(dirname(this.folder)), { recursive: true });
  }

  /** Gives the id of the changeset that the edits went into. */
  edit(origin: EditOrigin, ...edits: Edit[]): string {
    const result = applyEdit(this.design, { type: "batch", edits });
    if (!result.ok) throw new Error(result.error);
    const before = this.design;
    this.design = result.design;
    return this.changes.record(origin, before, result.design) ?? "";
  }

  async apply(edits: Edit[], origin: EditOrigin, committed?: Committed): Promise<{ ok: boolean; error?: string }> {
    if (this.refusal) return { ok: false, error: this.refusal };
    const before = this.design;
    try {
      this.edit(origin, ...edits);
      if (this.design !== before) committed?.(before, this.design);
    } catch (error) {
      return { ok: false, error: (error as Error).message };
    }
    this.changes.closeFor(origin);
    await this.changes.settled();
    return { ok: true };
  }

  ids(): string {
    return this.design.board.map(({ id }) => id).join(" ");
  }
}
