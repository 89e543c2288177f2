import type { ProjectState } from "../../shared/games.ts";
import type { ProjectSession } from "./project-session.ts";

type Slice = (session: ProjectSession) => object;

/** What other rooms add to the state that the window gets of an open game, in the order they registered. */
const slices = new Map<string, Slice>();

/** Gives the function that takes the slice away again, unless another has taken its name since. */
export function registerStateSlice(name: string, slice: Slice): () => void {
  slices.set(name, slice);
  return () => {
    if (slices.get(name) === slice) slices.delete(name);
  };
}

export function composeState(session: ProjectSession, core: object): ProjectState {
  return Object.assign({}, core, ...[...slices.values()].map((slice) => slice(session)));
}
