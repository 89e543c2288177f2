import { slugKey } from "../../../shared/design/keys.ts";
import type { HeldUse } from "../../../shared/design/records/traits.ts";
import { detectGrip, gripAngle } from "../../../shared/pictures/grip.ts";
import type { Raster } from "../../../shared/pictures/raster.ts";
import { BLOB_BITS, BLOB47, blobAtlasCoord, TERRAIN_ATLAS } from "../../../shared/pictures/terrain-tiles.ts";
import { rigFacings, rigFor, scaleRig } from "../../../shared/rig/views.ts";
import { inPlainWords } from "../../games/files.ts";
import { decodePng, encodePng, thumbnail } from "../../imaging/files.ts";
import { fitTo } from "../../imaging/light/look.ts";
import { bevelRadius, lightMap } from "../../imaging/light/normal-map.ts";
import {
  LIGHT_TAKEN_OUT,
  type LightPlanes,
  neutralize,
  paintedLight,
  paintedSide,
} from "../../imaging/light/painted-light.ts";
import { ICON_SIDE, placeholderIcon } from "../../imaging/placeholder.ts";
import { resize, scaleImage } from "../../imaging/resize.ts";
import { rigJson } from "../../imaging/rig/rig-file.ts";
import type { Prints } from "../project/written.ts";
import { partPictures } from "./animation-runs.ts";
import { exportAnimations, type FramesRecord } from "./animation-sheet.ts";
import type { ArtOrder, Look } from "./art-order.ts";
import { Pictures } from "./pictures.ts";
import { type Exported, TracedFiles } from "./remembered.ts";
import { canvasTextureResource } from "./resource-text.ts";

/** What an object's files hold, as the rest of the studio needs to know it. */
export type ObjectArt = {
  /** Of its picture, in pixels. */
  width: number;
  height: number;
  /** It stands free, without the backdrop that it was drawn on. */
  cutout: boolean;
  /** By path in the game's folder, in the order in which they were written. */
  files: string[];
  lit?: string;
  grip?: { x: number; y: number; tipX: number; tipY: number; angle: number; use: HeldUse };
  terrain?: { atlas: string; tile: number };
  frames?: FramesRecord;
  rig?: { path: string; animations: string[]; sockets: string[]; plan: string; facings?: string[] };
};

/** An object's picture while its files are made. */
export type ObjectPicture = {
  order: ArtOrder;
  look: Look;
  files: TracedFiles;
  pictures: Pictures;
  /** The file that all follows from, and its pixels. */
  source: Uint8Array;
  painting: Raster;
  /** The same without its painted light. */
  still: Raster;
  /** The painted light that is taken out. */
  light: LightPlanes | null;
  /** Where it was painted from. */
  side: [x: number, y: number];
  /** How wide the rounded edges are, in pixels of the picture. */
  bevel: number;
};

/** Writes all files of one object. Its art is null when it has no picture. `kept` names the derived pictures it needs. */
export async function exportObject(
  order: ArtOrder,
  look: Look,
  last: Prints = {},
): Promise<Exported<{ art: ObjectArt | null; kept: string[] }>> {
  const files = new TracedFiles(order.game, last);
  const pictures = new Pictures(order.game, files);
  const share = look.target ? order.share : 0;
  const art = await objectArt({ ...order, share }, look, files, pictures).catch((error) => {
    throw new Error(inPlainWords(error), { cause: error }); // on its way to another thread only the words are left
  });
  return { files: await files.stamps(), prints: files.prints, result: { art, kept: [...pictures.used] } };
}

