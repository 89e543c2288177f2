import { writeFile } from "node:fs/promises";
import { describe, expect, test } from "vitest";
import type { Character } from "../../../shared/design/records/story.ts";
import { smallGame } from "../../../shared/edits/testing/small-game.ts";
import { dataPath } from "../../games/game-folder.ts";
import type { McpCaller } from "../handler.ts";
import { smallStudio, told } from "../testing/small-studio.ts";
import { toldGame } from "../testing/told-game.ts";
import { callTool } from "./tool-call.ts";

const app = (name = "Codex"): McpCaller => ({ name });
const agent = (projectId: string, threadId = "main"): McpCaller => ({
  name: "Claude Code",
  run: { projectId, threadId },
});
const section = (title: string) => ({ title, body: "" });

test("agents change the games they work on, whatever the user looks at, and each can be undone by itself", async () => {
  await using studio = await smallStudio({ shown: smallGame, light: smallGame, dusk: smallGame });
  const { sessions } = studio.deps;
  const [one, other, outside] = [agent("light"), agent("dusk"), app()];
  for (const { run } of [one, other]) if (run) studio.reply(run, `More ${run.projectId}`);
  await Promise.all(
    [one, other, outside, app("Codex"), one, other].map((caller, n) =>
      studio.call("write_concept_section", section(`${caller.run?.projectId ?? "shown"} ${n}`), caller),
    ),
  );

  for (const id of ["light", "dusk", "shown"]) {
    const game = await sessions.session(id);
    const written = game.design.concept.slice(smallGame.concept.length).map(({ title }) => title.split(" ")[0]);
    expect(written).toEqual([id, id]);
    const author = id === "shown" ? { kind: "mcp", client: "Codex" } : { kind: "agent", threadId: "main" };
    const [changeset, ...more] = game.changes.list();
    expect(more).toEqual([]);
    expect(changeset).toMatchObject({ author, ...(id !== "shown" && { title: `More ${id}` }) });
  }
  const light = await sessions.session("light");
  const undone = await studio.call("revert_change", { changeset: light.changes.list()[0]?.id }, one);
  expect(told(undone)).toMatch(/^Undid cs_/);
  expect(light.design.concept).toEqual(smallGame.concept);
  expect((await sessions.session("dusk")).design.concept).toHaveLength(smallGame.concept.length + 2);
});

describe("the game that a call works on", () => {
  test("is the one in the window for other apps, until they open one", async () => {
    await using studio = await smallStudio({ shown: smallGame, light: smallGame });
    const [mine, another] = [app(), app("Claude")];
    const opened = async (caller: McpCaller) =>
      /(\w+) \(open\)/.exec(told(await studio.call("list_games", {}, caller)))?.[1];
    expect(await opened(mine)).toBe("shown");
    expect(told(await studio.call("open_game", { game: "light" }, mine))).toMatch(
      /^Opened "Last Light" \(light\); .*now/,
    );
    expect(studio.pushed.at(-1)).toEqual(["app:openProject", "light"]);
    expect([await opened(mine), await opened(another)]).toEqual(["light", "shown"]);
    studio.deps.games.window = null;
    expect([await opened(mine), await opened(another)]).toEqual(["light", undefined]);
    expect(told(await studio.call("get_design", {}, another))).toMatch(/^No game is open\. Call list_games/);
    expect((await studio.call("list_skills", {}, another)).ok).toBe(true);
  });

  test.each([
    ["{", "its design file is damaged"],
    ['{ "version": 4 }', "a newer Plumora Engine made it"],
  ])("isn't one whose design file says %s, and the list tells why", async (file, why) => {
    await using studio = await smallStudio({ light: smallGame });
    await writeFile(dataPath(studio.deps.store.dir("light"), "design.json"), file);
    expect(told(await studio.call("list_games"))).toContain(`(can't be opened: ${why})`);
  });

  test("follows a chat to the game that it makes, while the window stays at the chat's own", async () => {
    await using studio = await smallStudio({ light: smallGame });
    const chat = agent("light");
    const { goal } = studio.reply({ projectId: "light", threadId: "main" });
    await studio.call("new_game", { title: "Dusk" }, chat);
    await studio.call("write_concept_section", section("Pitch"), chat);
    expect(studio.pushed.filter(([channel]) => channel === "app:openProject")).toEqual([]);
    expect((await studio.deps.sessions.session(goal.game ?? "")).design).toMatchObject({
      title: "Dusk",
      concept: [{ title: "Pitch" }],
    });
    expect(told(await studio.call("open_game", { game: "light" }, agent("light", "sync")))).toMatch(/own game/);
  });
});

