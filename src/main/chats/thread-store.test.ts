import { mkdir, mkdtemp, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ChatMessage } from "../../shared/chats.ts";
import { disk } from "../games/testing/failing-disk.ts";
import { ThreadStore } from "./thread-store.ts";

vi.mock("node:fs/promises", async (real) =>
  (await import("../games/testing/failing-disk.ts")).withFaults(await real<typeof import("node:fs/promises")>()),
);

let folder: string;
let time: number;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "threads-"));
  time = Date.parse("2026-01-02T00:00:00.000Z");
});
afterEach(() => rm(folder, { recursive: true }));

/** As another session of the game would find it. Every look at the clock is a second later. */
const open = () => new ThreadStore(folder, () => (time += 1000));
const read = (name: string) => readFile(join(folder, name), "utf8");
const messages = (...texts: string[]): ChatMessage[] =>
  texts.map((text) => ({ role: "user", parts: [{ type: "text", text }] }));

async function write(name: string, content: unknown): Promise<void> {
  await mkdir(dirname(join(folder, name)), { recursive: true });
  await writeFile(join(folder, name), typeof content === "string" ? content : JSON.stringify(content));
}

const MAIN = { id: "main", agent: "partner", title: "Ours", costUsd: 2, messageCount: 0 };

test.each([
  ["a game without threads", undefined, "Design partner"],
  ["a game whose threads never got it", { version: 1, threads: [MAIN] }, "Ours"],
])("the oldest games' single chat becomes the design partner's, once: %s", async (_, index, title) => {
  await write("chat.json", messages("a", "b", "c"));
  if (index) await write("threads/index.json", index);

  expect(await open().list()).toMatchObject([
    { id: "main", title, messageCount: 3 },
    { id: "levels", title: "Level assistant", messageCount: 0 },
  ]);
  expect(await open().history("main")).toEqual(messages("a", "b", "c"));
  expect(await readdir(folder)).toEqual(["chat.json.bak", "threads"]);

  await write("chat.json", messages("older"));
  expect(await open().history("main")).toHaveLength(3);
});

test("threads are made, renamed, archived and saved for the next session", async () => {
  const store = open();
  const level = await store.create("level");
  const story = await store.create("story", "  ");
  const long = await store.create("partner", ` ${"x".repeat(100)}`);
  const hidden = await store.create("data", "Hidden");
  expect(level.id).toMatch(/^t_[a-z0-9]{14}$/);
  expect([level.title, story.title, long.title]).toEqual([
    "New chat with the Level assistant",
    "New chat with the story",
    "x".repeat(80),
  ]);
  await store.archive(hidden.id);
  void store.rename(story.id, " Lore ");
  expect((await store.list()).map(({ title }) => title)).toContain("Lore");
  await store.save(level.id, messages("hello"), 0.5);
  await store.save(level.id, messages("hello", "again"), -1);

  const next = open();
  const shown = await next.list();
  expect(shown.map(({ id }) => id)).toEqual(["main", "levels", level.id, long.id, story.id]);
  expect(shown[2]).toMatchObject({ messageCount: 2, costUsd: 0.5 });
  expect(shown[4]?.title).toBe("Lore");
  expect(await next.history(level.id)).toEqual(messages("hello", "again"));
  expect(await next.list({ archived: true })).toHaveLength(6);

  await expect(next.rename("main", " ")).rejects.toThrow("A thread needs a title.");
  await expect(next.archive("levels")).rejects.toThrow("The pinned threads can't be archived.");
  await expect(next.save("t_none", [])).rejects.toThrow("No chat thread t_none.");
});

test("what can't be written doesn't count, and costs nothing", async () => {
  const store = open();
  await store.save("main", messages("old"), 1);
  disk.full = /threads/;
  await expect(store.create("story")).rejects.toThrow("ENOSPC");
  await expect(store.save("main", messages("old", "new"), 1)).rejects.toThrow("ENOSPC");
  await expect(store.rename("main", "Ours")).rejects.toThrow("ENOSPC");
  disk.full = null;
  const [main, ...others] = await store.list();
  expect(main).toMatchObject({ title: "Design partner", messageCount: 1, costUsd: 1 });
  expect(others.map(({ id }) => id)).toEqual(["levels"]);
});

test("closing waits for a save with all its files", async () => {
  const store = open();
  void store.save("main", messages("last words"));
  await store.flush();
  expect(JSON.parse(await read("threads/main.json"))).toEqual(messages("last words"));
  expect(JSON.parse(await read("threads/index.json")).threads[0].messageCount).toBe(1);
});

test("what can't be used of an index or a thread is kept before it is written over", async () => {
  const rows = [{ id: "../../design", agent: "partner" }, { id: "t_abcd", agent: "pirate" }, { ...MAIN }, 7];
  await write("threads/index.json", { version: 1, threads: rows });
  await write("threads/main.json", "[{");
  await write("threads/levels.json", [null, ...messages("kept"), { role: "user", parts: [7] }]);
  const store = open();
  expect((await store.list()).map(({ id }) => id)).toEqual(["main", "levels"]);
  expect(await store.history("main")).toEqual([]);
  expect(await store.history("levels")).toEqual(messages("kept"));
  await store.save("main", messages("new"));
  expect(JSON.parse(await read("threads/index.damaged.json")).threads).toEqual(rows);
  expect(await read("threads/main.damaged.json")).toBe("[{");
});

test("a chat is there though another computer's index has taken the place of its own", async () => {
  const store = open();
  await store.list();
  const theirs = await read("threads/index.json");
  const { id } = await store.create("story", "Who is the keeper?");
  const reply = { role: "assistant", parts: [], metadata: { agent: "story" } };
  await store.save(id, [...messages("Who is the keeper?"), reply]);
  await write("threads/index.json", theirs);
  expect((await open().list()).at(-1)).toMatchObject({
    id,
    agent: "story",
    title: "Who is the keeper?",
    messageCount: 2,
  });
  const { mtimeMs } = await stat(join(folder, "threads", "index.json"));
  await open().list();
  expect((await stat(join(folder, "threads", "index.json"))).mtimeMs).toBe(mtimeMs); // or it would win over a newer one
});

test("a chat that was renamed or archived stays so when another computer's index comes", async () => {
  const store = open();
  const [named, hidden] = [await store.create("story", "Who?"), await store.create("data", "Hidden")];
  const theirs = JSON.parse(await read("threads/index.json"));
  for (const thread of theirs.threads) thread.updatedAt = "2026-02-01"; // they went on talking there
  await store.rename(named.id, "The keeper");
  await store.archive(hidden.id);
  await write("threads/index.json", theirs);
  const titles = ["Design partner", "Level assistant", "The keeper"];
  expect((await store.list()).map(({ title }) => title)).toEqual(titles);
  await store.close();
  expect((await open().list()).map(({ title }) => title)).toEqual(titles);
});

test("a file that can't be read is no empty one: it fails until it can", async () => {
  await write("threads/index.json", { version: 1, threads: [MAIN] });
  await mkdir(join(folder, "chat.json"));
  const store = open();
  await expect(store.list()).rejects.toThrow("EISDIR");
  await rename(join(folder, "chat.json"), join(folder, "threads", "main.json"));
  expect((await store.list())[0]?.title).toBe("Ours");
  await expect(store.history("main")).rejects.toThrow("EISDIR");
});

test("only thread ids name files", async () => {
  await write("x.json", messages("secret"));
  await write("threads/T_12345.json", messages("secret"));
  for (const id of ["../x", "T_12345"]) expect(await open().history(id)).toEqual([]);
});
