/*
 * Prepares an account server, agents with a planned story and an engine, starts a studio whose
 * environment points at them, signs in and holds the conversation that makes the game. All three
 * have to be in place before the start, which gets their addresses and folders. The caller gets
 * the studio still running, and the server to dispose of.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { startAccountServer } from "./account/server.ts";
import { installAgents } from "./agent/install.ts";
import { story } from "./agent/story.ts";
import { installGodot } from "./engine/install.ts";
import { clickOn, press, waitFor } from "./hands.ts";
import { type Folders, type Studio, startStudio } from "./studio.ts";

/**
 * A studio in which a game was made from its first sentence on, by four messages to the partner. `tests` is this file's
 * folder, and `built` the stand-in for the engine, for whoever isn't a test.
 */
export async function makeGame(
  user: Folders,
  tests = import.meta.dirname,
  built?: string,
): Promise<Studio & { account: AsyncDisposable }> {
  const server = await startAccountServer();
  const folder = join(user.userData, "..");
  const agents = await installAgents(join(folder, "agents"), join(tests, "agent"));
  await agents.plan(...(await story(join(tests, "taught-game"))));
  await installGodot(join(folder, "engine"), undefined, built === undefined ? undefined : Promise.resolve(built));
  const opened = join(folder, "opened");
  const studio = await startStudio(user, {
    ...agents.env,
    PLUMORA_ACCOUNT_SERVER: server.url,
    PLUMORA_GODOT_BASE: join(folder, "engine"),
    PLUMORA_OPEN_URLS: opened,
  });
  const { page } = studio;
  page.setDefaultTimeout(120_000);

  await page.evaluate(async () => {
    await plumora.mcp.setEnabled(true);
    await plumora.settings.setChat({ art: "yolo" });
  });
  // Not awaited yet: it ends only after the address it opens has been visited, which the fetch
  // below does.
  const signingIn = page.evaluate(() => plumora.account.signIn());
  // Before the file exists it reads as empty, so the loop keeps looking.
  const address = () => readFile(opened, "utf8").catch(() => "");
  while (!(await address()).includes("/connect?")) await wait(50);
  await fetch(`${(await address()).trim()}&as=credits`);
  if (!(await signingIn).signedIn) throw new Error("nobody is signed in");

  await press(page, "Control+n");
  await waitFor(page, "What are you making?");
  await page.waitForSelector("h1 :focus"); // it begins with its name
  const say = async (text: string, answer: string) => {
    await page.focus("[aria-label='Message to the Design partner']");
    await page.keyboard.type(text);
    await press(page, "Enter");
    await waitFor(page, answer);
    // The answer can be on screen before the partner is done; the next message waits until Stop is
    // gone.
    await page.waitForFunction("!document.querySelector('[aria-label=Stop]')");
  };
  // Left pending, since the partner asks questions first: awaited here, it would never see them
  // answered.
  const idea = say("A cave game with a rat", "Say objects next");
  await clickOn(page, "::-p-text(All of it)");
  await clickOn(page, "::-p-text(Send answers)");
  await idea;
  await say("objects", "Say draw next");
  await say("draw", "Say build next");
  await say("build", "It's built: press Play.");
  return { ...studio, account: server };
}
