/** What is asked for in art, and what became of it. */
import type { Done } from "./bridge.ts";
import type { SpriteStyle } from "./design/records/primitives.ts";
import type { SnapshotShot } from "./design/records/style.ts";
import type { OwnMoveInfo } from "./moves/library.ts";

/** So many objects, and animations of one object, are asked for at once at most. */
export const MOST_OBJECTS = 96;
export const MOST_ANIMATIONS = 16;

/** What became of one thing of several. */
export type Outcome = { id: string } & Done;

/** What became of a sound, by its key, and what it cost. */
export type SoundOutcome = Outcome & { costUsd?: number };

/** What became of a tile's terrain. Something may be odd about one that was made. */
export type TerrainOutcome = Outcome & { warnings?: string[] };

/** Where an uploaded picture goes. Without a place it is only kept, as what goes along with a chat message. */
export type UploadTarget = { objectId: string } | { style: true } | { objectStyle: string } | { chat: true };

/** What was cut anew, and what couldn't be. */
export type RecutAnswer = { cut: number; failed: { name: string; error: string }[] };

/** The new pins on the moodboard, and what was asked for and isn't among them. */
export type PinResult = { ids: string[]; skipped: string[] } & Done;

export type ShotKind = SnapshotShot["kind"];

/** A look to be tried out in a few pictures. */
export type SnapshotRequest = {
  name?: string;
  preset?: SpriteStyle;
  direction?: string;
  palette?: string[];
  /** Pictures of the reference library, and of the game. */
  library?: string[];
  images?: string[];
  shots?: { kind: ShotKind; caption?: string }[];
};

/** `error` also tells, of a snapshot that was made, what went missing. */
export type SnapshotAnswer = {
  ok: boolean;
  id?: string;
  shots: ({ kind: ShotKind } & Done)[];
  error?: string;
};

/** A picture or an animation of the user's library of game art. */
export type LibraryHit = {
  id: string;
  game: string;
  gameTitle: string;
  category: string;
  name: string;
  /** An address that holds a small picture; empty when there is none. */
  thumb: string;
};

/** The user's own moves: where the studio looks for them, the packs that it found, and what is in these. */
export type MotionListing = {
  available: boolean;
  dir: string;
  stamp: string;
  packs: { id: string; title: string; about: string; moves: number }[];
  moves: OwnMoveInfo[];
};

export type LibraryAnswer = { available: boolean; games: { id: string; title: string }[]; hits: LibraryHit[] };
