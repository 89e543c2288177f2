import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { constants, inflateSync } from "node:zlib";
import { expect, test, vi } from "vitest";
import { findBrowser } from "./browser.ts";
import { clipsIn, decodeVideo, PLAYER_ENDED } from "./video.ts";

const browser = findBrowser() as string;

/** Red, green and blue, a quarter of a second each. */
const threeColours = (kind: "mp4" | "webm") => readFile(join(import.meta.dirname, "testing", `three-colours.${kind}`));
const clip = await threeColours("mp4");

/** The one channel of a PNG's first pixel that is strong. No row filter changes that pixel. */
function colour(png: Uint8Array): string | undefined {
  const data = Buffer.from(png);
  const start = data.indexOf("IDAT") + 4;
  const chunk = data.subarray(start, start + data.readUInt32BE(start - 8)); // there are more, so it ends early
  const pixels = inflateSync(chunk, { finishFlush: constants.Z_SYNC_FLUSH });
  const pixel = [...pixels.subarray(1, 4)];
  const isPure = pixel.filter((channel) => channel > 8).length === 1; // it isn't where colours are misread
  return isPure ? ["red", "green", "blue"][pixel.indexOf(Math.max(...pixel))] : pixel.join();
}

test.each([
  [4, ["red", "green", "blue"]],
  [8, ["red", "red", "green", "green", "blue", "blue"]],
  [2, ["green"]], // which begins at that very moment
  [0.5, ["blue"]], // the clip is shorter than one frame
])("at %s frames a second a clip gives the picture from the middle of each slot", async (rate, colours) => {
  const warned = vi.spyOn(console, "warn");
  expect((await decodeVideo(browser, clip, rate)).map(colour)).toEqual(colours);
  expect(warned).not.toHaveBeenCalled(); // as it is where all frames have to be sought, which takes far longer
});

test("a clip that can only be played gives its frames, too", async () => {
  const warned = vi.spyOn(console, "warn").mockReturnValue();
  expect((await decodeVideo(browser, await threeColours("webm"), 4)).map(colour)).toEqual(["red", "green", "blue"]);
  expect(warned).toHaveBeenCalledOnce();
});

test("a browser is asked whether it plays such clips before one is paid for", async () => {
  expect(await clipsIn(browser).canDecode()).toBe(true);
  await expect(clipsIn("/no/browser").canDecode()).rejects.toThrow();
});

test("what is no video, or takes too long, is refused", async () => {
  const message = "this video can't be decoded";
  const noClip = decodeVideo(browser, Buffer.from("not a clip"), 24);
  await expect(noClip.catch(({ code }) => code)).resolves.toBeUndefined();
  await expect(noClip).rejects.toThrow(message);
  await expect(decodeVideo(browser, clip, 1e6, 1000)).rejects.toMatchObject({ message, code: PLAYER_ENDED });
  // That is no fault of the clip's, which is kept.
  await expect(decodeVideo("/no/browser", clip, 24)).rejects.toMatchObject({ code: expect.any(String) });
});
