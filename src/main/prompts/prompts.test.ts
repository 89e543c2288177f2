/*
 * Checks the wording of prompts for pictures and clips, mostly by matching phrases that must
 * appear and phrases that must not. The builders run on a small tavern game whose camera, style or
 * single fields are varied from case to case; no picture or film is made. The first group guards
 * lines that other code finds again by their opening words, and the second checks that the words
 * suit the object at hand. The rest cover how a clip is sorted and timed, how the look is told,
 * and how long texts are cut.
 */
import { describe, expect, test } from "vitest";
import { Design } from "../../shared/design/design.ts";
import { emptyHandedIn, isDirectional, markerInPrompt } from "../../shared/design/node-facts.ts";
import { Animation } from "../../shared/design/records/animation.ts";
import type { Camera } from "../../shared/design/records/style.ts";
import { presetFor } from "../../shared/moves/presets.ts";
import { guidedAnimation } from "../../shared/planning/estimate.ts";
import { animationFramePrompt, animationPrompt } from "./animations.ts";
import { clipKindOf, clipSeconds, loopsUnasked, videoAnimationPrompt } from "./clips.ts";
import { characterConceptPrompt, conceptSheetPrompt, storyLineOf } from "./concept-sheets.ts";
import { coverPrompt, snapshotPrompt } from "./game-pictures.ts";
import { piecesHands, withHands } from "./hands.ts";
import { objectImagePrompt, turnaroundPrompt } from "./objects.ts";
import { piecesPrompt } from "./pieces.ts";
import { rigPartsPrompt, terrainPrompt } from "./sheets.ts";
import { objectOf, tavernGame } from "./testing/tavern-game.ts";
import { lookOf, styleCardOf } from "./words.ts";
import { loreConceptPrompt } from "./world-concepts.ts";

/**
 * Parsing through the schema gives the tests a complete animation from a few values. Every move
 * has the same id, so cases tell them apart by name. Four frames is also the number that the walk
 * preset numbers.
 */
function move(name: string, loop: boolean, description = "", frames = 4): Animation {
  return Animation.parse({ id: "a_1", name, loop, description, frames });
}

