import { existsSync } from "node:fs";
import { join } from "node:path";
import { findBrowser, noBrowser, windowProfile } from "../desktop/browser.ts";
import { callWindow } from "../desktop/call-window.ts";
import { listen } from "../desktop/listen.ts";
import { becomeOnlyStudio } from "../desktop/single.ts";
import { startNewer } from "../updates/versions.ts";
import { isHeadless, reachThisComputerDirectly } from "./environment.ts";
import { APP_NAME, appFolder, applicationData, isPackaged, ownPackage } from "./paths.ts";

// Whatever is imported above delays the window: its browser is called first, and the studio is loaded while that starts up.

async function start(): Promise<void> {
  reachThisComputerDirectly();
  const browser = findBrowser();
  if (!browser) return stop(noBrowser());

  const userData = process.env.PLUMORA_USER_DATA || join(applicationData(), APP_NAME);
  if (!process.env.PLUMORA_USER_DATA && !existsSync(userData)) {
    const { moveOldDataFolder } = await import("../games/upgrade.ts");
    await moveOldDataFolder(applicationData(), userData);
  }
  const only = await becomeOnlyStudio(userData).catch(cantWrite);
  if ("message" in only) {
    console.log(only.message);
    process.exit(only.answers ? 0 : 1);
  }

  const { version, publisher } = ownPackage;
  if (isPackaged) await startNewer(join(userData, "versions"), version, only.release);

  const { PLUMORA_DEBUG_PORT: debugPort } = process.env; // from whoever starts the studio, never from a file that lies there
  const variables = join(appFolder, ".env.local");
  if (!isPackaged && existsSync(variables)) process.loadEnvFile(variables);

  const listening = await listen(join(userData, "window.json"));
  const profile = windowProfile(browser, userData);
  const called = await callWindow({ browser, profile, listening, headless: isHeadless(), debugPort }).catch(cantWrite);
  const { runStudio } = await import("./studio.ts");
  await runStudio({ version, publisher, userData, only, browser, listening, called });
}

async function cantWrite(error: Error): Promise<never> {
  const { inPlainWords } = await import("../games/files.ts");
  const remedy = "Put that right, or name another folder in PLUMORA_USER_DATA, then start again.";
  return stop(`The studio can't write to its data folder. ${inPlainWords(error)} ${remedy}`);
}

/** For what the user can put right. A fault of the studio's own keeps its stack trace. */
function stop(sentence: string): never {
  console.error(sentence);
  process.exit(1);
}

await start();
