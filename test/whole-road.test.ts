/*
 * Has makeGame go from the first sentence to a built game, then looks at the result: the build,
 * the pictures on the board and any failure told on the page.
 */
import { expect, test } from "vitest";
import { newUser } from "./studio.ts";
import { makeGame } from "./whole-road.ts";

test.skipIf(process.platform === "win32")(
  "four messages to the partner make a game, from its idea to the one that is played",
  { timeout: 300_000 },
  async () => {
    await using user = await newUser();
    const { page, quit, account } = await makeGame(user);
    await using _server = account;
    const game = await page.evaluate(async () => {
      const [game] = await plumora.projects.list();
      return plumora.projects.open(game?.id ?? "");
    });
    expect(game.build).toMatchObject({ state: "ok", hasWebBuild: true });
    // Compares names, not a count, so that a failure tells which ones lack a picture.
    expect(game.design.board.filter(({ image }) => !image).map(({ name }) => name)).toEqual([]);
    const failed = await page.evaluate("document.body.innerText.match(/.*didn't work.*/g)");
    expect(failed).toBeNull();
    await quit();
  },
);
