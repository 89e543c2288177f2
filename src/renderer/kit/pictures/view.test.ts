import { expect, test } from "vitest";
import { fitScale, fitted, roomOf, toggled, wheelFactor, zoomAt } from "./view.ts";

const room = roomOf({ width: 1920, height: 1080 });

test.each([
  ["a small picture grows by whole steps", 100, 50, 8, 16],
  ["a larger one by fewer", 600, 400, 2, 4],
  ["a large one shrinks", 4000, 3000, 0.312, 1],
  ["one without a size stays", 0, 0, 1, 2],
])("%s until it fits, and a double click looks closer and goes back", (_, width, height, scale, closer) => {
  const fit = fitScale({ width, height }, room);
  expect(fit).toBeCloseTo(scale, 3);
  const near = toggled(fitted(fit), fit, { x: 100, y: 0 });
  expect(near.scale).toBeCloseTo(closer, 3);
  expect(toggled(near, fit, { x: 100, y: 0 })).toEqual(fitted(fit));
});

test("zooming leaves the spot under the pointer where it is, and ends at the limits", () => {
  const view = { scale: 2, x: 30, y: -12 };
  const at = { x: 200, y: 100 };
  const near = zoomAt(view, 3, 1, at);
  expect([(at.x - near.x) / near.scale, (at.y - near.y) / near.scale]).toEqual([85, 56]); // as before
  expect([zoomAt(view, 100, 1).scale, zoomAt(view, 0.001, 0.312).scale]).toEqual([32, 0.156]);
  expect(wheelFactor({ deltaY: 100, deltaMode: 0 })).toBeCloseTo(0.7788, 4);
  expect(wheelFactor({ deltaY: 3, deltaMode: 1 })).toBeCloseTo(0.7808, 4);
});
