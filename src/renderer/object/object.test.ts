import { expect, test } from "vitest";
import { conceptInputs } from "../../shared/planning/concepts.ts";
import { objectView } from "../../shared/planning/object-view.ts";
import { applied, board, cutPicture, gameOf, object, thing } from "../../shared/planning/testing/games.ts";
import { dropStyleLines } from "./own-style.tsx";
import { restoreConcept } from "./pictures.tsx";
import { pageSteps, sectionOf } from "./steps.ts";
import { versionLine } from "./summary.tsx";

test.each([
  ["character", "sheet concept animations", "animations"],
  ["prop", "concept animations", "animations"],
  ["tile", "concept autotile", "details"],
  ["environment", "concept", "details"],
])("a %s is made in the steps %s, and a link to its rig leads to %s", (kind, sections, rig) => {
  const design = board(thing("Thing", kind));
  const node = object(design, "Thing");
  const steps = pageSteps(objectView(design, node), node);
  expect(steps.map(({ section }) => section).join(" ")).toBe(sections);
  expect(sectionOf("rig", steps)).toBe(rig);
});

test("going back to an earlier concept keeps one that was paid for a moment ago", () => {
  const [first, second, third] = ["img_1", "img_2", "img_3"].map((id) => cutPicture(id));
  const edits = restoreConcept("n_mira", "img_1"); // asked for while the second was there
  const design = board(thing("Mira", "character", { image: third, versions: [second, first] }));
  const { image, versions } = object(applied(design, [...edits(design)]), "Mira");
  expect([image, ...versions].map((one) => one?.id)).toEqual(["img_1", "img_3", "img_2"]);
  expect(edits(board())).toEqual([]);
});

test("giving up a style of its own tells what is lost, and that the concept was drawn in it", () => {
  const style = { preset: "painted", direction: "Grim", palette: ["#102030", "#405060"] };
  const before = gameOf({ board: [thing("Mira", "character", { style })] });
  const inputs = conceptInputs(before, object(before, "Mira"));
  const design = gameOf({ board: [thing("Mira", "character", { style, image: cutPicture("img_1", { inputs }) })] });
  expect(dropStyleLines(design, object(design, "Mira"))).toEqual([
    expect.stringContaining("its own sprite style"),
    "its notes on its look",
    "its own 2 colours",
    "its concept will be out of date: it was drawn in its own style",
  ]);
  const empty = gameOf({ board: [thing("Mira", "character", { style: {} })] });
  expect(dropStyleLines(empty, object(empty, "Mira"))).toEqual([]);
});

test.each([
  [new Date(2026, 2, 4, 9, 5), "Drawn · Today 09:05"],
  [new Date(2026, 2, 3, 23, 59), "Drawn · Yesterday 23:59"],
  [new Date(2025, 2, 3), "Drawn · 3 Mar 2025"],
  [new Date(2026, 2, 5), "Drawn · 5 Mar"], // a clock that was wrong
  ["?", "Drawn"],
])("a version of %s reads %s", (time, line) => {
  const createdAt = typeof time === "string" ? time : time.toISOString();
  expect(versionLine({ source: "generated", createdAt }, new Date(2026, 2, 4, 12))).toBe(line);
});
