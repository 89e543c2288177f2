/** A number with its word: "1 section", "3 sections". The window has its own, which writes large numbers for people. */
export function counted(count: number, word: string, write: (count: number) => string = String): string {
  return `${write(count)} ${word}${count === 1 ? "" : "s"}`;
}

/** "a, b and c"; of more than `most`, "a, b and 3 more". */
export function listed(
  names: readonly string[],
  most = Number.POSITIVE_INFINITY,
  write: (count: number) => string = String,
): string {
  if (names.length > most) return `${names.slice(0, most).join(", ")} and ${write(names.length - most)} more`;
  return names.length < 2 ? names.join("") : `${names.slice(0, -1).join(", ")} and ${names.at(-1)}`;
}

/** A sentence or a name that begins with these words. */
export function capital(words: string): string {
  return words.charAt(0).toUpperCase() + words.slice(1);
}
