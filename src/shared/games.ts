import type { AccountSync } from "./account.ts";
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
  /** Its folder must be renamed before the game can be opened. The id stands for that folder alone. */
  misnamed?: true;
  cover?: string;
  coverFull?: string;
  previousCover?: true;
  /** The title that the cover was drawn for, when the game has another now. */
  coverTitle?: string;
  art?: string;
  pitch?: string;
  palette?: string[];
  objects?: number;
  /** The account keeps it, or has begun to. */
  kept?: true;
  /** The account doesn't have all of it yet. */
  halfSent?: true;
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

/** Something that happened in a build, as the window lists it. */
export type BuildLogEntry = {
  /** Seconds since the build began. */
  t: number;
  kind: "info" | "error" | "action" | "note";
  text: string;
  detail?: string[];
  ok?: boolean;
  /** The addresses of pictures. */
  shots?: string[];
};

/** Where a game's build stands. */
export type BuildState = {
  state: "idle" | "building" | "ok" | "failed" | "stopped";
  /** Raised by one at each web export. */
  version: number;
  hasWebBuild: boolean;
  hasCode: boolean;
  log: BuildLogEntry[];
  summary?: string;
  controls?: string;
  /** What the build was asked to do. */
  request?: string;
  /** The report of the last play-test. */
  playtest?: string;
  /** What the builder says it checked, and what it noticed. */
  checked?: string;
  problems?: string[];
  /** Where the studio wrote over what the user had changed by hand: the copies that it kept, as paths in the game's folder. */
  keptCopies?: string[];
};

/** Whether the web build is behind the design, and the export that brings it up to date. */
export type ContentSlice = {
  contentChanged: boolean;
  contentUpdate: { state: "idle" | "updating" | "failed"; error?: string };
};

/** Whether the game's settings are in step with its document. */
export type DesignSyncState = {
  /** "off" when no AI can do it; "waiting" when the document was changed since. */
  state: "off" | "waiting" | "running" | "done" | "failed";
  /** When the last run ended. */
  at?: string;
  /** What was changed, or why nothing could be, in one line. */
  note?: string;
  /** What the document doesn't say yet, asked of the user. */
  questions?: string[];
};

/** Whether the game engine can be used, and how far its download is. */
export type GodotStatus = {
  ready: boolean;
  installing: boolean;
  /** An earlier one is there, which is being replaced or will be. */
  updating?: true;
  progress?: { file: string; written: number; total: number };
  error?: string;
};

/** A job that the studio was closed in the middle of. */
export type InterruptedJob = { name: string; startedAt: string };

/** What the window shows of an open game. */
export type ProjectState = {
  id: string;
  dir: string;
  design: Design;
  /** Another one after every change of the design: an edit can say by it what it was made from. */
  designVersion: number;
  costUsd: number;
  /** The keys of the art jobs that run now, in the order they started. */
  generating: string[];
  interrupted: InterruptedJob[];
  build: BuildState;
  /** A newer studio made it: it can be read, and every edit of it is refused. */
  readOnly: boolean;
  /** Why the latest changes aren't on the disk yet, as a sentence; null once everything is. */
  notSaved: string | null;
  /** Only of a game that the user's account keeps. */
  accountSync?: AccountSync;
  /** Nothing until the document was changed. */
  designSync?: DesignSyncState;
} & HistorySlice &
  ContentSlice;

/** A game whose latest changes would be lost if the studio ended now: quitting asks about it first. */
export type UnsavedGame = {
  id: string;
  title: string;
  reason: string;
  /** All that it has is on the disk: only what is paid for is still on its way. */
  isComing?: true;
};
