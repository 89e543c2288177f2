import sharp from "sharp";
import { afterEach, expect, test, vi } from "vitest";
import { madePicture, problem, type Reply, silent } from "../../../../test/generation-server.ts";
import { paint } from "../../../../test/painter.ts";
import type { Edit } from "../../../shared/edits/edit.ts";
import { smallGame } from "../../../shared/edits/testing/small-game.ts";
import { QUORVEL_MEDIUM } from "../../../shared/paid-models.ts";
import { restoreConceptEdit } from "../../../shared/planning/concepts.ts";
import { disk } from "../../games/testing/failing-disk.ts";
import { NOT_ON_A_CARD, ONE_FIGURE } from "../../prompts/words.ts";
import { ArtGame, soon } from "../testing/art-game.ts";
import { generateObjectImages } from "./object-pictures.ts";

vi.mock("node:fs/promises", async (real) =>
  (await import("../../games/testing/failing-disk.ts")).withFaults(await real<typeof import("node:fs/promises")>()),
);
afterEach(() => {
  disk.full = null;
});

/** A game with these objects alone. The ids are their names. */
async function gameOf(...objects: object[]): Promise<ArtGame> {
  const board = objects.map((object, at) => ({ id: `n_${at}`, key: `thing_${at}`, name: `Thing ${at}`, ...object }));
  return ArtGame.with({ ...smallGame, board, characters: [], style: { ...smallGame.style, references: [] } });
}

const ids = (game: ArtGame) => game.design.board.map(({ id }) => id);
const image = (game: ArtGame, id: string) => game.design.board.find((object) => object.id === id)?.image;

const PROPS = (count: number) => Array.from({ length: count }, () => ({ kind: "prop" }));
const TILE = { kind: "tile", footprint: { w: 1, h: 1 } };

const REQUESTS: [what: string, objects: object[], alone: boolean, drawn: string[]][] = [
  ["one prop by itself", PROPS(1), false, ["1:1"]],
  ["a single tile cut out of a sheet", [TILE], false, ["1:1"]],
  ["three props on one sheet", PROPS(3), false, ["16:9"]],
  ["nine props on two", PROPS(9), false, ["1:1", "16:9"]],
  ["each by itself when asked to", [...PROPS(2), TILE], true, ["1:1", "1:1", "1:1"]],
  [
    "a hero, a backdrop and two props",
    [{ kind: "character" }, { kind: "environment" }, ...PROPS(2)],
    false,
    ["1:1", "1:1", "16:9"],
  ],
];

test.each(REQUESTS)("draws %s, and all come out", async (_, objects, alone, drawn) => {
  await using game = await gameOf(...objects);
  const outcomes = await generateObjectImages(game.host, ids(game), { alone });
  expect(outcomes.filter(({ ok }) => !ok)).toEqual([]);
  expect(game.server.received.map(({ body }) => body.aspect_ratio).sort()).toEqual(drawn.toSorted());
  expect(game.design.board.every((object) => object.image?.sprite)).toBe(true);
});

test("what becomes dearer while it waits for its turn isn't paid for, and another artist draws nothing of it", async () => {
  await using game = await gameOf(...PROPS(6));
  const chosen = game.models;
  game.models = { ...chosen, image: QUORVEL_MEDIUM };
  game.onceBefore("storedPicture", async () => {
    game.models = chosen;
    await game.session.edit({ type: "node.update", id: "n_4", patch: { format: "background" } });
  });
  const made = await generateObjectImages(game.host, ids(game), { alone: true });
  expect(made.filter(({ ok }) => !ok)).toEqual([
    { id: "n_4", ok: false, error: expect.stringContaining("would cost about 7 cents now: nothing was paid") },
  ]);
  expect(game.server.received.map(({ body }) => body.quality)).toEqual(Array(5).fill("medium"));
  expect(await generateObjectImages(game.host, ["n_4"])).toMatchObject([{ ok: true }]);
});

const HERO = { kind: "character", name: "Mira", description: "A ranger" };

