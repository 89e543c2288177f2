/*
 * Plays whole exchanges between an account on a test server and computers that are folders under
 * one temporary directory. Edits and pictures are put into a session's game, watch.run exchanges
 * them, and the order of runs decides who finds whose work already there. Calling computer again
 * with the same name opens the same folder anew, as after a restart. Trouble comes from
 * server.trouble, one-time spies or a changed account, and has to be lifted before a run that
 * should succeed.
 */
import { cp, mkdir, mkdtemp, readdir, readFile, rename, rm, stat, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AccountGameCopy } from "../../../test/account/games.ts";
import { type AccountServer, startAccountServer } from "../../../test/account/server.ts";
import { dataPath } from "../games/game-folder.ts";
import { ProjectStore } from "../games/project-store.ts";
import { OpenSessions } from "../session/open-sessions.ts";
import { fetchAccountGame } from "./game-sync.ts";
import type { AccountAccess } from "./games-api.ts";
import { syncFile } from "./ledger.ts";
import { watchOf, watchWith } from "./sync-watch.ts";

let server: AccountServer;
let folder: string;
/**
 * Looked up whenever the function given to watchWith is called, so a test can sign out or change
 * accounts while a game stays open.
 */
let account: AccountAccess | null;
const open: OpenSessions[] = [];
beforeEach(async () => {
  server = await startAccountServer();
  folder = await mkdtemp(join(tmpdir(), "sync-"));
  const { token } = server.visitors.signIn(server.visitors.people.credits as never);
  account = { server: server.url, token, email: "ada@example.com" };
});
afterEach(async () => {
  // Closing a game still sends its last edits, so a server that a test left unreachable has to
  // answer again first.
  server.trouble.gone = false;
  // Taking the list empty keeps the next test from closing these sessions again. Server and folder
  // go afterwards, as closing may need both.
  await Promise.all(open.splice(0).map((sessions) => sessions.closeAll()));
  await server[Symbol.asyncDispose]();
  await rm(folder, { recursive: true });
});

/** A computer with one game open, which the account keeps. */
async function computer(name: string, fetched?: AccountGameCopy) {
  await mkdir(join(folder, name), { recursive: true });
  const store = new ProjectStore(() => join(folder, name));
  const sessions = new OpenSessions(store, {
    onChange() {},
    accompany: watchWith(async () => account, join(folder, `${name}.json`)),
  });
  open.push(sessions);
  const [there] = await store.list();
  const id =
    there?.id ?? (fetched ? await fetchAccountGame(store, account as AccountAccess, fetched.id) : await store.create());
  const session = await sessions.session(id);
  const watch = watchOf(session);
  // Only a game just created has to be put into the account: a fetched one came from there, and
  // one found in the folder goes on with the ledger it has.
  if (!there && !fetched) await watch.keep();
  await watch.run();
  const picture = (picture: string) => dataPath(session.dir, "images", picture);
  return { store, sessions, session, watch, picture };
}

/**
 * Looks at the server anew on each call, since tests clear and refill its games. It is the first
 * game put there, and undefined, despite the cast, when there is none.
 */
const kept = () => [...server.games.values()][0] as AccountGameCopy;

test("the design and its pictures come to another computer and back, with one step in the history", async () => {
  const one = await computer("one");
  await mkdir(dataPath(one.session.dir, "images"));
  await writeFile(one.picture("img_a.png"), "hero");
  await writeFile(one.picture("img_a (1).png"), "a cloud drive's copy"); // no other computer could take it
  await writeFile(one.picture("img_b.png.part"), "half");
  await one.session.edit({ type: "node.add", node: { name: "Hero" } });
  await one.watch.run();
  expect([...kept().files.keys()]).toEqual(["img_a.png"]);

  const two = await computer("two", kept());
  expect(two.session.design).toEqual(one.session.design);
  expect(await readFile(two.picture("img_a.png"), "utf8")).toBe("hero");
  await two.session.edit({ type: "rename", title: "Last Light" });
  await writeFile(two.picture("img_a.png"), "hero, cut anew");
  // One has lost the file while two has changed it. The change wins: the picture comes back with
  // two's content.
  await rm(one.picture("img_a.png"));
  await two.watch.run();
  await one.watch.run();
  expect(one.session.design.title).toBe("Last Light");
  expect(await readFile(one.picture("img_a.png"), "utf8")).toBe("hero, cut anew");
  expect(one.session.changes.list(1)).toMatchObject([{ title: "From your account", author: { kind: "system" } }]);
  const before = server.received.length;
  const { mtimeMs } = await stat(syncFile(one.session.dir));
  await one.watch.run();
  expect(server.received.slice(before).map(({ body }) => body?.changes)).toEqual([[]]); // nothing is news
  expect((await stat(syncFile(one.session.dir))).mtimeMs).toBe(mtimeMs); // nor written
});

