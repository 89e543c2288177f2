import type { GameListing } from "../../shared/games.ts";
import { counted } from "../kit/counted.ts";

const MINUTE = 60;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

// Made once: a formatter costs more than everything else on a card.
const dayOfThisYear = new Intl.DateTimeFormat(undefined, { month: "short", day: "numeric" });
const dayOfAnotherYear = new Intl.DateTimeFormat(undefined, { month: "short", day: "numeric", year: "numeric" });

export function titleOf(game: { title: string }): string {
  return game.title.trim() || "Untitled game";
}

export function contentsOf({ objects }: Pick<GameListing, "objects">): string {
  return objects ? counted(objects, "object") : "Nothing designed yet";
}

export function editedAgo(time: string, now = new Date()): string {
  const then = new Date(time);
  if (Number.isNaN(then.getTime())) return "";
  const seconds = Math.max(0, (now.getTime() - then.getTime()) / 1000);
  if (seconds < MINUTE) return "just now";
  if (seconds < HOUR) return `${Math.floor(seconds / MINUTE)} min ago`;
  if (seconds < DAY) return `${Math.floor(seconds / HOUR)} h ago`;
  const days = Math.floor(seconds / DAY);
  if (days === 1) return "yesterday";
  if (days < 7) return `${days} days ago`;
  return (then.getFullYear() === now.getFullYear() ? dayOfThisYear : dayOfAnotherYear).format(then);
}
