/*
 * Checks what an object in a design still needs and how that is shown. The tests build small
 * designs, ask attentionOf for the open items, and hand these to nextStep for the one line that
 * sums them up; objectView gives the same object stage by stage. Busy work is passed in as a set
 * of keys, not stored in the design. Functions that add states or stages return edits, which count
 * only once applied gives a new design. The last test changes a list shared with other modules and
 * must restore it.
 */
import { expect, test } from "vitest";
import type { Design } from "../design/design.ts";
import { QUORVEL_MEDIUM } from "../paid-models.ts";
import { type AttentionInput, attentionOf } from "./attention.ts";
import { objectView } from "./object-view.ts";
import { nextStep, stageStates } from "./stage-states.ts";
import { addStageEdits, removeStageEdits } from "./stages.ts";
import { addStateEdit, neededStates } from "./states.ts";
import { applied, board, cutPicture, frames, gameOf, object, thing } from "./testing/games.ts";

const needs = (design: Design, name: string, input?: AttentionInput) =>
  attentionOf(design, object(design, name), input);
/**
 * Flattens each item to its short text, its message and then its button labels, so the labels
 * begin at index 2.
 */
const told = (design: Design, name: string, input?: AttentionInput) =>
  needs(design, name, input).map(({ short, message, actions }) => [
    short,
    message,
    ...actions.map(({ label }) => label),
  ]);
/**
 * Names of the states that are still missing, not of those the object has.
 */
const states = (design: Design, name: string) => neededStates(design, object(design, name)).map((state) => state.name);

test("an object without a picture is drawn first, for its price, and is busy meanwhile", () => {
  const design = board(thing("Lamp", "item"));
  const lamp = object(design, "Lamp");
  const items = needs(design, "Lamp", { model: QUORVEL_MEDIUM });
  expect(nextStep(items, "n_lamp")).toMatchObject({ text: "Draw concept · ~4¢", tone: "todo" });
  // Only the first key is the lamp's own. The second belongs to an id that merely begins the same
  // way, and the third to no object, so the lamp's sheet must not appear as busy.
  const busy = new Set(["n_lamp", "n_lamp_2:sheet", "style"]);
  expect(needs(design, "Lamp", { busy })).toEqual([]);
  expect(stageStates(design, lamp, [], busy)).toEqual({ brief: "empty", style: "made", concept: "busy" });
  expect(nextStep([], "n_lamp", busy)).toEqual({ text: "Drawing…", tone: "busy" });
  // "n_lam" is the beginning of a busy id but not the id itself, so it must not count as busy.
  expect(nextStep([], "n_lam", busy)).toEqual({ text: "Ready", tone: "ready" });
});

test("frames are made anew or for the first time, once the picture can be cut", () => {
  // Frames name the picture they were drawn from. With the concept "now", walk is out of date and
  // idle has no frames. Run has a current sheet and only its side frames are old, which doesn't
  // count here, so each item below says 1.
  const animations = [
    { id: "a_1", name: "idle" },
    { id: "a_2", name: "walk", sheet: frames("s", "old"), side: frames("s", "old") },
    { id: "a_3", name: "run", sheet: frames("s", "now"), side: frames("s", "old") },
  ];
  const wolf = (image: object) => board(thing("Wolf", "creature", { image, animations }));
  const design = wolf(cutPicture("now"));
  expect(told(design, "Wolf")).toEqual([
    ["1 state out of date", "walk was drawn from an earlier concept.", "Redraw 1", "Keep as is"],
    ["1 state not drawn", "idle has no frames yet.", "Animate 1"],
  ]);
  // The key joins the object, the animation and a direction. It silences only the item about idle,
  // since walk isn't being made.
  const busy = new Set(["n_wolf:a_1:down"]);
  expect(told(design, "Wolf", { busy }).map(([short]) => short)).toEqual(["1 state out of date"]);
  // Work on one of the object's animations reads "Working…", while a key that is the object's id
  // alone reads "Drawing…".
  expect(nextStep([], "n_wolf", busy).text).toBe("Working…");

  // The same picture without its cut-out sprite. Frames can't be made from it, so the animate
  // button stays but gives the reason, beside the redraw that clears the way.
  const whole = wolf(cutPicture("now", { sprite: undefined }));
  const actions = needs(whole, "Wolf").find(({ id }) => id === "framesNotDrawn")?.actions;
  expect(actions).toMatchObject([
    { label: "Animate 1", disabled: "Redraw the concept on a plain background first" },
    { label: "Redraw concept", cents: 4 },
  ]);
  // toMatchObject ignores extra fields, so it wouldn't notice if the redraw were disabled as well.
  expect(actions?.[1]).not.toHaveProperty("disabled");
});

