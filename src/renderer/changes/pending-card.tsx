import { Check, TriangleAlert, Undo2 } from "lucide-react";
import { type PointerEvent, type ReactNode, type SyntheticEvent, useEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import type { UndoResult } from "../../shared/history.ts";
import { Button, oncePressed } from "../kit/buttons.tsx";
import { Words } from "../kit/labels.tsx";
import { say } from "../window/telling.ts";
import { because, plainError } from "../window/words.ts";
import { type PendingInfo, usePending } from "./pending.ts";
import styles from "./pending-card.module.css";

/** On what an AI has changed and the user hasn't reviewed yet. */
export const PENDING_CLASS = styles.pending;

/** The pointer gets from the marked thing to its card in this time. */
const LEAVE_MS = 200;

/**
 * Marks a thing that an AI has changed: `bind` goes to the element that stands for it, and `card` anywhere into that. Nothing
 * waits for review while there is no `info`.
 */
export function usePendingHover(key: string): {
  info?: PendingInfo;
  bind: { onPointerEnter?(event: PointerEvent): void; onPointerLeave?(): void };
  card: ReactNode;
} {
  const info = usePending(key);
  const [anchor, setAnchor] = useState<DOMRect>();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  if (!info) return { bind: {}, card: null };

  const stay = () => clearTimeout(timer.current);
  const leave = () => {
    stay();
    timer.current = setTimeout(() => setAnchor(undefined), LEAVE_MS);
  };
  return {
    info,
    bind: {
      onPointerEnter({ currentTarget }) {
        stay();
        setAnchor(currentTarget.getBoundingClientRect());
      },
      onPointerLeave: leave,
    },
    card: anchor && (
      <PendingCard info={info} anchor={anchor} onEnter={stay} onLeave={leave} onDone={() => setAnchor(undefined)} />
    ),
  };
}

const VERB = { add: "Added", change: "Changed", remove: "Removed" } as const;
const WIDTH = 288;
const MARGIN = 8;
const GAP = 6;
/** A card needs about this much below what it belongs to. */
const HEIGHT = 120;

type PendingCardProps = {
  info: PendingInfo;
  /** What it belongs to, in window pixels. */
  anchor: DOMRect;
  onEnter(): void;
  onLeave(): void;
  onDone(): void;
};

export function PendingCard({ info, anchor, onEnter, onLeave, onDone }: PendingCardProps) {
  const { op, by, title, summary, overwroteUser, keep, undo } = info;
  const [busy, setBusy] = useState(false);
  const [answer, setAnswer] = useState<UndoResult>();
  const hasChanged = (answer?.conflicts.length ?? 0) > 0;

  async function act(what: string, request: () => Promise<UndoResult | undefined>): Promise<void> {
    setBusy(true);
    try {
      const result = await request();
      setAnswer(result);
      if (!result || (result.ok && result.conflicts.length === 0 && !result.warnings?.length)) onDone();
    } catch (error) {
      say(because(`Couldn't ${what} it`, plainError(error)), "warn");
    }
    setBusy(false);
  }

  const below = anchor.bottom + GAP;
  const place = {
    width: WIDTH,
    left: Math.max(MARGIN, Math.min(anchor.left, innerWidth - WIDTH - MARGIN)),
    ...(below + HEIGHT > innerHeight ? { bottom: innerHeight - anchor.top + GAP } : { top: below }),
  };
  const own = { onPointerDown: stop, onPointerUp: stop, onMouseDown: stop, onClick: stop, onDoubleClick: stop };
  return createPortal(
    <div className={styles.card} style={place} onPointerEnter={onEnter} onPointerLeave={onLeave} {...own}>
      <p>
        {VERB[op]} by <b>{by}</b>
      </p>
      <Words title={title} className={styles.line}>
        {title}
      </Words>
      {summary && <Words className={styles.line}>{summary}</Words>}
      {overwroteUser && <p className={styles.warn}>It changed what you wrote.</p>}
      {answer && (
        <div role="status" className={styles.warn}>
          <TriangleAlert />
          <div>
            {hasChanged && <p>It changed after this. Restore anyway?</p>}
            {answer.warnings?.map((warning) => (
              <p key={warning}>{warning}</p>
            ))}
          </div>
        </div>
      )}
      <div className={styles.answers}>
        <Button
          size="sm"
          icon={Check}
          disabled={busy}
          {...oncePressed(() => act("keep", async () => void (await keep())))}
        >
          Keep
        </Button>
        <Button
          size="sm"
          variant="ghost"
          icon={Undo2}
          disabled={busy}
          {...oncePressed(() => act("undo", () => undo(hasChanged)))}
        >
          {hasChanged ? "Restore anyway" : "Undo"}
        </Button>
      </div>
    </div>,
    document.body,
  );
}

function stop(event: SyntheticEvent): void {
  event.stopPropagation();
}
