/** From a stored picture to what the game shows of an object: cut out, in its size, with its hand or its grip. */
import { isDeepStrictEqual } from "node:util";
import type { Done } from "../../../shared/bridge.ts";
import type { Design } from "../../../shared/design/design.ts";
import { byId } from "../../../shared/design/lookup.ts";
import {
  anchorOf,
  emptyHandedIn,
  footprintOf,
  formatOf,
  isDirectional,
  isFloorTile,
  isMarking,
  markerInPrompt,
} from "../../../shared/design/node-facts.ts";
import { type ImageRef, kept, type SpriteSize } from "../../../shared/design/records/image.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import type { Facing } from "../../../shared/design/records/primitives.ts";
import type { Grip } from "../../../shared/design/records/traits.ts";
import { fail } from "../../../shared/edits/edit.ts";
import { styleFor } from "../../../shared/look/look-in-use.ts";
import { isPixelArt, SPRITE_STYLES, type SpriteStyleInfo } from "../../../shared/look/styles.ts";
import { round2 } from "../../../shared/numbers.ts";
import { assetHeight, gameResolution, tileSize } from "../../../shared/scale/sizes.ts";
import { coloursNamedIn, pickMarkerColour } from "../../imaging/hands/marker-colours.ts";
import type { Prepared, PreparedFigure } from "../../imaging/prepare.ts";
import type { CutSpec } from "../../imaging/sheets/compose.ts";
import { isOnKey } from "../../prompts/words.ts";
import { type ArtHost, pngSize, REMOVED_MEANWHILE, type Variant } from "../road/art-host.ts";
import { ASKED_NOW, type Coming, isOutdone } from "../road/paid-jobs.ts";

/** The fields of an object that say how its picture is cut. */
export const ART_FIELDS = ["size", "cells", "format", "kind", "footprint", "tiling"] as const;

/**
 * The view that stands for an object which the game shows from one side only, where its picture shows three: it was drawn when
 * the game was seen from above.
 */
export function soleView({ style }: Design, object: BoardNode): Facing {
  return style.camera === "side" && !isDirectional(style, object) ? "side" : "down";
}

/** All that the cutting of an object's picture depends on, besides the picture: when it changes, the art is stale. */
export function artKey({ style }: Design, object: BoardNode): string {
  const format = formatOf(object);
  const { preset } = styleFor(style, object);
  const key: unknown[] = [format, anchorOf(object), preset && SPRITE_STYLES[preset].pixel, isPixelArt(style)];
  if (format === "sprite") key.push(assetHeight(style, object), isDirectional(style, object), style.camera === "side");
  if (format === "background") key.push(gameResolution(style));
  if (format === "tile") {
    key.push(footprintOf(object), tileSize(style), isFloorTile(object), isMarking(object), object.solid);
  }
  return JSON.stringify(key);
}

export function pixelOf({ design }: ArtHost, object?: BoardNode): SpriteStyleInfo["pixel"] {
  const { preset } = object ? styleFor(design.style, object) : design.style;
  return preset && SPRITE_STYLES[preset].pixel;
}

export function spriteSpec(host: ArtHost, object: BoardNode): CutSpec {
  const pixel = pixelOf(host, object);
  return {
    height: assetHeight(host.design.style, object),
    anchor: anchorOf(object),
    ...(pixel && { pixel: { colours: pixel.colours } }),
  };
}

/** The colours that a hand marker must keep away from, as far as words and the palette tell. */
export function knownColours({ design }: ArtHost, objects: readonly BoardNode[]): string[] {
  const named = objects.flatMap(({ name, description, imagePrompt }) => coloursNamedIn(name, description, imagePrompt));
  return [...design.style.palette, ...named];
}

/** The marker's colour for the object's drawings: the one that its picture was drawn with, while that stands apart from it. */
export async function markerFor(host: ArtHost, object: BoardNode): Promise<string> {
  const drawn = markerInPrompt(object.image?.prompt);
  const cut = object.image && (await host.readImage(object.image.id, "cut"));
  if (cut) return host.pictures.run("markerColourFor", cut, drawn);
  return drawn ?? pickMarkerColour(knownColours(host, [object]));
}

