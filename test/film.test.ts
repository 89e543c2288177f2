/*
 * Films a drawn figure with the functions of film.ts, decodes the clips to pictures again and cuts
 * those into animation sheets. Nothing between is faked, so the encoding, the decoding and the
 * cutting have to agree on frame rate and frame numbers. One clip comes from a prompt, the other
 * from a plan whose ranges also say where to cut.
 */
import sharp from "sharp";
import { expect, test } from "vitest";
import { findBrowser } from "../src/main/desktop/browser.ts";
import { decodeVideo } from "../src/main/desktop/video.ts";
import { cutClipParts, type WantedClip } from "../src/main/imaging/clips/run.ts";
import { filmFrom, filmMoves } from "./film.ts";

/** Someone in a coat, 360 pixels tall. */
const FIGURE = `<rect x="60" y="110" width="80" height="250" rx="24" fill="#3a8a5a"/><circle cx="100" cy="60" r="56" fill="#d8a070"/>`;

const addressOf = async (svg: string) =>
  `data:image/png;base64,${(await sharp(Buffer.from(svg)).png().toBuffer()).toString("base64")}`;
const decoded = async (clip: Buffer) => decodeVideo(findBrowser() ?? "", clip, 24);

// The group is moved so that the figure stands in the middle with its feet at y = 274 + 360 = 634,
// close to the ground line of film.ts.
test("the stand-in's films can be cut into animations, one from a prompt and one from moves", async () => {
  const first = `<svg xmlns="http://www.w3.org/2000/svg" width="1280" height="720"><rect width="100%" height="100%" fill="#fff"/><g transform="translate(540 274)">${FIGURE}</g></svg>`;
  const pngs = await decoded(await filmFrom(await addressOf(first), "She walks on the spot", 4));
  const walk: WantedClip = { part: 0, how: "cycle", cycleSeconds: 0.9, height: 180, loop: true };
  const [walked] = await cutClipParts({ pngs, wanted: [walk] });
  // One cycle of 0.9 s at 24 frames a second is 21.6 frames. With a precision of -1 a sheet passes
  // when it is less than 5 frames away from 22.
  expect(walked?.made).toMatchObject({ moves: true, sheet: { frames: expect.closeTo(22, -1) } });

  const figure = `<svg xmlns="http://www.w3.org/2000/svg" width="200" height="360">${FIGURE}</svg>`;
  const characters = await Promise.all([figure, figure].map(addressOf));
  const { plan, clip } = filmMoves(["walk", "jump"], characters);
  const jump = plan.segments[1] as (typeof plan.segments)[0];
  // Both parts are the same jump, seen once for each of the two characters side by side.
  const wanted = [0, 1].map((part) => ({ ...walk, part, how: "through" as const, loop: false, range: jump }));
  const guided = await cutClipParts({ pngs: await decoded(await clip), parts: 2, guide: plan, wanted });
  expect(guided.map(({ range, made }) => [range, made?.moves])).toEqual(
    Array(2).fill([{ start: jump.start, end: jump.end }, true]),
  );
});
