import { createContext, type ReactNode, useContext, useEffect, useMemo, useState, useSyncExternalStore } from "react";
import type { ChatContext } from "../../shared/entities/chat-context.ts";
import type { WorkspaceTab } from "../../shared/entities/workspace.ts";
import { createSelectionStore, mirrorSelection, type SelectionStore, type TabSelection } from "./selection.ts";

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
