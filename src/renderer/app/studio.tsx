import { useEffect } from "react";
import { ConceptPage } from "../design/concept-page.tsx";
import { GameTitle } from "../design/game-title.tsx";
import { Logo } from "../kit/logo.tsx";
import { useKeys } from "../kit/use-keys.ts";
import type { Blueprint } from "../state/blueprint.ts";
import { BlueprintContext, useBlueprint, useBlueprintState } from "../state/blueprint-context.ts";
import { SelectionProvider, usePublishSelection, useSelectionStore } from "../state/selection-context.tsx";
import { RAIL, Rail } from "./rail.tsx";
import styles from "./studio.module.css";

/** Everything around one open game. */
export function Studio({ game, onHome }: { game: Blueprint; onHome(): void }) {
  return (
    <BlueprintContext value={game}>
      <SelectionProvider projectId={game.id}>
        <StudioBody onHome={onHome} />
      </SelectionProvider>
    </BlueprintContext>
  );
}

function StudioBody({ onHome }: { onHome(): void }) {
  const { pickTab } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const tab = useBlueprintState(({ place }) => place.tab);
  const selected = useBlueprintState((state) => state.selected);
  const selection = useSelectionStore();

  useEffect(() => selection.show("blueprints"), [selection]);
  usePublishSelection("blueprints", { refs: selected });

  useKeys((event) => {
    if (!(event.ctrlKey || event.metaKey) || event.altKey || event.shiftKey) return;
    const entry = /^[1-9]$/.test(event.key) && RAIL[Number(event.key) - 1];
    if (!entry) return;
    event.preventDefault();
    pickTab(entry.id);
  });

  return (
    <div className={styles.studio}>
      <header className={styles.header}>
        <button type="button" title="All games" className={styles.home} onClick={onHome}>
          <Logo className={styles.logo} />
          Plumora
        </button>
        <span className={styles.divider} />
        <GameTitle />
        <span className={styles.tab}>{RAIL.find(({ id }) => id === tab)?.label}</span>
      </header>
      <Rail design={design} tab={tab} onPick={pickTab} />
      <main className={styles.page}>
        {/* The only page so far. With the next one, the state's `place` says which of them is shown. */}
        <ConceptPage />
      </main>
    </div>
  );
}
