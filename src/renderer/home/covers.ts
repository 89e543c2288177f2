/**
 * The covers that are being drawn and changed, for as long as the window's page lives: the user may open a game meanwhile and
 * come back.
 */
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { Bridge, Done } from "../../shared/bridge.ts";
import { imageFileToPng, pickImages } from "../kit/pictures/picture-files.ts";
import { because, plainError } from "../window/words.ts";

export type CoversState = {
  /** The games whose covers are being drawn. */
  drawing: ReadonlySet<string>;
  /** What went wrong last, by game. */
  errors: Readonly<Record<string, string | undefined>>;
  /** What a cover is to show, as it was typed; kept until one is drawn from it. */
  ideas: Readonly<Record<string, string | undefined>>;
  /** What was tried last with a cover. Once that is over, the game's cover may be another one. */
  last?: { id: string; isOver: boolean };
};

export type CoverRequests = Pick<Bridge["project"], "generateCover" | "setCover">;

const UNDERWAY = "Couldn't draw the cover: the cover is being drawn already.";

export function createCovers(requests: () => CoverRequests) {
  const store = createStore<CoversState>(() => ({ drawing: new Set(), errors: {}, ideas: {} }));
  const { getState: get, setState: set } = store;

  const setError = (id: string, error?: string) => set({ errors: { ...get().errors, [id]: error } });

  /** Whether it was done; what went wrong is shown at the game. */
  async function attempt(id: string, what: string, act: () => Promise<Done>): Promise<boolean> {
    setError(id);
    set({ last: { id, isOver: false } });
    const failed = await act().then(
      (answer) => (answer.ok ? undefined : answer.error),
      (error) => plainError(error),
    );
    if (failed !== undefined) setError(id, because(what, failed));
    set({ last: { id, isOver: true } });
    return failed === undefined;
  }

  async function change(id: string, cover: { previous: true } | { png: Uint8Array }): Promise<void> {
    await attempt(id, "Couldn't change the cover", () => requests().setCover(id, cover));
  }

  return {
    ...store,

    setIdea(id: string, idea: string): void {
      set({ ideas: { ...get().ideas, [id]: idea } });
    },

    async draw(id: string): Promise<void> {
      if (get().drawing.has(id)) return setError(id, UNDERWAY);
      const idea = get().ideas[id]?.trim() ?? "";
      set({ drawing: new Set([...get().drawing, id]) });
      const isDrawn = await attempt(id, "Couldn't draw the cover", () => requests().generateCover(id, idea));
      set({ drawing: new Set([...get().drawing].filter((other) => other !== id)) });
      if (get().errors[id] === UNDERWAY) setError(id);
      if (isDrawn && get().ideas[id]?.trim() === idea) set({ ideas: { ...get().ideas, [id]: undefined } });
    },

    /** Makes the user's own picture the cover; without a file they choose one. */
    async setPicture(id: string, file?: File): Promise<void> {
      const [picture = file] = file ? [] : await pickImages();
      if (!picture) return;
      const png = await imageFileToPng(picture).catch(() => null);
      if (png) return change(id, { png });
      setError(id, "That file isn't a picture this app can read.");
    },

    /** What it replaces becomes the earlier one: twice is as before. */
    putBack: (id: string) => change(id, { previous: true }),
  };
}

export const covers = createCovers(() => plumora.project);

export function useCovers<Value>(pick: (state: CoversState) => Value): Value {
  return useStore(covers, pick);
}
