/** The pictures of a rig's parts, and its canvases, kept as sharp as the screen is. */
import { type RefObject, useEffect, useMemo, useState } from "react";
import type { Design } from "../../shared/design/design.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Rig } from "../../shared/design/records/rig.ts";
import { gameFile } from "../../shared/games.ts";
import { clamp } from "../../shared/numbers.ts";
import { coloursOf, type Palette } from "../../shared/pictures/colours.ts";
import type { Raster } from "../../shared/pictures/raster.ts";
import { isPixelObject } from "../../shared/planning/stages.ts";
import { pixelParts } from "../../shared/rig/pixels/parts.ts";
import { scaleRig } from "../../shared/rig/views.ts";
import { displayHeight } from "../../shared/scale/sizes.ts";
import type { PartPictures, PixelRig } from "./draw-rig.ts";

/** How many of the screen's pixels one of the canvas's logical ones covers. */
export function useCrisp(canvas: RefObject<HTMLCanvasElement | null>, side: number): number {
  const [k, setK] = useState(1);
  useEffect(() => {
    const area = canvas.current;
    if (!area) return;
    const measure = () => {
      const needed = Math.ceil((area.clientWidth * (devicePixelRatio || 1)) / side);
      setK(clamp(needed, 1, 6));
    };
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(area);
    return () => sizes.disconnect();
  }, [canvas, side]);
  return k;
}

/** Null when there is no such picture. */
export async function loadPicture(src: string): Promise<HTMLImageElement | null> {
  const picture = new Image();
  picture.crossOrigin = "anonymous"; // its pixels are read
  picture.src = src;
  await picture.decode().catch(() => {});
  return picture.naturalWidth > 0 ? picture : null;
}

const NONE: PartPictures = new Map();

/** By the part that they were drawn for. Those that can't be had are left out. */
export function usePartImages(gameId: string, { parts }: Pick<Rig, "parts">): PartPictures {
  const [pictures, setPictures] = useState(NONE);
  const wanted = parts.flatMap(({ name, image, of }) => (image && of === undefined ? [`${name}:${image.id}`] : []));
  const key = wanted.join();
  useEffect(() => {
    let isGone = false;
    const loads = key.split(",").map(async (each) => {
      const [name = "", id] = each.split(":");
      return [name, id ? await loadPicture(gameFile(gameId, `images/${id}.png`)) : null] as const;
    });
    void Promise.all(loads).then((loaded) => {
      const found = loaded.flatMap(([name, picture]) => (picture ? [[name, picture] as const] : []));
      if (!isGone) setPictures(found.length > 0 ? new Map(found) : NONE);
    });
    return () => {
      isGone = true;
    };
  }, [gameId, key]);
  return pictures;
}

const pixelCache = new WeakMap<HTMLImageElement, Raster | null>();

/** A picture's pixels; null when they can't be read. */
function pixelsOf(picture: HTMLImageElement): Raster | null {
  const known = pixelCache.get(picture);
  if (known !== undefined) return known;
  let raster: Raster | null = null;
  try {
    const { naturalWidth: width, naturalHeight: height } = picture;
    const pen = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true });
    pen?.drawImage(picture, 0, 0);
    const data = pen?.getImageData(0, 0, width, height).data;
    if (data) raster = { width, height, data: new Uint8Array(data.buffer) };
  } catch {
    // Its part is left out, as one without a picture is.
  }
  pixelCache.set(picture, raster);
  return raster;
}

/** The colours that an object is drawn in, by its picture. */
const palettes = new Map<string, Promise<Palette>>();

function paletteOf(gameId: string, id: string, hasViews: boolean): Promise<Palette> {
  const key = `${gameId}:${id}:${hasViews}`;
  const known = palettes.get(key);
  if (known) return known;
  const variants = hasViews ? ["cut", "side", "up"] : ["cut"];
  const reading = Promise.all(
    variants.map(async (variant) => {
      const picture = await loadPicture(gameFile(gameId, `images/${id}.${variant}.png`));
      const pixels = picture && pixelsOf(picture);
      return (pixels && coloursOf(pixels)) ?? [];
    }),
  ).then((found) => {
    const colours = new Map(found.flat().map((colour) => [colour.join(), colour]));
    if (colours.size === 0) palettes.delete(key); // the next who asks tries again
    return [...colours.values()];
  });
  palettes.set(key, reading);
  return reading;
}

/** What draws a rig as pixel art; null for other styles, and until its pictures are there. */
export function usePixelRig(
  gameId: string,
  design: Design,
  object: BoardNode,
  rig: Rig,
  pictures: PartPictures,
): PixelRig | null {
  const isPixel = isPixelObject(design, object);
  const id = isPixel ? object.image?.id : undefined;
  const hasViews = object.image?.views !== undefined;
  const [palette, setPalette] = useState<Palette>();
  useEffect(() => {
    let isGone = false;
    setPalette(undefined);
    if (id) void paletteOf(gameId, id, hasViews).then((found) => !isGone && setPalette(found));
    return () => {
      isGone = true;
    };
  }, [gameId, id, hasViews]);
  const height = displayHeight(design.style, object);
  const { parts, height: ownHeight, plan } = rig;
  return useMemo(() => {
    if (!isPixel || !palette || pictures.size === 0) return null;
    const g = ownHeight ? height / ownHeight : 1;
    const scaled = scaleRig(
      { plan, parts, anims: [], sockets: [], motion: { lean: 0, leanSpeed: 1, follow: [], blend: 0 } },
      g,
    );
    const rasters = new Map(
      [...pictures].flatMap(([name, picture]) => {
        const pixels = pixelsOf(picture);
        return pixels ? [[name, pixels] as const] : [];
      }),
    );
    return { rig: scaled, g, parts: pixelParts(scaled, rasters, palette) };
  }, [isPixel, palette, pictures, parts, plan, ownHeight, height]);
}
