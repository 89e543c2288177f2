import type { Rgb } from "../../../shared/pictures/colours.ts";
import { bounds, crop, type Raster, SOLID, spread } from "../../../shared/pictures/raster.ts";
import { CLIP_WHITE } from "../cutout/gaps.ts";
import { edgeBand } from "../cutout/pixels.ts";

/** A shadow lies in the lowest part of a picture, leaves this much of the backdrop's light, and has no colour. */
const SHADOW_HEIGHT = 0.2;
const SHADOW_LIGHT = 0.4;
const SHADOW_TINT = 14;

/** How far a film's outlines are mixed into what lies beside them. */
const RIM = 3;

/** More of a figure's feet in a shadow's greys are no soft edges, but grey shoes. */
const GREY_FEET = 0.03;

function isShade(data: Uint8Array, at: number, ground: Rgb): boolean {
  const red = data[at]! / ground[0];
  const green = data[at + 1]! / ground[1];
  const blue = data[at + 2]! / ground[2];
  const darkest = Math.min(red, green, blue);
  return darkest >= SHADOW_LIGHT && 255 * (Math.max(red, green, blue) - darkest) <= SHADOW_TINT;
}

/** Whether a figure stands on greys of its own, which would pass for a shadow. */
export function hasGreyFeet(concept: Raster): boolean {
  const box = bounds(concept);
  if (!box) return false;
  const { data } = crop(concept, {
    ...box,
    y: box.y + Math.floor((1 - SHADOW_HEIGHT) * box.h),
    h: Math.ceil(SHADOW_HEIGHT * box.h),
  });
  let [solid, grey] = [0, 0];
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3]! < SOLID) continue;
    solid++;
    if (isShade(data, at, CLIP_WHITE)) grey++;
  }
  return grey > GREY_FEET * solid;
}

/**
 * Takes the shadow from the ground, in place. Films are asked for without one, and often show it all the same: the figure
 * would stand on a grey disc, with white between its legs.
 */
export function liftShadow(picture: Raster, ground: Rgb): void {
  const { width } = picture;
  const begin = Math.floor((1 - SHADOW_HEIGHT) * picture.height);
  const top = Math.max(0, begin - RIM); // with the outline of what stands in the shadow
  const height = picture.height - top;
  const data = picture.data.subarray(top * width * 4);
  const highest = (begin - top) * width;
  const seen = new Uint8Array(width * height);
  const queue = new Int32Array(width * height);
  const accept = (pixel: number) => {
    if (pixel < highest || seen[pixel] === 1 || !isShade(data, pixel * 4, ground)) return false;
    seen[pixel] = 1;
    return true;
  };
  let count = 0;
  for (let pixel = (height - 1) * width; pixel < width * height; pixel++) if (accept(pixel)) queue[count++] = pixel;
  const shade = queue.subarray(0, spread({ width, height }, queue, count, accept));
  const figure = seen.map((isSeen) => 1 - isSeen);
  const rim = edgeBand({ width, height }, figure, RIM);
  const before = data.slice();
  for (const pixel of shade) {
    // Beside the figure some of its outline is in the shadow, and only becomes lighter by what lies around it.
    const light = rim[pixel] === 0 ? 0 : lightAround(before, pixel, width, seen);
    for (let c = 0; c < 3; c++) {
      const lifted = light === 0 ? ground[c]! : (before[pixel * 4 + c]! * ground[1]) / light;
      data[pixel * 4 + c] = Math.min(255, Math.round(lifted));
    }
  }
}

/** The lightest of the marked pixels around one. */
function lightAround(data: Uint8Array, pixel: number, width: number, marks: Uint8Array): number {
  let light = 0;
  for (let y = -RIM; y <= RIM; y++) {
    for (let x = -RIM; x <= RIM; x++) {
      const other = pixel + y * width + x;
      if (marks[other] === 1) light = Math.max(light, data[other * 4 + 1]!);
    }
  }
  return light;
}
