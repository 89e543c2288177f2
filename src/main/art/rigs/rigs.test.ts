/*
 * Runs the drawing and fitting of rigs end to end on a small game whose image server gives
 * prepared answers. The hero's picture and the sheet of his parts are made once from the same
 * fitted body, so the pieces cut from the sheet really belong to the figure. A test then sets up a
 * game, calls generateRig, refitRig or rigMatch, and reads the rig back from the board. Requests
 * to the image server are counted to show when a drawing was paid for and when existing parts were
 * enough.
 */
import { writeFile } from "node:fs/promises";
import { beforeAll, expect, test } from "vitest";
import { madePicture } from "../../../../test/generation-server.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { Rig } from "../../../shared/design/records/rig.ts";
import { smallGame } from "../../../shared/edits/testing/small-game.ts";
import { frozenHash } from "../../../shared/entities/canonical.ts";
import { blank, filledRaster, type Raster } from "../../../shared/pictures/raster.ts";
import { fitRig } from "../../../shared/rig/bodies/fit.ts";
import { channelsAt } from "../../../shared/rig/channels.ts";
import { type Affine, apply, partCorners } from "../../../shared/rig/limbs.ts";
import { composeRig, rigHeight, sampleRig } from "../../../shared/rig/pose.ts";
import { rigFor } from "../../../shared/rig/views.ts";
import { displayHeight } from "../../../shared/scale/sizes.ts";
import { encodePng } from "../../imaging/files.ts";
import { drawPose, fittedPictures } from "../../imaging/rig/draw-pose.ts";
import { measurePart } from "../../imaging/rig/measure-part.ts";
import { drawnParts } from "../../imaging/testing/drawn-parts.ts";
import { setObjectImage } from "../objects/prepare-object.ts";
import { uploaded } from "../road/art-host.ts";
import { ArtGame } from "../testing/art-game.ts";
import { refitRig, rigMatch } from "./fit-rig.ts";
import { generateRig } from "./rig-parts.ts";

const ID = "n_hero";
/**
 * The identity transform: points stay where they are. It steps in when a sampled pose has no first
 * part.
 */
const UNMOVED: Affine = [1, 0, 0, 1, 0, 0];
/** A hero, and the sheet on which the parts of just this hero are drawn. */
let hero: Buffer;
let sheet: Buffer;

/**
 * An opaque magenta ground, unlike blank, which the figure is first drawn on.
 */
function onKey(width: number, height: number): Raster {
  return filledRaster(width, height, [255, 0, 255]);
}

/**
 * Copies without blending: a pixel with alpha above 127 lands fully opaque, and others leave the
 * ground as it was. Nothing is clipped, so the source must fit inside the target; a column too far
 * right would land in the next row.
 */
function over(target: Raster, source: Raster, x: number, y: number): void {
  for (let row = 0; row < source.height; row++) {
    for (let column = 0; column < source.width; column++) {
      const from = (row * source.width + column) * 4;
      const pixel = source.data.subarray(from, from + 4);
      // Four bytes a pixel: the first pixel of a source placed at 330, 60 on a target 1200 wide
      // goes to (60 × 1200 + 330) × 4 = 289320.
      if ((pixel[3] ?? 0) > 127)
        target.data.set([...pixel.subarray(0, 3), 255], ((y + row) * target.width + x + column) * 4);
    }
  }
}

// Must run before heroGame, which hands both pictures to the game.
beforeAll(async () => {
  const parts = await drawnParts();
  // A body 96 high, drawn at scale 5, is about 480 pixels tall. With its ground at 530 it fits the
  // 560 of the figure with some room above.
  const rig = fitRig("biped", 96, new Map([...parts].map(([name, part]) => [name, measurePart(part)])));
  const figure = blank(400, 560);
  const rest = composeRig(rig, channelsAt(rig, undefined, 0));
  // The same resized parts go into the figure and onto the sheet, so both show them at one size.
  const sized = fittedPictures(rig, parts, 5);
  drawPose(figure, rig, rest, sized, { scale: 5, originX: 190, originY: 530 });
  const drawing = onKey(400, 560);
  over(drawing, figure, 0, 0);
  hero = Buffer.from(await encodePng(drawing));
  // The order matters, because pieces cut from the sheet get their names by position.
  const asked = ["leg_front", "torso", "head", "arm_front"].flatMap((name) => sized.get(name) ?? []);
  const laid = onKey(1200, 400);
  // Parts start at 40, 330, 620 and 910, so each must be narrower than 290 to keep clear of the
  // next.
  for (const [at, part] of asked.entries()) over(laid, part, 40 + at * 290, 60);
  sheet = Buffer.from(await encodePng(laid));
});

/**
 * The hero's picture is stored as an upload and costs no image request, so a test's count starts
 * at zero. Later requests all get the sheet, unless a test queues another answer.
 */
