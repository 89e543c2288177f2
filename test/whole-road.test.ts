import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startAccountServer } from "./account/server.ts";
import { installAgents } from "./agent/install.ts";
import { story } from "./agent/story.ts";
import { installGodot } from "./engine/install.ts";
import { press, waitFor } from "./hands.ts";
import { newUser, startStudio } from "./studio.ts";

test.skipIf(process.platform === "win32")(
  "four messages to the partner make a game, from its idea to the one that is played",
  { timeout: 300_000 },
  async () => {
    await using server = await startAccountServer();
    await using user = await newUser();
    const folder = join(user.userData, "..");
    const agents = await installAgents(join(folder, "agents"));
    await agents.plan(...(await story("test/taught-game")));
    await installGodot(join(folder, "engine"));
    const opened = join(folder, "opened");
    const { page, quit } = await startStudio(user, {
      ...agents.env,
      PLUMORA_ACCOUNT_SERVER: server.url,
      PLUMORA_GODOT_BASE: join(folder, "engine"),
      PLUMORA_OPEN_URLS: opened,
    });
    page.setDefaultTimeout(120_000);

    const signingIn = page.evaluate(() => plumora.account.signIn());
    await expect.poll(() => readFile(opened, "utf8").catch(() => "")).toContain("/connect?");
    await fetch(`${(await readFile(opened, "utf8")).trim()}&as=credits`);
    expect(await signingIn).toMatchObject({ signedIn: true });
    await page.evaluate(async () => {
      await plumora.mcp.setEnabled(true);
      await plumora.settings.setChat({ art: "yolo" });
    });

    await press(page, "Control+n");
    await waitFor(page, "What are you making?");
    await page.waitForSelector("h1 :focus"); // it begins with its name
    const say = async (text: string, answer: string) => {
      await page.focus("[aria-label='Message to the Design partner']");
      await page.keyboard.type(text);
      await press(page, "Enter");
      await waitFor(page, answer);
      await page.waitForFunction("!document.querySelector('[aria-label=Stop]')");
    };
    const idea = say("A cave game with a rat", "Say objects next");
    await page.locator("::-p-text(All of it)").click();
    await page.locator("::-p-text(Send answers)").click();
    await idea;
    await say("objects", "Say draw next");
    await say("draw", "Say build next");
    await say("build", "It's built: press Play.");

    const game = await page.evaluate(async () => {
      const [game] = await plumora.projects.list();
      return plumora.projects.open(game?.id ?? "");
    });
    expect(game.build).toMatchObject({ state: "ok", hasWebBuild: true });
    expect(game.design.board.filter(({ image }) => !image).map(({ name }) => name)).toEqual([]);
    const failed = await page.evaluate("document.body.innerText.match(/.*didn't work.*/g)");
    expect(failed).toBeNull();
    await quit();
  },
);
