/** Sizes checked against common sense, and told in one report. */
import { playerNode } from "../design/cast.ts";
import type { Design } from "../design/design.ts";
import { formatOf } from "../design/node-facts.ts";
import type { BoardNode } from "../design/records/node.ts";
import { type ResolvedScale, scaleOf, VIEW_ROWS, viewPx } from "./resolve.ts";
import { cellsOf, displayHeight, formatCells, lineupOrder, playerCells } from "./sizes.ts";
import { percent, scaleParagraph } from "./text.ts";

export type ScaleWarning = {
  /** The object it is about; absent when it is about the whole screen. */
  nodeId?: string;
  /** "info" only explains what the screen shows. */
  level: "warn" | "info";
  code: "player" | "item" | "creature" | "rows" | "view" | "hands";
  text: string;
};

/** Creatures with such names are meant to be big. */
const BIG_NAMES = /\b(?:boss|giant|titan|dragon)/i;

/**
 * Shared by both patterns below so that they agree on the verbs. The group doesn't capture, which
 * keeps the held thing at index 1 in `HELD_THING`.
 */
const HOLD = "(?:hold|holds|holding|wield|wields|wielding|carry|carries|carrying)";
const HOLDING = new RegExp(`\\b${HOLD}\\b`, "i");
/**
 * Skips one article, possessive, "two" or "some", then captures one or two words of letters and
 * hyphens. A second word is taken blindly, so "holds a sword and a shield" gives "sword and".
 */
const HELD_THING = new RegExp(
  `\\b${HOLD}\\s+(?:(?:a|an|the|his|her|their|its|two|some)\\s+)?([a-z][a-z-]*(?:\\s[a-z][a-z-]*)?)`,
  "i",
);
/**
 * Cuts a linking word that was caught as the second word: "sword and" becomes "sword", while
 * "golden key" stays whole. The leading space is required, so a single word is never cut away.
 */
const LOOSE_END = /\s(?:and|with|in|on|while|that|which|to|of|for|up|out)$/i;

/** What a description says that a character holds: "sword" in "holds a sword and a shield". */
export function heldThing(text: string): string | null {
  const thing = HELD_THING.exec(text)?.[1];
  return thing ? thing.replace(LOOSE_END, "").toLowerCase() : null;
}

/**
 * The order of the list is fixed: the player, the other objects in board order, the screen, then
 * the hands.
 */
export function scaleWarnings(design: Design): ScaleWarning[] {
  const scale = scaleOf(design);
  const player = playerNode(design);
  const sprite = player && formatOf(player) === "sprite" ? player : undefined;
  const cells = playerCells(design);
  // A player drawn as a sprite is measured as displayed. Without one, the contract's height in
  // cells times the tile size stands in, so the check works on an empty board too.
  const playerPx = sprite ? displayHeight(design.style, sprite) : Math.round(scale.player.h * scale.tile);
  return [
    ...playerWarnings(design, scale, player, cells, playerPx),
    ...objectWarnings(design, player, cells),
    ...screenWarnings(design, scale),
    ...handsWarnings(design),
  ];
}

/** Sizes worked out from px may miss a limit by a rounding error. */
function isMore(cells: number, limit: number): boolean {
  // With a limit of 1.5, a height of 1.5000000001 still passes and 1.55 does not.
  return cells > limit + 1e-9;
}

function playerWarnings(
  { style }: Design,
  scale: ResolvedScale,
  player: BoardNode | undefined,
  cells: number,
  px: number,
): ScaleWarning[] {
  if (style.camera === "front") return [];
  const side = style.camera === "side";
  const screen = viewPx(scale).height;
  // Passing either limit is enough for a warning. From above, 2.5 cells are within the first, yet
  // the player is still reported if that is more than 22% of the screen.
  if (!isMore(cells, side ? 3.5 : 2.5) && px / screen <= 0.22) return [];
  const name = player ? ` (${player.name})` : "";
  const usual = side ? "side-view players are usually 2 to 3 cells" : "top-down players are usually 1.5 to 2 cells";
  return [
    {
      ...(player && { nodeId: player.id }),
      level: "warn",
      code: "player",
      text: `The player${name} is ${formatCells(cells)} cells tall, ${percent(px, screen)}% of the screen: ${usual} and under a fifth of the screen. Make it fewer cells, or show more of the world with a wider view.`,
    },
  ];
}

