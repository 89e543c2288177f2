/**
 * Values that differ only in how the studio has cut their art, by hash: each leads to an earlier one. So a step can be taken
 * back without a question although the art of what it left was cut anew since.
 */
export type Recuts = Map<string, string>;

/** So many are remembered: about twenty new styles of a large game. */
const MAX_RECUTS = 4000;

/** One hash for all values that differ only in how their art is cut. */
export function uncut(recuts: Recuts, hash: string): string {
  let known = hash;
  for (let next = recuts.get(known); next !== undefined; next = recuts.get(known)) known = next;
  return known;
}

export function noteRecut(recuts: Recuts, before: string, after: string): void {
  const [old, now] = [uncut(recuts, before), uncut(recuts, after)];
  if (old === now) return; // a circle would never end
  recuts.set(now, old);
  const [oldest] = recuts.keys();
  if (recuts.size > MAX_RECUTS && oldest !== undefined) recuts.delete(oldest);
}
