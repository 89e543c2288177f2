/*
 * Pins down how box and ends follow from drawn pixels, as shares of the picture's size.
 */
import { expect, test } from "vitest";
import { fromRects } from "../testing/small-pictures.ts";
import { measurePart } from "./measure-part.ts";

test("a part is measured by what is drawn of it", () => {
  const picture = fromRects(10, 10, [3, 5, 1, 1, "R"]);
  // Pixel centres count: (3 + 0.5) / 10 and (5 + 0.5) / 10.
  const middle = { x: 0.35, y: 0.55 };
  const box = { x0: 0.3, y0: 0.5, x1: 0.4, y1: 0.6 };
  expect(measurePart(picture)).toEqual({
    aspect: 1,
    box,
    ends: { top: middle, bottom: middle, left: middle, right: middle },
  });
  // Alpha 24 still counts as undrawn, so the box becomes the whole picture, without ends.
  picture.data[(5 * 10 + 3) * 4 + 3] = 24;
  expect(measurePart(picture)).toEqual({ aspect: 1, box: { x0: 0, y0: 0, x1: 1, y1: 1 } });
  // Ends are 5 rows deep (0.12 * 40): the top's middle is 6 / 20, the bottom's, all foot, 11 / 20.
  const boot = measurePart(fromRects(20, 40, [4, 0, 4, 40, "B"], [4, 34, 14, 6, "#"]));
  expect([boot.ends?.top.x, boot.ends?.bottom.x]).toEqual([0.3, 0.55]);
});
