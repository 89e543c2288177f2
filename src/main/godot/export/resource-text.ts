/** The engine's resources that the studio writes itself, as text. */
import { configFile, float, type GodotValue, gd, number, serialize } from "../project/values.ts";

type Region = { x: number; y: number; w: number; h: number };

/** A frame sheet's picture, and its normal map when the game lights it. */
export type SheetPicture = { path: string; normal?: string };

export type SpriteAnimation = {
  name: string;
  fps: number;
  loop: boolean;
  /** In the order in which they play. `sheet` is the picture's place in the list, the first when it isn't said. */
  frames: readonly (Region & { sheet?: number })[];
  /** How long each frame is shown, as a multiple of its time. */
  durations?: readonly (number | undefined)[];
};

/** Where something is in every frame: x, y and an angle. */
export function packedVector3(triples: readonly (readonly [number, number, number])[]): GodotValue {
  return gd.raw(`PackedVector3Array(${triples.flat().map(packedNumber).join(", ")})`);
}

export function packedFloat32(numbers: readonly number[]): GodotValue {
  return gd.raw(`PackedFloat32Array(${numbers.map(packedNumber).join(", ")})`);
}

function packedNumber(value: number): string {
  return number(value, 3);
}

/**
 * All animations of an object. Their frames are parts of one picture, or of several, since graphics cards take none of any
 * size. What game code reads of them beside the frames is metadata.
 */
export function spriteFramesResource(
  sheets: readonly SheetPicture[],
  animations: readonly SpriteAnimation[],
  metadata: Readonly<Record<string, GodotValue>> = {},
): string {
  if (animations.length === 0) throw new Error("SpriteFrames needs at least one animation");
  const pictures = sheets.map(sheetBlocks);
  const atlases: string[] = [];
  const records = animations.map(({ name, fps, loop, frames, durations = [] }) => {
    if (!/^[\w\- ]+$/.test(name)) throw new Error(`invalid animation name "${name}"`);
    const shown = frames.map(({ x, y, w, h, sheet = 0 }, step) => {
      const id = `AtlasTexture_${atlases.length + 1}`;
      const region = serialize(gd.rect2(x, y, w, h));
      atlases.push(
        `[sub_resource type="AtlasTexture" id="${id}"]\natlas = ${pictures[sheet]?.atlas}\nregion = ${region}`,
      );
      const duration = durations[step];
      const isHeld = duration !== undefined && Number.isFinite(duration) && duration > 0;
      return block({ duration: float(isHeld ? duration : 1, 4), texture: serialize(gd.sub(id)) });
    });
    return block({ frames: `[${shown.join(", ")}]`, loop: `${loop}`, name: `&"${name}"`, speed: float(fps, 4) });
  });
  const extra = Object.entries(metadata).map(([key, value]) => {
    if (!/^[A-Za-z_]\w*$/.test(key)) throw new Error(`invalid metadata key "${key}"`);
    return `metadata/${key} = ${serialize(value)}`;
  });
  const resources = [
    ...pictures.flatMap(({ outside }) => outside),
    ...pictures.flatMap(({ inside }) => inside),
    ...atlases,
  ];
  return resourceFile("SpriteFrames", resources, [`animations = [${records.join(", ")}]`, ...extra]);
}

/** The first sheet's resources have plain names, so that an object with one sheet reads as if written by hand. */
function sheetBlocks(
  { path, normal }: SheetPicture,
  place: number,
): { outside: string[]; inside: string[]; atlas: string } {
  const [picture, map] = [`${2 * place + 1}_sheet`, `${2 * place + 2}_normal`];
  if (normal === undefined) {
    return { outside: [texture(path, picture)], inside: [], atlas: serialize(gd.ext(picture)) };
  }
  const lit = place === 0 ? "CanvasTexture_lit" : `CanvasTexture_lit_${place + 1}`;
  return {
    outside: [texture(path, picture), texture(normal, map)],
    inside: [[`[sub_resource type="CanvasTexture" id="${lit}"]`, ...litTexture(picture, map)].join("\n")],
    atlas: serialize(gd.sub(lit)),
  };
}

/** A picture with its normal map, which 2D lights shade. */
export function canvasTextureResource(picture: string, normal: string): string {
  const textures = [texture(picture, "1_diffuse"), texture(normal, "2_normal")];
  return resourceFile("CanvasTexture", textures, litTexture("1_diffuse", "2_normal"));
}

function litTexture(picture: string, normal: string): string[] {
  return [`diffuse_texture = ${serialize(gd.ext(picture))}`, `normal_texture = ${serialize(gd.ext(normal))}`];
}

function texture(path: string, id: string): string {
  return `[ext_resource type="Texture2D" path="${path}" id="${id}"]`;
}

function resourceFile(type: string, resources: readonly string[], lines: readonly string[]): string {
  const head = `[gd_resource type="${type}" load_steps=${resources.length + 1} format=3]`;
  return `${[head, ...resources, ["[resource]", ...lines].join("\n")].join("\n\n")}\n`;
}

/** A record whose values are texts already. */
function block(fields: Readonly<Record<string, string>>): string {
  const lines = Object.entries(fields).map(([name, value]) => `"${name}": ${value}`);
  return `{\n${lines.join(",\n")}\n}`;
}

const LOSSY = new Map<string, GodotValue>([
  ["compress/mode", 1],
  ["compress/lossy_quality", 0.85],
]);

/**
 * The import settings of a frame sheet, or null when they can stay. Smooth frames are kept with a little loss, since they
 * would make a game large; in pixel art it would be seen, so what was set for smooth frames is taken back there.
 */
export function framesImport(settings: string | null, isPixelGame: boolean): string | null {
  const remap = new Map([
    ["importer", "texture"],
    ["type", "CompressedTexture2D"],
  ]);
  const params = new Map([...LOSSY, ["mipmaps/generate", false]]);
  if (settings === null) {
    return isPixelGame
      ? null
      : configFile([
          { name: "remap", values: remap },
          { name: "params", values: params },
        ]);
  }
  const lossy = [...LOSSY].reduce(
    (text, [name, value]) => text.replace(new RegExp(`^${name}=.*$`, "m"), `${name}=${value}`),
    settings,
  );
  if (!isPixelGame) return lossy === settings ? null : lossy;
  return lossy === settings ? settings.replace(/^compress\/mode=1$/m, "compress/mode=0") : null;
}
