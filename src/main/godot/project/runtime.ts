import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { filesUnder } from "./files.ts";
import { printOf, writeOwn } from "./written.ts";

/** What the studio puts into every game, by its place there, and where that lies beside the folder of the runtime. */
const FOLDERS = { plumora: "plumora", "assets/fonts": "../fonts" };

type RuntimeFile = { path: string; content: Buffer; print: string };

/** Read once: the studio's own files stay the same while it runs. */
const read = new Map<string, Promise<RuntimeFile[]>>();

function runtimeFiles(runtimeDir: string): Promise<RuntimeFile[]> {
  let files = read.get(runtimeDir);
  if (!files) {
    files = readRuntime(runtimeDir);
    read.set(runtimeDir, files);
    files.catch(() => read.delete(runtimeDir));
  }
  return files;
}

async function readRuntime(runtimeDir: string): Promise<RuntimeFile[]> {
  const folders = Object.entries(FOLDERS).map(async ([place, folder]) => {
    const files = await filesUnder(join(runtimeDir, folder));
    const shipped = files.filter((file) => !/\.(uid|md)$/.test(file));
    return Promise.all(
      shipped.map(async (file) => {
        const content = await readFile(join(runtimeDir, folder, file));
        return { path: `${place}/${file}`, content, print: printOf(content) };
      }),
    );
  });
  return (await Promise.all(folders)).flat();
}

/** Puts the runtime into a game, or the part of it below one of the game's folders. Nothing else there is touched. */
export async function copyRuntime(runtimeDir: string, gameFolder: string, below = ""): Promise<void> {
  const files = (await runtimeFiles(runtimeDir)).filter(({ path }) => path.startsWith(below));
  await writeOwn(gameFolder, (own) =>
    Promise.all(files.map(({ path, content, print }) => own.write(path, content, print))),
  );
}

/** Changes with the studio's version and with every file of the runtime: a web build made before is out of date then. */
export async function runtimeStamp(runtimeDir: string, studioVersion: string): Promise<string> {
  const hash = createHash("sha1").update(studioVersion);
  for (const { path, content } of await runtimeFiles(runtimeDir)) hash.update(path).update(content);
  return hash.digest("hex").slice(0, 12);
}
