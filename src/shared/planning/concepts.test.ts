/*
 * Pins down when a drawn picture counts as out of date, which style references go with a request,
 * how objects are spread over sheets, and what keeping or restoring a picture does. Small designs
 * are built with the helpers from testing/games.ts. The planning functions only return edits, so
 * the tests pass these through `applied` and judge the design that comes out. The later test on
 * animation frames does the same for the functions from outdated.ts, which compare frames with the
 * object's present picture.
 */
import { expect, test } from "vitest";
import type { Design } from "../design/design.ts";
import type { NodePatch } from "../edits/nodes.ts";
import {
  conceptBatches,
  conceptChanges,
  conceptInputs,
  conceptReason,
  inputHash,
  keepConceptEdit,
  restoreConceptEdit,
  sentReferences,
} from "./concepts.ts";
import { keepFramesEdits, outdatedAnimations, redrawWarning } from "./outdated.ts";
import { applied, board, cutPicture, frames, gameOf, object, thing } from "./testing/games.ts";

test("the hashes that drawn pictures carry never change", () => {
  // A literal, so that a change inside `inputHash` fails here. Expectations that call `inputHash`
  // themselves would move along with such a change and still pass.
  expect(inputHash(["Élan", "creature", "sprite", 'a "green" wolf', null, null, null])).toBe("21243385");
  const fields = { key: "elan", imagePrompt: ' a "green" wolf ', description: "Bites." };
  const plain = board(thing("Élan", "creature", fields));
  const { style } = plain;
  const now = conceptInputs(plain, object(plain, "Élan"));
  // The brief equals the literal above because the prompt is trimmed and, as it isn't empty,
  // "Bites." is passed over. A description counts only where the prompt is blank.
  expect(now).toEqual({ v: 2, brief: "21243385", style: inputHash([null, "", [], [], "side"]) });
  const rich = gameOf({
    style: {
      ...style,
      preset: "ink",
      direction: " Calm. ",
      palette: ["#AABBCC"],
      references: [cutPicture("r_1"), cutPicture("r_2")],
      moodboard: [{ id: "pin_1", image: cutPicture("shot"), frame: true }],
    },
    board: [
      thing("Lamp", "item", { held: "aim", hands: "drawn", description: " It glows. " }),
      thing("Sky", "environment", { backdrop: { depth: "far" } }),
      thing("Own", "prop", { style: { preset: "flat" } }),
    ],
  });
  const inputs = (name: string) => conceptInputs(rich, object(rich, name));
  // With no snapshot in use the references go newest first, so r_1, r_2 becomes r_2, r_1. The
  // pinned frame's id comes last and is appended only when there is one; a null in its place would
  // alter the hash of games without a frame.
  const list = [["#AABBCC"], ["r_2", "r_1"], "side", "shot"];
  expect(inputs("Lamp")).toEqual({
    v: 2,
    brief: inputHash(["Lamp", "item", "sprite", "It glows.", "drawn", "aim", null]),
    style: inputHash(["ink", "Calm.", ...list]),
  });
  expect(inputs("Sky").brief).toBe(inputHash(["Sky", "environment", "background", "", null, null, "far"]));
  // A backdrop is drawn without the references, so their list is empty, yet the pinned frame still
  // counts.
  expect(inputs("Sky").style).toBe(inputHash(["ink", "Calm.", ["#AABBCC"], [], "side", "shot"]));
  // An object with its own style drops the frame but keeps the game's direction, palette and
  // references.
  expect(inputs("Own").style).toBe(inputHash(["flat", "Calm.", ["#AABBCC"], ["r_2", "r_1"], "side"]));
});

test("a picture is out of date once what it was drawn from changed, until it is kept", () => {
  const plain = board(thing("Fox", "creature", { imagePrompt: "red", image: cutPicture("img") }));
  const change = (design: Design, patch: NodePatch) => applied(design, [{ type: "node.update", id: "n_fox", patch }]);
  const changes = (design: Design) => conceptChanges(design, object(design, "Fox"));
  const keep = (design: Design) => applied(design, [keepConceptEdit(design, object(design, "Fox")) as never]);
  expect(changes(change(plain, { imagePrompt: "blue" }))).toEqual([]); // it never said what it was drawn from
  const kept = keep(plain);
  expect(changes(change(kept, { description: "It bites.", cells: 2 }))).toEqual([]);
  const both = applied(change(kept, { imagePrompt: "blue" }), [{ type: "style.set", direction: "Dark." }]);
  expect(changes(both)).toEqual(["brief", "style"]);
  expect(changes(keep(both))).toEqual([]);
  const old = { ...cutPicture("img"), inputs: { brief: "00000000", style: "00000000" } };
  // Both hashes differ, but without `v: 2` a changed brief is not reported, only the style.
  expect(changes(change(both, { image: old }))).toEqual(["style"]);
  expect([["brief"], ["brief", "style"], []].map((list) => conceptReason(list as never))).toEqual([
    "What it looks like changed since it was drawn.",
    "What it looks like and the style changed since it was drawn.",
    "",
  ]);
});

