import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import alegreya from "../../../resources/fonts/alegreya/alegreya-500.woff2";
import cinzel from "../../../resources/fonts/cinzel/cinzel-700.woff2";
import dosis from "../../../resources/fonts/dosis/dosis-600.woff2";
import gothic from "../../../resources/fonts/grenze-gotisch/grenze-gotisch-500.woff2";
import inter from "../../../resources/fonts/inter/inter-500.woff2";
import hand from "../../../resources/fonts/patrick-hand/patrick-hand-400.woff2";
import tiny from "../../../resources/fonts/tiny5/tiny5-400.woff2";
import { clamp } from "../../shared/numbers.ts";
import { readStored, writeStored } from "../window/stored.ts";

/** `bold` is for fonts that have letters of their own for it. The others have one weight, and are drawn with a stroke. */
export const DOC_FONTS = [
  { id: "app", label: "Default", family: "var(--font)" },
  {
    id: "serif",
    label: "Serif",
    family: '"Iowan Old Style", Charter, "Palatino Linotype", Palatino, Georgia, Cambria, serif',
    bold: true,
  },
  { id: "book", label: "Book", family: '"plumora-ui-alegreya", Georgia, serif' },
  { id: "mono", label: "Mono", family: 'Menlo, "SF Mono", "Cascadia Code", Consolas, monospace', bold: true },
  { id: "rounded", label: "Rounded", family: '"plumora-ui-dosis", system-ui, sans-serif' },
  { id: "hand", label: "Handwritten", family: '"plumora-ui-patrick-hand", "Bradley Hand", "Segoe Print", cursive' },
  { id: "pixel", label: "Pixel", family: '"plumora-ui-tiny5", monospace' },
  { id: "gothic", label: "Gothic", family: '"plumora-ui-grenze-gotisch", serif' },
] as const satisfies { id: string; label: string; family: string; bold?: true }[];

export const DOC_SPACING = [
  { id: "tight", label: "Tight", height: 1.45 },
  { id: "normal", label: "Normal", height: 1.7 },
  { id: "airy", label: "Airy", height: 2 },
] as const;

export const DOC_WIDTHS = [
  { id: "narrow", label: "Narrow", px: 600 },
  { id: "medium", label: "Medium", px: 740 },
  { id: "wide", label: "Wide", px: 960 },
] as const;

/** The colours of each are in the page's styles. */
export const DOC_PAGES = [
  { id: "app", label: "Dark", swatch: "var(--color-window)" },
  { id: "paper", label: "Paper", swatch: "#fbf9f4" },
  { id: "sepia", label: "Sepia", swatch: "#f3ead6" },
] as const;

export const SIZE_MIN = 12;
export const SIZE_MAX = 24;

type IdOf<List extends readonly { id: string }[]> = List[number]["id"];

/** How a user likes to read and write documents. It holds for every game, and for nobody else. */
type DocLook = {
  font: IdOf<typeof DOC_FONTS>;
  /** Of the text, in pixels. Headings grow with it. */
  size: number;
  spacing: IdOf<typeof DOC_SPACING>;
  width: IdOf<typeof DOC_WIDTHS>;
  page: IdOf<typeof DOC_PAGES>;
  contents: boolean;
};

export const DEFAULT_LOOK: DocLook = {
  font: "app",
  size: 15,
  spacing: "normal",
  width: "medium",
  page: "app",
  contents: true,
};

/** A valid look out of whatever was kept. */
export function cleanLook(kept: unknown): DocLook {
  const { font, size, spacing, width, page, contents } = (typeof kept === "object" && kept ? kept : {}) as Record<
    string,
    unknown
  >;
  const one = <List extends readonly { id: string }[]>(list: List, id: unknown, other: IdOf<List>): IdOf<List> =>
    list.find((choice) => choice.id === id)?.id ?? other;
  return {
    font: one(DOC_FONTS, font, DEFAULT_LOOK.font),
    size:
      typeof size === "number" && Number.isFinite(size)
        ? Math.round(clamp(size, SIZE_MIN, SIZE_MAX))
        : DEFAULT_LOOK.size,
    spacing: one(DOC_SPACING, spacing, DEFAULT_LOOK.spacing),
    width: one(DOC_WIDTHS, width, DEFAULT_LOOK.width),
    page: one(DOC_PAGES, page, DEFAULT_LOOK.page),
    contents: typeof contents === "boolean" ? contents : DEFAULT_LOOK.contents,
  };
}

const KEY = "plumora.design.look";

function keptLook(): DocLook {
  try {
    return cleanLook(JSON.parse(readStored(KEY) ?? "null"));
  } catch {
    return DEFAULT_LOOK;
  }
}

const store = createStore(keptLook);

export const useDocLook = () => useStore(store);

/** Changes a part of the look; without one, everything is as it was at first. */
export function setDocLook(change?: Partial<DocLook>): void {
  const look = change ? { ...store.getState(), ...change } : DEFAULT_LOOK;
  store.setState(look, true);
  writeStored(KEY, JSON.stringify(look));
}

export function isDefaultLook(look: DocLook): boolean {
  return JSON.stringify(cleanLook(look)) === JSON.stringify(DEFAULT_LOOK);
}

/** What the page's styles need of a look. */
export function lookVars({ font, size, spacing, width }: DocLook): Record<`--${string}`, string> {
  const face = DOC_FONTS.find(({ id }) => id === font) ?? DOC_FONTS[0];
  return {
    "--doc-font": face.family,
    "--doc-size": `${size}px`,
    "--doc-line": `${DOC_SPACING.find(({ id }) => id === spacing)?.height}`,
    "--doc-width": `${DOC_WIDTHS.find(({ id }) => id === width)?.px}px`,
    "--doc-weight": "bold" in face ? "700" : "inherit",
    "--doc-stroke": "bold" in face ? "0" : "0.032em",
  };
}

const FACES = { inter, dosis, alegreya, cinzel, tiny5: tiny, "patrick-hand": hand, "grenze-gotisch": gothic };
let loading: Promise<unknown> | undefined;

/** The fonts that games can have for their menus, for the window too. One that can't be had is replaced by the next. */
export function loadUiFonts(): Promise<unknown> {
  loading ??= Promise.allSettled(
    Object.entries(FACES).map(([id, address]) => {
      const face = new FontFace(`plumora-ui-${id}`, `url("${address}")`);
      document.fonts.add(face);
      return face.load();
    }),
  );
  return loading;
}
