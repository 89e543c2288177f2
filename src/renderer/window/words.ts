import { counted as countedPlainly, listed as listedPlainly } from "../../shared/words.ts";

/** A count as people read it: "1,332". */
export const figures = (count: number) => count.toLocaleString("en-US");

export const counted = (count: number, word: string) => countedPlainly(count, word, figures);

export const listed = (names: readonly string[], most?: number) => listedPlainly(names, most, figures);

/** The beginning of a user's text, to name it by in a sentence: “Last Light”. */
export function quoted(text: string, most = 40): string {
  const letters = [...text.trim().replace(/\s+/g, " ")];
  return `“${letters.slice(0, most).join("")}${letters.length > most ? "…" : ""}”`;
}

/** The sentence of a failed call, without what the bridge puts before it, and without the ids that only AI apps go by. */
export function plainError(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error);
  return text
    .replace(/^Error invoking remote method '[^']*': (?:Error: )?/, "")
    .replace(
      /(?:(?<![\w.])[\w.]+: )?no (object|section|animation|snapshot)(?: with id)? [a-z]+_[\w-]+(?: on object [\w-]+)?/g,
      "that $1 is gone",
    );
}

/** What didn't work and why, as one sentence. */
export function because(what: string, reason: string): string {
  return `${what}: ${(reason || "something went wrong").replace(/\.$/, "")}.`;
}

const MINUTE = 60;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** How long ago something was: "just now", "5 min ago", "yesterday", "Mar 3". */
export function ago(time: string, now = new Date()): string {
  const then = new Date(time);
  if (Number.isNaN(then.getTime())) return "";
  const seconds = Math.max(0, (now.getTime() - then.getTime()) / 1000);
  if (seconds < MINUTE) return "just now";
  if (seconds < HOUR) return `${Math.floor(seconds / MINUTE)} min ago`;
  if (seconds < DAY) return `${Math.floor(seconds / HOUR)} h ago`;
  const days = Math.floor(seconds / DAY);
  if (days === 1) return "yesterday";
  if (days < 7) return `${days} days ago`;
  return dayFormat(then.getFullYear() === now.getFullYear()).format(then);
}

const dayFormats = new Map<boolean, Intl.DateTimeFormat>();

/** Made once, and only when a day is written: it takes longer than the rest of a card, and home would wait for it. */
function dayFormat(isThisYear: boolean): Intl.DateTimeFormat {
  const year = isThisYear ? undefined : "numeric";
  const format =
    dayFormats.get(isThisYear) ?? new Intl.DateTimeFormat(undefined, { month: "short", day: "numeric", year });
  dayFormats.set(isThisYear, format);
  return format;
}
