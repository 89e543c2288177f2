/*
 * Checks which pictures go along with a drawing, in what order, and that concept sheets are drawn
 * one at a time. Each row of a table becomes a small game with a red slime on its board, and the
 * pictures chosen for that slime are compared by name. The same row also settles whether the slime
 * is drawn from nothing and whether the screenshot is among its pictures. A separate test starts
 * two drawings of one sheet at once and edits the object meanwhile.
 */
import { expect, test } from "vitest";
import { byId } from "../../../shared/design/lookup.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { picture, smallGame } from "../../../shared/edits/testing/small-game.ts";
import { conceptInputs } from "../../../shared/planning/concepts.ts";
import { encodePng } from "../../imaging/files.ts";
import { fromRects } from "../../imaging/testing/small-pictures.ts";
import { ArtGame } from "../testing/art-game.ts";
import { drawConceptSheet } from "./concept-sheets.ts";
import { drawnFromNothing, framed, referenceImages } from "./references.ts";

/**
 * Five pins to a row: pin 7 lies at x 200, y 100.
 */
const pin = (n: number, fields: object = {}) => ({
  id: `pin_${n}`,
  image: picture(`img_pin${n}`),
  x: 100 * (n % 5),
  y: 100 * Math.floor(n / 5),
  ...fields,
});
/**
 * Reversed, so that the expected order can only come from sorting by position, not from the order
 * in the list.
 */
const pins = (count: number) => Array.from({ length: count }, (_, n) => pin(n)).reverse();
/**
 * The last name counts as the newest reference.
 */
const references = (...names: string[]) => names.map((name) => picture(`img_${name}`));
const shot = (kind: string) => ({ kind, image: picture(`img_${kind}`) });
/**
 * The level is listed second, so its place at the front can't come from the order of the shots.
 */
const LOOK = {
  snapshot: "snap_1",
  snapshots: [{ id: "snap_1", name: "Ink", shots: [shot("cast"), shot("level")], createdAt: "" }],
};

const SLIME = { name: "Red Slime", kind: "creature" };
const drawn = (name: string, kind: string) => ({
  id: `n_${name}`,
  key: name,
  name: name.replace("_", " "),
  kind,
  image: picture(`img_${name}`),
});
/**
 * Likeness to "Red Slime" is 2 for each shared word and 1 for the same kind: green slime 3, slime
 * pit 2, bat 1, oak 0. Three at most are taken, so the oak stays out.
 */
const OTHERS = [
  drawn("bat", "creature"),
  drawn("slime_pit", "prop"),
  drawn("green_slime", "creature"),
  drawn("oak", "prop"),
];

/**
 * The order in `sent` counts. Four pictures go along at most: 20 pins make one sheet of the first
 * 16, then three pins by themselves. With a pinned screenshot, one place is kept for the
 * moodboard, which leaves two for references: d and c. A place of origin uses up one of the four,
 * so a is dropped.
 */
const CASES: Record<string, { style?: object; object?: object; board?: object[]; sent: string[]; nothing?: boolean }> =
  {
    "a few pins, as one reads the board": { style: { moodboard: pins(3) }, sent: ["pin0", "pin1", "pin2"] },
    "many pins on a contact sheet, the first ones by themselves too": {
      style: { moodboard: pins(20) },
      sent: ["(16 pictures)", "pin0", "pin1", "pin2"],
    },
    "the game's screenshot, then the newest references, then the rest of the board": {
      style: { moodboard: [...pins(2), pin(9, { frame: true })], references: references("a", "b", "c", "d") },
      sent: ["pin9", "d", "c", "(3 pictures)"],
    },
    "the look in use, its level first": {
      style: { ...LOOK, references: references("cast", "old", "level") },
      sent: ["level", "cast", "old"],
    },
    "the place that it comes from first": {
      style: { references: references("a", "b", "c", "d") },
      object: { from: { kind: "lore", key: "town", image: picture("img_town") } },
      sent: ["town", "d", "c", "b"],
    },
    "its own references alone": {
      style: { moodboard: pins(3), references: references("a") },
      object: { style: { references: references("own") } },
      sent: ["own"],
    },
    "earlier art of the same style, the most similar first": {
      board: OTHERS,
      sent: ["green_slime", "slime_pit", "bat"],
    },
    "nothing, when its own style is the only one of its kind": {
      style: { moodboard: pins(3) },
      object: { style: { direction: "In ink" } },
      board: OTHERS,
      sent: [],
      nothing: true,
    },
    "none that can't be read": { style: { references: references("lost", "a") }, sent: ["a"] },
    "no screenshot whose file is gone": {
      style: { moodboard: [{ ...pin(1, { frame: true }), image: picture("img_lost") }], references: references("a") },
      sent: ["a"],
    },
  };