async function heroGame(): Promise<ArtGame> {
  const board = [{ id: ID, key: "hero", name: "Hero", kind: "character" }];
  const game = await ArtGame.with({ ...smallGame, board, characters: [] });
  expect(await setObjectImage(game.host, ID, uploaded(await game.host.storeImage(hero)))).toEqual({ ok: true });
  game.server.always("POST /images", madePicture(sheet));
  return game;
}

/**
 * Reads the live design at each call; a rig kept from an earlier call doesn't follow later edits.
 */
const rigOf = (game: ArtGame) => game.design.board[0]?.rig;

test("a hero's parts are drawn, cut apart and put where his picture has them", async () => {
  await using game = await heroGame();
  expect(await generateRig(game.host, ID, { plan: "biped" })).toEqual([{ id: ID, ok: true }]);
  const rig = rigOf(game);
  expect(rig?.match).toBeGreaterThan(0.8);
  // The match kept in the rig must equal the one worked out anew from what was stored.
  expect(await rigMatch(game.host, ID)).toBe(rig?.match);
  // A part with "of" set may go without an image of its own; the others must have one.
  expect(rig?.parts.filter(({ of, image }) => of === undefined && !image)).toEqual([]);

  const parts: Record<string, Uint8Array> = {};
  for (const { name, image } of rig?.parts ?? []) if (image) parts[name] = await game.host.readOrThrow(image.id);
  if (rig)
    await writeFile("test/.artifacts/drawn-rig.png", await game.host.pictures.run("renderPoseSheet", rig, parts));

  // What the user has set up stays in step with the hero, through other sizes and new parts.
  const cape = { ...rig?.parts[0], name: "cape", image: undefined, of: undefined, bend: undefined };
  // The cape isn't part of the biped plan, so this move shows whether the user's own parts and
  // poses survive a new fit.
  const wave = { name: "wave", keys: [{ t: 0, poses: [{ part: "cape", y: 10 }] }] };
  await game.session.edit({ type: "rig.part", nodeId: ID, part: cape });
  await game.session.edit({ type: "rig.anim", nodeId: ID, anim: wave });
  // Taken before the resize, and the yardstick for both rounds below.
  const before = rigOf(game);
  await game.session.edit({ type: "node.update", id: ID, patch: { cells: 4 } });
  // Refitting uses the parts at hand, while generateRig finds none missing and so draws the whole
  // sheet again.
  for (const again of [() => refitRig(game.host, ID), () => generateRig(game.host, ID)]) {
    expect(await again()).toEqual([{ id: ID, ok: true }]);
    const now = rigOf(game);
    const grown = (now?.height ?? 0) / (before?.height ?? 1);
    expect(grown).not.toBe(1);
    // Offsets grow with the body: at 1.5 times the height, the cape's 10 would become 15.
    expect(now?.anims.find(({ name }) => name === "wave")?.keys[0]?.poses[0]?.y).toBeCloseTo(10 * grown, 1);
    expect(now?.parts.at(-1)?.name).toBe("cape");
  }

  // A move that comes while another body is fitted is none that the user has agreed to lose.
  const switched = refitRig(game.host, ID, { plan: "cloaked", only: frozenHash(rigOf(game)) });
  // The refit above isn't awaited yet, so this edit arrives while it runs and the rig no longer
  // has the hash it was given.
  await game.session.edit({ type: "rig.anim", nodeId: ID, anim: { name: "bow" } });
  expect(await switched).toMatchObject([{ ok: false }]);
  // The refused switch leaves both the old plan and the new move in place.
  expect([rigOf(game)?.plan, rigOf(game)?.anims.at(-1)?.name]).toEqual(["biped", "bow"]);
  // Hashed again with the bow in it, so this time the switch goes through.
  const only = frozenHash(rigOf(game));
  expect(await refitRig(game.host, ID, { plan: "cloaked", only })).toEqual([{ id: ID, ok: true }]);
  expect(rigOf(game)).toMatchObject({ plan: "cloaked", spare: expect.anything() });
  // One drawing at the start and one in the loop; the refits and the switch of body needed none.
  expect(game.server.count("POST /images")).toBe(2);
});

test("parts drawn for an object that has been resized are kept, whatever its rig's smallest and fastest become", async () => {
  await using game = await heroGame();
  const resize = (cells: number) => game.session.edit({ type: "node.update", id: ID, patch: { cells } });
  await resize(9);
  // Fitted for a height of 387 and without images, so generateRig has parts to draw in both
  // rounds.
  const boss = fitRig("cloaked", 387);
  const belt = { name: "belt", at: { x: 0, y: -90 }, pivot: { x: 0.5, y: 0.5 }, height: 1, z: 4 };
  // The rig is set anew each round, the second time with the hero still at 18 cells. So one round
  // grows him from 9 to 18 and the other shrinks him from 18 to 1, where the belt's height of 1
  // gets very small.
  for (const cells of [18, 1]) {
    const rig = { ...boss, parts: [...boss.parts, belt] };
    expect(await game.session.edit({ type: "rig.set", nodeId: ID, rig })).toMatchObject({ ok: true });
    await resize(cells);
    expect(await generateRig(game.host, ID)).toEqual([{ id: ID, ok: true }]);
  }
});

