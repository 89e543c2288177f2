/**
 * What the window remembers for itself, under "plumora.<area>.<what>", per game with the game's id last. A browser
 * that keeps nothing costs the user a preference, never a page.
 */
export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Whether it is kept: for what would be missed, such as a text. */
export function writeStored(key: string, value: string): boolean {
  try {
    localStorage.setItem(key, value);
    return true;
  } catch {
    return false;
  }
}

export function dropStored(key: string): void {
  try {
    localStorage.removeItem(key);
  } catch {
    // as above
  }
}

/** Where a text waits that a game refused: it was written in one field of one thing. */
export const draftKey = (gameId: string, thing: string, field: string) => `plumora.draft.${thing}.${field}.${gameId}`;

/** Forgets the texts that wait in things that are gone. */
export function forgetDrafts(gameId: string, isThere: (thing: string) => boolean): void {
  try {
    for (const key of Object.keys(localStorage)) {
      const [, thing] = key.match(/^plumora\.draft\.([^.]+)\./) ?? [];
      if (thing && key.endsWith(`.${gameId}`) && !isThere(thing)) localStorage.removeItem(key);
    }
  } catch {
    // as above
  }
}
