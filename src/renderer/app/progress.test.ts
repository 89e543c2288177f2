import { expect, test } from "vitest";
import type { Design } from "../../shared/design/design.ts";
import { emptyDesign } from "../../shared/design/load.ts";
import { smallGame } from "../../shared/edits/testing/small-game.ts";
import { designProgress, designStatus, designStep } from "./progress.ts";

const [section, mechanic] = [{ id: "s_1", title: "Story", body: "Once" }, smallGame.mechanics[0]];
const design = (changes: Partial<Design>): Design => ({ ...emptyDesign(), ...changes });
const style = (changes: Partial<Design["style"]>) => design({ style: { ...emptyDesign().style, ...changes } });

test("the Design step tells how far the game is designed", () => {
  const empty = emptyDesign();
  expect([designStep(empty), designStatus(empty)]).toEqual([
    "todo",
    "No game document yet · 0 mechanics · No look picked yet · 0 characters",
  ]);
  const begun = design({ concept: [section] });
  expect([designStep(begun), designProgress(begun).concept]).toEqual(["progress", "progress"]);
  const written = design({ concept: [section], mechanics: mechanic ? [mechanic] : [] });
  expect([designStep(written), designProgress(written).concept]).toEqual(["progress", "done"]);
  expect(designStatus(written)).toBe("1 section · 1 mechanic · No look picked yet · 0 characters");
  expect(designStatus(style({ snapshot: "gone" }))).toContain("Look in use: a snapshot");
});
