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

/** Whether one version is newer than another. One with a "-" comes before the same without. */
export function isNewer(version: string, than: string): boolean {
  const [a, b] = [version, than].map((text) => text.split("-", 2)) as [string[], string[]];
  const order = (one = "", other = "") => one.localeCompare(other, "en", { numeric: true });
  const numbers = order(a[0], b[0]);
  if (numbers !== 0 || a[1] === b[1]) return numbers > 0;
  return a[1] === undefined || (b[1] !== undefined && order(a[1], b[1]) > 0);
}
