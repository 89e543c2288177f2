import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, afterEach, beforeAll, expect } from "vitest";
import { dataPath } from "../src/main/games/game-folder.ts";
import type { Edit } from "../src/shared/edits/edit.ts";
import { smallGame } from "../src/shared/edits/testing/small-game.ts";
import { type AccountServer, startAccountServer } from "./account/server.ts";
import { signIn } from "./account/sign-in.ts";
import { clickOn, settled, waitFor } from "./hands.ts";
import { type Folders, newUser, type Studio, startStudio } from "./studio.ts";

type User = Folders & AsyncDisposable;

/**
 * One studio for the tests of a file: a start costs more than most of them. It is there once the first one begins, and each
 * comes home first. Whatever is about starting, quitting or a new user has a studio of its own.
 */
export function sharedStudio<Started extends Studio>(start: (user: Folders) => Promise<Started>) {
  const shared = {} as Started & { user: User };
  beforeAll(async () => {
    shared.user = await newUser();
    Object.assign(shared, await start(shared.user));
  });
  // What is still to be saved would join the game that the next test puts in the same folder.
  afterEach(() => shared.page.evaluate(() => plumora.projects.unsaved()));
  afterAll(async () => {
    await using _user = shared.user;
    expect(await shared.quit()).toBe(0);
  });
  return shared;
}

/** The same for a user with credits on an account server of their own. */
export function sharedStudioWithAccount() {
  let server: AccountServer;
  beforeAll(async () => {
    server = await startAccountServer();
  });
  afterAll(() => server[Symbol.asyncDispose]());
  return sharedStudio(async (user) => {
    await signIn(user, server);
    return { server, ...(await startStudio(user, { PLUMORA_ACCOUNT_SERVER: server.url })) };
  });
}

/** Home, as a window shows it that remembers nothing. */
export async function comeHome(page: Page): Promise<void> {
  await page.mouse.reset();
  await page.setViewport(null);
  // Just before the new page begins: the old one can still note where the user is in a game.
  const { identifier } = await page.evaluateOnNewDocument(() => localStorage.clear());
  await page.reload();
  await page.removeScriptToEvaluateOnNewDocument(identifier);
  await waitFor(page, "New game");
}

/** A game in the user's folder, as another studio has left it. */
export async function addGame({ projects }: Folders, id: string, design: object = smallGame): Promise<void> {
  const folder = dataPath(join(projects, id));
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, "design.json"), JSON.stringify(design));
}

/** Opens one of the user's games from home. */
export async function openGame(page: Page, id: string): Promise<void> {
  await comeHome(page);
  await settled(page);
  await clickOn(page, `[data-games=tiles] [data-game="${id}"]`, { count: 2 });
  await page.waitForSelector("nav [role=tab]");
}

/** Opens a new game, as these edits have made it, and gives its id. */
export async function openNewGame(page: Page, ...edits: Edit[]): Promise<string> {
  const id = await page.evaluate(async (edits) => {
    const { id } = await plumora.projects.create();
    for (const edit of edits) await plumora.project.edit(id, edit);
    return id;
  }, edits);
  await openGame(page, id);
  return id;
}