function objectWarnings({ style, board }: Design, player: BoardNode | undefined, playerHeight: number): ScaleWarning[] {
  const found: ScaleWarning[] = [];
  for (const node of board) {
    // The player has its own check above. Other formats, such as tiles, aren't judged by height.
    if (node.id === player?.id || formatOf(node) !== "sprite") continue;
    const { id: nodeId, kind, name } = node;
    const cells = cellsOf(style, node);
    const tall = formatCells(cells);
    // Looser than the advice in the text: items between 1 and 1.5 cells pass without a word.
    if (kind === "item" && isMore(cells, 1.5)) {
      const text = `${name} is ${tall} cells tall: items are usually 1 cell or less, so they read as things to pick up.`;
      found.push({ nodeId, level: "warn", code: "item", text });
    }
    // Measured against this game's player: at 1.75 cells, a creature may reach 3.5 before it is
    // reported, and a name with a word such as "giant" or "dragon" lifts the limit.
    if (kind === "creature" && !BIG_NAMES.test(name) && isMore(cells, 2 * playerHeight)) {
      const text = `${name} is ${tall} cells tall, more than twice the player (${formatCells(playerHeight)}): fine for a boss or a giant, too big for a common creature.`;
      found.push({ nodeId, level: "warn", code: "creature", text });
    }
  }
  return found;
}

function screenWarnings({ style }: Design, { view }: ResolvedScale): ScaleWarning[] {
  const found: ScaleWarning[] = [];
  // Exactly 12 rows pass. A style that names a reference game isn't warned, however few rows it
  // shows.
  if (style.camera === "side" && view.rows < 12 && !style.reference) {
    const text = `The screen shows only ${formatCells(view.rows)} rows of cells: side-view games usually show 15 to 20, so jumps and falls can be seen coming.`;
    found.push({ level: "warn", code: "rows", text });
  }
  // Reads the contract as the user set it, whereas `view` is what was resolved from it. Only a
  // difference between the two needs explaining, and explicit `viewRows` mean that the preset
  // wasn't asked for.
  const asksWide = style.scale.view === "wide" && style.scale.viewRows === undefined;
  // With a tile of the user's own, such as 16 px, the wide view does fit.
  if (style.preset === "pixel-hd" && asksWide && view.rows !== VIEW_ROWS.wide) {
    const text = `HD pixel art can't show the wide view at a whole-number scale, so it shows ${formatCells(view.cols)} × ${formatCells(view.rows)} cells instead.`;
    found.push({ level: "info", code: "view", text });
  }
  return found;
}

/** Characters drawn with empty hands whose words say that they hold something no item of the game stands for. */
function handsWarnings({ board }: Design): ScaleWarning[] {
  // Normalized in the same way as the result of `heldThing`, because the lookup needs equal
  // strings: an item called "Golden Sword" doesn't answer for "sword".
  const heldItems = new Set(board.filter(({ held }) => held).map(({ name }) => name.trim().toLowerCase()));
  return board
    .filter((node) => {
      if (node.kind !== "character" || formatOf(node) !== "sprite" || node.hands === "drawn") return false;
      // The description comes first, so a thing it names is found before one in the image prompt.
      const words = `${node.description} ${node.imagePrompt}`;
      const thing = heldThing(words);
      // The verb alone raises the warning. Words like "What she holds." give no thing, so no item
      // can cancel it; "holds a sword" is cancelled by a held item called "Sword".
      return HOLDING.test(words) && !(thing && heldItems.has(thing));
    })
    .map(({ id, name }) => ({
      nodeId: id,
      level: "warn",
      code: "hands",
      text: `${name} is drawn empty-handed, but its description says it holds something: draw it in hand (hands: drawn) if it never changes, or make the thing its own item that is held (held).`,
    }));
}

/** The scale, every sprite's size against the screen, and the warnings given, as the AI partner reads them. */
export function scaleReport(design: Design, warnings: readonly ScaleWarning[] = []): string {
  // The warnings are not worked out here: the caller passes them in, and without them that block
  // is missing from the report.
  const { style, board } = design;
  const scale = scaleOf(design);
  const visible = viewPx(scale).height;
  const player = playerNode(design);

  const sizes = lineupOrder(design).map((node) => {
    const height = displayHeight(style, node);
    const role = node.id === player?.id ? "player, " : "";
    const cells = formatCells(cellsOf(style, node));
    return `- ${node.name} (${role}${node.kind}, id ${node.id}): ${cells} cells, ${height} px, ${percent(height, visible)}% of the screen`;
  });
  const ui = board
    .filter((node) => node.kind === "ui" && formatOf(node) === "sprite")
    .map((node) => {
      // UI is measured against the viewport's height, the sprites above against the height of the
      // visible cells in px.
      const height = displayHeight(style, node);
      return `- ${node.name} (id ${node.id}): ${height} px, ${percent(height, scale.viewport.height)}% of the screen`;
    });

  const blocks = [[scaleParagraph(design)]];
  // This block is always present, so an empty board is stated outright; the UI and warnings blocks
  // appear only when they have entries.
  blocks.push(sizes.length ? ["Sizes (on-screen height):", ...sizes] : ["Sizes: no sprites on the board yet."]);
  if (ui.length) blocks.push(["UI (screen space):", ...ui]);
  if (warnings.length) blocks.push(["Warnings:", ...warnings.map(({ text }) => `- ${text}`)]);
  return blocks.map((lines) => lines.join("\n")).join("\n\n");
}
