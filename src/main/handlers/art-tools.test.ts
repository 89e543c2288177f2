/*
 * Runs the art and sound tools end to end against a small studio and a local generation server,
 * and checks what the user is asked, what the agent is told and what is paid for. A call made as
 * CHAT stays open until its approval request is answered; a call without a caller goes straight
 * through, which the tests use for setup and for work done meanwhile. server.received holds the
 * requests that reached the server, so its length stands for paid work. Studio and server are made
 * anew before each test, so a test starts from GAME with nothing received.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import {
  figureOnKey,
  type GenerationServer,
  madePicture,
  problem,
  startGenerationServer,
} from "../../../test/generation-server.ts";
import { paint } from "../../../test/painter.ts";
import { Design } from "../../shared/design/design.ts";
import { settleDesign } from "../../shared/design/frozen.ts";
import type { Edit } from "../../shared/edits/edit.ts";
import { picture } from "../../shared/edits/testing/small-game.ts";
import { QUORVEL_MEDIUM } from "../../shared/paid-models.ts";
import { failedIn } from "../../shared/reply.ts";
import { artHost } from "../art/road/art-host.ts";
import { filmFor, playsFilms } from "../art/testing/films.ts";
import { toolText } from "../engines/run.ts";
import { toCallToolResult } from "../mcp/tool-result.ts";
import type { McpCaller } from "./handler.ts";
import { type SmallStudio, smallStudio, told } from "./testing/small-studio.ts";
import { toldGame } from "./testing/told-game.ts";

/**
 * Image, sheet and rig are taken off each told object, so its art has yet to be drawn and the
 * tools have something to price. The spread puts these objects first, which is why tests find
 * Keeper at board[0] and Red Vial at board[1]. Hum has no prompt: it is the sound that can't be
 * made until one is written.
 */
const GAME = settleDesign(
  Design.parse({
    ...toldGame,
    board: [
      ...toldGame.board.map((object) => ({ ...object, image: undefined, sheet: undefined, rig: undefined })),
      { id: "n_rock", key: "rock", name: "Rock", kind: "tile", solid: true },
      { id: "n_moss", key: "moss", name: "Moss", kind: "tile", solid: true },
    ],
    sounds: [
      { id: "snd_door", key: "door", name: "Door", prompt: "a door" },
      { id: "snd_theme", key: "theme", name: "Theme", kind: "music", prompt: "calm, 90 bpm" },
      { id: "snd_hum", key: "hum", name: "Hum" },
    ],
  }),
);

let studio: SmallStudio;
let server: GenerationServer;
/**
 * With a run the call counts as coming from a chat in the game light, so paid tools ask first.
 * Tests leave this caller out when they want the work done without a question.
 */
const CHAT: McpCaller = { name: "Claude Code", run: { projectId: "light", threadId: "main" } };

beforeEach(async () => {
  server = await startGenerationServer();
  studio = await smallStudio({ light: GAME });
  // Only the origin of the base URL goes into the settings, without its path. The token has to be
  // set as well: without an account, art is refused before anyone is asked.
  const { origin } = new URL(server.account.baseUrl);
  await studio.deps.settings.setAccount({ server: origin, email: "", token: server.account.apiKey });
});
afterEach(async () => {
  await studio[Symbol.asyncDispose]();
  await server[Symbol.asyncDispose]();
});

const design = async () => (await studio.deps.sessions.session("light")).design;

type Asked = [tool: string, input: object, title: string, lines: string[], cents: number];

/**
 * What is asked follows the distinct things to make, not the length of the input. n_vial and Red
 * Vial name one object, so three ids give two lines. A snapshot has three shots at 7.2, which
 * makes 21.6, and two tiles make 14.4. An empty keys list means the sounds that have a prompt:
 * theme costs 8 and door the other 0.33 of 8.33.
 */
