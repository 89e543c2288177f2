/*
 * Checks on tiny striped pictures when a part's colour is turned towards the reference's and when
 * it must stay. The table compares shift, colour and untouched input, and the last test covers the
 * hue histogram's wrap at red and its minimum of pixels.
 */
import { expect, test } from "vitest";
import { blank, copyOf, type Raster } from "../../../shared/pictures/raster.ts";
import { fromRows } from "../testing/small-pictures.ts";
import { mainHues, matchColours } from "./match-colours.ts";

/** A picture in some colours, given as hexadecimal digits, in stripes of so many pixels. */
function striped(...stripes: [string, number][]): Raster {
  const count = stripes.reduce((sum, [, pixels]) => sum + pixels, 0);
  const out = blank(count, 1);
  out.data.set(
    stripes.flatMap(([colour, pixels]) =>
      Array.from({ length: pixels }, () => [...Buffer.from(`${colour}ff`, "hex")]).flat(),
    ),
  );
  return out;
}

const colourOf = ({ data }: Raster, pixel = 0) => Buffer.from(data.subarray(pixel * 4, pixel * 4 + 3)).toString("hex");

// Violet 7040c0 has hue 262.5, in the bin centred on 265, and blue 4060c0 has 225, hence -40. The
// red bag's 7% is below the 8% of a main hue, but above the 1% that lets it stay.
test.each<[string, Raster, Raster, number, string]>([
  [
    "blue trousers drawn in violet turn blue",
    striped(["7040c0", 90], ["101010", 10]),
    striped(["4060c0", 100]),
    -40,
    "4060c0",
  ],
  ["what is nearly right stays", striped(["4060c0", 100]), striped(["4068c0", 100]), 0, "4060c0"],
  ["greys stay", striped(["808080", 100]), striped(["4060c0", 100]), 0, "808080"],
  [
    "a small red bag of a hero in blue stays red",
    striped(["c03030", 100]),
    striped(["3050c0", 930], ["c03030", 70]),
    0,
    "c03030",
  ],
])("%s", (_, part, reference, shifted, colour) => {
  const before = copyOf(part);
  const matched = matchColours(part, reference);
  expect(Math.abs(matched.shifted - shifted)).toBeLessThanOrEqual(10);
  const [own, wanted] = [colourOf(matched.raster), colour].map((hex) => [...Buffer.from(hex, "hex")]);
  expect(Math.max(...own!.map((channel, c) => Math.abs(channel - wanted![c]!)))).toBeLessThan(16);
  // An unshifted part comes back as the same object. Otherwise pixel 95, in the dark stripe after
  // the first 90, must keep its grey.
  if (shifted === 0) expect(matched.raster).toBe(part);
  else expect(colourOf(matched.raster, 95)).toBe("101010");
  expect(part).toEqual(before);
});

test("hues meet across red, and few pixels have none", () => {
  // These reds lie just either side of 0 degrees, in the last and first bins. Each counts the
  // other as its neighbour, so the weight is 1 and either centre may come first.
  const [peak] = mainHues(striped(["c03034", 50], ["c03430", 50]));
  expect([5, 355]).toContain(peak!.hue);
  expect(peak!.weight).toBe(1);
  expect(mainHues(fromRows("R".repeat(19)))).toEqual([]);
});
