/*
 * Proves the edits of the game's title, its concept sections and its mechanics. Most cases start
 * from the small game and compare the whole list afterwards, so a change to a neighbour would show
 * as well. Later tests build on designs made by earlier edits or by hand, to show what happens to
 * others' work and to stored keys.
 */
import { expect, test } from "vitest";
import type { ConceptSection, Design, Mechanic } from "../design/design.ts";
import { tuningKeys } from "../design/keys.ts";
import type { Edit } from "./edit.ts";
import { proveOk, proveRefused } from "./testing/prove-edit.ts";
import { smallGame } from "./testing/small-game.ts";

/**
 * A section with an empty body shows as its heading alone, so "Goals" in the expectations means
 * that the body is empty.
 */
const outline = (design: Design) => design.concept.map(({ title, body }) => (body ? `${title}: ${body}` : title));

// A blank title is accepted and changes nothing, but a missing one is refused.
test("a game keeps its title when the new one is blank", () => {
  expect(proveOk(smallGame, { type: "rename", title: "  First Light " }).design.title).toBe("First Light");
  expect(proveOk(smallGame, { type: "rename", title: "   " }).design.title).toBe("Last Light");
  proveRefused(smallGame, { type: "rename" }, "title must be text");
});

// An id wins over the heading and lets the heading change. Without one, the heading finds the
// section in any letter case and with spaces around it, and the stored spelling stays.
test.each<[string, Partial<Edit>, string[]]>([
  [
    "an id gives the section a new heading",
    { id: "s_pitch", title: " Idea ", body: "x" },
    ["Idea: x", "World: A town on a cliff.", "Goals"],
  ],
  [
    "a heading finds its section and stays as spelled",
    { title: "pitch ", body: "x" },
    ["Pitch: x", "World: A town on a cliff.", "Goals"],
  ],
  ["without a body the section is emptied", { title: "World" }, ["Pitch: Keep the light burning.", "World", "Goals"]],
  [
    "a new one goes after the section named by heading",
    { title: "Cast", after: "PITCH" },
    ["Pitch: Keep the light burning.", "Cast", "World: A town on a cliff.", "Goals"],
  ],
  [
    "a new one goes after the section named by id",
    { title: "Cast", after: "s_goals" },
    ["Pitch: Keep the light burning.", "World: A town on a cliff.", "Goals", "Cast"],
  ],
  [
    "a new one goes last after nothing known",
    { id: "s_none", title: "Cast", after: "x" },
    ["Pitch: Keep the light burning.", "World: A town on a cliff.", "Goals", "Cast"],
  ],
])("section.upsert: %s", (_, fields, expected) => {
  const { design, id } = proveOk(smallGame, { type: "section.upsert", ...fields });
  expect(outline(design)).toEqual(expected);
  // The answered id must belong to a section that is really there. An unknown id such as s_none is
  // never taken over by the new section.
  expect(design.concept.map((section) => section.id)).toContain(id);
  expect(id).not.toBe("s_none");
});

test("sections move and go", () => {
  const order = (edit: Edit) => proveOk(smallGame, edit).design.concept.map((section) => section.id);
  // The index counts in the list without the moved section: s_pitch out, then in at 1 between
  // s_world and s_goals.
  expect(order({ type: "section.move", id: "s_pitch", index: 1 })).toEqual(["s_world", "s_pitch", "s_goals"]);
  // An index past the end means last, and a negative one means first rather than counting from the
  // end.
  expect(order({ type: "section.move", id: "s_pitch", index: 99 })).toEqual(["s_world", "s_goals", "s_pitch"]);
  expect(order({ type: "section.move", id: "s_goals", index: -1 })).toEqual(["s_goals", "s_pitch", "s_world"]);
  expect(order({ type: "section.remove", id: "s_world" })).toEqual(["s_pitch", "s_goals"]);
  // Removing what isn't there is no error, but moving it is.
  expect(order({ type: "section.remove", id: "s_none" })).toEqual(["s_pitch", "s_world", "s_goals"]);
  proveRefused(smallGame, { type: "section.move", id: "s_none", index: 0 }, "no section s_none");
});

