import { appendFile, mkdtemp, readdir, readFile, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ChatMessage } from "../../shared/chats.ts";
import { STOPPED } from "../../shared/reply.ts";
import { disk } from "../games/testing/failing-disk.ts";
import { conversationIn } from "./conversation.ts";
import { ThreadStore } from "./thread-store.ts";

vi.mock("node:fs/promises", async (real) =>
  (await import("../games/testing/failing-disk.ts")).withFaults(await real<typeof import("node:fs/promises")>()),
);

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "talk-"));
});
afterEach(() => rm(folder, { recursive: true }));

const log = () => join(folder, "threads", "main.reply.jsonl");
/** As another studio finds the thread. */
const find = () => conversationIn(new ThreadStore(folder), "main");
const said = (id: string): ChatMessage => ({ id, role: "user", parts: [{ type: "text", text: `${id}?` }] });
const start = (messageId: string) =>
  ({ type: "start", messageId, messageMetadata: { agent: "partner", threadId: "main", since: 1 } }) as const;
const finish = { ...start("r"), type: "finish", messageId: undefined } as const;
const call = (toolCallId: string) =>
  ({ type: "tool-input-available", toolCallId, toolName: "find", input: {} }) as const;
const done = (toolCallId: string) =>
  ({ type: "tool-output-available", toolCallId, output: { ok: true, text: "Found." } }) as const;
const ids = ({ messages }: { messages: readonly ChatMessage[] }) => messages.map(({ id }) => id);

test("a studio that is killed leaves every word and every finished step to the next one", async () => {
  const killed = await find();
  await killed.begin([said("m1")]);
  killed.push(start("r1"));
  for (const chunk of [call("c1"), done("c1"), call("c2")]) killed.push(chunk);
  await expect.poll(() => readFile(log(), "utf8")).toContain("c2");
  await appendFile(log(), '{"type":"tool-outp'); // cut in the middle of a line

  const next = await find();
  expect(ids(next)).toEqual(["m1", "r1"]);
  expect(next.messages[1]?.parts).toMatchObject([
    { output: { text: "Found." } },
    { errorText: STOPPED },
    { data: { text: STOPPED } },
  ]);
  await next.begin([said("m1"), said("m2")]); // a page may send the whole thread
  expect(ids(await find())).toEqual(["m1", "r1", "m2"]);
  next.push(start("r2"));
  next.push(call("c3"));
  await next.end();
  expect(ids(await find())).toEqual(["m1", "r1", "m2", "r2"]);
  expect(await readdir(join(folder, "threads"))).not.toContain("main.reply.jsonl");
  await killed.end(); // a system closes the files of what it kills; here nobody else does
});

test("a long thread isn't written after each reply, and yet no word of it is missing", async () => {
  const store = new ThreadStore(folder);
  const file = join(folder, "threads", "main.json");
  await store.save("main", [{ ...said("m0"), parts: [{ type: "text", text: "x".repeat(2 ** 20) }] }]);
  const { mtimeMs } = await stat(file);
  const conversation = await conversationIn(store, "main");
  for (const id of ["1", "2"]) {
    await conversation.begin([said(`m${id}`)]);
    for (const chunk of [start(`r${id}`), call("c1"), done("c1"), finish]) conversation.push(chunk);
    await conversation.end();
  }
  expect((await stat(file)).mtimeMs).toBe(mtimeMs);
  expect((await store.list())[0]?.messageCount).toBe(5);
  const all = ["m0", "m1", "r1", "m2", "r2"];
  expect(ids(await find())).toEqual(all);
  await store.close();
  expect(JSON.parse(await readFile(file, "utf8")).map(({ id }: ChatMessage) => id)).toEqual(all);
  expect(await readdir(join(folder, "threads"))).not.toContain("main.reply.jsonl");
});

test("what is said while a long thread is being written is there after a kill", async () => {
  const store = new ThreadStore(folder);
  await store.save("main", [{ ...said("m0"), parts: [{ type: "text", text: "x".repeat(2 ** 20) }] }]);
  const conversation = await conversationIn(store, "main");
  const say = (id: string) => {
    void conversation.begin([said(`m${id}`)]);
    for (const chunk of [start(`r${id}`), call("c1"), done("c1"), finish]) conversation.push(chunk);
    return conversation.end();
  };
  await say("1");
  let meanwhile: Promise<void> | undefined;
  const speakWhileWritten = (path: string) => {
    if (path.endsWith("main.json")) meanwhile ??= say("2");
    return false;
  };
  disk.held = { test: speakWhileWritten } as RegExp;
  await store.saveAll();
  disk.held = null;
  await meanwhile;
  expect(ids(await find())).toEqual(["m0", "m1", "r1", "m2", "r2"]);
});

test("what a full disk didn't take is saved with the next reply", async () => {
  const conversation = await find();
  disk.full = /threads/;
  await conversation.begin([said("m1")]);
  conversation.push(call("c1"));
  await expect(conversation.end()).rejects.toThrow("ENOSPC");
  disk.full = null;
  await conversation.begin([said("m2")]);
  expect((await find()).messages).toHaveLength(3);
  await conversation.end();
  expect((await find()).messages).toHaveLength(3);
});

test("what another computer has said stays, also when the file that brought it can't be replaced at once", async () => {
  const store = new ThreadStore(folder);
  const conversation = await conversationIn(store, "main");
  await conversation.begin([said("m1")]);
  await new ThreadStore(folder).save("main", [said("theirs")]);
  disk.held = /main\.json/;
  await expect(conversation.end()).rejects.toThrow("EBUSY");
  disk.held = null;
  expect(await store.saveAll()).toBeNull();
  expect(ids(await find())).toEqual(["theirs", "m1"]);
});
