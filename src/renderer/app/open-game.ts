import { createStore } from "zustand/vanilla";
import type { Bridge } from "../../shared/bridge.ts";
import type { ProjectState } from "../../shared/games.ts";
import type { Blueprint } from "../state/blueprint.ts";
import { say } from "../window/telling.ts";
import { plainError } from "../window/words.ts";
import { mayLose, saveInTime } from "./closing.ts";

/** The game on screen, none while home is, and the ways between the two. */
export function createOpenGame({
  project,
  projects,
  onProjectChanged,
  onOpenProject,
}: Pick<Bridge, "project" | "projects" | "onProjectChanged" | "onOpenProject">) {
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

  /** Saves what was typed last. False when the user stays because of what can't be saved, or has gone on meanwhile. */
  async function mayLeave(): Promise<boolean> {
    const step = ++steps;
    const refused = (await saveInTime()) ?? []; // what has no answer yet gets one all the same
    return step === steps && (await mayLose(refused, "Leave")) && step === steps;
  }

  // An AI app has opened a game, and shows it to the user.
  onOpenProject(async (id) => {
    if (store.getState()?.id === id || !(await mayLeave())) return;
    await enter(projects.open(id)).catch((error) => say(plainError(error), "warn"));
  });

  return {
    ...store,
    open: (id: string) => enter(projects.open(id)),
    create: () => enter(projects.create(), true),

    /** For a user who comes back to the window: what they see is what another program has made of the game meanwhile. */
    async lookAgain(): Promise<void> {
      const game = store.getState();
      if (!game) return;
      await project.refresh(game.id).then(game.follow, () => {}); // the next edit says what is wrong
    },

    /** The main process has had everything saved, and closes the games now. */
    leave(): void {
      steps++;
      store.setState(null, true);
    },

    async goHome(): Promise<void> {
      // Home lists the games as they are on disk: the title that was typed just now belongs there first.
      if (!(await mayLeave())) return;
      store.setState(null, true);
      await projects.close();
    },
  };
}
