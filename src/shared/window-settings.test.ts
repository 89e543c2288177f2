/*
 * Feeds cleanArtLab a valid lab, a wrongly typed field and null, and compares the resulting
 * animations in order.
 */
import { expect, test } from "vitest";
import { cleanArtLab } from "./window-settings.ts";

test("how animations are drawn is kept, and a strip for whatever else was stored", () => {
  expect([{ animation: "frames" }, { animation: 1 }, null].map((lab) => cleanArtLab(lab).animation)).toEqual([
    "frames",
    "strip",
    "strip",
  ]);
});
