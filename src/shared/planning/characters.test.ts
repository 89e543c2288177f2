/*
 * Checks how board objects are tied to Story characters, and that the steps offered for an
 * object's needs do settle them. Plans are built from a design and applied to it, and the
 * resulting design is compared with what the plan's `fallout` promised or with a table of expected
 * pictures. Small handmade games pin down single cases first; sweeps over seeded random games then
 * check rules that must hold everywhere, such as who the player is and that nobody is added twice.
 * Expectations in the sweeps carry the seed, so a failure names the game that broke.
 */
import { expect, test } from "vitest";
import { norm, storyOf, worldGaps } from "../brief/story-links.ts";
import { playerNode } from "../design/cast.ts";
import type { Design } from "../design/design.ts";
import type { BoardNode } from "../design/records/node.ts";
import { linkConcepts } from "../design/shared-pictures.ts";
import type { Edit } from "../edits/edit.ts";
import { numbers } from "../testing/random.ts";
import { type AttentionItem, attentionOf } from "./attention.ts";
import { deleteObjectEdits, type EditPlan, newCharacterEdits, pickPlayer, playsEdits } from "./character-edits.ts";
import type { EstimateJob } from "./estimate.ts";
import { addToStory, connectWorld, linkToStory } from "./join-story.ts";
import { characterOf } from "./roles.ts";
import { applied, cutPicture, drawn, gameOf, object, person, randomGame, thing } from "./testing/games.ts";

/**
 * Also sets the floor for how many free and paid steps the sweep below must have tried.
 */
const GAMES = 1000;

function planned(design: Design, plan: EditPlan): { design: Design; edits: Edit[]; fallout: string[] } {
  // A refused plan fails the test with its own error. Tests that expect a refusal compare the plan
  // directly instead of coming through here.
  if (!plan.ok) throw new Error(plan.error);
  return { design: applied(design, plan.edits), edits: plan.edits, fallout: plan.fallout };
}

/**
 * Found by its label, so the text must match the one in `attention.ts` exactly. Other actions
 * contribute no edits.
 */
const storyAction = ({ actions }: AttentionItem) =>
  actions.flatMap(({ label, edits = [] }) => (label === "Make a story character" ? edits : []));

function forRandomGames(check: (design: Design, seed: number) => void): void {
  // The seed is all that a game is made from, so one failing game can be built again from its
  // number alone.
  for (let seed = 1; seed <= GAMES; seed++) check(randomGame(numbers(seed)), seed);
}

test("a player who was found by rule stays the player, and says so", () => {
  // Nobody has picked a player here: Mira holds the role by rule, and no character stands behind
  // her yet. That is the situation in which an edit could hand the role to Bo.
  const design = gameOf({
    board: [thing("Mira"), thing("Bo")],
    characters: [person("Nan", { object: "n_bo" }), person("Bran")],
  });
  const mira = object(design, "Mira");
  const made = planned(design, newCharacterEdits(design, mira));
  // Mira played nobody before, so the pinned role is the only side effect to tell. The next line
  // checks that it was really written into the style and not just announced.
  expect(made.fallout).toEqual(["Mira stays the player"]);
  expect(made.design.style.scale.player.object).toBe("n_mira");
  expect(made.design.characters.at(-1)).toMatchObject({ key: "mira", name: "Mira", role: "npc", object: "n_mira" });

  // Planned from the first design again, not from `made`. Nan leaves Bo for Mira, and the line
  // about the player comes last because it is appended to the others.
  const cast = planned(design, playsEdits(design, mira, "ch_nan"));
  expect(cast.fallout).toEqual(["Nan stops being played by Bo", "Mira stays the player"]);
  expect(playsEdits(design, mira, "ch_gone")).toEqual({ ok: false, error: "that character is gone" });
  // In `made` Mira is the picked player, so deleting her also clears the pick. Bo doesn't inherit
  // the role, and the plan has to say that the game is left without a player.
  const gone = planned(made.design, deleteObjectEdits(made.design, mira));
  expect(gone.fallout).toEqual(["Mira is no longer played by anything", "the game has no player until one is picked"]);
});

