/*
 * Checks how an object's own style is laid over the game's, with one object that has no style and
 * one whose style is mostly blank.
 */
import { expect, test } from "vitest";
import { Design } from "../design/design.ts";
import type { BoardNode } from "../design/records/node.ts";
import { picture } from "../edits/testing/small-game.ts";
import { designFor, hasOwnStyle, styleFor } from "./own-style.ts";

test("an object's own style replaces only what it sets", () => {
  const design = Design.parse({
    version: 3,
    style: {
      preset: "painted",
      camera: "side",
      direction: "Warm.",
      palette: ["#aabbcc"],
      references: [picture("a")],
    },
    board: [
      { id: "n_1", key: "plain", name: "Plain" },
      { id: "n_2", key: "own", name: "Own", style: { preset: "ink", direction: " ", palette: [] } },
    ],
  });
  const [plain, own] = design.board as [BoardNode, BoardNode];
  // `toBe` checks identity: without an own style the very same design comes back, not a copy.
  expect(designFor(design, plain)).toBe(design);
  // The blank direction trims to nothing and the empty palette has length 0, so both fall back to
  // the game's; the preset alone changes.
  expect(styleFor(design.style, own)).toEqual({ ...design.style, preset: "ink" });
  expect(designFor(design, own).style.preset).toBe("ink");
  expect(hasOwnStyle(own.style)).toBe(true);
  expect(hasOwnStyle({ direction: " ", palette: [], references: [] })).toBe(false);
});
