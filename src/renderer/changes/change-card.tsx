import { Check, Minus, Pencil, Plus, Redo2, Sparkles, TriangleAlert, Undo2 } from "lucide-react";
import { type ReactNode, useState } from "react";
import { collectionOf, parseTargetKey, type WorkspaceTab } from "../../shared/entities/collections.ts";
import type { ChangeItem, ChangesetInfo, PendingReview, UndoResult } from "../../shared/history.ts";
import { counted } from "../../shared/words.ts";
import { Button, IconButton, oncePressed } from "../kit/buttons.tsx";
import { Badge, type Icon, Words } from "../kit/labels.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { sayWhy } from "../window/telling.ts";
import styles from "./change-card.module.css";
import { changeWords } from "./field-words.ts";
import { stepActions } from "./undo.ts";

const OP_ICON: Readonly<Record<ChangeItem["op"], Icon>> = { add: Plus, change: Pencil, remove: Minus };

const LOST = "The app stopped before this change was saved in full, so it can't be undone. You can keep it.";

function tabOfKey(key: string): WorkspaceTab | undefined {
  return collectionOf(parseTargetKey(key)?.kind ?? "")?.tab;
}

/** How the user gets from the chat to what it tells of. Nothing when they are there already. */
export function useWayTo(tab: WorkspaceTab | undefined): { title: string; go(): void } | undefined {
  const { showGame } = useBlueprint();
  const playing = useBlueprintState((state) => state.playing);
  if (tab === undefined || (tab === "game") === playing) return undefined;
  return playing
    ? { title: "Leave Play", go: () => showGame(false) }
    : { title: "Open Play", go: () => showGame(true) };
}

/** What a reply has changed, a card a step of the history. */
export function ChangeCards({ changesetIds }: { changesetIds: readonly string[] }) {
  return changesetIds.map((id) => <ChangeCard key={id} changesetId={id} />);
}

function ChangeCard({ changesetId }: { changesetId: string }) {
  const { id } = useBlueprint();
  const review = useBlueprintState(({ project }) => project.review.find((each) => each.changesetId === changesetId));
  const info = useBlueprintState(({ project }) => project.history.find((each) => each.id === changesetId));
  const [busy, setBusy] = useState(false);
  const [answer, setAnswer] = useState<UndoResult>();
  // What was kept since is no longer asked about: to restore it would take the user's own work back.
  const conflicts = answer?.conflicts.filter((key) => review?.items.some((item) => item.key === key)) ?? [];
  const told = answer && (conflicts.length > 0 || answer.warnings?.length) ? { ...answer, conflicts } : undefined;

  async function act(what: string, request: () => Promise<void>): Promise<void> {
    if (busy) return;
    setBusy(true);
    try {
      await request();
    } catch (error) {
      sayWhy(`Couldn't ${what} that`, error);
    }
    setBusy(false);
  }
  const keep = (keys?: string[]) => act("keep", () => plumora.changes.keep(id, changesetId, keys));
  const redo = (step: ChangesetInfo) => act("redo", () => stepActions(id).redo(step));
  const undo = (keys: readonly string[], force = false) =>
    act("undo", async () => setAnswer(await plumora.changes.undo(id, changesetId, [...keys], { force })));

  if (review) {
    return (
      <section aria-label={review.title} className={styles.card}>
        <header className={styles.header}>
          <Sparkles className={styles.mark} />
          <Words className={styles.title}>{review.title}</Words>
          <span className={styles.count}>
            {counted(info?.items ?? review.items.length, "change")} · {review.items.length} pending
          </span>
        </header>
        <ReviewList
          review={review}
          isLost={info?.lost === true}
          busy={busy}
          onKeep={keep}
          onUndo={(keys) => undo(keys)}
        >
          {told && (
            <div className={styles.conflict}>
              <Warnings result={told} />
              {conflicts.length > 0 && (
                <div className={styles.answers}>
                  <Button size="sm" disabled={busy} {...oncePressed(() => undo(conflicts, true))}>
                    Restore anyway
                  </Button>
                  <Button size="sm" variant="ghost" onClick={() => setAnswer(undefined)}>
                    Cancel
                  </Button>
                </div>
              )}
            </div>
          )}
        </ReviewList>
      </section>
    );
  }
  if (!info) return null; // older than what the window knows, and nothing of it waits
  return (
    <section aria-label={info.title} className={styles.folded}>
      <Check className={styles.kept} />
      <Words className={styles.title}>{info.title}</Words>
      <span className={styles.count}>{outcomeOf(info)}</span>
      <Redo info={info} busy={busy} onRedo={() => redo(info)} />
      {told && <Warnings result={told} />}
    </section>
  );
}

