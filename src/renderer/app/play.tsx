import { Pause, Play, Square } from "lucide-react";
import type { ReactNode } from "react";
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { Icon } from "../kit/labels.tsx";
import styles from "./play.module.css";

type PlayState = {
  run: "running" | "paused" | "stopped";
  /** Whether the build that is shown can stand still. */
  pausable: boolean;
  /** How often the user has pressed Play: then they want the keys in the game, also when it runs already. */
  asked: number;
};

const FIRST: PlayState = { run: "running", pausable: false, asked: 0 };
const store = createStore<PlayState>(() => FIRST);
const { getState: get, setState: set } = store;

/** The game that is played in the window: its controls are in the title bar, the game itself in the Play tab. */
export const playControls = {
  /** These two are for code that is no component. */
  get,
  subscribe: store.subscribe,
  /** A game that was paused goes on, one that was stopped starts again. */
  play: () => set({ run: "running", asked: get().asked + 1 }),
  pause(): void {
    if (get().run === "running" && get().pausable) set({ run: "paused" });
  },
  stop: () => set({ run: "stopped" }),
  setPausable(pausable: boolean): void {
    if (pausable !== get().pausable) set({ pausable });
  },
  /** Another game is open. */
  reset: () => set(FIRST),
};

export const usePlay = () => useStore(store);

export function PlayBar() {
  const { run, pausable } = usePlay();
  return (
    <div role="toolbar" aria-label="The game" className={styles.bar}>
      <Control
        icon={Play}
        pressed={run === "running"}
        title={
          run === "paused"
            ? "Resume the game"
            : run === "stopped"
              ? "Play the game from the start"
              : "The game is playing"
        }
        onClick={playControls.play}
      >
        {run === "paused" ? "Resume" : "Play"}
      </Control>
      <Control
        icon={Pause}
        pressed={run === "paused"}
        disabled={run === "stopped" || (run === "running" && !pausable)}
        title={
          run === "running" && !pausable
            ? "This build can't pause: update the game (free) or rebuild it"
            : "Pause the game where it is"
        }
        onClick={playControls.pause}
      >
        Pause
      </Control>
      <Control
        icon={Square}
        pressed={run === "stopped"}
        title="Stop the game (Play starts it from the beginning)"
        onClick={playControls.stop}
      >
        Stop
      </Control>
    </div>
  );
}

type ControlProps = {
  icon: Icon;
  title: string;
  pressed: boolean;
  disabled?: boolean;
  onClick(): void;
  children: ReactNode;
};

function Control({ icon: ControlIcon, pressed, children, ...button }: ControlProps) {
  return (
    <button type="button" aria-pressed={pressed} className={styles.control} {...button}>
      <ControlIcon className={styles.icon} />
      {children}
    </button>
  );
}