test("what is tried out in a copy of a game's folder stays there, and the game can be renamed", async () => {
  const { sessions, session, store } = await computer("one");
  const { rev } = kept();
  await sessions.close(session.id);
  // The ledger is copied along with the game. The copy's watch must still have no status and leave
  // the account's rev alone, so having a ledger isn't enough to count as the kept game.
  await cp(session.dir, store.dir("copy"), { recursive: true });
  const copy = await sessions.session("copy");
  await copy.edit({ type: "rename", title: "Tried out" });
  await watchOf(copy).run();
  expect([watchOf(copy).status, kept().rev]).toEqual([null, rev]);

  // Moving the folder, unlike copying it, keeps the tie to the account, though the game's id
  // changes with the folder's name.
  await rename(session.dir, store.dir("renamed"));
  const renamed = await sessions.session("renamed");
  await renamed.edit({ type: "rename", title: "Last Light" });
  await watchOf(renamed).run();
  expect(JSON.stringify([...kept().pieces])).toContain("Last Light");
});

test("a picture that changes here while its older version comes is sent, not replaced", async () => {
  const one = await computer("one");
  const two = await computer("two", kept());
  await mkdir(dataPath(one.session.dir, "images"));
  await writeFile(one.picture("img_a.png"), "first");
  await one.watch.run();
  const slow = server.trouble;
  slow.delayMs = 100;
  const coming = two.watch.run();
  // By the time the file itself is asked for, the run has decided to fetch it; the write below
  // then falls into the delay of 100 ms.
  await vi.waitFor(() => expect(server.received.at(-1)?.url).toContain("/files/"));
  await writeFile(two.picture("img_a.png"), "second, drawn meanwhile");
  await coming;
  slow.delayMs = 0;
  expect(await readFile(two.picture("img_a.png"), "utf8")).toBe("second, drawn meanwhile");
  await two.watch.run();
  expect(`${kept().files.get("img_a.png")}`).toBe("second, drawn meanwhile");
});

test("a picture that couldn't be fetched isn't taken for one that was changed here", async () => {
  const one = await computer("one");
  await mkdir(dataPath(one.session.dir, "images"));
  await writeFile(one.picture("img_a.png"), "first");
  await one.watch.run();
  const two = await computer("two", kept());
  await writeFile(one.picture("img_a.png"), "second");
  await one.watch.run();
  // Two learns of the newer picture without getting it, and keeps "first" on its disk. If the
  // ledger already named "second" as agreed on, the next run would take "first" for a change made
  // here and send it back.
  server.trouble.fails = { address: /files/, status: 500 };
  await two.watch.run();
  expect(two.watch.status).toMatchObject({ state: "error" });
  server.trouble.fails = null;
  await two.watch.run();
  expect(`${kept().files.get("img_a.png")}`).toBe("second");
  expect(await readFile(two.picture("img_a.png"), "utf8")).toBe("second");
});

