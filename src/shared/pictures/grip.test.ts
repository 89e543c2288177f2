/*
 * Draws small sprites from rectangles and compares the hand and tip that detectGrip finds for each
 * use, to two decimals.
 */
import { expect, test } from "vitest";
import { fromRects } from "../../main/imaging/testing/small-pictures.ts";
import { detectGrip, gripAngle } from "./grip.ts";

test("an item is held where its use says", () => {
  const line = (...points: [number, number][]) => {
    return fromRects(20, 20, ...points.map(([x, y]): [number, number, number, number, string] => [x, y, 1, 1, "R"]));
  };
  const sword = line(...Array.from({ length: 20 }, (_, i): [number, number] => [i, 19 - i]));
  const torch = fromRects(20, 20, [9, 2, 3, 18, "R"]);
  const gun = fromRects(20, 20, [2, 4, 16, 4, "R"], [3, 8, 3, 8, "R"]);
  // The sword's hand lies 8% of the way from its lower left end to its tip: 0.08 * 19 + 0.5 =
  // 2.02. An empty sprite gets its centre, with the tip one pixel to the right.
  const grips = [
    [sword, "swing", { x: 2.02, y: 17.98, tipX: 19.5, tipY: 0.5 }],
    [torch, "hold", { x: 10.5, y: 19.5, tipX: 10.5, tipY: 2.5 }],
    [gun, "aim", { x: 4.5, y: 11.5, tipX: 17.5, tipY: 6.5 }],
    [fromRects(20, 20, [4, 4, 8, 8, "R"]), "throw", { x: 8, y: 8, tipX: 11.5, tipY: 8 }],
    [fromRects(20, 20), "swing", { x: 10, y: 10, tipX: 11, tipY: 10 }],
  ] as const;
  for (const [sprite, use, grip] of grips) expect(detectGrip(sprite, use), use).toEqual({ ...grip, source: "auto" });
  // Negative is upwards, since y points down.
  expect(gripAngle(detectGrip(sword, "swing"))).toBe(-45);
});