// The first entry finds s_goals by its heading and the second finds s_pitch by its id, whatever
// its heading says. The third has the same heading as the first, but s_goals is taken by then, so
// it gets a new id. World is not in the list and goes.
test("a rewritten concept document keeps the ids of the sections that stay", () => {
  const sections = [
    { title: "goals", body: "Win." },
    { id: "s_pitch", title: "Idea", body: "Keep the light burning." },
    { title: "Goals", body: "Again." },
  ];
  const { concept } = proveOk(smallGame, { type: "concept.set", sections }).design;
  expect(concept.slice(0, 2)).toEqual([
    { id: "s_goals", title: "goals", body: "Win." },
    { id: "s_pitch", title: "Idea", body: "Keep the light burning." },
  ]);
  expect(concept[2]).toMatchObject({ title: "Goals", body: "Again." });
  expect(smallGame.concept.map((section) => section.id)).not.toContain(concept[2]?.id);

  expect(proveOk(smallGame, { type: "concept.set", sections: [] }).design.concept).toEqual([]);
  proveRefused(
    smallGame,
    { type: "concept.set", sections: [{ title: " ", body: "x" }] },
    "a concept section needs a heading",
  );
});

// `known` lists the sections the writer had seen. Only those can be removed by leaving them out,
// so World and Goals go while s_new, added meanwhile by somebody else, stays.
test("a writer who says what they know leaves alone what others have done since", () => {
  const known = smallGame.concept.map(({ id }) => id);
  const [first, ...rest] = smallGame.concept as [ConceptSection, ...ConceptSection[]];
  const added = { id: "s_new", title: "Goals, too", body: "Theirs." };
  const now = { ...smallGame, concept: [{ ...first, body: "Theirs." }, added, ...rest] };
  // An id alone keeps a section as it now stands, with the other's text. An id that no longer
  // exists adds nothing. The third heading equals that of s_new, which the writer doesn't know, so
  // it becomes a section of its own instead of overwriting that one.
  const sections = [{ id: first.id }, { id: "s_gone" }, { title: added.title, body: "Mine." }];
  const { concept } = proveOk(now, { type: "concept.set", sections, known }).design;
  expect(concept.map(({ title, body }) => [title, body])).toEqual([
    [first.title, "Theirs."],
    [added.title, "Theirs."],
    [added.title, "Mine."],
  ]);
});

// The same section is sent twice: the first gets the wanted id, and the second must get another,
// since ids stay unique.
test("a new section keeps the id under which its writer goes on, where no other has it", () => {
  const wanted = { id: "s_mine", title: "Mine", body: "" };
  const idsOf = (edit: Partial<Edit>) =>
    proveOk(smallGame, { type: "concept.set", sections: [wanted, wanted], ...edit }).design.concept.map(({ id }) => id);
  const ids = idsOf({ known: smallGame.concept.map(({ id }) => id) });
  expect([ids[0], new Set(ids).size]).toEqual(["s_mine", 2]);
  expect(idsOf({})).not.toContain("s_mine"); // whoever doesn't say what they know gets new ones
});

/**
 * The small game's only mechanic, which is why the expected lists below hold a single entry.
 */
const [light] = smallGame.mechanics as [Mechanic];

// A description left out is emptied, while numbers and object left out stay as they were. Numbers
// that are given replace the whole list, so an empty list clears them.
test.each<[string, Record<string, unknown>, Partial<Mechanic>]>([
  [
    "by id it is renamed and its description replaced",
    { id: "m_light", name: " Lamp " },
    { name: "Lamp", description: "" },
  ],
  ["by name it stays as spelled", { name: "LIGHT", description: "New." }, { description: "New." }],
  ["numbers are replaced whole", { name: "Light", description: "It fades.", numbers: [] }, { numbers: [] }],
  ["another object takes it", { name: "Light", description: "It fades.", object: "n_vial" }, { object: "n_vial" }],
])("mechanic.upsert: %s", (_, fields, expected) => {
  const { design, id } = proveOk(smallGame, { type: "mechanic.upsert", ...fields });
  expect(design.mechanics).toEqual([{ ...light, ...expected }]);
  expect(id).toBe("m_light");
});

