import { ChevronRight } from "lucide-react";
import { type ReactNode, type RefObject, useEffect, useEffectEvent, useRef, useState } from "react";
import { byId } from "../../shared/design/lookup.ts";
import { ATTENTION_GROUPS, type AttentionGroup, type AttentionItem, stepKey } from "../../shared/planning/attention.ts";
import { type AttentionRow, type AttentionRows, SETTLED, sameRows } from "../../shared/planning/library.ts";
import { redrawHint } from "../../shared/planning/object-view.ts";
import { formatCents } from "../../shared/planning/prices.ts";
import type { Stage } from "../../shared/planning/stages.ts";
import { Button, PaidButton } from "../kit/buttons.tsx";
import { takeOver } from "../kit/items.ts";
import { Words } from "../kit/labels.tsx";
import { Section } from "../kit/page.tsx";
import { useFileDrop } from "../kit/pictures/picture-files.ts";
import { Thumb } from "../kit/pictures/sprite-preview.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { uploadConcept } from "../object/pictures.tsx";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { useSettings } from "../window/settings.ts";
import { figures } from "../window/words.ts";
import { needEdits, RunButton } from "./actions.tsx";
import { useRunJobs } from "./paid-jobs.ts";
import { freeBulkEdits, groupBulk, keepBulkEdits } from "./selection.ts";
import styles from "./to-do-list.module.css";

/** A new game can need thousands of things: they aren't all drawn at once. */
const FIRST_ROWS = 60;

/**
 * Everything that the shown objects need, by kind of need, each with what settles it; `nothing` where they need nothing.
 * While the pointer or the focus is in it, nothing moves: a press could pay for the row that has just come up in place of
 * the one that was meant.
 */
export function ToDoList({ rows: newest, nothing }: { rows: AttentionRows; nothing: ReactNode }) {
  const list = useRef<HTMLDivElement>(null);
  const [held, setHeld] = useState<AttentionRows>();
  const rows = held ? sameRows(held, newest, "done") : newest;
  const hold = (isUsed: boolean) => setHeld(isUsed ? (held ?? rows) : undefined);
  useHands(list, hold);
  if (ATTENTION_GROUPS.every(({ id }) => rows[id].length === 0)) return nothing;
  return (
    <div ref={list} className={styles.groups}>
      {ATTENTION_GROUPS.filter(({ id }) => rows[id].length > 0).map(({ id, label }) => {
        const left = rows[id].filter(({ settled }) => settled !== "done");
        const open = left.filter(({ settled }) => !settled);
        return (
          <div key={id} data-need={id}>
            <Section title={`${label} · ${figures(left.length)}`} right={<GroupButtons group={id} rows={open} />}>
              <GroupRows rows={rows[id]} />
            </Section>
          </div>
        );
      })}
    </div>
  );
}

/** Tells whether the pointer or the focus is in a list. */
function useHands(list: RefObject<HTMLElement | null>, onMove: (isUsed: boolean) => void): void {
  const tell = useEffectEvent(onMove);
  useEffect(() => {
    const over = new AbortController();
    const options = { signal: over.signal, capture: true };
    let isPointed = false; // after a tap until the next one: a finger that lifts comes over nothing else
    let isClicked = false; // the focus is here because of a click, here or in a dialog that was opened from here
    const look = () => tell(isPointed || Boolean(list.current?.querySelector(":focus")));
    const point = (target: EventTarget | null) => {
      isPointed = list.current?.contains(target as Node | null) ?? false;
      // The pointer has left what it clicked: a key would press what moves up there. A focus that came otherwise stays.
      if (!isPointed && isClicked) list.current?.querySelector<HTMLElement>(":focus")?.blur();
      look();
    };
    const onPress = ({ target }: Event) => {
      isClicked = list.current?.contains(target as Node) || (target as Element).closest("[role=dialog]") !== null;
    };
    const onKey = ({ key }: KeyboardEvent) => {
      if (key === "Tab") isClicked = false;
    };
    document.addEventListener("pointerdown", onPress, options);
    document.addEventListener("keydown", onKey, options);
    document.addEventListener("pointerover", ({ target }) => point(target), options);
    document.documentElement.addEventListener("mouseleave", () => point(null), { signal: over.signal });
    // While a file is dragged, nothing else tells where the pointer is.
    document.addEventListener("dragenter", ({ target }) => point(target), options);
    document.addEventListener("dragleave", ({ relatedTarget }) => relatedTarget ?? point(null), options);
    for (const type of ["focusin", "focusout"]) {
      document.addEventListener(type, () => requestAnimationFrame(look), options); // on its way the focus is nowhere
    }
    return () => over.abort();
  }, [list]);
}