test("art follows the character that an object plays now", () => {
  const design = gameOf({
    board: [thing("Hero", "character", { from: { kind: "character", key: "mira" } }), thing("Bo")],
    characters: [person("Mira", { role: "player", object: "n_hero" }), person("Bran", { object: "n_bo" })],
  });
  const story = (after: Design, name: string) => storyOf(after, object(after, name))?.name;
  // Hero starts out drawn after Mira. Taking over Bran has to change that too, and it leaves Bo
  // with nobody, hence the undefined.
  const bran = planned(design, playsEdits(design, object(design, "Hero"), "ch_bran")).design;
  expect([story(bran, "Hero"), story(bran, "Bo")]).toEqual(["Bran", undefined]);
  const other = planned(bran, newCharacterEdits(bran, object(bran, "Hero"))).design;
  expect(story(other, "Hero")).toBe("Hero");
  // Called without a character, the plan makes the object play nobody and clears `from`, so its
  // art no longer follows anyone.
  const cut = planned(other, playsEdits(other, object(other, "Hero"))).design;
  expect(object(cut, "Hero").from).toBeUndefined();
});

/**
 * The hour gives both the id and the age, so `art_11` is newer than `art_10`. It needs two digits,
 * or the timestamp isn't valid ISO.
 */
const art = (hour: number) => cutPicture(`art_${hour}`, { createdAt: `2026-03-01T${hour}:00:00Z` });
const faces = ({ board, characters }: Design) =>
  Object.fromEntries([
    ...board.map(({ name, sheet }) => [name, sheet?.id]),
    ...characters.map(({ name, concept }) => [name, concept?.id]),
  ]);

// Each row has a title, the fields of the starting game, a function that makes the edits from that
// game, and the picture id expected under each name.
test.each<[string, Parameters<typeof gameOf>[0], (design: Design) => Edit[], object]>([
  [
    "an object that is tied to a drawn character takes their concept art",
    { board: [thing("Aldric")], characters: [person("Aldric", { concept: art(10) })] },
    (design) => linkToStory(design, "n_aldric"),
    { Aldric: "art_10" },
  ],
  [
    "of two pictures the newer wins when a character is cast, here the character's",
    { board: [thing("Knight", "character", { sheet: art(10) })], characters: [person("Bran", { concept: art(11) })] },
    (design) => planned(design, playsEdits(design, object(design, "Knight"), "ch_bran")).edits,
    { Knight: "art_11", Bran: "art_11" },
  ],
  [
    "and here the object's",
    {
      board: [thing("Knight", "character", { from: { kind: "character", key: "gone" }, sheet: art(12) })],
      characters: [person("Bran", { role: "player", concept: art(11) })],
    },
    (design) => planned(design, playsEdits(design, object(design, "Knight"), "ch_bran")).edits,
    { Knight: "art_12", Bran: "art_12" },
  ],
  [
    "the first object isn't the hero when the Story knows them by name",
    {
      characters: [person("Bran", { role: "player", concept: art(10) }), person("Bo", { concept: art(11) })],
    },
    (design) => {
      const bo: Edit = { type: "node.add", node: { id: "n_bo", name: "Bo", kind: "character" } };
      const bran: Edit = { type: "node.add", node: { id: "n_bran", name: "Bran", kind: "character" } };
      // Links are planned against the board as it stands, so Bo has to be on it first. At that
      // moment he is there without Bran, the hero, and must still get his own `art_11` and not
      // Bran's `art_10`.
      const withBo = applied(design, [bo]);
      const links = linkToStory(withBo, "n_bo");
      const withBoth = applied(withBo, [...links, bran]);
      // The same steps as one list, because the test applies it to the starting game, where
      // neither object has been added yet.
      return [bo, ...links, bran, ...linkToStory(withBoth, "n_bran")];
    },
    { Bo: "art_11", Bran: "art_10" },
  ],
  [
    "a further view keeps its own when the one that showed the character plays somebody new",
    {
      board: [
        thing("Hero"),
        thing("Bran (side view)", "character", { from: { kind: "character", key: "bran" }, sheet: art(10) }),
        thing("Knight", "character", { from: { kind: "character", key: "bran" }, sheet: art(11) }),
      ],
      characters: [person("Bran", { concept: art(11) })],
    },
    () => [{ type: "character.upsert", character: { key: "bo", name: "Bo", object: "n_knight", concept: art(12) } }],
    { "Bran (side view)": "art_10", Knight: "art_12", Bran: "art_11", Bo: "art_12" },
  ],
  [
    "another player keeps the face they have",
    {
      board: [thing("Knight", "character", { sheet: art(11) }), thing("Bear", "creature", { sheet: art(10) })],
      characters: [person("Bran", { role: "player", concept: art(11) })],
    },
    (design) => [pickPlayer(object(design, "Bear")).edit],
    { Knight: "art_11", Bear: "art_10", Bran: "art_11" },
  ],
  [
    "whoever is the player once the hero is deleted doesn't get the hero's face",
    {
      board: [thing("Knight", "character", { sheet: art(11) }), thing("Bo")],
      characters: [person("Bran", { role: "player", object: "n_knight", concept: art(11) })],
    },
    (design) => planned(design, deleteObjectEdits(design, object(design, "Knight"))).edits,
    { Bo: undefined, Bran: "art_11" },
  ],
])("one picture for an object and its character: %s", (_, fields, edits, expected) => {
  const design = gameOf(fields);
  const after = applied(design, edits(design));
  // `toEqual` treats a key holding undefined like a missing one, so "Bo: undefined" states that Bo
  // has no picture.
  expect(faces(after)).toEqual(expected);
  expect(linkConcepts(after)).toBe(after); // opening the game changes nothing more
});