test("the player needs what the game plays for them, others only what they began", () => {
  // Each animation gets its name as its id too. The rest is spread last, so it can add parts of
  // the game such as mechanics.
  const hero = (style: object, animations: string[] = [], rest: object = {}) =>
    gameOf({
      style,
      board: [thing("Hero", "character", { animations: animations.map((name) => ({ id: name, name })) })],
      ...rest,
    });
  const fighting = { mechanics: [{ id: "m_1", name: "Fights", description: "" }] };
  expect(states(hero({ camera: "side" }), "Hero")).toEqual(["idle", "run", "jump", "fall", "land", "hurt", "death"]);
  // "Idle" counts as idle whatever its case, but walk doesn't stand in for run in a side view.
  // Jump and death aren't asked for beside the given fall and hurt, and the fighting mechanic adds
  // attack.
  expect(states(hero({ camera: "side" }, ["fall", "walk", "Idle", "hurt"], fighting), "Hero")).toEqual([
    "run",
    "land",
    "attack",
  ]);
  expect(states(hero({ camera: "top-down" }), "Hero")).toEqual(["idle", "walk"]);
  // Seen from above, run does stand in for walk, so only idle is left.
  expect(states(hero({ camera: "top-down" }, ["run"]), "Hero")).toEqual(["idle"]);
  expect(states(hero({ camera: "side", scale: { movement: { mode: "free" } } }), "Hero")).toEqual(["idle"]);
  // Without a camera in the style nothing is asked for, even of the player.
  expect(states(hero({}), "Hero")).toEqual([]);
  const animals = board(
    thing("Fox", "creature"),
    thing("Wolf", "creature", { animations: [{ id: "a", name: "run" }] }),
    thing("Chest", "prop", { animations: [{ id: "b", name: "open" }] }),
    thing("Coin", "item", { animations: [{ id: "c", name: "spin" }] }),
  );
  const all = ["Fox", "Wolf", "Chest", "Coin"].map((name) => states(animals, name));
  // The fox has no animations and needs none. The wolf has begun with run, so it needs an idle as
  // well; a chest or a coin with one state doesn't.
  expect(all).toEqual([[], ["idle"], [], []]);
  // The missing state comes after the wolf's other items, so it is taken from the end.
  expect(told(animals, "Wolf").at(-1)).toEqual([
    "Needs an idle state",
    "The game plays idle when it stands still; without it, it shows its first state.",
    "Add idle",
  ]);
});

test("a state gets its preset, or a few frames under its own name, and never overwrites another", () => {
  const design = board(
    thing("Fox", "creature", { animations: [{ id: "a", name: "Dig", frames: 8, sheet: frames("s") }] }),
  );
  const fox = object(design, "Fox");
  // All three edits are worked out from the same fox, before any is applied.
  const edits = [addStateEdit(fox, "walk"), addStateEdit(fox, "sniff"), addStateEdit(fox, "dig")];
  // Walk has a preset and loops. Sniff has none and gets 4 frames at 8 a second, played once,
  // without a description. "dig" clashes with "Dig" despite the case, so it becomes "dig_2" and
  // the drawn one keeps its 8 frames.
  expect(object(applied(design, edits), "Fox").animations).toMatchObject([
    { name: "Dig", frames: 8, sheet: { id: "s" } },
    { name: "walk", frames: 4, loop: true },
    { name: "sniff", frames: 4, fps: 8, loop: false, description: "" },
    { name: "dig_2" },
  ]);
});