test("a picture that was drawn over one that had just come isn't replaced by it, whatever is lost on the way", async () => {
  const one = await computer("one");
  const two = await computer("two", kept());
  await mkdir(dataPath(one.session.dir, "images"));
  for (const name of ["img_a.png", "img_b.png"]) await writeFile(one.picture(name), "first");
  await one.watch.run();
  // The run breaks off at img_b after img_a has come. afterFetching is for this: a picture whose
  // hash isn't the one last seen is booked under the account's hash, so that what is drawn over it
  // counts as newer.
  server.trouble.fails = { address: /img_b/, status: 500 };
  await two.watch.run();
  await writeFile(two.picture("img_a.png"), "second, drawn over the first");
  server.trouble.fails = { address: /img_a/, status: 500 };
  await two.watch.run();
  server.trouble.fails = null;
  await two.watch.run();
  expect(await readFile(two.picture("img_a.png"), "utf8")).toBe("second, drawn over the first");
  expect(`${kept().files.get("img_a.png")}`).toBe("second, drawn over the first");
});

test("what two computers wrote in one text before they had exchanged is on both", async () => {
  const one = await computer("one");
  const pitch = (body: string) => ({ type: "section.upsert", title: "Pitch", body }) as const;
  const nell = (bio: string, more = {}) =>
    ({ type: "character.upsert", character: { id: "ch_nell", key: "nell", name: "Nell", bio, ...more } }) as const;
  const texts = ({ session: { design } }: typeof one) => [
    ...design.concept.map(({ body }) => body),
    design.characters[0]?.bio,
  ];
  for (const edit of [pitch("A fox runs."), nell("She keeps the lamp.")]) await one.session.edit(edit);
  await one.watch.run();
  const two = await computer("two", kept());

  // One adds a paragraph at the end and a word in the middle, two a paragraph at the start and a
  // sentence at the end. Nothing overlaps, so both can be joined in full.
  for (const edit of [pitch("A fox runs.\n\nFrom one."), nell("She keeps the old lamp.")]) await one.session.edit(edit);
  for (const edit of [pitch("From two.\n\nA fox runs."), nell("She keeps the lamp. At night.", { color: "#aa0000" })])
    await two.session.edit(edit);
  await one.watch.run();
  // Stands for a studio killed as the joined text goes into the design. Two's own text then still
  // stands alone there, the case afterJoining looks for, and the second run has to join again.
  vi.spyOn(two.session, "applyEdits").mockRejectedValueOnce(new Error("killed"));
  for (const { watch } of [two, two, one]) await watch.run();
  expect(texts(one)).toEqual(["From two.\n\nA fox runs.\n\nFrom one.", "She keeps the old lamp. At night."]);
  expect(two.session.design).toEqual(one.session.design);
  expect(two.watch.status).not.toHaveProperty("notes");

  // Where both changed the same words, one of them is told; what the other has removed meanwhile comes back.
  await one.session.edit(nell("She keeps the broken lamp. At night."));
  await one.session.edit({ type: "section.upsert", title: "Pitch", body: "A fox sleeps." });
  await two.session.edit(nell("She keeps the red lamp. At night."));
  await two.session.edit({ type: "section.remove", id: two.session.design.concept[0]?.id as string });
  await one.watch.run();
  const copy = kept();
  // Taking the spy off first lets the inner call reach the real exchange. Two thus gets one answer
  // and fails at its next request; the notes expected below have to survive that.
  const asked = vi.spyOn(copy, "exchange").mockImplementation((asks) => {
    asked.mockRestore();
    server.trouble.fails = { address: /sync/, status: 500 }; // from the next request on
    return copy.exchange(asks);
  });
  await two.watch.run();
  expect(two.watch.status).toMatchObject({ state: "error" });
  server.trouble.fails = null;
  await two.watch.run();
  expect(texts(two)).toEqual(["A fox sleeps.", "She keeps the red lamp. At night."]);
  expect(two.watch.status).toMatchObject({
    notes: [expect.stringContaining("is back"), expect.stringContaining("broken")],
  });
  await one.watch.run();
  expect(two.session.design).toEqual(one.session.design);

  // An older studio has exchanged the game since: nobody knows what both had agreed on.
  const ledger = JSON.parse(await readFile(syncFile(two.session.dir), "utf8"));
  // JSON.stringify drops a field that is undefined, so the ledger loses its texts but keeps the
  // rest. Without them there is nothing to join on: "One.", exchanged first, replaces "Two.", and
  // a note tells of it.
  await writeFile(syncFile(two.session.dir), JSON.stringify({ ...ledger, texts: undefined }));
  await one.session.edit(pitch("One."));
  await two.session.edit(pitch("Two."));
  for (const { watch } of [one, two]) await watch.run();
  expect(texts(two)[0]).toBe("One.");
  expect(two.watch.status).toMatchObject({
    notes: [expect.stringMatching(/^"Pitch" was changed on another computer/)],
  });
});

