import { readdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Edit } from "../../shared/edits/edit.ts";
import type { EditOrigin } from "../../shared/history.ts";
import { asLive, encode, LiveMemory } from "../../shared/wire/message.ts";
import { disk } from "../games/testing/failing-disk.ts";
import { AI, OpenGame, put, remove, USER } from "./testing/open-game.ts";

vi.mock("node:fs/promises", async (real) =>
  (await import("../games/testing/failing-disk.ts")).withFaults(await real<typeof import("node:fs/promises")>()),
);

let game: OpenGame;
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"] });
  game = await OpenGame.create(put("a"), put("b"), put("c"));
});
afterEach(async () => {
  vi.useRealTimers();
  await game.delete();
});

const changed = (id: string, description: string) => put(id, { description });
const newest = (count: number) => game.changes.list(count).map(({ title, open }) => `${title}${open ? "…" : ""}`);

test("the user's edits of one thing are one step, an AI's edits are one while it works", () => {
  game.edit(AI, put("old"));
  game.changes.closeAll();
  const first = game.edit(USER, changed("a", "1"));
  const ai = game.edit(AI, changed("b", "1")); // elsewhere, so the user's step goes on
  expect(game.edit(USER, changed("a", "2"))).toBe(first);
  expect(game.edit(USER, changed("c", "1"))).not.toBe(first);
  vi.advanceTimersByTime(100_000);
  expect(newest(3)).toEqual(["Changed c", "Claude: changed b…", "Changed a"]);

  expect(game.edit(AI, put("d"), remove("old"))).toBe(ai);
  vi.advanceTimersByTime(121_000);
  expect(newest(2)).toEqual(["Changed c", "Claude: changed b, removed old, added d"]);
  expect(game.edit(AI, changed("b", "2"))).not.toBe(ai);
  game.changes.closeMcpWindows();
  expect(newest(1)).toEqual(["Claude: changed b"]);
});

test("the window is sent what an AI has changed once, and not with all that it changes next", () => {
  const memory = new LiveMemory();
  const sent = () => {
    return encode({ kind: "push", channel: "", value: asLive("game", game.changes.state()) }, memory).join();
  };
  game.edit(AI, changed("a", "1"));
  expect(sent()).toContain("node:a");
  game.edit(AI, changed("b", "1"));
  expect(sent()).toMatch(/^(?!.*node:a).*node:b/);
});

test("who works on one thing without a pause takes it back bit by bit", async () => {
  for (let second = 0; second < 25; second += 2) {
    game.edit(USER, changed("a", `${second}`));
    vi.advanceTimersByTime(2000);
  }
  await game.changes.undo(game.changes.list(1)[0]?.id ?? "");
  expect(game.design.board[0]?.description).toBe("18");
});

test("an agent's turn ends when it says so, and what it set off is a step of its own", () => {
  const turn: EditOrigin = { author: { kind: "agent", agent: "partner", threadId: "main" }, turn: 3, title: "Doors" };
  const named = game.edit(turn, changed("a", "1"));
  expect(game.changes.checkpoint(turn, "  Old doors ")).toEqual({ changesetId: named });
  expect(game.changes.checkpoint(turn, "Again")).toEqual({ changesetId: undefined });
  const second = game.edit(turn, changed("a", "2"));
  vi.advanceTimersByTime(3_600_000);
  expect(game.changes.closeFor(turn)).toEqual({ changesetId: second });

  game.edit(turn, changed("a", "3"));
  expect(newest(3)).toEqual(["Doors (continued)…", "Doors", "Old doors"]);
  vi.advanceTimersByTime(3000);
  expect(newest(1)).toEqual(["Doors (continued)"]);
  expect(game.changes.turnChangesets(turn)).toEqual([named, second]);
});

test("what was written or drawn just before its removal comes back with it", async () => {
  for (const author of [USER, AI]) {
    game.edit(author, changed("a", "just written"));
    const removal = game.edit(author, remove("a"));
    await game.changes.undo(removal);
    expect(game.design.board[0]?.description).toBe("just written");
  }
});