const PAID: Asked[] = [
  ["generate_object_images", { ids: ["red vial"] }, "Draw Red Vial", [], 7.2],
  [
    "generate_object_images",
    { ids: ["n_vial", "Red Vial", "n_button"] },
    "Draw 2 pictures",
    ["Red Vial", "Start"],
    7.2,
  ],
  [
    "draw_concept_sheet",
    { object: "keeper" },
    "Draw Keeper's concept sheet",
    ["Front, three-quarter, side and back"],
    7.2,
  ],
  ["generate_style_frame", { prompt: " She climbs " }, "Draw the game's look: a screenshot of it", ["She climbs"], 7.2],
  ["make_snapshot", { style: "painted" }, "Make a snapshot", ["Title screen", "A level", "The cast"], 21.6],
  ["generate_terrain_art", { tiles: ["ROCK", "n_rock"] }, "Paint Rock's terrain art", [], 7.2],
  ["generate_terrain_art", { tiles: ["rock", "moss"] }, "Paint terrain art for 2 tiles", ["Rock, Moss"], 14.4],
  ["generate_sounds", { keys: [] }, "Make 2 sounds", ["door, theme"], 8.33],
  ["generate_sounds", { keys: ["theme"] }, "Make the theme music", [], 8],
];

test.each(PAID)(
  "%s %j asks the user first, and asks for nothing more when they say no",
  async (tool, input, title, lines, cents) => {
    const called = studio.call(tool, input, CHAT);
    const { approvals } = studio.deps;
    await vi.waitFor(() => expect(approvals.list()).toHaveLength(1));
    const [request] = approvals.list();
    // Cents are sums of fractions, so they are compared to within 0.000005 and not for equality.
    expect(request).toMatchObject({ title, lines, cents: expect.closeTo(cents, 5) });
    approvals.answer(request?.id ?? "", false);
    expect(told(await called)).toMatch(/^Not approved/);
    expect(server.received).toEqual([]);
  },
);

test("what was agreed to is drawn with the model that it was priced with, whichever is picked meanwhile", async () => {
  const { approvals, settings } = studio.deps;
  await settings.setModels({ image: QUORVEL_MEDIUM });
  const called = studio.call("generate_object_images", { ids: ["red vial"] }, CHAT);
  await vi.waitFor(() => expect(approvals.list()).toMatchObject([{ cents: expect.closeTo(4.2, 5) }]));
  // The pick changes between question and answer. The request must still go out as medium: drawing
  // with the new model would spend something other than the 4.2 cents agreed to.
  await studio.call("set_art_models", { artist: "quorvel-2.0-high" });
  approvals.answerAll(true);
  await called;
  expect(server.received.map(({ body }) => body.quality)).toEqual(["medium"]);
});

const TOP_DOWN: Edit = { type: "style.set", camera: "top-down" };
/**
 * Each row gives a call, the edits made while its request is open, and how many requests may reach
 * the server after a yes. The first three edits raise the price, so the job stops with 0: the door
 * sound, for one, turns into music, which the table above prices at 8 cents instead of 0.33. The
 * last edit takes the cup away, which costs no more than agreed, so the jar is still drawn with 1
 * request.
 */
const DEARER: [tool: string, input: object, meanwhile: Edit[], told: RegExp, paid: number][] = [
  [
    "generate_animations",
    { objectId: "wolf", names: ["walk"] },
    [TOP_DOWN],
    /agreed to about 49 credits, and it would cost about 103 credits now/,
    0,
  ],
  [
    "generate_object_images",
    { ids: ["cup", "jar"] },
    [{ type: "node.update", id: "n_jar", patch: { style: { preset: "ink", direction: "", references: [] } } }],
    /^Not made/,
    0,
  ],
  [
    "generate_sounds",
    { keys: ["door"] },
    [{ type: "sound.upsert", sound: { key: "door", name: "Door", kind: "music", prompt: "A hum" } }],
    /^Not made/,
    0,
  ],
  ["generate_object_images", { ids: ["cup", "jar"] }, [{ type: "node.remove", id: "n_cup" }], /^Made 1 image/, 1],
];

test.each(DEARER)("%s %j pays no more than was agreed, after %j", async (tool, input, meanwhile, answer, paid) => {
  const game = await studio.deps.sessions.session("light");
  const prop = (name: string) => ({ id: `n_${name}`, key: name, name, kind: "prop" }) as const;
  for (const node of [prop("cup"), prop("jar"), { id: "n_wolf", key: "wolf", name: "Wolf", kind: "creature" } as const])
    await game.edit({ type: "node.add", node });
  await game.edit({ type: "animation.upsert", nodeId: "n_wolf", name: "walk" });
  const called = studio.call(tool, input, CHAT);
  const { approvals } = studio.deps;
  await vi.waitFor(() => expect(approvals.list()).toHaveLength(1));
  for (const edit of meanwhile) expect(await game.edit(edit)).toMatchObject({ ok: true });
  approvals.answerAll(true);
  expect(told(await called)).toMatch(answer);
  expect(server.received).toHaveLength(paid);
});

