/** The panels of an element's page as a list: what each kind is, and what is done to it. */
import { says } from "../../shared/brief/story-gaps.ts";
import { newId } from "../../shared/design/keys.ts";
import type { Panel } from "../../shared/design/records/story.ts";
import { storyModule, templatePanels } from "../../shared/design/story-modules.ts";

export type PanelKind = Panel["kind"];

/**
 * The order here is the order in which the add menu offers the kinds. The title is what a new
 * panel of that kind is called while it is still free.
 */
export const PANEL_KINDS: readonly { kind: PanelKind; label: string; hint: string; title: string }[] = [
  { kind: "text", label: "Text", hint: "Paragraphs: a history, a description, notes", title: "Notes" },
  { kind: "fields", label: "Details", hint: "Labelled facts: an age, a ruler, a population", title: "Details" },
  { kind: "links", label: "Links", hint: "Other elements: family, members, allies", title: "Links" },
  { kind: "bars", label: "Traits", hint: "A slider between two words: shy to bold", title: "Traits" },
];

const MOST_PANELS = 24;
/** What a new trait begins with. */
export const NEW_TRAIT = { low: "Low", high: "High", value: 50 };

/**
 * The first free title wins, whatever its case: with "Notes" and "notes 2" taken, the loop tries
 * 2, then settles on "Notes 3".
 */
function newPanel(kind: PanelKind, titles: readonly string[]): Panel {
  const first = PANEL_KINDS.find((each) => each.kind === kind)?.title ?? "Notes";
  const taken = new Set(titles.map((title) => title.toLowerCase()));
  let title = first;
  for (let n = 2; taken.has(title.toLowerCase()); n++) title = `${first} ${n}`;
  const panel = { id: newId("p_"), title };
  if (kind === "text") return { ...panel, kind, body: "" };
  if (kind === "fields") return { ...panel, kind, rows: [] };
  if (kind === "links") return { ...panel, kind, links: [] };
  // A trait panel starts with one slider, where the other kinds start empty.
  return { ...panel, kind, bars: [NEW_TRAIT] };
}

/** Whether removing a panel would lose anything. */
export const hasContent = (panel: Panel): boolean => says(panel);

type Panels = readonly Panel[];

/**
 * On a page that already holds 24 panels the cut drops the new one, since it stands last, and the
 * list comes back as it was.
 */
export function addPanel(panels: Panels, kind: PanelKind): Panel[] {
  const titles = panels.map(({ title }) => title);
  return [...panels, newPanel(kind, titles)].slice(0, MOST_PANELS);
}

/** The panels that a module's pages usually have and this one hasn't. */
export function missingPanels(panels: Panels, moduleKind: string): Panel[] {
  // Panels are matched by title alone, without case or outer spaces, so a usual panel that was
  // renamed counts as missing.
  const titles = new Set(panels.map(({ title }) => title.trim().toLowerCase()));
  return templatePanels(moduleKind).filter(({ title }) => !titles.has(title.trim().toLowerCase()));
}

export function addUsualPanels(panels: Panels, moduleKind: string): Panel[] {
  return [...panels, ...missingPanels(panels, moduleKind)].slice(0, MOST_PANELS);
}

export function movePanel(panels: Panels, id: string, step: 1 | -1): Panel[] {
  const at = panels.findIndex((panel) => panel.id === id);
  const moved = panels[at];
  const other = panels[at + step];
  // An unknown id, or a step past either end, finds no partner to swap with and gives an unchanged
  // copy.
  if (!moved || !other) return [...panels];
  return panels.map((panel) => (panel === moved ? other : panel === other ? moved : panel));
}

export function usualPanels(moduleKind: string): string {
  return `The usual ${storyModule(moduleKind).noun} panels`;
}