test("a picture that comes back to the moodboard leaves the others where they were just put", async () => {
  const image = { id: "img_a", prompt: "", source: "uploaded", createdAt: "2026-01-01" } as const;
  const pin = (id: string, x: number): Edit => ({ type: "mood.pin", pins: [{ id, image, x, y: 0, w: 200, note: "" }] });
  game.edit(USER, pin("pin_a", 0), pin("pin_b", 0));
  game.edit(USER, pin("pin_b", 70));
  await game.changes.undo(game.edit(USER, { type: "mood.unpin", ids: ["pin_a"] }));
  expect(game.design.style.moodboard.map(({ id, x }) => [id, x])).toEqual([
    ["pin_a", 0],
    ["pin_b", 70],
  ]);
});

test("edits that cancel out leave no step, an edit that changes nothing opens none", () => {
  game.edit(AI, changed("a", "1"));
  game.edit(AI, changed("a", ""));
  expect(game.changes.state().history.map(({ title }) => title)).toEqual(["start"]);
  expect(game.edit(USER, changed("a", ""))).toBe("");
  game.changes.closeAll();
  expect(newest(9)).toEqual(["start"]);
});

test("art that the studio cuts anew is no step and in the way of none, also after a crash", async () => {
  const cut: EditOrigin = { ...USER, isRecut: true };
  const [small, large] = [{ cells: 1 }, { cells: 2 }]; // stand for what the cutting sets
  game.edit(AI, put("a", small));
  const first = game.edit(USER, put("a", { ...small, description: "1" }));
  game.changes.closeAll();
  const known = newest(9);
  game.edit(cut, put("a", { ...large, description: "1" }));
  game.edit(USER, put("a", { ...large, description: "2" }));
  game.edit(cut, put("a", { ...small, description: "2" }));
  game.edit(USER, put("a", { ...small, description: "1" }));
  game.edit(cut, put("a", { ...large, description: "1" }));
  game.changes.closeAll();
  expect(newest(9)).toEqual(known);

  await game.changes.settled();
  await game.reopen();
  expect(await game.changes.undo(first)).toMatchObject({ ok: true, conflicts: [] });
  game.edit(cut, put("a", large));
  expect(await game.changes.redo(first)).toMatchObject({ ok: true, conflicts: [] });
  expect(game.design.board[0]?.description).toBe("1");

  const kept = game.edit(AI, put("b", small));
  game.changes.keep(kept);
  game.edit({ ...AI, isRecut: true }, put("b", large));
  expect(game.changes.get(kept)?.items).toMatchObject([{ review: "kept" }]);
});

test("undo of an author's step never takes back what another did in between", async () => {
  game.edit(AI, changed("a", "AI"));
  game.edit(USER, changed("a", "user"));
  const later = game.edit(AI, changed("a", "AI again"));
  expect(game.changes.get(later)?.items[0]?.overwroteUser).toBe(true);
  await game.changes.undo(later);
  expect(game.design.board[0]?.description).toBe("user");
});

test("what the user kept is where a later change of it starts", async () => {
  const id = game.edit(AI, changed("a", "kept"), changed("b", "pending"));
  game.changes.keep(id, ["node:a"]);
  expect(game.changes.state().pendingKeys).toEqual(["node:b"]);
  expect(game.edit(AI, changed("a", "more"))).toBe(id);
  expect(game.changes.state().pendingKeys).toEqual(["node:a", "node:b"]);
  await game.changes.undo(id);
  expect(game.design.board.map(({ description }) => description)).toEqual(["kept", "", ""]);
});

test("undoing what an AI went on to do leaves the sizes and the order that the user had kept", async () => {
  await game.apply([{ type: "style.set", preset: "painted", camera: "side" }], {
    author: { kind: "system", reason: "x" },
  });
  const first = game.edit(AI, put("a", { size: 130 }), put("b", {}, 0));
  game.changes.keep(first);
  const kept = game.design;
  const ids = [game.edit(AI, { type: "style.set", preset: "pixel-16" }), game.edit(AI, put("c", {}, 0))];
  expect(await game.changes.undoReply([first, ...ids])).toMatchObject({ ok: true, conflicts: [] });
  expect(game.design).toEqual(kept);
});

