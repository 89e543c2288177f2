import { beforeEach, describe, expect, test } from "vitest";
import type { Design } from "../../../shared/design/design.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { frameSheet, picture } from "../../../shared/edits/testing/small-game.ts";
import type { ProjectSession } from "../../session/project-session.ts";
import { type SmallStudio, smallStudio, told } from "../testing/small-studio.ts";
import { toldGame } from "../testing/told-game.ts";

/** What a tool answers in a game, and what that has become. */
async function called(design: Design, tool: string, input: object) {
  await using studio = await smallStudio({ light: design });
  const game = await studio.deps.sessions.session("light");
  game.build.hasCode = true;
  const output = await studio.call(tool, input);
  return { said: told(output), ok: output.ok, output, design: game.design, steps: game.changes.list() };
}

const withObject = (fields: object): Design => ({
  ...toldGame,
  board: toldGame.board.map((node) => (node.id === "n_vial" ? ({ ...node, ...fields } as BoardNode) : node)),
});
const withoutPlayer: Design = { ...toldGame, board: toldGame.board.slice(1), characters: [] };
const mira = { name: "Mira", kind: "prop", description: "", imagePrompt: "" };

test.each([
  ["terrain", { cap: "moss" }, { layout: "corners16" }],
  ["light", { radius: 6 }, { color: "#112233", radius: 4, energy: 1, flicker: 0.5, shadow: false }],
  ["backdrop", { y: 0.5 }, { depth: "far", scroll: 0.2 }],
  ["grip", { x: 1, y: 2 }, { x: 0, y: 0, tipX: 0, tipY: 0, source: "auto" }],
  ["style", { direction: "flat" }, { preset: "painted", palette: ["#112233"], references: [] }],
])("a change inside an object's %s leaves the rest of it", async (field, given, stored) => {
  const { design } = await called(withObject({ [field]: stored }), "update_object", { id: "n_vial", [field]: given });
  const source = field === "grip" ? { source: "user" } : {};
  expect(design.board[1]?.[field as "light"]).toEqual({ ...stored, ...given, ...source });
});

test("calls that come at once don't undo each other, and make one of the new characters the player", async () => {
  await using studio = await smallStudio({ light: withoutPlayer });
  const game = await studio.deps.sessions.session("light");
  const sync = { name: "Codex", run: { projectId: "light", threadId: "sync" } };
  await studio.call("update_object", { id: "n_vial", light: { radius: 2 } });
  await Promise.all([
    studio.call("update_object", { id: "n_vial", light: { radius: 6 } }),
    studio.call("update_object", { id: "n_vial", light: { energy: 2 } }),
    ...[2, 6].map((cells) => {
      const objects = [{ ...mira, name: `Of ${cells}`, kind: "character", cells }];
      return studio.call("add_objects", { objects }, sync);
    }),
  ]);
  expect(game.design.board[0]?.light).toMatchObject({ radius: 6, energy: 2 });
  expect(game.design.style.scale.player.h).toBe(2);
  expect(game.design.board.slice(-2).map(({ cells }) => cells)).toEqual([undefined, 6]);
});

test("a new animation repeats as its name says, unless the AI does", async () => {
  const animations = [{ name: "walk" }, { name: "death" }, { name: "attack", loop: true }];
  const added = await called(toldGame, "add_objects", { objects: [{ ...mira, animations }] });
  expect(added.design.board.at(-1)?.animations.map(({ loop }) => loop)).toEqual([true, false, true]);
  const { design } = await called(toldGame, "set_animation", { objectId: "n_vial", name: "hurt" });
  expect(design.board[1]?.animations.at(-1)).toMatchObject({ name: "hurt", loop: false });
});

