import { rm } from "node:fs/promises";
import { join } from "node:path";
import { clickOn, settled, waitFor } from "./hands.ts";
import { newUser } from "./studio.ts";
import { makeGame } from "./whole-road.ts";

/** The studio with a game in it, as a picture. `tests` is this file's folder, and `built` the stand-in for the engine. */
export async function takePicture(tests: string, built: string): Promise<Uint8Array> {
  await using user = await newUser();
  const projects = join(tests, "..", "vendor", "picture"); // in a temporary folder, the setup would have something to fix
  const { page, quit, account } = await makeGame({ ...user, projects }, tests, built);
  await using _server = account;
  await clickOn(page, "nav ::-p-text(Library)");
  await waitFor(page, "Cave rat");
  await page.mouse.move(0, 0);
  await page.waitForFunction(
    "[...document.images].every(({ complete, naturalWidth }) => complete && naturalWidth > 0)",
  );
  await settled(page);
  const picture = await page.screenshot({ type: "webp", quality: 90 });
  await quit();
  await rm(projects, { recursive: true });
  return picture;
}
