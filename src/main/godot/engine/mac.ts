/** What applications of the engine need on a Mac besides their files. */
import { execFile } from "node:child_process";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import type { GodotInstall } from "./godot-install.ts";

const run = promisify(execFile);

/**
 * Without the developer tools a Mac may ask the user to install them whenever something is signed. So it is tried until it
 * fails once, and then again when the studio has been started anew.
 */
export const signing = { works: true };

export async function sign(app: string): Promise<void> {
  try {
    await run("codesign", ["--force", "--deep", "--sign", "-", app]);
  } catch (error) {
    signing.works = false;
    throw error;
  }
}

/** Whether a program runs whose path begins like this. What runs can't be changed. */
export function isInUse(path: string): Promise<boolean> {
  const pattern = path.replace(/[.*+?^${}()|[\]\\]/g, "\\$&"); // which `pgrep` takes
  return run("pgrep", ["-f", pattern]).then(
    () => true,
    () => false,
  );
}

/** Keeps the engine's icon out of the Dock while it works for the studio. */
export async function hideFromDock({ dir }: Pick<GodotInstall, "dir">): Promise<void> {
  if (process.platform !== "darwin" || !signing.works) return;
  const app = join(dir, "Godot.app");
  const settings = join(app, "Contents", "Info.plist");
  const before = await readFile(settings, "utf8").catch(() => null);
  if (before === null || before.includes("<key>LSUIElement</key>")) return;
  if (await isInUse(join(app, "Contents", "MacOS", "Godot"))) return; // the next run finds it at rest
  try {
    await run("/usr/libexec/PlistBuddy", ["-c", "Add :LSUIElement bool true", settings]);
    await sign(app);
  } catch {
    await writeFile(settings, before); // with another signature than its own, it wouldn't start
  }
}
