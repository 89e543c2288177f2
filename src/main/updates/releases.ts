import { execFile } from "node:child_process";
import { createHash, createPublicKey, verify } from "node:crypto";
import { createReadStream } from "node:fs";
import { mkdir, open, readdir, rename } from "node:fs/promises";
import { basename, join } from "node:path";
import { promisify } from "node:util";
import { z } from "zod";
import { isNewer } from "../../shared/updates.ts";
import { whyUntrusted } from "../certificates.ts";
import { whileScanned } from "../games/files.ts";
import type { Release, Updater } from "./updates.ts";
import { forgetVersion, isRefused, isWhole, note, remove, seenOf, VERSION } from "./versions.ts";

const FEED_LIMIT_MS = 30_000;
/** A line that brings nothing for so long has dropped. */
const SILENCE_MS = 60_000;
/** How often a version is brought: again once, where it came damaged or doesn't start. */
const DOWNLOADS = 2;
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

    async prepare(release, onProgress, signal) {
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
        await download(file.url, packed, file.size, onProgress, signal);
        if ((await hashOf(packed)) !== file.sha256) throw new Error("the download was damaged on its way");
        await mkdir(unpacked);
        // Every system that we run on has it. By their names alone: some take the "C:" of a path for another computer.
        const into = ["-C", basename(unpacked), "--strip-components=1"]; // the packed folder's own name
        await promisify(execFile)("tar", ["-xzf", basename(packed), ...into], { cwd: folder });
        await note(folder, version, { downloads: (seen.downloads ?? 0) + 1 });
        if (!(await isWhole(unpacked))) throw new Error(`version ${version} came without its program`);
        await flush(unpacked); // a power cut soon after would leave empty files under a good name
        signal.throwIfAborted();
        await remove(target);
        await whileScanned(() => rename(unpacked, target));
      } finally {
        for (const part of [packed, unpacked]) await remove(part);
      }
    },

    async forget({ version }) {
      if (!(await seenOf(folder, version)).opened) await forgetVersion(folder, version);
    },
  };
}

async function get(url: string, signal: AbortSignal): Promise<Response> {
  const response = await fetch(url, { signal, redirect: "follow" }).catch(
    (error: Error & { cause?: { code?: string } }) => {
      if (error.name === "TimeoutError") throw new Error("ETIMEDOUT");
      throw new Error(whyUntrusted(error) ?? error.cause?.code ?? `network: ${error.message}`);
    },
  );
  if (!response.ok) throw new Error(`the update site answered with HTTP ${response.status}`);
  return response;
}

async function download(
  url: string,
  path: string,
  size: number,
  onProgress: (percent: number) => void,
  signal: AbortSignal,
): Promise<void> {
  const silence = new AbortController();
  let timer = setTimeout(() => silence.abort(new Error("ETIMEDOUT")), SILENCE_MS);
  const file = await open(path, "w");
  try {
    const { body } = await get(url, AbortSignal.any([silence.signal, signal]));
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

async function flush(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const file = await open(join(entry.parentPath, entry.name), "r+");
    await file.sync().finally(() => file.close());
  }
}
