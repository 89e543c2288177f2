import { mkdir, mkdtemp, readdir, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { smallGame } from "../../shared/edits/testing/small-game.ts";
import { isProjectId } from "../../shared/games.ts";
import { designBytes } from "./design-file.ts";
import { dataPath, imagePath } from "./game-folder.ts";
import { ProjectStore } from "./project-store.ts";
import { disk } from "./testing/failing-disk.ts";

vi.mock("node:fs/promises", async (real) =>
  (await import("./testing/failing-disk.ts")).withFaults(await real<typeof import("node:fs/promises")>()),
);

let root: string;
let store: ProjectStore;
beforeEach(async () => {
  root = join(await mkdtemp(join(tmpdir(), "games-")), "not", "there", "yet");
  store = new ProjectStore(() => root);
});
afterEach(() => rm(join(root, "..", "..", ".."), { recursive: true }));

async function game(id: string, design: unknown, project: object = {}): Promise<string> {
  const dir = join(root, id);
  const file = { version: 2, updatedAt: "2026-01-01T00:00:00.000Z", ...project };
  await mkdir(dataPath(dir), { recursive: true });
  await writeFile(dataPath(dir, "project.json"), JSON.stringify(file));
  await writeFile(dataPath(dir, "design.json"), typeof design === "string" ? design : JSON.stringify(design));
  return dir;
}

test("new games made at once get a folder each, and are listed with the newest first", async () => {
  expect(await store.list()).toEqual([]);
  await Promise.all([store.create(), store.create(), store.create()]);
  await game("older", smallGame, { updatedAt: "2020-01-01T00:00:00.000Z", archived: true });
  await mkdir(join(root, "Not a game"));
  await mkdir(join(root, "no-design", ".plumora"), { recursive: true });

  const games = await store.list();
  expect(games).toHaveLength(4);
  expect(games[0]).toMatchObject({ title: "Untitled game", hasGame: false, pitch: "", objects: 0 });
  expect(games[3]).toMatchObject({
    id: "older",
    title: "Last Light",
    pitch: "Keep the light burning.",
    palette: ["#203040"],
    objects: 3,
    archived: true,
  });
});

test("what two computers make on one day stays two games when a cloud drive brings their folders together", async () => {
  const elsewhere = new ProjectStore(() => join(root, "..", "elsewhere"));
  const ids = [await store.create(), await elsewhere.create()];
  const today = new Date().toISOString().slice(0, 10);
  for (const id of ids) expect(id).toMatch(new RegExp(`^game-${today}-\\d+$`));
  expect(ids[0]).not.toBe(ids[1]);
});

test("a game that was brought here moves in once Windows lets it", async () => {
  const first = await store.create();
  const folder = join(root, ".g_1.part");
  await mkdir(folder);
  disk.held = /game-/;
  await expect(store.adopt(folder)).rejects.toThrow("EBUSY"); // elsewhere that isn't a matter of waiting

  vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  const adopting = store.adopt(folder);
  setTimeout(() => {
    disk.held = null;
  }, 1000);
  const id = await adopting;
  vi.restoreAllMocks();
  expect((await readdir(root)).sort()).toEqual([first, id].sort());
});

test("a game that can't be made on a full disk leaves nothing behind", async () => {
  disk.full = /design\.json/;
  await expect(store.create()).rejects.toThrow("ENOSPC");
  disk.full = null;
  expect(await readdir(root)).toEqual([]);
});

test("a link to a game's folder is a game too", async () => {
  const elsewhere = join(root, "..", "elsewhere");
  await rename(await game("lit", smallGame), elsewhere);
  await symlink(elsewhere, join(root, "linked"));
  expect(await store.list()).toMatchObject([{ id: "linked", title: "Last Light" }]);
});

test("a copy that a file manager has named is told, with a free name to give it, and none takes another's place", async () => {
  const names = ["Copy of lit", "LIGHTHOUSE", "lit (copy)", "lit - Copy", "lit copy", "灯台"];
  for (const name of ["lit", "lit-copy", ...names]) await game(name, smallGame);
  for (const name of [".lit.part", "lit-2.part"]) await game(name, smallGame); // the studio's own, half copied
  await mkdir(join(root, "My notes"));
  expect((await store.list()).map(({ id }) => id).sort()).toEqual(["lit", "lit-copy"]);

  const listed = await store.misnamed();
  const found = await Promise.all(
    listed.map(async ({ id, error }) => [basename(await store.folderOf(id)), /to “(.*)”/.exec(error ?? "")?.[1]]),
  );
  expect(Object.fromEntries(found)).toEqual({
    "Copy of lit": "copy-of-lit",
    LIGHTHOUSE: "lighthouse",
    "lit (copy)": "lit-copy-2",
    "lit - Copy": "lit-copy-2",
    "lit copy": "lit-copy-2",
    灯台: "game",
  });
  expect(listed.every(({ id, title }) => isProjectId(id) && title === "Last Light")).toBe(true);
  expect(await store.folderOf("lit")).toBe(join(root, "lit"));
});

test("a game whose design can't be read is listed with the reason, and stays byte for byte", async () => {
  const broken = await game("broken", "{");
  await game("newer", { version: 4, title: "  From tomorrow " });
  const [first, second] = (await store.list()).sort((a, b) => (a.id < b.id ? -1 : 1));
  expect(first?.title).toBe("broken");
  expect(first?.error).toMatch(/^This game's design file is damaged\./);
  expect(first?.details).toContain(`${dataPath(broken, "design.json")} can't be read: not valid JSON (`);
  expect(second).toMatchObject({ title: "From tomorrow", error: expect.stringContaining("a newer Plumora Engine") });
  expect(await readFile(dataPath(broken, "design.json"), "utf8")).toBe("{");
});

test("a cover is shown once its small picture is there, with the title it was drawn for when the game has another", async () => {
  const cover = { image: "img_new", source: "generated", title: "Old Light", previous: { image: "img_old" } };
  const dir = await game("lit", smallGame, { cover });
  expect((await store.list())[0]).toMatchObject({ previousCover: true });
  expect((await store.list())[0]).not.toHaveProperty("cover");

  await mkdir(dataPath(dir, "images"));
  await writeFile(dataPath(dir, "images", "img_new.thumb.png"), "");
  expect((await store.list())[0]).toMatchObject({
    cover: "/game/lit/images/img_new.thumb.png",
    coverFull: "/game/lit/images/img_new.png",
    coverTitle: "Old Light",
  });
});

test("a picture's id that is a path leads nowhere", async () => {
  expect(imagePath("/games/lit", "img_a1", "thumb")).toBe("/games/lit/.plumora/images/img_a1.thumb.png");
  for (const id of ["../design", "a/b", "", "C:", "x".repeat(121)])
    expect(() => imagePath("/games/lit", id)).toThrow("isn't an image's id");
});

test("an old design is kept once as it was before parts of it are dropped", async () => {
  const old = { version: 3, schemaRev: 3, title: "Old", levels: [] };
  const dir = await game("old", old);
  const current = await game("current", { ...old, schemaRev: 4 });
  await store.list();
  const copy = dataPath(dir, "design-before-one-chat.json");
  expect(await readFile(copy, "utf8")).toBe(JSON.stringify(old));
  await expect(readFile(dataPath(current, "design-before-one-chat.json"))).rejects.toThrow("ENOENT");
  await writeFile(dataPath(dir, "design.json"), JSON.stringify({ ...old, title: "Older still" }));
  await new ProjectStore(() => root).list();
  expect(await readFile(copy, "utf8")).toBe(JSON.stringify(old));
});

test("a design's file is what JSON gives, also when most of it was written before", () => {
  const changed = { ...smallGame, title: 'A "new" one\n', board: smallGame.board.slice(1), lore: [] };
  for (const design of [smallGame, changed, smallGame]) {
    expect(Buffer.concat(designBytes(design)).toString()).toBe(`${JSON.stringify(design, null, 2)}\n`);
  }
});
