import { readFile } from "node:fs/promises";
import type { Design } from "../../../shared/design/design.ts";
import { footprintOf, isTile } from "../../../shared/design/node-facts.ts";
import type { NodeKind } from "../../../shared/design/records/primitives.ts";
import { isPixelArt } from "../../../shared/look/styles.ts";
import type { Rgb } from "../../../shared/pictures/colours.ts";
import { scaleOf, viewPx } from "../../../shared/scale/resolve.ts";
import { displayHeight, lineupOrder, tileSize } from "../../../shared/scale/sizes.ts";
import { imagePath } from "../../games/game-folder.ts";
import { sharp } from "../sharp.ts";
import { type ArtLookup, type LineupLayout, type PieceArt, RULER_WIDTH } from "./lineup.ts";

/** A colour for each kind of object, where its picture is missing. */
const KIND_COLOUR: Readonly<Record<NodeKind, Rgb>> = {
  character: [155, 123, 255],
  creature: [248, 113, 113],
  item: [251, 191, 36],
  prop: [163, 163, 163],
  tile: [34, 211, 238],
  environment: [74, 222, 128],
  vehicle: [56, 189, 248],
  ui: [244, 114, 182],
  effect: [251, 146, 60],
  other: [107, 114, 128],
};

/** The screen's frame is at most this tall. */
const FRAME_HEIGHT = 480;
const PAD = 8;

/** An AI model is shown the lineup at most this wide. In a longer one it could judge no size. */
const MOST_WIDTH = 1600;

/** Reads the pictures of a game's objects: their cut-outs, or a tile of their terrain. */
export async function pieceArt(gameFolder: string, design: Design): Promise<ArtLookup> {
  const tile = tileSize(design.style);
  const read = async (id: string | undefined, variant: string) => {
    if (id === undefined) return null;
    try {
      const png = await readFile(imagePath(gameFolder, id, variant));
      return { png, ...(await sharp(png).metadata()) };
    } catch {
      return null; // it isn't drawn yet, or is no picture
    }
  };
  const entries = await Promise.all(
    design.board.map(async (node): Promise<[string, PieceArt] | null> => {
      const cutOut = await read(node.image?.id, "cut");
      const hasAtlas = node.terrain?.layout === "blob47";
      const found = cutOut ?? (hasAtlas ? await read(node.terrain?.sheet?.id, "terrain") : null);
      if (!found) return null;
      const { png } = found;
      const isAtlas = !cutOut;
      if (isTile(node)) {
        const { w, h } = footprintOf(node);
        return [node.id, { png, isAtlas, width: w * tile, height: h * tile }];
      }
      const height = displayHeight(design.style, node);
      const width = isAtlas ? height : Math.max(1, Math.round((height * found.width) / found.height)); // tiles are square
      return [node.id, { png, isAtlas, width, height }];
    }),
  );
  return Object.fromEntries(entries.filter((entry) => entry !== null));
}

/** Lines up a game's sprites, the player first, beside the frame of its screen. Many go on in further rows. */
export function lineupLayout(design: Design, art: ArtLookup): LineupLayout {
  const scale = scaleOf(design);
  const screen = viewPx(scale);
  const isPixel = isPixelArt(design.style);
  // Pixel art is never shrunk, smooth art never enlarged.
  const fitting = FRAME_HEIGHT / screen.height;
  const zoom = isPixel ? Math.max(1, Math.floor(fitting)) : Math.min(1, fitting);
  const cell = scale.tile * zoom;
  const frame = { width: Math.round(screen.width * zoom), height: Math.round(screen.height * zoom) };
  const gap = Math.max(4, Math.round(cell / 2));

  const sizes = lineupOrder(design).map((node) => {
    const height = Math.max(1, Math.round(displayHeight(design.style, node) * zoom));
    const own = art[node.id];
    const width = own
      ? Math.max(1, Math.round((height * own.width) / own.height))
      : Math.max(2, Math.round(0.55 * height));
    return { nodeId: node.id, width, height, colour: KIND_COLOUR[node.kind] };
  });
  const left = RULER_WIDTH + PAD;
  const lines: ((typeof sizes)[number] & { x: number })[][] = [[]];
  let x = left + gap;
  let right = left + frame.width;
  for (const size of sizes) {
    if (x + size.width + gap + PAD > MOST_WIDTH && x > left + gap) {
      lines.push([]);
      x = left + gap;
    }
    lines.at(-1)!.push({ ...size, x });
    x += size.width + gap;
    right = Math.max(right, x);
  }

  const rows: LineupLayout["rows"] = [];
  const items = lines.flatMap((line, i) => {
    const top = rows.at(-1)?.bottom ?? 0;
    const ground = top + PAD + Math.max(i === 0 ? frame.height : 0, ...line.map(({ height }) => height));
    rows.push({ top, ground, bottom: ground + PAD });
    return line.map((item) => ({ ...item, y: ground - item.height }));
  });
  return {
    zoom,
    cell,
    width: right + PAD,
    height: rows.at(-1)!.bottom,
    rows,
    frame: { ...frame, x: left, y: rows[0]!.ground - frame.height },
    items,
    isPixelArt: isPixel,
  };
}
