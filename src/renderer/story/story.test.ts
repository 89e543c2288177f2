/*
 * Checks the story's rules mostly on plain data: small designs are built by hand, passed to the
 * functions behind the pages, and the results compared. The helper world builds a design from lore
 * entries, and made adds a new element through a real edit and finds it again in the result. Only
 * two tests need more than that: one applies edits to a local game, and one replaces localStorage
 * to say what was stored.
 */
import { expect, test, vi } from "vitest";
import type { Design } from "../../shared/design/design.ts";
import { emptyDesign } from "../../shared/design/load.ts";
import { type Character, LoreEntry, type Panel } from "../../shared/design/records/story.ts";
import { applyEdit } from "../../shared/edits/apply.ts";
import { localGame } from "../state/testing/local-game.tsx";
import { mentionsOf } from "./element-cards.tsx";
import { parentChoices, removalPlan } from "./element-page.tsx";
import { changeElement, elementsOf, type ModuleKind, newElement, pathOf, timelineOf } from "./elements.ts";
import { addPanel, addUsualPanels, hasContent, missingPanels, movePanel } from "./panel-list.ts";
import { firstView } from "./story-page.tsx";
import { setConcept, whyNotDrawn } from "./use-concept-art.ts";
import { someOf } from "./world-gaps.tsx";
import { treeOf } from "./world-list.tsx";

type Entry = Partial<LoreEntry> & { key: string };

/** A world of entries that are called by their keys. */
function world(...entries: Entry[]): Design {
  // The entry is spread last, so a name or id given by a test wins over the one made from its key.
  const lore = entries.map((entry) => LoreEntry.parse({ id: `lo_${entry.key}`, name: entry.key, ...entry }));
  return { ...emptyDesign(), lore };
}

/**
 * Finds the element by the key that newElement announced, so it also checks that the edit really
 * used that key. A refused edit throws, which shows its reason in place of a puzzling mismatch
 * later.
 */
function made(design: Design, kind: ModuleKind, parent?: string) {
  const { edit, ref } = newElement(design, kind, parent);
  const result = applyEdit(design, edit);
  if (!result.ok) throw new Error(result.error);
  const el = elementsOf(result.design).find(({ key }) => key === ref.key);
  return { design: result.design, name: el?.name, key: el?.key, el };
}

test("a new element gets the next free name, whoever has it, and the panels of its module", () => {
  const one = made(emptyDesign(), "character");
  expect([one.name, one.key]).toEqual(["New character", "new_character"]);
  expect(one.el?.panels.length).toBeGreaterThan(0);
  // The second name differs in case and still counts as taken, so the number goes on to 3, and the
  // key follows the name.
  const two = made(world({ key: "a", name: "New creature" }, { key: "b", name: "new creature 2" }), "creature", "a");
  expect([two.name, two.key, two.el?.parent]).toEqual(["New creature 3", "new_creature_3", "a"]);
  expect(made(emptyDesign(), "magic").key).toBe("new_magic_system");

  const from = { kind: "character", key: "new_character" } as const; // a hero who was removed, and is still in the Library
  // No character exists in this design; the node's from alone keeps the key taken.
  const left = applyEdit(emptyDesign(), { type: "node.add", node: { name: "Mira", kind: "character", from } });
  expect(left.ok && made(left.design, "character").key).toBe("new_character_2");
  // The key is also taken while a picture is being made for it, even in an empty design.
  const next = newElement(emptyDesign(), "character", undefined, ["story:character:new_character"]); // being drawn
  expect(next.ref.key).toBe("new_character_2");
});

test("events stand in their order, the undated last, and a new one comes after them all", () => {
  // Without an order the when is left out altogether, which is what makes an event undated.
  const event = (key: string, order?: number): Entry => ({
    key,
    kind: "event",
    ...(order === undefined ? {} : { when: { label: "", order } }),
  });
  // Given out of order on purpose: "a" and "b" share order 3 and must come out as a, b although b
  // is given first.
  const design = world(event("lost"), event("late", 7.5), event("b", 3), event("a", 3));
  expect(timelineOf(design).map(({ key }) => key)).toEqual(["a", "b", "late", "lost"]);
  // The highest order is 7.5, so the new event gets 8.5; the undated one plays no part.
  expect(made(design, "event").el).toMatchObject({ when: { label: "", order: 8.5 } });
});