test("from above, a hero gets a rig for each side", async () => {
  const style = { ...smallGame.style, camera: "top-down" };
  const board = [{ id: ID, key: "hero", name: "Hero", kind: "character" }];
  // Here the hero starts without a picture, so generateRig has to draw that before the parts.
  await using game = await ArtGame.with({ ...smallGame, style, board, characters: [] });
  expect(await generateRig(game.host, ID, { plan: "biped" })).toEqual([{ id: ID, ok: true }]);
  const { views } = rigOf(game) ?? {};
  expect(views?.down?.parts.length).toBeGreaterThan(3);
  // The view from behind is fitted to a picture of its own and carries its own match.
  expect(views?.up?.match).toBeDefined();
  expect(game.server.count("POST /images")).toBe(2); // his picture first
  expect(await generateRig(game.host, ID, { plan: "flyer" })).toEqual([{ id: ID, ok: true }]);
  // Changing the plan replaces the views too: nothing of the biped's front is left.
  expect(rigOf(game)?.views?.down?.parts.map(({ name }) => name)).toEqual(["body"]);

  // In another size it still dies on the ground, though the view from the front is one picture.
  await game.session.edit({ type: "node.update", id: ID, patch: { cells: 8 } });
  expect(await refitRig(game.host, ID)).toEqual([{ id: ID, ok: true }]);
  const rig = rigFor(Rig.parse(rigOf(game)), "down");
  // Every corner below is moved by the first part's transform, which is enough as this view has
  // just the one part.
  const [body] = sampleRig(rig, "death", 1);
  const depths = rig.parts
    .flatMap((part) => partCorners(rig, part))
    .map((corner) => apply(body?.m ?? UNMOVED, ...corner)[1]);
  // Y grows downwards and the ground is 0, so the greatest y is the lowest corner. It may miss the
  // ground by 2% of the height, or 2 units on a rig 100 high.
  expect(Math.abs(Math.max(...depths))).toBeLessThan(0.02 * rigHeight(rig));
});

test("who chose a body before its parts were drawn gets the moves and the hand of the body that was drawn", async () => {
  await using game = await heroGame();
  const height = displayHeight(game.design.style, game.design.board[0] as BoardNode);
  // A rig with no images: the plan is chosen, but nothing is drawn yet.
  await game.session.edit({ type: "rig.set", nodeId: ID, rig: fitRig("biped", height) });
  // The user's own change to a move of the plan, which drawing the parts must not undo.
  await game.session.edit({ type: "rig.anim", nodeId: ID, anim: { name: "jump", length: 3 } });
  expect(await generateRig(game.host, ID)).toEqual([{ id: ID, ok: true }]);
  const drawn = rigOf(game);
  expect(drawn?.anims.find(({ name }) => name === "jump")?.length).toBe(3);
  expect(await refitRig(game.host, ID, { planAnimations: true })).toEqual([{ id: ID, ok: true }]);
  const fitted = rigOf(game);
  // The jump is left out because it alone was changed by hand. The rest must come out the same
  // whether it was fitted on drawing or asked for afresh with planAnimations.
  const others = (rig: typeof fitted) => ({ ...rig, anims: rig?.anims.filter(({ name }) => name !== "jump") });
  expect(others(drawn)).toEqual(others(fitted));
});

test("nothing is drawn that could not be used", async () => {
  await using game = await heroGame();
  const { host } = game;
  const errors = [
    await generateRig(host, "n_gone"),
    await generateRig(host, ID, { plan: "custom" }),
    await refitRig(host, ID),
    await rigMatch(host, ID),
  ];
  // In the order of the calls; rigMatch answers null instead of an error when there is no rig.
  expect(errors).toMatchObject([
    [{ error: "no such object" }],
    [{ error: "a custom rig needs its parts listed first (set_rig)" }],
    [{ error: "it has no rig yet (generate_rig draws one)" }],
    null,
  ]);
  // The refusals came before any request was sent.
  expect(game.server.count("POST /images")).toBe(0);
  // Used for one request only, in place of the sheet.
  game.server.next("POST /images", madePicture(hero)); // one figure, and no parts
  expect(await generateRig(host, ID, { plan: "biped" })).toMatchObject([
    { error: "the parts on the sheet couldn't be told apart; try again" },
  ]);
  // A sheet that can't be cut leaves the object without a rig, not with an undrawn one.
  expect(rigOf(game)).toBeUndefined();
});