test("a sound that one computer describes anew while the other uploads its file has both", async () => {
  const one = await computer("one");
  const jump = (fields: object) => {
    const sound = { id: "snd_jump", key: "jump", name: "Jump", prompt: "a light whoosh", ...fields };
    return { type: "sound.upsert", sound } as const;
  };
  await one.session.edit(jump({}));
  await one.watch.run();
  const two = await computer("two", kept());
  const audio = { source: "uploaded", file: ".plumora/sounds/snd_jump.wav" };
  await one.session.edit(jump({ prompt: "a light, springy whoosh" }));
  // Against "a light whoosh", one puts in "springy" and two adds "of a fox" at the end. The prompt
  // is joined word by word, while source and file, which only two has set, are taken as they are.
  await two.session.edit(jump({ prompt: "a light whoosh of a fox", ...audio }));
  for (const { watch } of [one, two, one]) await watch.run();
  expect(one.session.design.sounds).toMatchObject([{ prompt: "a light, springy whoosh of a fox", ...audio }]);
  expect(two.session.design).toEqual(one.session.design);
});

test("what two computers send in the same moment is on both", async () => {
  const one = await computer("one");
  const pitch = (body: string) => ({ type: "section.upsert", title: "Pitch", body }) as const;
  await one.session.edit(pitch("A fox runs."));
  await one.watch.run();
  const two = await computer("two", kept());
  await one.session.edit(pitch("A fox runs.\n\nFrom one."));
  await two.session.edit(pitch("From two.\n\nA fox runs."));
  // Once two has asked, one's whole run slips in, so two sends without knowing of "From one."
  // Where one finds two's text in place of its own, afterCrossing compares words: since "A fox
  // runs." one's text has gained From and one, and two's has just From. That is 1 of 2, at most
  // half, so the older text counts as the base again and both are joined.
  vi.spyOn(two.session, "unsaved").mockImplementationOnce(async () => {
    await one.watch.run(); // the second one has asked already, and sends next
    return null;
  });
  for (const { watch } of [two, one, two]) await watch.run();
  expect(one.session.design.concept[0]?.body).toBe("From two.\n\nA fox runs.\n\nFrom one.");
  expect(two.session.design).toEqual(one.session.design);

  // What somebody takes out once it has come stays away.
  await two.session.edit(pitch("From two.\n\nA fox runs."));
  for (const { watch } of [two, one, two]) await watch.run();
  expect(one.session.design.concept[0]?.body).toBe("From two.\n\nA fox runs.");
});

test("what got to the account although its answer was lost isn't sent again over newer work", async () => {
  const one = await computer("one");
  const two = await computer("two", kept());
  await mkdir(dataPath(one.session.dir, "images"));
  await writeFile(one.picture("img_a.png"), "drawn in the same exchange");
  await one.session.edit({ type: "rename", title: "One" });
  const copy = kept();
  const taken = vi.spyOn(copy, "exchange").mockImplementation((asked) => {
    taken.mockRestore();
    server.trouble.drops = 200; // from the answer on
    return copy.exchange(asked);
  });
  await one.watch.run();
  expect(one.watch.status).toMatchObject({ state: "offline" });
  server.trouble.drops = 0;
  await two.watch.run();
  await two.session.edit({ type: "rename", title: "Two" });
  await two.watch.run();
  // One still has the title it had sent. That has to count as arrived rather than as a change made
  // here, or "One" would go out again over "Two".
  await one.watch.run();
  expect(one.session.design.title).toBe("Two");
});

