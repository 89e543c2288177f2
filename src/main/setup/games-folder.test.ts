import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Deps } from "../app/deps.ts";
import { dataPath } from "../games/game-folder.ts";
import { ProjectStore } from "../games/project-store.ts";
import { Replies, Reply } from "../partner/replies.ts";
import { OpenSessions } from "../session/open-sessions.ts";
import { isTempFolder, moveGames } from "./games-folder.ts";

/** What the disk refuses to copy now, and how often it still refuses to move a folder. */
const fault: { copying: RegExp | null; moving: number } = { copying: null, moving: 0 };
vi.mock("node:fs/promises", async (real) => {
  const files = await real<typeof import("node:fs/promises")>();
  return {
    ...files,
    async cp(from: string, to: string, options: object) {
      await files.cp(from, to, options);
      if (fault.copying?.test(from)) throw Object.assign(new Error("no space"), { code: "ENOSPC" });
    },
    async rename(from: string, to: string) {
      if (/\.part$/.test(from) && fault.moving-- > 0) throw Object.assign(new Error("held"), { code: "EPERM" });
      await files.rename(from, to);
    },
  };
});

/** Not a temporary folder, to which games must not move, also when this source lies in one. */
const build = join(import.meta.dirname, "..", "..", "..", "build");
const here = (await isTempFolder(build)) ? homedir() : build;
let folder: string;
let root: string;
let deps: Deps;
let unsaved: string[];
beforeEach(async () => {
  await mkdir(here, { recursive: true });
  folder = await mkdtemp(join(here, "games-"));
  root = join(folder, "old");
  unsaved = [];
  fault.copying = null;
  fault.moving = 0;
  const store = new ProjectStore(() => root);
  const settings = {
    async setProjectsDir(to: string) {
      root = to;
    },
  };
  deps = {
    store,
    settings,
    sessions: new OpenSessions(store, { onChange() {} }),
    replies: new Replies(),
    chatRuns: { closeAll() {} },
    leaveGame: async () => unsaved,
    games: { window: "fox" },
  } as unknown as Deps;
  for (const id of ["fox", "owl"]) await game(root, id);
});
afterEach(async () => {
  await deps.sessions.closeAll();
  await rm(folder, { recursive: true });
});

async function game(folder: string, id: string, title = id): Promise<void> {
  await mkdir(dataPath(join(folder, id)), { recursive: true });
  await writeFile(dataPath(join(folder, id), "design.json"), JSON.stringify({ version: 3, title }));
}

const titleIn = async (folder: string, id: string) =>
  JSON.parse(await readFile(dataPath(join(folder, id), "design.json"), "utf8")).title;

test("games move with what was written last, and whoever asks for one meanwhile gets the new copy", async () => {
  const to = join(folder, "new");
  const session = await deps.sessions.session("fox");
  await session.edit({ type: "rename", title: "Foxfire" });
  const moving = moveGames(deps, to);
  await vi.waitFor(() => expect(deps.games.window).toBeNull());
  const asked = deps.sessions.session("fox");
  expect(await moving).toMatchObject({ ok: true, moved: 2, skipped: [], to, restartNeeded: false });
  expect(root).toBe(to);
  expect((await asked).dir).toBe(join(to, "fox"));
  await (await asked).edit({ type: "rename", title: "Moved" });
  expect([await titleIn(join(folder, "old"), "fox"), await titleIn(to, "fox")]).toEqual(["Foxfire", "Moved"]);

  const back = await moveGames(deps, join(folder, "old"));
  expect(back).toEqual({ ok: false, error: expect.stringContaining("holds an older copy of Moved.") });
  expect(root).toBe(to); // where the later work is
});

