import { randomBytes } from "node:crypto";
import type { Design } from "../../shared/design/design.ts";
import { type Collection, collectionOf, targetKey } from "../../shared/entities/collections.ts";
import type { Changeset, EditOrigin, HistorySlice, UndoResult } from "../../shared/history.ts";
import { type ChangesetSnapshots, foldEdit, newDraft, slotOf } from "./changeset.ts";
import { diffEntities, type EntityDiff, entityHash } from "./diff.ts";
import { HistoryFiles, type HistoryIndex, type HistoryOptions } from "./history-files.ts";
import { noteRecut, uncut } from "./recuts.ts";
import { type ApplyStep, judge, type RestorableHistory, restore, restoreAll, type Span } from "./restoring.ts";
import { defaultTitle, HISTORY_IN_STATE, hasPending, historySlice, mcpTitle, userTitle } from "./slice.ts";
import { missingNotes } from "./undo.ts";

/** The changeset of an AI app closes after this long without an edit. */
const MCP_WINDOW_MS = 120_000;
/** So does the user's, and one made of what an edit set off after its step was over. */
const USER_COALESCE_MS = 3000;
/** Who works without a pause still takes back no more than this long at once. */
const USER_STEP_MS = 10_000;
/** The values of an open changeset are written after this long without an edit. */
const SNAPSHOT_IDLE_MS = 3000;
const MAX_CHANGESETS = 400;
const MAX_SNAPSHOT_BYTES = 64 * 1024 * 1024;
const FINISHED_SLOTS = 500;

export type ChangeStoreDeps = {
  apply: ApplyStep;
  /** What `state` gives has changed. */
  onChange: () => void;
};

/** The history of one open game: every edit is recorded in a changeset of its author, to be reviewed, undone and redone. */
export class ChangeStore {
  readonly #files: HistoryFiles;
  readonly #index: HistoryIndex;
  readonly #deps: ChangeStoreDeps;
  /** The one changeset that each author collects edits in. A late one holds what a turn or step has set off after its end. */
  readonly #open = new Map<string, { id: string; late: boolean; batch: string | undefined }>();
  /** Turns and steps that are over, the latest last. What they set off may still make edits. */
  readonly #finished = new Set<string>();
  /** The changesets of an agent's turn. */
  readonly #turns = new Map<string, string[]>();
  readonly #restorable: RestorableHistory;
  #timer: NodeJS.Timeout | undefined;
  /** The tail of undos and redos; it never fails. */
  #steps: Promise<unknown> = Promise.resolve();

