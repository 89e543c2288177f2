/*
 * Runs the collecting of unnamed pictures against games with real files, and compares the ids left
 * in the images folder with those the game still names. One long random run mixes edits, undos,
 * drawings, chats and kills with collecting; the shorter tests each pin down one race or one kind
 * of file that can hold a name. The grace decides what a test is about: `ALL` takes age out of the
 * question, while the default week or a clock of its own brings it back.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { mkdir, rm, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setImmediate as turn } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import type { ImageRef } from "../../../shared/design/records/image.ts";
import { smallGame } from "../../../shared/edits/testing/small-game.ts";
import { numbers } from "../../../shared/testing/random.ts";
import { dataPath } from "../../games/game-folder.ts";
import { encodePng } from "../../imaging/files.ts";
import { fromRects } from "../../imaging/testing/small-pictures.ts";
import { setCoverPicture } from "../look/cover.ts";
import { setObjectImage } from "../objects/prepare-object.ts";
import { attachImage } from "../objects/uploads.ts";
import { ArtGame } from "../testing/art-game.ts";
import { picturesNamedIn } from "../testing/pictures-named.ts";
import { uploaded } from "./art-host.ts";
import { collectImages, keepAttached } from "./collect-pictures.ts";

/** As if nothing had been made just now. */
const ALL = { grace: -10_000 };
/**
 * Well past the week of grace that `collectImages` gives by default.
 */
const MONTH_MS = 30 * 24 * 3_600_000;

const drawing = await encodePng(fromRects(16, 16, [0, 0, 16, 16, "K"], [5, 3, 6, 12, "G"]));

/**
 * Cuts each file name at its first dot, so a picture and its thumb count as one id.
 */
async function storedIn(game: ArtGame): Promise<Set<string>> {
  return new Set((await game.files("images")).map((file) => file.replace(/\..*/, "")));
}

test("after a thousand steps every picture that is named is there, and no other", async () => {
  await using game = await ArtGame.with(smallGame);
  const pick = numbers(19);
  const one = <T>(list: readonly T[]): T | undefined => list[pick(list.length)];
  const object = () => one(game.design.board)?.id ?? "";
  const step = () => one(game.session.changes.list(40))?.id ?? "";
  const store = async (): Promise<ImageRef> => uploaded(await game.host.storeImage(drawing));
  const mentions: object[] = [];

  const changes: (() => unknown)[] = [
    () => game.session.edit({ type: "node.add", node: { name: `Thing ${pick(1000)}` } }),
    () => game.session.edit({ type: "node.remove", id: object() }),
    () => game.session.changes.undo(step()),
    () => game.session.changes.undo(step(), [], { force: true }),
    () => game.session.changes.redo(step()),
    () => game.session.changes.closeAll(),
  ];
  // Kept apart from `changes` because these store a picture before anything names it. With `ALL`
  // the cutoff lies ten seconds ahead, so collecting beside them could take a picture just before
  // it is named.
  const drawings: (() => unknown)[] = [
    async () => setObjectImage(game.host, object(), await store()),
    async () => setObjectImage(game.host, object(), await store()),
    () => setCoverPicture(game.host, drawing),
    () => store(), // and then something failed
    async () => {
      if (pick(3) === 0) mentions.splice(0, 4); // the chat's oldest messages are dropped
      mentions.push({ role: "user", parts: [{ type: "text", text: `See ${(await store()).id}.png` }] });
      await game.session.threads.save("main", mentions as never);
    },
  ];
  // Starts all its steps without waiting in between, so they overlap: an object chosen for a
  // picture can be removed while that picture is still being stored.
  const some = (steps: readonly (() => unknown)[], count: number) =>
    Promise.all(Array.from({ length: count }, () => one(steps)?.()));

  let removed = 0;
  // Each round takes 50 steps, three times 15 and then 5 beside the collecting, so 20 rounds make
  // the thousand. The kills come at 200, 450, 700 and 950.
  for (let n = 0; n < 1000; n += 50) {
    for (let k = 0; k < 3; k++) await some([...changes, ...drawings], 15);
    if (n % 250 === 200) await game.kill();
    const before = await storedIn(game);
    const [collected] = await Promise.all([collectImages(game.host, ALL), some(changes, 5)]);
    removed += collected.removed.length;
    const [named, after] = [await picturesNamedIn(game.session), await storedIn(game)];
    // Asks just for pictures that were there before the collecting and are named after it. Unnamed
    // ones may be left here, since edits that keep changing the design can use up all the passes.
    expect([...named].filter((id) => before.has(id) && !after.has(id))).toEqual([]);
  }
  // Nothing runs beside this last one, so now the reverse must hold as well: what is stored is
  // named.
  removed += (await collectImages(game.host, ALL)).removed.length;
  const named = await picturesNamedIn(game.session);
  expect([...(await storedIn(game))].filter((id) => !named.has(id))).toEqual([]);
  // Without this the test would also pass if every collecting had given up and deleted nothing.
  expect(removed).toBeGreaterThan(50);
}, 900_000); // each step waits for the disk, which a busy computer shares

