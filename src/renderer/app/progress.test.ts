/*
 * Checks the steps and their status texts on small designs, each made from the empty one with only
 * the fields under test changed. The texts are compared word for word or in part, so a change of
 * wording fails here too.
 */
import { expect, test } from "vitest";
import type { Design } from "../../shared/design/design.ts";
import { emptyDesign } from "../../shared/design/load.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { smallGame } from "../../shared/edits/testing/small-game.ts";
import { designProgress, designStatus, designStep, libraryStatus, libraryStep } from "./progress.ts";

/**
 * The mechanic may be undefined to the type checker, hence the empty list as a fallback where it
 * is used.
 */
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
  // A written section and a mechanic finish the concept, but style and story are still to do,
  // which holds the whole step at "progress".
  const written = design({ concept: [section], mechanics: mechanic ? [mechanic] : [] });
  expect([designStep(written), designProgress(written).concept]).toEqual(["progress", "done"]);
  expect(designStatus(written)).toBe("1 section · 1 mechanic · No look picked yet · 0 characters");
  // No snapshot has this id, so the general words take the place of its name.
  expect(designStatus(style({ snapshot: "gone" }))).toContain("Look in use: a snapshot");
});

test("the Library step is done once every object is drawn and every body moves", () => {
  const [body] = smallGame.board.filter(({ kind }) => kind === "character");
  const image = { id: "img_1", prompt: "", source: "generated", createdAt: "" } as const;
  // Without animations and rig, the image is all that this character has.
  const object = { ...(body as BoardNode), image, animations: [], rig: undefined };
  expect([libraryStep(emptyDesign()), libraryStatus(emptyDesign())]).toEqual([
    "todo",
    "0 of 0 objects drawn · 0 sounds",
  ]);
  expect(libraryStep(design({ board: [object] }))).toBe("progress"); // it stands still
  // A prop takes no sheet, so the same image is enough to finish it.
  const crate = { ...object, kind: "prop" as const };
  expect(libraryStep(design({ board: [crate] }))).toBe("done");
  expect(libraryStatus(design({ board: [crate, { ...crate, image: undefined }] }))).toContain("1 of 2 objects drawn");
});
