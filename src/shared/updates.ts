/** The notes of a version, as plain text. */
export type ReleaseNotes = { version: string; notes: string };

export type UpdateStatus = {
  /** The one that runs. */
  version: string;
  /** "unsupported" for a studio that runs from its sources. */
  state: "unsupported" | "idle" | "checking" | "latest" | "downloading" | "ready" | "error";
  /** The version that is on its way or ready. */
  next?: string;
  notes?: string;
  percent?: number;
  error?: string;
  /** The version that was just installed, until the user has seen what is new in it. */
  whatsNew?: ReleaseNotes;
};
