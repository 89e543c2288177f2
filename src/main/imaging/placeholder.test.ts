/*
 * Checks the sign of each shape's distance at a few points, then decodes two drawn PNGs to look at
 * single pixels and the size.
 */
import { expect, test } from "vitest";
import { decodePng } from "./files.ts";
import { drawSprite, placeholderIcon, type Shape, shapeDistance } from "./placeholder.ts";
import { toRows } from "./testing/small-pictures.ts";

test("a placeholder has its shape's size and colours, and eyes when asked", async () => {
  const shapes: [Shape, top: number, right: number][] = [
    ["circle", 1, 1],
    ["square", 0.86, 0.86],
    ["diamond", 1, 0.72],
    ["hexagon", 0.866, 1],
    ["capsule", 1, 0.62],
    ["star", 1, 0.5],
    ["heart", 0.6, 0.6],
    ["triangle", 0.82, 0.4],
  ];
  for (const [shape, top, right] of shapes) {
    expect(shapeDistance(shape, 0, 0, 10), shape).toBeLessThan(0);
    // With R = 10 the hexagon is probed at 8.66 - 0.3 = 8.36 up, just inside.
    expect(shapeDistance(shape, 0, 10 * top - 0.3, 10), shape).toBeLessThan(0);
    expect(shapeDistance(shape, 10 * right - 0.3, 0, 10), shape).toBeLessThan(0);
    expect(shapeDistance(shape, 11, 0, 10), shape).toBeGreaterThan(0);
    expect(shapeDistance(shape, 0, -11, 10), shape).toBeGreaterThan(0);
  }
  const icon = await decodePng(await placeholderIcon());
  // Next to the middle the light is 0.8 + 0.32 × 0.496 ≈ 0.959, which turns red 245 into 235.
  expect([...icon.data.subarray((64 * 128 + 64) * 4, (64 * 128 + 64) * 4 + 4)]).toEqual([235, 158, 35, 255]);
  expect(icon.data[3]).toBe(0);
  // A side of 2 is raised to the least one, 4.
  const tiny = await decodePng(await drawSprite({ shape: "circle", color: "#ffffff", eyes: true }, 2, true));
  expect(toRows(tiny)).toHaveLength(4);
});
