import { applyPalette, luma, type Palette, type Rgb } from "../../../shared/pictures/colours.ts";
import { pixelDownsample } from "../../../shared/pictures/pixel-art.ts";
import { type Box, blank, bounds, crop, paste, type Raster, SOLID } from "../../../shared/pictures/raster.ts";
import { removeKey } from "../cutout/background.ts";
import { resize } from "../resize.ts";
import { type PixelArt, paletteOf } from "../sheets/palette.ts";
import { slicePieces } from "../sheets/slice-pieces.ts";
import { processTile } from "../sheets/tiles.ts";
import { terrainMetrics } from "./texels.ts";

/** The two pieces of a terrain's drawing, as they were drawn. */
export type TerrainPieces = {
  /** A square texture. */
  interior: Raster;
  /** The strip that lies on its surface, such as grass. */
  cap: Raster | null;
  /** What the user should know, in sentences. */
  warnings: string[];
};

/** A piece smaller than this share of the other, or shorter than this share of its side, is a stray mark. */
const MARK_AREA = 0.03;
const MARK_SIDE = 0.4;

/** A piece less square than this is the texture and the strip in one. */
const SQUARE = 1.15;

export const NOTHING_DRAWN = "the image has nothing on it but the key colour";

/** Cuts the drawing of a terrain apart. Fails when there is nothing on it. */
export function terrainPieces(picture: Raster): TerrainPieces {
  const keyed = removeKey(picture);
  const boxes = slicePieces(keyed, 2, [1, 4]);
  const warnings: string[] = [];
  if (!boxes) {
    const box = bounds(keyed);
    if (!box) throw new Error(NOTHING_DRAWN);
    warnings.push("Only one piece was drawn (no surface strip), so the tiles have outlines but no cap.");
    return { interior: interiorOf(keyed, box, warnings), cap: null, warnings };
  }
  const [first, second] = boxes as [Box, Box];
  const [big, small] = second.w * second.h > first.w * first.h ? [second, first] : [first, second];
  if (
    small.w * small.h < MARK_AREA * big.w * big.h ||
    Math.max(small.w, small.h) < MARK_SIDE * Math.min(big.w, big.h)
  ) {
    warnings.push(
      "No surface strip was found (only a small mark beside the texture), so the tiles have outlines but no cap.",
    );
    return { interior: interiorOf(keyed, big, warnings), cap: null, warnings };
  }
  const stretch = ({ w, h }: Box) => Math.abs(Math.log(w / h));
  const [square, strip] = stretch(second) < stretch(first) ? [second, first] : [first, second];
  if (strip.w < 1.3 * strip.h) {
    warnings.push("The surface strip isn't wider than it is tall, so the cap may look squashed.");
  }
  const end = Math.floor(0.04 * strip.w); // its ends are rounded, or torn
  const cap = crop(keyed, { ...strip, x: strip.x + end, w: Math.max(1, strip.w - 2 * end) });
  return { interior: crop(keyed, innerSquare(square)), cap, warnings };
}

/** The square in a box's middle, without its rim. */
function innerSquare({ x, y, w, h }: Box): Box {
  const side = Math.max(1, Math.floor(0.92 * Math.min(w, h)));
  return { x: x + Math.floor((w - side) / 2), y: y + Math.floor((h - side) / 2), w: side, h: side };
}

function interiorOf(picture: Raster, box: Box, warnings: string[]): Raster {
  const side = Math.min(box.w, box.h);
  if (Math.max(box.w, box.h) <= SQUARE * side) return crop(picture, innerSquare(box));
  warnings.push(
    "The texture isn't a separate square (the two pieces may touch), so it was cut from the left end of the picture.",
  );
  return crop(picture, innerSquare({ ...box, w: side, h: side }));
}

/** The pieces in the size of a tile, both repeating without a seam. */
export type TerrainParts = { interior: Raster; cap: Raster | null; palette?: Palette };

export function terrainParts(pieces: TerrainPieces, tile: number, pixel?: PixelArt): TerrainParts {
  const interior = processTile(pieces.interior, tile, tile, { seamless: true, pixel });
  for (let at = 3; at < interior.data.length; at += 4) interior.data[at] = 255;
  const cap = pieces.cap && bounds(pieces.cap) ? capOf(pieces.cap, tile, pixel !== undefined) : null;
  if (!pixel) return { interior, cap };
  const palette = paletteOf(cap ? stacked(interior, cap) : interior, Math.max(2, pixel.colours));
  applyPalette(interior, palette);
  if (cap) applyPalette(cap, palette);
  return { interior, cap, palette };
}

function capOf(piece: Raster, tile: number, isPixelArt: boolean): Raster {
  const { cap: height } = terrainMetrics(tile);
  const cap = seamlessX((isPixelArt ? pixelDownsample : resize)(piece, tile, height));
  for (let at = 0; isPixelArt && at < cap.data.length; at += 4) {
    if (cap.data[at + 3]! >= SOLID) cap.data[at + 3] = 255;
    else cap.data.fill(0, at, at + 4);
  }
  return cap;
}

/** Where a strip's ends fade into its middle, as a share of its width. */
const FADE = 0.15;

/** A strip whose right end goes on at its left. What is clear adds no colour. */
function seamlessX({ width, height, data }: Raster): Raster {
  const out = blank(width, height);
  for (let y = 0, at = 0; y < height; y++) {
    for (let x = 0; x < width; x++, at += 4) {
      const own = Math.min(1, Math.min(x, width - 1 - x) / Math.max(1, FADE * width));
      const partner = (y * width + ((x + Math.floor(width / 2)) % width)) * 4;
      const [a, b] = [data[at + 3]! * own, data[partner + 3]! * (1 - own)];
      if (a + b === 0) continue;
      for (let c = 0; c < 3; c++) out.data[at + c] = Math.round((data[at + c]! * a + data[partner + c]! * b) / (a + b));
      out.data[at + 3] = Math.round(a + b);
    }
  }
  return out;
}

function stacked(above: Raster, below: Raster): Raster {
  const out = blank(above.width, above.height + below.height);
  paste(out, above, 0, 0);
  paste(out, below, 0, above.height);
  return out;
}

/** The colour of a texture's outlines: one of its own darkest. */
export function outlineColour({ data }: Raster): Rgb {
  const colours: Rgb[] = [];
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3]! >= SOLID) colours.push([data[at]!, data[at + 1]!, data[at + 2]!]);
  }
  colours.sort((a, b) => luma(...a) - luma(...b));
  return colours[Math.floor(0.15 * (colours.length - 1))] ?? [0, 0, 0];
}
