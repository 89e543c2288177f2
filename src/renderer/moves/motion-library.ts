import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { MotionListing } from "../../shared/art.ts";
import { registerOwnMoves } from "../../shared/moves/library.ts";

const NONE: MotionListing = { available: false, dir: "", stamp: "", packs: [], moves: [] };

/** The user's own moves, as the main process listed them last. */
const library = createStore<MotionListing>(() => NONE);
export const { subscribe } = library;
let reading: Promise<MotionListing> | undefined;
/** Until own moves were looked for once, nobody can say that one of them isn't there. */
const looked = createStore(() => ({ once: false }));
export const hasLookedForMoves = () => looked.getState().once;

/** Whoever calls this is drawn anew when own moves come or go: until then `motionMove` doesn't know them. */
export function useMotionLibrary(): MotionListing {
  useStore(looked);
  return useStore(library);
}

/** Looks for own moves anew. Where that fails, those known so far stay. */
export function loadMotionLibrary(): Promise<MotionListing> {
  reading ??= readLibrary().finally(() => {
    reading = undefined;
  });
  return reading;
}

async function readLibrary(): Promise<MotionListing> {
  try {
    const found = await plumora.motions.library();
    const known = library.getState();
    if (found.stamp !== known.stamp || found.available !== known.available) {
      registerOwnMoves(found.moves); // before anyone is drawn anew, and looks them up
      library.setState(found, true);
    }
  } catch {
    // The built-in moves are there all the same.
  }
  looked.setState({ once: true });
  return library.getState();
}
