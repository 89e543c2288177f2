/** What the user looks at: it goes along with every message, and "this" and "here" mean it. */
import { MousePointer2, X } from "lucide-react";
import { useState } from "react";
import type { ChatContext, SelectionRef } from "../../shared/entities/chat-context.ts";
import type { WorkspaceTab } from "../../shared/entities/collections.ts";
import { IconButton } from "../kit/buttons.tsx";
import { Words } from "../kit/labels.tsx";
import { useChatContext, useSelectionStore } from "../state/selection.tsx";
import type { AgentInfo } from "./agents.ts";
import styles from "./context.module.css";

export type ContextChip = { key: string; label: string; kind: "selection" };

/**
 * Limits the chips, not the context. With eight things selected six chips show, but all eight go
 * along. Since the cut comes before removed chips are filtered out, taking one off leaves five,
 * and the seventh doesn't move up.
 */
const MOST_CHIPS = 6;
/**
 * The kind is part of the key, so that things of two kinds with the same id stay apart.
 */
const keyOf = ({ kind, id }: SelectionRef) => `${kind}:${id}`;

/** Only the level assistant is told of a level that another tab has open. */
export function useAgentContext(tab: WorkspaceTab, agent: AgentInfo["id"]): ChatContext {
  const context = useChatContext(tab);
  const own = useSelectionStore().get(tab).levelId;
  if (agent === "level" || context.levelId === own) return context;
  // Takes the property out altogether instead of setting it to undefined. The context itself is
  // not changed.
  const { levelId: _, ...rest } = context;
  return rest;
}

export function chipsOf(context: Pick<ChatContext, "selection"> | undefined): ContextChip[] {
  const shown = context?.selection.slice(0, MOST_CHIPS) ?? [];
  return shown.map((ref) => ({ key: keyOf(ref), label: ref.label || ref.id, kind: "selection" }));
}

function withoutChips(context: ChatContext, removed: ReadonlySet<string>): ChatContext {
  if (removed.size === 0) return context;
  return { ...context, selection: context.selection.filter((ref) => !removed.has(keyOf(ref))) };
}

/** The context as the user leaves it. What they take off comes back as soon as they look at something else. */
export function useChips(live: ChatContext) {
  // Compared as text, because a new object with the same content must not bring back chips the
  // user has taken off.
  const now = JSON.stringify(live);
  const [removed, setRemoved] = useState({ from: now, keys: new Set<string>() });
  // Setting state while rendering makes React discard this pass and render again at once, so the
  // old keys never reach the screen with a new context. The comparison ends the loop: on the next
  // pass both texts are equal.
  if (removed.from !== now) setRemoved({ from: now, keys: new Set() });
  return {
    context: withoutChips(live, removed.keys),
    chips: chipsOf(live).filter(({ key }) => !removed.keys.has(key)),
    // Makes a new set, since React would not notice a change inside the old one.
    remove: (key: string) => setRemoved({ from: now, keys: new Set([...removed.keys, key]) }),
  };
}

export function ContextChips({ chips, onRemove }: { chips: readonly ContextChip[]; onRemove(key: string): void }) {
  if (chips.length === 0) return null;
  return (
    <ul
      aria-label="What “this” and “here” mean"
      className={styles.chips}
      onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy({ left: deltaY })}
    >
      {chips.map(({ key, label }) => (
        <li key={key} data-item className={styles.chip}>
          <MousePointer2 />
          <Words className={styles.label} title={label}>
            {label}
          </Words>
          <IconButton size="xs" icon={X} label={`Don't talk about ${label}`} onClick={() => onRemove(key)} />
        </li>
      ))}
    </ul>
  );
}
