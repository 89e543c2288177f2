import { expect, test } from "vitest";
import { LoreKind } from "./records/story.ts";
import { STORY_MODULES } from "./story-modules.ts";

test("characters and every kind of world entry have one module", () => {
  expect(STORY_MODULES.map((module) => module.kind)).toEqual(["character", ...LoreKind.options]);
});
