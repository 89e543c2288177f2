import type { Design } from "./design/design.ts";
import type { HistorySlice } from "./history.ts";

/** A game as home shows it, without opening it. */
export type GameListing = {
  id: string;
  title: string;
  updatedAt: string;
  /** It has a web build that can be played. */
  hasGame: boolean;
  /** The design can't be read: why. Nothing else of a damaged game is known but its title, if that. */
  error?: string;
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
} & HistorySlice;
