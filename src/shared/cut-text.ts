/** At most `max` characters. A cut inside an emoji would leave half of it, which strict servers refuse. */
export function cutText(text: string, max: number): string {
  return text.slice(0, max).replace(/[\uD800-\uDBFF]$/, "");
}

/** The text within `max` characters, ending in "…" when something is missing. */
export function cut(text: string, max = 300): string {
  return text.length <= max ? text : `${cutText(text, max - 1)}…`;
}
