/*
 * Runs cutTile on SVG drawings laid over one plain ground colour. Where the ground belongs to the
 * tile, the very same picture object must come back; where it is a backdrop, the solid share must
 * match that of the figure alone, or the corner pixel must be clear. Many shapes lie close to the
 * limits in hasOwnGround, so changing one there can flip a case here.
 */
import { expect, test } from "vitest";
import { hexRgb } from "../../../shared/pictures/colours.ts";
import { drawn } from "../testing/drawn-pictures.ts";
import { solidShare } from "./tile-ground.ts";
import { cutTile } from "./tiles.ts";

const strokes = (path: string, colour: string, width: number, cap = "butt") =>
  `<path d="${path}" fill="none" stroke="${colour}" stroke-width="${width}" stroke-linecap="${cap}"/>`;
const dots = (path: string, colour: string, width: number) => strokes(path, colour, width, "round");

/**
 * Eight rows of three bricks, each 305 by 100 units once stroked, cover about 73% of a square of
 * 1000 units. That is more than MOSTLY_PIECES, so the ground counts as joints.
 */
const BRICKS = Array.from({ length: 8 }, (_, row) => `M20 ${70 + 121 * row}h305m20 0h305m20 0h305`).join("");
const SIDING = "M0 200H1000M0 400H1000M0 600H1000M0 800H1000";
const DOOR = strokes("M350 675H650", "#5a3a20", 650);
const CRATE = strokes("M250 500H750", "#5a3a20", 500) + strokes("M290 500H710", "#a87040", 420);

test.each([
  ["a metal plate with large rivets", "#8a929c", dots("M160 160h1m680 0h1M160 840h1m680 0h1", "#50565e", 156)],
  ["bricks with their mortar", "#c8c0b0", strokes(BRICKS, "#a04830", 100)],
  ["a pink tile with spots", "#d040c0", dots("M200 240h1M640 180h1M420 520h1M800 700h1M260 820h1", "#803080", 130)],
  ["siding", "#a0b8c0", strokes(SIDING, "#607880", 20)],
  ["a crate with its frame", "#5a3a20", strokes("M60 195H940M60 500H940M60 805H940", "#a87040", 270)],
  [
    "a wall with a window",
    "#b08050",
    strokes("M250 500H750", "#5a3a20", 500) + strokes("M300 500H700", "#9ad0e8", 400),
  ],
  ["a door in a plain wall", "#b08050", DOOR],
  ["a door in faint planks", "#b08050", strokes(SIDING, "#a0744a", 8) + DOOR],
  ["an orange block with a sign", "#f09020", strokes("M330 320H670V520H500V620M500 700V790", "#ffffff", 110)],
  ["a blue one with an arrow", "#3060c0", `<path d="M200 420H540V280L820 500L540 720V580H200Z" fill="#fff"/>`],
  [
    "a grey one with small rivets around its sign",
    "#909090",
    strokes("M300 500H700", "#e0c040", 300) + dots("M80 80h1m840 0h1M80 920h1m840 0h1", "#404040", 60),
  ],
])("%s: the tile keeps its ground", async (_, ground, svg) => {
  const { picture } = await drawn(svg, 512, hexRgb(ground));
  expect(cutTile(picture)).toBe(picture);
});

/**
 * Links of 98 units with gaps of 26 make eight separate pieces. At about 6% of the picture they
 * stay just above LEAST_LEFT and far below MOSTLY_PIECES.
 */
const LINKS = Array.from({ length: 8 }, (_, i) => `M500 ${16 + 124 * i}v98`).join("");

// The fence's three rails run from side to side, one more than hasOwnGround lets pass for a thing.
// It is cut out because cutTile asks for OTHER_KEYS first, and green is one of them.
test.each([
  ["a chain", "#6080a0", strokes(LINKS, "#c8ccd4", 80)],
  ["a wire", "#c08060", strokes("M500 0Q560 500 500 1000", "#202020", 60)],
  ["half a tile", "#808080", strokes("M60 720H940", "#8a5a34", 440)],
  ["a platform", "#e8dcc0", strokes("M80 500H920", "#8a5a34", 180)],
  ["a small crate on brown", "#b08050", CRATE],
  ["one on yellow", "#e8c860", CRATE],
  ["a crate", "#808080", strokes("M150 500H850", "#a87040", 700)],
  ["a barrel on the lower edge", "#206060", DOOR],
  ["a fence on a green screen", "#00ff00", strokes("M0 300H1000M0 520H1000M0 740H1000", "#a87040", 70)],
  ["fence posts", "#a0c8e8", strokes("M220 250V900M500 250V900M780 250V900", "#a87040", 140)],
  [
    "a torch and its sparks",
    "#303848",
    strokes("M500 450V900", "#6a4020", 80) +
      dots("M500 340h1", "#f09020", 240) +
      dots("M380 160h1M640 130h1", "#f0c040", 32),
  ],
  [
    "a faint shadow under a lamp",
    "#808080",
    `<ellipse cx="500" cy="940" rx="300" ry="40" opacity="0.1"/>${strokes("M500 100V940", "#2c3038", 90)}`,
  ],
])("%s: the thing loses the ground that it was drawn on", async (_, ground, svg) => {
  const { figure, picture } = await drawn(svg, 512, hexRgb(ground));
  // One digit means within 0.05 of 1. A crate of 700 by 700 units that kept its ground would give
  // about 2.
  expect(solidShare(cutTile(picture)) / solidShare(figure)).toBeCloseTo(1, 1);
});

const ROCKS =
  dots("M200 300h1", "#707040", 200) + dots("M460 520h1", "#605040", 120) + dots("M700 700h1", "#806850", 300);
const VINE = strokes("M500 0Q440 300 540 500Q600 700 480 960", "#2f7a34", 50);
const LEAVES = dots("M300 300h60M680 420h60M300 650h60M660 820h60", "#3f9440", 100);

// The near-black #0c0604 has a warm hue and a saturation of 0.67; the check for v below 0.25 in
// paintOf keeps it from counting as brown.
test.each(["#fafafa", "#d0d0d0", "#808080", "#0c0604", "#87ceeb"])(
  "on %s a small crate, some rocks and a vine with loose leaves are things on a backdrop",
  async (ground) => {
    for (const svg of [CRATE, ROCKS, VINE + LEAVES]) {
      const { picture } = await drawn(svg, 256, hexRgb(ground));
      expect(cutTile(picture).data[3]).toBe(0);
    }
  },
);

test("a marking is its paint alone, however it lies on its ground", async () => {
  // Both lines together cover about 2.6% of the picture, less than LEAST_LEFT, so without open
  // hasOwnGround would call the ground the tile's own.
  const line = strokes("M100 100H900M100 900H900", "#f0e040", 16);
  const { picture } = await drawn(line, 256, [90, 90, 96]);
  expect(cutTile(picture, { open: true }).data[3]).toBe(0);
});
