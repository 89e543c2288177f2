import { mkdir, writeFile } from "node:fs/promises";
import sharp from "sharp";
import { describe, expect, test, vi } from "vitest";
import type { Design } from "../../shared/design/design.ts";
import type { Character } from "../../shared/design/records/story.ts";
import { frameSheet, picture, smallGame } from "../../shared/edits/testing/small-game.ts";
import type { ToolOutput } from "../../shared/tools/tool.ts";
import { dataPath, imagePath } from "../games/game-folder.ts";
import { toCallToolResult } from "../mcp/tool-result.ts";
import { outcomesReport } from "./drawing.ts";
import { smallStudio, told } from "./testing/small-studio.ts";
import { toldGame } from "./testing/told-game.ts";

/** Calls tools one after another in a game: what each said, and what became of the game. */
async function calls(design: Design, ...wanted: [tool: string, input: object][]) {
  await using studio = await smallStudio({ light: design });
  const game = await studio.deps.sessions.session("light");
  const outputs: ToolOutput[] = [];
  for (const [tool, input] of wanted) outputs.push(await studio.call(tool, input));
  return { said: outputs.map(told), outputs, design: game.design, game };
}

test.each([
  ["get_entity", { ref: "Pitch" }],
  ["get_design", {}],
  ["open_game", { game: "light" }],
])(
  "what others write in a part of the document after an AI has read it (%s) stays when the AI writes it anew",
  async (tool, input) => {
    await using studio = await smallStudio({ light: smallGame });
    let game = await studio.deps.sessions.session("light");
    const write = async (body: string) => told(await studio.call("write_concept_section", { title: "Pitch", body }));
    const users = (body: string) => game.edit({ type: "section.upsert", title: "Pitch", body });
    const body = () => game.design.concept.find(({ title }) => title === "Pitch")?.body;
    await users("A fox.\n\nIt runs.");
    await studio.call(tool, input);
    await studio.deps.sessions.close("light"); // the AI's conversation goes on after that
    game = await studio.deps.sessions.session("light");
    await users("A fox.\n\nIt runs.\n\nMine.");
    expect(await write("A red fox.\n\nIt runs.")).toMatch(/^Wrote the "Pitch" section\. Somebody had written in it/);
    expect(body()).toBe("A red fox.\n\nIt runs.\n\nMine.");
    expect(await write("A red fox.\n\nIt runs fast.")).toContain("Somebody");
    await studio.call(tool, input);
    expect(await write("A wolf.")).toBe('Wrote the "Pitch" section.'); // it has read what it replaces
    expect(body()).toBe("A wolf.");

    await game.changes.undo(game.changes.list()[0]?.id ?? "");
    expect(await write("A wolf.")).toContain("nothing was written");
    await studio.call(tool, input);
    await write("A wolf.");
    expect(body()).toBe("A wolf.");
  },
);

