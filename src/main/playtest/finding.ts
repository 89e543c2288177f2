import type { PlaytestDesign } from "./record.ts";

export type Finding = {
  area: "run" | "sound" | "level" | "screen" | "light" | "art";
  /** A problem is to be fixed, a note is worth knowing. */
  kind: "problem" | "note";
  /** 3 breaks the game, 1 is minor; absent counts as 2. */
  severity?: 1 | 2 | 3;
  /** Where to fix it: a node, a file and line, a sound, a level. */
  where?: string;
  text: string;
};

/** The severity of a problem that breaks the game, and what an agent hears that would finish over one. */
export const BREAKS = 3;
export const BROKEN = "Your last playtest found a problem that breaks the game: fix it and play again.";

export function percent(share: number): number {
  return Math.round(share * 100);
}

/** The ending of a noun, or another word, by its count. */
export function plural(count: number, many = "s", one = ""): string {
  return count === 1 ? one : many;
}

/** What the user calls an object, or else the name of its node or placement in words. */
export function nameOf(design: PlaytestDesign | undefined, object: string | undefined, fallback: string): string {
  return design?.objects.get(object ?? "")?.name ?? wordsOf(fallback);
}

/** "old_tree_2" as "old tree". */
export function wordsOf(name: string): string {
  return name.replace(/_\d+$/, "").replaceAll("_", " ");
}

/** The name of a window's shape. */
export function shape([width, height]: readonly [number, number]): string {
  const ratio = width / height;
  const known = [
    ["16:9", 16 / 9, 0.02],
    ["16:10", 16 / 10, 0.02],
    ["21:9", 21 / 9, 0.05],
    ["4:3", 4 / 3, 0.02],
  ] as const;
  return known.find(([, own, tolerance]) => Math.abs(ratio - own) <= tolerance)?.[0] ?? `${width}x${height}`;
}
