import { execFile } from "node:child_process";
import { createHash, createPublicKey, verify } from "node:crypto";
import { createReadStream } from "node:fs";
import { mkdir, open, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import { z } from "zod";
import { exists } from "../games/files.ts";
import type { Release, Updater } from "./updates.ts";

const FEED_LIMIT_MS = 30_000;
/** A line that brings nothing for so long has dropped. */
const SILENCE_MS = 60_000;
/** How often a version is tried that doesn't come to a window. */
const TRIES = 2;
const VERSION = /^\d+\.\d+\.\d+(-[A-Za-z0-9.-]+)?$/;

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

/** Whether one version is newer than another. One with a "-" comes before the same without. */
export function isNewer(version: string, than: string): boolean {
  const [a, b] = [version, than].map((text) => text.split("-", 2)) as [string[], string[]];
  const order = (one = "", other = "") => one.localeCompare(other, "en", { numeric: true });
  const numbers = order(a[0], b[0]);
  if (numbers !== 0 || a[1] === b[1]) return numbers > 0;
  return a[1] === undefined || (b[1] !== undefined && order(a[1], b[1]) > 0);
}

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
      if (await exists(target)) {
        if (await hasFailed(folder, version)) throw new Error(`version ${version} doesn't start on this computer`);
        return;
      }
      const file = files[`${process.platform}-${process.arch}`];
      if (!file) throw new Error(`version ${version} isn't there for this computer yet`);
      await mkdir(folder, { recursive: true });
      const packed = join(folder, `.${version}.part`); // no version's name: one cut short is never started
      const unpacked = join(folder, `.${version}.new`);
      try {
        await download(file.url, packed, file.size, onProgress);
        if ((await hashOf(packed)) !== file.sha256) throw new Error("the download was damaged on its way");
        await rm(unpacked, { recursive: true, force: true });
        await mkdir(unpacked);
        await promisify(execFile)("tar", ["-xzf", packed, "-C", unpacked]); // every system that we run on has it
        await rename(unpacked, target);
      } finally {
        for (const part of [packed, unpacked]) await rm(part, { recursive: true, force: true }).catch(() => {}); // the next try does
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

/**
 * The program of the newest version that was brought here, or null when this one is the newest. A version that has failed
 * to open its window is left alone.
 */
export async function newerProgram(folder: string, version: string): Promise<string | null> {
  const newer = (await versionsIn(folder)).filter((other) => isNewer(other, version));
  for (const name of newer.sort((a, b) => (isNewer(a, b) ? -1 : 1))) {
    const program = join(folder, name, "build", "studio", "main", "main.js");
    if ((await hasFailed(folder, name)) || !(await exists(program))) continue;
    await writeFile(triesFile(folder, name), `${(await triesOf(folder, name)) + 1}`);
    return pathToFileURL(program).href;
  }
  return null;
}

async function versionsIn(folder: string): Promise<string[]> {
  return (await readdir(folder).catch(() => [])).filter((name) => VERSION.test(name));
}

function triesFile(folder: string, version: string): string {
  return join(folder, `.${version}.tries`);
}

async function triesOf(folder: string, version: string): Promise<number> {
  return Number(await readFile(triesFile(folder, version), "utf8").catch(() => 0));
}

async function hasFailed(folder: string, version: string): Promise<boolean> {
  return (await triesOf(folder, version)) >= TRIES;
}

/** This version has opened its window: it can be started again, and nobody needs to go back to an older one. */
export async function hasStarted(folder: string, version: string): Promise<void> {
  await rm(triesFile(folder, version), { force: true }).catch(() => {}); // it is tried once more all the same
  for (const older of (await versionsIn(folder)).filter((other) => isNewer(version, other))) {
    await rm(join(folder, older), { recursive: true, force: true }).catch(() => {}); // the next start does
  }
}
