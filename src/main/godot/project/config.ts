import { z } from "zod";

/** A game's own settings, from which its project file is written. The design decides some: name, viewport, window, stretch. */
export const GameConfig = z.object({
  name: z.string(),
  mainScene: z.string(),
  /** The render resolution in game pixels. */
  viewport: z.object({ width: z.number(), height: z.number() }),
  /** The window's size where it isn't the viewport's. */
  window: z.object({ width: z.number(), height: z.number() }).optional(),
  stretch: z.enum(["canvas_items", "viewport"]),
  /** Textures keep hard edges. */
  pixelArt: z.boolean(),
  clearColor: z.string(),
  input: z.array(
    z.object({ action: z.string(), keys: z.array(z.string()).optional(), mouseButtons: z.array(z.int()).optional() }),
  ),
  autoloads: z.array(z.object({ name: z.string(), path: z.string() })),
  /**
   * What players have saved lies in a folder of the game's title. When the game is renamed, theirs stays the one of its first
   * title: `folder`, in the game of this id (a copy beside it is another game). `copyOf` is the title that a copy
   * came with: its saves are those of the other game.
   */
  saves: z.object({ game: z.string(), folder: z.string().optional(), copyOf: z.string().optional() }).optional(),
});
export type GameConfig = z.infer<typeof GameConfig>;

export const UNTITLED = "Untitled game";

/** Where the saves of a game lie from now on that was known as `before`. `isNew`: nobody has played it yet. */
export function savesOf(game: string, before: GameConfig, name: string, isNew: boolean): GameConfig["saves"] {
  const saves = keptSaves(game, before, name);
  // The engine takes ".." in a title, but in no folder that it is told: a later title could never lead back there.
  const isUnused = saves.folder === undefined && (isNew || before.name !== name);
  return isUnused && name.includes("..") ? { ...saves, folder: name.replaceAll("..", "-") } : saves;
}

function keptSaves(game: string, { name: earlier, saves }: GameConfig, name: string) {
  if (saves && saves.game !== game) return { game, ...(earlier === name && { copyOf: name }) };
  if (earlier === name || saves?.folder !== undefined) return saves ?? { game };
  const isOwn = earlier !== UNTITLED && earlier !== saves?.copyOf;
  return { game, ...(isOwn && { folder: earlier }) };
}

export function defaultConfig(name: string): GameConfig {
  return {
    name,
    mainScene: "res://scenes/main.tscn",
    viewport: { width: 1280, height: 720 },
    stretch: "canvas_items",
    pixelArt: false,
    clearColor: "#101218",
    input: [],
    autoloads: [],
  };
}

/** The engine's flag of keys that write nothing. */
const SPECIAL = 1 << 22;

const KEYS: Readonly<Record<string, number>> = {
  escape: SPECIAL + 1,
  esc: SPECIAL + 1,
  tab: SPECIAL + 2,
  backspace: SPECIAL + 4,
  enter: SPECIAL + 5,
  return: SPECIAL + 5,
  insert: SPECIAL + 7,
  delete: SPECIAL + 8,
  home: SPECIAL + 13,
  end: SPECIAL + 14,
  left: SPECIAL + 15,
  up: SPECIAL + 16,
  right: SPECIAL + 17,
  down: SPECIAL + 18,
  pageup: SPECIAL + 19,
  pagedown: SPECIAL + 20,
  shift: SPECIAL + 21,
  ctrl: SPECIAL + 22,
  control: SPECIAL + 22,
  meta: SPECIAL + 23,
  alt: SPECIAL + 24,
  capslock: SPECIAL + 25,
  space: 32,
  apostrophe: 39,
  comma: 44,
  minus: 45,
  period: 46,
  slash: 47,
  semicolon: 59,
  equal: 61,
  bracketleft: 91,
  backslash: 92,
  bracketright: 93,
  quoteleft: 96,
};

/** The engine's code of a key, or null for a name that it has no key for. */
export function keycode(name: string): number | null {
  const key = name.trim().toLowerCase();
  if (/^[a-z0-9]$/.test(key)) return key.toUpperCase().charCodeAt(0);
  const functionKey = /^f([1-9]|1[0-2])$/.exec(key)?.[1];
  if (functionKey) return SPECIAL + 27 + Number(functionKey);
  return Object.hasOwn(KEYS, key) ? (KEYS[key] as number) : null;
}
