import type { Sharp } from "sharp";
import type { Raster } from "../../shared/pictures/raster.ts";
import { sharp } from "./sharp.ts";

const PNG_START = [137, 80, 78, 71, 13, 10, 26, 10];

/** Reads a PNG of any kind, as eight bits a channel. Fails on bytes that are none. */
export async function decodePng(png: Uint8Array): Promise<Raster> {
  if (PNG_START.some((byte, i) => png[i] !== byte)) throw new Error("this is not a PNG picture");
  const { data, info } = await sharp(png).ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  return { width: info.width, height: info.height, data: plainBytes(data) };
}

/** A lower level (1 to 9) is written faster and larger: for what is read again at once. */
export async function encodePng({ width, height, data }: Raster, compressionLevel = 6): Promise<Uint8Array> {
  const picture = sharp(data, { raw: { width, height, channels: 4 } });
  return plainBytes(await picture.png({ compressionLevel }).toBuffer());
}

/** A PNG whose longer side is at most `max`. It is never enlarged. */
export async function thumbnail(png: Uint8Array, max: number): Promise<Uint8Array> {
  return plainBytes(await within(sharp(png), max).png().toBuffer());
}

function within(picture: Sharp, max: number): Sharp {
  return picture.resize(max, max, { fit: "inside", withoutEnlargement: true });
}

/** A Buffer comes out of another thread as plain bytes, and would answer `toString("base64")` otherwise there. */
function plainBytes({ buffer, byteOffset, byteLength }: Buffer): Uint8Array {
  return new Uint8Array(buffer, byteOffset, byteLength);
}

/** What people's pictures and the image models' come as. An SVG is no picture but a program that draws one. */
const FORMATS = new Set(["png", "jpeg", "webp", "gif", "heif", "tiff"]);

/** Reads a picture of any kind, the right way up. */
async function anyPicture(bytes: Uint8Array): Promise<Sharp> {
  const { format } = await sharp(bytes).metadata();
  if (!FORMATS.has(format)) throw new Error(`no format for pictures: ${format}`);
  return sharp(bytes).autoOrient().toColourspace("srgb");
}

const STORED_SIDE = 2048;

/** The longer side of the small pictures that lists show. */
export const THUMB = 320;

/** A picture of any kind as a game keeps it, and the small one that lists show. Fails with a sentence for the user. */
export async function storedPicture(bytes: Uint8Array, thumb = THUMB): Promise<{ png: Uint8Array; thumb: Uint8Array }> {
  try {
    const picture = within(await anyPicture(bytes), STORED_SIDE).ensureAlpha();
    const png = plainBytes(await picture.png().toBuffer());
    return { png, thumb: await thumbnail(png, thumb) };
  } catch (error) {
    throw new Error("that file isn't an image this app can read", { cause: error });
  }
}

/** Whether all of a picture can be read, whatever its kind. */
export async function isPicture(bytes: Uint8Array): Promise<boolean> {
  const read = async () =>
    within(await anyPicture(bytes), 16)
      .raw()
      .toBuffer();
  return read().then(
    () => true,
    () => false,
  );
}

/** Whether there is nothing to see in a picture: all of it is transparent. */
export async function isBlank(bytes: Uint8Array): Promise<boolean> {
  const picture = await anyPicture(bytes).catch(() => null); // why it can't be read is said where it is stored
  const stats = await picture?.stats().catch(() => null);
  return stats?.isOpaque === false && stats.channels.at(-1)?.max === 0;
}

/** A picture as it goes along with a request to an image model: a JPEG whose longer side is at most `max`. */
export async function referencePicture(bytes: Uint8Array, max = 1024): Promise<Uint8Array> {
  const picture = within(await anyPicture(bytes), max).flatten({ background: MID_GREY });
  return plainBytes(await picture.jpeg({ quality: 90 }).toBuffer());
}

/** A picture as it is handed to an AI model. */
export type ModelPicture = { data: string; mimeType: "image/png" | "image/jpeg" };

type ModelPictureOptions = {
  /** Pixel art, which grows pixel by pixel until a model can see something in it. */
  pixel?: boolean;
  /** The longest side. */
  max?: number;
};

/** A larger PNG is sent as JPEG. */
const PNG_LIMIT = 700_000;
const SMALLEST_SIDE = 192;
const MID_GREY = "#808080";

/** A PNG or a photo, fitted for a model. */
export async function modelPicture(png: Uint8Array, options: ModelPictureOptions = {}): Promise<ModelPicture> {
  const { pixel = false, max = 1280 } = options;
  let picture = sharp(png);
  const { width, height, format } = await picture.metadata();
  if (format === "jpeg") {
    const photo = await within(picture, max).jpeg({ quality: 85 }).toBuffer();
    return { data: photo.toString("base64"), mimeType: "image/jpeg" };
  }
  const factor = Math.min(8, Math.floor(SMALLEST_SIDE / Math.max(width, height)));
  if (pixel && factor > 1) {
    // By itself, since one pass can't first grow and then shrink a picture.
    picture = sharp(
      await picture
        .resize(width * factor, height * factor, { kernel: "nearest" })
        .png()
        .toBuffer(),
    );
  }
  const fitted = await within(picture, max).png().toBuffer();
  if (fitted.length < PNG_LIMIT) return { data: fitted.toString("base64"), mimeType: "image/png" };
  // JPEG has no alpha: clear parts would turn black, and a dark figure's outline be lost in them.
  const jpeg = await sharp(fitted).flatten({ background: MID_GREY }).jpeg({ quality: 88 }).toBuffer();
  return { data: jpeg.toString("base64"), mimeType: "image/jpeg" };
}
