import { clamp } from "../../../shared/numbers.ts";
import type { Rgb } from "../../../shared/pictures/colours.ts";
import { type Box, blank, bounds, crop, paste, type Raster } from "../../../shared/pictures/raster.ts";
import { KEY_RGB, removeBackground } from "../cutout/background.ts";
import { findGround, isCutOut } from "../cutout/ground.ts";
import { resize } from "../resize.ts";
import { type PixelArt, toPixelArt } from "./palette.ts";
import { fillTransparent, makeSeamless } from "./textures.ts";
import { hasOwnGround, solidShare } from "./tile-ground.ts";

export type TileOptions = {
  /** A floor, which repeats without seams. */
  seamless?: boolean;
  /** A marking on a floor, which keeps what is clear around it. */
  open?: boolean;
  /** Where a piece that doesn't fill its tile stands. */
  anchor?: "top" | "bottom";
  pixel?: PixelArt;
};

/** From this share on a piece is a texture, and what is clear in it gets filled. */
const TEXTURE = 0.85;

/** Tiles show large areas, so they get so many times the colours of sprites. */
const TILE_COLOURS = 2;

/** How much more a piece may be stretched one way than the other. */
const MOST_STRETCH = 1.5;

/** What else pictures are cut off that come from elsewhere. */
const OTHER_KEYS: Rgb[] = [
  [0, 255, 0],
  [0, 0, 255],
];

/**
 * A tile's drawing without its backdrop. One that fills its picture to the edges would pass for a backdrop itself: of a calm
 * sea nothing would be left. So a floor loses only the key, and a wall keeps the ground that is its own. On the key and on
 * white a tile may look like anything, and a marking is never more than its paint.
 */
export function cutTile(picture: Raster, { seamless, open }: Pick<TileOptions, "seamless" | "open"> = {}): Raster {
  const backdrop = isCutOut(picture) ? null : findGround(picture);
  const isOn = (ground: Rgb, most: number) =>
    backdrop?.colour.every((channel, c) => Math.abs(channel - ground[c]!) <= most) === true;
  const isOnKey = isOn(KEY_RGB, 49);
  if (seamless && backdrop && !isOnKey) return picture;
  const cutOut = removeBackground(picture);
  if (!cutOut || !bounds(cutOut)) return picture;
  const isOnOtherKey = OTHER_KEYS.some((key) => isOn(key, 49));
  const isCut = !backdrop || open || isOnKey || isOnOtherKey || isOn([255, 255, 255], 6);
  return isCut || !hasOwnGround(picture, cutOut, backdrop.colour) ? cutOut : picture;
}

/** A piece as a tile: a texture filled from edge to edge, or a thing fitted into it. */
export function processTile(piece: Raster, width: number, height: number, options: TileOptions = {}): Raster {
  const box = bounds(piece);
  const drawn = box ? crop(piece, box) : piece;
  if (!options.seamless && (options.open || solidShare(drawn) < TEXTURE)) {
    return fitPiece(drawn, width, height, options);
  }
  const filled = fillTransparent(drawn);
  const texture = options.seamless ? makeSeamless(filled) : filled;
  if (!options.pixel) {
    return texture.width === width && texture.height === height ? texture : resize(texture, width, height);
  }
  return fillTransparent(toPixelArt(texture, width, height, TILE_COLOURS * options.pixel.colours));
}

/** A piece as large as its tile allows without looking stretched, on a clear ground. */
function fitPiece(piece: Raster, width: number, height: number, { anchor, pixel }: TileOptions = {}): Raster {
  let [sx, sy] = [width / piece.width, height / piece.height];
  if (sx / sy > MOST_STRETCH) sx = MOST_STRETCH * sy;
  else if (sy / sx > MOST_STRETCH) sy = MOST_STRETCH * sx;
  const w = clamp(Math.round(piece.width * sx), 1, width);
  const h = clamp(Math.round(piece.height * sy), 1, height);
  const tile = blank(width, height);
  const scaled = pixel ? toPixelArt(piece, w, h, TILE_COLOURS * pixel.colours) : resize(piece, w, h);
  paste(tile, scaled, Math.floor((width - w) / 2), anchor === "top" ? 0 : height - h);
  return tile;
}

/** A background in the game's size, cut at two sides where its shape is another. */
export function processFull(picture: Raster, width: number, height: number, pixel?: PixelArt): Raster {
  const part = crop(picture, coverBox(picture.width, picture.height, width / height));
  if (pixel) return toPixelArt(part, width, height, pixel.colours);
  return part.width === width && part.height === height ? part : resize(part, width, height);
}

/** The largest part of a picture, from its middle, whose width is so many times its height. */
export function coverBox(width: number, height: number, aspect: number): Box {
  if (width / height > aspect) {
    const w = Math.round(height * aspect);
    return { x: Math.floor((width - w) / 2), y: 0, w, h: height };
  }
  const h = Math.round(width / aspect);
  return { x: 0, y: Math.floor((height - h) / 2), w: width, h };
}
