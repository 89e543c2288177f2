import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { constants, inflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { findBrowser } from "./browser.ts";
import { clipsIn, decodeVideo } from "./video.ts";

const browser = findBrowser() as string;

/** Red, green and blue, a quarter of a second each. */
const clip = await readFile(join(import.meta.dirname, "testing", "three-colours.mp4"));

/** The strongest channel of a PNG's first pixel, which no row filter changes. */
function colour(png: Uint8Array): string | undefined {
  const data = Buffer.from(png);
  const start = data.indexOf("IDAT") + 4;
  const chunk = data.subarray(start, start + data.readUInt32BE(start - 8)); // there are more, so it ends early
  const pixels = inflateSync(chunk, { finishFlush: constants.Z_SYNC_FLUSH });
  const pixel = [...pixels.subarray(1, 4)];
  return ["red", "green", "blue"][pixel.indexOf(Math.max(...pixel))];
}

test.each([
  [4, ["red", "green", "blue"]],
  [8, ["red", "red", "green", "green", "blue", "blue"]],
  [0.5, ["blue"]], // the clip is shorter than one frame
])("at %s frames a second a clip gives the picture from the middle of each slot", async (rate, colours) => {
  expect((await decodeVideo(browser, clip, rate)).map(colour)).toEqual(colours);
});

test("a browser is asked whether it plays such clips before one is paid for", async () => {
  expect(await clipsIn(browser).canDecode()).toBe(true);
  await expect(clipsIn("/no/browser").canDecode()).rejects.toThrow();
});

test("what is no video, or takes too long, is refused", async () => {
  await expect(decodeVideo(browser, Buffer.from("not a clip"), 24)).rejects.toThrow("this video can't be decoded");
  await expect(decodeVideo(browser, clip, 1e6, 1000)).rejects.toThrow("this video can't be decoded");
  // That is no fault of the clip's, which is kept.
  await expect(decodeVideo("/no/browser", clip, 24)).rejects.toMatchObject({ code: expect.any(String) });
});
