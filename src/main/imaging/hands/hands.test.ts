/*
 * Checks the hand code mostly from end to end: a drawn figure is rendered, cut out of its backdrop
 * and rid of its marker, and then single pixels or the hand's place are held against what the
 * drawing says. Drawings are 1000 units wide, so a factor such as 0.768 turns their units into
 * pixels of a 768 px picture. The last tests need no rendering: they use pictures made of a few
 * rectangles, or colours alone, so that their results can be worked out by hand.
 */
import { expect, test } from "vitest";
import { MARKER_COLOURS } from "../../../shared/design/node-facts.ts";
import { hexRgb, hue } from "../../../shared/pictures/colours.ts";
import type { Raster } from "../../../shared/pictures/raster.ts";
import { removeBackground } from "../cutout/background.ts";
import { isMarkerPixel } from "../cutout/pixels.ts";
import { resize, scaleImage } from "../resize.ts";
import { drawn, FIGURES, fisted, HERO_HAND, HOODED_HAND, hooded, MARKER, WHITE } from "../testing/drawn-pictures.ts";
import { fromRects } from "../testing/small-pictures.ts";
import { estimateHand, handFrames } from "./hand-frames.ts";
import { takeMarkerOut, withoutMarker } from "./marker.ts";
import { coloursNamedIn, markerClashes, markerColourFor, pickMarkerColour } from "./marker-colours.ts";

test.each(MARKER_COLOURS)("a hand marker in %s is found within 2 px, and leaves no trace", async (marker) => {
  const svg = FIGURES["hero with a marker"].replace(MARKER, marker);
  for (const backdrop of [undefined, WHITE]) {
    const { picture } = await drawn(svg, 768, backdrop);
    const { figure } = await drawn(FIGURES.hero, 768);
    const { raster, hand } = takeMarkerOut(removeBackground(picture, { marker }) as Raster, marker);
    const truth = { x: HERO_HAND.x * 0.768, y: HERO_HAND.y * 0.768 };
    // A hand that isn't found counts as 0, 0, so that the distance fails the test instead of an
    // exception.
    expect(Math.hypot((hand?.x ?? 0) - truth.x, (hand?.y ?? 0) - truth.y)).toBeLessThan(2);
    // Around the hand nothing differs from the same figure without a marker but by what noise does.
    let most = 0;
    // The square reaches 24 px to each side, to take in the soft edge that is painted over as well
    // as the dot.
    for (let y = Math.round(truth.y) - 24; y <= truth.y + 24; y++) {
      for (let x = Math.round(truth.x) - 24; x <= truth.x + 24; x++) {
        const at = (y * 768 + x) * 4;
        for (let c = 0; c < 3; c++) most = Math.max(most, Math.abs(raster.data[at + c]! - figure.data[at + c]!));
      }
    }
    expect(most).toBeLessThan(36);
  }
});

// Steel of #8a949e has a saturation of about 0.13. That is below the 0.3 of `isCloth`, so
// `hiddenHand` doesn't swap it for the face's colour as it would a dyed sleeve.
test.each([500, 700])(
  "steel gauntlets stay steel where the marker was, in front of a red tunic or beside it",
  async (x) => {
    const { picture } = await drawn(fisted({ x, arms: "#8a949e", marker: MARKER }), 512);
    const { raster } = takeMarkerOut(removeBackground(picture, { marker: MARKER }) as Raster, MARKER);
    const at = (Math.round(0.6 * 512) * 512 + Math.round(0.512 * x)) * 4;
    const off = [0x8a, 0x94, 0x9e].map((channel, c) => Math.abs(channel - raster.data[at + c]!));
    expect(Math.max(...off)).toBeLessThan(24);
  },
);

