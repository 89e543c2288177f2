import type { Rgb } from "../../../shared/pictures/colours.ts";
import { type Box, blank, bounds, crop, type Raster } from "../../../shared/pictures/raster.ts";
import { findBackdrop } from "../cutout/backdrop.ts";
import { cutFrom, ownColours } from "../cutout/background.ts";
import { drawnColours } from "../cutout/drawn-parts.ts";
import { distance, NEAR } from "../cutout/edges.ts";
import { CLIP_WHITE, clearGaps, largestPatch } from "../cutout/gaps.ts";
import { joinColours, type OwnColours } from "../cutout/own-colours.ts";
import { takeMarkerOut } from "../hands/marker.ts";
import { dering, despill, dropSpecks, magentaShare, speckShare, tintsOf } from "./clean.ts";
import type { ClipFrame } from "./frames.ts";
import { hasGreyFeet, liftShadow } from "./shadow.ts";

/** How wide the soft edge of a film's figure is, in rings of pixels. */
const CLIP_EDGE = 4;

/** What is kept of the backdrop around a figure, so that its edge can be told from it. */
const MARGIN = 8;

/** Eyes and teeth lie in this upper part of a figure, and gaps between limbs don't. */
const FACE = 0.4;

/** How the figure of one film is cut out, the same way in every frame. */
export type Keying = {
  own: OwnColours | null;
  /** The largest white patch of the figure itself. */
  ownPatch: number;
  /** Whether the pink of the backdrop's light is taken out, and which colours have pink of their own. */
  despill: boolean;
  tints: OwnColours | null;
  /** Whether greys at the feet are a shadow, and not the figure's own. */
  liftShadow: boolean;
  speckShare: number;
  marker?: string;
  /** What the marker is painted over with, the same in all frames: a hand that swings past other colours would flicker. */
  skin?: Rgb | null;
};

/**
 * Looks at the figure's own picture, and at the film's first frame, which shows the same. That has to do where there is no
 * picture: what is purple in it is taken for the figure's, and so is as much white as its face has.
 */
export function keyingOf(first: Raster, concept: Raster | null, marker?: string): Keying {
  const backdrop = findBackdrop(first);
  const drawn = backdrop?.isKey ? drawnColours(first, backdrop) : null;
  const keying: Keying = {
    own: joinColours(concept && ownColours(concept), drawn),
    ownPatch: concept ? largestPatch(concept, CLIP_WHITE) : 1,
    despill: false,
    tints: concept ? tintsOf(concept) : drawn,
    liftShadow: concept !== null && !hasGreyFeet(concept),
    speckShare: 0,
    marker,
  };
  const still = keyFrame(first, 0, keying);
  const figure = concept ?? still?.picture;
  return {
    ...keying,
    ownPatch: concept ? keying.ownPatch : still ? largestPatch(still.picture, CLIP_WHITE, FACE) : 0,
    despill: backdrop !== null && isMagentaKey(backdrop.colour) && (!figure || magentaShare(figure) < 0.02),
    skin: still?.skin,
    speckShare: still ? speckShare(still.picture) : 0,
  };
}

function isMagentaKey([red, green, blue]: Rgb): boolean {
  return red > 180 && blue > 180 && green < 90;
}

/** The figure of one frame; null when what surrounds it isn't one colour. */
export function keyFrame(picture: Raster, time: number, keying: Keying): ClipFrame | null {
  const backdrop = findBackdrop(picture);
  if (!backdrop) return null;
  const area = areaOf(picture, backdrop.colour);
  if (!area) return { picture: blank(0, 0), x: 0, y: 0, time };
  const { own, marker } = keying;
  const part = crop(picture, area);
  if (keying.liftShadow && !backdrop.isKey) liftShadow(part, backdrop.colour);
  let figure = cutFrom(part, backdrop, { own, marker, glows: false, edge: CLIP_EDGE });
  if (!backdrop.isKey) figure = clearGaps(figure, backdrop.colour, keying);
  let hand: ClipFrame["hand"] = null;
  let skin: ClipFrame["skin"];
  if (marker !== undefined) {
    const taken = takeMarkerOut(figure, marker, keying.skin);
    figure = taken.raster;
    skin = taken.skin;
    hand = taken.hand && { x: area.x + taken.hand.x, y: area.y + taken.hand.y };
  }
  if (keying.despill) figure = despill(figure, keying.tints);
  figure = dropSpecks(dering(figure, own), keying.speckShare);
  const box = bounds(figure, 0);
  if (!box) return { picture: blank(0, 0), x: 0, y: 0, time, hand };
  return { picture: crop(figure, box), x: area.x + box.x, y: area.y + box.y, time, hand, skin };
}

/** The part of a frame that isn't backdrop, and a little around it: all that the dear steps have to look at. */
function areaOf({ width, height, data }: Raster, colour: Rgb): Box | null {
  let [left, right, top, bottom] = [width, -1, -1, -1];
  const [red, green, blue] = colour;
  const isFigure = (pixel: number) => {
    const at = pixel * 4;
    // Most of a frame has the backdrop's colour in the upper half of every channel, which is told at once.
    const isAlike = (((data[at]! ^ red) | (data[at + 1]! ^ green) | (data[at + 2]! ^ blue)) & 0xf0) === 0;
    return !isAlike && distance(data, at, colour) >= NEAR;
  };
  for (let y = 0; y < height; y++) {
    const row = y * width;
    let x = 0;
    while (x < width && !isFigure(row + x)) x++;
    if (x === width) continue;
    if (top < 0) top = y;
    bottom = y;
    left = Math.min(left, x);
    let last = width - 1;
    while (last > right && !isFigure(row + last)) last--;
    right = Math.max(right, last);
  }
  if (top < 0) return null;
  const [x, y] = [Math.max(0, left - MARGIN), Math.max(0, top - MARGIN)];
  return { x, y, w: Math.min(width, right + 1 + MARGIN) - x, h: Math.min(height, bottom + 1 + MARGIN) - y };
}