test("entries that hold each other end every walk, and are listed all the same", () => {
  // Each is the other's parent, so a walk up without a check for entries already seen would never
  // end.
  const design = world({ key: "a", kind: "location", parent: "b" }, { key: "b", kind: "location", parent: "a" });
  expect(pathOf(design, "a").map(({ key }) => key)).toEqual(["b", "a"]);
  // Neither entry is a root, yet both must be listed once: "a" stands at the top and "b" one level
  // below it.
  expect(treeOf(design, "location").map(({ el, depth }) => [el.key, depth])).toEqual([
    ["a", 0],
    ["b", 1],
  ]);
});

test("a place can be part of anything but what is inside it, a map, or itself; what holds it now is always a choice", () => {
  const design = world(
    { key: "world", kind: "map" }, // it was a place once
    { key: "town", kind: "location", parent: "world" },
    { key: "inn", kind: "location", parent: "town" },
    { key: "room", kind: "location", parent: "inn" },
    { key: "guild", kind: "faction", parent: "town" },
    { key: "coast", kind: "map" },
  );
  const choices = (key: string) =>
    parentChoices(design, design.lore.find((entry) => entry.key === key) as LoreEntry).map(({ value }) => value);
  // The inn, the room and the guild are inside the town and the coast is a map. The world is a map
  // too, but stays because it holds the town now.
  expect(choices("town")).toEqual(["world"]);
  // The room drops out as it is inside the inn, and both maps do as well. A faction may hold a
  // place, so the guild remains.
  expect(choices("inn")).toEqual(["town", "guild"]);
});

test("panels are added under free titles, moved within the list, and asked about only when something would be lost", () => {
  const text = (title: string, body = ""): Panel => ({ id: `p_${title}`, kind: "text", title, body });
  const panels = [text("Notes"), text("notes 2")];
  // "Notes" is taken, and so is "Notes 2", because case is ignored.
  expect(addPanel(panels, "text").at(-1)?.title).toBe("Notes 3");
  // 24 is the most a page can hold, so neither call may make the list longer.
  const full = Array.from({ length: 24 }, (_, n) => text(`${n}`));
  expect([addPanel(full, "bars"), addUsualPanels(full, "character")].map((all) => all.length)).toEqual([24, 24]);
  expect(movePanel(panels, "p_Notes", 1).map(({ title }) => title)).toEqual(["notes 2", "Notes"]);
  // The first panel has nothing above it, so the list keeps its order.
  expect(movePanel(panels, "p_Notes", -1)).toEqual(panels);

  const usual = addUsualPanels([], "character");
  expect(missingPanels(usual, "character")).toEqual([]);
  // With the first usual panel taken away, that one alone is reported missing.
  expect(missingPanels(usual.slice(1), "character").map(({ title }) => title)).toEqual([usual[0]?.title]);
  expect(usual.filter(hasContent)).toEqual([]); // labels and sliders in the middle say nothing yet
  expect(hasContent(text("History", "Long ago"))).toBe(true);
});

test("an element knows where it is mentioned: each event once, every link of the others, each map once", () => {
  const self = { kind: "lore", key: "inn" } as const;
  const links = (title: string, label = ""): Panel => ({
    id: title,
    kind: "links",
    title,
    links: [{ to: self, label }],
  });
  const pin = (id: string) => ({ id, x: 0.5, y: 0.5, to: self, label: "" });
  // The fire links to the inn from two panels and the coast has two pins on it, to show that each
  // is counted once; the guild's two links must both appear.
  const design = world(
    { key: "inn" },
    { key: "fire", kind: "event", panels: [links("Where"), links("Who")], when: { label: "Year 5", order: 5 } },
    { key: "flood", kind: "event", panels: [links("Where")] },
    { key: "guild", panels: [links("Allies", "Landlord"), links("Debts")] },
    { key: "coast", kind: "map", pins: [pin("1"), pin("2")] },
  );
  // The undated flood comes before the fire here, though it was given after it. A link without a
  // label shows just its panel's title.
  expect(mentionsOf(design, self).map(({ el, detail }) => [el.key, detail])).toEqual([
    ["flood", "Undated · on the timeline"],
    ["fire", "Year 5 · on the timeline"],
    ["guild", "Allies · Landlord"],
    ["guild", "Debts"],
    ["coast", "Pinned on this map"],
  ]);
});

