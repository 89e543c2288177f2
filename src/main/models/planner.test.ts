import { expect, test } from "vitest";
import { applyEdit } from "../../shared/edits/apply.ts";
import { smallGame } from "../../shared/edits/testing/small-game.ts";
import { tavernGame } from "../prompts/testing/tavern-game.ts";
import { type ObjectPlan, objectChecklist, planToNodes } from "./object-plan.ts";
import { planObjects, planPlace, type TextModel } from "./planner.ts";

const piece = (name: string) => ({ name, looks: " Red. ", purpose: "It stands there." });
const thing = (name: string, height: number) => ({ ...piece(name), height, solid: true });
const actor = (name: string) => ({ ...thing(name, 3.33), animations: ["walk", "attack", "bite"] });

/**
 * Holds the entries that must be dropped or changed: "sand " repeats Sand, Coin is in the tavern
 * game already, one name is blank, and 31 bats are 62 UTF-16 units, over the limit of 60, so 30
 * remain.
 */
const plan: ObjectPlan = {
  floors: [{ ...piece("Sand"), footprint: { w: 2, h: 2 }, solid: false }],
  walls: [{ ...piece("sand "), footprint: { w: 1, h: 1 }, solid: true }],
  exits: [],
  props: [thing("Coin", 1), thing("  ", 1), thing("🦇".repeat(31), 0.26)],
  interactables: [],
  characters: [actor("Mira"), actor("Olin"), actor("Guard")],
  creatures: [],
  items: [],
  ui: [{ ...piece("Dialogue box"), screen: 25 }],
  effects: [],
  backdrops: [{ ...piece("Dunes"), depth: "far" }],
};

test("a plan becomes the objects that the game lacks, as its scale has them", () => {
  const base = tavernGame({ preset: "painted" });
  // Without the hero the game has no player, so the first planned character has to become one.
  const game = { ...base, board: base.board.filter(({ key }) => key !== "hero") };
  const nodes = planToNodes(plan, game);
  expect(nodes.map(({ name, cells, size }) => [name, cells ?? size])).toEqual([
    ["Sand", undefined],
    ["🦇".repeat(30), 0.25],
    ["Mira", undefined], // the first to come is the player, who is as tall as the scale says
    ["Olin", 3.35],
    ["Guard", 3.35],
    ["Dialogue box", 180],
    ["Dunes", undefined],
  ]);
  // The third node is Mira, whose clips are walk, attack and bite; only walk loops.
  expect(nodes[2]?.animations?.map(({ loop }) => loop)).toEqual([true, false, false]);
  const edits = nodes.map((node) => ({ type: "node.add" as const, node }));
  expect(applyEdit(game, { type: "batch", edits })).toMatchObject({ ok: true });
});

test("the checklist tells what a game has of each category", () => {
  const text = objectChecklist(tavernGame());
  expect(text).toContain("Doorways, stairs, gates, bridges, ladders. At least 1.\n  In the game: Cellar door\n");
  expect(text).toContain("carried or used, from the mechanics.\n  In the game: Coin\n");
  // A front-view game gets the same line without a minimum, so it ends right after the ladders.
  expect(objectChecklist(tavernGame({}, "front"))).toContain("bridges, ladders.\n");
  expect(text).not.toContain("Other objects");
});

test("an AI is asked for what is missing, and of a place only for what belongs to it", async () => {
  const asked: { text: string; schema: { safeParse(value: unknown): { success: boolean } } }[] = [];
  const model: TextModel = async (question) => {
    asked.push(question);
    const metadata = { openrouter: { usage: { cost: 0.2 } } };
    // TextModel is generic over the answer, so a fixed plan fits only through the cast.
    return { answer: plan as never, metadata };
  };
  expect((await planObjects({ model, design: smallGame })).costUsd).toBe(0.2);
  const place = smallGame.lore.find(({ key }) => key === "inn") as (typeof smallGame.lore)[number];
  const planned = await planPlace({ model, design: smallGame, place, image: "data:image/jpeg;base64,AA==" });
  // The fake model returned three characters and a dialogue box here too; planPlace empties those
  // lists whatever the answer holds.
  expect(planned).toMatchObject({ floors: plan.floors, characters: [], ui: [] });
  expect(asked[0]?.text).toMatch(/- Red Vial \(item\)\n[\s\S]*List every object this game needs/);
  expect(asked[1]?.text).toContain("concept art of The Gull, a location in the game's world. It belongs to Cliff Town");
  expect(asked[0]?.schema.safeParse(plan).success).toBe(true);
  expect(asked[0]?.schema.safeParse({ ...plan, floors: undefined }).success).toBe(false);
});
