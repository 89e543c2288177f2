/*
 * Pins down how a board node's own fields, the game's camera and the rest of the board decide how
 * an object is drawn. Nodes, designs and animations mostly go through their schemas first, so the
 * predicates see parsed records. Tables cover the order in which explicit fields win over
 * defaults, and single tests cover frames, hands and markers.
 */
import { expect, test } from "vitest";
import { Design } from "./design.ts";
import {
  backdropDepthOf,
  emptyHandedIn,
  framesOutdated,
  isDirectional,
  isEmptyHanded,
  isFloorTile,
  isMarking,
  isTile,
  markerInPrompt,
} from "./node-facts.ts";
import { Animation } from "./records/animation.ts";
import type { ImageRef } from "./records/image.ts";
import { BoardNode } from "./records/node.ts";

/**
 * `fields` is spread last, so a test can replace the id, key and name as well as add to them.
 */
const node = (fields: object) => BoardNode.parse({ id: "n_1", key: "thing", name: "Thing", ...fields });

// An explicit `tiling` is read before footprint and solidity, which is why the solid 3 by 3 tile
// is still floor. `format` outranks `kind` in the same way: a prop can be a tile, and a tile drawn
// as a sprite is none.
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
  // `isTile` is also true for floors and markings, so it has to be asked last; asked first, it
  // would call them all pieces.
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

// Only the `up` strip records a base. The strip facing down has none and the side strip is
// missing, and neither counts as outdated; an object without a picture has nothing to compare
// with.
test("frames are out of date once one facing was drawn from another picture than the present one", () => {
  const sheet = { id: "img_1", frames: 4, frameWidth: 8, frameHeight: 8, createdAt: "" };
  const animation = Animation.parse({ id: "a_1", name: "walk", sheet, up: { ...sheet, base: "img_old" } });
  const drawnAs = (id: string): ImageRef => ({ id, prompt: "", source: "generated", createdAt: "" });
  expect(framesOutdated({ image: drawnAs("img_new") }, animation)).toBe(true);
  expect(framesOutdated({ image: drawnAs("img_old") }, animation)).toBe(false);
  expect(framesOutdated({}, animation)).toBe(false);
});

const hero = (fields: object = {}) => node({ kind: "character", ...fields });

// The hero leaves `hands` unset, so its kind makes it empty-handed by default, but that default
// takes effect only with a held item on the board. Saying "empty" outright needs no such item.
test("a character is drawn empty-handed once the game has something to hold", () => {
  const sword = node({ id: "n_2", key: "sword", kind: "item", held: "swing" });
  const design = (...board: BoardNode[]) => Design.parse({ version: 3, board });
  expect(isEmptyHanded(hero())).toBe(true);
  expect(emptyHandedIn(design(hero()), hero())).toBe(false);
  expect(emptyHandedIn(design(hero(), sword), hero())).toBe(true);
  expect(emptyHandedIn(design(hero()), hero({ hands: "empty" }))).toBe(true);
});

// Each row replaces part of the hero and so fails a different condition; the last is refused for
// its kind, though its format is still a sprite.
test.each([
  { kind: "creature" },
  { hands: "drawn" },
  { hands: "empty", format: "background" },
  { hands: "empty", kind: "ui" },
])("%j has no empty hands", (fields) => {
  expect(isEmptyHanded(hero(fields))).toBe(false);
});

test("the marker's colour is read from its own line of a prompt", () => {
  expect(markerInPrompt("A hero\nHand marker: in every frame, one small square of pure cyan #00ffff.")).toBe("#00FFFF");
  // The pattern's dot doesn't cross a line break, so the palette's colour on the next line is not
  // taken for the marker's.
  expect(markerInPrompt("Hand marker: none\nPalette: #00ffff")).toBeUndefined();
  expect(markerInPrompt(undefined)).toBeUndefined();
});

test.each([
  ["front", "stage"],
  ["isometric", "under"],
  ["side", "sky"],
  [undefined, "sky"], // although sizes treat a game without a camera as seen from above
] as const)("with the camera %s, a background lies at %s unless it says otherwise", (camera, depth) => {
  expect(backdropDepthOf({ camera }, {})).toBe(depth);
  expect(backdropDepthOf({ camera }, { backdrop: { depth: "near" } })).toBe("near");
});
