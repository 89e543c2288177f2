import { HardDrive, Lock } from "lucide-react";
import { useEffect, useRef } from "react";
import { ENGINES } from "../../shared/engines.ts";
import { HistoryPopover } from "../changes/history.tsx";
import { AssistantDock } from "../chat/dock.tsx";
import { GameTitle } from "../design/design-page.tsx";
import { goToNextPart } from "../kit/items.ts";
import { Logo, Strip } from "../kit/labels.tsx";
import { keyName, useKeys } from "../kit/layers.tsx";
import { ReadOnly } from "../kit/read-only.ts";
import { CostDialog } from "../library/cost-dialog.tsx";
import { showToDo } from "../library/prefs.ts";
import { loadMotionLibrary } from "../moves/motion-library.ts";
import { AccountMenu } from "../settings/account-menu.tsx";
import { type Blueprint, BlueprintContext, useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { SelectionProvider, usePublishSelection, useSelectionStore } from "../state/selection.tsx";
import { useSettings } from "../window/settings.ts";
import { GameTab } from "./game-tab.tsx";
import { GoTo } from "./go-to.tsx";
import { OpenPage } from "./pages.tsx";
import { PlayBar, playControls } from "./play.tsx";
import { RAIL, Rail } from "./rail.tsx";
import { AccountSyncBadge, StatusBar } from "./status.tsx";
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
  const { id, go, pickTab, showGame, showGoTo, getState } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const readOnly = useBlueprintState(({ project }) => project.readOnly);
  const notSaved = useBlueprintState(({ project }) => project.notSaved);
  const accountSync = useBlueprintState(({ project }) => project.accountSync);
  const build = useBlueprintState(({ project }) => project.build);
  const tab = useBlueprintState(({ place }) => place.tab);
  const page = useBlueprintState(({ place }) => place.segments[place.tab]);
  const playing = useBlueprintState((state) => state.playing);
  const goingTo = useBlueprintState((state) => state.goingTo);
  const selected = useBlueprintState((state) => state.selected);
  const selection = useSelectionStore();
  const frame = useRef<HTMLDivElement>(null);
  const ai = ENGINES[useSettings().ai.engine].name;

  useEffect(() => selection.show(playing ? "game" : "blueprints"), [selection, playing]);
  usePublishSelection("blueprints", { refs: selected, page });
  useEffect(playControls.reset, []);
  useEffect(() => void loadMotionLibrary(), []);

  useKeys((event) => {
    if (event.key === "F6" && frame.current) {
      // With Tab alone a long conversation would lie between the rail and the page.
      event.preventDefault();
      goToNextPart(frame.current, event.shiftKey ? -1 : 1);
    }
    if (!(event.ctrlKey || event.metaKey)) return;
    const isPlain = !event.altKey && !event.shiftKey;
    const name = keyName(event);
    const entry = isPlain && /^[1-9]$/.test(name) && RAIL[Number(name) - 1];
    if (entry) pickTab(entry.id);
    else if (name === "k") showGoTo(!getState().goingTo);
    else return;
    event.preventDefault();
  });

  return (
    <ReadOnly value={readOnly}>
      <div ref={frame} className={styles.studio}>
        <header className={styles.header}>
          <div className={styles.start}>
            <button type="button" title="All games" className={styles.home} onClick={onHome}>
              <Logo className={styles.logo} />
              Plumora
            </button>
            <span className={styles.divider} />
            <GameTitle oneLine />
            <span className={styles.tab}>{playing ? "Play" : RAIL.find(({ id }) => id === tab)?.label}</span>
          </div>
          {playing && build.hasWebBuild && <PlayBar />}
          <div className={styles.end}>
            {accountSync && <AccountSyncBadge sync={accountSync} />}
            <HistoryPopover
              onToDo={(group) => {
                showToDo(id, group);
                go({ view: "library" });
              }}
            />
          </div>
        </header>
        <Rail
          design={design}
          tab={tab}
          onPick={pickTab}
          play={{ open: playing, building: build.state === "building", ai, onOpen: () => showGame(true) }}
        >
          <AccountMenu compact />
        </Rail>
        <AssistantDock />
        <div className={styles.workspace}>
          {readOnly && (
            <Strip
              icon={Lock}
              text="A newer version of the studio made this game. You can read it here; to change it, update the studio."
            />
          )}
          {notSaved !== null && <Strip tone="bad" icon={HardDrive} text={`Not saved yet: ${notSaved}`} />}
          <div className={styles.views}>
            {/* Out of reach while the game lies over it, and where it was when the game is left. */}
            <div className={styles.view} inert={playing}>
              <OpenPage />
            </div>
            <GameTab hidden={!playing} />
          </div>
        </div>
        <StatusBar />
      </div>
      {goingTo && <GoTo />}
      <CostDialog />
    </ReadOnly>
  );
}