test("objects are joined to the entries that wait for them, and the player stays or becomes the hero", () => {
  const joined = (fields: object) => {
    const design = gameOf({ ...fields });
    return applied(design, connectWorld(design));
  };
  // Still one character afterwards: the waiting Mira is joined to the object instead of being
  // added a second time.
  const npc = joined({ board: [thing("Mira")], characters: [person("Mira")] });
  expect([npc.characters.length, playerNode(npc)?.name]).toEqual([1, "Mira"]);

  // Bo is first on the board, but the Story's hero is Mira. She must end up as the player, and Bo
  // joins as an npc.
  const hero = joined({ board: [thing("Bo"), thing("Mira")], characters: [person("Mira", { role: "player" })] });
  expect(hero.characters.map(({ name, role }) => [name, role])).toEqual([
    ["Mira", "player"],
    ["Bo", "npc"],
  ]);
  expect(playerNode(hero)?.name).toBe("Mira");

  // Two views of one car share a single lore entry under the name without the view. The narrator
  // has no object on the board and is marked `storyOnly`.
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
  // Nothing in the Story waits for the fox, so linking gives no edits. `addToStory`, at the end of
  // this test, goes further and makes an entry for it.
  expect(linkToStory(bruno, "n_fox")).toEqual([]);
  const heroes = gameOf({
    board: [thing("Ben"), thing("Anna")],
    characters: [person("Anna", { role: "player" }), person("Ben", { role: "player", object: "n_ben" })],
  });
  // Anna is `board[1]`. She is joined to her own waiting entry although it has the role of player
  // too, and Ben, who is already played, stays the player.
  const both = applied(heroes, attentionOf(heroes, heroes.board[1] as BoardNode).flatMap(storyAction));
  expect([characterOf(both, "n_anna")?.key, playerNode(both)?.name]).toEqual(["anna", "Ben"]);
  const view = gameOf({
    board: [thing("Mira"), thing("Bo"), thing("Bo (side view)")],
    characters: [person("Bo", { object: "n_bo" })],
  });
  // The side view is tied to Bo through `from` alone; taking over his `object` would leave the
  // main view without a character.
  const joinedView = applied(view, attentionOf(view, view.board[2] as BoardNode).flatMap(storyAction));
  expect(joinedView.characters).toEqual(view.characters); // who is played keeps their object
  expect(joinedView.board[2]?.from?.key).toBe("bo");
  expect(addToStory(bruno, "n_fox").map(({ type }) => type)).toEqual(["lore.upsert", "node.update"]);
});

