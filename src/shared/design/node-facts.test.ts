import { expect, test } from "vitest";
import { isDirectional, isFloorTile, isMarking, isTile } from "./node-facts.ts";
import { BoardNode } from "./records/node.ts";

const node = (fields: object) => BoardNode.parse({ id: "n_1", key: "thing", name: "Thing", ...fields });

test.each([
  [{ kind: "tile" }, "floor"],
  [{ kind: "tile", solid: true }, "piece"],
  [{ kind: "tile", footprint: { w: 2, h: 2 } }, "piece"],
  [{ kind: "tile", footprint: { w: 3, h: 3 }, solid: true, tiling: "floor" }, "floor"],
  [{ kind: "tile", tiling: "piece" }, "piece"],
  [{ kind: "tile", tiling: "marking" }, "marking"],
  [{ kind: "prop", format: "tile" }, "floor"],
  [{ kind: "tile", format: "sprite", tiling: "floor" }, "no tile"],
  [{ kind: "prop", tiling: "marking" }, "no tile"],
])("%o is laid as: %s", (fields, expected) => {
  const object = node(fields);
  const laid = isFloorTile(object) ? "floor" : isMarking(object) ? "marking" : isTile(object) ? "piece" : "no tile";
  expect(laid).toBe(expected);
});

test.each([
  ["top-down", { kind: "character" }, true],
  ["isometric", { kind: "creature" }, true],
  ["top-down", { kind: "character", format: "background" }, false],
  ["top-down", { kind: "vehicle" }, false],
  ["side", { kind: "character" }, false],
  [undefined, { kind: "character" }, false],
] as const)("camera %s, %o: drawn in three facings is %s", (camera, fields, expected) => {
  expect(isDirectional({ camera }, node(fields))).toBe(expected);
});
