import { expect, test } from "vitest";
import { norm, storyOf, worldGaps } from "../brief/story-links.ts";
import { playerNode } from "../design/cast.ts";
import type { Design } from "../design/design.ts";
import { numbers } from "../testing/random.ts";
import { attentionOf } from "./attention.ts";
import { deleteObjectEdits, type EditPlan, newCharacterEdits, playsEdits } from "./character-edits.ts";
import type { EstimateJob } from "./estimate.ts";
import { addToStory, connectWorld, linkToStory } from "./join-story.ts";
import { characterOf } from "./roles.ts";
import { applied, drawn, gameOf, object, person, randomGame, thing } from "./testing/games.ts";

const GAMES = 1000;

function planned(design: Design, plan: EditPlan): { design: Design; fallout: string[] } {
  if (!plan.ok) throw new Error(plan.error);
  return { design: applied(design, plan.edits), fallout: plan.fallout };
}

function forRandomGames(check: (design: Design, seed: number) => void): void {
  for (let seed = 1; seed <= GAMES; seed++) check(randomGame(numbers(seed)), seed);
}

test("a player who was found by rule stays the player, and says so", () => {
  const design = gameOf({
    board: [thing("Mira"), thing("Bo")],
    characters: [person("Nan", { object: "n_bo" }), person("Bran")],
  });
  const mira = object(design, "Mira");
  const made = planned(design, newCharacterEdits(design, mira));
  expect(made.fallout).toEqual(["Mira stays the player"]);
  expect(made.design.style.scale.player.object).toBe("n_mira");
  expect(made.design.characters.at(-1)).toMatchObject({ key: "mira", name: "Mira", role: "npc", object: "n_mira" });

  const cast = planned(design, playsEdits(design, mira, "ch_nan"));
  expect(cast.fallout).toEqual(["Nan stops being played by Bo", "Mira stays the player"]);
  expect(playsEdits(design, mira, "ch_gone")).toEqual({ ok: false, error: "that character is gone" });
  const gone = planned(made.design, deleteObjectEdits(made.design, mira));
  expect(gone.fallout).toEqual(["Mira is no longer played by anything", "the game has no player until one is picked"]);
});

test("art follows the character that an object plays now", () => {
  const design = gameOf({
    board: [thing("Hero", "character", { from: { kind: "character", key: "mira" } }), thing("Bo")],
    characters: [person("Mira", { role: "player", object: "n_hero" }), person("Bran", { object: "n_bo" })],
  });
  const story = (after: Design, name: string) => storyOf(after, object(after, name))?.name;
  const bran = planned(design, playsEdits(design, object(design, "Hero"), "ch_bran")).design;
  expect([story(bran, "Hero"), story(bran, "Bo")]).toEqual(["Bran", undefined]);
  const other = planned(bran, newCharacterEdits(bran, object(bran, "Hero"))).design;
  expect(story(other, "Hero")).toBe("Hero");
  const cut = planned(other, playsEdits(other, object(other, "Hero"))).design;
  expect(object(cut, "Hero").from).toBeUndefined();
});

test("objects are joined to the entries that wait for them, and the player stays or becomes the hero", () => {
  const joined = (fields: object) => {
    const design = gameOf({ ...fields });
    return applied(design, connectWorld(design));
  };
  const npc = joined({ board: [thing("Mira")], characters: [person("Mira")] });
  expect([npc.characters.length, playerNode(npc)?.name]).toEqual([1, "Mira"]);

  const hero = joined({ board: [thing("Bo"), thing("Mira")], characters: [person("Mira", { role: "player" })] });
  expect(hero.characters.map(({ name, role }) => [name, role])).toEqual([
    ["Mira", "player"],
    ["Bo", "npc"],
  ]);
  expect(playerNode(hero)?.name).toBe("Mira");

  const car = joined({
    board: [thing("Red car (side view)", "vehicle"), thing("Red car - front", "vehicle")],
    characters: [person("Teller", { role: "narrator" })],
  });
  expect(car.lore).toMatchObject([{ name: "Red car", type: "Vehicle", kind: "item" }]);
  expect(car.characters[0]?.storyOnly).toBe(true);

  const bruno = gameOf({
    board: [thing("Mira"), thing("Bruno"), thing("Fox", "creature")],
    characters: [person("Bruno")],
  });
  expect(characterOf(applied(bruno, linkToStory(bruno, "n_bruno")), "n_bruno")?.key).toBe("bruno");
  expect(linkToStory(bruno, "n_fox")).toEqual([]);
  expect(addToStory(bruno, "n_fox").map(({ type }) => type)).toEqual(["lore.upsert", "node.update"]);
});

