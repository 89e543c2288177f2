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

export function writeStored(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // as above
  }
}
