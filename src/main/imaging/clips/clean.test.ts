/*
 * Checks how keyed film pictures are cleaned, first on tiny pictures whose pixels can be counted,
 * then on drawn figures. Those are laid on a backdrop, keyed with the figure as the guide, and
 * compared with the figure itself. Cropping the result to the full 512 square gives both pictures
 * the same pixel positions, which the comparisons rely on. The last test asks whether a film
 * starts from a given picture at all.
 */
import { expect, test } from "vitest";
import { alpha, blank, bounds, copyOf, type Raster } from "../../../shared/pictures/raster.ts";
import { drawn, FIGURES, KEY, laidOn, WHITE } from "../testing/drawn-pictures.ts";
import { fromRects, fromRows, toRows } from "../testing/small-pictures.ts";
import { dering, despill, dropSpecks, speckShare } from "./clean.ts";
import { cropPadded } from "./frames.ts";
import { startsFrom } from "./judge.ts";
import { keyFrame, keyingOf } from "./keying.ts";

test("specks go, but not the small parts that the figure has itself", () => {
  // The body has 1200 pixels, the green piece 64 (5.3% of it) and the blue one 16 (1.3%).
  const film = fromRects(60, 40, [0, 0, 30, 40, "R"], [40, 0, 8, 8, "G"], [50, 20, 4, 4, "B"]);
  const kept = (still: Raster) => {
    // The limit comes from the still. With the hand of 80 pixels it is half of 80 / 1200, so 40
    // pixels: green stays and blue goes. A body alone gives the usual tenth, 120 pixels, and both
    // go.
    const colours = new Set(toRows(clear(dropSpecks(film, speckShare(still)))).join(""));
    return ["R", "G", "B"].filter((colour) => colours.has(colour)).join("");
  };
  const body = fromRects(60, 40, [0, 0, 30, 40, "R"]);
  const withHand = fromRects(60, 40, [0, 0, 30, 40, "R"], [40, 0, 8, 10, "G"]); // 7% of the figure
  // These 4 pixels are less than 0.5% of the body, so they don't lower the limit.
  const withSpeck = fromRects(60, 40, [0, 0, 30, 40, "R"], [40, 0, 2, 2, "G"]);
  expect([body, withHand, withSpeck].map(kept)).toEqual(["R", "RG", "R"]);
});

/** Clear pixels keep their colour, which these letters have no name for. */
function clear(picture: Raster): Raster {
  const out = copyOf(picture);
  for (let at = 0; at < out.data.length; at += 4) if (out.data[at + 3] === 0) out.data.fill(0, at, at + 4);
  return out;
}

test("a green ring goes from a figure's edge, and thin green things stay green", () => {
  // The ring is one pixel wide. The strip is three wide, so none of it is deep enough to count as
  // an inside.
  const ring = fromRects(40, 40, [4, 4, 20, 20, "G"], [5, 5, 18, 18, "#"], [30, 4, 3, 30, "G"]);
  const green = (picture: Raster, x: number, y: number) => picture.data[(y * 40 + x) * 4 + 1];
  const out = dering(ring);
  // An edge loses its whole surplus of green, 160 - 70 = 90, as the body behind it has none. The
  // strip finds no inside within reach and keeps its 160.
  expect([green(out, 4, 12), green(out, 12, 4), green(out, 31, 12)]).toEqual([70, 70, 160]);
  // With every cell set, any colour counts as the figure's own.
  const own = new Uint8Array(32 ** 3).fill(1);
  expect(dering(ring, own)).toEqual(ring);
});

test("a pink cast goes, and other colours stay, also purple ones that are the figure's own", () => {
  const picture = fromRows("SG");
  // Without tints, red and blue drop by the whole cast, here down to the green value of 0. The
  // second pixel has more green than red or blue, so it has no cast to lose.
  expect([...despill(picture).data]).toEqual([0, 0, 0, 255, 60, 160, 70, 255]);
  expect(despill(picture, new Uint8Array(32 ** 3).fill(1))).toEqual(picture);
});

test("pale pink and lilac clothes keep their colour in a film on the key, and grey ones lose its light", async () => {
  const clothes = async (colour: string, cast = 0) => {
    const { figure } = await drawn(FIGURES.hero.replaceAll("#c8453c", colour), 512);
    const lit = copyOf(figure);
    for (let at = 0; at < lit.data.length; at += 4) {
      // Red and blue rise while green stays, as under magenta light.
      for (const c of [0, 2]) lit.data[at + c] = Math.min(255, lit.data[at + c]! + cast);
    }
    const film = laidOn(lit, KEY);
    const filmed = cropPadded(keyFrame(film, 0, keyingOf(film, figure))!, { x: 0, y: 0, w: 512, h: 512 });
    const at = (256 * 512 + 256) * 4;
    return Math.max(...[0, 1, 2].map((c) => Math.abs(figure.data[at + c]! - filmed.data[at + c]!)));
  };
  // Green lies 20 to 40 below the lesser of red and blue in these, well over LEAST_TINT, so
  // tintsOf counts them as the figure's own.
  for (const colour of ["#f0b8cc", "#f0a0c8", "#c0a0d0", "#806090"])
    expect(await clothes(colour), colour).toBeLessThan(9);
  expect(await clothes("#808080", 24)).toBeLessThan(9);
});

test("a shadow on the ground goes, and grey boots stay", async () => {
  const shadow = `<filter id="soft"><feGaussianBlur stdDeviation="14"/></filter>
    <ellipse cx="510" cy="925" rx="240" ry="24" opacity="0.3" filter="url(#soft)"/>`;
  const boots = `<path d="M370 840 H490 V935 H370 Z M520 840 H640 V935 H520 Z" fill="#b4b4b8"/>`;
  const cut = async (svg: string) => {
    const { figure } = await drawn(svg, 512);
    const film = (await drawn(shadow + svg, 512, WHITE)).picture;
    return { figure, filmed: cropPadded(keyFrame(film, 0, keyingOf(film, figure))!, { x: 0, y: 0, w: 512, h: 512 }) };
  };
  const hero = await cut(FIGURES.hero);
  const [truth, box] = [bounds(hero.figure, 127)!, bounds(hero.filmed, 127)!];
  // Shadow left beside the feet would widen the box.
  for (const side of ["x", "y", "w", "h"] as const) expect(Math.abs(box[side] - truth[side])).toBeLessThanOrEqual(3);
  const { filmed } = await cut(FIGURES.hero + boots);
  expect(alpha(filmed, 220, 455)).toBe(255);
});

test("a film that begins with someone else is known, on either ground", async () => {
  const figures = ["hero", "pink flower", "tree", "ghost"] as const;
  for (const backdrop of [WHITE, KEY]) {
    const pictures = await Promise.all(
      figures.map(async (name) => (await drawn(FIGURES[name], 256, backdrop)).picture),
    );
    const [hero, ...others] = pictures as [Raster, ...Raster[]];
    const filmed = laidOn(hero, backdrop, 9);
    expect(startsFrom(filmed, hero)).toBe(true);
    // The bare backdrop is among the others: a film without a figure doesn't start from the hero
    // either.
    for (const other of [...others, laidOn(blank(256, 256), backdrop)]) expect(startsFrom(other, hero)).toBe(false);
  }
});