/** The game's screenshot, where it has one. */
const SCREENSHOT = /^(?:pin9|level)$/;

test.each(Object.entries(CASES))(
  "a drawing takes along: %s",
  async (_, { style, object, board = [], sent, nothing = false }) => {
    const slime = { id: "n_slime", key: "red_slime", ...SLIME, ...object };
    // The small game's own references are emptied before the row's style is applied, so that only
    // the row's pictures can turn up.
    const design = {
      ...smallGame,
      characters: [],
      board: [slime, ...board],
      style: { ...smallGame.style, references: [], ...style },
    };
    await using game = await ArtGame.with(design);
    const small = await encodePng(fromRects(4, 4));
    // An address is just the picture's name here, and null stands for a lost file. A contact sheet
    // is made by another route and comes out as a data address, which tells it apart below.
    Object.assign(game.host, {
      reference: async ({ id }: { id: string }) => (id === "img_lost" ? null : id.replace("img_", "")),
      readImage: async () => small,
    });
    let laid = 0;
    game.host.pictures.run = (async (job: string, pictures: unknown[]) => {
      if (job === "boardSheet") laid = pictures.length;
      return small;
    }) as never;
    const red = byId(game.design.board).get("n_slime");
    const urls = await referenceImages(game.host, undefined, red);
    expect(urls.map((url) => (url.startsWith("data:") ? `(${laid} pictures)` : url))).toEqual(sent);
    // A slime missing from the board gives undefined, which fails here even where false is
    // expected.
    expect(red && drawnFromNothing(game.design, red)).toBe(nothing);
    expect(red && (await framed(game.host, red, urls))).toBe(sent.some((name) => SCREENSHOT.test(name)));
  },
);

test("a concept sheet is drawn once for whoever takes one, of what is known when it begins", async () => {
  await using game = await ArtGame.with(smallGame);
  // Looked up anew at each call, to see the sheet as it is after the drawing. It relies on
  // n_keeper being first on the board.
  const keeper = () => game.design.board[0];
  const before = keeper()?.sheet;
  const drawing = Promise.all([drawConceptSheet(game.host, "n_keeper"), drawConceptSheet(game.host, "n_keeper")]);
  game.beforePictures = () => {
    // Unhooks itself first, so that the edit is made only once, while the sheet is being drawn.
    game.beforePictures = () => {};
    return game.session.edit({ type: "node.update", id: "n_keeper", patch: { imagePrompt: "A tall woman in red" } });
  };
  expect(await drawing).toEqual([
    [{ id: "n_keeper", ok: true }],
    [{ id: "n_keeper", ok: false, error: "its sheet is already being drawn" }],
  ]);
  expect(game.server.count("POST /images")).toBe(1);
  const { sheet, sheetVersions = [] } = keeper() ?? {};
  expect(sheetVersions[0]).toEqual(before);
  // The sheet keeps the brief it was begun with, so it differs from the one that the edited prompt
  // gives now.
  expect(sheet?.inputs?.brief).not.toBe(conceptInputs(game.design, keeper() as BoardNode).brief);
  expect(await drawConceptSheet(game.host, "n_vial")).toMatchObject([
    { error: "Red Vial is a item: only characters and creatures drawn as sprites get a concept sheet" },
  ]);
});
