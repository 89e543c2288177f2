import { execFile } from "node:child_process";
import { createHash, createPublicKey, verify } from "node:crypto";
import { createReadStream } from "node:fs";
import { mkdir, open, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import { z } from "zod";
import { isNewer } from "../../shared/updates.ts";
import { startAgain } from "../app/start-again.ts";
import type { Release, Updater } from "./updates.ts";

const FEED_LIMIT_MS = 30_000;
/** A line that brings nothing for so long has dropped. */
const SILENCE_MS = 60_000;
/** How often a version is started that has never opened its window. */
const TRIES = 2;
/** How often a version is brought: again once, where it came damaged or doesn't start. */
const DOWNLOADS = 2;
/** Names the version that this process is trying, for as long as that one has no window. */
const TRYING = "PLUMORA_TRYING_VERSION";
const VERSION = /^\d+\.\d+\.\d+(-[A-Za-z0-9.-]+)?$/;
/** What a killed studio left of a version on its way. */
const UNFINISHED = /^\..+\.(part|new)$/;

/** Who publishes the studio, as its own package names it. */
export const Publisher = z.object({
  /** The folder with "stable.json" and "beta.json". */
  feed: z.string(),
  /** The public half of the key (Ed25519, SPKI in base64) that every version is signed with. */
  key: z.string().optional(),
});
export type Publisher = z.infer<typeof Publisher>;

/** One file of the feed. The signature is over the text of `release`, letter for letter. */
const Feed = z.object({ release: z.string(), signature: z.string() });

const Manifest = z.object({
  version: z.string().regex(VERSION),
  notes: z.unknown(),
  /** By "linux-x64", "win32-x64", "darwin-arm64": a packed folder of the whole studio. */
  files: z.record(z.string(), z.object({ url: z.string(), size: z.number(), sha256: z.string() })),
});
type Manifest = z.infer<typeof Manifest>;

/**
 * New versions lie in folders of their own beside the user's data, and each start goes to the newest. So nothing that runs
 * is ever replaced, and no rights are needed. Only what the publisher of this copy has signed gets there.
 */
export function releaseFeed({ feed, key }: Publisher, folder: string, version: string): Updater {
  const manifests = new WeakMap<Release, Manifest>();

  return {
    async find(channel) {
      const response = await get(`${feed}/${channel}.json`, AbortSignal.timeout(FEED_LIMIT_MS));
      const { release, signature } = Feed.parse(await response.json());
      const manifest = Manifest.parse(JSON.parse(release));
      if (!isNewer(manifest.version, version) || (channel === "stable" && manifest.version.includes("-"))) return null;
      const publicKey = key && createPublicKey({ key: Buffer.from(key, "base64"), format: "der", type: "spki" });
      if (!publicKey || !verify(null, Buffer.from(release), publicKey, Buffer.from(signature, "base64"))) {
        throw new Error("the signature isn't this copy's publisher's");
      }
      const found = { version: manifest.version, notes: manifest.notes };
      manifests.set(found, manifest);
      return found;
    },

    async prepare(release, onProgress) {
      const { version, files } = manifests.get(release) as Manifest;
      const target = join(folder, version);
      const seen = await seenOf(folder, version);
      if (!isRefused(seen) && !seen.failed && (await isWhole(target))) return;
      if ((seen.downloads ?? 0) >= DOWNLOADS) throw new Error(`version ${version} doesn't start on this computer`);
      const file = files[`${process.platform}-${process.arch}`];
      if (!file) throw new Error(`version ${version} isn't there for this computer yet`);
      await mkdir(folder, { recursive: true });
      for (const name of await readdir(folder)) if (UNFINISHED.test(name)) await remove(join(folder, name));
      const packed = join(folder, `.${version}.part`); // no version's name: one cut short is never started
      const unpacked = join(folder, `.${version}.new`);
      try {
        await download(file.url, packed, file.size, onProgress);
        if ((await hashOf(packed)) !== file.sha256) throw new Error("the download was damaged on its way");
        await mkdir(unpacked);
        await promisify(execFile)("tar", ["-xzf", packed, "-C", unpacked]); // every system that we run on has it
        await note(folder, version, { downloads: (seen.downloads ?? 0) + 1 });
        if (!(await isWhole(unpacked))) throw new Error(`version ${version} came without its program`);
        await flush(unpacked); // a power cut soon after would leave empty files under a good name
        await remove(target);
        await rename(unpacked, target);
      } finally {
        for (const part of [packed, unpacked]) await remove(part);
      }
    },
  };
}

async function get(url: string, signal: AbortSignal): Promise<Response> {
  const response = await fetch(url, { signal, redirect: "follow" }).catch(
    (error: Error & { cause?: { code?: string } }) => {
      throw new Error(error.name === "TimeoutError" ? "ETIMEDOUT" : (error.cause?.code ?? `network: ${error.message}`));
    },
  );
  if (!response.ok) throw new Error(`the update site answered with HTTP ${response.status}`);
  return response;
}

async function download(url: string, path: string, size: number, onProgress: (percent: number) => void): Promise<void> {
  const silence = new AbortController();
  let timer = setTimeout(() => silence.abort(new Error("ETIMEDOUT")), SILENCE_MS);
  const file = await open(path, "w");
  try {
    const { body } = await get(url, silence.signal);
    let written = 0;
    for await (const chunk of body ?? []) {
      clearTimeout(timer);
      timer = setTimeout(() => silence.abort(new Error("ETIMEDOUT")), SILENCE_MS);
      written += chunk.length;
      if (written > size) throw new Error("the download is larger than it should be");
      await file.write(chunk);
      onProgress((100 * written) / size);
    }
    await file.sync();
  } finally {
    clearTimeout(timer);
    await file.close();
  }
}

async function hashOf(path: string): Promise<string> {
  const hash = createHash("sha256");
  for await (const chunk of createReadStream(path)) hash.update(chunk);
  return hash.digest("hex");
}

/** What was seen of a version on this computer. It outlives the version's folder. */
const Seen = z.object({
  /** It has opened its window once: then it is sound, whatever keeps a later start from doing so. */
  opened: z.boolean().optional(),
  /** Its starts, as long as it has opened none. */
  tries: z.number().optional(),
  /** Its program ended by itself before there was a window. */
  failed: z.boolean().optional(),
  downloads: z.number().optional(),
});
type Seen = z.infer<typeof Seen>;

function seenFile(folder: string, version: string): string {
  return join(folder, `.${version}.seen`);
}

async function seenOf(folder: string, version: string): Promise<Seen> {
  const text = await readFile(seenFile(folder, version), "utf8").catch(() => "{}");
  try {
    return Seen.parse(JSON.parse(text));
  } catch {
    return {}; // cut short: it is tried once more
  }
}

/** A disk that takes no note keeps no version from starting. */
async function note(folder: string, version: string, seen: Seen): Promise<void> {
  await writeFile(seenFile(folder, version), JSON.stringify(seen)).catch(() => {});
}

function isRefused({ opened, tries = 0 }: Seen): boolean {
  return !opened && tries >= TRIES;
}

const PROGRAM = ["build", "studio", "main", "main.js"];
const PAGE = ["build", "studio", "page", "index.html"];

async function isWhole(version: string): Promise<boolean> {
  const sizes = [PROGRAM, PAGE].map((path) => stat(join(version, ...path)).then(({ size }) => size));
  return (await Promise.all(sizes).catch(() => [0])).every((size) => size > 0);
}

async function flush(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const file = await open(join(entry.parentPath, entry.name), "r+");
    await file.sync().finally(() => file.close());
  }
}

/** What can't be removed now, is with a later version. */
async function remove(path: string): Promise<void> {
  await rm(path, { recursive: true, force: true }).catch(() => {});
}

/**
 * Starts the newest version that was brought here, and comes back when there is none that starts. Then this one opens the
 * window. `release` makes way for it as the only studio.
 */
export async function startNewer(folder: string, version: string, release: () => Promise<void>): Promise<void> {
  const next = await newerVersion(folder, version);
  if (!next) return;
  await release();
  process.env[TRYING] = next;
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

/** This version has opened its window: it can be started again, and nobody needs to go back to an older one. */
export async function hasStarted(folder: string, version: string): Promise<void> {
  delete process.env[TRYING];
  if ((await versionsIn(folder)).includes(version)) await note(folder, version, { opened: true });
  for (const older of (await versionsIn(folder)).filter((other) => isNewer(version, other))) {
    await remove(join(folder, older)); // or the next start does
  }
}
