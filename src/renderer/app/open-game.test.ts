/*
 * Drives createOpenGame against a fake main process that notes in shown which game it takes for
 * the one on screen. The tests start from a fresh setup, act as the user through openGame and as
 * the main process through the listeners it registered, and compare the two sides. Slow answers
 * are promises that the test settles itself, so the order of events doesn't hang on timing.
 */
import { expect, test, vi } from "vitest";
import { emptyDesign } from "../../shared/design/load.ts";
import type { ProjectState } from "../../shared/games.ts";
import { createOpenGame } from "./open-game.ts";

/**
 * The title is the id unless given, so a title tells whose state has arrived, or that a newer one
 * has.
 */
const state = (id: string, title = id) => ({ id, design: { ...emptyDesign(), title } }) as ProjectState;

/** A main process in which a game called "slow" opens when the test says so. */
function setup() {
  vi.stubGlobal("document", { activeElement: null });
  const main = {
    shown: "owl" as string | null, // from before the page was loaded anew
    // These do nothing until Object.assign puts the real ones on main, so a test has to call them
    // through main and not take them out beforehand.
    push: (_: ProjectState) => {},
    openByApp: (_: string) => {},
    openSlow: () => {},
    edit: vi.fn(async () => ({ ok: true, state: state("fox") })),
  };
  const openGame = createOpenGame({
    project: { edit: main.edit, refresh: async (id: string) => state(id, "From the backup") },
    projects: {
      async open(id: string) {
        // The wait comes before shown is set, so a late "slow" overwrites the game that opened
        // after it, as the race needs.
        if (id === "slow") await new Promise<void>((resolve) => Object.assign(main, { openSlow: resolve }));
        main.shown = id;
        return state(id);
      },
      async close() {
        main.shown = null;
      },
    },
    onProjectChanged: (listener: typeof main.push) => Object.assign(main, { push: listener }),
    onOpenProject: (listener: typeof main.openByApp) => Object.assign(main, { openByApp: listener }),
  } as unknown as Parameters<typeof createOpenGame>[0]);
  return { main, openGame };
}

test("a game that arrives after the user went on stays away", async () => {
  const { main, openGame } = setup();
  let slow = openGame.open("slow");
  await openGame.open("quick");
  // Now shown turns to "slow" for a moment, and the late step has to open "quick" again to set it
  // right.
  main.openSlow();
  await slow;
  expect([openGame.getState()?.id, main.shown]).toEqual(["quick", "quick"]);

  slow = openGame.open("slow");
  await openGame.goHome();
  main.openSlow();
  await slow;
  expect([openGame.getState(), main.shown]).toEqual([null, null]);
});

test("the open game follows its own news only", async () => {
  const { main, openGame } = setup();
  main.push(state("fox"));
  // It began as "owl": the null comes from the close that createOpenGame calls at once.
  expect([openGame.getState(), main.shown]).toEqual([null, null]);
  await openGame.open("fox");
  main.push(state("owl"));
  expect(openGame.getState()?.getState().project.design.title).toBe("fox");
  main.push(state("fox", "Named"));
  expect(openGame.getState()?.getState().project.design.title).toBe("Named");
});

test("coming back to the window shows what another program has made of the game", async () => {
  const { openGame } = setup();
  await openGame.lookAgain(); // home has nothing to look at
  await openGame.open("fox");
  await openGame.lookAgain();
  expect(openGame.getState()?.getState().project.design.title).toBe("From the backup");
});

test("a game that an AI app opens takes the place of the one on screen", async () => {
  const { main, openGame } = setup();
  await openGame.open("fox");
  main.openByApp("owl");
  // The listener's work isn't awaited by the call above, so the outcome is polled for.
  await vi.waitFor(() => expect([openGame.getState()?.id, main.shown]).toEqual(["owl", "owl"]));
});

test("home waits for what was typed last", async () => {
  const { main, openGame } = setup();
  await openGame.open("fox");
  let saved = () => {};
  main.edit.mockImplementation(
    () =>
      new Promise((resolve) => {
        saved = () => resolve({ ok: true, state: state("fox") });
      }),
  );
  void openGame.getState()?.apply({ type: "rename", title: "Fox" });
  const home = openGame.goHome();
  // Until the edit has been called, saved is still the empty function and calling it would release
  // nothing.
  await vi.waitFor(() => expect(main.edit).toHaveBeenCalled());
  // The answer is still held back, so leaving must not have happened yet.
  expect(openGame.getState()?.id).toBe("fox");
  saved();
  await home;
  expect(openGame.getState()).toBeNull();
});
