import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openStage, type Stage } from "../../../../test/stage.ts";

let stage: Stage;
/** The pictures that the page has asked for. */
const asked: string[] = [];

/** Six frames of one pixel in two strips. Each is as bright as its place: 0, 40, 80 and so on. */
const SHEET = sharp(Buffer.from([0, 40, 80, 120, 160, 200].flatMap((bright) => [bright, bright, bright])), {
  raw: { width: 3, height: 2, channels: 3 },
});

beforeAll(async () => {
  stage = await openStage();
  const { page } = stage;
  const body = await SHEET.png().toBuffer();
  await page.setRequestInterception(true);
  page.on("request", (request) => {
    const [, file] = request.url().split("/game/light/images/");
    if (!file) return void request.continue();
    asked.push(file);
    if (file.startsWith("lost")) return void request.respond({ status: 404 });
    void request.respond({ contentType: "image/png", body });
  });
  await stage.show("kit/testing/sprite-stage.tsx");
});
afterAll(() => stage.close());

const sheet = (id: string, more = {}) => ({ id, frames: 6, frameWidth: 1, frameHeight: 1, ...more });
const walk = { id: "a_walk", name: "Walk", fps: 8, sheet: sheet("walk"), side: sheet("walk_side") };
const idle = { id: "a_idle", name: "idle, breathing", fps: 8, sheet: sheet("idle", { rev: "b2" }) };
const image = { id: "img", sprite: { width: 150, height: 90, rev: "c3" } };
const views = { side: { width: 80, height: 90 } };
const both = { image, animations: [walk, idle] };

test.each([
  ["standing still rather than walking", "painted", both, {}, "idle.sheet.png?v=1x1.b2"],
  ["what it does to the side", "painted", both, { facing: "side" }, "walk_side.sheet.png?v=1x1"],
  ["the animation that is asked for", "painted", both, { animationId: "a_walk" }, "walk.sheet.png?v=1x1"],
  ["a small picture as its thumbnail", "painted", both, { still: true }, "img.thumb.png?v=150x90.c3"],
  ["every pixel of pixel art", "pixel-16", both, { still: true }, "img.cut.png?v=150x90.c3"],
  [
    "its side, where that animation has none",
    "painted",
    { ...both, image: { ...image, views } },
    { animationId: "a_idle", facing: "side" },
    "img.side.png?v=80x90",
  ],
])("an object shows %s", async (_, preset, node, how, file) => {
  asked.length = 0;
  await stage.page.evaluate(`show(${JSON.stringify(preset)}, ${JSON.stringify(node)}, ${JSON.stringify(how)})`);
  await expect.poll(() => asked).toEqual([file]);
});

test("a lost picture is asked for ever more rarely, never out of sight, and at once when the user is back", async () => {
  const { page } = stage;
  await page.evaluate(`{
    const { setTimeout } = window;
    window.waits = [];
    window.realTimeout = setTimeout;
    window.setTimeout = (act, wait) => (wait < 3000 ? setTimeout(act, wait) : waits.push(act && wait) && (window.look = act));
    Object.defineProperty(document, "hidden", { configurable: true, get: () => window.isHidden === true });
  }`);
  asked.length = 0;
  await page.evaluate(`show("painted", ${JSON.stringify({ image: { id: "lost" } })}, { still: true })`);
  await page.waitForSelector("[data-lost]");
  for (const times of [2, 3]) {
    await page.evaluate("look()");
    await expect.poll(() => asked.length).toBe(times);
    await page.waitForNetworkIdle({ idleTime: 100 }); // a picture that is still on its way isn't asked for once more
  }
  await page.evaluate("isHidden = true; look()");
  expect(await page.evaluate("waits")).toEqual([3000, 3000, 6000, 12_000]);
  await page.evaluate(`isHidden = false; dispatchEvent(new Event("focus")); window.setTimeout = realTimeout`);
  await expect.poll(() => asked.length).toBe(4);
});

test("frames play in their order, over and over, wherever they stand in the sheet", async () => {
  const order = [0, 1, 5, 4, 1];
  const swing = { id: "a_swing", name: "Swing", fps: 20, sheet: sheet("swing", { order, video: true }) };
  const played = await stage.page.evaluate(`new Promise((done) => {
    const seen = [];
    const pen = CanvasRenderingContext2D.prototype;
    const { drawImage } = pen;
    pen.drawImage = function (...picture) {
      drawImage.apply(this, picture);
      seen.push(this.getImageData(0, 0, 1, 1).data[0] / 40);
      if (seen.length === 10) done(seen);
    };
    show("painted", ${JSON.stringify({ animations: [swing] })}, {});
  })`);
  expect(played).toEqual([...order, ...order]);
});

test("a frame is held as long as in the game", async () => {
  const bow = { id: "a_bow", name: "bow", fps: 20, holds: [3, 1, 1, 0.5, 1, 1], frames: 6, sheet: sheet("bow") };
  const waited = await stage.page.evaluate(`new Promise((done) => {
    const { setTimeout } = window;
    const waits = [];
    window.setTimeout = (act, wait) => {
      if (waits.push(wait) === 6) done(waits);
      return setTimeout(act, wait);
    };
    show("painted", ${JSON.stringify({ animations: [bow] })}, {});
  })`);
  expect(waited).toEqual([150, 50, 50, 25, 50, 50]);
});
