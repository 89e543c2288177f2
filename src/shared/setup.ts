/** One thing that the studio needs on this computer, and what can be done about it. */
export type SetupCheck = {
  id: "godot" | "chat" | "art" | "games";
  /** A note says what is worth knowing, though nothing is wrong. */
  state: "ok" | "note" | "problem";
  title: string;
  summary: string;
  fix?: { label: string; action: SetupFix };
};

export type SetupFix = "installGodot" | "recheck" | "openSettings" | "enableConnection" | "chooseFolder" | "moveGames";

export type SetupReport = {
  checks: SetupCheck[];
  /** The user has never closed the checklist. */
  firstRun: boolean;
  /** How many of the checks are problems. */
  problems: number;
  /** At the start of the window the user gets to see it unasked. */
  opensByItself: boolean;
  /** Where games are safe. */
  suggestedFolder: string;
  /** How many games the folder in use holds. */
  games: number;
};

export type MovedGames = {
  ok: true;
  moved: number;
  /** The ids of the games that stayed: the new folder had something of that name already. */
  skipped: string[];
  /** What the games that stayed are called. */
  skippedTitles: string[];
  to: string;
  /** This run of the studio was given its own games folder, and keeps using it. */
  restartNeeded: boolean;
};

export type MoveAnswer = MovedGames | { ok: false; error: string };
