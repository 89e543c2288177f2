import { expect, test } from "vitest";
import type { Ability, ScaleContract } from "../../shared/design/records/scale-contract.ts";
import { conceptInputs } from "../../shared/planning/concepts.ts";
import { objectView } from "../../shared/planning/object-view.ts";
import { applied, board, cutPicture, gameOf, object, thing } from "../../shared/planning/testing/games.ts";
import { withAbilities } from "./abilities.tsx";
import { cleanLight } from "./light.tsx";
import { cellValue, deleteMechanicLines, newOwnNumbersEdit, wrongNumber } from "./numbers.tsx";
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

const ability = (key: string): Ability => ({ key, kind: "dash", name: "", air: true, unlock: "" });

test("sets of abilities follow a renamed one, drop a removed one, and keep what they never knew", () => {
  const abilities = [ability("dash"), ability("glide")];
  const movement = { abilities, profiles: [{ id: "late", abilities: ["glide", "claw", "dash"] }] };
  const scale = { player: {}, movement } as ScaleContract;
  const sets = (change: (all: readonly Ability[]) => Ability[]) =>
    withAbilities(scale, change).profiles.map((one) => one.abilities.join(" "));
  expect(sets(([, ...rest]) => [ability("blink"), ...rest])).toEqual(["glide claw blink"]);
  expect(sets(([first]) => (first ? [first] : []))).toEqual(["claw dash"]);
  expect(sets((all) => [...all, ability("dash_2")])).toEqual(["glide claw dash"]);
});

test("a light is stored in its ranges and on its steps", () => {
  expect(cleanLight({ color: "#FFAA00", radius: 0.74, energy: 1.234, flicker: 0.15 })).toEqual({
    color: "#ffaa00",
    radius: 0.5,
    energy: 1.25,
    flicker: 0.15,
    shadow: false,
  });
  expect(cleanLight({ color: "red", radius: 41, energy: Number.NaN })).toMatchObject({
    color: "#ffd9a0",
    radius: 40,
    energy: 0,
  });
});

test.each([
  ["1e3", 1000],
  ["true", true],
  ["TRUE", "TRUE"],
  ["7 apples", "7 apples"],
  [" ", ""],
])("a cell that reads %j holds %j", (typed, value) => {
  expect(cellValue(typed)).toBe(value);
});

test("where the game calculates, no emptied cell and no comma takes a number's place", () => {
  const typed = ["", "1,5", ",5", "1.000,5", "-", "7 apples", "fast", "2-4"];
  const refused = typed.filter((text) => wrongNumber(5, text) !== undefined);
  expect(refused).toEqual(["", "1,5", ",5", "1.000,5", "-"]);
  expect(wrongNumber("slow", "")).toBeUndefined();
});

test("an object's own numbers take a name that no other mechanic has", () => {
  const named = (...names: string[]) => ({
    mechanics: names.map((name) => ({ id: name, name, description: "", numbers: [] })),
  });
  const knight = object(board(thing("Knight")), "Knight");
  expect(newOwnNumbersEdit(named("Jump"), knight)).toMatchObject({ name: "Knight" });
  expect(newOwnNumbersEdit(named(" knight"), knight)).toMatchObject({ name: "Knight's numbers" });
  const both = named("knight", "Knight's Numbers");
  expect(newOwnNumbersEdit(both, knight)).toMatchObject({ name: "Knight's numbers 2" });
});

test("a mechanic that is deleted takes its text and numbers along", () => {
  const number = { key: "speed", value: 1, unit: "", note: "" };
  expect(deleteMechanicLines({ description: " ", numbers: [] })).toEqual([]);
  expect(deleteMechanicLines({ description: "It runs.", numbers: [number] })).toEqual([
    "its description",
    "its 1 tuning number (the game's code reads it from data/tuning.json)",
  ]);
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