describe("the player is as tall as the scale says", () => {
  const hero = { ...mira, kind: "character" };
  const height = ({ style }: Design) => style.scale.player.h;

  test.each([
    [
      "update_object",
      { id: "n_keeper", cells: 3, solid: true },
      3,
      /its height is the scale's player height: now 3 cells\.$/,
    ],
    ["update_object", { id: "n_keeper", clear: ["cells"] }, undefined, /now 2\.5 cells/],
    ["update_object", { id: "n_keeper", cells: 14 }, undefined, /0\.25 to 12 cells \(14 asked\)/],
    ["update_object", { id: "n_keeper", cells: 3, kind: "creature" }, undefined, /^Object updated\.$/],
  ])("%s %j", async (tool, input, cells, words) => {
    const { said, design, steps } = await called(toldGame, tool, input);
    expect(said).toMatch(words);
    expect(height(design)).toBe(cells);
    expect(steps.length).toBeLessThanOrEqual(1);
  });

  test.each([
    [
      { cells: 2.5 },
      2.5,
      undefined,
      /Added 2 objects\. The player's height \(the scale's player\.h\) is now 2\.5 cells\.$/,
    ],
    [{ cells: 20 }, undefined, 20, /^Added 2 objects\.$/],
  ])("also when they are added: %j", async (size, cells, own, words) => {
    const objects = [
      { ...hero, ...size },
      { ...hero, name: "Olga", cells: 1 },
    ];
    const characters = [toldGame.characters[0], toldGame.characters[0]].map((one, index) => {
      return {
        ...one,
        id: `ch_${index}`,
        key: `one_${index}`,
        name: ["Mira", "Olga"][index],
        role: "npc",
        object: undefined,
      };
    });
    const game = { ...withoutPlayer, characters } as Design;
    const { said, design } = await called(game, "add_objects", { objects });
    expect(said.split("\n")[0]).toMatch(words);
    expect(height(design)).toBe(cells);
    expect(design.board.slice(-2).map((node) => node.cells)).toEqual([own, 1]);
    expect(design.characters.every(({ object }) => object)).toBe(true); // each plays who was written for them
  });
});

test("objects are refused all at once, with everything that speaks against them", async () => {
  const bounces = { ...mira, animations: [{ name: "idle", description: "bounces up and down" }] };
  const gull = { ...bounces, name: "Grey Gull", kind: "creature" };
  const { said, design } = await called(toldGame, "add_objects", { objects: [bounces, gull] });
  expect(said.split("\n\n")).toHaveLength(4);
  expect(said).toMatch(/lift its feet[\s\S]*humanoid[\s\S]*send all 2 objects again in one call\.$/);
  expect(design.board).toHaveLength(toldGame.board.length);
});

test("objects are removed one by one, with what hangs on them", async () => {
  const { ok, said, design } = await called(toldGame, "remove_objects", { ids: ["n_keeper", "n_none"] });
  expect([ok, said]).toEqual([
    false,
    "Removed Keeper (with it: Mara is no longer played by anything; the game has no player until one is picked); n_none: no object with that id",
  ]);
  expect(design.characters[0]?.object).toBeUndefined();
});

describe("an animation", () => {
  const filmed = { ...frameSheet("img_film", 6), video: true, order: Array.from({ length: 20 }, (_, n) => n % 6) };
  const game = withObject({ animations: [{ id: "a_1", name: "Swing", frames: 4, sheet: filmed }] });

  test.each([
    [{ name: "swing", events: [{ frame: 13, type: "hit" }] }, 'Set the "swing" animation.'],
    [
      { name: "swing", events: [{ frame: 20, type: "hit" }] },
      'The hit event is on frame 20, but "swing" has 20 frames (0 to 19).',
    ],
    [
      { name: "turn", frames: 6, events: [{ frame: 6, type: "step" }] },
      'The step event is on frame 6, but "turn" has 6 frames (0 to 5).',
    ],
    [{ name: "turn", holds: [1, 2] }, "holds has 2 entries; give one per frame (4)."],
  ])("%j", async (input, words) => {
    const { said, design } = await called(game, "set_animation", { objectId: "n_vial", ...input });
    expect(said).toBe(words);
    expect(design.board[1]?.animations[0]?.sheet).toEqual(expect.objectContaining({ id: "img_film" }));
  });
});