test.each([
  ["what others have made of it", "It is red.", "It is red.\n\nIt glows."],
  ["what both have made of it", "It is red.\n\nIt hums.", "It is red.\n\nIt hums.\n\nIt glows."],
  ["what one has changed and the other added", "It is blue.", "It is blue.\n\nIt glows."],
])("something new whose sending was cut short keeps %s since", async (_, own, both) => {
  const one = await computer("one");
  const two = await computer("two", kept());
  const write = ({ session }: typeof one, description: string) =>
    session.edit({ type: "node.update", id: "n_lamp", patch: { description } });
  await one.session.edit({ type: "node.add", node: { id: "n_lamp", name: "Lamp", description: "It is red." } });
  const got = vi.spyOn(kept(), "exchange").mockImplementation((body) => {
    got.mockRestore();
    const answer = kept().exchange(body);
    if (body.changes.length > 0) server.trouble.drops = 200;
    return answer;
  });
  await one.watch.run();
  server.trouble.drops = 0;
  await two.watch.run();
  await write(two, "It is red.\n\nIt glows.");
  await two.watch.run();
  // The first row writes the same text again. In the others both sides have gone on from "It is
  // red.", which afterCutShort puts down as agreed when the text was new and is found in the
  // account. On that base "It hums." and "It glows." are both additions, and red to blue is a
  // change of one side alone.
  await write(one, own);
  for (const { watch } of [one, two, one]) await watch.run();
  for (const { session } of [one, two]) expect(session.design.board[0]?.description).toBe(both);
});

test("what can't be exchanged is told, and nothing strange is written", async () => {
  const { session, watch } = await computer("one");
  // Joined to the images folder, this name would lead out of it to another file. The run has to
  // stop with an error and leave the design as it is.
  kept().files.set("../design.json", Buffer.from("{}"));
  await watch.run();
  expect(watch.status).toMatchObject({ state: "error", error: expect.stringContaining('named "../design.json"') });
  expect(session.design.title).toBe("Untitled game");
  kept().files.clear();

  server.trouble.gone = true;
  await watch.run();
  expect(watch.status).toMatchObject({ state: "offline", at: expect.any(String) });
  server.trouble.gone = false;
  // A success status with an answer that can't be read must not pass for an exchange; it counts as
  // being offline.
  server.trouble.fails = { address: /sync/, status: 200 }; // as a hotel's network does
  await watch.run();
  const error = "Couldn't reach your account (its answer can't be read).";
  expect(watch.status).toMatchObject({ state: "offline", error });
  server.trouble.fails = null;
  const known = account as AccountAccess;
  account = { ...known, server: "https://elsewhere" };
  await watch.run();
  expect(watch.status).toMatchObject({ error: "This game is kept in another account." });
  account = null;
  await watch.run();
  expect(watch.status).toMatchObject({ state: "signed_out" });
  // None of the states above may have harmed the ledger: with the old access back, the same watch
  // syncs again.
  account = known;
  await watch.run();
  expect(watch.status).toMatchObject({ state: "synced" });
});

/** As a cloud drive brings them: files keep their times. */
async function bring(from: string, to: string, ...names: string[]): Promise<void> {
  await mkdir(to, { recursive: true });
  // Times matter because asLate sets a picture's time against syncedAt. Copies with new times
  // would all look drawn after the last exchange, and none would give way to the account's.
  for (const name of names) {
    await cp(join(from, name), join(to, name), { recursive: true, preserveTimestamps: true });
  }
}

