import { createStore } from "zustand/vanilla";
import type { Bridge } from "../../shared/bridge.ts";
import type { ProjectState } from "../../shared/games.ts";
import type { Blueprint } from "../state/blueprint.ts";
import { saveAll } from "../window/saving.ts";
import { mayLose } from "./closing.ts";

const LONGEST_WAIT_MS = 1000;

/** The game on screen, none while home is, and the ways between the two. */
export function createOpenGame({
  project,
  projects,
  onProjectChanged,
}: Pick<Bridge, "project" | "projects" | "onProjectChanged">) {
  const store = createStore<Blueprint | null>(() => null);
  let steps = 0;
  void projects.close(); // a page that was loaded anew shows home, and the main process still knows its last game

  onProjectChanged((state) => {
    const game = store.getState();
    if (game?.id === state.id) game.follow(state);
  });

  /** Only the user's last step leads anywhere: a game that arrives after it doesn't take over the screen. */
  async function enter(asked: Promise<ProjectState>, isNew = false): Promise<void> {
    const step = ++steps;
    const [state, { createBlueprint }] = await Promise.all([asked, import("../state/blueprint.ts")]);
    if (step === steps) {
      store.setState(createBlueprint(state, project, isNew), true);
      return;
    }
    // The main process takes the game that opened last for the one on screen.
    const shown = store.getState();
    await (shown ? projects.open(shown.id) : projects.close());
  }

  return {
    ...store,
    open: (id: string) => enter(projects.open(id)),
    create: () => enter(projects.create(), true),

    async goHome(): Promise<void> {
      const step = ++steps;
      // Home lists the games as they are on disk: the title that was typed just now belongs there first.
      const refused = await Promise.race([
        saveAll(),
        new Promise<string[]>((resolve) => setTimeout(() => resolve([]), LONGEST_WAIT_MS)),
      ]);
      if (step !== steps || !(await mayLose(refused, "Leave")) || step !== steps) return;
      store.setState(null, true);
      await projects.close();
    },
  };
}
