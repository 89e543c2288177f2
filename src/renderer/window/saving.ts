/**
 * What of the page isn't saved yet: typed texts and edits on their way. Each entry waits until it is, and gives a
 * sentence when it can't be. What is kept for the next time doesn't hold up whoever leaves.
 */
const unsaved = new Map<() => Promise<string | undefined>, () => boolean>();

/** Gives back what takes the entry off again: call it once the text or the edit is safe, or given up. */
export function keepUnsaved(settle: () => Promise<string | undefined>, isKept = () => false): () => void {
  unsaved.set(settle, isKept);
  return () => void unsaved.delete(settle);
}

/** Over when everything that was changed so far is saved or refused. Tells what was refused, and why. */
export async function settled(isLeaving = false): Promise<string[]> {
  const answers = await Promise.all(
    [...unsaved].map(async ([settle, isKept]) => {
      const answer = await settle();
      return isLeaving && isKept() ? undefined : answer;
    }),
  );
  return [...new Set(answers.filter((answer) => answer !== undefined))];
}

/** For when the page is about to go: as `settled`, with what is being typed just now. */
export async function saveAll(): Promise<string[]> {
  (document.activeElement as HTMLElement | null)?.blur(); // a field saves when it is left
  return settled(true);
}
