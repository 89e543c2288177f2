import { applyPalette, type Rgb } from "../../../shared/pictures/colours.ts";
import { pixelDownsample } from "../../../shared/pictures/pixel-art.ts";
import {
  blank,
  bounds,
  copyOf,
  crop,
  paste,
  type Raster,
  SOLID,
  transparentShare,
} from "../../../shared/pictures/raster.ts";
import { findBackdrop, isCutOut } from "../cutout/backdrop.ts";
import { KEY_RGB, removeBackground } from "../cutout/background.ts";
import { resize } from "../resize.ts";
import { paletteOf } from "./palette.ts";
import { hasOwnGround } from "./tile-ground.ts";

export type TileOptions = {
  /** A floor, which repeats without seams. */
  seamless?: boolean;
  /** A marking on a floor, which keeps what is clear around it. */
  open?: boolean;
  /** Where a piece that doesn't fill its tile stands. */
  anchor?: "top" | "bottom";
  pixel?: { colours: number };
};

/** From this share on a piece is a texture, and what is clear in it gets filled. */
const TEXTURE = 0.85;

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
  const backdrop = isCutOut(picture) ? null : findBackdrop(picture);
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
  return fillTransparent(toPixelArt(texture, width, height, options.pixel.colours));
}

/** A piece as large as its tile allows without looking stretched, on a clear ground. */
function fitPiece(piece: Raster, width: number, height: number, { anchor, pixel }: TileOptions = {}): Raster {
  let [sx, sy] = [width / piece.width, height / piece.height];
  if (sx / sy > MOST_STRETCH) sx = MOST_STRETCH * sy;
  else if (sy / sx > MOST_STRETCH) sy = MOST_STRETCH * sx;
  const w = Math.max(1, Math.min(width, Math.round(piece.width * sx)));
  const h = Math.max(1, Math.min(height, Math.round(piece.height * sy)));
  const tile = blank(width, height);
  const scaled = pixel ? toPixelArt(piece, w, h, pixel.colours) : resize(piece, w, h);
  paste(tile, scaled, Math.floor((width - w) / 2), anchor === "top" ? 0 : height - h);
  return tile;
}

/** Tiles show large areas, so they get twice as many colours as sprites. */
function toPixelArt(piece: Raster, width: number, height: number, colours: number): Raster {
  const reduced = pixelDownsample(piece, width, height);
  applyPalette(reduced, paletteOf(reduced, 2 * colours));
  return reduced;
}

function solidShare(picture: Raster): number {
  return 1 - transparentShare(picture);
}

/**
 * An opaque picture: what was clear gets the colour of the nearest solid pixel in its row or column. Four sweeps carry the
 * last solid pixel along; a search from every clear one takes many seconds.
 */
export function fillTransparent(picture: Raster): Raster {
  const { width, height } = picture;
  const out = copyOf(picture);
  const nearest = new Int32Array(width * height).fill(-1);
  const away = new Int32Array(width * height).fill(Math.max(width, height));
  const isSolid = (pixel: number) => picture.data[pixel * 4 + 3]! >= SOLID;
  const sweep = (lines: number, length: number, pixelAt: (line: number, i: number) => number) => {
    for (let line = 0; line < lines; line++) {
      let last = -1;
      for (let i = 0; i < length; i++) {
        const pixel = pixelAt(line, i);
        if (isSolid(pixel)) last = i;
        else if (last >= 0 && i - last < away[pixel]!) {
          away[pixel] = i - last;
          nearest[pixel] = pixelAt(line, last);
        }
      }
    }
  };
  // In this order, since of several as near the first one counts: above, below, left, right.
  sweep(width, height, (x, i) => i * width + x);
  sweep(width, height, (x, i) => (height - 1 - i) * width + x);
  sweep(height, width, (y, i) => y * width + i);
  sweep(height, width, (y, i) => y * width + width - 1 - i);
  for (let pixel = 0; pixel < nearest.length; pixel++) {
    const [to, from] = [pixel * 4, nearest[pixel]! * 4];
    for (let c = 0; from >= 0 && c < 3; c++) out.data[to + c] = picture.data[from + c]!;
    out.data[to + 3] = 255;
  }
  return out;
}

/**
 * A texture that repeats without a seam. Towards the left and right edges it fades into a copy moved by half its width, so
 * that the edges show neighbours; then the same upright. Both at once would bring the copy's own seam along.
 */
export function makeSeamless(picture: Raster, band = 0.12): Raster {
  return fadeEdges(fadeEdges(evenlyLit(picture), band, true), band, false);
}

/** A texture without the light that falls on it from one side: repeated, it would look like a row of pillars. */
function evenlyLit(picture: Raster): Raster {
  const { width, height } = picture;
  const out = copyOf(picture);
  const sums = [0, 1, 2].map(() => ({ across: 0, down: 0 }));
  const [middleX, middleY] = [(width - 1) / 2, (height - 1) / 2];
  const forEach = (visit: (at: number, x: number, y: number) => void) => {
    for (let i = 0; i < width * height; i++) visit(i * 4, (i % width) - middleX, Math.floor(i / width) - middleY);
  };
  forEach((at, x, y) => {
    sums.forEach((sum, c) => {
      sum.across += out.data[at + c]! * x;
      sum.down += out.data[at + c]! * y;
    });
  });
  // The slopes of the plane that comes nearest to each channel.
  const spread = (side: number, other: number) => Math.max(1, (other * side * (side * side - 1)) / 12);
  const slopes = sums.map(
    ({ across, down }) => [across / spread(width, height), down / spread(height, width)] as const,
  );
  forEach((at, x, y) => {
    slopes.forEach(([across, down], c) => {
      out.data[at + c] = Math.min(255, Math.max(0, Math.round(out.data[at + c]! - across * x - down * y)));
    });
  });
  return out;
}

function fadeEdges({ width, height, data }: Raster, band: number, isAcross: boolean): Raster {
  const out = blank(width, height);
  const size = isAcross ? width : height;
  const half = Math.floor(size / 2);
  const wide = Math.max(1, size * band);
  for (let y = 0, at = 0; y < height; y++) {
    for (let x = 0; x < width; x++, at += 4) {
      const place = isAcross ? x : y;
      const own = Math.min(1, Math.min(place, size - 1 - place) / wide);
      const moved = (place + half) % size;
      const partner = (isAcross ? y * width + moved : moved * width + x) * 4;
      for (let c = 0; c < 4; c++) out.data[at + c] = Math.round(data[at + c]! * own + data[partner + c]! * (1 - own));
    }
  }
  return out;
}
