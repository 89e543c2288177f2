import { setTimeout as wait } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import type { Edit } from "../../../shared/edits/edit.ts";
import { smallGame } from "../../../shared/edits/testing/small-game.ts";
import { restoreConceptEdit } from "../../../shared/planning/concepts.ts";
import { disk } from "../../games/testing/failing-disk.ts";
import { decodePng, encodePng } from "../../imaging/files.ts";
import { drawn, FIGURES, MARKER, strip, walker } from "../../imaging/testing/drawn-pictures.ts";
import { objectImagePrompt } from "../../prompts/objects.ts";
import { recut, recutsOver } from "../road/recuts.ts";
import { ArtGame } from "../testing/art-game.ts";
import { setObjectImage } from "./prepare-object.ts";
import { attachImage, upload } from "./uploads.ts";

vi.mock("node:fs/promises", async (real) =>
  (await import("../../games/testing/failing-disk.ts")).withFaults(await real<typeof import("node:fs/promises")>()),
);
afterEach(() => {
  disk.full = null;
});

const picture = async (svg: string) => encodePng((await drawn(svg, 512)).picture);
const HERO = await picture(FIGURES["hero with a marker"]);
const VIEWS = await picture(strip([0, 0.25, 0.5].map(walker)));

const object = (game: ArtGame, id = "n_keeper") => game.design.board.find((node) => node.id === id);
const change = (game: ArtGame, patch: object, id = "n_keeper") => game.session.edit({ type: "node.update", id, patch });

/** Stores a drawing and makes it the object's. */
async function attach(game: ArtGame, png: Uint8Array, prompt = "", id = "n_keeper") {
  const image = { id: await game.host.storeImage(png), prompt, source: "generated", createdAt: "2026" } as const;
  expect(await setObjectImage(game.host, id, image)).toEqual({ ok: true });
  return image.id;
}

test("the art of an object follows its size, its format and the game's style, and undo", async () => {
  await using game = await ArtGame.with(smallGame);
  const id = await attach(game, HERO);
  game.session.changes.closeAll();
  const size = () => {
    const { width, height } = object(game)?.image?.sprite ?? {};
    return `${width}x${height}`;
  };
  const whenCut = async (what: Promise<unknown>) => {
    expect(await what).toMatchObject({ ok: true });
    await recutsOver(game.host);
    const cut = await decodePng((await game.host.readImage(id, "cut")) ?? new Uint8Array());
    expect(`${cut.width}x${cut.height}`).toBe(size());
    return size();
  };
  const [small, tall] = [size(), await whenCut(change(game, { cells: 4 }))];
  expect(tall).not.toBe(small);
  expect(await whenCut(change(game, { format: "background" }))).toBe("512x288");
  expect(await whenCut(change(game, { format: null }))).toBe(tall);
  expect(await whenCut(game.session.edit({ type: "style.set", preset: "pixel-16" }))).not.toBe(tall);
  game.session.changes.closeAll();
  for (const step of game.session.changes.list().slice(0, -1)) {
    await whenCut(game.session.changes.undo(step.id));
    game.session.changes.closeAll();
  }
  expect(size()).toBe(small);
});

const HELD_VIAL = { held: "swing", format: "sprite" };

test("an item's grip is found on its picture; one that the user placed grows with it and stays on it", async () => {
  await using game = await ArtGame.with(smallGame);
  await change(game, { cells: 1, ...HELD_VIAL }, "n_vial");
  const first = await attach(game, HERO, "", "n_vial");
  const found = object(game, "n_vial")?.grip;
  expect(found).toMatchObject({ source: "auto" });
  const placed = { x: 10.5, y: 20.25, tipX: 30, tipY: 5, source: "user" };
  await change(game, { grip: placed }, "n_vial");
  await change(game, { cells: 2 }, "n_vial");
  await recutsOver(game.host);
  expect(object(game, "n_vial")?.grip).toEqual({ x: 21, y: 40.5, tipX: 60, tipY: 10, source: "user" });

  await attach(game, HERO, "", "n_vial");
  expect(object(game, "n_vial")?.grip?.source).toBe("auto");
  await change(game, { grip: placed }, "n_vial");
  const vial = object(game, "n_vial");
  await game.session.edit((vial && restoreConceptEdit(vial, first)) as Edit);
  await recutsOver(game.host);
  expect(object(game, "n_vial")).toMatchObject({ image: { id: first }, grip: { source: "auto" } });
});

