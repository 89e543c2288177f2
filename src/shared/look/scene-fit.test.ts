/*
 * Checks how far art is pulled toward a game's screenshot, with styles passed through the schema
 * first.
 */
import { expect, test } from "vitest";
import { Style } from "../design/records/style.ts";
import { fitOf } from "./scene-fit.ts";

const screenshot = { id: "pin_1", image: { id: "img_1", source: "generated", createdAt: "" }, frame: true };

test.each([
  ["half way when nothing is said", { moodboard: [screenshot] }, 0.5],
  ["as the style says", { moodboard: [screenshot], fit: 1 }, 1],
  ["0 is a choice, not a missing value", { moodboard: [screenshot], fit: 0 }, 0],
  ["nothing to fit to without a screenshot", { fit: 1 }, 0],
  ["pixel art is never fitted", { moodboard: [screenshot], fit: 1, preset: "pixel-16" }, 0],
])("fit: %s", (_, style, fit) => {
  // A fit of 0 survives because `??` replaces only null and undefined; pixel art returns 0 before
  // fit is read.
  expect(fitOf(Style.parse(style))).toBe(fit);
});