describe("the stages of an object", () => {
  const earlier = { ...picture("img_old"), prompt: "" };
  const frames = { ...frameSheet("img_f"), base: "img_old" };
  const drawn = withObject({
    image: { ...picture("img_new"), inputs: { v: 2, brief: "other", style: "other" } },
    versions: [earlier],
    animations: [{ id: "a_1", name: "spin", frames: 4, sheet: frames }],
  });
  let studio: SmallStudio;
  let game: ProjectSession;
  const say = async (tool: string, input: object) => told(await studio.call(tool, { id: "n_vial", ...input }));

  beforeEach(async () => {
    studio = await smallStudio({ light: drawn });
    game = await studio.deps.sessions.session("light");
    return () => studio[Symbol.asyncDispose]();
  });

  test("can be added and taken away, each at once", async () => {
    expect(await say("remove_stage", { stage: "animations" })).toBe(
      "Removed the Animations stage from Red Vial. With it: 1 animation (1 drawn) go. The user can undo it.",
    );
    expect(await say("remove_stage", { stage: "animations" })).toBe("Red Vial has no Animations stage.");
    expect(await say("add_stage", { stage: "animations" })).toMatch(
      /^Added the Animations stage to Red Vial, free: nothing is drawn yet\. It starts with idle; .* \(idle ~9¢\) \(it draws a new concept first: ~7¢ more\), when the user asks\.$/,
    );
    expect(await say("add_stage", { stage: "autotile" })).toBe("Red Vial is a sprite: it doesn't take autotiling");
    expect(await say("add_stage", { stage: "rig" })).toMatch(/^Rigs are off for now/);
  });

  test("can be kept as they are, but for mechanics, which nothing was made from", async () => {
    const before = game.design;
    expect(await say("keep_as_is", { stage: "mechanics" })).toContain("nothing to keep");
    expect(await say("keep_as_is", { stage: "rig" })).toBe("Red Vial has no drawn rig parts.");
    expect(game.design).toBe(before);
    expect(await say("keep_as_is", { stage: "animations" })).toMatch(/^Kept spin as it is; it counts as drawn from/);
    expect(await say("keep_as_is", { stage: "concept" })).toMatch(
      /^Kept Red Vial's concept as it is \(what it looks like.* changed since it was drawn\)/,
    );
    expect(await say("keep_as_is", { stage: "concept" })).toBe("Red Vial's concept is current: nothing to keep.");
  });

  test("lead back to earlier concepts, with what was drawn from them", async () => {
    expect(await say("use_concept_version", { imageId: "img_x" })).toBe(
      "Red Vial has no earlier concept img_x. Its earlier concepts: img_old (drawn 2025-03-01).",
    );
    expect(await say("use_concept_version", { imageId: " img_old " })).toBe(
      "Red Vial's concept is img_old again; the one it replaced is kept as a version. Drawn from it, current again: 1 animation.",
    );
    expect(await say("use_concept_version", { imageId: "img_new" })).toContain(
      "out of date now: 1 animation (keep_as_is keeps them).",
    );
  });

  test("are told with what needs attention, its price and its tool", async () => {
    const report = await say("get_entity", { ref: "red_vial" });
    expect(report).toMatch(
      /^object "Red Vial" \(key red_vial\), id n_vial:\n\nBlueprint of Red Vial \(item sprite\): role Item; /,
    );
    expect(report).toMatch(/\n- Concept: .* \(generate_object_images\); Keep as is · free \(keep_as_is concept\)\.\n/);
    expect(report).toContain("Earlier concepts (use_concept_version): img_old (drawn 2025-03-01).");
    expect(report).toMatch(/"made": \[\s+"down"\s+\],\s+"earlierVersions": 0/);
  });
});
