import { snakeCase, trimCut } from "../design/keys.ts";
import { isOwnMove } from "../design/records/animation.ts";
import { capital } from "../words.ts";
import builtIn from "./built-in.json";
import type { MotionKind } from "./names.ts";
import { factsOf, followed, movesNamed, movesTold } from "./which-move.ts";

/** The joints of a pose, in the order in which a frame's row lists their positions. */
export const MOTION_JOINTS = [
  "pelvis",
  "chest",
  "neck",
  "head",
  "head_top",
  "shoulder_l",
  "elbow_l",
  "wrist_l",
  "hand_l",
  "shoulder_r",
  "elbow_r",
  "wrist_r",
  "hand_r",
  "hip_l",
  "knee_l",
  "ankle_l",
  "toe_l",
  "hip_r",
  "knee_r",
  "ankle_r",
  "toe_r",
] as const;
export type MotionJoint = (typeof MOTION_JOINTS)[number];

/** One move as a figure performs it on the spot: y up, facing +z, its left side toward +x, the ground at y = 0. */
export type LibraryMove = {
  /** A name of MOTION_MOVES, or an own move's id. */
  name: string;
  /** What the body does, in a few words. */
  about: string;
  loop: boolean;
  fps: number;
  /** A row for each frame: x, y and z of every joint, in metres. Rows are empty while an own move isn't loaded. */
  frames: readonly (readonly number[])[];
  /** A row for each frame: the head's forward and up directions, as unit vectors. */
  face: readonly (readonly number[])[];
};

/** An own move with its motion, as read from its clip. */
export type OwnMoveMotion = LibraryMove;

/** What is known of an own move before its clip is read. */
export type OwnMoveInfo = {
  id: string;
  /** The title of its pack. */
  pack: string;
  label: string;
  detail?: string;
  about: string;
  kind: MotionKind;
  loop: boolean;
  fps: number;
  frames: number;
  seconds: number;
  /** Which of its file's animations it is; the first when absent. */
  animation?: string;
  /** The least x, y and z that the move reaches, then the greatest, in metres. */
  bounds?: readonly number[];
};

export const MOTION_LIBRARY: { readonly moves: readonly LibraryMove[] } = { moves: builtIn };

// The own moves that this process knows of. Every key of FULL and OUTLINE is a key of INFO.
const INFO = new Map<string, OwnMoveInfo>();
const FULL = new Map<string, OwnMoveMotion>();
const OUTLINE = new Map<string, LibraryMove>();

/** Replaces the list of own moves. Motions already loaded stay with the moves that are still listed. */
export function registerOwnMoves(infos: readonly OwnMoveInfo[]): void {
  INFO.clear();
  OUTLINE.clear();
  for (const info of infos) if (isOwnMove(info.id)) INFO.set(info.id, info);
  for (const id of FULL.keys()) if (!INFO.has(id)) FULL.delete(id);
}

export function setOwnMoveFrames(motion: OwnMoveMotion): void {
  if (INFO.has(motion.name)) FULL.set(motion.name, motion);
}

export function ownMoveInfo(id: string): OwnMoveInfo | undefined {
  return INFO.get(id);
}

/** An own move: with its motion once that is loaded, and until then an outline that has its length but no poses. */
export function ownMove(id: string): LibraryMove | undefined {
  const known = FULL.get(id) ?? OUTLINE.get(id);
  if (known) return known;
  const info = INFO.get(id);
  if (!info) return undefined;
  const rows = Array.from({ length: Math.max(1, info.frames) }, () => []);
  const outline = { name: id, about: info.about, loop: info.loop, fps: info.fps, frames: rows, face: rows };
  OUTLINE.set(id, outline);
  return outline;
}

/** True for a motion, false for an outline. */
export function hasFrames(move: LibraryMove): boolean {
  return move.frames.length > 0 && move.frames.every((row) => row.length > 0);
}

export function motionMove(name: string): LibraryMove | undefined {
  return MOTION_LIBRARY.moves.find((move) => move.name === name) ?? ownMove(name);
}

export function moveLabel(name: string): string {
  if (isOwnMove(name)) return ownMoveInfo(name)?.label ?? lastPart(name).replaceAll("_", " ");
  if (name === "hurt_head") return "Hurt (head)";
  const words = name.replaceAll("_", " ");
  return capital(words);
}

function lastPart(id: string): string {
  return id.slice(Math.max(id.lastIndexOf("/"), id.indexOf(":")) + 1);
}

/** The note shown under a move's label; empty when there is nothing to say. */
export function moveNote(name: string): string {
  if (isOwnMove(name)) return ownMoveInfo(name)?.detail ?? "";
  return motionMove(name)?.about ?? "";
}

/** The animation that an own move becomes on an object, when its kind says so. */
export function ownMoveRole(info: OwnMoveInfo): string | undefined {
  switch (info.kind) {
    case "move":
      return /\b(run|running|sprint|charge|dash)\b/i.test(info.label) ? "run" : "walk";
    case "idle":
    case "jump":
    case "attack":
    case "hurt":
    case "death":
      return info.kind;
    default:
      return undefined;
  }
}

/** An own move's label as an animation name: "Spin Kick (fast)" gives spin_kick_fast. */
export function ownMoveSlug(info: OwnMoveInfo): string {
  return trimCut(snakeCase(info.label), 32) || "move";
}

/** The move that an animation follows: the one chosen for it, or else the one that its name or description says. */
export function moveFor(animation: { name: string; description?: string; move?: string }): LibraryMove | undefined {
  if (animation.move) return motionMove(animation.move);
  const { move, all } = movesNamed(animation.name);
  const isNamed = move === "busy" || move === "rest" || (move && (factsOf(move).follows ?? factsOf(move).ends));
  const name = followed(isNamed ? all : movesTold(animation.description ?? "").slice(0, 1));
  return name && motionMove(name);
}
