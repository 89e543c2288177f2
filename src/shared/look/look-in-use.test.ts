import { expect, test } from "vitest";
import { Design } from "../design/design.ts";
import type { BoardNode } from "../design/records/node.ts";
import { Style } from "../design/records/style.ts";
import { picture } from "../edits/testing/small-game.ts";
import { designFor, fitOf, hasOwnStyle, lookFrame, shotsByRank, styleFor } from "./look-in-use.ts";

test("pictures are fitted to the newest pinned screenshot, else to the look's level if that is a reference", () => {
  const shots = [
    { kind: "ui", image: picture("ui") },
    { kind: "level" },
    { kind: "title", image: picture("title") },
    { kind: "level", image: picture("level") },
  ];
  const look = {
    snapshots: [{ id: "snap_1", name: "Candlelit", createdAt: "2024-01-01T00:00:00.000Z", shots }],
    snapshot: "snap_1",
    references: [picture("level")],
  };
  const moodboard = [
    { id: "pin_1", image: picture("old"), frame: true },
    { id: "pin_2", image: picture("new"), frame: true },
    { id: "pin_3", image: picture("mood") },
  ];
  expect(lookFrame(Style.parse({ ...look, moodboard }))?.id).toBe("new");
  expect(lookFrame(Style.parse(look))?.id).toBe("level");
  expect(lookFrame(Style.parse({ ...look, references: [] }))).toBeNull();
  expect(lookFrame(Style.parse({ ...look, snapshot: "gone" }))).toBeNull();
  const drawn = Style.parse(look).snapshots[0]?.shots ?? [];
  expect(shotsByRank(drawn).map(({ id }) => id)).toEqual(["level", "title", "ui"]);
});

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
  expect(designFor(design, plain)).toBe(design);
  expect(styleFor(design.style, own)).toEqual({ ...design.style, preset: "ink" });
  expect(designFor(design, own).style.preset).toBe("ink");
  expect(hasOwnStyle(own.style)).toBe(true);
  expect(hasOwnStyle({ direction: " ", palette: [], references: [] })).toBe(false);
});

const screenshot = { id: "pin_1", image: { id: "img_1", source: "generated", createdAt: "" }, frame: true };

test.each([
  ["half way when nothing is said", { moodboard: [screenshot] }, 0.5],
  ["as the style says", { moodboard: [screenshot], fit: 1 }, 1],
  ["0 is a choice, not a missing value", { moodboard: [screenshot], fit: 0 }, 0],
  ["nothing to fit to without a screenshot", { fit: 1 }, 0],
  ["pixel art is never fitted", { moodboard: [screenshot], fit: 1, preset: "pixel-16" }, 0],
])("fit: %s", (_, style, fit) => {
  expect(fitOf(Style.parse(style))).toBe(fit);
});
