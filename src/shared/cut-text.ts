/** At most `max` characters. A cut inside an emoji would leave half of it, which strict servers refuse. */
export function cutText(text: string, max: number): string {
  return text.slice(0, max).replace(/[\uD800-\uDBFF]$/, "");
}