test("a layer of a backdrop lets what lies behind it show, unless it was drawn before layers did", async () => {
  const [far, front] = ["far", "front"].map((depth) => ({
    ...{ id: `n_${depth}`, key: depth, name: "Hills", kind: "environment", format: "background", backdrop: { depth } },
  }));
  await using game = await ArtGame.with({ ...smallGame, board: [far, front] });
  const hills = await picture(`<rect y="500" width="1000" height="500" fill="#3a5"/>`);
  const drawnAs = async (prompt: string) => {
    const cut = await decodePng(await game.host.readOrThrow(await attach(game, hills, prompt, "n_far"), "cut"));
    return [cut.width, cut.data[3], cut.data.at(-1)];
  };
  const prompts = game.design.board.map((layer) => objectImagePrompt(game.design, layer));
  expect(await drawnAs(prompts[0] ?? "")).toEqual([512, 0, 255]);
  expect(await drawnAs("Hills, with the sky above them")).toEqual([512, 255, 255]);
  expect(prompts).toEqual([
    expect.stringContaining("distant scenery"),
    expect.stringContaining("none higher than a sixth"),
  ]);
});

test("a hero who was drawn from three sides shows the right one in a game that is seen from the side", async () => {
  await using game = await ArtGame.with({ ...smallGame, style: { ...smallGame.style, camera: "top-down" } });
  const id = await attach(game, VIEWS);
  const files = () => Promise.all((["cut", "side"] as const).map((view) => game.host.readOrThrow(id, view)));
  const [front, side] = await files();
  expect(front).not.toEqual(side);
  await game.session.edit({ type: "style.set", camera: "side" });
  await recutsOver(game.host);
  expect(await files()).toEqual([side, side]);
});

test("a hero seen from above has three views, also after a time as a background, and his marked hand", async () => {
  await using game = await ArtGame.with(smallGame);
  await game.session.edit({ type: "style.set", camera: "top-down" });
  await change(game, { hands: "empty" });
  const prompt = `Hand marker: one small square of solid pure green ${MARKER}`;
  const id = await attach(game, VIEWS, prompt);
  const views = { side: { height: expect.any(Number) }, up: expect.anything() };
  expect(object(game)?.image).toMatchObject({ views });
  for (const format of ["background", null]) {
    await change(game, { format });
    await recutsOver(game.host);
    expect(await game.files("images")).toHaveLength(format ? 3 : 5);
  }
  expect(object(game)?.image).toMatchObject({ id, views });

  await game.session.edit({ type: "style.set", camera: "side" });
  await recutsOver(game.host);
  const { sprite } = object(game)?.image ?? {};
  expect(object(game)?.image).toMatchObject({ id, views });
  expect(sprite?.width).toBeLessThan(sprite?.height ?? 0); // one of him, and not three side by side
  await attach(game, HERO, prompt);
  expect(object(game)?.image?.sprite).toMatchObject({ hand: { x: expect.any(Number) } });
  expect(object(game)?.versions.map((version) => version.id)).toEqual([id, "img_keeper"]);
});

test("a re-cut that can't be written leaves the art as it was, and says so", async () => {
  await using game = await ArtGame.with(smallGame);
  const id = await attach(game, HERO);
  const before = await game.host.readImage(id, "cut");
  disk.full = /\.thumb\.png/; // the cut itself could be written
  const warned = vi.spyOn(console, "warn").mockImplementation(() => {});
  await change(game, { cells: 5 });
  expect(await recut(game.host)).toEqual({ cut: 0, failed: [{ name: "Keeper", error: "The disk is full." }] });
  expect(warned).toHaveBeenCalledWith("reprocessing n_keeper failed:", expect.anything());
  warned.mockRestore();
  expect(await game.host.readImage(id, "cut")).toEqual(before);
  disk.full = null;
  expect(await recut(game.host)).toEqual({ cut: 1, failed: [] });
  expect(await game.host.readImage(id, "cut")).not.toEqual(before);
});

