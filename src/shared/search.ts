// Letters that people type without their strokes, and that Unicode doesn't take apart.
const PLAIN: Record<string, string> = { ß: "ss", æ: "ae", œ: "oe", ø: "o", ł: "l", đ: "d", ı: "i" };

/** A text as people search for it: "osling" finds "Ösling", and letters of full width are as good as narrow ones. */
export function searchable(text: string): string {
  return text
    .normalize("NFKD")
    .replace(/[\u0300-\u036f\u0591-\u05c7\u064b-\u0652]/g, "") // accents, and the vowel signs of Hebrew and Arabic
    .toLowerCase()
    .replace(/[ßæœøłđı]/g, (letter) => PLAIN[letter] ?? letter)
    .replace(/\s+/g, " ");
}

/**
 * The one way in which every list is searched: makes a test for whether one of a thing's texts holds what was typed. A
 * blank search finds everything.
 */
export function searchFor(typed: string): (...texts: (string | undefined)[]) => boolean {
  const wanted = searchable(typed).trim();
  return (...texts) => wanted === "" || texts.some((text) => text !== undefined && searchable(text).includes(wanted));
}

/**
 * As `searchFor`, for long lists that are searched anew at every key: what a thing says is made ready once, and kept while
 * the thing lives.
 */
export function searcher<Thing extends object>(textsOf: (thing: Thing) => readonly (string | undefined)[]) {
  const ready = new WeakMap<Thing, string>();
  return (things: readonly Thing[], typed: string): readonly Thing[] => {
    const wanted = searchable(typed).trim();
    if (wanted === "") return things;
    return things.filter((thing) => {
      let text = ready.get(thing);
      if (text === undefined) {
        // No search has a line break in it, so none finds the end of one text and the beginning of the next.
        text = textsOf(thing)
          .map((each = "") => searchable(each))
          .join("\n");
        ready.set(thing, text);
      }
      return text.includes(wanted);
    });
  };
}