test("problems of an object, of who it plays and of the player's movement come first", () => {
  const design = gameOf({
    board: [thing("Hero"), thing("Lamp", "item")],
    characters: [{ id: "ch_1", key: "mira", name: "Mira", object: "n_hero", role: "player" }],
  });
  const problem = (kind: string, id: string, field?: string, severity: "error" | "warning" = "warning") => {
    // Without a field the key is left out altogether, and the message then ends in "undefined",
    // which the first expected line relies on.
    return { severity, where: { kind, id, ...(field && { field }) }, message: `${kind} ${field}` };
  };
  // The first three concern Hero: as the object of character ch_1, as the node itself, and as the
  // player, whose movement the style sets. The last has Hero's id but is of another kind, so it
  // must not show up.
  const problems = [
    problem("character", "ch_1"),
    problem("node", "n_hero", "animations.0", "error"),
    problem("style", "", "scale.movement.runSpeed"),
    problem("mechanic", "n_hero"),
  ];
  const items = needs(design, "Hero", { problems });
  // Problems keep the order they were given in, though the second is the only error, and stand
  // before the object's own needs. The field decides the stage: animations.0 leads to the
  // animations, the run speed to the brief.
  expect(items.map(({ message, stage }) => [message, stage]).slice(0, 4)).toEqual([
    ["Character undefined", "brief"],
    ["Node animations.0", "animations"],
    ["Style scale.movement.runSpeed", "brief"],
    ["No concept yet: draw it, or drop an image on it.", "concept"],
  ]);
  expect(nextStep(items, "n_hero")).toMatchObject({ text: "Has a problem", tone: "problem" });
  // The one item is the lamp's own need; none of Hero's problems reach it.
  expect(needs(design, "Lamp", { problems })).toHaveLength(1);
  // A problem at the brief doesn't replace what the chip says about its content.
  expect(objectView(design, object(design, "Hero"), { problems }).views.brief?.chip).toBe("Empty");
});

test("a stage shows what can be done about it, and why it can't be yet", () => {
  const design = board(
    thing("Fox", "creature"),
    thing("Ground", "tile", { terrain: {}, footprint: { w: 2, h: 3 }, solid: true }),
  );
  const fox = objectView(design, object(design, "Fox"), { busy: new Set(["n_fox:sheet"]) });
  expect(fox.stages).toEqual(["brief", "style", "sheet", "concept"]);
  expect(fox.facts).toEqual(["Creature", "1.5 cells tall"]);
  expect(fox.ghosts.map(({ title }) => title)).toEqual(["+ Animations"]);
  // What is being made keeps its button, disabled with the reason, so it can't be started twice.
  expect(fox.views.sheet).toMatchObject({
    chip: "Drawing…",
    run: { label: "Draw concept sheet", disabled: "It's being made" },
  });
  // The concept may still be drawn while its sheet is in the making. The warning says what is lost
  // by not waiting, and the other way round is blocked until the sheet is done.
  expect(fox.views.concept).toMatchObject({
    chip: "Not drawn",
    run: { label: "Draw concept" },
    alt: { label: "Draw the concept sheet first", disabled: "It's being drawn" },
    warning: "It won't follow the concept sheet, which is still being drawn.",
  });
  const ground = objectView(design, object(design, "Ground"));
  expect(ground.facts).toEqual(["Scenery", "2×3 cells", "solid"]);
  expect(ground.views.autotile).toMatchObject({
    chip: "No edges",
    run: { label: "Make edges", disabled: "Draw the concept first" },
  });

  const animations = [
    { id: "a_1", name: "idle" },
    { id: "a_2", name: "walk", sheet: frames("s", "old") },
  ];
  const wolf = (list: object[]) => {
    const game = board(thing("Wolf", "creature", { image: cutPicture("now"), animations: list }));
    return objectView(game, object(game, "Wolf")).views;
  };
  // With one state missing and one out of date, the chip names the outdated one, but the main
  // button draws the missing one and remaking is second.
  expect(wolf(animations).animations).toMatchObject({
    chip: "Out of date",
    run: { label: "Animate 1" },
    alt: { label: "Remake 1" },
  });
  // With only the outdated walk left, remaking moves up to the main button and keeping it takes
  // second place.
  expect(wolf(animations.slice(1)).animations).toMatchObject({
    run: { label: "Remake 1" },
    alt: { label: "Keep as is" },
  });
  expect(wolf([{ id: "a", name: "idle", sheet: frames("s", "now") }])).toMatchObject({
    animations: { chip: "✓" },
    concept: { run: { label: "Redraw" }, warning: "1 animation will be out of date; it's kept." },
  });
  // Frames of other sides stay when a game is seen from the side from now on, and count for nothing.
  const walk = { id: "a", name: "walk", sheet: frames("s", "now"), side: frames("s", "old") };
  // Still one: walk is counted once for its current sheet, and its old side frames add nothing.
  expect(wolf([walk]).concept?.warning).toBe("1 animation will be out of date; it's kept.");
});

test("what follows a move that can't be found is left out of a run, which says so when nothing else is left", () => {
  const run = (...moves: string[]) => {
    const animations = moves.map((move) => ({ id: `a_${move}`, name: move, move }));
    const game = board(thing("Mira", "character", { image: cutPicture("now"), animations }));
    return objectView(game, object(game, "Mira")).views.animations?.run;
  };
  // Three animations are undrawn, but "pack:kick" has a move that can't be found. The label and
  // the job both count only the two that can run.
  expect(run("idle", "pack:kick", "walk")).toMatchObject({
    label: "Animate 2",
    job: { animations: ["a_idle", "a_walk"] },
  });
  // With nothing else to run, the button still counts the one animation and gives the reason it is
  // disabled, so it isn't an empty run.
  expect(run("pack:kick")).toMatchObject({ label: "Animate 1", disabled: expect.stringContaining("can't reach") });
});