  private constructor(files: HistoryFiles, index: HistoryIndex, deps: ChangeStoreDeps) {
    this.#files = files;
    this.#index = index;
    this.#deps = deps;
    const end = (id: string) => {
      for (const [slot, open] of [...this.#open]) if (open.id === id) this.#close(slot);
    };
    this.#restorable = { files, index, apply: deps.apply, end, changed: () => this.#changed() };
  }

  /** `folder` is the game's history folder; it needn't exist. */
  static async load(folder: string, deps: ChangeStoreDeps, options: HistoryOptions = {}): Promise<ChangeStore> {
    const { files, index } = await HistoryFiles.load(folder, options);
    return new ChangeStore(files, index, deps);
  }

  /** Records one applied edit, and gives the id of its changeset; undefined when the edit changed nothing. */
  record(origin: EditOrigin, before: Design, after: Design): string | undefined {
    this.#index.rev++;
    this.#closeExpired();
    const diffs = diffEntities(before, after);
    if (origin.isRecut) this.#noteRecuts(diffs);
    const isStep = !origin.isRecut || origin.title !== undefined;
    if (!isStep) this.#moveAlong(before, after, diffs);
    if (!isStep || diffs.length === 0) {
      this.#files.save();
      return undefined;
    }
    const slot = slotOf(origin);
    const isOther = this.#open.get(slot)?.batch !== origin.batch; // art that comes while the user types is no typing
    if (isOther || this.#mustEndBefore(slot, diffs)) this.#close(slot);
    const id = this.#open.get(slot)?.id ?? this.#openChangeset(slot, origin);
    this.#fold(id, before, after, diffs);
    for (const { ref } of diffs) this.#index.lastAuthor.set(targetKey(ref), origin.author.kind);
    this.#schedule();
    this.#deps.onChange();
    return id;
  }

  #noteRecuts(diffs: readonly EntityDiff[]): void {
    for (const { ref, before, after } of diffs) {
      const collection = collectionOf(ref.kind) as Collection;
      noteRecut(this.#index.recuts, entityHash(collection, before), entityHash(collection, after));
    }
  }

  /** Art that is cut anew belongs to the open changeset that it follows: that still goes on, and may yet cancel out. */
  #moveAlong(before: Design, after: Design, diffs: readonly EntityDiff[]): void {
    for (const { id } of this.#open.values()) {
      const { items: known, revTo } = this.get(id) as Changeset;
      const items = new Map(known.map((item) => [item.key, item]));
      const own = diffs.filter((diff) => {
        const item = items.get(targetKey(diff.ref));
        const collection = collectionOf(diff.ref.kind) as Collection;
        return item && item.review !== "kept" && item.afterHash === entityHash(collection, diff.before);
      });
      if (own.length > 0) this.#fold(id, before, after, own, revTo);
    }
    this.#schedule();
  }

  /**
   * The user's changeset is about the same entities all along. Nobody's goes on over what another has changed since:
   * undoing it would take the other's work back too, and it would no longer be the newest step there. And a removal starts
   * afresh, or undoing it would bring back what was there before the changeset, without what was written or drawn in it.
   * An AI's drafts that it throws away again vanish from its changeset, unless they hold what may have been paid for. A
   * picture that the user takes off the moodboard is a removal too: what they had pinned and moved just before stays.
   */
  #mustEndBefore(slot: string, diffs: readonly EntityDiff[]): boolean {
    const changeset = this.get(this.#open.get(slot)?.id ?? "");
    if (!changeset) return false;
    const items = new Map(changeset.items.map((item) => [item.key, item]));
    const others = this.#changedBeside(changeset);
    const kept = changeset.items.filter(({ review }) => review === "kept");
    const isRearranged = ({ op, moved }: Pick<EntityDiff, "op" | "moved">) => moved || op !== "change";
    const keptOrders = new Set(kept.filter(isRearranged).map(({ kind }) => kind));
    return diffs.some((diff) => {
      const { ref, op, before, after } = diff;
      const key = targetKey(ref);
      // Undone, a style takes its objects' sizes along, and a list goes back to its order: not to before what was kept.
      if (ref.kind === "style" && kept.length > 0) return true;
      if (isRearranged(diff) && keptOrders.has(ref.kind)) return true;
      if (others.has(key) || (isRearranged(diff) && others.has(ref.kind))) return true;
      const item = items.get(key);
      if (!item) return slot === "user";
      if (op === "remove" && (slot === "user" || item.op !== "add" || holdsFile(before))) return true;
      if (slot === "user" && ref.kind === "style" && losesPins(before, after)) return true;
      return item.afterHash !== entityHash(collectionOf(ref.kind) as Collection, before);
    });
  }

  /**
   * The keys of what other changesets have changed since this one began, and the kinds whose order they have changed. Art
   * that was only cut anew is as it was.
   */
  #changedBeside({ id, revFrom }: Changeset): Set<string> {
    const { changesets, recuts } = this.#index;
    const others = [...changesets.values()].filter((other) => other.id !== id && other.revTo > revFrom);
    const changed = others
      .flatMap(({ items }) => items)
      .filter(({ beforeHash, afterHash, moved }) => moved || uncut(recuts, beforeHash) !== uncut(recuts, afterHash));
    return new Set(changed.flatMap(({ key, kind, moved }) => (moved ? [key, kind] : [key])));
  }

  #openChangeset(slot: string, origin: EditOrigin): string {
    const { author, title = defaultTitle(author), undoOf, redoOf } = origin;
    const late = this.#finished.has(slot);
    const draft = newDraft({
      id: newId(),
      title: late && origin.title ? `${title} (continued)` : title,
      author,
      time: new Date().toISOString(),
      rev: this.#index.rev,
      ...(!late && { undoOf, redoOf }),
    });
    const { id } = draft.meta;
    this.#index.changesets.set(id, draft.meta);
    this.#files.hold(id, draft.snaps);
    this.#open.set(slot, { id, late, batch: origin.batch });
    if (author.kind === "agent" && !late) this.#turns.set(slot, [...(this.#turns.get(slot) ?? []), id]);
    return id;
  }