async function objectArt(
  order: ArtOrder,
  look: Look,
  files: TracedFiles,
  pictures: Pictures,
): Promise<ObjectArt | null> {
  const { image, key, format, isLit } = order;
  const cutOut = await pictures.stored(image.id, "cut");
  const source = cutOut ?? (await pictures.stored(image.id));
  if (!source) return null;
  const painting = await decodePng(source);

  const painted = isLit ? paintedLight(painting) : null;
  const light = order.isPixelArt ? null : painted;
  const unlit = () => neutralize(painting, light, LIGHT_TAKEN_OUT);
  const flat = light ? await pictures.derived(["unlit", source, `${LIGHT_TAKEN_OUT}`], unlit) : source;
  const still = light ? await decodePng(flat) : painting;
  const fitted = (picture: Raster) => fitTo(picture, look.target, order.share, still);
  const taste = [JSON.stringify(look), `${order.share}`];
  const shown = order.share > 0 ? await pictures.derived(["fit", flat, ...taste], () => fitted(still)) : flat;
  await files.write(`assets/${key}.png`, shown);

  const side = paintedSide(painted);
  const bevel = bevelRadius(order.height / still.height);
  const object = { order, look, files, pictures, source, painting, still, light, side, bevel };
  const art: Omit<ObjectArt, "files"> = {
    width: still.width,
    height: still.height,
    cutout: cutOut !== null && format === "sprite",
  };
  if (isLit) {
    const form = () => lightMap(painting, bevel, undefined, undefined, side);
    await files.write(`assets/${key}.normal.png`, await pictures.derived(["form", source, `${bevel}`], form));
    const texture = canvasTextureResource(`res://assets/${key}.png`, `res://assets/${key}.normal.png`);
    await files.write(`assets/${key}.lit.tres`, texture);
    art.lit = `res://assets/${key}.lit.tres`;
  }
  if (order.held && format === "sprite") {
    const grip = order.grip ?? (cutOut && detectGrip(painting, order.held));
    if (grip) {
      const { x, y, tipX, tipY } = grip;
      art.grip = { x, y, tipX, tipY, angle: gripAngle(grip), use: order.held };
    }
  }
  const atlas = order.atlas && (await pictures.stored(order.atlas.id, "terrain"));
  if (order.atlas && atlas) {
    const sheet = await decodePng(atlas);
    const from = ["fit-atlas", atlas, source, ...taste];
    await files.write(
      `assets/${key}.terrain.png`,
      order.share > 0 ? await pictures.derived(from, () => fitted(sheet)) : atlas,
    );
    await files.write(`assets/${key}.terrain.json`, spaced(terrainLayout(order.atlas.tile)));
    art.terrain = { atlas: `res://assets/${key}.terrain.png`, tile: order.atlas.tile };
  }
  if (cutOut && format === "sprite") {
    const frames = await exportAnimations(object);
    if (frames) art.frames = frames;
  }
  const rig = await exportRig(object);
  return { ...art, ...(rig && { rig }), files: files.written };
}

/** Long lists of numbers: indented by two, they would be mostly blanks. */
function spaced(value: unknown): string {
  return `${JSON.stringify(value, null, 1)}\n`;
}

/** Which tile of a terrain's atlas goes where, by the neighbours of the same ground. */
function terrainLayout(tile: number): object {
  const cellOf = (slot: number) => {
    const { x, y } = blobAtlasCoord(slot);
    return [x, y];
  };
  const cells = Object.fromEntries(BLOB47.map((mask, slot) => [mask, cellOf(slot)]));
  return { tile, columns: TERRAIN_ATLAS.columns, bits: BLOB_BITS, cells, interior: cellOf(BLOB47.length) };
}

/** A smooth body that moves by its rig brings its parts along, for the game to pose. Others have their moves as frames. */
async function exportRig({ order, files, pictures }: ObjectPicture): Promise<ObjectArt["rig"] | null> {
  const { rig, format, height, key } = order;
  if (!rig || format !== "sprite" || !order.isRigged || order.isPixelArt) return null;
  const texel = order.isPixelGame ? 1 : 2;
  const scaled = rig.height ? scaleRig(rig, height / rig.height) : rig;
  const facings = rigFacings(scaled);
  const paths = new Map<string, string>();
  const taken = new Set<string>();
  for (const facing of facings) {
    const side = rigFor(scaled, facing);
    for (const [name, picture] of await partPictures(side, pictures)) {
      const part = side.parts.find((one) => one.name === name);
      const h = Math.max(1, Math.round((part?.height ?? 1) * texel));
      const w = Math.max(1, Math.round((h * picture.width) / picture.height));
      const file = slugKey(facing === "side" ? name : `${facing}_${name}`, taken, "file"); // a side's leg may be a "down_leg"
      taken.add(file);
      const path = `assets/${key}_rig/${file}.png`;
      await files.write(path, await encodePng(resize(picture, w, h)));
      paths.set(`${facing} ${name}`, `res://${path}`);
    }
  }
  const path = `assets/${key}.rig.json`;
  await files.write(
    path,
    spaced(rigJson(scaled, height, texel, (part, facing) => paths.get(`${facing} ${part}`) ?? null)),
  );
  return {
    path: `res://${path}`,
    animations: rig.anims.map(({ name }) => name),
    sockets: rig.sockets.map(({ name }) => name),
    plan: rig.plan,
    ...(facings.length > 1 && { facings }),
  };
}

/** Draws a game's icon after a picture in its folder. Without one it is a plain shape. */
export async function exportIcon(
  game: string,
  picture: string | null,
  isPixelGame: boolean,
  last: Prints = {},
): Promise<Exported<true>> {
  const files = new TracedFiles(game, last);
  const hero = picture && (await files.read(picture));
  await files.write("icon.png", hero ? await iconOf(hero, isPixelGame) : await placeholderIcon());
  return { files: await files.stamps(), prints: files.prints, result: true };
}

async function iconOf(hero: Uint8Array, isPixelGame: boolean): Promise<Uint8Array> {
  const picture = isPixelGame ? await decodePng(hero) : null;
  const factor = picture ? Math.floor(ICON_SIDE / Math.max(picture.width, picture.height)) : 1;
  if (!picture || factor < 2) return thumbnail(hero, ICON_SIDE);
  return encodePng(scaleImage(picture, picture.width * factor, picture.height * factor, true));
}
