/*
 * Proves the edits to a game's title and to its concept document, down to the order, text and ids
 * of the sections. Each case applies an edit to the shared `smallGame`, whose sections are
 * s_pitch, s_world and s_goals in that order, and expects either a changed design or a refusal
 * with a set message. Later cases count on that same starting order, so a handler change that
 * leaked into `smallGame` would upset them.
 */
import { expect, test } from "vitest";
import type { Design } from "../design/design.ts";
import type { Edit } from "./edit.ts";
import { proveOk, proveRefused } from "./testing/prove-edit.ts";
import { smallGame } from "./testing/small-game.ts";

/**
 * A section with an empty body shows as its bare title, so "Goals" in an expected list also proves
 * that its body is empty.
 */
const outline = (design: Design) => design.concept.map(({ title, body }) => (body ? `${title}: ${body}` : title));

test("a game keeps its title when the new one is blank", () => {
  expect(proveOk(smallGame, { type: "rename", title: "  First Light " }).design.title).toBe("First Light");
  // Blank text is trimmed to nothing and the old title stays, while a title that is left out
  // altogether is refused.
  expect(proveOk(smallGame, { type: "rename", title: "   " }).design.title).toBe("Last Light");
  proveRefused(smallGame, { type: "rename" }, "title must be text");
});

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
  expect(design.concept.map((section) => section.id)).toContain(id);
  // An unknown id isn't taken over: the new section gets a generated one, and the edit reports
  // that id.
  expect(id).not.toBe("s_none");
});

test("sections move and go", () => {
  const order = (edit: Edit) => proveOk(smallGame, edit).design.concept.map((section) => section.id);
  expect(order({ type: "section.move", id: "s_pitch", index: 1 })).toEqual(["s_world", "s_pitch", "s_goals"]);
  // The index counts in the list without the moved section. One past the end puts it last, and a
  // negative one puts it first.
  expect(order({ type: "section.move", id: "s_pitch", index: 99 })).toEqual(["s_world", "s_goals", "s_pitch"]);
  expect(order({ type: "section.move", id: "s_goals", index: -1 })).toEqual(["s_goals", "s_pitch", "s_world"]);
  expect(order({ type: "section.remove", id: "s_world" })).toEqual(["s_pitch", "s_goals"]);
  // Removing an unknown section succeeds and changes nothing, unlike moving one.
  expect(order({ type: "section.remove", id: "s_none" })).toEqual(["s_pitch", "s_world", "s_goals"]);
  proveRefused(smallGame, { type: "section.move", id: "s_none", index: 0 }, "no section s_none");
});

test("a rewritten concept document keeps the ids of the sections that stay", () => {
  // "goals" takes s_goals by its heading, whatever the case. A stored section is matched once, so
  // the later "Goals" becomes a new section, and "World", which nothing here names, is dropped.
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
  // The new id must differ from all the old ones, including that of the dropped section.
  expect(smallGame.concept.map((section) => section.id)).not.toContain(concept[2]?.id);

  expect(proveOk(smallGame, { type: "concept.set", sections: [] }).design.concept).toEqual([]);
  proveRefused(
    smallGame,
    { type: "concept.set", sections: [{ title: " ", body: "x" }] },
    "a concept section needs a heading",
  );
});
