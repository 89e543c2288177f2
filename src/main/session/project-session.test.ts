import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { smallGame } from "../../shared/edits/testing/small-game.ts";
import type { ProjectState } from "../../shared/games.ts";
import type { EditOrigin } from "../../shared/history.ts";
import { dataPath } from "../games/project-file.ts";
import { ProjectStore } from "../games/project-store.ts";
import { OpenSessions } from "./open-sessions.ts";

const APP: EditOrigin = { author: { kind: "mcp", client: "Codex" } };

let root: string;
let pushed: ProjectState[];
let sessions: OpenSessions;
beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "session-"));
  pushed = [];
  sessions = new OpenSessions(new ProjectStore(() => root), { onChange: (state) => pushed.push(state) });
  await game("light", smallGame);
});
afterEach(async () => {
  await sessions.closeAll();
  await rm(root, { recursive: true });
});

async function game(id: string, design: unknown): Promise<void> {
  await mkdir(dataPath(join(root, id)), { recursive: true });
  await writeFile(dataPath(join(root, id), "design.json"), JSON.stringify(design));
}

async function stored(id: string, name = "design.json") {
  return JSON.parse(await readFile(dataPath(join(root, id), name), "utf8"));
}

const rename = (title: string) => ({ type: "rename", title });

test("edits made at once apply in turn, are on the disk when answered, and reach the window as one push", async () => {
  const session = await sessions.session("light");
  const add = (name: string) => session.edit({ type: "node.add", node: { name } });
  const results = await Promise.all([add("Door"), add("Door"), session.edit(rename("Dusk"), APP)]);
  expect(results.map(({ ok }) => ok)).toEqual([true, true, true]);
  const design = await stored("light");
  expect(design.title).toBe("Dusk");
  expect(design.board.slice(3).map((node: { key: string }) => node.key)).toEqual(["door", "door_2"]);
  expect(design).toEqual(session.design);

  pushed.length = 0;
  await session.edit(rename("Night"));
  await wait(10);
  expect(pushed.map((state) => state.design.title)).toEqual(["Night"]);
  expect(pushed[0]?.history[0]).toMatchObject({ author: { kind: "user" }, items: 1 });
});

test("a refused edit changes nothing; neither does a step of which one edit is refused", async () => {
  const session = await sessions.session("light");
  const before = session.design;
  expect(await session.edit({ type: "node.update", id: "n_none", patch: {} })).toMatchObject({ ok: false });
  expect(await session.applyEdits([rename("A"), { type: "?" }, rename("B")], APP)).toMatchObject({ ok: false });
  expect(await session.applyEdits([], APP)).toMatchObject({ ok: true });
  expect(session.design).toBe(before);
  expect(session.changes.list()).toEqual([]);
  await wait(10);
  expect(pushed).toEqual([]);
});

test("an edit without an author is by whoever started the work, also through timers and other edits", async () => {
  const session = await sessions.session("light");
  await session.runAs(APP, async () => {
    await wait(1);
    await session.edit(rename("By the app"));
    setTimeout(() => void session.edit({ type: "node.add", node: { name: "Later" } }), 5);
  });
  await session.edit({ type: "section.remove", id: "s_world" });
  await wait(30);
  const steps = session.changes.list().map(({ author, items }) => [author.kind, items.map(({ label }) => label)]);
  expect(steps).toEqual([
    ["user", ["Concept section · World"]],
    ["mcp", ["Title", "Object · Later"]],
  ]);
});

test("an undo that waits for its turn leaves alone what is changed until then", async () => {
  const session = await sessions.session("light");
  const describe = (description: string) => ({ type: "node.update", id: "n_vial", patch: { description } });
  await session.edit(describe("AI"), APP);
  const [step] = session.changes.list();
  let free = () => {};
  const working = session.exclusive(() => new Promise<void>((done) => (free = done)));
  const edited = session.edit(describe("User"));
  const undone = session.changes.undo(step?.id ?? "");
  await wait(20);
  free();
  await Promise.all([working, edited]);
  expect(await undone).toMatchObject({ ok: false, conflicts: ["node:n_vial"] });
  expect(session.design.board.find(({ id }) => id === "n_vial")?.description).toBe("User");
});

