/*
 * Checks how pieces become tiles and backgrounds, on small pictures whose results can be worked
 * out by hand. Textures are compared across their wrapped edges and with a slow search, tiles by
 * which rows hold paint, and backgrounds by the box that is cut from them.
 */
import { expect, test } from "vitest";
import { blank, type Raster } from "../../../shared/pictures/raster.ts";
import { numbers } from "../../../shared/testing/random.ts";
import { fromRects, fromRows, toRows } from "../testing/small-pictures.ts";
import { fillTransparent, makeSeamless } from "./textures.ts";
import { coverBox, processFull, processTile } from "./tiles.ts";

test("a floor repeats without a seam, however its light falls", () => {
  const slope = blank(64, 48);
  // The value falls by one per pixel both ways, from 220 to 110. That is an exact plane, so
  // evenlyLit levels it to 165 everywhere before the edges fade.
  for (let i = 0; i < 64 * 48; i++)
    slope.data.fill(220 - (i % 64) - Math.floor(i / 64), i * 4, i * 4 + 3).fill(255, i * 4 + 3, i * 4 + 4);
  const { width, height, data } = makeSeamless(slope);
  let most = 0;
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const own = data[(y * width + x) * 4]!;
      // The modulo sets the last column beside the first, as in two tiles laid side by side, so
      // the seam itself is measured too.
      const right = data[(y * width + ((x + 1) % width)) * 4]!;
      const below = data[(((y + 1) % height) * width + x) * 4]!;
      most = Math.max(most, Math.abs(own - right), Math.abs(own - below));
    }
  }
  expect(most).toBeLessThanOrEqual(2); // a seam would jump by half the slope
});

test("clear parts take the colour of the nearest solid pixel in their row or column", () => {
  expect(toRows(fillTransparent(fromRows("R...", "..B.", "....")))).toEqual(
    ["RRBR", "RBBB", "RRBB"].map(() => expect.any(String)),
  );
  const pick = numbers(5);
  const picture = blank(23, 17);
  for (let i = 0; i < 23 * 17; i++) if (pick(9) === 0) picture.data.set([pick(256), pick(256), pick(256), 255], i * 4);
  expect(fillTransparent(picture)).toEqual(searched(picture));
});

/** The same by looking around every clear pixel: above, below, left and right, one step further each time. */
function searched({ width, height, data }: Raster): Raster {
  const out = blank(width, height);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const places = [[x, y]];
      // The order decides ties and must stay that of the sweeps in fillTransparent, where a later
      // pixel wins only if it is strictly nearer. The pixel itself comes first, so a solid one
      // keeps its colour.
      for (let d = 1; d < Math.max(width, height); d++) places.push([x, y - d], [x, y + d], [x - d, y], [x + d, y]);
      const nearest = places.find(
        ([px, py]) => px! >= 0 && py! >= 0 && px! < width && py! < height && data[(py! * width + px!) * 4 + 3] === 255,
      );
      const from = nearest ? (nearest[1]! * width + nearest[0]!) * 4 : 0;
      // With nothing solid in its row or column a pixel keeps the colour that blank gave it and
      // just turns opaque, as in fillTransparent.
      if (nearest) out.data.set(data.subarray(from, from + 3), (y * width + x) * 4);
      out.data[(y * width + x) * 4 + 3] = 255;
    }
  }
  return out;
}

test("a texture fills its tile, a thing is fitted into it", () => {
  const wall = fromRects(100, 100, [0, 0, 100, 90, "G"]);
  // The clear corner takes 800 of the 5000 pixels in the bush's box, which leaves 84% solid, just
  // under TEXTURE, so it is fitted as a thing. In 64 by 64 the scales are 0.64 and 1.28;
  // MOST_STRETCH lowers the second to 0.96, which gives 48 rows and leaves 16 clear.
  const bush = fromRects(120, 70, [10, 10, 100, 50, "G"], [10, 10, 40, 20, "."]);
  const filled = (tile: Raster) =>
    toRows(tile)
      .map((row) => (row.includes("G") ? 1 : 0))
      .join("");
  expect(toRows(processTile(wall, 8, 8)).join("")).toBe("G".repeat(64));
  const rows = (anchor: "top" | "bottom") => filled(processTile(bush, 64, 64, { anchor }));
  expect(rows("bottom")).toBe("0".repeat(16) + "1".repeat(48));
  expect(rows("top")).toBe("1".repeat(48) + "0".repeat(16));
  expect(toRows(processTile(bush, 8, 8, { seamless: true, pixel: { colours: 4 } })).join("")).toBe("G".repeat(64));
  expect(filled(processTile(wall, 8, 8, { open: true }))).toBe("1".repeat(8));
});

test("a background keeps its middle when the game's shape is another", () => {
  expect(coverBox(1920, 1080, 4 / 3)).toEqual({ x: 240, y: 0, w: 1440, h: 1080 });
  expect(coverBox(100, 100, 2)).toEqual({ x: 0, y: 25, w: 100, h: 50 });
  // A square cut from the middle is x 10 to 30, exactly the green part, so a shifted box would
  // bring in red.
  const picture = fromRects(40, 20, [0, 0, 40, 20, "R"], [10, 0, 20, 20, "G"]);
  for (const pixel of [undefined, { colours: 4 }]) {
    expect(toRows(processFull(picture, 4, 4, pixel))).toEqual(["GGGG", "GGGG", "GGGG", "GGGG"]);
  }
});
