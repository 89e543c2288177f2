/*
 * Checks that a single facing drawn from another picture makes an animation's frames outdated.
 */
import { expect, test } from "vitest";
import { framesOutdated } from "./animation-facts.ts";
import { Animation } from "./records/animation.ts";
import type { ImageRef } from "./records/image.ts";

test("frames are out of date once one facing was drawn from another picture than the present one", () => {
  const sheet = { id: "img_1", frames: 4, frameWidth: 8, frameHeight: 8, createdAt: "" };
  // Only `up` knows its base. The main sheet has none, which counts as unknown, not outdated;
  // otherwise the "img_old" case would fail.
  const animation = Animation.parse({ id: "a_1", name: "walk", sheet, up: { ...sheet, base: "img_old" } });
  const drawnAs = (id: string): ImageRef => ({ id, prompt: "", source: "generated", createdAt: "" });
  expect(framesOutdated({ image: drawnAs("img_new") }, animation)).toBe(true);
  expect(framesOutdated({ image: drawnAs("img_old") }, animation)).toBe(false);
  expect(framesOutdated({}, animation)).toBe(false);
});