test("in any game, each plan leaves the player that its lines name", () => {
  forRandomGames((design, seed) => {
    const before = playerNode(design)?.name;
    for (const node of design.board) {
      const plans = [
        deleteObjectEdits(design, node),
        newCharacterEdits(design, node),
        playsEdits(design, node),
        ...design.characters.map(({ id }) => playsEdits(design, node, id)),
      ];
      for (const plan of plans) {
        const { design: after, fallout } = planned(design, plan);
        const told = fallout.map((line) => /^(.*) (?:becomes|stays) the player$/.exec(line)?.[1]).find(Boolean);
        const none = fallout.includes("the game has no player until one is picked");
        const now = playerNode(after)?.name;
        const chosen = before === undefined ? now : before; // a game without a player may get one
        expect([seed, now]).toEqual([seed, none ? undefined : (told ?? chosen)]);
      }
    }
  });
});

test("in any game, each step settles the need that offers it, costs what it shows, and makes nothing twice", () => {
  const tried = { free: 0, paid: 0 };
  forRandomGames((design, seed) => {
    for (const node of design.board) {
      for (const item of attentionOf(design, node)) {
        for (const { label, edits, job, cents, disabled } of item.actions) {
          if (disabled || label === "Redraw concept") continue; // that one makes others possible
          if (job) expect([seed, label, (cents ?? 0) > 0]).toEqual([seed, label, true]);
          const after = applied(design, edits ?? drawn(design, node, job as EstimateJob));
          const now = after.board.find(({ id }) => id === node.id) as typeof node;
          const left = attentionOf(after, now).map(({ id }) => id);
          expect([seed, label, left.includes(item.id)]).toEqual([seed, label, false]);
          expectNoDoubles(design, after, seed);
          tried[job ? "paid" : "free"]++;
        }
      }
    }
  });
  expect(Math.min(tried.free, tried.paid)).toBeGreaterThan(GAMES / 2);
});

test("in any game, joining the world leaves no object outside, keeps a player, and is done once", () => {
  forRandomGames((design, seed) => {
    const after = applied(design, connectWorld(design));
    expect([seed, worldGaps(after).notInStory]).toEqual([seed, []]);
    expect([seed, connectWorld(after)]).toEqual([seed, []]);
    if (playerNode(design)) expect([seed, playerNode(after)]).not.toEqual([seed, undefined]);
    expectNoDoubles(design, after, seed);
  });
});

/** No character was added for somebody who was there and waiting, and no animation under a name that was there. */
function expectNoDoubles(before: Design, after: Design, seed: number): void {
  const ids = new Set(before.characters.map(({ id }) => id));
  const onBoard = new Set(after.board.map(({ id }) => id));
  const waiting = after.characters.filter(({ id, object: played }) => ids.has(id) && !onBoard.has(played ?? ""));
  const added = after.characters.filter(({ id }) => !ids.has(id)).map(({ name }) => norm(name));
  expect([seed, waiting.filter(({ name }) => added.includes(norm(name)))]).toEqual([seed, []]);
  expect(after.board).toHaveLength(before.board.length);
  for (const { animations } of after.board) {
    const names = animations.map(({ name }) => norm(name));
    expect([seed, new Set(names).size]).toEqual([seed, names.length]);
  }
}
