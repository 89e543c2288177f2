/*
 * Draws small pictures from rectangles of x, y, width, height and a letter, and checks on them
 * which gaps are cleared, how many figures are counted and what passes for a card.
 */
import { expect, test } from "vitest";
import { fromRects, toRows } from "../testing/small-pictures.ts";
import { drawnOnCard, figuresIn } from "./checks.ts";
import { CLIP_WHITE, clearGaps, largestPatch } from "./gaps.ts";

test("on white, what shows between a figure's legs goes, and its large eyes stay", () => {
  const figure = (legs: string) =>
    fromRects(60, 80, [10, 5, 40, 70, "G"], [18, 15, 8, 8, "W"], [34, 15, 8, 8, "W"], [25, 45, 10, 26, legs]);
  const filmed = figure("W");
  // Measured on the figure with its gap already open, so that only the eyes of 8 by 8 count as its
  // own white, not the 10 by 26 between the legs.
  const ownPatch = largestPatch(figure("."), CLIP_WHITE);
  const rows = toRows(clearGaps(filmed, CLIP_WHITE, { ownPatch }));
  // Row 18 crosses both eyes, row 60 only the gap.
  expect([rows[18], rows[60]]).toEqual([toRows(filmed)[18], toRows(figure("."))[60]]);
});

test("a picture without gaps comes back itself", () => {
  const robe = fromRects(40, 40, [5, 5, 30, 30, "G"], [10, 10, 20, 20, "W"]);
  // `toBe` asks for the same object, so an equal copy would fail.
  expect(clearGaps(robe, CLIP_WHITE, { ownPatch: largestPatch(robe, CLIP_WHITE) })).toBe(robe);
});

test("figures are counted by their height", () => {
  const hero: [number, number, number, number, string] = [10, 10, 40, 200, "G"];
  // Against the hero's 200 rows the sword's 90 make 0.45, between both limits; the spark's 10 make
  // 0.05, below either.
  const pictures = {
    none: [fromRects(300, 300), 0, 0],
    "with a sword beside him": [fromRects(300, 300, hero, [80, 60, 10, 90, "R"]), 1, 2],
    "with a spark": [fromRects(300, 300, hero, [80, 60, 10, 10, "R"]), 1, 1],
    twice: [fromRects(300, 300, hero, [150, 20, 40, 190, "G"]), 2, 2],
  } as const;
  for (const [name, [picture, halfAsTall, quarterAsTall]] of Object.entries(pictures)) {
    expect([figuresIn(picture), figuresIn(picture, 0.25)], name).toEqual([halfAsTall, quarterAsTall]);
  }
});

test("a card is filled and closed on all sides", () => {
  const card: [number, number, number, number, string] = [10, 10, 100, 100, "G"];
  expect(drawnOnCard(fromRects(120, 120, card))).toBe(true);
  // One missing row leaves 99% filled but breaks the left and right sides.
  expect(drawnOnCard(fromRects(120, 120, card, [10, 12, 100, 1, "."]))).toBe(false);
  // Here the sides are whole, but only 84% is filled.
  expect(drawnOnCard(fromRects(120, 120, card, [40, 40, 40, 40, "."]))).toBe(false);
  expect(drawnOnCard(fromRects(120, 120, [10, 10, 15, 100, "G"]))).toBe(false);
  expect(drawnOnCard(fromRects(120, 120))).toBe(false);
});