test("where a cloud drive has brought the ledger before the design, the account's design counts", async () => {
  const one = await computer("one");
  await mkdir(dataPath(one.session.dir, "images"));
  await writeFile(one.picture("img_a.png"), "morning");
  await one.session.edit({ type: "node.add", node: { name: "Morning" } });
  await one.watch.run();
  await one.sessions.closeAll();
  const two = join(folder, "two", one.session.id);
  await bring(one.session.dir, two, ".plumora");

  const evening = await computer("one");
  await evening.session.edit({ type: "node.remove", id: evening.session.design.board[0]?.id as string });
  await evening.session.edit({ type: "node.add", node: { name: "Evening" } });
  await writeFile(evening.picture("img_a.png"), "evening");
  await evening.watch.run();
  await evening.sessions.closeAll();
  // Two's ledger now speaks of the evening while its design and picture are still the morning's.
  // Taken at its word, they would look like changes made here and go out over the newer work.
  // asLate treats them as agreed on and starts over from rev 0, so that all of the account's is
  // news.
  await bring(dataPath(one.session.dir), dataPath(two), "sync.json");

  const onlyLooked = await computer("two");
  expect(onlyLooked.session.design).toEqual(evening.session.design);
  expect(onlyLooked.session.changes.list(1)).toMatchObject([{ title: "From your account" }]);
  expect(await readFile(onlyLooked.picture("img_a.png"), "utf8")).toBe("evening");
  expect([`${kept().files.get("img_a.png")}`, JSON.stringify([...kept().pieces])]).toEqual([
    "evening",
    expect.stringContaining("Evening"),
  ]);

  await onlyLooked.sessions.closeAll();
  // The same ledger comes again, but this time the design here is already the evening's. What is
  // then renamed while signed out is the user's own and has to be sent, not replaced by the
  // account's title.
  await bring(dataPath(one.session.dir), dataPath(two), "sync.json");
  account = null;
  const offline = await computer("two");
  await offline.session.edit({ type: "rename", title: "Written offline" });
  account = { server: server.url, ...server.visitors.signIn(server.visitors.people.credits as never) };
  await offline.watch.run();
  expect(kept().pieces.get("title:title")?.json).toBe('"Written offline"');
});

test("a copy of the game that was put back gives way to the account's newer version, which says so", async () => {
  const one = await computer("one");
  await one.session.edit({ type: "rename", title: "Good" });
  await one.watch.run();
  await one.sessions.closeAll();
  await bring(one.session.dir, join(folder, "backup"), ".plumora");
  const spoilt = await computer("one");
  await spoilt.session.edit({ type: "rename", title: "Spoilt" });
  await spoilt.watch.run();
  expect(spoilt.watch.status).not.toHaveProperty("notes");
  await spoilt.sessions.closeAll();
  await rm(one.session.dir, { recursive: true });
  await bring(join(folder, "backup"), one.session.dir, ".plumora");

  const { store, sessions } = spoilt;
  // No run is called: opening the game starts the exchange by itself, hence the waiting.
  const session = await sessions.session(one.session.id);
  await vi.waitFor(() =>
    expect(watchOf(session).status).toMatchObject({ notes: [expect.stringContaining("it is back")] }),
  );
  expect((await store.list())[0]?.title).toBe("Spoilt");
  // The takeover is the newest step, so undoing it returns to the copy that was put back, with its
  // title "Good".
  const [step] = session.changes.list(1);
  expect(await session.changes.undo(step?.id ?? "")).toMatchObject({ ok: true });
  expect(session.design.title).toBe("Good");
});

test("a game that was removed from the account counts as kept no more, and can be kept anew", async () => {
  const one = await computer("one");
  const isKept = async () => (await one.store.list())[0]?.kept === true;
  const copy = kept();
  expect(await readFile(syncFile(one.session.dir), "utf8")).not.toContain("ada@");
  // A bare 404 doesn't prove that the account dropped the game, so it has to stay kept.
  server.trouble.fails = { address: /sync/, status: 404 }; // as a proxy does
  await one.watch.run();
  server.trouble.fails = null;
  expect([one.watch.status?.state, await isKept()]).toEqual(["error", true]);

  // The token is made for the same person as before, so what marks this as another account is the
  // email. That this account lacks the game says nothing about the first one's copy.
  const [mine, { token }] = [account, server.visitors.signIn(server.visitors.people.credits as never)];
  server.games.clear(); // as another account sees it
  account = { server: server.url, token, email: "ben@example.com" };
  await one.watch.run();
  expect(one.watch.status).toMatchObject({ error: "This game is kept in another account." });
  account = mine;
  await one.watch.run();
  expect(one.watch.status).toMatchObject({ error: expect.stringContaining("doesn't keep this game any more") });
  expect(await isKept()).toBe(false);
  server.games.set(copy.id, copy); // somebody else was signed in
  await one.watch.run();
  expect([one.watch.status?.state, await isKept()]).toEqual(["synced", true]);

  server.games.clear();
  // This run notices the loss; keep then puts the game there anew, and kept() finds that new copy.
  await one.watch.run();
  await one.watch.keep();
  expect([kept().name, await isKept()]).toEqual(["Untitled game", true]);
});