test("a picture that is taken up again while it is being cleared away stays, or can't be taken up", async () => {
  await using game = await ArtGame.with(smallGame);
  // Tries 24 delays, from 0 to 11.5 ms, so that the attaching meets the collecting at different
  // points.
  for (let ms = 0; ms < 12; ms += 0.5) {
    const id = await game.host.storeImage(drawing);
    const stored = Date.now() + 1;
    // Waits until the clock is past `stored`, which is the cutoff below: the file as stored counts
    // as old, and one whose time is renewed from here on counts as new.
    while (Date.now() <= stored) await turn();
    const since = performance.now();
    const collecting = collectImages(game.host, { grace: 0, now: () => stored });
    // Gives the event loop its turns while waiting; a plain busy loop would hold up the
    // collecting, too.
    while (performance.now() - since < ms) await turn();
    const { ok } = await attachImage(game.host, { style: true }, id);
    await collecting;
    expect((await storedIn(game)).has(id)).toBe(ok);
  }
});

test("a picture whose name goes from one file to another while they are read stays", async () => {
  await using game = await ArtGame.with(smallGame);
  const id = await game.host.storeImage(drawing);
  const folder = dataPath(game.dir, "threads");
  mkdirSync(folder);
  for (const name of ["t_1.json", "t_2.json"]) writeFileSync(join(folder, name), "[]");
  const [first = "", second = ""] = readdirSync(folder).map((name) => join(folder, name)); // as they will be read
  writeFileSync(first, '["not yet"]');
  writeFileSync(second, `["${id}"]`);
  const { parse } = JSON;
  // The first file has been read without the id when the second is moved over it. The second is
  // then gone, so the pass ends without deleting and the next one finds the id in the first.
  const reading = vi.spyOn(JSON, "parse").mockImplementation((text, ...rest) => {
    if (text === '["not yet"]') renameSync(second, first); // as a reply's words go from its log to the thread's file
    return parse(text, ...rest);
  });
  expect((await collectImages(game.host, ALL)).removed).toEqual([]);
  reading.mockRestore();
  // Shows that the move did take place, or the test would prove nothing.
  expect(readFileSync(first, "utf8")).toContain(id);
});

test("a picture that was drawn long ago on another computer can come before the design that names it", async () => {
  await using game = await ArtGame.with(smallGame);
  const id = await game.host.storeImage(drawing);
  // Sets the modification time back to 1970, but the system sets `ctime` to now. `removeOld` goes
  // by the later of the two, so the picture is still new.
  for (const file of await game.files("images")) await utimes(dataPath(game.dir, "images", file), 0, 0);
  expect((await collectImages(game.host)).removed).toEqual([]);
  expect((await collectImages(game.host, { now: () => Date.now() + MONTH_MS })).removed).toEqual([id]);
});

test("a picture of a step that a killed studio hadn't noted yet stays for a week", async () => {
  await using game = await ArtGame.with(smallGame);
  const id = await game.host.storeImage(drawing);
  await game.session.edit({ type: "rename", title: "Earlier" });
  await game.session.changes.flush();
  await writeFile(
    dataPath(game.dir, "history", "snap", "cs_killed.json"),
    JSON.stringify({ before: {}, after: { "node:n_1": { image: { id } } } }),
  );
  await game.kill();
  expect((await collectImages(game.host, ALL)).removed).toEqual([]);
  const later = Date.now() + MONTH_MS;
  // The later clock holds just for this second kill. The collecting below is back on real time, so
  // the picture can go only because the snapshot no longer names it.
  const clock = vi.spyOn(Date, "now").mockReturnValue(later);
  await game.kill();
  clock.mockRestore();
  await game.session.edit({ type: "rename", title: "Later" });
  expect((await collectImages(game.host, ALL)).removed).toEqual([id]);
});

test("a picture on a message that isn't sent stays for as long as it hangs there", async () => {
  await using game = await ArtGame.with(smallGame);
  const id = await game.host.storeImage(drawing);
  // The second id doesn't match the whole-id pattern in `keepAttached`, so no file is written for
  // it.
  await keepAttached(game.dir, [id, "../img_a"], true);
  expect((await collectImages(game.host, ALL)).removed).toEqual([]);
  await keepAttached(game.dir, [id], false);
  expect((await collectImages(game.host, ALL)).removed).toEqual([id]);
});

test("nothing is deleted while a file that could name a picture can't be read, or is being made", async () => {
  await using game = await ArtGame.with(smallGame);
  const id = await game.host.storeImage(drawing);
  const thread = dataPath(game.dir, "threads", "t_1.json");
  await mkdir(dataPath(game.dir, "threads"), { recursive: true });
  await writeFile(thread, `[{"text":"half a mess`);
  await expect(collectImages(game.host, ALL)).rejects.toThrow(SyntaxError);
  await rm(thread);
  await mkdir(thread); // a folder in its place can't be read as a file, and holds nothing
  expect(await collectImages(game.host)).toEqual({ removed: [], bytes: 0 }); // it is too new
  const named = await game.host.storeImage(drawing);
  // A file of this name is searched for ids but not parsed, so being cut short neither stops the
  // collecting nor loses the id it holds.
  await writeFile(dataPath(game.dir, "design.from-outside.json"), `{"board":[{"image":{"id":"${named}"`); // half a copy
  expect((await collectImages(game.host, ALL)).removed).toEqual([id]);
  expect([...(await storedIn(game))]).toEqual([named]);
});
