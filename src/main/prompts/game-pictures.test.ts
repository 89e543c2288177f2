/*
 * Checks the wording of picture prompts and the helpers that feed it, from shares of the screen to
 * the story's context. Most tests build a small game, sometimes change its board, style or lore,
 * and compare the finished text with exact phrases. A change of wording in the prompts therefore
 * shows up here, even when the logic stays the same.
 */
import { expect, test } from "vitest";
import { Design } from "../../shared/design/design.ts";
import { smallGame } from "../../shared/edits/testing/small-game.ts";
import { contextOf, detailsOf } from "./concept-sheets.ts";
import {
  castOf,
  coverPrompt,
  fractionWords,
  frameScaleClaims,
  scaleFrameNote,
  snapshotPrompt,
} from "./game-pictures.ts";
import { rigPartsPrompt } from "./sheets.ts";
import { objectOf, tavernGame } from "./testing/tavern-game.ts";
import { areaOf, loreConceptPrompt } from "./world-concepts.ts";

test("shares of the screen", () => {
  // 2.5 / 16.875 is about 0.148, near enough to 1/7 (0.143) to be put in words, whereas 8 / 11.25
  // (0.711) and 7 / 11.25 (0.622) become percentages. Anything above 1 counts as the whole.
  const words = [2.5 / 16.875, 0.25, 8 / 11.25, 7 / 11.25, 1.2, 1 / 20].map(fractionWords);
  expect(words).toEqual(["a seventh", "a quarter", "71%", "62%", "the whole", "1/20"]);
  expect(scaleFrameNote(tavernGame())).toBe(
    "The screen shows 30 by 17 grid cells; ground tiles are one cell; the player is about 2.5 cells tall, about a seventh of the screen height; objects are drawn at that scale.",
  );
});

test("sizes and zoom in a description are found, each once and at its longest", () => {
  const claims = frameScaleClaims(
    "A 48px knight on a screen of 320×180 screen, seen from afar; 200 x 120 pixels. 48px!",
  );
  // The order isn't that of the text: "seen from afar" stands before the last size there, yet
  // comes after all sizes here. The second "48px" is merged with the first.
  expect(claims).toEqual(["48px", "320×180 screen", "200 x 120 pixels", "seen from afar"]);
  expect(frameScaleClaims("Three knights storm the gate at dawn")).toEqual([]);
});

test("the hero is whoever the player is, and nobody when there is none", () => {
  const base = tavernGame();
  const ship = { id: "n_ship", key: "ship", name: "Skiff", kind: "vehicle" };
  // The scale's player decides who leads, not the kind or the place on the board: the ship is a
  // vehicle and was added last, yet it comes first.
  const scale = { player: { object: "n_ship" } };
  const shooter = Design.parse({ ...base, board: [...base.board, ship], style: { ...base.style, scale } });
  expect(castOf(shooter).map(({ name }) => name)).toEqual(["Skiff", "Mira", "Cellar King", "Cellar bat"]);
  expect(coverPrompt(shooter)).toContain("It shows the hero, Skiff: Skiff, front and centre");

  // Taking the hero off the board leaves no player, so both prompts must do without one.
  const zoo = Design.parse({ ...base, board: base.board.filter(({ key }) => key !== "hero") });
  const prompts = [coverPrompt(zoo), snapshotPrompt(zoo, zoo.style, { kind: "level", caption: "" })].join("\n");
  expect(prompts).toContain("It shows the game's world at its most striking");
  expect(prompts).not.toMatch(/hero|The player, /);
});

// The cast is counted after the pictures before it: a screenshot makes Mira second, two style
// pictures make her third. Three style pictures leave one place, so King isn't named beside her.
test.each([
  [{ screenshot: true, cast: ["Mira", "King"] }, "The second and third attached pictures show Mira and King as"],
  [{ style: 2, cast: ["Mira"] }, "The third attached picture shows Mira as"],
  [{ cast: ["Mira"] }, "The first attached picture shows Mira as"], // the look's picture couldn't be read
  [{ style: 3, cast: ["Mira", "King"] }, "The fourth attached picture shows Mira as"], // only four are sent
])("a cover names the pictures that go along: %o", (pictures, words) => {
  expect(coverPrompt(tavernGame(), pictures)).toContain(words);
});

test("a sheet of body parts names the pictures that go along", () => {
  const game = tavernGame();
  const notes = (attached: object) => rigPartsPrompt(game, objectOf(game, "hero"), [], attached);
  // The dot doesn't match a line break, so the two notes must stand on lines that follow each
  // other directly.
  expect(notes({ sheet: true, styleReferences: true })).toMatch(
    /The second attached picture is .*\nThe pictures after it/,
  );
  expect(notes({ styleReferences: true })).toMatch(/The later attached pictures are style references/);
  expect(notes({ styleReferences: true })).not.toMatch(/second attached/);
});

test("the story says what an entry is like and where it belongs", () => {
  const bars = [20, 50, 80].map((value) => ({ low: "Shy", high: "Bold", value }));
  expect(detailsOf([{ id: "p_1", kind: "bars", title: " ", bars }])).toBe("Traits: shy, bold");

  // Puts the isle inside the town, which itself lies in the isle. The climb from the inn must name
  // each once and then stop.
  const lore = smallGame.lore.map((entry) => (entry.key === "isle" ? { ...entry, parent: "town" } : entry));
  const inn = lore.find(({ key }) => key === "inn");
  expect(contextOf({ lore }, inn ?? {})).toBe("It belongs to Cliff Town (Location), in The Isle (Location).");

  const map = smallGame.lore.find(({ kind }) => kind === "map");
  expect(map && loreConceptPrompt(smallGame, map, {})).toContain("Cliff Town (Location), centre; The Isle (Location).");
  // The first number runs from left to right, the second from top to bottom. A middle height is
  // left out, so (0.1, 0.5) is just "left".
  expect([areaOf(0.9, 0.1), areaOf(0.1, 0.5), areaOf(1, 1)]).toEqual(["top right", "left", "bottom right"]);
});