/** The colours of the object's concept sheet, which are the figure's own although they may be near the key. */
export async function sheetColours(host: ArtHost, { sheet }: BoardNode, pictureId: string): Promise<Uint8Array | null> {
  if (!sheet || sheet.id === pictureId) return null;
  const png = await host.readImage(sheet.id);
  return png && host.recent(`own colours ${sheet.id}`, () => host.pictures.run("ownColours", png));
}

/** A drawn figure, cut out. That takes longest, so checks and preparation share it. */
export async function cutFigure(
  host: ArtHost,
  object: BoardNode,
  { id, prompt, views }: Pick<ImageRef, "id" | "prompt" | "views">,
): Promise<PreparedFigure | null> {
  const request = {
    spec: spriteSpec(host, object),
    marker: markerInPrompt(prompt),
    // Other pictures than of three figures are cut as one. Those drawn for another camera stay three.
    views: isDirectional(host.design.style, object) || views !== undefined,
  };
  return host.recent(`figure ${id} ${object.sheet?.id} ${JSON.stringify(request)}`, async () => {
    const [png, own] = await Promise.all([host.readOrThrow(id), sheetColours(host, object, id)]);
    return host.pictures.run("prepareFigure", png, { ...request, own });
  });
}

type Asset = Pick<ImageRef, "sprite" | "views">;

/** Writes what the game shows of the object's picture, and gives its sizes: none when there was nothing to cut out. */
async function prepareAsset(
  host: ArtHost,
  object: BoardNode,
  picture: Pick<ImageRef, "id" | "prompt" | "views">,
): Promise<Asset> {
  const format = formatOf(object);
  const figure = format === "sprite" ? await cutFigure(host, object, picture) : null;
  const files: Partial<Record<Variant, Prepared>> = figure
    ? {
        cut: figure[soleView(host.design, object) === "side" ? "side" : "sprite"] ?? figure.sprite,
        side: figure.side,
        up: figure.up,
      }
    : format === "tile"
      ? { cut: await tileOf(host, object, picture.id) }
      : format === "background"
        ? { cut: await backgroundOf(host, object, picture) }
        : {};
  const made = Object.entries(files).flatMap(([variant, file]) => (file ? [[variant, file.png] as const] : []));
  const thumb = figure && !pixelOf(host, object) ? [["thumb", figure.thumb] as const] : [];
  await host.writeImages(picture.id, Object.fromEntries([...made, ...thumb]));
  const names = new Set<string>(made.map(([variant]) => variant));
  await host.removeImage(
    picture.id,
    (["cut", "side", "up"] as const).filter((variant) => !names.has(variant)),
  );

  const hasHand = emptyHandedIn(host.design, object);
  const sizeOf = ({ width, height, hand, rev }: Prepared): SpriteSize => ({
    width,
    height,
    ...(hasHand && hand && { hand }),
    rev,
  });
  const { cut, side, up } = files;
  return { ...(cut && { sprite: sizeOf(cut) }), ...(side && up && { views: { side: sizeOf(side), up: sizeOf(up) } }) };
}

async function tileOf(host: ArtHost, object: BoardNode, id: string): Promise<Prepared> {
  const { w, h } = footprintOf(object);
  const pixel = pixelOf(host, object);
  const cell = tileSize(host.design.style) * (isPixelArt(host.design.style) ? 1 : 2);
  return host.pictures.run("prepareTile", await host.readOrThrow(id), w * cell, h * cell, {
    seamless: isFloorTile(object),
    open: isMarking(object),
    anchor: object.solid ? "top" : "bottom",
    ...(pixel && { pixel: { colours: pixel.colours } }),
  });
}

async function backgroundOf(
  host: ArtHost,
  object: BoardNode,
  { id, prompt }: Pick<ImageRef, "id" | "prompt">,
): Promise<Prepared> {
  const png = await host.readOrThrow(id);
  const pixel = pixelOf(host, object);
  const { width, height } = pixel ? gameResolution(host.design.style) : wide(pngSize(png)?.w ?? 1);
  const colours = pixel && { colours: pixel.backgroundColours };
  return host.pictures.run("prepareBackground", png, width, height, colours, isOnKey(prompt));
}

function wide(width: number) {
  return { width, height: Math.max(1, Math.round((width * 9) / 16)) };
}

