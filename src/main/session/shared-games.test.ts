/*
 * Plays one game on two computers as two project roots in one temporary folder, and checks what
 * each side keeps when a drive puts the other's files in place of its own. `twice` makes the pair
 * from one copied folder, the tests change each side, and `bring` copies chosen data files across,
 * often while a session there is open. Each `open` adds its sessions to a shared list, which the
 * teardown closes before it deletes the folder. The order of edits, flushes, copies and closes is
 * what sets the cases apart, so moving a line can change what a test covers.
 */
import { cp, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { ChatMessage } from "../../shared/chats.ts";
import { conversationIn } from "../chats/conversation.ts";
import { dataPath } from "../games/game-folder.ts";
import { ProjectStore } from "../games/project-store.ts";
import { OpenSessions } from "./open-sessions.ts";
import type { ProjectSession } from "./project-session.ts";

let root: string;
const studios: OpenSessions[] = [];
beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "shared-"));
});
afterEach(async () => {
  // `splice(0)` empties the list as it hands it over, so the next test starts with none. Closing
  // comes first because an open session could still write into the folder that `rm` deletes.
  await Promise.all(studios.splice(0).map((studio) => studio.closeAll()));
  await rm(root, { recursive: true });
});

async function open(computer: string): Promise<ProjectSession> {
  const store = new ProjectStore(() => join(root, computer));
  const sessions = new OpenSessions(store, { onChange() {} });
  studios.push(sessions);
  // The first call for a computer finds no game and creates one; a later call finds that game
  // again, which is how a test reopens it.
  return sessions.session((await store.list())[0]?.id ?? (await store.create()));
}

/** One game, open on two computers. */
async function twice(): Promise<[ProjectSession, ProjectSession]> {
  const one = await open("one");
  await one.edit({ type: "rename", title: "Last Light" });
  await one.threads.list();
  await one.close();
  // Copied only once the session is closed, so both sides start from the same finished files: the
  // same game id, and the rename as a first step that both histories share.
  await cp(join(root, "one"), join(root, "two"), { recursive: true });
  return [await open("one"), await open("two")];
}

/** As a cloud drive does it. */
async function bring(from: ProjectSession, to: ProjectSession, ...names: string[]): Promise<void> {
  // Copying a folder replaces files of the same name, but leaves those that only the receiver has.
  for (const name of names) await cp(dataPath(from.dir, name), dataPath(to.dir, name), { recursive: true });
}

/**
 * One whole turn: each call adds two messages, so "a" leaves "a" and "re a" in the thread.
 */
async function say(session: ProjectSession, id: string): Promise<void> {
  const conversation = await conversationIn(session.threads, "main");
  await conversation.begin([{ id, role: "user", parts: [{ type: "text", text: `${id}?` }] }]);
  conversation.push({ type: "start", messageId: `re ${id}`, messageMetadata: {} as never });
  conversation.push({ type: "data-steer", data: { text: "Yes." } });
  await conversation.end();
}
const ids = (messages: readonly ChatMessage[]) => messages.map(({ id }) => id);

test("what two computers say in one thread stays, whoever's file comes to the other", async () => {
  const [one, two] = await twice();
  await say(one, "a");
  // Two opens the conversation before the files come, so the copy changes a thread that its
  // session has already read.
  await conversationIn(two.threads, "main");
  await bring(one, two, "threads");
  await say(two, "b");
  expect(ids(await two.threads.history("main"))).toEqual(["a", "re a", "b", "re b"]);

  // The new thread and "c" exist only on one when two's folder replaces its files, so the joined
  // result must get them from one's own session.
  const { id } = await one.threads.create("story", "Who is the keeper?");
  await say(one, "c");
  await two.threads.rename("levels", "Towers");
  await bring(two, one, "threads"); // in place of what was said there last
  expect((await one.threads.list()).map(({ title }) => title)).toEqual([
    "Design partner",
    "Towers",
    "Who is the keeper?",
  ]);
  await one.close();
  // Reopening reads from the disk, which shows that the joined thread was written and wasn't just
  // in the first session's memory.
  const again = await open("one");
  expect(ids(await again.threads.history("main"))).toEqual(["a", "re a", "b", "re b", "c", "re c"]);
  expect(await again.threads.get(id)).toMatchObject({ title: "Who is the keeper?" });
});

test("what was said on a computer that has left stays, though a drive puts the other's newer thread in its place", async () => {
  const [one, two] = await twice();
  await say(one, "a");
  await one.close();
  await say(two, "b");
  // One is closed and two never saw "a", so no open session can join the threads. The expected
  // order puts the brought messages first and the recovered ones after them.
  await bring(two, one, "threads/main.json");
  const again = await conversationIn((await open("one")).threads, "main");
  expect(ids(again.messages)).toEqual(["b", "re b", "a", "re a"]);
});

