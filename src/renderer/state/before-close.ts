/** What parts of the page have to save before the user leaves. */
const saves = new Set<() => Promise<unknown>>();

/** `save` is called before the window closes, which waits a few seconds for it. Gives back what takes it off again. */
export function saveBeforeClose(save: () => Promise<unknown>): () => void {
  saves.add(save);
  return () => void saves.delete(save);
}

/** Over when nothing typed can be lost any more. */
export async function saveAll(): Promise<void> {
  (document.activeElement as HTMLElement | null)?.blur(); // a field saves when it is left
  await Promise.allSettled([...saves].map((save) => save()));
}