// Null removes the field; leaving `object` out would keep it.
test("a mechanic's object can be cleared", () => {
  const { object, ...rest } = light;
  const edit = { type: "mechanic.upsert", name: "Light", description: "It fades.", object: null };
  expect(proveOk(smallGame, edit).design.mechanics).toEqual([rest]);
});

// Like a section, a mechanic with an unknown id is added under a fresh one. Unit and note are
// filled in as empty text, and a null object simply means none.
test("a new mechanic comes last, with its numbers complete", () => {
  const numbers = [{ key: "heal", value: 2 }];
  const edit = { type: "mechanic.upsert", id: "m_none", name: " Rest ", numbers, object: null };
  const { design, id } = proveOk(smallGame, edit);
  expect(design.mechanics[1]).toEqual({
    id,
    name: "Rest",
    description: "",
    numbers: [{ key: "heal", value: 2, unit: "", note: "" }],
  });
  expect(id).not.toBe("m_none");
  // The path in the error starts at the mechanic's own fields, so the writer can tell which number
  // is meant.
  proveRefused(
    smallGame,
    { ...edit, numbers: [{ key: "Max HP", value: 1 }] },
    "numbers.0.key: lowercase snake_case, e.g. red_vial",
  );
});

test("mechanic.remove", () => {
  expect(proveOk(smallGame, { type: "mechanic.remove", id: "m_light" }).design.mechanics).toEqual([]);
  expect(proveOk(smallGame, { type: "mechanic.remove", id: "m_none" }).design.mechanics).toEqual([light]);
});

// A name that yields no key of its own gets "mechanic" or "mechanic_2", which depends on the
// mechanics beside it. Such a key is stored, while "light" follows from its name and needs no
// storing.
test("a mechanic keeps the key of its numbers, whatever becomes of the others", () => {
  const write = (design: Design, name: string, id?: string) =>
    proveOk(design, { type: "mechanic.upsert", name, ...(id && { id }) });
  // Pairs the key in effect with the stored one, undefined where the key comes from the name
  // alone.
  const keysOf = ({ mechanics }: Design) => mechanics.map(({ id, key }) => [tuningKeys(mechanics).get(id), key]);
  const stamina = write({ ...smallGame, mechanics: [] }, "体力");
  const start = write(write(stamina.design, "灯り").design, "Light").design;
  expect(keysOf(start)).toEqual([
    ["mechanic", "mechanic"],
    ["mechanic_2", "mechanic_2"],
    ["light", undefined],
  ]);
  // With the first one gone, counting afresh would turn "mechanic_2" into "mechanic"; the stored
  // key prevents that.
  const left = proveOk(start, { type: "mechanic.remove", id: stamina.id }).design;
  expect(keysOf(left)[0]).toEqual(["mechanic_2", "mechanic_2"]);
  // A name that does yield a key replaces the stored one, which is then dropped.
  expect(keysOf(write(left, "Glow", left.mechanics[0]?.id).design)[0]).toEqual(["glow", undefined]);

  // A game from before keys were stored: they follow from the names, until that would change one.
  const older = { ...start, mechanics: start.mechanics.map(({ key, ...mechanic }) => mechanic) };
  expect(keysOf(older)[1]).toEqual(["mechanic_2", undefined]);
  // Removing or renaming the first mechanic would each free "mechanic" for the second, so either
  // edit must write down "mechanic_2" before the change can reach it.
  for (const edit of [
    { type: "mechanic.remove", id: stamina.id },
    { type: "mechanic.upsert", id: stamina.id, name: "Stamina" },
  ])
    expect(keysOf(proveOk(older, edit).design)).toContainEqual(["mechanic_2", "mechanic_2"]);
});