test("games move while another app builds one, but not one that a chat builds", async () => {
  const to = join(folder, "new");
  const fox = await deps.sessions.session("fox");
  fox.build = { ...fox.build, state: "building" };
  const reply = new Reply({ projectId: "fox", threadId: "main" }, { streamId: "", tell() {} });
  await deps.replies.add(reply);
  const error = "fox is being built in the chat. Stop the chat's reply first.";
  expect(await moveGames(deps, to)).toEqual({ ok: false, error });
  reply.end({ type: "end" });
  await reply.over;
  expect(await moveGames(deps, to)).toMatchObject({ ok: true, moved: 2 });
});

test("a disk that fills up leaves every game where it was, and the next try starts afresh", async () => {
  const to = join(folder, "new");
  await game(to, ".owl.part", "half a copy of a killed studio's");
  fault.copying = /owl$/;
  expect(await moveGames(deps, to)).toEqual({
    ok: false,
    error: "The disk is full. Nothing was moved: your games are still where they were.",
  });
  expect([root, await readdir(to)]).toEqual([join(folder, "old"), []]);
  fault.copying = null;
  expect(await moveGames(deps, to)).toMatchObject({ ok: true, moved: 2 });
  expect(await titleIn(to, "owl")).toBe("owl");
});

test("games move on Windows while a virus scanner still reads the copies", async () => {
  fault.moving = 5;
  vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  expect(await moveGames(deps, join(folder, "new"))).toMatchObject({ ok: true, moved: 2 });
  vi.restoreAllMocks();
});

test("a game that lies elsewhere, with only a link to it here, is copied whole", async () => {
  await game(folder, "elsewhere", "Elk");
  await symlink(join("..", "elsewhere"), join(root, "elk"), "dir");
  const to = join(folder, "new", "games");
  expect(await moveGames(deps, to)).toMatchObject({ ok: true, moved: 3 });
  await rm(join(folder, "elsewhere"), { recursive: true });
  expect(await titleIn(to, "elk")).toBe("Elk");
});

test("a copy of a game's folder that still needs another name moves along", async () => {
  await game(root, "fox (copy)", "Fox");
  const to = join(folder, "new");
  expect(await moveGames(deps, to)).toMatchObject({ ok: true, moved: 3 });
  expect(await titleIn(to, "fox (copy)")).toBe("Fox");
});

test("another game of the same name stays, and the one left out is named", async () => {
  const to = join(folder, "new");
  await game(to, "owl", "Another owl");
  expect(await moveGames(deps, to)).toMatchObject({ moved: 1, skipped: ["owl"], skippedTitles: ["owl"] });
  expect(await titleIn(to, "owl")).toBe("Another owl");
});

test("what can't or mustn't be moved is refused before anything closes", async () => {
  const session = await deps.sessions.session("fox");
  const refusal = async (to: string) => (await moveGames(deps, to)) as { error?: string };
  expect((await refusal(root)).error).toBe("That's the folder they're in already.");
  expect((await refusal(join(root, "inside"))).error).toBe("Pick a folder outside the one they're in now.");
  expect((await refusal(join(tmpdir(), "games"))).error).toContain("a temporary folder too");
  session.generating.add("cover");
  expect((await refusal(join(folder, "new"))).error).toBe("fox is having art made. Try again once that's done.");
  session.generating.delete("cover");
  unsaved = ["fox: The disk is full."];
  expect((await refusal(join(folder, "new"))).error).toContain("fox: The disk is full.");
  expect([deps.games.window, await deps.sessions.find("fox")]).toEqual(["fox", session]);

  unsaved = []; // as from a page that hangs
  const lost = { id: "fox", title: "Fox", reason: "The disk doesn't answer." };
  vi.spyOn(deps.sessions, "unsaved").mockResolvedValueOnce([lost]);
  expect((await refusal(join(folder, "new"))).error).toContain("The disk doesn't answer.");
  expect([root, await deps.sessions.find("fox")]).toEqual([join(folder, "old"), session]);
});

test.each([
  [tmpdir(), true],
  [join(here, "TMP", "games"), true],
  [join(here, "templates"), false],
])("%s is a temporary folder: %s", async (folder, isOne) => expect(await isTempFolder(folder)).toBe(isOne));