// The brown cloak has a hue of 28, a saturation of 0.57 and a value of 0.42, which `isHuman`
// accepts. Its colour alone can't rule out skin, so the other hand has to tell.
test.each([
  ["bare hands in a black cloak", "#25262f", "#e0b08c"],
  ["black gloves in a black cloak", "#25262f", "#1c1c24"],
  ["bare hands in a green cloak", "#2c4a34", "#e0b08c"],
  ["bare hands in a brown one, which could be skin", "#6a4a2e", "#e0b08c"],
  ["leather gloves on blue sleeves", "#3f6d98", "#6b4226"],
  ["black gloves on white sleeves", "#e8e8ec", "#1e1e24"],
])("a fist that its marker hides looks like the other one: %s", async (_, cloth, hands) => {
  const { picture } = await drawn(hooded(cloth, hands, MARKER), 768);
  const { raster } = takeMarkerOut(removeBackground(picture, { marker: MARKER }) as Raster, MARKER);
  const at = (Math.round(0.768 * HOODED_HAND.y) * 768 + Math.round(0.768 * HOODED_HAND.x)) * 4;
  const off = hexRgb(hands).map((channel, c) => Math.abs(channel - raster.data[at + c]!));
  expect(Math.max(...off)).toBeLessThan(12);
});

// Without another hand the sleeve is all that lies around the dot. Both sleeves are cloth to
// `isCloth`, with hues of 216 and 356 and saturations of 0.63 and 0.7, so they give way to the
// face's colour.
test.each([
  ["blue", "#2c4a78"],
  ["red", "#a03038"],
])("a fist that its marker hides is bare beside a %s sleeve, with the other hand out of sight", async (_, sleeve) => {
  for (const x of [500, 700]) {
    const { picture } = await drawn(fisted({ x, arms: sleeve, glove: "#f0c090", marker: MARKER }), 768);
    const { raster } = takeMarkerOut(removeBackground(picture, { marker: MARKER }) as Raster, MARKER);
    const at = (Math.round(0.6 * 768) * 768 + Math.round(0.768 * x)) * 4;
    const off = hexRgb("#f0c090").map((channel, c) => Math.abs(channel - raster.data[at + c]!));
    expect(Math.max(...off), `${x}`).toBeLessThan(24);
  }
});

test.each([64, 96, 128])(
  "pixel art of %i px keeps no trace to be seen of a marker that covers parts of its pixels",
  async (side) => {
    // Going down to 64, 96 or 128 px and up to 768 makes art pixels 12, 8 or 6 px wide. One that
    // the dot touches is tinted beyond the 4 px of `SOFT_EDGE`, and `mixedWithDot` has to find the
    // rest.
    const art = async (name: "hero" | "hero with a marker") => {
      const small = resize((await drawn(FIGURES[name], 1024)).picture, side, side);
      return removeBackground(scaleImage(small, 768, 768, true), { marker: MARKER }) as Raster;
    };
    const [hero, { raster }] = [await art("hero"), takeMarkerOut(await art("hero with a marker"), MARKER)];
    let most = 0;
    for (let y = Math.round(0.768 * HERO_HAND.y) - 30; y <= 0.768 * HERO_HAND.y + 30; y++) {
      for (let x = Math.round(0.768 * HERO_HAND.x) - 30; x <= 0.768 * HERO_HAND.x + 30; x++) {
        const at = (y * 768 + x) * 4;
        // Pure green has 255 and skin of #f0c090 has -48, so a share of 0.16, which `mixedWithDot`
        // still lets pass, adds about 48: just within the limit below.
        const greenness = ({ data }: Raster) => data[at + 1]! - data[at]!;
        // Pixels that are clear or half clear in the plain hero are left out, as their colour
        // hardly shows.
        if (hero.data[at + 3]! > 200) most = Math.max(most, greenness(raster) - greenness(hero));
      }
    }
    expect(most).toBeLessThan(55); // less than a sixth of the marker in a pixel looks like uneven paint
  },
);

test("a drawing is shown to a model again without its markers, in its own size", async () => {
  const { picture } = await drawn(FIGURES["hero with a marker"], 512);
  const clean = withoutMarker(picture, MARKER);
  const isGreen = (_: number, pixel: number) => isMarkerPixel(clean, pixel, hue(...hexRgb(MARKER)));
  // Every pixel counts here, even specks too small for `findMarker` to take for a dot.
  expect(Array.from({ length: 512 * 512 }, isGreen).includes(true)).toBe(false);
  expect([...clean.data.subarray(0, 4)]).toEqual([255, 0, 255, 255]);
});

