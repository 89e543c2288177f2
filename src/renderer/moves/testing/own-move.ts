import type { OwnMoveInfo } from "../../../shared/moves/library.ts";

/** A move of the user's own, as the main process lists it. */
export const ownMove = (label: string, more: Partial<OwnMoveInfo> = {}): OwnMoveInfo => ({
  id: `mine:${label}`.replaceAll(" ", "_"),
  pack: "Mine",
  label,
  about: "",
  kind: "attack",
  loop: false,
  fps: 24,
  frames: 48,
  seconds: 2,
  ...more,
});
