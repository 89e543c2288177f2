/*
 * Checks the planning functions on small designs that the helpers build. Each test makes its own
 * design, so none needs another to run first. The ids written out here, such as n_fox in a busy
 * key or an edit, follow from the names given to thing. Only the test about edits compares cards
 * by identity, because there it matters whether a card was kept or made anew.
 */
import { expect, test } from "vitest";
import type { PendingReview } from "../history.ts";
import { attentionRows, libraryView, pendingByObject, sameRows, toDoRows } from "./library.ts";
import { gameStrip, goTo, NEW_MENU, newEntryForGroup, newObjectEdit } from "./pages.ts";
import { applied, board, cutPicture, frames, gameOf, object, person, thing } from "./testing/games.ts";

const names = (list: readonly { name: string }[]) => list.map(({ name }) => name);

test("cards are grouped by kind, the player first, and filters and searches leave the counts alone", () => {
  // Ghost is a character by kind but a tile by format, and the format decides its group. Nan
  // stands before Hero on the board, so Hero can lead the group only as the player, although the
  // design picks none.
  const design = gameOf({
    board: [
      thing("Nan", "character", { image: cutPicture("a") }),
      thing("Hero", "character"),
      thing("Ghost", "character", { format: "tile" }),
      thing("Lamp", "item", { description: "Gives LÏGHT." }),
    ],
    characters: [person("Nan", { object: "n_nan" })],
  });
  const all = libraryView(design, { aiChanged: new Map([["n_lamp", 2]]) });
  expect(all.groups.map(({ label, cards }) => [label, ...names(cards)])).toEqual([
    ["Characters", "Hero", "Nan"],
    ["Items", "Lamp"],
    ["Tiles", "Ghost"],
  ]);
  expect(all.counts).toEqual({ all: 4, attention: 3, notDrawn: 3, aiChanged: 1 });
  // The search ignores case, accents and outer blanks, and finds Lamp by its description.
  const found = libraryView(design, {}, { filter: "notDrawn", search: " light " });
  expect(found.groups.flatMap(({ cards }) => names(cards))).toEqual(["Lamp"]);
  expect(found.kinds.map(({ count }) => count)).toEqual([2, 1, 1]);
  // An unknown filter lets no card through instead of falling back on all.
  expect(libraryView(design, {}, { filter: "gone" as never }).groups).toEqual([]);
  // Rows follow the board, not the groups, so Ghost comes before Lamp.
  expect(attentionRows(all.all).notDrawn.map((row) => row.object.name)).toEqual(["Hero", "Ghost", "Lamp"]);
});

test("what is being made keeps its place in the list of what is to do, and what is left of it can still be done", () => {
  const animations = ["idle", "run"].map((name) => ({ id: `a_${name}`, name }));
  const fox = thing("Fox", "creature", { image: cutPicture("a"), animations });
  const design = board(thing("Sword", "item"), fox, thing("Chest", "prop"));
  // Sword is being made as a whole, but only one of Fox's two animations is. Fox's row therefore
  // stays open with one left to animate, while Sword's is missing from the newest rows and is
  // marked as making.
  const busy = new Set(["n_sword", "n_fox:a_idle:down"]);
  const { notDrawn } = toDoRows(design, { busy }, {});
  expect(notDrawn.map(({ object, item, settled }) => [object.name, settled ?? item.actions[0]?.label])).toEqual([
    ["Fox", "Animate 1"],
    ["Sword", "making"],
    ["Chest", "Draw concept"],
  ]);
});

test("where a list stands still, no other step comes to where one was, and what is done is told from what is left", () => {
  const wolf = (image: object) =>
    board(thing("Wolf", "creature", { image, animations: [{ id: "a_1", name: "idle" }] }));
  const [whole, cuttable] = [wolf(cutPicture("a", { sprite: undefined })), wolf(cutPicture("b"))];
  const steps = (before: typeof whole, now: typeof whole) =>
    sameRows(toDoRows(before, {}, {}), toDoRows(now, {}, {}), "done").notDrawn[0]?.item.actions.map(
      ({ label, disabled }) => [label, disabled],
    );
  // The redraw is no longer on offer, so it stays as a disabled step rather than letting the list
  // move up.
  expect(steps(whole, cuttable)).toEqual([
    ["Animate 1", undefined],
    ["Redraw concept", "Done"],
  ]);
  // The redraw that is now needed isn't added; it shows only as the reason why animating is
  // disabled.
  expect(steps(cuttable, whole)).toEqual([["Animate 1", "Redraw the concept on a plain background first"]]);

  const problems = ["no size", "no name"].map((message) => {
    return { severity: "error", where: { kind: "node", id: "n_wolf" }, message } as const;
  });
  const rows = (left: typeof problems) => toDoRows(cuttable, { problems: left }, {});
  // Both problems belong to Wolf, so rows must be matched by item and not just by object.
  const held = sameRows(rows(problems), rows(problems.slice(1)), "done").problems;
  expect(held.map(({ item, settled }) => [item.message, settled])).toEqual([
    ["No size", "done"],
    ["No name", undefined],
  ]);
});

test("a card plays its idle, else the first animation that has frames", () => {
  const animations = [
    { id: "a_1", name: "run", sheet: frames("s") },
    { id: "a_2", name: "idle" },
  ];
  const design = board(thing("Fox", "creature", { animations }));
  expect(libraryView(design).all[0]?.hoverAnimation).toBe("a_1");
});