test("specks and green clothes are no marker, and a marker beside the figure becomes clear", () => {
  const figure: [number, number, number, number, string] = [20, 0, 60, 100, "R"];
  const green = (x: number, y: number, side: number) => {
    const picture = fromRects(100, 100, figure);
    for (let row = y; row < y + side; row++) {
      for (let column = x; column < x + side; column++) picture.data.set([0, 255, 0, 255], (row * 100 + column) * 4);
    }
    return picture;
  };
  // The figure's box has 60 x 100 pixels, so a dot needs at least 0.0002 x 6000 = 1.2 of them, and
  // one is too few.
  expect(takeMarkerOut(green(50, 50, 1), MARKER).hand).toBeNull();
  // These 1600 pixels are more than the 300 that `MOST_AREA` allows in that box.
  expect(takeMarkerOut(green(30, 30, 40), MARKER).hand).toBeNull();
  // The box now grows to 72 x 100 and 36 pixels are within its limits. The figure ends 6 px away,
  // so the rings that `paintOut` looks at are clear and the dot is erased, not painted.
  const { raster, hand } = takeMarkerOut(green(86, 40, 6), MARKER);
  expect(hand).toEqual({ x: 89, y: 43 });
  expect(raster.data[(43 * 100 + 89) * 4 + 3]).toBe(0);
});

test("the marker's colour stands apart from the figure's", () => {
  // #30A040 has a hue of about 129: 9 from green, but 51 from cyan, just over `MARKER_GAP`. With
  // teal added no marker is clear. Yellow then wins with its 32 from `SKIN`, the widest gap left.
  const picks: [string[], string][] = [
    [[], "#00FF00"],
    [["not a colour"], "#00FF00"],
    [["#30A040"], "#00FFFF"],
    [["#30A040", "#20B0B0"], "#FFFF00"],
    [coloursNamedIn("A mossy golem", undefined, "with GOLDEN eyes and a goldfish"), "#00FFFF"],
  ];
  for (const [colours, marker] of picks) expect(pickMarkerColour(colours), colours.join()).toBe(marker);
  expect(coloursNamedIn("A goldfish in the forest")).toEqual([]);
  expect(markerClashes("#00ff00", ["#30A040"])).toBe(true);
  const green = fromRects(4, 4, [0, 0, 4, 4, "G"]);
  // A marker that doesn't clash is kept, but in upper case.
  expect([markerColourFor(green, "#00FF00"), markerColourFor(green, "#ff0000")]).toEqual(["#00FFFF", "#FF0000"]);
});

test("frames without a marker take their hand from those beside them", () => {
  // Columns 10 to 29 are filled, which puts the centre line at 19.5. The hand at 30, 20 is thus
  // 10.5 px across and 8 px down from the shoulder, an angle of 37.3 degrees.
  const cells = Array.from({ length: 6 }, () => fromRects(40, 40, [10, 0, 20, 40, "R"]));
  const found = [{ x: 10, y: 20 }, null, null, null, { x: 30, y: 20 }, null];
  const xs = (loop: boolean) => handFrames(cells, found, 0, { loop }).map(({ x }) => x);
  // Frame 1 is one step from the hand at 10 and three from that at 30, so it goes a quarter of the
  // way: 15. The last frame has none after it and repeats 30.
  expect(xs(false)).toEqual([10, 15, 20, 25, 30, 30]);
  // In a loop frame 0 follows the last one, which therefore lies halfway between 30 and 10.
  expect(xs(true)).toEqual([10, 15, 20, 25, 30, 20]);
  // The shoulder is in the middle, 12 px down.
  expect(handFrames(cells, found, 0)[4]).toEqual({ x: 30, y: 20, angle: 37.3, source: "marker" });

  const withArm = fromRects(40, 40, [10, 0, 10, 40, "R"], [20, 18, 12, 5, "R"]);
  // Hands are looked for in rows 12 to 25. The foremost column there is 31, filled in rows 18 to
  // 22, and the middle one of these is 20; the halves point to the pixel's centre.
  expect(estimateHand(withArm)).toEqual({ x: 31.5, y: 20.5 });
  // An empty cell has no outline to go by, so its hand is put in the middle of the cell.
  expect(handFrames([withArm, fromRects(40, 40)], [null, null], 0).map(({ x, source }) => [x, source])).toEqual([
    [31.5, "estimated"],
    [20, "estimated"],
  ]);
});
