import { spawn } from "node:child_process";
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import {
  mkdir,
  mkdtemp,
  rename as moveFolder,
  readdir,
  readFile,
  rm,
  symlink,
  utimes,
  writeFile,
} from "node:fs/promises";
import { hostname, tmpdir } from "node:os";
import { basename, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Edit } from "../../shared/edits/edit.ts";
import { smallGame } from "../../shared/edits/testing/small-game.ts";
import type { ProjectState } from "../../shared/games.ts";
import type { EditOrigin } from "../../shared/history.ts";
import { conversationIn } from "../chats/conversation.ts";
import { dataPath } from "../games/game-folder.ts";
import { ProjectStore } from "../games/project-store.ts";
import { disk } from "../games/testing/failing-disk.ts";
import { OpenSessions } from "./open-sessions.ts";

vi.mock("node:fs/promises", async (real) =>
  (await import("../games/testing/failing-disk.ts")).withFaults(await real<typeof import("node:fs/promises")>()),
);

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
  vi.useRealTimers();
  Object.assign(disk, { full: null, held: null });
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

const rename = (title: string): Edit => ({ type: "rename", title });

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
  expect(await session.applyEdits([rename("A"), { type: "?" } as never, rename("B")], APP)).toMatchObject({
    ok: false,
  });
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
  const steps = () => session.changes.list().map(({ author, items }) => [author.kind, items.map(({ label }) => label)]);
  await expect.poll(steps).toEqual([
    ["user", ["Concept section · World"]],
    ["mcp", ["Title", "Object · Later"]],
  ]);
});