/** A picture with what it shows laid on the key, in hundredths of its size. */
async function shows(svg: string): Promise<Reply> {
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="512" height="512" viewBox="0 0 100 100"><rect width="100" height="100" fill="#f0f"/>${svg}</svg>`;
  return madePicture(await sharp(Buffer.from(picture)).png().toBuffer());
}

const figure = (x: number, height: number) =>
  `<ellipse cx="${x}" cy="${90 - height / 2}" rx="${height / 5}" ry="${height / 2}" fill="#345a8c"/>`;

const FAULTS: [what: string, svg: string, hero: object, correction: string | null][] = [
  ["on a card", `<rect x="15" y="10" width="70" height="80" fill="#eee8d8"/>${figure(50, 50)}`, HERO, NOT_ON_A_CARD],
  ["twice", figure(25, 70) + figure(75, 70), HERO, ONE_FIGURE],
  ["twice, as the twins that they are", figure(25, 70) + figure(75, 70), { ...HERO, name: "Twin guards" }, null],
  ["twice, as twins in Japanese", figure(25, 70) + figure(75, 70), { ...HERO, name: "双子の番人" }, null],
  ["with a small thing beside", figure(25, 70) + figure(75, 25), HERO, null],
];

test.each(FAULTS)("a figure drawn %s is judged before it is used", async (_, svg, hero, correction) => {
  await using game = await gameOf(hero);
  game.server.next("POST /images", await shows(svg));
  expect(await generateObjectImages(game.host, ["n_0"])).toEqual([{ id: "n_0", ok: true }]);
  expect(game.server.count("POST /images")).toBe(correction ? 2 : 1);
  expect(image(game, "n_0")?.prompt.split("\n").at(-1)).toEqual(correction ?? expect.stringContaining("Background:"));
});

test("the first drawing is used when the better one isn't made", async () => {
  await using game = await gameOf(HERO);
  game.server.next("POST /images", await shows(figure(25, 70) + figure(75, 70)), problem(402));
  expect(await generateObjectImages(game.host, ["n_0"])).toEqual([{ id: "n_0", ok: true }]);
  expect(image(game, "n_0")).toMatchObject({ sprite: expect.anything() });
  expect(image(game, "n_0")?.prompt).not.toContain(ONE_FIGURE);
});

test("others are drawn after the player, unless they are redrawn together or look different on purpose", async () => {
  const own = { style: { direction: "In ink", references: [] } };
  await using game = await gameOf(HERO, { kind: "creature", name: "Wolf" }, { kind: "creature", name: "Bat", ...own });
  await generateObjectImages(game.host, ["n_0"]);
  await generateObjectImages(game.host, ["n_1"]);
  await generateObjectImages(game.host, ["n_2"]);
  await generateObjectImages(game.host, ["n_0", "n_1"]);
  const withMira = game.server.received.map(({ body }) =>
    body.prompt.includes("One attached picture is Mira, the player"),
  );
  expect(withMira).toEqual([false, true, false, false, false]);
});

test("four are drawn at a time, all are busy from the start, and a closed game pays for no more", async () => {
  await using game = await gameOf(...Array.from({ length: 10 }, () => ({ kind: "creature" })));
  game.server.next("POST /images", silent, silent, silent, silent);
  const drawing = generateObjectImages(game.host, ids(game));
  await soon(() => expect(game.server.count("POST /images")).toBe(4));
  expect([...game.session.generating]).toEqual(ids(game));
  expect(await generateObjectImages(game.host, ["n_9"])).toEqual([
    { id: "n_9", ok: false, error: "already generating" },
  ]);
  await game.close();
  await game.server[Symbol.asyncDispose]();
  const outcomes = await drawing;
  expect(new Set(outcomes.slice(4).map((outcome) => !outcome.ok && outcome.error))).toEqual(
    new Set(["This game was closed: open it again to change it."]),
  );
  expect(game.server.count("POST /images")).toBe(4);
});

test("a sheet that can't be told apart is kept, and one piece that fails takes no other along", async () => {
  await using game = await gameOf(...PROPS(2), { ...TILE, footprint: { w: 3, h: 1 }, solid: true });
  game.server.next("POST /images", await shows(figure(50, 70)));
  const [first] = await generateObjectImages(game.host, ids(game));
  const kept = /\(the sheet is kept as (img_\w+)\.png/.exec((!first?.ok && first?.error) || "")?.[1];
  expect(await game.files("images")).toContain(`${kept}.png`);

  // The wall comes back upright, and the second prop can't be written.
  const prompt = "#FF00FF\n1. A: a.\n2. B: b.\n3. C: An exact 1:2 rectangle";
  game.server.next("POST /images", madePicture(await paint({ prompt, aspect_ratio: "16:9" })));
  let written = 0;
  game.beforePictures = (job) => {
    if (job === "prepareFigure") disk.full = ++written === 2 ? /images/ : null;
    if (job === "storedPicture") disk.full = null;
  };
  expect(await generateObjectImages(game.host, ids(game))).toEqual([
    { id: "n_0", ok: true },
    { id: "n_1", ok: false, error: "The disk is full." },
    {
      id: "n_2",
      ok: false,
      error: expect.stringMatching(/^its piece on the sheet came back \d+x\d+ px, not 3:1: the sheet missed it/),
    },
  ]);
});

test("an earlier picture that the user has gone back to stays, while another piece of the last sheet can't be used", async () => {
  await using game = await gameOf(...PROPS(2));
  await generateObjectImages(game.host, ids(game));
  const first = image(game, "n_0")?.id ?? "";
  game.beforePictures = async (job) => {
    if (job === "preparePieces") await game.session.edit({ type: "node.remove", id: "n_1" });
  };
  expect(await generateObjectImages(game.host, ids(game))).toMatchObject([{ ok: true }, { ok: false }]);
  const [object] = game.design.board;
  await game.session.edit((object && restoreConceptEdit(object, first)) as Edit);
  await game.close();
  await game.open();
  await soon(() => expect([...game.session.generating]).toEqual([]));
  expect(image(game, "n_0")?.id).toBe(first);
});
