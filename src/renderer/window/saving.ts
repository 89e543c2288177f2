/**
 * What of the page isn't saved yet: typed texts and edits on their way. Each entry waits until it is, and gives a
 * sentence when it can't be.
 */
const unsaved = new Set<() => Promise<string | undefined>>();

/** Gives back what takes the entry off again: call it once the text or the edit is safe, or given up. */
export function keepUnsaved(settle: () => Promise<string | undefined>): () => void {
  unsaved.add(settle);
  return () => void unsaved.delete(settle);
}

/** Over when everything that was changed so far is saved or refused. Tells what was refused, and why. */
export async function settled(): Promise<string[]> {
  const answers = await Promise.all([...unsaved].map((settle) => settle()));
  return [...new Set(answers.filter((answer) => answer !== undefined))];
}

/** For when the page is about to go: as `settled`, with what is being typed just now. */
export async function saveAll(): Promise<string[]> {
  (document.activeElement as HTMLElement | null)?.blur(); // a field saves when it is left
  return settled();
}