test("the oldest steps go when there are too many, but none that waits for review nor the newest 40", async () => {
  const pending = game.edit(AI, changed("b", "pending"));
  game.changes.closeAll();
  const oldest = game.changes.list(400).at(-1)?.id as string;
  for (let n = 0; n < 400; n++) {
    vi.advanceTimersByTime(1); // of a thousand ids made in one millisecond, two can be the same
    game.edit({ author: { kind: "system", reason: "x" }, batch: `${n}` }, changed("a", `${n}`));
  }
  game.changes.closeAll();
  await game.changes.flush();
  expect(game.changes.list(1000)).toHaveLength(400);
  expect(game.changes.get(oldest)).toBeUndefined();
  expect(game.changes.get(pending)).toBeDefined();
  expect(await readdir(join(game.folder, "snap"))).toHaveLength(400);

  const index = join(game.folder, "index.json");
  const stored = JSON.parse(await readFile(index, "utf8"));
  await writeFile(index, JSON.stringify({ ...stored, sizes: { [game.changes.list(1)[0]?.id as string]: 1e9 } }));
  await game.reopen();
  game.edit(USER, changed("a", "last"));
  game.changes.closeAll();
  expect(game.changes.list(1000)).toHaveLength(41);

  for (let n = 0; n < 500; n++) {
    vi.advanceTimersByTime(1);
    game.edit({ author: { kind: "mcp", client: `${n}` } }, changed("a", `${n}`));
  }
  game.changes.closeAll();
  expect(game.changes.list(1000)).toHaveLength(400);
  expect(game.changes.state().review[0]?.author).toEqual({ kind: "mcp", client: "499" });
});

test("undos and redos push neither the user's steps out of a full history, nor what the next redo needs", async () => {
  const steps = Array.from({ length: 399 }, (_, n) => {
    vi.advanceTimersByTime(1);
    const id = game.edit(USER, changed("a", `${n}`));
    game.changes.closeAll();
    return id;
  });
  const [last, ...before] = steps.slice(-3).toReversed();
  for (const id of [last, ...before]) await game.changes.undo(id as string);
  for (let n = 0; n < 400; n++) {
    vi.advanceTimersByTime(1);
    game.edit({ author: { kind: "system", reason: "redo" }, batch: `${n}` }, changed("b", `${n}`));
  }
  game.changes.closeAll();
  expect(game.changes.order(steps)).toEqual(steps);
  expect(game.changes.list(1000).flatMap(({ undoOf }) => undoOf ?? [])).toEqual([...before.toReversed(), last]);
  expect(game.changes.list(1000)).toHaveLength(800);
});

test("after a crash every step reads, can be undone, and none is open", async () => {
  const id = game.edit(AI, changed("a", "1"));
  await game.changes.settled();
  game.edit(AI, changed("a", "2"));
  await game.changes.settled(); // the index knows of it, the values wait for a quiet moment
  await game.reopen();
  expect(game.changes.get(id)).toMatchObject({ open: false, title: "Claude: changed a" });
  expect(await game.changes.undo(id)).toEqual({ ok: true, conflicts: [], warnings: [] });
  expect(game.design.board[0]?.description).toBe("");
  expect(await game.changes.redo(id)).toEqual({ ok: true, conflicts: [] });
  expect(game.design.board[0]?.description).toBe("2");

  await rm(join(game.folder, "snap", `${id}.json`));
  await game.reopen();
  expect(game.changes.state().history.find((info) => info.id === id)?.lost).toBe(true);
});

test("a history that was only looked at isn't written: it would win over a newer one that a sync program brings", async () => {
  game.edit(USER, changed("a", "1"));
  await game.changes.close();
  await game.reopen();
  const index = join(game.folder, "index.json");
  await writeFile(index, `${await readFile(index, "utf8")}\n`);
  await game.changes.flush();
  await game.changes.close();
  expect(await readFile(index, "utf8")).toMatch(/\n$/);
});

test("values that a sync program brings before the step that they belong to outlive an edit", async () => {
  await game.changes.flush();
  const index = join(game.folder, "index.json");
  const older = await readFile(index);
  const id = game.edit(USER, changed("a", "1"));
  await game.changes.close();
  const newer = await readFile(index);
  await writeFile(index, older);
  await game.reopen();
  game.edit(USER, changed("b", "1"));
  await game.changes.close();
  await writeFile(index, newer);
  await game.reopen();
  expect((await game.changes.detail(id, "node:a")).before).toMatchObject({ description: "" });
});

