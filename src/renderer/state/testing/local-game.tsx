/*
 * Builds a blueprint game whose state lives in a closure variable, so components that read the
 * blueprint context can run without a main process. An edit goes through the shared applyEdit,
 * replaces the design in that variable, and the game is told to follow the new state before the
 * answer is returned.
 */
import { type ReactNode, useState } from "react";
import type { Design } from "../../../shared/design/design.ts";
import { emptyDesign } from "../../../shared/design/load.ts";
import { applyEdit } from "../../../shared/edits/apply.ts";
import type { Edit } from "../../../shared/edits/edit.ts";
import type { ProjectState } from "../../../shared/games.ts";
import { BlueprintContext, createBlueprint } from "../blueprint.ts";

/** A game that nobody keeps: pages can be seen and tried with it where there is no main process. */
export function localGame(design: Partial<Design>, rest: Partial<ProjectState> = {}) {
  // The order of the spreads matters: rest overrides the defaults above it, while a design inside
  // rest loses to the one built from the first argument.
  let state = {
    id: "local",
    dir: "",
    costUsd: 0,
    generating: [],
    interrupted: [],
    build: { state: "idle", version: 0, hasWebBuild: false, hasCode: false, log: [] },
    readOnly: false,
    notSaved: null,
    review: [],
    history: [],
    pendingKeys: [],
    contentChanged: false,
    contentUpdate: { state: "idle" },
    ...rest,
    design: { ...emptyDesign(), ...design },
  } as ProjectState;
  const game = createBlueprint(state, {
    async edit(_id: string, edit: Edit) {
      const result = applyEdit(state.design, edit);
      // A refused edit leaves the state as it was and hands it back with the error.
      if (!result.ok) return { ok: false, error: result.error, state };
      state = { ...state, design: result.design };
      game.follow(state);
      return { ok: true, id: result.id, state };
    },
  });
  return game;
}

/** Shows its children in such a game. */
export function LocalGame({ design, children }: { design: Partial<Design>; children: ReactNode }) {
  // The game is made from the first design only; a later change of the prop doesn't rebuild it.
  const [game] = useState(() => localGame(design));
  return <BlueprintContext value={game}>{children}</BlueprintContext>;
}