test("a reply that another computer found in the middle is whole again in the end", async () => {
  const [one, two] = await twice();
  const conversation = await conversationIn(one.threads, "main");
  await conversation.begin([{ id: "a", role: "user", parts: [{ type: "text", text: "a?" }] }]);
  conversation.push({ type: "start", messageId: "re a", messageMetadata: {} as never });
  conversation.push({ type: "data-steer", data: { text: "First" } });
  // Puts the unfinished reply on the disk, so that two gets it with "First" only. Without this
  // wait the copy could miss it.
  await conversation.saved;
  await bring(one, two, "threads");
  await say(two, "b");
  // Two's file, with the half reply and "b", replaces one's while the reply is still being written
  // there.
  await bring(two, one, "threads/main.json");
  conversation.push({ type: "data-steer", data: { text: "Second" } });
  await conversation.end();
  const [, reply] = await one.threads.history("main");
  expect(reply?.parts.map(({ data }) => data)).toEqual([{ text: "First" }, { text: "Second" }]);
});

test("the histories of both become one, also where one has taken the other's place", async () => {
  const [one, two] = await twice();
  await one.edit({ type: "node.add", node: { name: "Door" } });
  await one.changes.flush();
  await bring(one, two, "history", "design.json");
  await two.edit({ type: "node.add", node: { name: "Lamp" } });
  // A step with several items gives their labels joined by commas, so an exact title stands for a
  // step with that one item.
  const titles = ({ changes }: ProjectSession) =>
    changes.list().map(({ items }) => items.map(({ label }) => label).join());
  expect(titles(two).filter((title) => title.startsWith("Object"))).toContain("Object · Door");
  const door = two.changes
    .list()
    .find(({ author, items }) => author.kind === "user" && items[0]?.label.endsWith("Door"));
  expect(await two.changes.undo(door?.id ?? "")).toMatchObject({ ok: true });

  // Comes before the next edit, as the end of the test expects Door and Bell as steps with titles
  // of their own.
  one.changes.closeAll();
  await one.changes.flush();
  await one.edit({ type: "node.add", node: { name: "Bell" } });
  one.changes.closeAll();
  await one.changes.flush();
  await two.changes.flush();
  await bring(two, one, "history");
  await one.close();
  const steps = titles(await open("one"));
  // Door was known to both, Lamp only to two and Bell only to one when the history was replaced.
  for (const name of ["Door", "Lamp", "Bell"]) expect(steps).toContain(`Object · ${name}`);
});

test("steps of a computer that has left stay, though a drive puts the other's newer history in their place", async () => {
  const [one, two] = await twice();
  await one.edit({ type: "node.add", node: { name: "Door" } });
  await one.close();
  await two.edit({ type: "node.add", node: { name: "Lamp" } });
  await two.close();
  await bring(two, one, "history", "design.json");
  const { changes } = await open("one");
  // Newest first. Title, which both sides had from the start, is listed once, and no step is
  // marked as lost.
  expect(changes.list().map(({ items, lost }) => [items[0]?.label, lost])).toEqual([
    ["Object · Lamp", undefined],
    ["Object · Door", undefined],
    ["Title", undefined],
  ]);
});

test("another computer's step counts as lost only until the drive has brought its values too", async () => {
  const [one, two] = await twice();
  await one.edit({ type: "node.add", node: { name: "Door" } });
  one.changes.closeAll();
  await one.changes.flush();
  const isLost = () => two.changes.list().map(({ items, lost }) => [items[0]?.label, lost === true]);
  // Only the index comes at first: two learns of the Door step without the files in
  // `history/snap`.
  await bring(one, two, "history/index.json", "design.json");
  await two.edit({ type: "rename", title: "Dusk" });
  expect(isLost()).toContainEqual(["Object · Door", true]);
  await bring(one, two, "history/snap");
  await two.edit({ type: "rename", title: "Night" });
  expect(isLost()).not.toContainEqual(["Object · Door", true]);
});

test("what both know beside the design is joined: costs add up, and no new cover is forgotten", async () => {
  const [one, two] = await twice();
  // All covers have the same `createdAt`, so the time can't tell which one is newer.
  const cover = (image: string) => ({ image, source: "generated", createdAt: "2027" }) as const;
  one.addCost(2);
  await one.saveFile({ cover: cover("img_one"), archived: true });
  two.addCost(1);
  await bring(one, two, "project.json");
  await two.saveFile({ codeChanged: true });
  // The cost is one's 2 plus the 1 that two added before the file came: 3. The cover and the
  // archived mark come from one, `codeChanged` from two's own save.
  expect(two.file).toMatchObject({ costUsd: 3, cover: { image: "img_one" }, archived: true, codeChanged: true });

  await one.saveFile({ cover: cover("img_newer"), archived: undefined });
  await bring(one, two, "project.json");
  await two.saveFile({ cover: cover("img_two") });
  // Two added no cost since its last save, so the brought 2 stands and its earlier 1 isn't added
  // again. The brought cover becomes the previous one of two's new cover.
  expect(two.file).toMatchObject({ costUsd: 2, cover: { image: "img_two", previous: { image: "img_newer" } } });
  expect(two.file.archived).toBeUndefined();
});
