/** Sorts what was changed last to the front. */
export function latestFirst(a: { updatedAt: string }, b: { updatedAt: string }): number {
  if (a.updatedAt === b.updatedAt) return 0;
  return a.updatedAt < b.updatedAt ? 1 : -1;
}