test("optional stages are added for free and say what goes with them", () => {
  const animations = [
    { id: "a_1", name: "idle", sheet: frames("s") },
    { id: "a_2", name: "run" },
  ];
  const design = board(thing("Fox", "creature", { animations }), thing("Ground", "tile"), thing("Sky", "environment"));
  // The cast tells the compiler that all three objects are there, which indexing alone doesn't.
  const [fox, ground, sky] = design.board as [
    Design["board"][number],
    Design["board"][number],
    Design["board"][number],
  ];
  // A refusal comes back as a value with its reason and isn't thrown.
  expect(addStageEdits(design, sky, "animations")).toEqual({
    ok: false,
    error: "Sky is a background: it doesn't take animations",
  });
  expect(addStageEdits(design, ground, "rig")).toMatchObject({ ok: false, error: /^Rigs are off for now/ });
  // Adding a stage that is already there succeeds and changes nothing.
  expect(addStageEdits(design, fox, "animations")).toEqual({ ok: true, edits: [], fallout: [] });
  const gone = removeStageEdits(design, fox, "animations");
  // Both animations go, but only idle has a sheet, hence 1 drawn.
  expect(gone).toMatchObject({ ok: true, fallout: ["2 animations (1 drawn) go"] });
  const edges = addStageEdits(design, ground, "autotile");
  // Narrows both results to the successful kind; only that one has edits to read below.
  if (!gone.ok || !edges.ok) throw new Error("refused");
  const after = applied(design, [...gone.edits, ...edges.edits]);
  expect(object(after, "Fox").animations).toEqual([]);
  // The edges were only just added and nothing was drawn for them, so removing them costs nothing.
  expect(removeStageEdits(after, object(after, "Ground"), "autotile")).toMatchObject({ fallout: [] });
});

test("with rigs on offer, a body is split into parts, and gets the moves that it lacks", async () => {
  // The import gives the same list that the other modules hold, so a method pushed onto it is on
  // offer to them too.
  const { ANIMATION_METHODS } = await import("../brief/animation-methods.ts");
  const methods = ANIMATION_METHODS as string[];
  methods.push("rig");
  // The list outlives this test. Without the finally a failed expectation would leave rigs on
  // offer for whatever runs next in this file.
  try {
    const at = { x: 0, y: 0 };
    const part = (name: string, image = true) => ({
      name,
      at,
      pivot: at,
      height: 10,
      ...(image && { image: { id: name, width: 8, height: 8, createdAt: "" } }),
    });
    // The sheet of parts names the picture it was split from. "now" matches the concept; any other
    // makes the parts out of date.
    const wolf = (parts: object[], from = "now") => {
      const rig = { parts, sheet: { id: "parts", from, createdAt: "" } };
      return board(thing("Wolf", "creature", { image: cutPicture("now"), animateBy: "rig", rig }));
    };
    expect(told(wolf([]), "Wolf")[0]).toEqual([
      "Parts not drawn",
      "Split the concept into parts the game poses.",
      "Split into parts",
    ]);
    // One of the two parts has no picture. The slice keeps the first button only, so others may
    // follow it.
    expect(told(wolf([part("body"), part("tail", false)]), "Wolf")[0]?.slice(0, 3)).toEqual([
      "1 part not drawn",
      "1 part of the rig isn't drawn yet.",
      "Draw the rest",
    ]);
    const design = wolf([part("body"), part("leg")], "old");
    // Skips the two texts and compares only the buttons.
    expect(told(design, "Wolf")[0]?.slice(2)).toEqual(["Redraw parts", "Keep as is"]);
    const { rig, animations } = objectView(design, object(design, "Wolf")).views;
    expect([rig?.chip, animations?.chip, animations?.run?.label]).toEqual(["Out of date", "No moves", "Add 10 moves"]);
    // If the view offered no run, the empty list would leave the wolf as it was, and the next
    // expectation would fail.
    const moved = object(applied(design, animations?.run?.edits ?? []), "Wolf");
    expect(moved.rig?.anims.map(({ name }) => name)).toContain("walk");
  } finally {
    // Takes off the last entry, which is right only while nothing else has been pushed since.
    methods.pop();
  }
});
