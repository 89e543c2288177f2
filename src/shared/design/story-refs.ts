/** How Story pages and maps point at characters and world entries. */
import type { Design } from "./design.ts";
import { byKey, grouped, keptUnder } from "./lookup.ts";
import type { Character, ElementRef, LoreEntry, MapPin, Panel } from "./records/story.ts";

export function sameRef(a: ElementRef, b: ElementRef): boolean {
  return a.kind === b.kind && a.key === b.key;
}

/** Names an element among all of them. */
export function refKey({ kind, key }: ElementRef): string {
  return `${kind}:${key}`;
}

/** The character or world entry that a reference names. */
export function elementOf(
  { characters, lore }: Pick<Design, "characters" | "lore">,
  { kind, key }: ElementRef,
): Character | LoreEntry | undefined {
  return kind === "character" ? byKey(characters).get(key) : byKey(lore).get(key);
}

export function hasElement(design: Pick<Design, "characters" | "lore">, ref: ElementRef): boolean {
  return elementOf(design, ref) !== undefined;
}

export type LinkTo = { from: ElementRef; name: string; panel: string; label: string };

/** The links on Story pages that lead to an element: characters' pages first. */
export function linksTo(design: Design, ref: ElementRef): readonly LinkTo[] {
  return links(design).get(refKey(ref)) ?? [];
}

const links = keptUnder(({ characters, lore }: Design) => {
  const from = (kind: ElementRef["kind"], { key, name, panels }: Character | LoreEntry) =>
    panels.flatMap((panel) =>
      panel.kind === "links"
        ? panel.links.map(
            ({ to, label }) => [refKey(to), { from: { kind, key }, name, panel: panel.title, label }] as const,
          )
        : [],
    );
  return grouped<LinkTo>([
    ...characters.flatMap((character) => from("character", character)),
    ...lore.flatMap((entry) => from("lore", entry)),
  ]);
});

/** Everything that a page points at, each with the words that lead a user to the place. */
function pointers(panels: readonly Panel[], pins: readonly MapPin[]): { to: ElementRef; place: string }[] {
  const links = panels.flatMap((panel) =>
    panel.kind === "links" ? panel.links.map(({ to }) => ({ to, place: `"${panel.title || "Links"}" links to` })) : [],
  );
  return [...links, ...pins.map(({ to }) => ({ to, place: "a pin marks" }))];
}

/** What is wrong with the first link or pin that leads nowhere. Those to `allowed` elements are fine all the same. */
export function missingRef(
  design: Pick<Design, "characters" | "lore">,
  panels: readonly Panel[],
  pins: readonly MapPin[] = [],
  allowed: readonly ElementRef[] = [],
): string | undefined {
  const missing = pointers(panels, pins).find(
    ({ to }) => !hasElement(design, to) && !allowed.some((ref) => sameRef(ref, to)),
  );
  if (!missing) return undefined;
  const { place, to } = missing;
  return `${place} ${to.kind === "lore" ? "world entry" : "character"} "${to.key}", which the world doesn't have`;
}

/** Everything that an element's page points at. */
export function refsOf(element: Character | LoreEntry | undefined): ElementRef[] {
  if (!element) return [];
  return pointers(element.panels, "pins" in element ? element.pins : []).map(({ to }) => to);
}
