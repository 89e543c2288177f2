import { PlugZap } from "lucide-react";
import { lazy, Suspense, useEffect, useState } from "react";
import { useStore } from "zustand";
import type { WindowSettings } from "../../shared/window-settings.ts";
import { Home } from "../home/home.tsx";
import { Button } from "../kit/buttons.tsx";
import { Empty } from "../kit/labels.tsx";
import { WindowOverlays } from "../kit/overlays/telling.tsx";
import { Boundary } from "../kit/page.tsx";
import { plainError } from "../window/words.ts";
import styles from "./app.module.css";
import { createOpenGame } from "./open-game.ts";

/** Home is there sooner without the studio's code, which is fetched as soon as home is at rest. */
const loadStudio = () => import("./studio.tsx");
const Studio = lazy(async () => ({ default: (await loadStudio()).Studio }));

export function App() {
  return (
    <div className={styles.window}>
      <Boundary what="window">
        <Screen />
      </Boundary>
      <WindowOverlays />
    </div>
  );
}

/** Home, or the studio around the open game. */
function Screen() {
  const [openGame] = useState(() => createOpenGame(plumora));
  const game = useStore(openGame);
  const [settings, setSettings] = useState<WindowSettings>();
  const [problem, setProblem] = useState<string>();

  function load(): void {
    setProblem(undefined);
    plumora.settings.get().then(setSettings, (error) => setProblem(plainError(error)));
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the window opens
  useEffect(() => {
    load();
    requestIdleCallback(loadStudio);
    return plumora.onSettingsChanged(setSettings);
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
  if (!settings) return null; // for a few milliseconds
  if (game) {
    return (
      <Suspense>
        <Studio key={game.id} game={game} onHome={openGame.goHome} />
      </Suspense>
    );
  }
  return <Home projectsDir={settings.projectsDir} onOpen={openGame.open} onNew={openGame.create} />;
}
