/*
 * Starts the studio as real processes, ends them in several ways, and checks exit codes, output
 * and what is left on disk. Tests that work in the window take `startStudio`. Where a process may
 * end without a window, they take `runStudio` and wait for `ended`. Each test has a user of its
 * own, whose disposal kills what still runs and removes the folders.
 */
import { cp, mkdir, readFile, symlink, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, test } from "vitest";
import { clickOn } from "./hands.ts";
import { newUser, runStudio, startStudio } from "./studio.ts";

const design = (folder: string, id: string) => join(folder, id, ".plumora", "design.json");

test("a game made, edited, closed, reopened and undone through the bridge alone", async () => {
  await using user = await newUser();
  const first = await startStudio(user);
  const id = await first.page.evaluate(async () => {
    const game = await plumora.projects.create();
    await plumora.project.edit(game.id, { type: "rename", title: "Last Light" });
    const added = await plumora.project.edit(game.id, { type: "node.add", node: { name: "Keeper" } });
    if (!added.ok || !added.id) throw new Error("not added");
    return game.id;
  });
  expect(await first.quit()).toBe(0);

  const second = await startStudio(user);
  const after = await second.page.evaluate(async (id) => {
    // Listening begins before the undo, or its notice could pass unheard and the wait below would
    // never end.
    const pushed = new Promise((resolve) => plumora.onProjectChanged(resolve));
    const { design } = await plumora.projects.open(id);
    // The list holds the added object first and the new title second. Undoing the second takes
    // back the older change alone: the title returns, and the object stays on the board.
    const [, renamed] = await plumora.changes.list(id); // newest first
    const undone = await plumora.changes.undo(id, renamed?.id ?? "");
    await pushed;
    const { design: now } = await plumora.projects.open(id);
    const failure = await plumora.projects.open("No game").catch((error) => error.message);
    return { stored: design.title, undone: undone.ok, title: now.title, objects: now.board.length, failure };
  }, id);
  expect(after).toEqual({
    stored: "Last Light",
    undone: true,
    title: "Untitled game",
    objects: 1,
    failure: "Error invoking remote method 'projects:open': Error: invalid project id",
  });
  await second.quit();
  // Read after the studio has ended, so this is what the disk holds and not what a process
  // remembers.
  expect(JSON.parse(await readFile(design(user.projects, id), "utf8")).title).toBe("Untitled game");
});

test("two starts at once give one window, and a killed studio leaves nothing in the way", async () => {
  await using user = await newUser();
  const killed = await startStudio(user);
  killed.process.kill("SIGKILL");
  await killed.ended;

  const starts = [runStudio(user), runStudio(user), runStudio(user)];
  const codes: (number | null)[] = [];
  // Collects the codes as the starts end. The one that keeps the window adds none, so two zeros
  // mean that two gave way.
  for (const { ended } of starts) void ended.then((code) => codes.push(code));
  await expect.poll(() => codes).toEqual([0, 0]);
  // The third has the window: whoever starts now is sent to it, too.
  expect(await runStudio(user).ended).toBe(0);
  // Still two: the later start has ended by itself and didn't take the window from the one that
  // had it.
  expect(codes).toHaveLength(2);
  await Promise.all(starts.map(({ quit }) => quit()));
});

test("the window stays while something isn't saved, and a start while it closes gets a window of its own", async () => {
  await using user = await newUser();
  const { page, ended } = await startStudio(user);
  const closeWith = async (beforeClose: string) => {
    // Stands in for the page's own saving. A list with a sentence in it holds the window back, and
    // an empty list lets it close.
    await page.evaluate(`plumoraBeforeClose = ${beforeClose}`);
    await page.close({ runBeforeUnload: true });
  };
  await clickOn(page, "body"); // a page that nobody has touched can't hold its window back, and has nothing to lose
  await closeWith(`async () => ["Last Light: the disk is full"]`);
  await page.waitForFunction(`document.body.innerText.includes("the disk is full")`);
  await page.keyboard.press("Escape");
  await page.waitForFunction(`!document.body.innerText.includes("the disk is full")`);

  // The timer hands `[]` to `saved` after a second, so the next start falls into the time in which
  // the first studio is closing.
  await closeWith("() => new Promise((saved) => setTimeout(saved, 1000, []))");
  const next = await startStudio(user);
  expect(await ended).toBe(0);
  expect(await next.page.title()).toBe("Plumora Engine");
  await next.quit();
});

test("killing the studio while it starts never keeps it from starting again", async () => {
  await using user = await newUser();
  // The delays spread the kill over different moments of a start. Each process is waited for, so
  // no two of them overlap.
  for (const ms of [40, 120, 200, 300, 450]) {
    const start = runStudio(user);
    await wait(ms);
    start.process.kill("SIGKILL");
    await start.ended;
  }
  const studio = await startStudio(user);
  expect(await studio.page.title()).toBe("Plumora Engine");
  expect(await studio.quit()).toBe(0);
});

test.each(["running", "window"])("a data folder in which %j can't be written ends in a sentence", async (name) => {
  await using user = await newUser();
  await mkdir(user.userData);
  // A plain file now has the name that the studio needs for itself in its data folder.
  await writeFile(join(user.userData, name), "");
  const { ended, output } = runStudio(user);
  expect(await ended).toBe(1);
  expect(output()).toMatch(/^The studio can't write to its data folder\. .+\n$/);
});

test.skipIf(process.platform === "win32")("a file beside the source sets variables, but opens no port", async () => {
  await using user = await newUser();
  const source = join(user.userData, "source");
  const main = join(source, "build", "studio", "main");
  await mkdir(join(source, "src"), { recursive: true });
  // Copied, not linked: Node follows a link to the real path, and the program would then run from
  // outside `source`.
  await cp(join(process.env.STUDIO_BUILD ?? "", "main"), main, { recursive: true });
  for (const name of ["node_modules", "package.json", "resources"]) await symlink(resolve(name), join(source, name));
  await writeFile(join(source, ".env.local"), "OF_THE_FILE=read\nPLUMORA_DEBUG_PORT=0\n");
  const browser = join(source, "browser");
  // Plays the browser: it notes the file's variable and its own arguments in `browser.called`,
  // then fails, which ends the studio with 1. The variable gets there only if the studio has read
  // `.env.local` and passed it on.
  await writeFile(browser, `#!/bin/sh\necho "$OF_THE_FILE" "$@" >> "$0.called"\nexit 1\n`, { mode: 0o755 });
  expect(await runStudio(user, { PLUMORA_BROWSER: browser }, join(main, "main.js")).ended).toBe(1);
  const called = await readFile(`${browser}.called`, "utf8");
  expect(called).toMatch(/^read .*--remote-debugging-pipe/);
  // `runStudio` sets no debug port itself, unlike `startStudio`, so the one in the file is the
  // only one that could have opened it.
  expect(called).not.toContain("--remote-debugging-port");
});
