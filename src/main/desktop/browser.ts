import { createHash } from "node:crypto";
import { accessSync, constants, statSync } from "node:fs";
import { homedir } from "node:os";
import { basename, delimiter, join } from "node:path";

const MAC_APPS = ["Google Chrome", "Chromium", "Microsoft Edge", "Brave Browser"];

const WINDOWS_PROGRAMS = [
  ["Google", "Chrome", "Application", "chrome.exe"],
  ["Chromium", "Application", "chrome.exe"],
  ["Microsoft", "Edge", "Application", "msedge.exe"],
  ["BraveSoftware", "Brave-Browser", "Application", "brave.exe"],
];

const NAMES_ON_PATH = [
  "google-chrome",
  "google-chrome-stable",
  "chromium",
  "chromium-browser",
  "microsoft-edge",
  "microsoft-edge-stable",
  "brave-browser",
  "brave",
];

/**
 * The Chromium-family browser of this machine, or null. Where PLUMORA_BROWSER names one, by its path or its name on the
 * PATH, no other takes its place: that would hide the mistake.
 */
export function findBrowser(): string | null {
  const named = process.env.PLUMORA_BROWSER;
  if (!named) return usualPlaces().find(isProgram) ?? onPath(NAMES_ON_PATH);
  if (basename(named) === named) return onPath([named]);
  return isProgram(named) ? named : null;
}

/** What to tell the user when `findBrowser` finds none. */
export function noBrowser(): string {
  const named = process.env.PLUMORA_BROWSER;
  if (named) return `PLUMORA_BROWSER names "${named}", which is no program of this computer.`;
  return "The studio's window needs Chrome, Edge, Chromium or Brave: install one of them, then start again.";
}

/**
 * The folder in which the window's browser keeps its data. One that is a snap, as Ubuntu's own Chromium, may touch no hidden
 * folder of the user's, but has one of its own: each data folder has its profile there.
 */
export function windowProfile(browser: string, userData: string): string {
  const [, snap] = /^\/snap\/(?:bin\/)?([^/.]+)/.exec(browser) ?? [];
  if (!snap) return join(userData, "window");
  const name = createHash("sha256").update(userData).digest("hex").slice(0, 16);
  return join(homedir(), "snap", snap, "common", `plumora-engine-${name}`);
}

function usualPlaces(): string[] {
  const { env, platform } = process;
  if (platform === "darwin") {
    return ["/Applications", join(env.HOME ?? "", "Applications")].flatMap((folder) =>
      MAC_APPS.map((app) => join(folder, `${app}.app`, "Contents", "MacOS", app)),
    );
  }
  if (platform === "win32") {
    const folders = [env.PROGRAMFILES, env["PROGRAMFILES(X86)"], env.LOCALAPPDATA].filter((folder) => !!folder);
    return WINDOWS_PROGRAMS.flatMap((parts) => folders.map((folder) => join(folder ?? "", ...parts)));
  }
  return [];
}

function onPath(names: string[]): string | null {
  const folders = (process.env.PATH ?? "").split(delimiter).filter((folder) => folder !== "");
  for (const name of names) {
    const program = process.platform === "win32" && !name.endsWith(".exe") ? `${name}.exe` : name;
    const found = folders.map((folder) => join(folder, program)).find(isProgram);
    if (found) return found;
  }
  return null;
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
