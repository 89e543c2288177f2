import { createContext, type ReactNode, useContext, useEffect, useMemo, useState, useSyncExternalStore } from "react";
import type { ChatContext, SelectionRef } from "../../shared/entities/chat-context.ts";
import type { WorkspaceTab } from "../../shared/entities/collections.ts";

/** What the views of one tab say is selected there. */
type TabSelection = {
  refs: readonly SelectionRef[];
  page?: ChatContext["page"];
  levelId?: string;
  viewport?: ChatContext["viewport"];
};

type SelectionStore = ReturnType<typeof createSelectionStore>;

const NOTHING: TabSelection = { refs: [] };
// The main process refuses a context with more references, or with a longer label.
export const MOST_REFS = 24;
const LONGEST_LABEL = 80;

/** What the user is looking at in the open game: the AI partner's "this" and "here". */
export function createSelectionStore() {
  const selections = new Map<WorkspaceTab, TabSelection>();
  const listeners = new Set<() => void>();
  let version = 0;
  let shown: WorkspaceTab | undefined;
  /** The tab on screen. Until the studio says what it shows, that is the one that published last. */
  let open: WorkspaceTab | undefined;

  function changed(): void {
    version++;
    for (const listener of [...listeners]) listener();
  }

  function get(tab: WorkspaceTab): TabSelection {
    return selections.get(tab) ?? NOTHING;
  }

  function current(tab: WorkspaceTab): ChatContext {
    const { refs, page, levelId = get("levels").levelId, viewport } = get(tab);
    return {
      tab,
      ...(page && { page }),
      ...(levelId === undefined ? {} : { levelId }),
      selection: refs.slice(0, MOST_REFS).map((ref) => ({ ...ref, label: ref.label.slice(0, LONGEST_LABEL) })),
      ...(viewport === undefined ? {} : { viewport }),
    };
  }

  return {
    get,
    current,
    publish(tab: WorkspaceTab, selection: TabSelection): void {
      const moved = !shown && open !== tab;
      if (!shown) open = tab;
      if (!moved && sameSelection(get(tab), selection)) return;
      selections.set(tab, selection);
      changed();
    },
    leave(tab: WorkspaceTab): void {
      const wasOpen = !shown && open === tab;
      if (wasOpen) open = undefined;
      if (selections.delete(tab) || wasOpen) changed();
    },
    show(tab: WorkspaceTab): void {
      if (tab === shown) return;
      shown = open = tab;
      changed();
    },
    showing(): ChatContext {
      return open ? current(open) : { tab: "game", selection: [] };
    },
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    version: () => version,
  };
}

function sameSelection(a: TabSelection, b: TabSelection): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}

/** Sends on what is on screen once the user has been quiet for a moment, and only when it is something new. */
export function mirrorSelection(store: SelectionStore, send: (context: ChatContext) => void, wait = 150): () => void {
  let sent = "";
  let timer: ReturnType<typeof setTimeout> | undefined;
  const later = () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      const context = store.showing();
      const text = JSON.stringify(context);
      if (text === sent) return;
      sent = text;
      send(context);
    }, wait);
  };
  const unsubscribe = store.subscribe(later);
  later();
  return () => {
    clearTimeout(timer);
    unsubscribe();
  };
}

const SelectionContext = createContext<SelectionStore | null>(null);

/** Tells the main process what the user is looking at in this game. */
export function SelectionProvider({ projectId, children }: { projectId: string; children: ReactNode }) {
  const [store] = useState(createSelectionStore);
  useEffect(
    () =>
      mirrorSelection(store, (context) => {
        // Without it the AI partner only doesn't know what "this" is, until something else is selected.
        plumora.project.setContext(projectId, context).catch(() => {});
      }),
    [store, projectId],
  );
  return <SelectionContext value={store}>{children}</SelectionContext>;
}

/** A view outside a game's studio has a store of its own, of which nobody else knows. */
export function useSelectionStore(): SelectionStore {
  const [own] = useState(createSelectionStore);
  return useContext(SelectionContext) ?? own;
}

export function usePublishSelection(tab: WorkspaceTab, selection: TabSelection): void {
  const store = useSelectionStore();
  const text = JSON.stringify(selection);
  useEffect(() => store.publish(tab, JSON.parse(text)), [store, tab, text]);
  useEffect(() => () => store.leave(tab), [store, tab]);
}

/** What goes with a chat message that is sent from this tab. */
export function useChatContext(tab: WorkspaceTab): ChatContext {
  const store = useSelectionStore();
  const version = useSyncExternalStore(store.subscribe, store.version);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version stands for everything in the store
  return useMemo(() => store.current(tab), [store, tab, version]);
}
