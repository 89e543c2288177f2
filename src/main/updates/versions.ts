/** The versions of an installed studio that were brought to this computer, and what was seen of each. Start-up reads them first. */
import { readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { isNewer } from "../../shared/updates.ts";
import { startAgain } from "../app/start-again.ts";

export const VERSION = /^\d+\.\d+\.\d+(-[A-Za-z0-9.-]+)?$/;
/** How often a version is started that has never opened its window. */
const TRIES = 2;
/** Names the version that this process is trying, for as long as that one has no window. */
const TRYING = "PLUMORA_TRYING_VERSION";

/** What was seen of a version on this computer. It outlives the version's folder. */
type Seen = {
  /** It has drawn its page once: then it is sound, whatever keeps a later start from doing so. */
  opened?: boolean;
  /** Its starts, as long as it has opened none. */
  tries?: number;
  /** Its program ended by itself before there was a window. */
  failed?: boolean;
  downloads?: number;
};

function seenFile(folder: string, version: string): string {
  return join(folder, `.${version}.seen`);
}

export async function seenOf(folder: string, version: string): Promise<Seen> {
  const text = await readFile(seenFile(folder, version), "utf8").catch(() => "{}");
  try {
    return { ...JSON.parse(text) };
  } catch {
    return {}; // cut short: it is tried once more
  }
}

/** A disk that takes no note keeps no version from starting. */
export async function note(folder: string, version: string, seen: Seen): Promise<void> {
  await writeFile(seenFile(folder, version), JSON.stringify(seen)).catch(() => {});
}

export function isRefused({ opened, tries = 0 }: Seen): boolean {
  return !opened && tries >= TRIES;
}

const PROGRAM = ["build", "studio", "main", "main.js"];
const PAGE = ["build", "studio", "page", "index.html"];

export async function isWhole(version: string): Promise<boolean> {
  const sizes = [PROGRAM, PAGE].map((path) => stat(join(version, ...path)).then(({ size }) => size));
  return (await Promise.all(sizes).catch(() => [0])).every((size) => size > 0);
}

/** What can't be removed now, is with a later version. */
export async function remove(path: string): Promise<void> {
  await rm(path, { recursive: true, force: true }).catch(() => {});
}

/** With what was seen of it, or one that is wanted again would count as one that doesn't start. */
export async function forgetVersion(folder: string, version: string): Promise<void> {
  for (const path of [join(folder, version), seenFile(folder, version)]) await remove(path);
}

/**
 * Starts the newest version that was brought here, and comes back when there is none that starts. Then this one opens the
 * window. `release` makes way for it as the only studio.
 */
export async function startNewer(folder: string, version: string, release: () => Promise<void>): Promise<void> {
  const next = await newerVersion(folder, version);
  if (!next) return;
  await release();
  const { opened } = await seenOf(folder, next);
  process.env[TRYING] = next;
  // One that gives up before it has ever had a window leaves the user with this version, not with nothing.
  process.once("exit", (code) => {
    if (code !== 0 && !opened && process.env[TRYING]) startAgain();
  });
  try {
    await import(pathToFileURL(join(folder, next, ...PROGRAM)).href); // a sound studio ends the process itself
  } catch (error) {
    console.error(error);
  }
  if (!process.env[TRYING]) return process.exit(1); // it had its window, and the user has seen it go
  await note(folder, next, { ...(await seenOf(folder, next)), failed: true });
  startAgain(); // in a process of its own: the version that failed may have left anything behind in this one
  process.exit();
}

/** The newest version that can be tried. One that fails by itself is left out, with all newer ones, until a window opens. */
export async function newerVersion(folder: string, version: string): Promise<string | null> {
  const { [TRYING]: failing } = process.env;
  const newer = (await versionsIn(folder)).filter(
    (other) => isNewer(other, version) && (!failing || isNewer(failing, other)),
  );
  for (const name of newer.sort((a, b) => (isNewer(a, b) ? -1 : 1))) {
    const seen = await seenOf(folder, name);
    if (isRefused(seen) || !(await isWhole(join(folder, name)))) continue;
    if (!seen.opened) await note(folder, name, { ...seen, tries: (seen.tries ?? 0) + 1 });
    return name;
  }
  return null;
}

async function versionsIn(folder: string): Promise<string[]> {
  return (await readdir(folder).catch(() => [])).filter((name) => VERSION.test(name));
}

/** This version has drawn its page: it can be started again, and nobody needs to go back to an older one. */
export async function hasStarted(folder: string, version: string): Promise<void> {
  delete process.env[TRYING];
  if ((await versionsIn(folder)).includes(version)) await note(folder, version, { opened: true });
  for (const older of (await versionsIn(folder)).filter((other) => isNewer(version, other))) {
    await remove(join(folder, older)); // or the next start does
  }
}
