/*
 * Checks the plain functions behind the tuning cards, without rendering anything. They cover
 * ability sets, the cleaning of a light, the reading of typed cells, the naming of an object's own
 * numbers and the lines about a deleted mechanic. Each test passes small literal records and
 * compares what comes back.
 */
import { expect, test } from "vitest";
import type { Ability, ScaleContract } from "../../shared/design/records/scale-contract.ts";
import { board, object, thing } from "../../shared/planning/testing/games.ts";
import { withAbilities } from "./abilities.tsx";
import { cleanLight } from "./light.tsx";
import { cellValue, deleteMechanicLines, newOwnNumbersEdit, wrongNumber } from "./numbers.tsx";

/**
 * The key is the one thing that differs between these abilities.
 */
const ability = (key: string): Ability => ({ key, kind: "dash", name: "", air: true, unlock: "" });

test("sets of abilities follow a renamed one, drop a removed one, and keep what they never knew", () => {
  const abilities = [ability("dash"), ability("glide")];
  // "claw" is in the set but not among the abilities, so it must survive each change in its place.
  const movement = { abilities, profiles: [{ id: "late", abilities: ["glide", "claw", "dash"] }] };
  const scale = { player: {}, movement } as ScaleContract;
  const sets = (change: (all: readonly Ability[]) => Ability[]) =>
    withAbilities(scale, change).profiles.map((one) => one.abilities.join(" "));
  // A new key at the same position counts as a rename: "dash" becomes "blink" where it stood in
  // the set.
  expect(sets(([, ...rest]) => [ability("blink"), ...rest])).toEqual(["glide claw blink"]);
  expect(sets(([first]) => (first ? [first] : []))).toEqual(["claw dash"]);
  // A newly added ability joins no existing set by itself.
  expect(sets((all) => [...all, ability("dash_2")])).toEqual(["glide claw dash"]);
});

test("a light is stored in its ranges and on its steps", () => {
  // 1.234 is 24.68 steps of 0.05, so 25 steps, so 1.25. The missing `shadow` comes back as false.
  expect(cleanLight({ color: "#FFAA00", radius: 0.74, energy: 1.234, flicker: 0.15 })).toEqual({
    color: "#ffaa00",
    radius: 0.5,
    energy: 1.25,
    flicker: 0.15,
    shadow: false,
  });
  // The radius is over its limit and is capped. NaN ends at the minimum of 0, not at the default
  // energy of 1.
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
  // `toBe` tells types apart, so "1000" would not pass for 1000.
  expect(cellValue(typed)).toBe(value);
});

test("where the game calculates, no emptied cell and no comma takes a number's place", () => {
  const typed = ["", "1,5", ",5", "1.000,5", "-", "7 apples", "fast", "2-4"];
  const refused = typed.filter((text) => wrongNumber(5, text) !== undefined);
  // The last three typed texts are let through, as they don't look like attempts at a number.
  expect(refused).toEqual(["", "1,5", ",5", "1.000,5", "-"]);
  // Where a text stood, an empty cell is fine.
  expect(wrongNumber("slow", "")).toBeUndefined();
});

test("an object's own numbers take a name that no other mechanic has", () => {
  const named = (...names: string[]) => ({
    mechanics: names.map((name) => ({ id: name, name, description: "", numbers: [] })),
  });
  const knight = object(board(thing("Knight")), "Knight");
  expect(newOwnNumbersEdit(named("Jump"), knight)).toMatchObject({ name: "Knight" });
  expect(newOwnNumbersEdit(named(" knight"), knight)).toMatchObject({ name: "Knight's numbers" });
  // The second name differs in case from the one that would be tried, and still counts as taken,
  // so the count starts at 2.
  const both = named("knight", "Knight's Numbers");
  expect(newOwnNumbersEdit(both, knight)).toMatchObject({ name: "Knight's numbers 2" });
});

test("a mechanic that is deleted takes its text and numbers along", () => {
  const number = { key: "speed", value: 1, unit: "", note: "" };
  // A blank description and no numbers leave nothing to list.
  expect(deleteMechanicLines({ description: " ", numbers: [] })).toEqual([]);
  expect(deleteMechanicLines({ description: "It runs.", numbers: [number] })).toEqual([
    "its description",
    "its 1 tuning number (the game's code reads it from data/tuning.json)",
  ]);
});
