import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { Person } from "../../../test/account/people.ts";
import { type AccountServer, startAccountServer } from "../../../test/account/server.ts";
import { emptyDesign } from "../../shared/design/load.ts";
import { smallStudio } from "../handlers/testing/small-studio.ts";
import { Goal } from "./goals.ts";
import { accountWiki } from "./wiki.ts";
import { cutAt, firstHints, topicsOf, wikiHints, wikiSubjects, withHints } from "./wiki-hints.ts";

let server: AccountServer;
let signedIn: { server: string; token: string; version: string } | null = null;
beforeAll(async () => {
  server = await startAccountServer();
  const { token } = server.visitors.signIn(Object.values(server.visitors.people)[0] as Person);
  signedIn = { server: `${server.url}/`, token, version: "1.2.3" };
});
afterAll(() => server[Symbol.asyncDispose]());

const wiki = accountWiki(async () => signedIn);

test("the wiki is searched and read; where it can't be, it says why", async () => {
  const found = await wiki.searchWiki("jump & run", 2);
  expect(found).toMatchObject({ ok: true, value: [{ section: "Jumping", page: "Action platformer 1" }] });
  const page = "genres/action-platformer/1/README.md";
  expect(await wiki.readWiki(page)).toMatchObject({ ok: true, value: { sections: ["Jumping"] } });
  expect(await wiki.readWiki(page, "Jumping")).toMatchObject({ ok: true, value: { section: "Jumping" } });
  expect(await wiki.readWiki(page, "Swimming & more")).toMatchObject({ ok: false, why: "missing" });
  server.trouble.fails = { address: /wiki/, status: 404 };
  expect(await wiki.readWiki(page)).toMatchObject({ ok: false, why: "none" });
  server.trouble.fails = { address: /wiki/, status: 500 };
  expect(await wiki.readWiki(page)).toMatchObject({ ok: false, why: "offline" });
  server.trouble.fails = null;
  expect(await accountWiki(async () => null).searchWiki("half a fox \ud83e")).toMatchObject({ ok: false, why: "none" });
  expect(await accountWiki(async () => null).wikiGenres()).toEqual([]);
});

test("agents look things up in it, and carry on where there is none", async () => {
  await using studio = await smallStudio();
  const without = await studio.call("search_wiki", { query: "jump" });
  expect(without).toMatchObject({ ok: true, text: expect.stringContaining("Carry on without it.") });
  studio.deps.wiki = wiki;
  expect(await studio.call("search_wiki", { query: "rooms", limit: 1 })).toMatchObject({
    text: expect.stringMatching(
      /^1 sections .*\n1\. genres\/top-down-adventure\/1\/README\.md › Rooms \(\d+ characters\)\n {3}Rooms\n/,
    ),
  });
  const page = "genres/top-down-adventure/1/README.md";
  expect(await studio.call("read_wiki", { page })).toMatchObject({
    text: expect.stringMatching(/\n\nSections on this page:\nRooms$/),
  });
  expect(await studio.call("read_wiki", { page, section: "Caves" })).toMatchObject({ ok: false });
});

test("an agent is handed each section once, those of the genre that the user named first", async () => {
  const goal = new Goal({ agent: "partner", threadId: "main" });
  expect(await firstHints(wiki, goal, "A game about jumping")).toBe("");
  const first = await firstHints(wiki, goal, "Make a top-down adventure with rooms to jump in");
  expect(first).toMatch(
    /^\n\nFrom the game wiki, .*:\n- genres\/top-down-adventure\/1\/README\.md › Rooms: A room fits/,
  );

  const call = { tool: "write_mechanic", input: { name: "Enemy attacks", description: "" }, design: emptyDesign() };
  const done = { ok: true, text: "Written." } as const;
  const answer = await withHints(wiki, goal, { ...call, output: done });
  expect(answer).toMatchObject({ text: expect.stringMatching(/^Written\.\n\nFrom the game wiki/) });
  expect(await withHints(wiki, goal, { ...call, output: done })).toBe(done); // it knows all of that
  const failed = { ok: false, error: "No." } as const;
  expect(await withHints(wiki, goal, { ...call, output: failed })).toBe(failed);
  await withHints(wiki, goal, { tool: "apply_reference", input: { ref: "action-roguelite-1" }, output: done });
  expect(goal.follows).toEqual(["genres/action-roguelite/1/", "genres/top-down-adventure/"]);
});

test("a wiki that keeps an agent waiting is left alone for a while", async () => {
  vi.useFakeTimers();
  const searchWiki = vi.fn(() => new Promise<never>(() => {}));
  const slow = { searchWiki };
  const ask = () => wikiHints(slow, { follows: [], subjects: ["bosses"], seen: new Set() });
  const waiting = ask();
  await vi.advanceTimersByTimeAsync(4000);
  expect([await waiting, await ask()]).toEqual(["", ""]);
  expect(searchWiki).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(60_000);
  void ask();
  expect(searchWiki).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});

test.each([
  ["enemy_dash.gd", ["enemy attacks and telegraphs", "dodge roll and iframes"]],
  ["health potion", ["potions and consumables", "hurt knockback death respawn"]],
  ["i-frames", []],
  ["a generated dungeon", ["level generation"]],
  ["procedurally", []],
])("%s is about %j", (text, topics) => {
  expect(topicsOf(text)).toEqual(topics);
});

test.each<[string, object, string[]]>([
  ["write_concept_section", { title: " Signature " }, ["Signature"]],
  ["write_concept_section", { title: " " }, []],
  [
    "add_objects",
    { objects: [{ name: "Wolf pup" }, { name: "Boss" }, { name: "Boss" }, { name: "Lamp" }] },
    ["Wolf pup", "bosses"],
  ],
  ["update_object", { name: "Boss" }, []],
  ["write_file", { path: "enemies/cat.gd" }, []],
  ["set_style", { notes: "" }, ["lighting"]],
  ["set_style", { preset: "pixel" }, []],
])("%s %j looks up %j", (tool, input, subjects) => {
  expect(wikiSubjects(tool, input as Record<string, unknown>)).toEqual(subjects);
});

test("a text is cut behind a sentence, or else between two words", () => {
  const text = `${"a".repeat(198)}. ${"word ".repeat(20)}`;
  expect(cutAt(text, 280)).toBe(text.slice(0, 199));
  expect(cutAt(`Ab. ${"word ".repeat(100)}`, 280)).toMatch(/ word…$/);
  expect(cutAt("x".repeat(300), 280)).toBe(`${"x".repeat(280)}…`);
});