test("the look in use leads the references, then the newest, and retired boards are left out", () => {
  const references = ["a", "b", "c", "d", "e"].map((id) => cutPicture(id));
  const shots = [
    { kind: "ui", image: cutPicture("a") },
    { kind: "level", image: cutPicture("b") },
  ];
  const design = gameOf({
    style: {
      references: [...references, cutPicture("f", { prompt: "reference:old/1.png" })],
      snapshots: [{ id: "snap", name: "Look", createdAt: "", shots }],
      snapshot: "snap",
    },
    board: [thing("Lamp", "item")],
  });
  const sent = sentReferences(design, object(design, "Lamp"), design.style.references);
  // The level shot b outranks the ui shot a although a is listed first. Unranked ones follow
  // newest first, e, d, c, and the limit of four cuts off c. The retired f is filtered out before
  // the cut, so it takes no place.
  expect(sent.map(({ id }) => id)).toEqual(["b", "a", "e", "d"]);
});

// The expected list holds the number of objects drawn alone, then the size of each sheet. Nineteen
// props fill sheets of 8, 8 and 3. Beside a fox, which is always drawn alone, a single prop is
// left in its group and joins it: 2 alone, no sheet.
test.each([
  ["a prop", ["Prop 1"], {}, [1]],
  ["a tile is cut from a sheet", ["Tile 1"], {}, [0, 1]],
  ["a prop out of a painted level", ["Prop 1"], { fromConcept: true }, [0, 1]],
  ["a prop left alone by a character", ["Prop 1", "Fox"], {}, [2]],
  ["many pieces", Array.from({ length: 19 }, (_, i) => `Prop ${i}`), {}, [0, 8, 8, 3]],
  ["many pieces, each alone", ["Prop 1", "Prop 2"], { alone: true }, [2]],
])("pictures for %s", (_, names, options, expected) => {
  const kinds = { F: "creature", T: "tile", P: "prop" };
  const design = board(...names.map((name) => thing(name, kinds[name.charAt(0) as keyof typeof kinds])));
  const { alone, sheets } = conceptBatches(design, design.board, options);
  expect([alone.length, ...sheets.map((sheet) => sheet.length)]).toEqual(expected);
});

test("an earlier picture comes back without the grip of the one it replaces", () => {
  const versions = Array.from({ length: 8 }, (_, i) => cutPicture(`old_${i}`));
  const grip = { x: 1, y: 2, tipX: 3, tipY: 4, source: "user" };
  const design = board(thing("Sword", "item", { image: cutPicture("now"), versions, grip }));
  expect(restoreConceptEdit(object(design, "Sword"), "gone")).toBeNull();
  const edit = restoreConceptEdit(object(design, "Sword"), "old_3");
  const sword = object(applied(design, [edit as never]), "Sword");
  expect(sword.image?.id).toBe("old_3");
  // The replaced picture goes to the front and the restored one leaves the list, so there are
  // still eight versions.
  expect(sword.versions.map(({ id }) => id).join()).toBe("now,old_0,old_1,old_2,old_4,old_5,old_6,old_7");
  expect(sword.grip).toBeUndefined();
});

test("frames of an earlier picture can be kept, and a redraw says what it would leave behind", () => {
  const animations = [
    { id: "a_1", name: "idle", sheet: frames("s1", "old"), side: frames("s2", "now") },
    { id: "a_2", name: "walk", sheet: frames("s3", "now"), side: frames("s4", "old") },
    { id: "a_3", name: "run", sheet: frames("s5") },
  ];
  const design = board(thing("Fox", "creature", { image: cutPicture("now"), animations }));
  const fox = object(design, "Fox");
  expect(outdatedAnimations(fox).map(({ name }) => name)).toEqual(["idle", "walk"]);
  expect(outdatedAnimations(fox, ["down"]).map(({ name }) => name)).toEqual(["idle"]);
  // Idle and walk are out of date already, so a redraw would newly affect only run. Once all
  // frames are kept, the same warning counts three.
  expect(redrawWarning(fox)).toBe("1 animation will be out of date; it's kept.");
  expect(keepFramesEdits(fox, ["a_1"])).toHaveLength(1);
  const kept = object(applied(design, keepFramesEdits(fox)), "Fox");
  expect(outdatedAnimations(kept)).toEqual([]);
  expect(redrawWarning(kept)).toBe("3 animations will be out of date; they're kept.");
});