test("art that somebody has cut anew is their step, though all is cut one after the other", async () => {
  await using game = await ArtGame.with(smallGame);
  await attach(game, HERO);
  await attach(game, HERO, "", "n_button");
  const image = object(game, "n_button")?.image;
  await change(game, { image: { ...image, sprite: { ...image?.sprite, width: 1 } } }, "n_button"); // by an older studio
  game.session.changes.closeAll();
  const before = game.session.changes.list().map(({ id }) => id);
  const app = { author: { kind: "mcp", client: "Codex" } } as const;
  let go = () => {};
  const held = new Promise<void>((done) => (go = done));
  game.beforePictures = () => held;
  const asked = [recut(game.host, ["n_button"])];
  await game.session.runAs(app, async () => {
    await wait(1);
    asked.push(recut(game.host, ["n_keeper"]));
  });
  await change(game, { cells: 3 }); // wants the same, for which there is no step
  go();
  expect(await Promise.all(asked)).toEqual(Array(2).fill({ cut: 1, failed: [] }));
  const steps = game.session.changes.list().filter(({ id }) => !before.includes(id));
  const told = steps.flatMap(({ author, items }) => items.map(({ id }) => `${author.kind} ${id}`));
  expect(told.sort()).toEqual(["mcp n_keeper", "user n_button", "user n_keeper"]);
});

test("a picture file becomes what it is brought for", async () => {
  await using game = await ArtGame.with(smallGame);
  const png = Buffer.from(HERO);
  const bring = async (target: Parameters<typeof upload>[2]) => {
    const result = await upload(game.host, png, target);
    return result.ok ? result.imageId : result.error;
  };
  expect(object(game, "n_vial")?.image?.id).toBeUndefined();
  const id = await bring({ objectId: "n_vial" });
  expect(object(game, "n_vial")?.image).toMatchObject({ id, source: "uploaded", sprite: expect.anything() });
  const own: string[] = [];
  for (let n = 0; n < 9; n++) own.push(await bring({ objectStyle: "n_vial" }));
  expect(object(game, "n_vial")?.style?.references.map((image) => image.id)).toEqual(own.slice(1));
  const style = await bring({ style: true });
  expect(game.design.style.references.at(-1)?.id).toBe(style);
  const before = game.design;
  expect(await bring({ chat: true })).toMatch(/^img_/);
  expect(game.design).toBe(before);

  expect(await bring({ objectStyle: "n_none" })).toBe("no such object");
  const stored = await game.files("images");
  const svg = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>');
  const unreadable = { ok: false, error: "that file isn't an image this app can read" };
  expect(await upload(game.host, svg, { chat: true })).toEqual(unreadable);
  expect(await upload(game.host, Buffer.from("hello"), { chat: true })).toEqual(unreadable);
  const blank = await encodePng({ width: 9, height: 9, data: new Uint8Array(4 * 81) });
  expect(await upload(game.host, blank, { objectId: "n_vial" })).toMatchObject({ error: /is empty/ });
  expect(await game.files("images")).toEqual(stored);
});

test("two objects can swap their pictures, and the drawn hand marker is still known", async () => {
  await using game = await ArtGame.with(smallGame);
  const prompt = `Hand marker: one small square of solid pure green ${MARKER}`;
  const id = await attach(game, HERO, prompt);
  const cut = await game.host.readImage(id, "cut");
  expect(await attachImage(game.host, { objectId: "n_vial" }, id)).toEqual({ ok: true });
  expect(object(game, "n_vial")?.image).toMatchObject({ prompt, source: "generated", sprite: { height: 86 } });
  expect(await game.host.readImage(id, "cut")).toEqual(cut); // the keeper is as tall as before
  for (const none of ["img_NONE", "img_none", "../../design"]) {
    expect(await attachImage(game.host, { style: true }, none)).toMatchObject({
      error: `no image ${none} in this game`,
    });
  }
});
