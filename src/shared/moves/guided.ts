import type { Facing } from "../design/records/primitives.ts";
import type { Camera } from "../design/records/style.ts";
import type { LibraryMove } from "./library.ts";

/** Frames a second of a guided clip. */
export const GUIDE_FPS = 24;
/** A clip is never shorter. */
export const GUIDE_MIN_SECONDS = 5;
/** Moves share a clip only while it stays within this length. */
const GUIDE_PACK_SECONDS = 5;
/** The longest clip that a single move may make. */
export const GUIDE_MAX_SECONDS = 15;

/** Seconds before the first move, after each move, and after the last. */
const OPENING = 0.5;
const BACK = 0.3;
const CLOSING = 0.5;

const LEAD_IN = 0.3;
const SHORT_LOOP = 1.5;

/** How a guide is seen: where the figure faces, how far the camera looks down on it, and a further turn, in degrees. */
export type GuideView = { facing: "front" | "right" | "back"; pitch: number; yaw?: number };

/** The frames that one move takes in a clip. A short loop plays twice. */
export function pieceLength(move: LibraryMove, fps: number): number {
  const length = move.frames.length;
  const body = move.loop && length < fps * SHORT_LOOP ? length * 2 : length;
  // The lead-in alone counts at the move's own rate; the server that makes the clips counts so too.
  return Math.round(move.fps * LEAD_IN) + body + Math.round(fps * BACK);
}

/** The moves split over as few clips as filling them in order gives: each joins the first clip with room for it. */
export function groupGuide(moves: readonly LibraryMove[], fps: number = GUIDE_FPS): LibraryMove[][] {
  const room = Math.floor(fps * GUIDE_PACK_SECONDS) - Math.round(fps * CLOSING);
  const groups: { moves: LibraryMove[]; length: number }[] = [];
  for (const move of moves) {
    const piece = pieceLength(move, fps);
    const group = groups.find((one) => one.length + piece <= room);
    if (group) {
      group.moves.push(move);
      group.length += piece;
    } else {
      groups.push({ moves: [move], length: Math.round(fps * OPENING) + piece });
    }
  }
  return groups.map((group) => group.moves);
}

/** The length in seconds of one clip that holds these moves. */
export function sequenceSeconds(moves: readonly LibraryMove[], fps: number = GUIDE_FPS): number {
  const pieces = moves.reduce((sum, move) => sum + pieceLength(move, fps), 0);
  const frames = Math.round(fps * OPENING) + pieces + Math.round(fps * CLOSING);
  return Math.max(Math.ceil(fps * GUIDE_MIN_SECONDS), frames) / fps;
}

/** The length in seconds of each clip that these moves make. */
export function guideClipSeconds(moves: readonly LibraryMove[], fps: number = GUIDE_FPS): number[] {
  return groupGuide(moves, fps).map((group) => sequenceSeconds(group, fps));
}

const FACES = { down: "front", side: "right", up: "back" } as const;

export function guideView(camera: Camera | undefined, facing: Facing): GuideView {
  switch (camera) {
    case "side":
      return { facing: "right", pitch: 0 };
    case "top-down":
      return { facing: FACES[facing], pitch: 10 };
    case "isometric":
      if (facing === "side") return { facing: "right", pitch: 30 };
      return { facing: FACES[facing], pitch: 30, yaw: facing === "down" ? -45 : 45 };
    default:
      return { facing: "front", pitch: 0 };
  }
}