test("what is wrong with a call is told so that it can be put right", async () => {
  await using studio = await smallStudio({ light: smallGame });
  const answers = {
    "Invalid input for find: query: Invalid input: expected string, received number; kinds: Invalid input: expected array, received string":
      studio.call("find", { query: 7, kinds: "objects" }),
    "fly isn't available in this version of Plumora Engine.": callTool(
      studio.deps,
      "fly",
      {},
      { name: "Codex" },
      new AbortController().signal,
    ),
    'no object called "nobody"': studio.call("write_character", { key: "mara", object: "nobody" }),
  };
  for (const [error, answer] of Object.entries(answers)) expect(await answer).toEqual({ ok: false, error });
});

test.each([
  ["update_object", { id: "n_vial", height: 3, solid: true }, "height"],
  ["set_scale", { jump_height: 9, player: { w: 1, tall: 2 } }, "jump_height and player.tall"],
  ["write_character", { key: "mara", backstory: "…", panels: [1, 2].map((n) => ({ title: `${n}`, text: "" })) }, null],
  ["set_style", { preset: "painted" }, undefined],
])("what %s doesn't know of %j is dropped, and said to be", async (tool, input, fields) => {
  await using studio = await smallStudio({ light: toldGame });
  const output = await studio.call(tool, input);
  if (fields === null) {
    expect(output).toMatchObject({
      ok: false,
      error: expect.stringMatching(/such field: backstory and panels\.text\.$/),
    });
  } else {
    const warnings = (output.ok && output.warnings) || [];
    const expected = fields ? [`Dropped, since ${tool} has no such field: ${fields}.`] : [];
    expect(warnings.filter((warning) => warning.startsWith("Dropped"))).toEqual(expected);
  }
});

test("a call hears of problems with what it wrote, and of no others", async () => {
  const lost = { ...toldGame.characters[1], key: "lost", id: "ch_lost", parent: "nowhere" } as Character;
  const characters = [...toldGame.characters, lost, { ...lost, key: "gone", id: "ch_gone" }];
  await using studio = await smallStudio({ light: { ...toldGame, characters } });
  const problems = async (tool: string, input: object) => {
    const { problems = [] } = await studio.call(tool, input);
    return problems.map(({ where }) => where.key ?? where.id);
  };
  expect(await problems("rename_game", { title: "Dusk" })).toEqual([]);
  expect(await problems("write_character", { key: "gone", bio: "Draws charts." })).toEqual(["gone"]);
  expect(await problems("write_character", { key: "gone", bio: "Draws charts." })).toEqual([]); // nothing new
  await problems("write_mechanic", { name: "The light", description: "", numbers: [] });
  expect(await problems("write_mechanic", { name: "The Light!", description: "" })).toHaveLength(1);
});

describe("the Story comes first", () => {
  const gull = { name: "Grey Gull", kind: "creature", humanoid: false, description: "Dives.", imagePrompt: "Grey." };
  const add = { objects: [gull] };

  test.each([
    ["a game without a world", smallGame, false, /isn't written yet.*\n- A place the game happens in/],
    [
      "somebody whom it doesn't know",
      { ...toldGame, lore: smallGame.lore },
      true,
      /^Story first: a character.*\n- Grey Gull has no/,
    ],
  ])("holds back %s", async (_, design, hasCode, refusal) => {
    await using studio = await smallStudio({ light: design });
    (await studio.deps.sessions.session("light")).build.hasCode = hasCode;
    expect(told(await studio.call("add_objects", add))).toMatch(refusal);
    expect(told(await studio.call("add_objects", add, agent("light", "sync")))).toBe("Added 1 object.");
  });

  test("and is repeated to whoever adds somebody from it, who plays them from then on", async () => {
    await using studio = await smallStudio({ light: toldGame });
    const text = told(await studio.call("add_objects", { objects: [gull, { ...gull, name: "Grey gull " }] }));
    expect(text).toMatch(
      /^Added 2 objects\.\n\nFrom the Story, who each one is.*\n- Grey Gull: A gull the size of a dog/,
    );
    expect(text).toContain("Behaviour: It circles, then dives.");
    expect(text.split("\n")).toHaveLength(4);
    const { board } = (await studio.deps.sessions.session("light")).design;
    expect(board.at(-2)?.from).toEqual({ kind: "lore", key: "grey_gull" });
  });
});