test("what was made while the user was being asked isn't paid for again", async () => {
  const asked: [tool: string, input: object, answer: RegExp][] = [
    ["generate_sounds", {}, /^Every sound with a prompt has been made/],
    ["generate_sounds", { keys: ["door"] }, /^Every sound with a prompt has been made/],
    ["generate_object_images", { ids: ["red vial"] }, /^Made 0 images\.\nRed Vial failed: it was made meanwhile/],
    ["draw_concept_sheet", { object: "keeper" }, /^Keeper's concept sheet couldn't be drawn: it was made meanwhile/],
    ["generate_rig", { objectId: "keeper", plan: "biped" }, /^Keeper's parts couldn't be drawn: it was made meanwhile/],
    ["generate_terrain_art", { tiles: ["rock"] }, /^Drew terrain art for 0 of 1 tile.*\n- Rock: failed \(it was made/],
  ];
  // The six calls are open together, so each has looked at the game before anything was made.
  const answers = asked.map(([tool, input]) => studio.call(tool, input, CHAT));
  const { approvals } = studio.deps;
  await vi.waitFor(() => expect(approvals.list()).toHaveLength(asked.length));
  // The same work is now done without a caller, so nobody is asked. Row 1 is left out because row
  // 0 has made the door sound already, and naming its key would ask for a new take.
  for (const [tool, input] of asked.filter((_, at) => at !== 1)) {
    expect(await studio.call(tool, input)).toMatchObject({ ok: true });
  }
  const paid = server.received.length;
  for (const { id } of approvals.list()) approvals.answer(id, true);
  for (const [at, output] of (await Promise.all(answers)).entries()) expect(told(output)).toMatch(asked[at]?.[2] ?? "");
  expect(server.received).toHaveLength(paid);
});

test.each([
  ["generate_object_images", { ids: ["n_keeper"] }, "Made 0 images.\nKeeper failed: "],
  ["draw_concept_sheet", { object: "n_keeper" }, "Keeper's concept sheet couldn't be drawn: "],
])(
  "%s tells whether something that was removed meanwhile is paid for, and calls it by its name",
  async (tool, input, start) => {
    const game = await studio.deps.sessions.session("light");
    const { approvals } = studio.deps;
    const remove = () => game.edit({ type: "node.remove", id: "n_keeper" });
    const called = studio.call(tool, input, CHAT);
    await vi.waitFor(() => expect(approvals.list()).toHaveLength(1));
    await remove();
    approvals.answerAll(true);
    expect(told(await called)).toBe(`${start}it was removed before it was drawn: nothing was paid`);
    expect(server.received).toEqual([]);

    await game.changes.undo(game.changes.list()[0]?.id ?? "");
    // This time the removal happens inside the server's reply, after the request has arrived and
    // before the picture is sent. The work is paid for by then, so the answer has to mention the
    // charge.
    server.next("POST /images", async (response, request) => {
      await remove();
      await madePicture(await paint(request.body))(response, request);
    });
    const late = `${start}it was removed while it was made; what was paid for is kept, and comes back with it`;
    expect(told(await studio.call(tool, input))).toMatch(new RegExp(`^${late}.*Charged`, "s"));
  },
);

/**
 * Each input can be turned down before a price is named. For pictures and terrain one wrong entry
 * refuses the whole list, as ghost does beside the valid n_vial.
 */
const REFUSED: [tool: string, input: object, why: RegExp][] = [
  ["generate_object_images", { ids: ["n_vial", "ghost"] }, /^No object with id ghost\./],
  ["draw_concept_sheet", { object: "rock" }, /^Rock is a tile drawn as a tile: only characters/],
  ["generate_style_frame", { prompt: "She climbs, zoomed out" }, /\("zoomed out"\).*Say it again without them\.$/],
  [
    "generate_terrain_art",
    { tiles: ["rock", "keeper"] },
    /^"Keeper" isn't a tile, so it can't be terrain\. Tiles: Rock/,
  ],
  ["make_snapshot", { style: "painted", references: ["moodboard"] }, /^The moodboard is empty/],
  ["redraw_snapshot", { snapshot: "Ink", shot: "title" }, /^No snapshot "Ink"\. There are none yet/],
  ["generate_sounds", { keys: ["bell"] }, /^Made 0 of 1 sound:\n- bell: no sound "bell": write it first/],
];

test.each(REFUSED)("%s refuses %j without asking anyone", async (tool, input, why) => {
  // Awaited at once, although the caller is CHAT: a tool that asked would leave this waiting for
  // an answer that nobody gives.
  const output = await studio.call(tool, input, CHAT);
  expect(output.ok).toBe(false);
  expect(told(output)).toMatch(why);
  expect(server.received).toEqual([]);
});

test("many objects aren't drawn in a look that nothing tells", async () => {
  const game = await studio.deps.sessions.session("light");
  for (const name of ["Cup", "Jar", "Box", "Key"]) await game.edit({ type: "node.add", node: { name, kind: "prop" } });
  // Five objects without a style to follow are refused, and the four that slice(1) leaves are
  // drawn. After that the full list passes, because the four pictures now give the fifth a look to
  // follow. It makes 5 images, so objects that have a picture are drawn anew when they are named.
  const ids = ["Cup", "Jar", "Box", "Key", "Red Vial"];
  expect(told(await studio.call("generate_object_images", { ids }))).toMatch(/^5 of these would be drawn in a style/);
  expect(server.received).toEqual([]);
  expect(told(await studio.call("generate_object_images", { ids: ids.slice(1) }))).toMatch(
    /^Made 4 images\.\nview_object/,
  );
  expect(told(await studio.call("generate_object_images", { ids }))).toMatch(/^Made 5 images/); // the others lead now
});

describe("what was made is told", () => {
  test("with what failed, and what was charged", async () => {
    const text = told(await studio.call("generate_sounds", { keys: ["door", "theme", "hum"] }));
    expect(text).toMatch(
      /^Made 2 of 3 sounds, for .*:\n- door: made by Zint \(.*\)\n- theme: made by Murl \(.*\)\n- hum: "hum" has no description/,
    );
    expect((await design()).sounds.map(({ source }) => source)).toEqual(["generated", "generated", "none"]);
    // Without keys only sounds still to be made are taken up. Door and theme have theirs and hum
    // can't be made, so nothing is sent and the count below stays at 2.
    expect(told(await studio.call("generate_sounds"))).toBe(
      "Every sound with a prompt has been made. Pass keys for new takes; hum still need a prompt (write_sounds) or an uploaded file.",
    );
    expect(server.received).toHaveLength(2);
  });

  test.each([
    ["generate_sounds", { keys: ["door", "hum"] }, /^hum$/],
    ["generate_object_images", { ids: ["n_vial"] }, /^Red Vial$/],
    ["generate_terrain_art", { tiles: ["rock", "moss"] }, /^(Rock|Moss)$/],
  ])("by %s with what failed, in what an agent hands on of it", async (tool, input, name) => {
    // The 402 is given to the next picture request only. With two tiles either may be the one to
    // get it, hence the pattern for both names; the sounds row never meets it and fails on hum's
    // missing prompt.
    server.next("POST /images", problem(402, { code: "insufficient_credits", message: "No credits." }));
    const { content } = await toCallToolResult(await studio.call(tool, input));
    const failed = { name: expect.stringMatching(name), error: expect.stringMatching(/credits|no description/) };
    expect(failedIn(toolText(content))).toEqual([failed]);
  });

  test("with a picture of the ground", async () => {
    const output = await studio.call("generate_terrain_art", { tiles: ["rock"], cap: " short grass " });
    expect(told(output)).toMatch(
      /^Drew terrain art for 1 of 1 tile \(one image each\):\n- Rock: 47-tile sheet at \d+ px, cap "short grass", exported as res:\/\/assets\/rock\.terrain\.png/,
    );
    expect(output).toMatchObject({ data: { ids: ["n_rock"] }, images: [{ label: "terrain art (sample islands)" }] });
  });

  test("of a concept sheet, with what comes next", async () => {
    expect(told(await studio.call("draw_concept_sheet", { object: "Keeper" }))).toMatch(
      /Its concept \(generate_object_images\), rig parts/,
    );
    expect((await design()).board[0]?.sheet).toBeDefined();
  });
});

test("a picture of the game can be put on an object, made a reference and pinned", async () => {
  const game = await studio.deps.sessions.session("light");
  const imageId = await artHost(game).storeImage(await figureOnKey());
  // GAME has no drawn art, so this must come before the image is attached; afterwards the same
  // call cuts 1 object.
  expect(told(await studio.call("recut_art"))).toBe("No object there has art to cut.");
  expect(told(await studio.call("attach_image", { imageId, objectId: "n_vial" }))).toBe("Put the image on the object.");
  expect(told(await studio.call("attach_image", { imageId }))).toBe("Added the image to the style references.");
  expect(told(await studio.call("attach_image", { imageId: "img_none" }))).toBe("no image img_none in this game");
  expect(told(await studio.call("recut_art"))).toBe(
    "Cut the art of 1 object again (free). view_object shows the result.",
  );
  // Notes go with images by position, so "Her red" belongs to imageId. The unknown second image is
  // skipped and doesn't spoil the pin of the first.
  const pinned = told(await studio.call("pin_to_moodboard", { images: [imageId, "img_none"], notes: ["Her red"] }));
  expect(pinned).toMatch(/^Pinned 1 picture to the moodboard \(1 on it now\): pin_\w+\.\nSkipped img_none/);
  const { board, style } = game.design;
  expect([board[1]?.image?.id, style.references[0]?.id, style.moodboard[0]?.note]).toEqual([
    imageId,
    imageId,
    "Her red",
  ]);
});

test("animations are asked for by name, and a hero's missing picture is in the price", async () => {
  const animate = (names?: string[], caller?: McpCaller) => {
    return studio.call("generate_animations", { objectId: "keeper", names }, caller);
  };
  // A list with no known name is refused. In the next call RUN matches Run whatever its case, and
  // fly is dropped from what the user is asked about.
  expect(told(await animate(["fly"]))).toMatch(/^Keeper has no animations named fly\./);
  const declined = animate(["RUN", "fly"], CHAT);
  const { approvals } = studio.deps;
  await vi.waitFor(() => expect(approvals.list()).toHaveLength(1));
  const [request] = approvals.list();
  expect(request).toMatchObject({ title: "Animate Keeper", lines: ["Run"] });
  // A picture alone costs 7.2 cents. Keeper has none, so the price must hold that picture plus the
  // animation itself.
  expect(request?.cents).toBeGreaterThan(7.2);
  approvals.answer(request?.id ?? "", false);
  expect(told(await declined)).toMatch(/^Not approved/);
  expect(server.received).toEqual([]);
});

test("an animation that is added while the user is being asked isn't made with the others", async () => {
  const game = await studio.deps.sessions.session("light");
  Object.assign(game.workshop, { clips: playsFilms });
  filmFor(server);
  const called = studio.call("generate_animations", { objectId: "keeper" }, CHAT);
  const { approvals } = studio.deps;
  await vi.waitFor(() => expect(approvals.list()).toHaveLength(1));
  // No names were passed, so the call means the animations that Keeper had when the user was
  // asked. Jump comes after the price was shown and must stay out of it.
  await game.edit({ type: "animation.upsert", nodeId: "n_keeper", name: "jump", loop: false });
  approvals.answerAll(true);
  await called;
  const moves = server.received.flatMap(({ route, body }) => (route === "POST /motions" ? body.guide.moves : []));
  expect(moves).toEqual(["idle"]);
});

test("a rig's parts are drawn once, and fitted again for free", async () => {
  const plan = "biped";
  expect(told(await studio.call("fit_rig", { objectId: "keeper" }))).toMatch(
    /^Keeper's rig couldn't be fitted: it has no rig/,
  );
  expect(told(await studio.call("generate_rig", { objectId: "keeper", plan }))).toMatch(
    /^Drew Keeper's \d parts and fitted a biped rig with \d+ animations\./,
  );
  // Taken after generate_rig, which is the paid step. Fitting and changing the plan to cloaked
  // must leave the count where it is.
  const paid = server.received.length;
  expect(told(await studio.call("fit_rig", { objectId: "keeper" }))).toMatch(
    /^Fitted Keeper's biped rig to its image: its rest pose matches the image \d+%\. view_object/,
  );
  expect(told(await studio.call("set_rig", { objectId: "n_keeper", plan: "cloaked" }))).toMatch(
    /^Keeper is a cloaked rig/,
  );
  expect((await design()).board[0]?.rig?.match).toBeDefined();
  expect(server.received).toHaveLength(paid);
});

test("snapshots of older games are drawn again and used", async () => {
  const game = await studio.deps.sessions.session("light");
  // The shot has a kind but no picture, which is what makes use_snapshot refuse it until it is
  // drawn.
  const snapshot = { id: "snap_ink", name: "Ink", preset: "ink", shots: [{ kind: "title" }], createdAt: "" } as const;
  const added = await game.edit({
    type: "snapshot.upsert",
    snapshot: { ...snapshot, shots: [{ kind: "title" }], references: [picture("img_a")] },
  });
  expect(added).toMatchObject({ ok: true });
  expect(told(await studio.call("use_snapshot", { snapshot: "ink" }))).toMatch(
    /make_snapshot or redraw_snapshot draws/,
  );
  const drawn = await studio.call("redraw_snapshot", { snapshot: " INK ", shot: "title" });
  expect(told(drawn)).toMatch(/^Redrew a picture of "Ink" \(snap_ink\): title screen drawn, ~/);
  expect(drawn).toMatchObject({ images: [{ label: "Ink · Title screen" }] });
  expect(told(await studio.call("use_snapshot", { snapshot: "snap_ink" }))).toMatch(
    /^"Ink" is the game's look now: ink sprite style, 1 colour, and 2 style references/,
  );
});

describe("the library of game art", () => {
  beforeEach(async () => {
    // The folder lies in the studio's own data directory, so the outer beforeEach must have run
    // first. It is only named here and not created, which is how the first test finds no library.
    const dir = `${studio.deps.paths.userData}/refs`;
    vi.stubEnv("PLUMORA_LIBRARY_DIR", dir);
  });
  afterEach(() => void vi.unstubAllEnvs());

  test("says when there is none", async () => {
    expect(told(await studio.call("search_library", {}))).toMatch(/^There's no game art library on this computer/);
  });

  test("is searched and leads the game's art, or that of one object", async () => {
    const dir = `${studio.deps.paths.userData}/refs`;
    await mkdir(`${dir}/harbor`, { recursive: true });
    // jump_01 and jump_02 are frames of one picture, hero/jump. With the dock that makes the 2
    // pictures reported below, although the index counts 3 images.
    const labels = { categories: { player: ["hero/jump_01.png", "hero/jump_02.png"], tiles: ["dock.png"] } };
    await writeFile(
      `${dir}/index.json`,
      JSON.stringify({ games: [{ id: "harbor", title: "Harbor Tales", images: 3 }] }),
    );
    await writeFile(`${dir}/harbor/labels.json`, JSON.stringify(labels));
    await mkdir(`${dir}/harbor/hero`);
    for (const file of ["hero/jump_01", "hero/jump_02", "dock"]) {
      await writeFile(`${dir}/harbor/${file}.png`, await figureOnKey(32, 32));
    }
    expect(told(await studio.call("search_library", {}))).toMatch(
      /^The game art library: 1 game, 2 pictures.*\n- Harbor Tales \(harbor\)/,
    );
    const found = await studio.call("search_library", { query: "jump" });
    expect(told(found)).toContain("1. Harbor Tales · player · hero/jump (2 frames, 2 shown) [harbor:hero/jump]");
    expect(found).toMatchObject({ images: [{ label: '"jump" in the library' }] });
    expect(told(await studio.call("search_library", { query: "castle" }))).toMatch(
      /^Nothing in the library matches "castle"/,
    );
    // An id is the game's id, a colon and the picture's name without its frame number. The unknown
    // one is reported and the known one is still added.
    const ids = ["harbor:hero/jump", "harbor:nothing"];
    expect(told(await studio.call("use_library_images", { ids, objectId: "keeper" }))).toBe(
      "Added 1 style reference from the library to Keeper's own style: hero/jump. Not found: harbor:nothing. The art drawn next follows them.",
    );
    expect(told(await studio.call("use_library_images", { ids: ["harbor:x"] }))).toMatch(
      /^None of those are in the library: harbor:x/,
    );
    expect((await design()).board[0]?.style?.references).toHaveLength(1);
  });
});