test("a change that can't be saved stands, says so, and is saved as soon as it can be, or at closing", async () => {
  const unsaved = { ok: true, warnings: [expect.stringContaining("isn't saved yet")] };
  const block = dataPath(join(root, "light"), "design.json.tmp");
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    const session = await sessions.session("light");
    await mkdir(block);
    expect(await session.edit(rename("Dusk"))).toMatchObject(unsaved);
    expect((await stored("light")).title).toBe("Last Light");
    await rm(block, { recursive: true });
    await vi.advanceTimersByTimeAsync(5000);
    vi.useRealTimers();
    await vi.waitFor(async () => expect((await stored("light")).title).toBe("Dusk"));

    await mkdir(block);
    const [step] = session.changes.list();
    expect(await session.changes.undo(step?.id ?? "")).toMatchObject(unsaved);
    expect(await session.changes.redo(step?.id ?? "")).toMatchObject(unsaved);
    await rm(block, { recursive: true });
    await session.edit(rename("Night"));
    await mkdir(block);
    expect(await session.edit(rename("Dawn"))).toMatchObject(unsaved);
    await rm(block, { recursive: true });
    await sessions.close("light");
    expect((await stored("light")).title).toBe("Dawn");
  } finally {
    vi.useRealTimers();
  }
});

test("closing writes what was asked for before it and refuses what comes later", async () => {
  const session = await sessions.session("light");
  const early = session.edit(rename("Dusk"));
  const closing = sessions.close("light");
  const opened = sessions.session("light"); // must wait for the closing, or it would read an older design
  expect(await early).toMatchObject({ ok: true });
  await closing;
  const late = await session.edit(rename("Too late"));
  expect(late).toEqual({ ok: false, error: "This game was closed: open it again to change it." });
  expect((await opened).design.title).toBe("Dusk");
  expect((await opened).changes.list()).toMatchObject([{ open: false, items: [{ summary: "Last Light → Dusk" }] }]);
});

test("a game of a newer studio can be read but not changed", async () => {
  await game("newer", { ...smallGame, schemaRev: 9, weather: "rain" });
  const before = await readdir(dataPath(join(root, "newer")));
  const session = await sessions.session("newer");
  expect(await session.edit(rename("A"))).toEqual({ ok: false, error: expect.stringContaining("open read-only") });
  expect(await readdir(dataPath(session.dir))).toEqual(before);
  await session.saveFile({ touch: false, archived: true });
  session.addCost(1);
  await sessions.close("newer");
  expect(await stored("newer", "project.json")).toMatchObject({ archived: true, costUsd: 1 });
  expect((await stored("newer")).weather).toBe("rain");
});

test("a deleted game isn't brought back by late work", async () => {
  const session = await sessions.session("light");
  session.generating.add("cover");
  await session.threads.list();
  await sessions.whileDeleting("light", async () => {
    await expect(sessions.session("light")).rejects.toThrow("No game light: it was deleted, or never made.");
    await rm(session.dir, { recursive: true });
  });
  expect(await session.edit(rename("A"))).toEqual({ ok: false, error: "This game was deleted: it's in the Trash." });
  session.addCost(1);
  await session.saveFile();
  session.generating.delete("cover");
  await expect(session.threads.save("main", [])).rejects.toThrow("This game was closed");
  await wait(10);
  expect(await readdir(root)).toEqual([]);
});

test("costs add up and are saved without counting as a change of the game", async () => {
  const session = await sessions.session("light");
  await session.edit(rename("Dusk"));
  const { updatedAt } = await stored("light", "project.json");
  for (const usd of [0.25, 0.5, -1, Number.NaN]) session.addCost(usd);
  await sessions.close("light");
  expect(await stored("light", "project.json")).toMatchObject({ costUsd: 0.75, updatedAt });
});

test("the jobs that a studio was closed in the middle of are named when the game is opened again", async () => {
  const session = await sessions.session("light");
  for (const key of ["n_vial:rig", "cover", "n_gone"]) session.generating.add(key);
  session.generating.delete("cover");
  session.generating.add("cover");
  await sessions.close("light");
  const again = await sessions.session("light");
  expect(again.interrupted.map(({ name }) => name)).toEqual(["Red Vial", "n_gone", "the cover"]);
  expect(await stored("light", "jobs.json")).toEqual([]);
});

test("calls that open a game at once share one session; a failed opening doesn't stay", async () => {
  const [a, b] = await Promise.all([sessions.session("light"), sessions.session("light")]);
  expect(a).toBe(b);
  await game("broken", "not a design");
  await expect(sessions.session("broken")).rejects.toThrow("can't be read");
  await game("broken", smallGame);
  expect((await sessions.session("broken")).design.title).toBe("Last Light");
  await expect(sessions.session("none")).rejects.toThrow("No game none: it was deleted, or never made.");
  await expect(sessions.session("../light")).rejects.toThrow("invalid project id");
});