// The wording here works as an interface. `withHands` and `markerInPrompt` rely on text inside the
// finished prompt, so rewording a line in a builder can break a later step without a type error.
describe("what later steps read back", () => {
  const sword = { id: "n_sword", key: "sword", name: "Sword", kind: "item", held: "swing" };
  // The sword is put on the board before parsing, so the schema completes it like the other
  // objects. The camera comes from the argument, while the board is taken from the default game.
  const game = (camera: Camera) => Design.parse({ ...tavernGame({}, camera), board: [...tavernGame().board, sword] });
  // Counts only lines that begin with the words, so a mention in the middle of a sentence doesn't
  // count as a second copy.
  const once = (prompt: string, start: string) => prompt.split("\n").filter((line) => line.startsWith(start)).length;

  // The top-down hero is the case that goes through the turnaround. `references` reaches only the
  // single-view builder, so that case leaves it off.
  test.each<[string, string, Camera, boolean]>([
    ["a hero", "hero", "side", false],
    ["a hero after references", "hero", "side", true],
    ["a hero from three sides", "hero", "top-down", false],
    ["a sword", "sword", "side", false],
    ["a sword after references", "sword", "side", true],
  ])("stands once and in its place in the prompt of %s", (_, key, camera, references) => {
    const design = game(camera);
    const object = objectOf(design, key);
    const views = isDirectional(design.style, object);
    // The marker is given in lower case on purpose: it is expected back as "#00FFFF" below. `one`
    // is true when the picture holds a single view.
    const hands = { marker: "#00ffff", empty: emptyHandedIn(design, object), one: !views };
    const drawn = views ? turnaroundPrompt(design, object) : objectImagePrompt(design, object, { references });
    const prompt = withHands(drawn, object, hands);
    // Adding the hands a second time must change nothing, or a prompt that passes through twice
    // would carry two marker lines.
    expect(withHands(prompt, object, hands)).toBe(prompt);
    // The sword has no hand of its own, so it gets no marker, and reading one back gives undefined
    // rather than a default colour.
    expect(markerInPrompt(prompt)).toBe(key === "hero" ? "#00FFFF" : undefined);
    expect(once(prompt, "Hand marker:")).toBe(key === "hero" ? 1 : 0);
    expect(once(prompt, "Background:")).toBe(1);
    // Without references the background line closes the prompt. With them another line may follow,
    // so only its single appearance is checked.
    if (!references) expect(prompt.split("\n").at(-1)).toMatch(/^Background: .*#FF00FF/);
    if (key === "sword") {
      // The sum allows either opening but not both. The next check looks for "ose:" because that
      // matches "Pose:" as well as "Held pose:".
      expect(once(prompt, "Pose: ") + once(prompt, "Held pose: ")).toBe(1);
      expect(prompt).toContain("ose: pointing diagonally up and to the right");
      expect(prompt).not.toContain("inventory icon");
    }
  });

  test("glass is painted solid, and an effect stays as clear as it is", () => {
    const design = game("side");
    // The same coin with only its kind changed, so any difference between the two prompts comes
    // from the kind and not from the name or description.
    const bubble = { ...objectOf(design, "coin"), kind: "effect" } as const;
    const prompts = [bubble, objectOf(design, "coin")].map((object) => [
      objectImagePrompt(design, object),
      piecesPrompt(design, [object]),
    ]);
    // There is no multiline flag, so `$` means the end of the whole prompt. The pattern holds only
    // if the glass note shares the background line and that line is the last one, with nothing
    // left behind by empty lines.
    const isSolid = (prompt: string) => /\nBackground: .* Glass, bubbles and wings are painted solid, .*$/.test(prompt);
    // Each row is an object, first drawn alone and then on a sheet of pieces, so both builders
    // have to agree.
    expect(prompts.map((both) => both.map(isSolid))).toEqual([
      [false, false],
      [true, true],
    ]);
  });

  test("stands by name under a sheet of pieces", () => {
    const design = game("side");
    const pieces = ["coin", "hero", "sword"].map((key) => objectOf(design, key));
    // The result holds two lines here, one for the figures and one for held items, and each is
    // checked by itself.
    const [figures, items] = piecesHands(pieces, "#ffff00", (piece) => emptyHandedIn(design, piece)).split("\n");
    expect(figures).toMatch(/^Mira: Empty-handed: .* Hand marker: in every frame \(and view\), one small square/);
    expect(markerInPrompt(figures)).toBe("#FFFF00");
    // The sword is piece 3 because it is third among all the pieces, not because it is the third
    // held item. The number has to match the numbering that `piecesPrompt` gives.
    expect(items).toMatch(/^Held items: piece 3 \(Sword\) is drawn pointing diagonally .* no hand\.$/);
  });

  // The whole strip and a single frame are written by different builders, yet both must carry one
  // marker line, and the background has to stay last after the hands are added.
  test("stands in the prompts of animations too", () => {
    const design = game("side");
    const hero = objectOf(design, "hero");
    const strip = animationPrompt(design, hero, move("attack", false), undefined, { marker: "#00ff00" });
    const frame = animationFramePrompt(design, hero, move("attack", false), undefined, { index: 0, marker: "#00ff00" });
    for (const prompt of [strip, frame]) {
      expect([markerInPrompt(prompt), once(prompt, "Hand marker:")]).toEqual(["#00FF00", 1]);
      expect(prompt.split("\n").at(-1)).toMatch(/^Background:/);
      expect(prompt).toContain("the front arm pulled back behind the body"); // the attack of an empty hand
    }
  });
});

describe("what is said of an object is true of it", () => {
  const CAMERAS: Camera[] = ["side", "top-down", "isometric"];
  // Joins the prompts for all three cameras into one text. A phrase that must be said is therefore
  // enough under one camera, while a forbidden phrase may not turn up under any of them.
  const drawn = (key: string, preset = "painted") =>
    CAMERAS.map((camera) => {
      const design = tavernGame({ preset }, camera);
      const object = objectOf(design, key);
      return isDirectional(design.style, object) ? turnaroundPrompt(design, object) : objectImagePrompt(design, object);
    }).join("\n\n");

  // Each row holds a key, words that must appear and words that belong to another sort of object.
  // The 3:1 floor, for example, may not be called a square texture, and the door may not be called
  // seamless.
  test.each([
    ["hero", /feet on the same ground line/, /a isometric/],
    ["bat", /ground line \(at the same height if it flies or swims\)/, /own ground\.|ground line,/],
    ["torch", /on its own ground, unless it hangs/, /own ground\./],
    ["sign", /No writing anywhere: .*, except for words that the description puts on it\./, /colour codes\./],
    ["button", /\d+ px tall on screen, 10% of the screen height/, /grid cells|Nothing under it/],
    ["door", /An exact 1:2 rectangle \(1 cell wide, 2 tall\)/, /seamless|no ground/],
    ["floor", /an exact 3:1 rectangle covering 3x1 cells of floor/, /square texture|the square's|no ground/],
    ["sky", /Only what lies far behind the play area/, /Nothing under it|px tall/],
  ])("a %s", (key, said, unsaid) => {
    expect(drawn(key)).toMatch(said);
    expect(drawn(key)).not.toMatch(unsaid);
  });

  test.each([
    ["torch", true],
    ["coin", true],
    ["boss", true],
    ["button", false],
  ])("a %s after references: how the game is seen is told: %s", (key, told) => {
    // The reference pictures show a style, not this game's camera, so objects of the world still
    // need it in words. The button, which is sized by the screen, does without.
    const design = tavernGame({}, "side");
    const prompt = objectImagePrompt(design, objectOf(design, key), { references: true });
    expect(/^The camera: a side-view game/m.test(prompt)).toBe(told);
  });

  test("a square floor is a texture, in pixel art of the game's pixels", () => {
    const design = tavernGame({ preset: "pixel-16" });
    // Two cells of 16 pixels make 32, which is where "32x32" below comes from. The pattern also
    // fixes the pixel line at three lines after the texture line.
    const floor = { ...objectOf(design, "floor"), footprint: { w: 2, h: 2 } };
    expect(objectImagePrompt(design, floor)).toMatch(
      /tileable square texture.*\n.*\n.*\n.*Drawn as a 32x32 pixel tile/,
    );
  });

  // Each row holds an object, its move, words that must appear and words that must not. Several
  // rows guard against a person's moves leaking into other bodies: a torch with the idle preset
  // may not breathe, and a toad may not stand. Others check that a name is read as a whole, so
  // "jump_attack" strikes and doesn't simply jump.
  test.each<[string, Animation, RegExp, RegExp]>([
    ["hero", move("idle", true), /It stands and breathes slowly/, /treadmill/],
    ["hero", move("walk", true, presetFor("walk")?.description), /It walks at an easy, steady pace/, /1:|left leg/],
    ["hero", move("walk", true, "Strides, arms swinging"), /Strides, in place as if on a treadmill/, /arms swinging/],
    ["hero", move("wave", true, "Waves with one hand"), /Waves with one hand, in place, at one/, /treadmill/],
    ["boss", move("walk", true), /A body that is built differently makes the move in its own way\./, /crowned/],
    ["hero", move("fall", false), /jumps straight up and lands back/, /final pose/],
    [
      "coin",
      move("spin", true, "Spins around its upright axis"),
      /axis, in place, at one/,
      /breathe|treadmill|never turning/,
    ],
    [
      "torch",
      move("idle", true, presetFor("idle")?.description),
      /Wall torch, a burning torch/,
      /breath|shoulders|no glow/,
    ],
    ["torch", move("fall", false, "Falls off the wall"), /Falls off the wall, once/, /jumps|knees/],
    ["bat", move("idle", true), /It flies on the spot/, /stands|breathes|treadmill/],
    ["boss", move("attack", false), /Cellar King, an enormous toad, seen from the front/, /crowned/],
    ["boss", move("idle", true), /It rests and breathes slowly\. Only its body rises/, /stand|shoulders/],
    ["boss", move("grunt", false), /It does its grunt move\. It moves quickly/, /runs/],
    ["boss", move("jump_attack", false), /It does its jump attack move\. It strikes/, /jumps straight up/],
    [
      "hero",
      move("arrest", true, "Puts handcuffs on somebody"),
      /^[^.]*\. Puts handcuffs on somebody, in/,
      /shoulders/,
    ],
  ])("a filmed %s", (key, animation, said, unsaid) => {
    // Every row is filmed facing down, so differences between the rows come from the object and
    // the move alone.
    const prompt = videoAnimationPrompt(objectOf(tavernGame(), key), animation, { facing: "down" });
    expect(prompt).toMatch(said);
    expect(prompt).not.toMatch(unsaid);
  });

  // A flying word counts only when it tells how the creature itself moves. Flies as food, a wooden
  // bat as a weapon and "Bat-eared" don't lift anybody off the ground, while "bats" and "hovers"
  // do. The moves count too: a creature whose one move is flying flies, but a dragon that also has
  // a walk keeps it.
  test.each([
    ["Frog", "creature", { imagePrompt: "A fat frog that catches flies" }, false],
    ["Goblin", "creature", { description: "Swings a spiked wooden bat" }, false],
    ["Bee keeper", "character", {}, false],
    ["Bat-eared fox", "creature", {}, false],
    ["Barn owl and bats", "creature", {}, true],
    ["Eye", "creature", { imagePrompt: "A single eye that hovers" }, true],
    ["コウモリ", "creature", { animations: [move("fly", true)] }, true],
    ["Dragon", "creature", { animations: [move("walk", true), move("fly", true)] }, false],
  ])("a %s (%s, %o) is filmed flying where it should walk: %s", (name, kind, fields, flies) => {
    const { board } = Design.parse({ ...tavernGame(), board: [{ id: "n_1", key: "one", name, kind, ...fields }] });
    // An indexed read may be undefined for the type checker, hence the guard. If the board came
    // out empty, the check below would fail rather than pass unnoticed.
    const prompt = board[0] && videoAnimationPrompt(board[0], move("walk", true));
    expect(prompt).toContain(flies ? "It flies on the spot" : "It walks at an easy, steady pace");
  });

  // `humanoid: false` overrules the kind: the hero is no longer guided by a person's moves, while
  // a plain character without that field still is.
  test("a hero with another body than a person's follows no person's moves, and has no shoulders", () => {
    const dog = { ...objectOf(tavernGame(), "hero"), humanoid: false };
    expect([guidedAnimation(dog), guidedAnimation({ kind: "character" })]).toEqual([false, true]);
    expect(videoAnimationPrompt(dog, move("idle", true))).toMatch(/rests and breathes slowly\. Only its body/);
  });

  // The description names a huge sword, but `empty` says that the picture was drawn without it.
  // The description has to give way, or the film would make a weapon appear from nowhere.
  test("a sword that the picture doesn't show isn't in the film either", () => {
    const knight = { ...objectOf(tavernGame(), "hero"), imagePrompt: "A knight holding a huge sword" };
    const prompt = videoAnimationPrompt(knight, move("salute", true), { empty: true });
    expect(prompt).toContain("Empty-handed: holds no tool, weapon or item in any frame, even if one is described");
    expect(prompt).not.toContain("sword");
  });

  test("a pale figure is filmed on magenta", () => {
    const bat = objectOf(tavernGame(), "bat");
    // Asking for magenta has to replace the backdrop's words completely. A leftover "white" would
    // leave two colours in one prompt.
    const prompt = videoAnimationPrompt(bat, move("fly", true), { backdrop: "magenta" });
    expect(prompt).toContain("one perfectly flat plain magenta colour");
    expect(prompt).not.toContain("white");
  });

  // `from` counts from zero and `to` is not included: 8 to 12 means 12 - 8 = 4 frames, told as
  // frames 9 to 12. The second strip gets frame 8, the last of the first strip, as a picture to
  // continue from. Without a strip the prompt covers the first eight.
  test("a long animation is drawn in two strips", () => {
    const design = tavernGame();
    const prompt = (strip?: { index: number; from: number; to: number }) =>
      animationPrompt(design, objectOf(design, "hero"), move("walk", true, "", 12), undefined, { strip });
    expect(prompt()).toContain(
      "These are frames 1 to 8 of a 12-frame animation: draw only those 8; the rest are drawn separately.",
    );
    expect(prompt({ index: 1, from: 8, to: 12 })).toMatch(
      /exactly 4 frames .* frames 9 to 12 of a 12-frame animation\. The second attached image is frame 8, /,
    );
    expect(prompt()).not.toMatch(/\b1: /); // the preset numbers four frames
  });
});

// The rows mix names and descriptions that pull in different ways. "soldier_hit" comes back to
// where it began, yet "explode" ends in another state although its description says "Hit by a
// shot". A description can also decide: "special" returns because he swings his axe.
test.each([
  ["death", "1: hit hard, knocked back.", "through"],
  ["soldier_hit", "", "return"],
  ["open", "Its lid swings open", "through"],
  ["unlock", "Its lid swings open", "through"],
  ["special", "He swings his axe", "return"],
  ["dodge_roll", "", "return"],
  ["wave", "", "through"],
  ["bow", "Bows before the castle in his white coat", "through"],
  ["explode", "Hit by a shot, it bursts", "through"],
] as const)("a one-off %s (%s) is of the kind %s", (name, description, kind) => {
  expect(clipKindOf({ name, description, loop: false })).toBe(kind);
  // The loop flag wins over the name and the description, so even a death that is marked as
  // looping is a loop.
  expect(clipKindOf({ name, description, loop: true })).toBe("loop");
  // On this model both kinds of one-off clip last 3 seconds and a loop lasts 4.
  expect([clipSeconds("kwaivgi/x", kind), clipSeconds("kwaivgi/x", "loop")]).toEqual([3, 4]);
});

// The looping names hold traps: "white glow" contains the letters of "hit", "bonfire" contains
// "fire", and "run_gun" contains "gun". None of these may be taken for a blow.
test("new animations loop, but for blows and what ends in another state", () => {
  const once = ["attack", "headbutt_strike", "open", "close", "break_apart", "burst", "explode", "shatter", "collapse"];
  const loops = ["walk", "spin", "burn", "glow", "fire flicker", "bonfire", "white glow", "roaring fire", "run_gun"];
  // The filter keeps the order of the list, so equality proves both halves at once: each looping
  // name stays and each one-off is gone.
  expect([...once, ...loops].filter((name) => loopsUnasked({ name }))).toEqual(loops);
});

test("a followed study says what it knows of each kind, after the game's own notes", () => {
  // Ten colours from #000000 to #000009, so a palette that is cut short can be told from a whole
  // one by its last entries.
  const palette = Array.from({ length: 10 }, (_, index) => `#00000${index}`);
  const direction = "Cosy and warm. The reference's look: Everything is dark.";
  const game = tavernGame({ reference: "action-roguelite-1", direction, palette });
  const look = lookOf(game, { kind: "creature" });
  expect(look).toMatch(/Notes: Cosy and warm\. The reference's look: .* The silhouette says how it attacks/);
  // For a creature, what the study knows of creatures takes the place of the general sentence
  // about the reference. The ninth colour is missing here, while the kind "other" below keeps both
  // that sentence and the tenth colour.
  expect(look).not.toMatch(/Everything is dark|#000008/);
  expect(lookOf(game, { kind: "other" })).toMatch(/Everything is dark\..*#000009/);
  expect(styleCardOf(game, { kind: "prop", format: "background" })).toMatch(/^Cosy and warm\. Towering ruined/);
  expect(styleCardOf(tavernGame())).toBe("polished 2D game art.");
  // The only colour of this palette is the magenta of the backgrounds, and the look doesn't
  // mention it. A custom preset falls back to the general words, with the line from the bible
  // added.
  expect(lookOf(tavernGame({ palette: ["#ff00ff"], preset: "custom", bible: { line: "thin." } }))).toBe(
    "Art style: polished 2D game art with clear outlines and rich shading. Line: thin.",
  );
});

test("no cut leaves half an emoji", () => {
  // Every text is longer than every limit; the letters in front shift where the cuts fall.
  for (const start of ["", "x"]) {
    // Each emoji takes two UTF-16 units, so a cut at an odd position splits one. The extra "x"
    // moves them all by one unit, which makes the even positions split instead. Between the two
    // runs no cut can hit a whole emoji by luck.
    const long = start + "🦇".repeat(1500);
    const panels = [{ id: "p_1", kind: "fields", rows: [{ label: "Age", value: start + "🦇".repeat(190) }] }];
    // Four copies with ids of their own, so that texts gathered from several panels grow long as
    // well.
    const more = Array.from({ length: 4 }, (_, index) => ({ ...panels[0], id: `p_${index}` }));
    const entry = { looks: long.slice(0, 1998 + start.length), description: long.slice(0, 2000), panels: more };
    const base = tavernGame({ direction: long });
    // The long text goes into many fields at once: pitch, direction, image prompts, panels and
    // lore. The parents link the character and the other entries to the town, so text taken from a
    // related entry is covered too.
    const game = Design.parse({
      ...base,
      concept: [{ id: "s_1", title: "Pitch", body: long }],
      board: base.board.map((object) => ({ ...object, imagePrompt: long })),
      characters: [{ id: "ch_1", key: "mira", name: "Mira", object: "n_hero", parent: "town", panels: more }],
      lore: [
        { id: "lo_1", key: "town", name: "Town", kind: "location", ...entry },
        { id: "lo_2", key: "map", name: "Map", kind: "map", parent: "town", ...entry },
        { id: "lo_3", key: "myth", name: "Myth", kind: "lore", parent: "town", ...entry },
      ],
    });
    const hero = objectOf(game, "hero");
    // One prompt from each builder that takes free text, so a new builder that shortens text
    // belongs in this list.
    const prompts = [
      ...game.board.map((object) => objectImagePrompt(game, object)),
      objectImagePrompt(game, hero, { references: true }),
      piecesPrompt(game, game.board, { styleReferences: true }),
      conceptSheetPrompt(game, hero, { references: true }),
      storyLineOf(game, hero),
      ...game.characters.map((character) => characterConceptPrompt(game, character, {})),
      ...game.lore.map((one) => loreConceptPrompt(game, one, {})),
      rigPartsPrompt(game, hero, [], {}),
      terrainPrompt(game, objectOf(game, "floor"), {}),
      snapshotPrompt(game, game.style, { kind: "level", caption: "" }),
      snapshotPrompt(game, game.style, { kind: "moment", caption: "" }),
      coverPrompt(game),
    ];
    // `encodeURIComponent` throws a URIError on half of a surrogate pair, which makes it a short
    // test for a split emoji anywhere in the prompt.
    for (const prompt of prompts) expect(() => encodeURIComponent(prompt)).not.toThrow();
  }
});