test("an undo that waits for its turn leaves alone what is changed until then", async () => {
  const session = await sessions.session("light");
  const describe = (description: string): Edit => ({ type: "node.update", id: "n_vial", patch: { description } });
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

test("the state says what isn't saved until it is, and quitting can ask about it", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const session = await sessions.session("light");
  disk.full = /design\.json/;
  expect(await session.edit(rename("Dusk"))).toMatchObject({ ok: true });
  expect(session.state().notSaved).toBe("The disk is full.");
  expect(await sessions.unsaved()).toEqual([{ id: "light", title: "Dusk", reason: "The disk is full." }]);
  expect((await stored("light")).title).toBe("Last Light");
  expect((await stored("light", "history/index.json").catch(() => null))?.changesets).toBeUndefined();

  disk.full = null;
  await vi.advanceTimersByTimeAsync(5000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(pushed.at(-1)?.notSaved).toBeNull());
  expect((await stored("light")).title).toBe("Dusk");
  expect(await sessions.unsaved()).toEqual([]);

  disk.held = /design\.json/;
  await session.edit(rename("Dawn"));
  expect(session.state().notSaved).toMatch(/^Another program has .*design\.json open\.$/);
  disk.held = null;
  await sessions.close("light");
  expect((await stored("light")).title).toBe("Dawn");
});

test("an edit that couldn't be saved says so, also while a later one is being saved", async () => {
  const session = await sessions.session("light");
  let later: Promise<unknown> | undefined;
  disk.full = {
    test(path: string) {
      if (later || !path.includes("design.json")) return false;
      later = session.edit(rename("Night"));
      return true;
    },
  } as RegExp;
  await session.edit(rename("Dusk"));
  expect(session.notSaved).toBe("The disk is full.");
  await later;
  expect([session.notSaved, (await stored("light")).title]).toEqual([null, "Night"]);
});

test("what was said counts as unsaved until the disk has it, and is saved when the game closes", async () => {
  const session = await sessions.session("light");
  const conversation = await conversationIn(session.threads, "main");
  disk.full = /threads/;
  await conversation.begin([{ id: "m1", role: "user", parts: [{ type: "text", text: "Make it darker." }] }]);
  await expect(conversation.end()).rejects.toThrow("ENOSPC");
  expect(await sessions.unsaved()).toMatchObject([{ id: "light", reason: "The disk is full." }]);
  disk.full = null;
  await sessions.close("light");
  expect(await stored("light", "threads/main.json")).toMatchObject([{ id: "m1" }]);
});

test("what another program writes into the game counts, as a step that can be undone", async () => {
  const session = await sessions.session("light");
  await session.edit({ type: "node.add", node: { name: "Door" } });
  const restored = { ...smallGame, title: "From the backup" };
  await game("light", restored);
  expect((await sessions.refreshed("light")).design.title).toBe("From the backup");
  await session.unsaved(); // until then it would count as written at the same time
  await game("light", { ...restored, title: "Another backup" });
  await session.edit({ type: "node.add", node: { name: "Lamp" } });
  expect(await stored("light")).toMatchObject({
    title: "Another backup",
    board: { length: smallGame.board.length + 1 },
  });

  const steps = session.changes.list();
  expect(steps[1]?.author).toEqual({ kind: "system", reason: "Changed outside Plumora Engine" });
  for (const { id } of steps.slice(0, 3)) expect(await session.changes.undo(id)).toMatchObject({ ok: true });
  expect(session.design.board.map(({ name }) => name)).toContain("Door");
  expect(session.design.title).toBe("Last Light");
});

test("a game that a newer studio has changed meanwhile is left to it", async () => {
  const session = await sessions.session("light");
  await session.edit(rename("Dusk"));
  await game("light", { ...smallGame, schemaRev: 9, weather: "rain" });
  expect(await session.edit(rename("Night"))).toMatchObject({ ok: false });
  expect((await sessions.refreshed("light")).readOnly).toBe(true);
  expect((await stored("light")).weather).toBe("rain");
});

test("what is being saved beside the design stays when another computer's file comes in between", async () => {
  const session = await sessions.session("light");
  await session.saveFile({ codeChanged: true });
  const path = dataPath(session.dir, "project.json");
  const theirs = JSON.stringify({ ...(await stored("light", "project.json")), costUsd: 2 });
  let opened = 0;
  disk.full = {
    test(written: string) {
      if (written.includes("project.json") && ++opened === 2) writeFileSync(path, theirs);
      return false;
    },
  } as RegExp;
  const first = session.saveFile({ codeChanged: true });
  await vi.waitFor(() => expect(opened).toBe(1), { interval: 1 });
  await Promise.all([first, session.saveFile({ archived: true })]);
  expect(await stored("light", "project.json")).toMatchObject({ costUsd: 2, archived: true });
});

test("what another program writes while something is unsaved, or what can't be read, is kept beside the game", async () => {
  const session = await sessions.session("light");
  disk.full = /design\.json/;
  await session.edit(rename("Dusk"));
  disk.full = null;
  await game("light", { ...smallGame, title: "From the backup" });
  expect(await session.unsaved()).toBeNull(); // nobody hears of the copy yet
  const { warnings } = (await session.edit(rename("Night"))) as { warnings?: string[] };
  expect(warnings?.[0]).toContain("design.from-outside.json");
  expect([(await stored("light")).title, (await stored("light", "design.from-outside.json")).title]).toEqual([
    "Night",
    "From the backup",
  ]);

  await writeFile(dataPath(session.dir, "design.json"), "{");
  await session.edit(rename("Dawn"));
  expect(await readFile(dataPath(session.dir, "design.from-outside-2.json"), "utf8")).toBe("{");
});

test("a game that is open in another studio can't be opened or deleted, until that one is gone", async () => {
  const mark = dataPath(join(root, "light"), "open.json");
  const other = spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"]);
  await writeFile(mark, JSON.stringify({ pid: other.pid, host: hostname() }));
  await expect(sessions.session("light")).rejects.toThrow("This game is open in another Plumora Engine.");
  await expect(sessions.whileDeleting("light", async () => {})).rejects.toThrow("open in another Plumora Engine");
  other.kill("SIGKILL");
  await once(other, "exit");
  await sessions.session("light");
  await sessions.close("light");

  const minutesAgo = (count: number) => new Date(Date.now() - count * 60_000).toISOString();
  await writeFile(mark, JSON.stringify({ pid: 1, host: "another" }));
  await expect(sessions.session("light")).rejects.toThrow('on the computer "another"');
  await writeFile(mark, JSON.stringify({ pid: 1, host: "another", at: minutesAgo(4) }));
  await utimes(mark, 0, 0); // as a cloud drive leaves it
  await expect(sessions.session("light")).rejects.toThrow('on the computer "another"');
  await writeFile(mark, JSON.stringify({ pid: 1, host: "another", at: minutesAgo(6) }));
  await utimes(mark, 0, 0);
  await sessions.session("light");
  await sessions.close("light");
  expect(await readdir(dataPath(join(root, "light")))).not.toContain("open.json");

  // After a power cut, another program can have the studio's old number.
  await writeFile(mark, JSON.stringify({ pid: process.ppid, host: hostname(), at: minutesAgo(2) }));
  await utimes(mark, new Date(), new Date(minutesAgo(2)));
  await sessions.session("light");
});

test("a game with a link to the user's other files isn't opened, and nothing is written over them", async () => {
  const [other, threads] = [join(root, "thesis.json"), dataPath(join(root, "light"), "threads")];
  await writeFile(other, "{}");
  await mkdir(threads);
  await symlink(other, join(threads, "index.json"));
  await expect(sessions.session("light")).rejects.toThrow(`${join("threads", "index.json")} is a link that leads out`);
  await rm(join(threads, "index.json"));
  await mkdir(join(root, "light", "art"));
  await symlink(join("..", "art"), dataPath(join(root, "light"), "images"));
  await symlink(other, join(root, "light", "art", "a.png")); // two in a row
  await expect(sessions.session("light")).rejects.toThrow(`${join("art", "a.png")} is a link that leads out`);
  await rm(join(root, "light", "art", "a.png"));
  await symlink("ann@desk.4711", join(threads, ".#index.json")); // some editors leave such a link beside an open file
  await writeFile(join(threads, "kept.json"), "{}");
  await symlink("kept.json", join(threads, "index.json"));
  await (await sessions.session("light")).threads.list();
  expect(await readFile(other, "utf8")).toBe("{}");
});

test("links out of an open game lead nowhere, wherever the studio writes", async () => {
  const [other, data] = [join(root, "..", `${basename(root)}-other`), dataPath(join(root, "light"))];
  await mkdir(join(other, "empty"), { recursive: true });
  await writeFile(join(other, "thesis.json"), "{}");
  const session = await sessions.session("light");
  await session.edit(rename("A"));
  await session.threads.list();
  for (const name of await readdir(data)) {
    await rm(join(data, name), { recursive: true });
    await symlink(join(other, name.endsWith(".json") ? "thesis.json" : "empty"), join(data, name));
  }
  await session.edit(rename("B")).catch(() => {});
  await session.threads.create("partner").catch(() => {});
  await sessions.closeAll().catch(() => {});
  expect(await readdir(other, { recursive: true })).toEqual(["empty", "thesis.json"]);
  expect(await readFile(join(other, "thesis.json"), "utf8")).toBe("{}");
  await rm(other, { recursive: true });
});

test("a game whose folder was deleted by hand is gone, and is there again once the folder is", async () => {
  const session = await sessions.session("light");
  await moveFolder(session.dir, join(root, "moved away"));
  await expect(sessions.refreshed("light")).rejects.toThrow("No game light: it was deleted, or never made.");
  await session.edit(rename("A"));
  expect(await readdir(root)).toEqual(["moved away"]);
  await moveFolder(join(root, "moved away"), session.dir);
  expect((await sessions.refreshed("light")).design.title).toBe("Last Light");
});

test("a game keeps what isn't saved yet while the drive that it is on is away", async () => {
  const session = await sessions.session("light");
  await moveFolder(session.dir, join(root, "away"));
  await session.edit(rename("Dusk"));
  expect(session.notSaved).not.toBeNull();
  expect(await sessions.refreshed("light")).toBe(session);
  await moveFolder(join(root, "away"), session.dir);
  expect(await sessions.refreshed("light")).toBe(session);
  await sessions.close("light");
  expect((await stored("light")).title).toBe("Dusk");
});

test("a game whose design is there and can't be found just now is no empty one", async () => {
  const design = dataPath(join(root, "light"), "design.json");
  await rm(design);
  await symlink("away", design); // as for a moment when its drive comes and goes
  await expect(sessions.session("light")).rejects.toThrow("is gone");
  await rm(design);
  expect((await sessions.session("light")).design.board).toEqual([]);
});

test("a game keeps an edit that comes just as its drive is found to be away", async () => {
  const session = await sessions.session("light");
  await moveFolder(session.dir, join(root, "away"));
  const unsaved = session.unsaved.bind(session);
  vi.spyOn(session, "unsaved").mockImplementationOnce(async () => {
    const reason = await unsaved();
    expect(await session.edit(rename("Dusk"))).toMatchObject({ ok: true });
    return reason;
  });
  expect(await sessions.refreshed("light")).toBe(session);
  await moveFolder(join(root, "away"), session.dir);
  await sessions.close("light");
  expect((await stored("light")).title).toBe("Dusk");
});

test("a game whose drive is away isn't closed by a deletion that can't be", async () => {
  const session = await sessions.session("light");
  await moveFolder(session.dir, join(root, "away"));
  await session.edit(rename("Dusk"));
  await expect(sessions.whileDeleting("light", () => rm(session.dir, { recursive: true }))).rejects.toThrow("ENOENT");
  expect(await sessions.session("light")).toBe(session);
  await moveFolder(join(root, "away"), session.dir);
  expect(await session.edit(rename("Night"))).toMatchObject({ ok: true });
  expect((await stored("light")).title).toBe("Night");
});

test("games open again, however they are closed, asked for and moved at once", async () => {
  const session = await sessions.session("light");
  await session.edit(rename("Dusk"));
  const moved: number[] = [];
  const move = (n: number) => sessions.whileClosed(async () => moved.push(n));
  const asked = [move(1), sessions.session("light"), move(2), sessions.close("light"), sessions.session("light")];
  await Promise.all(asked);
  expect(moved).toEqual([1, 2]);
  expect((await sessions.session("light")).design.title).toBe("Dusk");
});

test("a game that is deleted while the games move leaves no copy in the new place, and takes no other game along", async () => {
  let folder = root;
  const moving = new OpenSessions(new ProjectStore(() => folder), { onChange() {} });
  await moving.session("light");
  const done: string[] = [];
  const job =
    (what: string, to = folder) =>
    async () => {
      await wait(5);
      folder = to;
      done.push(what);
    };
  const deleting = moving.whileDeleting("light", job("deleted"));
  const moves = moving.whileClosed(job("moved", join(root, "there")));
  await expect(moving.session("light")).rejects.toThrow("No game light");
  const late = expect(moving.whileDeleting("light", job("deleted, but where?"))).rejects.toThrow(
    "another folder by now",
  );
  await Promise.all([deleting, moves, late]);
  expect(done).toEqual(["deleted", "moved"]);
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
  for (const key of ["n_vial:rig", "n_vial:rig:queued", "cover", "n_gone"]) session.generating.add(key);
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
