/** The pictures that paid models are sent of a figure, for them to move it. */
import type { Rgb } from "../../../shared/pictures/colours.ts";
import { blank, bounds, crop, filledRaster, paste, type Raster, SOLID } from "../../../shared/pictures/raster.ts";
import { type CutOptions, KEY_RGB, removeBackground } from "../cutout/background.ts";
import { decodePng, encodePng } from "../files.ts";
import { takeMarkersOut } from "../hands/marker.ts";
import { layOver, scaleImage } from "../resize.ts";
import { sliceFrames } from "../sheets/slice-frames.ts";
import { keyFrame, keyingOf } from "./keying.ts";

type FigureRequest = CutOptions & {
  /** The drawing shows the figure's front, side and back. */
  views?: boolean;
  /** The marker stays on the hand, so that a film shows where that is. */
  keepMarker?: boolean;
};

/** Each figure of a drawing as large as it was drawn; null when there aren't as many as there should be. */
export async function drawnFigures(png: Uint8Array, request: FigureRequest): Promise<Uint8Array[] | null> {
  const { views, keepMarker, ...options } = request;
  const count = views ? 3 : 1;
  const cutOut = removeBackground(await decodePng(png), options);
  const whole = cutOut && bounds(cutOut);
  if (!whole) return null;
  const clean = options.marker && !keepMarker ? takeMarkersOut(cutOut, options.marker, count) : cutOut;
  const boxes = views ? sliceFrames(clean, count) : [whole];
  return boxes.length === count ? Promise.all(boxes.map((box) => encodePng(crop(clean, box)))) : null;
}

const [WIDTH, HEIGHT] = [1280, 720];
/** The most of the picture's height and width that a figure takes, and where its feet are. */
const [TALL, WIDE, GROUND] = [0.62, 0.42, 0.88];

const WHITE: Rgb = [255, 255, 255];
/** A figure that loses more of itself when it is cut off white is filmed on the key. Without white at its edge it loses nothing. */
const MOST_LOST = 0.02;

export type FirstFrame = { png: Uint8Array; backdrop: "white" | "magenta" };

/** The picture that a film begins with. `concept` is the object's cut-out picture, as the film will be cut with it. */
export async function firstFrame(
  png: Uint8Array,
  { concept, isPixelArt }: { concept?: Uint8Array | null; isPixelArt?: boolean } = {},
): Promise<FirstFrame> {
  const figure = await decodePng(png);
  const scale = Math.min((TALL * HEIGHT) / figure.height, (WIDE * WIDTH) / figure.width);
  const [width, height] = [Math.round(figure.width * scale), Math.round(figure.height * scale)];
  const scaled = scaleImage(figure, width, height, isPixelArt && scale > 1);
  const own = concept ? await decodePng(concept) : null;
  const on = (ground: Rgb) => {
    const picture = filledRaster(WIDTH, HEIGHT, ground);
    layOver(picture, scaled, Math.round((WIDTH - scaled.width) / 2), Math.round(GROUND * HEIGHT - scaled.height));
    const cutOut = keyFrame(picture, 0, keyingOf(picture, own));
    return { picture, lost: cutOut ? 1 - solid(cutOut.picture) / solid(scaled) : 1 };
  };
  const onWhite = on(WHITE);
  const onKey = onWhite.lost > MOST_LOST ? on(KEY_RGB) : null;
  return onKey && onKey.lost < onWhite.lost
    ? { png: await encodePng(onKey.picture), backdrop: "magenta" }
    : { png: await encodePng(onWhite.picture), backdrop: "white" };
}

function solid({ data }: Raster): number {
  let count = 0;
  for (let at = 3; at < data.length; at += 4) if (data[at]! >= SOLID) count++;
  return count;
}

/** How tall a figure is that is to follow a guide, and what is kept free around it, as a share of that. */
const CHARACTER_HEIGHT = 360;
const CHARACTER_MARGIN = 0.1;

/** A figure as the model that makes it follow moves wants it: on nothing, with room around it. Only small ones grow. */
export async function characterPicture(png: Uint8Array, isPixelArt: boolean): Promise<Uint8Array> {
  const figure = await decodePng(png);
  const scale = Math.max(1, CHARACTER_HEIGHT / figure.height);
  const factor = isPixelArt ? Math.round(scale) : scale; // a pixel becomes a whole block
  const [width, height] = [Math.round(figure.width * factor), Math.round(figure.height * factor)];
  const scaled = factor === 1 ? figure : scaleImage(figure, width, height, isPixelArt);
  const margin = Math.round(height * CHARACTER_MARGIN);
  const picture = blank(width + 2 * margin, height + 2 * margin);
  paste(picture, scaled, margin, margin);
  return encodePng(picture);
}