test("an edit makes new cards only for the objects that it concerns", () => {
  const design = board(thing("Hero"), thing("Nan"), thing("Lamp", "item"), thing("Fox", "creature"));
  const changed = (edit: object) => {
    const before = libraryView(design).all;
    const after = libraryView(applied(design, [edit as never])).all;
    // libraryCard hands back the kept card as long as the node and everything from cardInputs are
    // the same, so a different card means that one of them changed.
    return names(after.filter((card, index) => card !== before[index]));
  };
  expect(changed({ type: "node.update", id: "n_fox", patch: { description: "It bites." } })).toEqual(["Fox"]);
  // The style is an input of each card, so picking a player renews all four.
  expect(changed({ type: "style.scale", patch: { player: { object: "n_nan" } } })).toHaveLength(4);
  // Only the player's card asks whether the game fights, and Hero is the player here.
  expect(changed({ type: "mechanic.upsert", name: "Melee", description: "" })).toEqual(["Hero"]);
  expect(changed({ type: "character.upsert", character: { id: "", key: "nan", name: "Nan" } })).toEqual(["Nan"]);
  const before = libraryView(design).all;
  const busy = libraryView(design, { busy: new Set(["n_lamp"]) }).all;
  expect(names(busy.filter((card, index) => card !== before[index]))).toEqual(["Lamp"]);
});

test("the pages tell how far the game is", () => {
  const status = (design: Parameters<typeof gameStrip>[0]) => gameStrip(design).map((card) => card.status);
  const empty = gameOf({});
  expect(status(empty)).toEqual(["Not written", "No sprite style", "No player", "None yet", "None yet", "None yet"]);
  expect(gameStrip(empty).filter(({ unset }) => unset)).toHaveLength(3);
  const begun = gameOf({
    concept: [{ id: "s", title: "The game" }],
    style: { preset: "ink", camera: "side" },
    board: [thing("Hero")],
    characters: [person("Nan")],
    lore: [person("Town"), person("Inn")],
  });
  expect(status(begun).slice(0, 3)).toEqual(["1 section", "Ink and wash · Side view", "Hero"]);
  expect(status(begun)[4]).toBe("1 character · 2 world entries");
});

test("going somewhere by name finds beginnings first", () => {
  const many = board(...Array.from({ length: 20 }, (_, i) => thing(`Prop ${i}`, "prop")));
  // For a blank search the twenty props break off after Prop 7, so that other entries still get a
  // place behind them.
  expect(names(goTo(many, " ")).slice(7)).toEqual(["Prop 7", "Game document", "Style", "Player", "Mechanics"]);
  const swords = board(
    thing("Broadsword", "item"),
    thing("Lamp", "item", { description: "Not a sword" }),
    thing("Sword", "item"),
  );
  expect(names(goTo(swords, "SW"))).toEqual(["Sword", "Broadsword", "Lamp"]);
  expect(names(goTo(board(thing("Café")), "cafe"))).toContain("Café");
  expect(names(goTo(swords, "none yet"))).toEqual(["Mechanics", "Story", "Sounds"]);
});

test("a new object has a name of its own, and a new player is the player", () => {
  const design = board(thing("hero"), thing("x".repeat(60), "prop"));
  const [player] = NEW_MENU;
  const prop = newEntryForGroup("props");
  if (!player || !prop) throw new Error("no entries");
  // The name is trimmed, and hero on the board takes it whatever the case, so a number is added.
  const hero = newObjectEdit(design, player, " Hero ");
  const after = applied(design, [hero.edit]);
  expect(object(after, "Hero 2").id).toBe(hero.id);
  expect(after.style.scale.player.object).toBe(hero.id);
  const name = (given?: string) => applied(design, [newObjectEdit(design, prop, given).edit]).board.at(-1)?.name;
  // The clash with the 60 x on the board shows that the 70 are shortened before names are
  // compared. The number then takes the place of letters: 56 and " 2" make 58 characters.
  expect([name(), name(" "), name("x".repeat(70))]).toEqual(["New prop", "New object", `${"x".repeat(56)} 2`]);
});

test("changes that wait for review are filed under their object", () => {
  const item = (key: string, fields: object = {}) => ({
    key,
    label: "L",
    summary: "S",
    op: "change",
    overwroteUser: false,
    ...fields,
  });
  // Mira is played by n_hero and the mechanic names it as owner, so both are filed there; the
  // sound belongs to no object and is left out.
  const review = [
    {
      changesetId: "cs_1",
      items: [
        item("node:n_hero", { fields: ["image", "grip", "name"] }),
        item("character:ch_mira", { fields: ["image"] }),
        item("mechanic:m_1", { owner: "n_hero" }),
        item("sound:s_1"),
        item("node:n_gone", { op: "remove" }),
      ],
    },
  ] as unknown as PendingReview[];
  const pending = pendingByObject(gameOf({ characters: [person("Mira", { object: "n_hero" })] }), review);
  // Image and grip both belong to the concept, which is listed once, and name falls under the
  // brief. The character's image counts as brief too, because fields are sorted into stages only
  // for changes to the object itself.
  expect(pending.get("n_hero")?.map(({ stages }) => stages)).toEqual([["concept", "brief"], ["brief"], ["brief"]]);
  expect([...pending.keys()]).toEqual(["n_hero", "n_gone"]);
});
