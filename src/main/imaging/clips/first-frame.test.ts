import { mkdir, writeFile } from "node:fs/promises";
import sharp from "sharp";
import { expect, test } from "vitest";
import { bounds } from "../../../shared/pictures/raster.ts";
import { removeBackground } from "../cutout/background.ts";
import { decodePng } from "../files.ts";
import { characterPicture, drawnFigures, firstFrame } from "./first-frame.ts";

const svg = (width: number, height: number, inside: string) =>
  sharp(Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${inside}</svg>`))
    .png()
    .toBuffer();
const ghost = (colour: string, sleeve = colour) =>
  svg(
    200,
    400,
    `<path d="M0 400V100a100 100 0 0 1 200 0V400Z" fill="${colour}"/><circle cx="140" cy="110" r="14"/>
    <rect y="200" width="40" height="100" fill="${sleeve}"/>`,
  );

test.each([
  ["a green figure on white", "#3a8a5a", undefined, "white"],
  ["a white one, which would be lost there, on magenta", "#fdfdfd", undefined, "magenta"],
  ["one with a white sleeve on magenta", "#3a8a5a", "#ffffff", "magenta"],
  ["one with a white sleeve that is itself magenta on white", "#ff10ff", "#ffffff", "white"],
])("a film begins with %s", async (_, colour, sleeve, backdrop) => {
  const frame = await firstFrame(await ghost(colour, sleeve));
  await mkdir("test/.artifacts", { recursive: true });
  await writeFile(`test/.artifacts/first-frame-${colour.slice(1)}-${backdrop}.png`, frame.png); // to look at
  expect(frame.backdrop).toBe(backdrop);
  const picture = await decodePng(frame.png);
  expect(picture).toMatchObject({ width: 1280, height: 720 });
  const box = bounds(removeBackground(picture) ?? picture);
  expect(box).toMatchObject({ h: expect.closeTo(446, -1), w: expect.closeTo(223, -1) });
  expect((box?.y ?? 0) + (box?.h ?? 0)).toBeCloseTo(634, -1);
});

test("the views of a drawing are taken as large as they were drawn, without their markers", async () => {
  const figure = (x: number) =>
    `<rect x="${x}" y="40" width="120" height="300" fill="#345a8c"/><rect x="${x + 80}" y="180" width="30" height="30" fill="#00ff00"/>`;
  const png = await svg(800, 400, `<rect width="800" height="400" fill="#f0f"/>${[60, 340, 620].map(figure).join("")}`);
  const figures = (await drawnFigures(png, { views: true, marker: "#00FF00" })) ?? [];
  const sizes = await Promise.all(figures.map(decodePng));
  expect(sizes.map(({ width, height }) => [width, height])).toEqual(Array(3).fill([120, 300]));
  const greens = sizes.map(({ data }) => data.filter((value, at) => at % 4 === 1 && value > 200).length);
  expect(greens).toEqual([0, 0, 0]);
  expect(await drawnFigures(png, { marker: "#00FF00" })).toHaveLength(1);
  expect(await drawnFigures(await svg(80, 40, `<rect width="80" height="40" fill="#f0f"/>`), {})).toBeNull();
});

test.each([
  ["pixel art, by whole blocks", 40, true, 360],
  ["small, smoothly", 100, false, 360],
  ["large, as it is", 500, false, 500],
])("a figure that is to follow moves is sent %s", async (_, height, isPixelArt, sent) => {
  const figure = await svg(20, height, `<rect width="20" height="${height}" fill="#345a8c"/>`);
  const picture = await decodePng(await characterPicture(figure, isPixelArt));
  expect(picture.height).toBe(sent + 2 * Math.round(sent / 10));
  expect(bounds(picture)?.h).toBe(sent);
});