test("a game whose sending was cut short isn't whole in the account, and goes on there", async () => {
  const one = await computer("one");
  const id = await one.store.create();
  const session = await one.sessions.session(id);
  const listed = async () => (await one.store.list()).find((game) => game.id === id);
  server.trouble.fails = { address: /sync/, status: 500 };
  // The game already counts as kept when its sending fails, so a plain run, without another keep,
  // must be able to finish it.
  await expect(watchOf(session).keep()).rejects.toThrow();
  expect(await listed()).toMatchObject({ kept: true, halfSent: true });
  server.trouble.fails = null;
  await watchOf(session).run();
  expect(await listed()).toMatchObject({ kept: true });
  expect(await listed()).not.toHaveProperty("halfSent");
});

test("pictures that other programs change in place are found when the game is shown again", async () => {
  const one = await computer("one");
  await mkdir(dataPath(one.session.dir, "images"));
  await writeFile(one.picture("img_a.png"), "first");
  // Writing into an existing file leaves its folder's time alone, while adding a file changes it.
  // From 0, that change shows however coarse the clock is; so img_b is found below without
  // refreshed, and the new img_a only with it.
  await utimes(dataPath(one.session.dir, "images"), 0, 0);
  await one.watch.run();
  await writeFile(one.picture("img_a.png"), "second");
  await one.watch.run();
  expect(`${kept().files.get("img_a.png")}`).toBe("first"); // not every file is looked at each minute
  await one.sessions.refreshed(one.session.id);
  await one.watch.run();
  expect(`${kept().files.get("img_a.png")}`).toBe("second");
  await writeFile(one.picture("img_b.png"), "new");
  await one.watch.run();
  expect(`${kept().files.get("img_b.png")}`).toBe("new");
});

test("a burst of edits is one exchange, and the last ones still go out when the game closes", async () => {
  const { session, sessions, watch } = await computer("one");
  const rev = kept().rev;
  for (const title of ["A", "B", "C"]) await session.edit({ type: "rename", title });
  watch.soon(20);
  await vi.waitFor(() => expect(kept().rev).toBe(rev + 1));
  await watch.run();
  await session.edit({ type: "rename", title: "D" });
  // No run follows the last edit: closing has to wait until it has been sent.
  await sessions.close(session.id);
  expect(kept().pieces.get("title:title")?.json).toBe('"D"');
});

test("a game that can't be fetched leaves nothing behind", async () => {
  await computer("one");
  const store = new ProjectStore(() => join(folder, "three"));
  await mkdir(store.root);
  // A name has to be text, so with a 7 this piece can't become part of a design, and fetching
  // rejects.
  kept().pieces.set("node:n_1", { json: '{"id":"n_1","name":7}', rev: 1 });
  await expect(fetchAccountGame(store, account as AccountAccess, kept().id)).rejects.toThrow();
  kept().pieces.delete("node:n_1");
  kept().files.set("img_a.png", Buffer.from("hero"));
  // With the bad piece gone, fetching gets further and fails at the picture instead. Neither
  // attempt may leave a half-made folder in the store.
  server.trouble.fails = { address: /files/, status: 500 };
  await expect(fetchAccountGame(store, account as AccountAccess, kept().id)).rejects.toThrow("HTTP 500");
  expect(await readdir(store.root)).toEqual([]);
  server.trouble.fails = null;
  const id = await fetchAccountGame(store, account as AccountAccess, kept().id);
  expect((await stat(dataPath(store.dir(id), "images", "img_a.png"))).size).toBe(4);
});