function GroupRows({ rows }: { rows: readonly AttentionRow[] }) {
  const [isWhole, setWhole] = useState(false);
  const shown = isWhole ? rows : rows.slice(0, FIRST_ROWS);
  return (
    <div className={styles.rows}>
      {shown.map((row) => (
        <Row key={`${row.object.id} ${row.item.id}`} row={row} />
      ))}
      {shown.length < rows.length && (
        <button type="button" className={styles.more} onClick={() => setWhole(true)}>
          Show {figures(rows.length - shown.length)} more
        </button>
      )}
    </div>
  );
}

function GroupButtons({ group, rows }: { group: AttentionGroup; rows: readonly AttentionRow[] }) {
  const { apply } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const run = useRunJobs();
  const { paid, keep, free } = groupBulk(design, group, rows, useSettings().models.image);
  const bulk = useRef<HTMLDivElement>(null);
  const count = [paid, keep, free].filter(Boolean).length;
  const isPressed = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the pressed one has gone
  useEffect(() => {
    if (!isPressed.current) return; // whoever is nowhere stays there, whatever an AI does to the list
    isPressed.current = false;
    takeOver(bulk.current?.closest("[data-need]")?.querySelector<HTMLElement>("[data-item] button"));
  }, [count]);
  return (
    <div
      ref={bulk}
      className={styles.bulk}
      onClickCapture={() => {
        isPressed.current = true;
      }}
    >
      {keep && (
        <PaidButton
          variant="ghost"
          label={keep.label}
          price="free"
          onPay={() => apply((newest) => keepBulkEdits(newest, rows))}
        />
      )}
      {free && (
        <PaidButton
          label={free.label}
          price="free"
          title={`${free.count === 1 ? "The one fix" : `All ${figures(free.count)} fixes`} as one step: one undo`}
          onPay={() => apply((newest) => freeBulkEdits(newest, rows))}
        />
      )}
      {/* The last: whatever goes from beside it, it doesn't come under the pointer. */}
      {paid && (
        <PaidButton
          label={paid.label}
          price={formatCents(paid.cents)}
          title={paid.jobs.length > 1 ? "Asks first, with the total: untick what you don't want" : undefined}
          onPay={() => run(paid.jobs, paid.title)}
        />
      )}
    </div>
  );
}

function toneOf({ group, severity }: AttentionItem): "bad" | "warn" | "muted" {
  if (group === "problems" && severity === "error") return "bad";
  return group === "notDrawn" ? "muted" : "warn";
}

function Row({ row: { object, item, settled } }: { row: AttentionRow }) {
  const { go, id: gameId } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const node = byId(design.board).get(object.id);
  const open = (part: Stage) => go({ view: "object", id: object.id, part });
  const actions = item.actions.filter(({ open: stage, label }) => !(stage && label === "Open"));
  const [isUploading, setUploading] = useState(false);
  const why = isUploading ? "Uploading…" : node ? settled && SETTLED[settled] : "Removed";
  const readOnly = useReadOnly();
  const { isOver, drop } = useFileDrop(upload, { disabled: readOnly || Boolean(why) || item.kind !== "notDrawn" });

  async function upload(files: readonly File[]): Promise<void> {
    setUploading(true);
    await uploadConcept(gameId, object.id, files);
    setUploading(false);
  }

  return (
    <div data-item data-over={isOver || undefined} className={styles.row} {...drop}>
      <button
        type="button"
        title={`Open ${object.name}`}
        disabled={!node}
        className={styles.main}
        onClick={() => open(item.stage)}
      >
        {node ? <Thumb project={{ id: gameId, design }} node={node} size={36} /> : <span className={styles.gone} />}
        <span className={styles.words}>
          <span className={styles.line}>
            <Words className={styles.name}>{object.name}</Words>
            <span data-tone={why ? "muted" : toneOf(item)}>{why ?? item.short}</span>
          </span>
          {!why && <span className={styles.message}>{item.message}</span>}
        </span>
      </button>
      {actions.map((action, at) =>
        action.open ? (
          <Button
            key={action.label}
            size="sm"
            variant="ghost"
            disabled={!node}
            onClick={() => open(action.open ?? item.stage)}
          >
            {action.label}
            <ChevronRight className={styles.chevron} />
          </Button>
        ) : (
          <RunButton
            key={stepKey(action)}
            action={why ? { ...action, disabled: why } : action}
            edits={action.edits && needEdits(object.id, item.id, action.label)}
            hint={node && item.kind === "concept" && action.job ? redrawHint(design, node) : undefined}
            variant={at === 0 ? "secondary" : "ghost"}
          />
        ),
      )}
      <Button size="sm" variant="ghost" disabled={!node} onClick={() => open(item.stage)}>
        Open
      </Button>
    </div>
  );
}
