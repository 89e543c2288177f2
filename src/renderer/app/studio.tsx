import { HardDrive, Lock } from "lucide-react";
import { useEffect } from "react";
import { ConceptPage, GameTitle } from "../design/concept-page.tsx";
import { Logo, Strip } from "../kit/labels.tsx";
import { useKeys } from "../kit/layers.tsx";
import { ReadOnly } from "../kit/read-only.ts";
import { type Blueprint, BlueprintContext, useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { SelectionProvider, usePublishSelection, useSelectionStore } from "../state/selection.tsx";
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
  const readOnly = useBlueprintState(({ project }) => project.readOnly);
  const notSaved = useBlueprintState(({ project }) => project.notSaved);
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
    <ReadOnly value={readOnly}>
      <div className={styles.studio}>
        <header className={styles.header}>
          <button type="button" title="All games" className={styles.home} onClick={onHome}>
            <Logo className={styles.logo} />
            Plumora
          </button>
          <span className={styles.divider} />
          <GameTitle oneLine />
          <span className={styles.tab}>{RAIL.find(({ id }) => id === tab)?.label}</span>
        </header>
        <Rail design={design} tab={tab} onPick={pickTab} />
        <div className={styles.workspace}>
          {readOnly && (
            <Strip
              icon={Lock}
              text="A newer version of the studio made this game. You can read it here; to change it, update the studio."
            />
          )}
          {notSaved !== null && <Strip tone="bad" icon={HardDrive} text={`Not saved yet: ${notSaved}`} />}
          {/* The only page so far. With the next one, the state's `place` says which of them is shown. */}
          <ConceptPage />
        </div>
      </div>
    </ReadOnly>
  );
}