  #fold(id: string, before: Design, after: Design, diffs: readonly EntityDiff[], revTo = this.#index.rev): void {
    const meta = this.get(id) as Changeset;
    const snaps = this.#files.held(id) as ChangesetSnapshots;
    const next = foldEdit({ meta, snaps }, before, after, this.#index.lastAuthor, diffs);
    const changeset = { ...next.meta, updatedAt: new Date().toISOString(), revTo };
    if (!meta.named && meta.author.kind === "user") changeset.title = userTitle(changeset.items);
    if (!meta.named && meta.author.kind === "mcp") changeset.title = mcpTitle(changeset);
    this.#index.changesets.set(id, changeset);
    this.#files.hold(id, next.snaps);
    // What an undo needs is on the disk when the edit is answered; the newest values can wait for a quiet moment.
    const isNew = diffs
      .map(({ ref }) => targetKey(ref))
      .some((key) => next.snaps.before.get(key) !== snaps.before.get(key));
    this.#files.save(...(isNew ? [id] : []));
  }

  /** What an agent has changed in its turn; nothing for other authors. */
  turnChangesets(origin: EditOrigin): string[] {
    return (this.#turns.get(slotOf(origin)) ?? []).filter((id) => this.get(id)?.items.length);
  }

  /** Names what the author has changed so far as one step; its next edit begins another. */
  checkpoint(origin: EditOrigin, title: string): { changesetId: string | undefined } {
    this.#closeExpired();
    return { changesetId: this.#close(slotOf(origin), title) };
  }

  /** Ends an agent's turn or a step of the studio; of other authors just the changeset. */
  closeFor(origin: EditOrigin): { changesetId: string | undefined } {
    const slot = slotOf(origin);
    if (origin.author.kind === "agent" || origin.author.kind === "system") this.#finish(slot);
    const late = this.#open.get(slot)?.late;
    const id = this.#close(slot);
    return { changesetId: late ? undefined : id };
  }

  #finish(slot: string): void {
    this.#finished.delete(slot);
    this.#finished.add(slot);
    if (this.#finished.size <= FINISHED_SLOTS) return;
    const [oldest] = [...this.#finished] as [string];
    this.#finished.delete(oldest);
    this.#turns.delete(oldest);
  }

  closeMcpWindows(): void {
    for (const [slot, { id }] of [...this.#open]) if (this.get(id)?.author.kind === "mcp") this.#close(slot);
  }

  closeAll(): void {
    for (const slot of [...this.#open.keys()]) this.#close(slot);
  }

  /** Ends every open changeset and writes everything; from then on nothing is written. */
  close(): Promise<void> {
    this.closeAll();
    clearTimeout(this.#timer);
    return this.#files.close();
  }

  /** Gives the id of the closed changeset; one whose edits cancelled out is dropped instead. */
  #close(slot: string, title = ""): string | undefined {
    const changeset = this.get(this.#open.get(slot)?.id ?? "");
    if (!changeset) return undefined;
    const { id, items } = changeset;
    this.#open.delete(slot);
    if (items.length === 0) this.#drop(id);
    else {
      const name = title.trim().slice(0, 120);
      this.#index.changesets.set(id, { ...changeset, open: false, ...(name && { title: name, named: true }) });
      this.#prune();
    }
    this.#files.save(id);
    this.#deps.onChange();
    return items.length > 0 ? id : undefined;
  }

  #closeExpired(): void {
    for (const [slot, { closesAt }] of this.#openNow()) if (closesAt <= Date.now()) this.#close(slot);
  }

  /** The open changesets, with the times at which they close and their values are due on the disk. */
  #openNow() {
    return [...this.#open].map(([slot, { id, late }]) => {
      const { author, createdAt, updatedAt } = this.get(id) as Changeset;
      const [since, lastEdit] = [Date.parse(createdAt), Date.parse(updatedAt)];
      const window =
        late || author.kind === "user" ? USER_COALESCE_MS : author.kind === "mcp" ? MCP_WINDOW_MS : Infinity;
      const saveAt = this.#files.isSaved(id) ? Infinity : lastEdit + SNAPSHOT_IDLE_MS;
      const longest = author.kind === "user" ? USER_STEP_MS : Infinity;
      return [slot, { id, closesAt: Math.min(lastEdit + window, since + longest), saveAt }] as const;
    });
  }

  /** One timer for whatever is due next. */
  #schedule(): void {
    clearTimeout(this.#timer);
    const due = Math.min(...this.#openNow().flatMap(([, { closesAt, saveAt }]) => [closesAt, saveAt]));
    if (due === Infinity) return;
    this.#timer = setTimeout(
      () => {
        this.#closeExpired();
        for (const [, { id, saveAt }] of this.#openNow()) if (saveAt <= Date.now()) this.#files.save(id);
        this.#schedule();
      },
      Math.max(0, due - Date.now()),
    ).unref();
  }

  /**
   * Forgets the oldest steps when there are too many. Undos and redos are counted by themselves: else whoever goes far back
   * would push out the very steps that they go back through.
   */
  #prune(): void {
    const all = [...this.#index.changesets.values()];
    const steps = all.filter((changeset) => !isRestoring(changeset));
    const old = steps.slice(0, -HISTORY_IN_STATE); // the user's recent past stays
    const settled = old.filter((changeset) => !hasPending(changeset));
    this.#forget(steps, settled, MAX_SNAPSHOT_BYTES);
    this.#forget(steps, old.filter(hasPending), Infinity); // it then counts as kept

    const undos = all.filter(isRestoring);
    const needed = undos.filter((changeset) => this.#canBeRedone(changeset));
    const spent = undos.filter((changeset) => !needed.includes(changeset));
    this.#forget(undos, [...spent, ...needed.slice(0, -HISTORY_IN_STATE)], MAX_SNAPSHOT_BYTES);
  }

  /** Whether something that it undid is undone still. */
  #canBeRedone({ undoOf = "" }: Changeset): boolean {
    return this.#index.changesets.get(undoOf)?.items.some(({ review }) => review === "undone") ?? false;
  }

  /** Drops the expendable ones among some steps, in this order, until few and small enough are left. */
  #forget(some: readonly Changeset[], expendable: readonly Changeset[], maxBytes: number): void {
    const steps = new Set(some.filter(({ id }) => this.#index.changesets.has(id)));
    for (const changeset of expendable) {
      if (steps.size <= MAX_CHANGESETS && this.#files.sizeOf(steps) <= maxBytes) return;
      if (changeset.open) continue;
      steps.delete(changeset);
      this.#drop(changeset.id);
    }
  }

  #drop(id: string): void {
    this.#index.changesets.delete(id);
    this.#files.drop(id);
  }

  get(id: string): Changeset | undefined {
    return this.#index.changesets.get(id);
  }

  /** The known ids among these, oldest first. */
  order(ids: readonly string[]): string[] {
    return [...this.#index.changesets.keys()].filter((id) => ids.includes(id));
  }

  /** The newest changesets, newest first. */
  list(limit = 30): Changeset[] {
    this.#closeExpired();
    return [...this.#index.changesets.values()].reverse().slice(0, limit);
  }

  /** An entity before and after a changeset; null where it didn't exist. */
  async detail(id: string, key: string): Promise<{ before: unknown; after: unknown }> {
    const snaps = this.get(id) && (await this.#files.read(id)); // an unknown id must not name a file
    return { before: snaps?.before.get(key) ?? null, after: snaps?.after.get(key) ?? null };
  }

  state(): HistorySlice {
    return historySlice(this.#index.changesets.values());
  }

  /** The user accepts an AI's changes: all of a changeset's that wait for review, or those of some entities. */
  keep(id: string, keys: readonly string[] = []): void {
    judge(this.#index, id, (item) =>
      item.review === "pending" && (keys.length === 0 || keys.includes(item.key)) ? "kept" : item.review,
    );
    this.#changed();
  }

  #changed(): void {
    this.#files.save();
    this.#deps.onChange();
  }

  /** Takes back a changeset, or what it did to some entities. What was changed since stays, unless forced. */
  undo(id: string, keys: readonly string[] = [], { force = false } = {}): Promise<UndoResult> {
    return this.#takeBack((span) => restore(this.#restorable, id, { reason: "undo", keys, force, span }));
  }

  /** Brings back all that was undone of a changeset. */
  redo(id: string, { force = false } = {}): Promise<UndoResult> {
    return this.#inTurn(() => restore(this.#restorable, id, { reason: "redo", keys: [], force }));
  }

  /** Takes back what waits for review of a whole reply, or of some entities in it: they are as the reply found them. */
  undoReply(ids: readonly string[], keys: readonly string[] = [], { force = false } = {}): Promise<UndoResult> {
    const restoration = { reason: "undo", keys, force } as const;
    return this.#takeBack((span) => restoreAll(this.#restorable, this.order(ids).reverse(), { ...restoration, span }));
  }

  /** Brings back all that was undone of a whole reply. */
  redoReply(ids: readonly string[], { force = false } = {}): Promise<UndoResult> {
    return this.#inTurn(() => restoreAll(this.#restorable, this.order(ids), { reason: "redo", keys: [], force }));
  }

  #takeBack(undo: (span: Span) => Promise<UndoResult>): Promise<UndoResult> {
    return this.#inTurn(async () => {
      const span: Span = { dangling: [] };
      const { warnings = [], ...result } = await undo(span);
      return { ...result, warnings: [...warnings, ...missingNotes(result.missing), ...span.dangling] };
    });
  }

  #inTurn<T>(step: () => Promise<T>): Promise<T> {
    const run = this.#steps.then(step);
    this.#steps = run.catch(() => {}); // its caller hears of it; the next step runs all the same
    return run;
  }

  /** Everything recorded so far is on the disk; fails when it can't be written, and tries again when asked again. */
  settled(): Promise<void> {
    return this.#files.settled();
  }

  /** As `settled`, with the newest values of open changesets too. */
  flush(): Promise<void> {
    return this.#files.flush();
  }
}

/** A changeset's id: the time, and enough chance for two in one millisecond. */
function newId(): string {
  return `cs_${Date.now().toString(36)}${randomBytes(3).toString("hex")}`;
}

/** Whether a changeset only takes back or brings back what others did, or was set off by that. */
function isRestoring({ author }: Changeset): boolean {
  return author.kind === "system" && (author.reason === "undo" || author.reason === "redo");
}

/** Whether an entity names a picture, a sheet of frames or a sound: something was drawn, made or brought in for it. */
function holdsFile(entity: unknown): boolean {
  return /"(img_[a-z0-9]+|file":"[^"])/.test(JSON.stringify(entity) ?? "");
}

function losesPins(before: unknown, after: unknown): boolean {
  const left = new Set((after as Design["style"]).moodboard.map(({ id }) => id));
  return (before as Design["style"]).moodboard.some(({ id }) => !left.has(id));
}