describe("an AI that writes a text", () => {
  const backstory = (body: string) => ({ panels: [{ title: "Backstory", body }] });

  test.each([
    ["write_concept_section", { title: "Pitch", body: "Mine." }, "get_design"],
    ["remove_concept_section", { title: "Pitch" }, "get_design"],
    ["write_mechanic", { name: "Light", description: "Mine." }, "get_design"],
    ["write_character", { key: "mara", bio: "Mine." }, "read_content"],
    ["write_character", { key: "mara", ...backstory("Mine.") }, "read_content"],
  ])("replaces none that it has never read: %s %j", async (tool, input, reader) => {
    await using studio = await smallStudio({ light: toldGame });
    const game = await studio.deps.sessions.session("light");
    const { design } = game;
    expect(told(await studio.call(tool, input))).toMatch(new RegExp(`^nothing was .* Read it with ${reader}`));
    expect(game.design).toBe(design);
    await studio.call(reader, reader === "get_design" ? {} : { kind: "character", key: "mara" });
    expect(await studio.call(tool, input)).toMatchObject({ ok: true });
  });

  test("keeps what the user has written there since it was read, and hears of what gave way", async () => {
    await using studio = await smallStudio({ light: toldGame });
    const game = await studio.deps.sessions.session("light");
    const call = async (tool: string, input: object) => told(await studio.call(tool, input));
    const mara = () => game.design.characters.find(({ key }) => key === "mara") as Character;
    const storyOf = ({ panels }: Character) => panels.find(({ title }) => title === "Backstory");
    await call("get_design", { sections: ["mechanics"] });
    await game.edit({ type: "mechanic.upsert", name: "Light", description: "It fades in rain." });
    expect(await call("write_mechanic", { name: "Light", description: "It slowly fades." })).toContain("Somebody");
    expect(game.design.mechanics[0]?.description).toBe("It slowly fades in rain.");

    await call("read_content", { kind: "character", key: "mara" });
    await call("write_character", { key: "mara", ...backstory("Born at sea.") });
    const panels = mara().panels.map((panel) =>
      panel.kind === "text" ? { ...panel, body: "Born on a barge." } : panel,
    );
    await game.edit({
      type: "character.upsert",
      character: { ...mara(), looks: "A tall woman in oilskin. Grey eyes.", panels },
    });

    const written = { key: "mara", looks: "A very tall woman in oilskin.", ...backstory("Born in a lighthouse.") };
    const answer = await call("write_character", written);
    expect(answer).toMatch(
      /^Updated the character "Mara" \(mara\)\. Somebody had written in it .* left out: ".*lighthouse/,
    );
    expect(mara().looks).toBe("A very tall woman in oilskin. Grey eyes.");
    expect(storyOf(mara())).toMatchObject({ body: "Born on a barge." });
  });

  test("replaces in an object and in the notes on the look what it hasn't read, and keeps what came since it did", async () => {
    await using studio = await smallStudio({ light: toldGame });
    const game = await studio.deps.sessions.session("light");
    const id = "n_vial";
    const write = async (text: string, more = {}) => [
      told(await studio.call("update_object", { id, description: text, ...more })),
      told(await studio.call("set_style", { notes: text })),
    ];
    const texts = () => {
      const object = game.design.board.find((one) => one.id === id);
      return [object?.description, game.design.style.direction, object?.imagePrompt, object?.style?.direction];
    };
    const users = async (text: string) => {
      const patch = { description: text, imagePrompt: text, style: { direction: text, references: [] } };
      await game.edit({ type: "node.update", id, patch });
      await game.edit({ type: "style.set", direction: text });
    };
    await users("Old.");
    expect(await write("Red glass.")).toEqual(["Object updated.", "Style updated."]);
    await users("Red glass. My own words.");
    const kept = [/^Object updated\. Somebody had written/, /^Style updated\. Somebody had written/];
    expect(await write("Dark red glass.")).toEqual(kept.map((words) => expect.stringMatching(words)));
    expect(texts().slice(0, 2)).toEqual(Array(2).fill("Dark red glass. My own words."));

    await users("Red glass.");
    await studio.call("get_design", { detail: "summary" });
    await studio.call("get_entity", { ref: id });
    await users("Red glass. My own words.");
    await write("Dark red glass.", { imagePrompt: "Dark red glass.", style: { direction: "Dark red glass." } });
    expect(texts()).toEqual(Array(4).fill("Dark red glass. My own words."));
    await studio.call("get_design");
    expect(await write("Red clay.")).toEqual(["Object updated.", "Style updated."]);
    await users("Blue clay.");
    const gaveWay = expect.stringMatching(/updated\..* left out: ".*Green/);
    expect(await write("Green clay.")).toEqual([gaveWay, gaveWay]);
    expect(texts().slice(0, 2)).toEqual(Array(2).fill("Blue clay."));

    await studio.call("get_design");
    const look = "The reference's look: bones."; // nobody's own words
    await game.edit({ type: "style.set", reference: "action-roguelite-1", direction: `Blue clay.\n\n${look}` });
    expect((await write("Worn old wood."))[1]).toBe("Style updated.");
    await game.edit({ type: "style.set", direction: `Worn old wood. My own words.\n\n${look}` });
    await write(`Worn dark old wood.\n\n${look}`);
    expect(texts()[1]).toBe(`Worn dark old wood. My own words.\n\n${look}`);
  });

  test("keeps what the user has written in an animation and a sound since it wrote or read them", async () => {
    await using studio = await smallStudio({ light: toldGame });
    const game = await studio.deps.sessions.session("light");
    const write = async (text: string) => [
      told(await studio.call("write_sounds", { sounds: [{ key: "flame", prompt: text }] })),
      told(await studio.call("set_animation", { objectId: "n_vial", name: "Flame", description: text })),
    ];
    const texts = () => [
      game.design.sounds.find(({ key }) => key === "flame")?.prompt,
      game.design.board.find(({ id }) => id === "n_vial")?.animations.at(-1)?.description,
    ];
    const users = async (text: string) => {
      await game.edit({ type: "sound.upsert", sound: { key: "flame", name: "Flame", prompt: text } });
      await game.edit({ type: "animation.upsert", nodeId: "n_vial", name: "flame", description: text });
    };
    const kept = [
      /^Wrote 1 sound: .* flame: Somebody had written/,
      /^Set the "Flame" animation\. Somebody had written/,
    ];
    await write("It leans left.");
    await users("It leans left. My own words.");
    expect(await write("It leans far left.")).toEqual(kept.map((words) => expect.stringMatching(words)));
    expect(texts()).toEqual(Array(2).fill("It leans far left. My own words."));

    await users("It sways.");
    for (const ref of ["flame", "n_vial"]) await studio.call("get_entity", { ref });
    await users("It sways. My own words.");
    await write("It sways slowly.");
    expect(texts()).toEqual(Array(2).fill("It sways slowly. My own words."));
  });

  test("means the part of the document that it has read, whatever the user calls it by now", async () => {
    await using studio = await smallStudio({ light: smallGame });
    const game = await studio.deps.sessions.session("light");
    const write = async (title: string, body: string) =>
      told(await studio.call("write_concept_section", { title, body }));
    await write("Rewards", "Coins.");
    const id = game.design.concept.at(-1)?.id;
    await game.edit({ type: "section.upsert", id, title: "Rewards and debts", body: "Coins." });
    for (const body of ["Coins and gems.", "Gems."]) {
      expect(await write("Rewards", body)).toBe(
        'Wrote the "Rewards" section, which is called "Rewards and debts" now.',
      );
      expect(game.design.concept.slice(3)).toEqual([{ id, title: "Rewards and debts", body }]);
    }
    await studio.call("get_design");
    expect(await write("Rewards", "Fame.")).toBe('Wrote the "Rewards" section.');
    expect(game.design.concept.slice(3).map(({ body }) => body)).toEqual(["Gems.", "Fame."]);
  });
});

describe("a page of the Story", () => {
  const write = (...panels: object[]): [string, object] => ["write_character", { key: "mara", panels }];

  test("keeps what isn't written, and takes new panels at its end", async () => {
    const { said, design } = await calls(
      toldGame,
      write(
        {
          title: "details",
          rows: [
            { label: "GOAL", value: "Sleep" },
            { label: " Age ", value: "40" },
          ],
        },
        { title: "Personality", bars: [{ low: "shy", high: "bold", value: 10 }] },
        { title: " Quirks ", body: "Hums." },
      ),
    );
    expect(said).toEqual(['Updated the character "Mara" (mara).']);
    const panels = design.characters[0]?.panels ?? [];
    expect(panels).toMatchObject([
      {
        title: "Details",
        rows: [
          { label: "Goal", value: "Sleep" },
          { label: "Age", value: "40" },
        ],
      },
      { title: "Personality", bars: [{ low: "Shy", high: "Bold", value: 10 }] },
      { title: "Backstory" },
      { title: "Quirks", kind: "text", body: "Hums." },
    ]);
  });

  test("has one Behaviour however that is spelt, and where an older one has two, the one that says something counts", async () => {
    const panel = (id: string, title: string, body = "") => ({ id, title, kind: "text", body }) as const;
    const panels = [panel("p_1", "Behaviour"), panel("p_2", "behavior", "It dives.")];
    const lore = toldGame.lore.map((one) => (one.key === "grey_gull" ? { ...one, panels } : one));
    const circles = `It circles, then dives. ${"It hates the light. ".repeat(5)}`;
    const write = (key: string, more = {}): [string, object] => [
      "write_lore",
      { key, panels: [{ title: "Behavior", body: circles }], ...more },
    ];
    const gull = {
      name: "Grey Gull",
      kind: "creature",
      humanoid: false,
      description: "Dives.",
      imagePrompt: "A gull.",
    };
    const { said, design } = await calls(
      { ...toldGame, lore },
      ["read_content", { kind: "lore", key: "grey_gull" }],
      write("grey_gull"),
      write("crab", { name: "Crab", kind: "creature", description: circles, looks: "Red." }),
      ["add_objects", { objects: [gull] }],
    );
    const behaviours = (key: string) =>
      design.lore
        .find((entry) => entry.key === key)
        ?.panels.flatMap((one) => (one.kind === "text" && /behavi/i.test(one.title) ? one.body : []));
    expect([behaviours("grey_gull"), behaviours("crab")]).toEqual([["", circles], [circles]]);
    expect(said.at(-1)).toContain("Behaviour: It circles, then dives.");
  });

  test.each([
    [{ title: "Fears", body: "", rows: [] }, '"Fears" is a new panel: give it a kind (text, fields, links or bars)'],
    [{ title: "backstory", body: "", rows: [] }, '"backstory" is a text panel: write its body, not rows'],
    [{ title: "details", kind: "bars" }, '"Details" is a fields panel: write its rows'],
  ])("isn't written in part: %j", async (panel, error) => {
    const { said, design } = await calls(toldGame, write({ title: "Quirks", body: "Hums." }, panel));
    expect(said).toEqual([error]);
    expect(design.characters).toEqual(toldGame.characters);
  });

  test("is one step with the objects that are made from it", async () => {
    const lore = { key: "relic", objects: ["RED vial", "start_button"] };
    const named = { ...lore, name: "Relic", kind: "item" };
    const { said, design, game } = await calls(
      toldGame,
      ["write_lore", lore],
      ["write_lore", { ...named, objects: ["a door"] }],
      ["write_lore", named],
    );
    expect(said.map((text) => text.slice(0, 60))).toEqual(
      [
        '"relic" is a new world entry: give it a name.',
        'no object called "a door"',
        'Added the world entry "Relic" (relic), in the game as 2 objec',
      ].map((text) => text.slice(0, 60)),
    );
    expect(design.board.map(({ from }) => from?.key)).toEqual([undefined, "relic", "relic"]);
    expect(game.changes.list()).toHaveLength(1);
  });
});

test("mechanics hold numbers of their own, and none that belong to the scale", async () => {
  const write = (numbers: object[], more = {}): [string, object] => [
    "write_mechanic",
    { name: "light", description: "It fades.", numbers, ...more },
  ];
  const { said, design } = await calls(
    toldGame,
    write([{ key: "hp", number: 3, flag: true }]),
    write([{ key: "jump_height", number: 3 }]),
    write([{ key: "gravity", number: 900 }], { object: "keeper" }), // the player
    write([{ key: "run_speed", number: 3 }], { object: "red_vial" }),
    write([{ key: "hp", number: 3 }], { object: "" }),
    ["write_mechanic", { name: "Light", description: "Slowly.", object: "red_vial" }],
  );
  expect(said).toEqual([
    'numbers: "hp" needs exactly one of number, text or flag.',
    'numbers: "jump_height" belongs to the scale contract; set it with set_scale.',
    'numbers: "gravity" follows from the jump; set jumpHeight and timeToApex with set_scale.',
    'numbers: "run_speed" is the player\'s own; give Red Vial a key of its own, such as "speed".',
    'Wrote the "light" mechanic. Its tuning key is light.',
    'Wrote the "Light" mechanic. It holds Red Vial\'s own numbers. Its tuning key is light.',
  ]);
  expect(design.mechanics).toMatchObject([{ object: "n_vial", numbers: [{ key: "hp", value: 3 }] }]);
});

test("sounds are written row by row, and what is still silent is told with the way to mend it", async () => {
  const { outputs, design } = await calls(toldGame, [
    "write_sounds",
    {
      sounds: [
        { key: "door_creak", prompt: "a door" },
        { key: "theme", kind: "music" },
        { key: "jump", volume: 3 },
      ],
    },
  ]);
  expect(outputs[0]).toMatchObject({
    ok: true,
    text: "Wrote 3 sounds: door_creak (no audio yet), theme (no audio yet), jump (no audio yet). To make from their descriptions: generate_sounds with door_creak. theme, jump need audio: write a prompt for each (then generate_sounds), or ask the user to upload files in Library → Sounds.",
    warnings: ["Silent in the game until they have audio: door_creak, theme, jump."],
    problems: [{ where: { key: "door_creak" } }, { message: expect.stringContaining("for Murl to make") }, {}],
  });
  expect(design.sounds.at(-2)?.name).toBe("Door creak");
});

test("the scale names its player, and warns of what is out of proportion", async () => {
  const { said, outputs, design } = await calls(
    toldGame,
    ["set_scale", { player: { object: "start_button" } }],
    [
      "set_scale",
      { player: { object: " keeper", h: 6 }, timeToApex: 0.5, profiles: [{ id: "all", abilities: ["fly"] }] },
    ],
  );
  expect(said[0]).toMatch(/^No object "start_button" to be the player/);
  expect(said[1]).toMatch(/^Scale set\.\n\n/);
  const warnings = outputs[1]?.ok ? outputs[1].warnings : [];
  expect(warnings).toEqual([
    expect.stringContaining("abilities that don't exist: fly"),
    expect.stringContaining("The player (Keeper) is 6 cells tall"),
  ]);
  expect(design.style.scale).toMatchObject({ player: { object: "n_keeper", h: 6 }, movement: { timeToApex: 0.5 } });
});

test("a rig is written part by part and pose by pose", async () => {
  const part = { name: "arm", height: 10, at: { x: 1, y: 2 } };
  const { said, design } = await calls(
    toldGame,
    ["set_rig", { objectId: "n_vial" }],
    ["set_rig", { objectId: "n_vial", plan: "custom", parts: [{ name: "arm" }] }],
    ["set_rig", { objectId: "n_vial", plan: "custom", parts: [part] }],
    ["set_rig", { objectId: "n_vial", parts: [{ name: "arm", at: { y: 5 } }] }],
    [
      "set_rig_animation",
      {
        objectId: "n_vial",
        name: "wave",
        length: 0.6,
        keys: [
          { t: 0.5, part: "arm", r: 4 },
          { t: 0.12341, part: "arm", r: 10, x: 1 },
          { t: 0.12344, part: "arm", r: 20 },
          { t: 0.12344, part: "", y: 2 },
        ],
      },
    ],
    ["set_rig_animation", { objectId: "n_vial", name: "wave", facing: "up" }],
    ["set_rig", { objectId: "n_vial", remove: true }],
  );
  expect(said.slice(0, 2)).toEqual([
    "Red Vial is a item; rigs are for characters and creatures (give a plan to rig it anyway).",
    'New part "arm" needs height and at {x, y} (and usually pivot and a parent).',
  ]);
  expect(said[2]).toMatch(/^Red Vial is a custom rig: 1 part, \d+ animations \(idle, .*\)\. 1 part isn't drawn yet/);
  expect(said.slice(4)).toEqual([
    'Set Red Vial\'s "wave" (2 keys, 0.6s, loops).',
    "Red Vial's rig has no back yet: fit_rig gives a top-down character one from its views, generate_rig draws its parts.",
    "Removed Red Vial's rig; it animates by drawn frames now.",
  ]);
  expect(design.board[1]?.rig).toBeUndefined();
});

test("what an AI calls at the same time all lands, also in the same record", async () => {
  await using studio = await smallStudio({ light: toldGame });
  const game = await studio.deps.sessions.session("light");
  const part = { height: 10, at: { x: 1, y: 2 } };
  const panel = (title: string) => ({ key: "mara", panels: [{ title, kind: "text", body: "…" }] });
  const lore = (title: string) => ({ key: "town", panels: [{ title, kind: "text", body: "…" }] });
  const wanted: [string, object][] = [
    ["set_rig", { objectId: "n_vial", plan: "custom", parts: [{ name: "arm", ...part }] }],
    ["set_rig", { objectId: "n_vial", plan: "custom", parts: [{ name: "leg", ...part }] }],
    ["set_rig_animation", { objectId: "n_keeper", name: "hop", length: 2 }],
    ["set_rig_animation", { objectId: "n_keeper", name: "hop", loop: false }],
    ["write_character", panel("Fears")],
    ["write_character", panel("Quirks")],
    ["write_lore", lore("Harbour")],
    ["write_lore", lore("Market")],
    ["write_sounds", { sounds: [{ key: "jump", prompt: "a hop" }] }],
    ["write_sounds", { sounds: [{ key: "jump", name: "Hop" }] }],
  ];
  const outputs = await Promise.all(wanted.map(([tool, input]) => studio.call(tool, input)));
  expect(outputs.filter(({ ok }) => !ok)).toEqual([]);
  const { board, characters, lore: entries, sounds } = game.design;
  expect(board[1]?.rig?.parts.map(({ name }) => name)).toEqual(["arm", "leg"]);
  expect(board[0]?.rig?.anims[0]).toMatchObject({ name: "hop", length: 2, loop: false });
  expect(characters[0]?.panels.slice(-2)).toMatchObject([{ title: "Fears" }, { title: "Quirks" }]);
  expect(entries.find(({ key }) => key === "town")?.panels.slice(-2)).toMatchObject([
    { title: "Harbour" },
    { title: "Market" },
  ]);
  expect(sounds.find(({ key }) => key === "jump")).toMatchObject({ name: "Hop", prompt: "a hop" });
});

test("the design is read in parts, and searched by what things are called and what is said of them", async () => {
  const { said, outputs, design } = await calls(
    smallGame,
    ["get_design", { sections: ["audio", "levels"], detail: "index" }],
    ["find", { query: "LIGHT", kinds: [] }],
    ["find", { query: "town", kinds: ["Stories", "lores"] }],
    ["get_entity", { ref: "light" }],
    ["get_entity", { ref: "lamp" }],
    ["read_content", { kind: "lore" }],
    ["write_lore", { key: "keepers", name: "Keeper", kind: "faction" }],
    ["get_entity", { ref: "keeper" }],
  );
  const { id } = design.lore.find(({ key }) => key === "keepers") ?? {};
  expect(outputs.at(-1)).toMatchObject({
    warnings: [`Also called that: lore "Keeper" (id ${id}). Use an id to pick one.`],
  });
  expect(outputs[0]).toMatchObject({
    warnings: ["No sections named levels. Sections: overview, style, objects, mechanics, story, audio."],
  });
  expect(said[1]?.split("\n")).toEqual([
    'm_light · mechanic "Light" · It fades.',
    's_pitch · section "Pitch" · Keep the light burning.',
  ]);
  expect(said[2]).toBe('town · lore "Cliff Town" · no description');
  expect(said[3]).toMatch(/^mechanic "Light", id m_light:\n\n\{\n {2}"id"/);
  expect(said[4]).toBe('Nothing called "lamp" in the design. find searches by part of a name.');
  expect(said[5]?.split("\n")[1]).toBe("town · Cliff Town · location · in isle");
});

test("an AI names its changes, reads the history and undoes what an AI did, but not what the user did", async () => {
  await using studio = await smallStudio({ light: smallGame });
  const game = await studio.deps.sessions.session("light");
  await game.edit({ type: "rename", title: "Dusk" });
  const nothing = await studio.call("checkpoint", { title: "Nothing" });
  expect(nothing).toMatchObject({ data: { changeset: null } });
  await studio.call("remove_content", { kind: "character", key: "olin" });
  await studio.call("checkpoint", { title: "No Olin" });
  const [own = "", users = ""] = game.changes.list().map(({ id }) => id);
  const list = told(await studio.call("list_changes", { pending: true }));
  expect(list.split("\n")[1]).toMatch(
    /^- cs_\w+ “No Olin” by Codex, \d{4}-\d\d-\d\d \d\d:\d\d \(\d waiting for review\)$/,
  );
  expect(list).toContain("    − character:ch_olin Character · Olin: removed [pending]");
  expect(told(await studio.call("revert_change", { changeset: users }))).toMatch(/^Only changes an AI made/);
  expect(told(await studio.call("revert_change", { changeset: own }))).toBe(`Undid ${own}.`);
  expect(game.design.characters).toEqual(smallGame.characters);
  expect(await studio.call("revert_change", { changeset: own })).toEqual({
    ok: false,
    error: "Nothing left to undo there.",
  });
});

test("a checkpoint that comes after two quiet minutes says what became of the changes", async () => {
  await using studio = await smallStudio({ light: smallGame });
  await studio.call("rename_game", { title: "Dusk" });
  const { changes } = await studio.deps.sessions.session("light");
  const now = Date.now();
  const clock = vi.spyOn(Date, "now").mockReturnValue(now + 125_000);
  const late = await studio.call("checkpoint", { title: "A new name" });
  clock.mockRestore();
  expect(late).toMatchObject({ data: { changeset: null } });
  expect(told(late)).toMatch(`closed as a step of their own, “${changes.list()[0]?.title}”,`);
});

test("a game stops following a reference when it is told to, and new notes say that it still does", async () => {
  const direction = "Fog over everything.";
  const { outputs, design } = await calls(
    { ...toldGame, style: { ...toldGame.style, direction } },
    ["apply_reference", { ref: "Action roguelite 1" }],
    ["set_style", { notes: `${direction} The reference's look: bones.` }],
    ["set_style", { reference: "action-roguelite-1" }],
    ["set_style", { reference: "" }],
    ["set_style", { notes: direction }],
  );
  const [, still, refused, ended, free] = outputs;
  expect(still).toMatchObject({ text: "Style updated.", warnings: [expect.stringMatching(/still follows Action/)] });
  expect(refused).toMatchObject({ ok: false, error: expect.stringContaining("apply_reference follows one") });
  for (const output of [ended, free]) expect(output).toEqual({ ok: true, text: "Style updated." });
  expect(design.style).toMatchObject({ direction });
  expect(design.style).not.toHaveProperty("reference");
});

test("a reference gives a game its look and its movement in one step each", async () => {
  const ref = "Action roguelite 1";
  const { said, game } = await calls(
    toldGame,
    ["apply_reference", { ref, only: "movement" }],
    ["checkpoint", { title: "Moves" }],
    ["apply_reference", { ref }],
    ["apply_reference", { ref: "chess" }],
  );
  expect(said[0]).toMatch(/^Made the game move like Action roguelite 1, keeping its own look:\n- Movement/);
  expect(said[2]).toMatch(/in one step:\n- Style: [\s\S]*\n\nBuild these of its \d+ features/);
  expect(said[3]).toBe('No game reference "chess". References: Action roguelite 1 (action-roguelite-1).');
  expect(game.changes.list()).toHaveLength(2);
});

describe("what an AI gets to see", () => {
  test("is an object's art from every side, and a clip as a few of its steps", async () => {
    const order = [0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 5];
    const sheet = { ...frameSheet("img_film", 10), frameWidth: 20, frameHeight: 10, video: true, order };
    const keeper = { ...smallGame.board[0], image: { ...picture("img_keeper"), views: {} }, rig: undefined };
    const board = [
      { ...keeper, animations: [{ ...smallGame.board[0]?.animations[0], sheet }] },
      ...smallGame.board.slice(1),
    ];
    await using studio = await smallStudio({ light: { ...smallGame, board } as Design });
    const { dir } = await studio.deps.sessions.session("light");
    await mkdir(dataPath(dir, "images"));
    const png = (width: number, height: number) => {
      return sharp({ create: { width, height, channels: 4, background: "red" } })
        .png()
        .toBuffer();
    };
    for (const variant of ["cut", "side", "up"])
      await writeFile(imagePath(dir, "img_keeper", variant), await png(30, 60));
    await writeFile(imagePath(dir, "img_film", "sheet"), await png(100, 20)); // five in a row

    const output = await studio.call("view_object", { id: "keeper" });
    expect(told(output)).toContain(
      'Images in order: front, side, back, "Run" animation (from video), 8 of its 12 steps.',
    );
    const { content } = await toCallToolResult(output);
    const sizes = content.slice(1).map(async (item) => {
      const { width, height } = await sharp(Buffer.from("data" in item ? item.data : "", "base64")).metadata();
      return [width, height];
    });
    expect(await Promise.all(sizes)).toEqual([...Array(3).fill([30, 60]), [160, 10]]);
    const lineup = await studio.call("view_scale");
    expect((await toCallToolResult(lineup)).content).toHaveLength(2);
  });

  test("is the user's own words as they are, and a model by the studio's name where it has failed", async () => {
    const board = smallGame.board.map((object) => ({
      ...object,
      name: object.id === "n_vial" ? "Runway/Apron" : "Vial",
    }));
    const design = { ...smallGame, board } as Design;
    await using studio = await smallStudio({ light: design });
    const { content } = await toCallToolResult(await studio.call("view_object", { id: "n_vial" }));
    expect(content[0]).toMatchObject({ text: expect.stringContaining("Runway/Apron") });
    const outcome = { id: "n_vial", ok: false, error: "runway/gen-4 is busy" } as const;
    expect(outcomesReport([design], [outcome], "image", "")).toMatchObject({
      text: expect.stringContaining("Runway/Apron failed: Drivane 2.0 is busy"),
    });
    const sides = ["a_peck", "a_peck", "a_peck"].map((id) => ({ id, ok: true }) as const);
    expect(outcomesReport([design], sides, "animation", "")).toMatchObject({
      text: expect.stringMatching(/^Made 1 animation\./),
    });
  });

  test("is what the user has selected, in the game on the screen", async () => {
    await using studio = await smallStudio({ light: smallGame });
    const game = await studio.deps.sessions.session("light");
    const selection = [
      { kind: "node", id: "n_vial", label: "Red Vial" },
      { kind: "node", id: "n_gone", label: "Gone" },
    ];
    game.context = { tab: "blueprints", selection };
    const output = await studio.call("get_selection");
    expect(output).toMatchObject({ data: { open: true, selection: [{ id: "n_vial" }] } });
    expect(told(output)).toContain('Selected object: "Red Vial" (id n_vial)');
    game.context = { tab: "blueprints", page: "story", selection: [] };
    const story = "The user is on the Story page (Design tab).\nNothing is selected.";
    expect(await studio.call("get_selection")).toMatchObject({
      text: story,
      data: { tab: "blueprints", page: "story" },
    });
  });

  test("is which models make the art, and it can change them when the user wants that", async () => {
    await using studio = await smallStudio({ light: smallGame });
    const switched = told(await studio.call("set_art_models", { painter: "quorvel-2.0-medium" }));
    expect(switched).toMatch(
      /^Switched\. Pictures are drawn by Quorvel 2\.0 High .*; backgrounds are painted by Quorvel 2\.0 Medium/,
    );
    expect(told(await studio.call("set_art_models", { painter: "quorvel-2.0-medium" }))).toMatch(/^Nothing changed\./);
    expect(studio.pushed.map(([channel]) => channel)).toContain("settings:changed");
    expect(told(await studio.call("view_style"))).toMatch(
      /^Style: painted, camera side, quality high\.\nArt bible: palette #203040;/,
    );
  });
});

describe("a chat's agent", () => {
  const run = { projectId: "light", threadId: "main" };
  const chat = { name: "Claude Code", run };

  test("waits for the user's answers, and goes on with them", async () => {
    await using studio = await smallStudio({ light: smallGame });
    const questions = [{ question: "Which?", options: [{ label: "a" }, { label: "b" }] }];
    const reply = studio.reply(run);
    const asked = studio.call("ask_user", { questions }, chat);
    await vi.waitFor(() => expect(reply.questions.answer("b")).toBe(true));
    expect(told(await asked)).toBe("The user answered: b\nCarry on with it.");

    const replaced = studio.call("ask_user", { questions }, chat);
    await vi.waitFor(() => expect(reply.questions.areOpen).toBe(true));
    const last = studio.call("ask_user", { questions }, chat);
    expect(told(await replaced)).toContain("Another question of yours took this one's place");
    reply.stop();
    expect(told(await last)).toBe("The user stopped the reply before answering.");
  });

  test("can't finish before its work is checked, and ends its reply with that", async () => {
    await using studio = await smallStudio({ light: smallGame });
    const reply = studio.reply(run);
    reply.goal.note({ name: "write_file", effect: "build", output: { ok: true } });
    expect(told(await studio.call("finish_request", { summary: "Done." }, chat))).toMatch(
      /^Not finished yet:\n- The Game document has no signature.*\n- You changed the game's code.*\nDo these, then/,
    );
    await studio.call("write_concept_section", { title: "このゲームだけの遊び", body: "灯りで影を動かす。" }, chat);
    expect(told(await studio.call("finish_request", { summary: "Done." }, chat))).not.toContain("signature");
    expect(reply.goal.isDone).toBe(false);
    reply.end({ type: "end" });
    await reply.over;
    const { goal } = studio.reply(run);
    const game = await studio.deps.sessions.session("light");
    await game.saveFile({ codeChanged: true }); // by another app, which is still at it
    studio.deps.builds.of(game).project.tell({ state: "building" });
    expect(told(await studio.call("finish_request", { summary: "Done." }, chat))).toMatch(/^Finished\. /);
    expect(goal.isDone).toBe(true);
  });
});
