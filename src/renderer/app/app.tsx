import { PlugZap } from "lucide-react";
import { useEffect, useState } from "react";
import { useStore } from "zustand";
import { Home } from "../home/home.tsx";
import { Button } from "../kit/buttons.tsx";
import { Empty } from "../kit/labels.tsx";
import { WRITING } from "../kit/layers.tsx";
import { WindowOverlays } from "../kit/overlays/telling.tsx";
import { Boundary } from "../kit/page.tsx";
import { ViewerHost } from "../kit/pictures/viewer.tsx";
import { checkSetup } from "../settings/setup-state.ts";
import { dialogs, onOpenPlans, openSettings, openSetup } from "../window/dialogs.ts";
import { followSettings, settings as knownSettings } from "../window/settings.ts";
import { plainError } from "../window/words.ts";
import styles from "./app.module.css";
import { createOpenGame } from "./open-game.ts";
import { UpdateNotice } from "./update-notice.tsx";

const AT_REST_MS = 500;

/** The games come first: until they are on screen, whatever else the window reads would hold them up. */
function whenAtRest(job: () => void): void {
  setTimeout(() => requestIdleCallback(job), AT_REST_MS);
}

const loadStudio = () => import("./studio.tsx").then(({ Studio }) => Studio);
const loadDialogs = () => import("../settings/dialogs.tsx").then(({ Dialogs }) => Dialogs);

/**
 * Home is there sooner without the code of what isn't on screen yet, which is fetched as soon as home is at rest. Not by
 * `lazy`: React holds what that shows back for a third of a second, also when it is there.
 */
function useLater<View>(load: () => Promise<View>, isWanted: boolean): View | undefined {
  const [found, setFound] = useState<View>();
  useEffect(() => {
    const fetchIt = () => void load().then((view) => setFound(() => view));
    if (isWanted) fetchIt();
    else whenAtRest(fetchIt);
  }, [load, isWanted]);
  return found;
}

/** The settings, the setup and the plans, from wherever they are asked for; and the setup by itself where something is wrong. */
function WindowDialogs() {
  const Dialogs = useLater(
    loadDialogs,
    useStore(dialogs, ({ settings, setup, plans }) => settings || setup || plans !== null),
  );
  useEffect(() => {
    whenAtRest(() => {
      checkSetup().then(
        ({ opensByItself }) => {
          // It can take a while. Whoever writes by then goes on, and finds a notice of it.
          const isWriting = document.activeElement?.matches(WRITING);
          if (opensByItself && !isWriting) openSetup();
        },
        () => {}, // whoever opens it is told
      );
    });
    const stops = [
      onOpenPlans((plans) => dialogs.setState({ plans })),
      knownSettings.subscribe((now, before) => {
        if (now?.account?.email !== before?.account?.email) checkSetup().catch(() => {}); // as above
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);
  useEffect(() => {
    // Wherever the focus is, also in a dialog that says "in Settings".
    const listener = (event: KeyboardEvent) => {
      if (event.key !== "," || !(event.metaKey || event.ctrlKey) || event.altKey || event.shiftKey) return;
      event.preventDefault();
      openSettings();
    };
    document.addEventListener("keydown", listener);
    return () => document.removeEventListener("keydown", listener);
  }, []);
  return Dialogs && <Dialogs />;
}

export function App() {
  const isReady = useStore(knownSettings, (settings) => settings !== null);
  return (
    <div className={styles.window}>
      <Boundary what="window">
        <Screen />
      </Boundary>
      <UpdateNotice />
      {isReady && <WindowDialogs />}
      <WindowOverlays />
      <ViewerHost />
    </div>
  );
}

/** Home, or the studio around the open game. */
function Screen() {
  const [openGame] = useState(() => createOpenGame(plumora));
  const game = useStore(openGame);
  const settings = useStore(knownSettings);
  const Studio = useLater(loadStudio, game !== null);
  const [problem, setProblem] = useState<string>();

  function load(): void {
    setProblem(undefined);
    plumora.settings.get().then(followSettings, (error) => setProblem(plainError(error)));
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the window opens
  useEffect(() => {
    if (!settings) load();
    globalThis.plumoraGoHome = openGame.leave;
    addEventListener("focus", openGame.lookAgain);
    return () => removeEventListener("focus", openGame.lookAgain);
  }, []);

  if (problem !== undefined) {
    return (
      <Empty icon={PlugZap} title="The studio's settings can't be read">
        <p>{problem}</p>
        <Button className={styles.again} onClick={load}>
          Try again
        </Button>
      </Empty>
    );
  }
  if (!settings) return null; // asked for once more
  // Home stays until there is something to see in its place: who goes on by key would go through an empty window.
  if (game && Studio) return <Studio key={game.id} game={game} onHome={openGame.goHome} />;
  return <Home projectsDir={settings.projectsDir} onOpen={openGame.open} onNew={openGame.create} />;
}
