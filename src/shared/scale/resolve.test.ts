/*
 * Pins down the numbers that a style resolves to: tile, viewport, window, zoom, visible cells and
 * movement. Partial styles go through Style.parse into resolveScale and are compared with literal
 * results. Two more tests check that viewPx undoes the division into cells, and that changing a
 * result leaves its style alone.
 */
import { expect, test } from "vitest";
import { Style } from "../design/records/style.ts";
import { resolveScale, viewPx } from "./resolve.ts";

// Without a pixel preset the tile is 720 / rows, rounded: 16.875 rows give 42.67, so 43, and 1280
// / 43 shows 29.767 columns. A tile that is set moves the zoom instead: 720 / (16.875 × 48) =
// 0.889. Pixel presets keep zoom 1 and divide the window; 80 rows of 32 px exceed 1080, so the
// whole window is used.
test.each([
  // style, tile, viewport, zoom, columns, rows
  [{}, 64, "1280x720", 1, 20, 11.25],
  [{ camera: "side" }, 43, "1280x720", 1, 29.767, 16.744],
  [{ camera: "side", scale: { tile: 48 } }, 48, "1280x720", 0.889, 30, 16.875],
  [{ camera: "side", scale: { view: "vast" } }, 21, "1280x720", 1, 60.952, 34.286],
  [{ preset: "pixel-hd", camera: "top-down" }, 32, "640x360 in 1920x1080", 1, 20, 11.25],
  [{ preset: "pixel-hd", camera: "side", scale: { view: "wide" } }, 32, "960x540 in 1920x1080", 1, 30, 16.875],
  // 790 px are asked for: 540 is fewer px away, but 1080 is nearer as a ratio.
  [{ preset: "pixel-hd", scale: { viewRows: 24.7 } }, 32, "1920x1080 in 1920x1080", 1, 60, 33.75],
  [{ preset: "pixel-8", camera: "side" }, 16, "480x270 in 1920x1080", 1, 30, 16.875],
  [{ preset: "pixel-hd", scale: { viewRows: 80, view: "close" } }, 32, "1920x1080 in 1920x1080", 1, 60, 33.75],
  [{ preset: "pixel-hd", scale: { tile: 24, view: "close" } }, 24, "480x270 in 1920x1080", 1, 20, 11.25],
])("the screen of %j", (style, tile, screen, zoom, cols, rows) => {
  const scale = resolveScale(Style.parse(style));
  const { viewport, window } = scale;
  expect(scale.tile).toBe(tile);
  expect(`${viewport.width}x${viewport.height}${window ? ` in ${window.width}x${window.height}` : ""}`).toBe(screen);
  expect(scale.zoom).toBeCloseTo(zoom, 3);
  expect(scale.view.cols).toBeCloseTo(cols, 3);
  expect(scale.view.rows).toBeCloseTo(rows, 3);
});

test("the visible world has no rounding error at any tile", () => {
  for (let tile = 8; tile <= 128; tile++) {
    const zoomed = Style.parse({ camera: "side", scale: { tile } });
    // 16.875 is a whole number of eighths, so the expected products are exact and toEqual can
    // demand equality.
    expect(viewPx(resolveScale(zoomed))).toEqual({ width: 30 * tile, height: 16.875 * tile });
  }
  // With no tile set, the tile absorbs the rounding: 7.3 rows give 99 px, and cells times tile
  // must still come back to 1280 × 720.
  for (const viewRows of [6, 7.3, 16.875, 33.75, 80]) {
    const plain = Style.parse({ scale: { viewRows } });
    expect(viewPx(resolveScale(plain))).toEqual({ width: 1280, height: 720 });
  }
});

// First row: 1.6 × 2.5 = 4 cells, or 172 px at tile 43; gravity is 2 × 172 / 0.38² = 2382.27 and
// the launch speed 2 × 172 / 0.38 = 905.26, upward.
test.each([
  // style, mode, player height, jump height, jump distance, run speed, gravity, jump velocity
  [{ camera: "side" }, "platformer", 2.5, 4, 6, 8, 2382.27, -905.26],
  [{ camera: "side", preset: "pixel-16" }, "platformer", 2.5, 4, 6, 8, 886.43, -336.84],
  [{ camera: "front" }, "topdown", 5, 0, 0, 5, 0, 0],
  [{ scale: { movement: { mode: "platformer" } } }, "platformer", 1.75, 2.8, 6, 8, 2481.99, -943.16],
  [{ camera: "side", scale: { player: { h: 3 } } }, "platformer", 3, 4.8, 6, 8, 2858.73, -1086.32],
  [{ camera: "side", scale: { movement: { jumpHeight: 2, timeToApex: 0.5 } } }, "platformer", 2.5, 2, 6, 8, 688, -344],
])("the movement of %j", (style, mode, height, jumpHeight, jumpDistance, runSpeed, gravity, jumpVelocity) => {
  const { player, movement } = resolveScale(Style.parse(style));
  expect(player.h).toBe(height);
  expect(movement).toMatchObject({ mode, jumpHeight, jumpDistance, runSpeed, maxDrop: 15 });
  expect(movement.gravity).toBeCloseTo(gravity, 2);
  expect(movement.jumpVelocity).toBeCloseTo(jumpVelocity, 2);
  // toBeCloseTo accepts -0 for 0; toBe tells them apart.
  if (!jumpVelocity) expect(movement.jumpVelocity).toBe(0); // not -0, which texts and files would show
});

test("abilities get their numbers, and the result shares nothing with the style", () => {
  const style = Style.parse({
    scale: {
      player: { object: "" },
      movement: {
        abilities: [
          { key: "dash", kind: "dash" },
          { key: "stomp", kind: "slam", value: 0, air: false, unlock: "$boots" },
        ],
        profiles: [{ id: "early", abilities: ["dash"] }],
      },
    },
  });
  const { player, movement } = resolveScale(style);
  expect(player).toEqual({ w: 1, h: 1.75 });
  // The dash takes its kind's default of 4, while the slam's explicit 0 must survive, since 0
  // counts as set.
  expect(movement.abilities).toEqual([
    { key: "dash", kind: "dash", value: 4, air: true, unlock: "" },
    { key: "stomp", kind: "slam", value: 0, air: false, unlock: "$boots" },
  ]);
  // Resolving again would show "stomp" here if the result held the style's own array.
  movement.profiles[0]?.abilities.push("stomp");
  expect(resolveScale(style).movement.profiles).toEqual([{ id: "early", abilities: ["dash"] }]);
});