test("in any game, each plan leaves the player that its lines name", () => {
  forRandomGames((design, seed) => {
    const before = playerNode(design)?.name;
    for (const node of design.board) {
      // Covers deleting, making a character, playing nobody and playing each character, for each
      // object on the board.
      const plans = [
        deleteObjectEdits(design, node),
        newCharacterEdits(design, node),
        playsEdits(design, node),
        ...design.characters.map(({ id }) => playsEdits(design, node, id)),
      ];
      for (const plan of plans) {
        const { design: after, fallout } = planned(design, plan);
        // Reads the name back out of the plain words: "Bo becomes the player" gives "Bo".
        // Rewording those lines in the plans means changing this pattern too.
        const told = fallout.map((line) => /^(.*) (?:becomes|stays) the player$/.exec(line)?.[1]).find(Boolean);
        const none = fallout.includes("the game has no player until one is picked");
        const now = playerNode(after)?.name;
        const chosen = before === undefined ? now : before; // a game without a player may get one
        // A line about the player must be true, and silence must mean that the player is
        // unchanged. A told name therefore wins over the former player, and the line about having
        // none wins over both.
        expect([seed, now]).toEqual([seed, none ? undefined : (told ?? chosen)]);
      }
    }
  });
});

test("in any game, each step settles the need that offers it, costs what it shows, and makes nothing twice", () => {
  const tried = { free: 0, paid: 0 };
  forRandomGames((design, seed) => {
    for (const node of design.board) {
      // No problems or running jobs are passed in, so the needs come from the design alone.
      for (const item of attentionOf(design, node)) {
        for (const { label, edits, job, cents, disabled } of item.actions) {
          if (disabled || label === "Redraw concept") continue; // that one makes others possible
          if (job) expect([seed, label, (cents ?? 0) > 0]).toEqual([seed, label, true]);
          // Free steps bring their own edits. For paid ones `drawn` supplies the edits that stand
          // for the finished job, so nothing is really generated.
          const after = applied(design, edits ?? drawn(design, node, job as EstimateJob));
          // Looked up again by id because `node` belongs to the design before the step and would
          // still show the old need.
          const now = after.board.find(({ id }) => id === node.id) as typeof node;
          const left = attentionOf(after, now).map(({ id }) => id);
          // Only the need that offered the step has to be gone. Others may remain, or appear
          // because of it.
          expect([seed, label, left.includes(item.id)]).toEqual([seed, label, false]);
          expectNoDoubles(design, after, seed);
          tried[job ? "paid" : "free"]++;
        }
      }
    }
  });
  // Without this the sweep would also pass if the games offered hardly any steps. With 1000 games,
  // both kinds must have been tried more than 500 times.
  expect(Math.min(tried.free, tried.paid)).toBeGreaterThan(GAMES / 2);
});

test("in any game, joining the world leaves no object outside, keeps a player, and is done once", () => {
  forRandomGames((design, seed) => {
    const after = applied(design, connectWorld(design));
    expect([seed, worldGaps(after).notInStory]).toEqual([seed, []]);
    // Joining a second time must find nothing to do, or repeating it would keep changing the game.
    expect([seed, connectWorld(after)]).toEqual([seed, []]);
    // Asks for some player, not the same one, since the role may pass to the Story's hero. Games
    // that had none are left out.
    if (playerNode(design)) expect([seed, playerNode(after)]).not.toEqual([seed, undefined]);
    expectNoDoubles(design, after, seed);
  });
});

/** No character was added for somebody who was there and waiting, and no animation under a name that was there. */
function expectNoDoubles(before: Design, after: Design, seed: number): void {
  const ids = new Set(before.characters.map(({ id }) => id));
  const onBoard = new Set(after.board.map(({ id }) => id));
  // Characters from before who still have no object on the board, whether they name none or one
  // that isn't there.
  const waiting = after.characters.filter(({ id, object: played }) => ids.has(id) && !onBoard.has(played ?? ""));
  const added = after.characters.filter(({ id }) => !ids.has(id)).map(({ name }) => norm(name));
  // Names are compared in normalised form, so a new entry that differs from a waiting one only in
  // what `norm` evens out still counts as a double.
  expect([seed, waiting.filter(({ name }) => added.includes(norm(name)))]).toEqual([seed, []]);
  // The steps checked here change objects in place, so the board must neither grow nor shrink.
  expect(after.board).toHaveLength(before.board.length);
  for (const { animations } of after.board) {
    const names = animations.map(({ name }) => norm(name));
    expect([seed, new Set(names).size]).toEqual([seed, names.length]);
  }
}
