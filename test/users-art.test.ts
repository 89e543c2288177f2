/*
 * Checks that pictures which are paid for reach the game, and aren't paid for twice, when the
 * studio ends while they are under way. Two tests kill it once receipts are in the game's paid
 * folder and start it again for the same user; the third closes the window and then has the studio
 * quit. The proof is in two places: the server's count of POST /images, and the game as the page
 * or its files show it.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { ProjectState } from "../src/shared/games.ts";
import { estimate } from "../src/shared/planning/estimate.ts";
import { startAccountServer } from "./account/server.ts";
import { signIn } from "./account/sign-in.ts";
import { madePicture } from "./generation-server.ts";
import { clickOn, waitFor } from "./hands.ts";
import { paint } from "./painter.ts";
import { newUser, type Studio, startStudio } from "./studio.ts";

const OBJECTS = [
  { name: "Mira", kind: "character" },
  { name: "Wolf", kind: "creature" },
  { name: "Harbor", kind: "environment" },
  { name: "Planks", kind: "tile", footprint: { w: 2, h: 2 } },
  ...["Barrel", "Net", "Crate", "Lamp", "Anchor", "Rope", "Bench", "Sign"].map((name) => ({ name, kind: "prop" })),
];

test("a game's art costs what its price had said, though the studio is killed in the middle of it", async () => {
  await using server = await startAccountServer();
  await using user = await newUser();
  await signIn(user, server);
  const env = { PLUMORA_ACCOUNT_SERVER: server.url };
  const first = await startStudio(user, env);
  const { id } = (await first.page.evaluate("plumora.projects.create()")) as ProjectState;
  // Writes a call as source text with the game's id as the first argument, so "project.edit" and
  // an edit become plumora.project.edit(id, edit). Arguments must survive JSON.
  const on = (studio: Studio, call: string, ...args: unknown[]) =>
    studio.page.evaluate(
      `plumora.${call}(${[id, ...args].map((arg) => JSON.stringify(arg)).join()})`,
    ) as Promise<unknown>;
  await on(first, "project.edit", { type: "style.set", preset: "painted", camera: "top-down" });
  for (const node of OBJECTS) await on(first, "project.edit", { type: "node.add", node });
  const { design } = (await first.page.evaluate(`plumora.projects.open("${id}")`)) as ProjectState;
  const ids = design.board.map((object) => object.id);
  // Taken before anything is drawn; the count of requests over both starts has to come to this
  // number.
  const { images } = estimate(design, { kind: "concepts", ids });

  void on(first, "project.generateImages", ids).catch(() => {}); // the studio will be gone
  const receipts = join(user.projects, id, ".plumora", "paid");
  // Four are paid for, and hardly one is in the game.
  const isPaid = async () => {
    const files = (await readdir(receipts)).filter((file) => file.endsWith(".json"));
    // A receipt that can't be read at this moment counts as one without facts, so the wait goes
    // on.
    const texts = await Promise.all(files.map((file) => readFile(join(receipts, file), "utf8").catch(() => "")));
    expect(server.count("POST /images")).toBe(4);
    expect(texts.filter((text) => !text.includes('"facts"'))).toEqual([]);
  };
  // Asked every 2 ms, since the moment between being paid for and being in the game may be short.
  // The readdir fails until the folder exists, and waitFor then tries again.
  await vi.waitFor(isPaid, { interval: 2, timeout: 10_000 });
  first.process.kill("SIGKILL");
  await first.ended;

  const second = await startStudio(user, env);
  const open = async () => (await second.page.evaluate(`plumora.projects.open("${id}")`)) as ProjectState;
  const undrawn = async () => (await open()).design.board.flatMap((object) => (object.image ? [] : [object.id]));
  // The ninth piece has a sheet of its own, which nobody has paid for yet.
  await vi.waitFor(async () => expect(await undrawn()).toHaveLength(1), { timeout: 60_000, interval: 100 });
  // Still 4: eleven of the twelve objects are drawn now, without a request by the second studio.
  expect(server.count("POST /images")).toBe(4);
  await on(second, "project.generateImages", await undrawn());
  expect((await open()).design.board.filter(({ image }) => !image?.sprite)).toEqual([]);
  expect(server.count("POST /images")).toBe(images);
  // The cover comes after the count, as the estimate is for the objects only.
  expect(await on(second, "project.generateCover", "A storm")).toMatchObject({ ok: true });
  expect(await second.quit()).toBe(0);
});

test("a cover that was paid for when the studio was killed is on the home screen at the next start", async () => {
  await using server = await startAccountServer();
  await using user = await newUser();
  await signIn(user, server);
  const env = { PLUMORA_ACCOUNT_SERVER: server.url };
  const first = await startStudio(user, env);
  const id = (await first.page.evaluate("plumora.projects.create().then((game) => game.id)")) as string;
  void first.page.evaluate(`plumora.project.generateCover("${id}")`).catch(() => {}); // the studio will be gone
  const receipts = join(user.projects, id, ".plumora", "paid");
  const isPaid = async () => expect((await readdir(receipts)).some((file) => file.endsWith(".0"))).toBe(true);
  await vi.waitFor(isPaid, { interval: 2, timeout: 10_000 });
  first.process.kill("SIGKILL");
  await first.ended;

  const { page, quit } = await startStudio(user, env);
  // The value of this text is its last expression, so each try sends a focus event and then reads
  // the page.
  const look = `dispatchEvent(new Event("focus")); document.body.innerText`; // whoever comes back to home sees its games anew
  await vi.waitFor(async () => expect(await page.evaluate(look)).toContain("New cover"));
  expect(server.count("POST /images")).toBe(1);
  await quit();
});

test("what is paid for and on its way isn't lost by closing the studio", async () => {
  await using server = await startAccountServer();
  await using user = await newUser();
  await signIn(user, server);
  const { page, quit } = await startStudio(user, { PLUMORA_ACCOUNT_SERVER: server.url });
  const id = await page.evaluate("plumora.projects.create().then((game) => game.id)");
  let answer = () => {};
  const mayAnswer = new Promise<void>((go) => {
    answer = go;
  });
  // Holds the response back until the test calls answer, so that the cover stays under way while
  // the window is closed.
  server.next("POST /images", async (response, request) => {
    const picture = await paint(request.body); // beforehand: the studio doesn't wait long for what is on its way
    await mayAnswer;
    await madePicture(picture)(response, request);
  });
  void page.evaluate(`plumora.project.generateCover("${id}")`).catch(() => {}); // the window is closed before it is there
  await vi.waitFor(() => expect(server.count("POST /images")).toBe(1));
  await clickOn(page, "body"); // a page that nobody has touched can't hold its window back
  // With runBeforeUnload the page may object, and close doesn't wait for it to be gone, so its
  // message can be read next.
  await page.close({ runBeforeUnload: true });
  await waitFor(page, "Still being made, and already paid for: the cover.");

  // The system ends the studio all the same.
  const ended = quit();
  // The picture is let go half a second after quit was called, so that it arrives while the studio
  // is ending.
  setTimeout(answer, 500);
  expect(await ended).toBe(0);
  const data = join(user.projects, `${id}`, ".plumora");
  const { cover } = JSON.parse(await readFile(join(data, "project.json"), "utf8"));
  // A busy computer may not get it into the game in time: then it waits for the next start.
  if (!cover) expect(await readdir(join(data, "paid"))).toContainEqual(expect.stringMatching(/\.0$/));
});