test("the newest values are written when it is quiet, also those that changed while others were written", async () => {
  const id = game.edit(AI, changed("a", "1"));
  game.edit(AI, changed("a", "2"));
  const saved = async () => JSON.parse(await readFile(join(game.folder, "snap", `${id}.json`), "utf8")).after["node:a"];
  await game.changes.settled();
  game.edit(AI, changed("a", "3"));
  await game.changes.settled();
  expect((await saved()).description).toBe("2");
  vi.advanceTimersByTime(3000);
  await game.changes.settled();
  expect((await saved()).description).toBe("3");

  game.edit(AI, changed("a", "4"));
  const flushed = game.changes.flush();
  game.edit(AI, changed("a", "5"));
  game.changes.closeAll();
  await Promise.all([flushed, game.changes.flush()]);
  expect((await saved()).description).toBe("5");
  expect(await game.changes.detail(id, "node:a")).toMatchObject({
    before: { description: "" },
    after: { description: "5" },
  });
});

test("a damaged index is kept, ids that could name other files are not used", async () => {
  const index = join(game.folder, "index.json");
  await writeFile(index, "{");
  await game.reopen();
  game.edit(USER, changed("a", "1"));
  await game.changes.settled();
  expect(await readFile(join(game.folder, "index.damaged.json"), "utf8")).toBe("{");

  const stored = JSON.parse(await readFile(index, "utf8"));
  stored.changesets[0].id = "../../../design";
  await writeFile(index, JSON.stringify(stored));
  await game.reopen();
  expect(game.changes.list()).toEqual([]);
  expect(await game.changes.detail("../index", "x")).toEqual({ before: null, after: null });
});

test("entries that are none are left out, and the index is kept as it was", async () => {
  game.edit(USER, changed("a", "1"));
  await game.changes.settled();
  const index = join(game.folder, "index.json");
  const stored = JSON.parse(await readFile(index, "utf8"));
  const [first] = stored.changesets;
  stored.changesets.push(null, { ...first, id: "cs_1", items: [null] }, { ...first, id: "cs_2", author: "me" });
  const text = JSON.stringify(stored);
  await writeFile(index, text);
  await game.reopen();
  expect(newest(9)).toEqual(["Changed a", "start"]);
  game.edit(AI, changed("a", "2"));
  await game.changes.settled();
  expect(await readFile(join(game.folder, "index.damaged.json"), "utf8")).toBe(text);
});

test("the history never tells of a change before the design has it", async () => {
  let written = () => {};
  game.designWritten = new Promise((done) => (written = done));
  const id = game.edit(USER, changed("a", "1"));
  const index = () => readFile(join(game.folder, "index.json"), "utf8");
  const values = join(game.folder, "snap", `${id}.json`);
  await vi.waitFor(() => readFile(values)); // what an undo needs can be there before
  expect(await index()).not.toContain(id);
  vi.setSystemTime(Date.now() + 30 * 24 * 3_600_000);
  await game.reopen(); // as long after a crash at this moment
  written();
  game.edit(AI, changed("b", "1"));
  await game.changes.settled();
  expect(await readdir(join(game.folder, "snap"))).not.toContain(`${id}.json`);
});

test("nothing is written for a read-only game, nor once the game is closed", async () => {
  await game.changes.flush();
  const index = () => readFile(join(game.folder, "index.json"), "utf8");
  const before = JSON.stringify({ version: 2, steps: "of a newer studio" });
  await writeFile(join(game.folder, "index.json"), before);
  await game.reopen({ readOnly: true });
  await game.changes.close();
  expect(await index()).toBe(before);

  await game.reopen();
  const id = game.edit(AI, changed("a", "1"));
  await game.changes.close();
  const closed = await index();
  game.changes.keep(id);
  await game.changes.flush();
  expect(await index()).toBe(closed);
});

test("a failed write is told and tried again; a deleted game's folder isn't brought back", async () => {
  disk.full = /index\.json/;
  game.edit(USER, changed("a", "1"));
  await expect(game.changes.settled()).rejects.toThrow();
  disk.full = null;
  await game.changes.settled();
  await game.reopen();
  expect(newest(1)).toEqual(["Changed a"]);

  await rm(dirname(game.folder), { recursive: true });
  game.edit(USER, changed("b", "1"));
  await game.changes.flush();
  expect(await readdir(dirname(dirname(game.folder)))).toEqual([]);
});