test("a new picture keeps the earlier ones at hand, and nothing is drawn from nothing", () => {
  const picture = (id: string) => ({ id, prompt: "", source: "uploaded", createdAt: "2026-01-01" }) as const;
  const [entry] = world({ key: "a", concept: picture("old"), concepts: [picture("new")] }).lore;
  // The picture "new" leaves the list of earlier ones as it becomes the current one, and "old"
  // takes its place there, so neither is lost or held twice.
  const changed = setConcept(entry as LoreEntry, picture("new"));
  expect([changed.concept?.id, changed.concepts.map(({ id }) => id)]).toEqual(["new", ["old"]]);

  const reasons = ["item", "event", "map"] as const;
  expect(reasons.map((kind) => whyNotDrawn(world({ key: "a", kind }).lore[0] as LoreEntry))).toEqual([
    "Write its appearance first",
    "Describe the moment first",
    "Say what it's a map of first",
  ]);
  // Having a parent is enough for a map to be drawn, even though no entry "b" exists in this
  // world.
  expect(whyNotDrawn(world({ key: "a", kind: "map", parent: "b" }).lore[0] as LoreEntry)).toBeUndefined();
});

test("before an element is removed, the user reads what goes with it, and what comes back", () => {
  const design = world({ key: "town" }, { key: "inn", parent: "town" });
  // The first and last lines of the question are cut off, leaving just those that depend on the
  // element.
  const linesFor = (key: string, generating: string[]) => {
    const plan = removalPlan(design, { kind: "lore", key }, generating);
    return "ask" in plan && plan.ask?.lines?.slice(1, -1);
  };
  expect(linesFor("town", ["story:lore:town"])).toEqual([
    "What is being drawn for it is paid, and comes back with it after an undo.",
    "What's part of it (1) moves up a level.",
  ]);
  // The drawing under way belongs to the town and nothing is part of the inn, so no extra lines
  // remain.
  expect(linesFor("inn", ["story:lore:town"])).toEqual([]);
});

test("changes made quickly one after another build on each other, and none brings a removed element back", async () => {
  const hero = { key: "hero", name: "Hero" };
  const start = applyEdit(emptyDesign(), { type: "character.upsert", character: hero });
  const game = localGame(start.ok ? start.design : {});
  const ref = { kind: "character", key: "hero" } as const;
  // Not awaited yet, so the second change is sent while this one may still be under way. Both must
  // survive, which works because each is a function of the newest element and not a finished copy.
  const first = game.apply(changeElement(ref, (el) => ({ ...el, looks: "Tall" })));
  await game.apply(changeElement(ref, (el) => ({ ...el, name: "Mira" })));
  await first;
  expect(game.latest().characters).toMatchObject([{ looks: "Tall", name: "Mira" }] satisfies Partial<Character>[]);
  await game.apply({ type: "character.remove", key: "hero" });
  // After the removal the change finds no element to work on, and save answers with the reason as
  // text.
  expect(await game.save(changeElement(ref, (el) => ({ ...el, name: "Back" })))).toBe("it was removed meanwhile");
  expect(game.latest().characters).toEqual([]);
});

test("the story opens where it was left, as far as that still exists", () => {
  const design = world({ key: "inn", kind: "location" });
  const opens = (stored: string | null) => {
    vi.stubGlobal("localStorage", { getItem: () => stored });
    return firstView("game", design);
  };
  // The inn is a location, yet the stored module "faction" is kept: the element only has to exist,
  // not to belong to that module.
  expect(opens('{"module":"faction","element":"lore:inn"}')).toEqual({ module: "faction", element: "lore:inn" });
  expect(opens('{"module":"faction","element":"lore:gone"}')).toEqual({ module: "faction", element: null });
  // Nothing stored, broken JSON, an unknown module and a bare null each fall back to the module of
  // the first element, here the inn's.
  for (const broken of [null, "{", '{"module":"nonsense"}', "null"]) {
    expect(opens(broken)).toEqual({ module: "location", element: null });
  }
  vi.unstubAllGlobals();
});

// Up to three names are written out and the rest counted: of five, three are named and "2 more"
// stands for the others.
test.each([
  [["Cart"], "Cart"],
  [["Cart", "Boat", "Sword"], "Cart, Boat and Sword"],
  [["Cart", "Boat", "Sword", "Key", "Lamp"], "Cart, Boat, Sword and 2 more"],
])("names are listed as in a sentence: %j", (names, sentence) => expect(someOf(names)).toBe(sentence));