/** Where an item is held on its new cut-out. What the user placed on this very picture stays, in the new size. */
async function gripFor(
  host: ArtHost,
  object: BoardNode,
  pictureId: string,
  { isSame, height }: { isSame: boolean; height?: number },
): Promise<Grip | undefined> {
  const { held, grip } = object;
  const cut = held && formatOf(object) === "sprite" ? await host.readImage(pictureId, "cut") : null;
  if (!held || !cut) return grip;
  if (!isSame || grip?.source !== "user") return host.pictures.run("detectGrip", cut, held);
  const scale = height ? (pngSize(cut)?.h ?? height) / height : 1;
  const scaled = (value: number) => round2(value * scale);
  return { ...grip, x: scaled(grip.x), y: scaled(grip.y), tipX: scaled(grip.tipX), tipY: scaled(grip.tipY) };
}

/** Why a prepared picture doesn't go into the design: the object is to be cut another way by now, or has another picture, … */
const STALE = fail("stale");
/** … or nothing has changed. */
const SAME = fail("same");

/**
 * Makes a stored picture the object's. The one before it is kept among its earlier ones. One that comes too late is put
 * there itself.
 */
export async function setObjectImage(host: ArtHost, id: string, picture: ImageRef, coming = ASKED_NOW): Promise<Done> {
  for (;;) {
    const { design } = host;
    const object = byId(design.board).get(id);
    if (!object) return fail(`no object with id ${id}`);
    const asset = await prepareAsset(host, object, picture);
    const before = object.image;
    const isSame = before?.id === picture.id;
    const grip = asset.sprite && (await gripFor(host, object, picture.id, { isSame, height: before?.sprite?.height }));
    const result = await host.edit((live) => {
      const now = byId(live.board).get(id);
      if (!now) return fail(`no object with id ${id}`);
      if (artKey(live, now) !== artKey(design, object)) return STALE;
      const { sprite, views, ...drawn } = picture;
      const patch = conceptPatch(now, { ...drawn, ...asset }, coming);
      return { type: "node.update", id, patch: { ...patch, ...(patch.image && grip && { grip }) } };
    });
    if (result === STALE) continue;
    return result.ok ? { ok: true } : result;
  }
}

/** The same with a picture that is paid for. */
export async function setDrawnImage(host: ArtHost, id: string, picture: ImageRef, coming: Coming): Promise<Done> {
  const result = await setObjectImage(host, id, picture, coming);
  return result.ok || byId(host.design.board).has(id) ? result : REMOVED_MEANWHILE;
}

/** What an edit sets to make a picture the object's. */
function conceptPatch(
  { image, versions }: BoardNode,
  picture: ImageRef,
  coming = ASKED_NOW,
): Pick<BoardNode, "versions"> & { image?: ImageRef } {
  if (isOutdone(picture, [image, ...versions], coming)) return { versions: kept(picture, versions, image) };
  return { image: picture, versions: kept(image, versions, picture) };
}

/** Cuts the object's picture anew, if it has one. Gives how many times as tall it is then. */
export async function recutConcept(host: ArtHost, id: string): Promise<number> {
  for (;;) {
    const { design } = host;
    const object = byId(design.board).get(id);
    const before = object?.image;
    if (!object || !before) return 1;
    const asset = await prepareAsset(host, object, before);
    const height = before.sprite?.height;
    const grip = asset.sprite && (await gripFor(host, object, before.id, { isSame: true, height }));
    const result = await host.edit((live) => {
      const now = byId(live.board).get(id);
      if (now?.image?.id !== before.id) return STALE; // its animations are to fit the new one
      if (artKey(live, now) !== artKey(design, object)) return STALE;
      const { sprite, views, ...drawn } = now.image;
      const isHeldAsBefore = isDeepStrictEqual(now.grip, object.grip); // one that the user has moved meanwhile stays
      const patch = { image: { ...drawn, ...asset }, ...(grip && isHeldAsBefore && { grip }) };
      return isDeepStrictEqual({ ...now, ...patch }, now) ? SAME : { type: "node.update", id, patch };
    });
    if (result === STALE) continue;
    if (!result.ok && result !== SAME) throw new Error(result.error);
    return (asset.sprite?.height ?? 1) / (height ?? asset.sprite?.height ?? 1);
  }
}
