import { createContext, useContext } from "react";
import { useStore } from "zustand";
import type { Blueprint, BlueprintState } from "./blueprint.ts";

export const BlueprintContext = createContext<Blueprint | null>(null);

/** The open game, to do something to it. What it holds is for `useBlueprintState`. */
export function useBlueprint(): Blueprint {
  const blueprint = useContext(BlueprintContext);
  if (!blueprint) throw new Error("useBlueprint outside the Blueprints tab");
  return blueprint;
}

/**
 * What a view shows of the open game. It is drawn again only when that changes: a view that picks one object doesn't
 * notice what happens to the others.
 */
export function useBlueprintState<Part>(pick: (state: BlueprintState) => Part): Part {
  return useStore(useBlueprint(), pick);
}