function outcomeOf({ items, undone, pending }: ChangesetInfo): string {
  const kept = Math.max(0, items - undone - pending);
  const parts = [kept > 0 && `Kept ${kept}`, undone > 0 && `undid ${undone}`].filter(Boolean);
  return parts.join(" · ") || `${items} changes`;
}

function Redo({ info, busy, onRedo }: { info: ChangesetInfo; busy: boolean; onRedo(): void }) {
  if (useReadOnly() || info.undone === 0) return null;
  return (
    <Button size="xs" variant="ghost" icon={Redo2} disabled={busy} {...oncePressed(onRedo)}>
      Redo
    </Button>
  );
}

type ReviewListProps = {
  review: PendingReview;
  isLost: boolean;
  busy: boolean;
  onKeep(keys?: string[]): void;
  onUndo(keys: string[]): void;
  /** What stands between the rows and what is done to all of them. */
  children: ReactNode;
};

function ReviewList({ review, isLost, busy, onKeep, onUndo, children }: ReviewListProps) {
  const readOnly = useReadOnly();
  const cantUndo = { disabled: busy || isLost, title: isLost ? LOST : undefined };
  return (
    <>
      {isLost && <p className={styles.lost}>{LOST}</p>}
      <ul className={styles.rows}>
        {review.items.map((item) => (
          <li key={item.key} data-item className={styles.row}>
            <Changed item={item} />
            {!readOnly && (
              <>
                {/* Never disabled while busy: the focus would be gone before the row, and not go on to the next one. */}
                <IconButton
                  icon={Check}
                  label={`Keep ${item.label}`}
                  title="Keep"
                  {...oncePressed(() => onKeep([item.key]))}
                />
                <IconButton
                  icon={Undo2}
                  label={`Undo ${item.label}`}
                  disabled={isLost}
                  title={isLost ? LOST : "Undo"}
                  {...oncePressed(() => onUndo([item.key]))}
                />
              </>
            )}
          </li>
        ))}
      </ul>
      {children}
      {!readOnly && (
        <footer className={styles.answers}>
          <Button size="sm" icon={Check} disabled={busy} {...oncePressed(() => onKeep())}>
            Keep all
          </Button>
          {/* Only what is listed: what was kept before stays. */}
          <Button
            size="sm"
            variant="ghost"
            icon={Undo2}
            {...cantUndo}
            {...oncePressed(() => onUndo(review.items.map(({ key }) => key)))}
          >
            Undo all
          </Button>
        </footer>
      )}
    </>
  );
}

function Changed({ item }: { item: PendingReview["items"][number] }) {
  const { key, label, op, overwroteUser } = item;
  const summary = changeWords(item);
  const way = useWayTo(tabOfKey(key));
  const OpIcon = OP_ICON[op];
  const content = (
    <>
      <OpIcon className={styles.op} />
      <span className={styles.words}>
        <Words className={styles.label}>{label}</Words>
        {summary && <Words className={styles.summary}>{summary}</Words>}
        {overwroteUser && (
          <Badge tone="warn" title="You changed this last; the AI changed it after you">
            changed your text
          </Badge>
        )}
      </span>
    </>
  );
  if (!way) {
    return (
      <span data-op={op} className={styles.what}>
        {content}
      </span>
    );
  }
  return (
    <button type="button" data-op={op} title={way.title} className={styles.what} onClick={way.go}>
      {content}
    </button>
  );
}

/** What an undo left as it is, and what else there is to know of it. */
function Warnings({ result: { conflicts, warnings = [] } }: { result: UndoResult }) {
  const n = conflicts.length;
  const asks =
    n === 1
      ? "It changed after this, so it was left as it is. Restore anyway?"
      : `${n} of them changed after this, so they were left as they are. Restore anyway?`;
  return (
    <div role="status" className={styles.warnings}>
      <TriangleAlert />
      <div>
        {n > 0 && <p>{asks}</p>}
        {warnings.map((warning) => (
          <p key={warning}>{warning}</p>
        ))}
      </div>
    </div>
  );
}
