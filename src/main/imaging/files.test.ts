import sharp from "sharp";
import { expect, test } from "vitest";
import { decodePng, encodePng, modelPicture, thumbnail } from "./files.ts";
import { fromRows } from "./testing/small-pictures.ts";

test("a picture comes back from its file as it was, and other bytes are refused", async () => {
  const picture = fromRows("R.W", "BGK");
  expect(await decodePng(await encodePng(picture))).toEqual(picture);
  const grey = await sharp(Buffer.from([9, 200]), { raw: { width: 2, height: 1, channels: 1 } })
    .png()
    .toBuffer();
  expect([...(await decodePng(grey)).data]).toEqual([9, 9, 9, 255, 200, 200, 200, 255]);
  const jpeg = await sharp(grey).jpeg().toBuffer();
  for (const bytes of [jpeg, Buffer.from("no picture"), new Uint8Array()]) {
    await expect(decodePng(bytes)).rejects.toThrow("this is not a PNG picture");
  }
});

test("a thumbnail is never larger than its picture", async () => {
  const png = await sharp({ create: { width: 40, height: 20, channels: 4, background: "red" } })
    .png()
    .toBuffer();
  expect(await decodePng(await thumbnail(png, 20))).toMatchObject({ width: 20, height: 10 });
  expect(await decodePng(await thumbnail(png, 256))).toMatchObject({ width: 40, height: 20 });
});

test("a model is shown small pixel art enlarged, and a heavy picture as JPEG on grey", async () => {
  const sizeOf = async (width: number, height: number, options?: { pixel?: boolean; max?: number }) => {
    const png = await sharp({ create: { width, height, channels: 4, background: "red" } })
      .png()
      .toBuffer();
    const { data, mimeType } = await modelPicture(png, options);
    expect(mimeType).toBe("image/png");
    const sent = await decodePng(Buffer.from(data, "base64"));
    return [sent.width, sent.height];
  };
  expect(await sizeOf(64, 64, { pixel: true })).toEqual([192, 192]);
  expect(await sizeOf(20, 10, { pixel: true })).toEqual([160, 80]);
  expect(await sizeOf(64, 64)).toEqual([64, 64]);
  expect(await sizeOf(2000, 1000)).toEqual([1280, 640]);

  const noise = { type: "gaussian" as const, mean: 128, sigma: 60 };
  const heavy = sharp({ create: { width: 1000, height: 1000, channels: 3, background: "red", noise } });
  const clearCorner = {
    input: Buffer.alloc(4 * 400 * 400, 255),
    raw: { width: 400, height: 400, channels: 4 as const },
  };
  const png = await heavy
    .ensureAlpha()
    .composite([{ ...clearCorner, left: 0, top: 0, blend: "dest-out" }])
    .png()
    .toBuffer();
  const { data, mimeType } = await modelPicture(png);
  expect(mimeType).toBe("image/jpeg");
  const [red] = await sharp(Buffer.from(data, "base64"))
    .extract({ left: 50, top: 50, width: 1, height: 1 })
    .raw()
    .toBuffer();
  expect(red).toBeGreaterThan(120);
  expect(red).toBeLessThan(136);
});
