import type { Design } from "./design/design.ts";
import type { HistorySlice } from "./history.ts";

/** A game as home shows it, without opening it. */
export type GameListing = {
  id: string;
  title: string;
  updatedAt: string;
  /** It has a web build that can be played. */
  hasGame: boolean;
  /** Why the game can't be opened, as a sentence. Nothing else of a damaged game is known but its title, if that. */
  error?: string;
  /** What whoever helps with a damaged game wants to know: the file, and what is wrong with it. */
  details?: string;
  cover?: string;
  coverFull?: string;
  previousCover?: true;
  /** The title that the cover was drawn for, when the game has another now. */
  coverTitle?: string;
  art?: string;
  pitch?: string;
  palette?: string[];
  objects?: number;
  kept?: true;
  archived?: true;
};

export function isProjectId(value: unknown): value is string {
  return typeof value === "string" && /^[a-z0-9][a-z0-9_-]{0,63}$/.test(value);
}

/**
 * The address at which the window finds a file of a game: "images/…" are its pictures, "shots/…" the last build's
 * screenshots, and "play/…" is the game itself, in a frame on an origin of its own.
 */
export function gameFile(id: string, file: string): string {
  return `/game/${id}/${file}`;
}

/** Where a game's build stands. */
export type BuildState = {
  state: "idle" | "building" | "ok" | "failed" | "stopped";
  /** Raised by one at each web export. */
  version: number;
  hasWebBuild: boolean;
  hasCode: boolean;
  log: string[];
  summary?: string;
  controls?: string;
};

/** A job that the studio was closed in the middle of. */
export type InterruptedJob = { name: string; startedAt: string };

/** What the window shows of an open game. */
export type ProjectState = {
  id: string;
  dir: string;
  design: Design;
  costUsd: number;
  /** The keys of the art jobs that run now, in the order they started. */
  generating: string[];
  interrupted: InterruptedJob[];
  build: BuildState;
  /** A newer studio made it: it can be read, and every edit of it is refused. */
  readOnly: boolean;
  /** Why the latest changes aren't on the disk yet, as a sentence; null once everything is. */
  notSaved: string | null;
} & HistorySlice;

/** A game whose latest changes would be lost if the studio ended now: quitting asks about it first. */
export type UnsavedGame = { id: string; title: string; reason: string };
