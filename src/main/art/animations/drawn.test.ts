import sharp from "sharp";
import { afterEach, expect, test } from "vitest";
import { madePicture, type Reply } from "../../../../test/generation-server.ts";
import type { HandFrame } from "../../../shared/design/records/traits.ts";
import { smallGame } from "../../../shared/edits/testing/small-game.ts";
import { setArtLab } from "../../../shared/planning/prices.ts";
import { generateObjectImages } from "../objects/object-pictures.ts";
import { ArtGame, soon } from "../testing/art-game.ts";
import { drawAnimation } from "./drawn.ts";
import { keepUserHands } from "./recut-animations.ts";

afterEach(() => setArtLab({ animation: "strip" }));

/** Figures side by side on the key, each leaning a little more than the one before. */
async function strip(count: number): Promise<Reply> {
  const figures = Array.from(
    { length: count },
    (_, i) => `<ellipse cx="${(i + 0.5) * (960 / count)}" cy="270" rx="36" ry="${150 - 4 * i}" fill="#345a8c"/>`,
  );
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="960" height="540"><rect width="960" height="540" fill="#f0f"/>${figures.join("")}</svg>`;
  return madePicture(await sharp(Buffer.from(picture)).png().toBuffer());
}

const VIEW = { animation: "a_hop", facing: "down" } as const;

async function gameOf(frames: number) {
  const animations = [{ id: "a_hop", name: "hop", frames, loop: false }];
  const board = [{ id: "n_0", key: "slime", name: "Slime", kind: "creature", cells: 2, animations }];
  const game = await ArtGame.with({ ...smallGame, board, characters: [] });
  await generateObjectImages(game.host, ["n_0"]);
  return game;
}

test("ten frames are drawn in two strips, kept, and cut anew in another size", async () => {
  await using game = await gameOf(10);
  game.server.next("POST /images", await strip(8), await strip(2));
  expect(await drawAnimation(game.host, "n_0", VIEW, "n_0:a_hop:down")).toEqual({ ok: true });
  const sheet = () => game.design.board[0]?.animations[0]?.sheet;
  const first = sheet();
  expect(first).toMatchObject({ frames: 10, rows: 2, base: game.design.board[0]?.image?.id });
  const files = ["", ".sheet", ".strip2"].map((ending) => `${first?.id}${ending}.png`);
  expect(await game.files("images")).toEqual(expect.arrayContaining(files));
  // The second strip goes on from the last frame of the first.
  const sent = game.server.received.slice(1).map(({ body }) => body.input_references.length);
  expect(sent).toEqual([1, 2]);

  await game.session.edit({ type: "node.update", id: "n_0", patch: { cells: 1 } });
  await soon(() => expect(sheet()?.frameHeight).toBeLessThan(0.6 * (first?.frameHeight ?? 0)));
  expect(sheet()).toMatchObject({ id: first?.id, frames: 10, rows: 2 });
  expect(sheet()?.rev).not.toBe(first?.rev);
});

test("a ninth frame that was drawn unasked is kept, and found again", async () => {
  await using game = await gameOf(8);
  game.server.next("POST /images", await strip(9));
  expect(await drawAnimation(game.host, "n_0", VIEW, "n_0:a_hop:down")).toEqual({ ok: true });
  const sheet = () => game.design.board[0]?.animations[0]?.sheet;
  const first = sheet();
  expect(first).toMatchObject({ frames: 9, rows: 1 });
  await game.session.edit({ type: "node.update", id: "n_0", patch: { cells: 1 } });
  await soon(() => expect(sheet()?.frameHeight).toBeLessThan(0.6 * (first?.frameHeight ?? 0)));
  expect(sheet()).toMatchObject({ id: first?.id, frames: 9, rows: 1 });
});

test("frames can be drawn one by one, each after its pose in a quick strip", async () => {
  setArtLab({ animation: "frames" });
  await using game = await gameOf(3);
  game.server.next("POST /images", await strip(3), ...(await Promise.all([1, 1, 1].map(strip))));
  expect(await drawAnimation(game.host, "n_0", VIEW, "n_0:a_hop:down")).toEqual({ ok: true });
  expect(game.design.board[0]?.animations[0]?.sheet).toMatchObject({ frames: 3, rows: 1 });
  expect(game.server.received.slice(1).map(({ body }) => body.aspect_ratio)).toEqual(["16:9", "1:1", "1:1", "1:1"]);
});

test("a drawing that shows no frames isn't used again", async () => {
  await using game = await gameOf(3);
  const empty = await sharp({ create: { width: 96, height: 54, channels: 3, background: "#f0f" } })
    .png()
    .toBuffer();
  game.server.next("POST /images", madePicture(empty), await strip(3));
  const error = "couldn't find the frames in the generated image";
  expect(await drawAnimation(game.host, "n_0", VIEW, "k")).toEqual({ ok: false, error });
  expect(await drawAnimation(game.host, "n_0", VIEW, "k")).toEqual({ ok: true });
});

const hand = (x: number, y: number, source: HandFrame["source"] = "user"): HandFrame => ({ x, y, angle: 0, source });
const cell = (side: number, hands?: HandFrame[]) => ({ frameWidth: side, frameHeight: side, frames: 2, hands });

test.each<[string, HandFrame[] | undefined, HandFrame[] | undefined, boolean, HandFrame[] | undefined]>([
  ["go where the object holds something", [hand(1, 1)], [hand(2, 2)], false, undefined],
  [
    "are found anew where nobody placed them",
    [hand(1, 1, "marker")],
    [hand(2, 2, "marker")],
    true,
    [hand(2, 2, "marker")],
  ],
  [
    "stay where they were placed",
    [hand(60, 50), hand(40, 50, "marker")],
    [hand(9, 9, "marker"), hand(8, 8, "marker")],
    true,
    [hand(30, 25), hand(8, 8, "marker")],
  ],
  [
    "move along when none are found",
    [hand(60, 50), hand(40, 50, "marker")],
    undefined,
    true,
    [hand(30, 25), hand(20, 25, "marker")],
  ],
  ["are given up when there are more frames", [hand(60, 50)], undefined, true, undefined],
])("hands %s", (_, before, after, isEmptyHanded, kept) => {
  expect(keepUserHands(cell(100, before), cell(50, after), isEmptyHanded)).toEqual(kept);
});
