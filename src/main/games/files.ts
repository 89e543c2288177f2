import { access, copyFile, type FileHandle, mkdir, open, readFile, rename, rm } from "node:fs/promises";
import { dirname, extname, resolve } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

/** Another program (a virus scanner, a backup, a sync client) has the file open for a moment. */
const BUSY = new Set(["EPERM", "EACCES", "EBUSY"]);
const BUSY_RETRIES = 4;
const BUSY_WAIT_MS = 25;
/** As many as systems take in one write. */
const CHUNKS_AT_ONCE = 1000;

/** A list of byte arrays is written one behind the other: a large file needn't be put together in memory first. */
type Content = string | Uint8Array | readonly Uint8Array[];
type Waiting = { content: Content | (() => Content); mode: number | undefined; done: Promise<void> };

/** Per path, the write that has not begun yet: a newer one takes its place, and both callers wait for the same write. */
const waiting = new Map<string, Waiting>();
/** Per path, the tail of its writes: they never overlap. */
const tails = new Map<string, Promise<void>>();
/** Files that could not be parsed: the first write over one keeps a copy of it. */
const damaged = new Set<string>();

function codeOf(error: unknown): string | undefined {
  return (error as NodeJS.ErrnoException | null)?.code;
}

export function isMissing(error: unknown): boolean {
  return codeOf(error) === "ENOENT";
}

export function exists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}

async function whileBusy<T>(step: () => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await step();
    } catch (error) {
      if (attempt > BUSY_RETRIES || !BUSY.has(codeOf(error) ?? "")) throw error;
      await wait(BUSY_WAIT_MS * attempt);
    }
  }
}

/** The file's text, or null when there is none. Any other failure is thrown: a locked file is not an empty one. */
export async function readText(path: string): Promise<string | null> {
  try {
    return await whileBusy(() => readFile(path, "utf8"));
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

/** The parsed file, or null when there is none or it isn't JSON; in the latter case a copy is kept before it is written over. */
export async function readJson(path: string): Promise<unknown> {
  const text = await readText(path);
  if (text === null) return null;
  try {
    return JSON.parse(text);
  } catch {
    markDamaged(path);
    return null;
  }
}

/** For a file that parses but holds nothing its reader can use: the next write keeps a copy of it first. */
export function markDamaged(path: string): void {
  damaged.add(resolve(path));
}

/** JSON with two-space indentation and a final newline, or on one line without one. */
export function writeJson(path: string, value: unknown, options: { compact?: boolean } = {}): Promise<void> {
  return writeText(path, options.compact ? JSON.stringify(value) : `${JSON.stringify(value, null, 2)}\n`);
}

/**
 * Writes a whole file so that it is never half-written, whatever happens: the one way the studio writes what it
 * must not lose. Writes to one path leave in the order asked; one that is still waiting is replaced by the next,
 * since only the newest state counts. Content given as a function is made when its write begins.
 */
export function writeText(
  path: string,
  content: Content | (() => Content),
  options: { mode?: number } = {},
): Promise<void> {
  const key = resolve(path);
  const ahead = waiting.get(key);
  if (ahead) {
    ahead.content = content;
    ahead.mode = options.mode ?? ahead.mode;
    return ahead.done;
  }
  const write: Waiting = { content, mode: options.mode, done: Promise.resolve() };
  write.done = (tails.get(key) ?? Promise.resolve()).then(async () => {
    waiting.delete(key);
    await keepDamaged(key);
    await replaceFile(key, typeof write.content === "function" ? write.content() : write.content, write.mode);
  });
  const tail = write.done.then(
    () => {},
    () => {}, // its own caller is told; the next write must still run
  );
  waiting.set(key, write);
  tails.set(key, tail);
  void tail.then(() => {
    if (tails.get(key) === tail) tails.delete(key);
  });
  return write.done;
}

async function keepDamaged(path: string): Promise<void> {
  if (!damaged.has(path)) return;
  const ending = extname(path);
  const stem = path.slice(0, path.length - ending.length);
  let kept = `${stem}.damaged${ending}`;
  for (let n = 2; await exists(kept); n++) kept = `${stem}.damaged-${n}${ending}`;
  if (await exists(path)) {
    await copyFile(path, kept).catch(() => rename(path, kept)); // what can't be read can't be copied either
  }
  damaged.delete(path);
}

/** Beside the file, flushed to the disk, then moved into place. */
async function replaceFile(path: string, content: Content, mode?: number): Promise<void> {
  const temp = `${path}.tmp`;
  await mkdir(dirname(path), { recursive: true });
  try {
    await writeAndClose(await open(temp, "w", mode), content, mode);
  } catch (error) {
    await rm(temp, { force: true }).catch(() => {}); // the disk may be full or gone: the first failure is the one to tell
    throw error;
  }
  try {
    await whileBusy(() => rename(temp, path));
  } catch (error) {
    // Some folders let files be written but not replaced. On a full disk that would empty the good file.
    if (codeOf(error) === "ENOSPC" || codeOf(error) === "EDQUOT") throw error;
    await writeAndClose(await open(path, "w", mode), content);
    await rm(temp, { force: true });
    return;
  }
  await flushFolder(dirname(path));
}

/** Writes an open file to the disk and closes it, whatever happens. */
async function writeAndClose(file: FileHandle, content: Content, mode?: number): Promise<void> {
  try {
    if (mode !== undefined) await file.chmod(mode); // a temp file left by a crash keeps its old mode otherwise
    await writeAll(file, content);
    await file.sync();
  } finally {
    await file.close();
  }
}

async function writeAll(file: FileHandle, content: Content): Promise<void> {
  if (typeof content === "string" || content instanceof Uint8Array) return file.writeFile(content);
  for (let at = 0; at < content.length; at += CHUNKS_AT_ONCE) {
    const chunks = content.slice(at, at + CHUNKS_AT_ONCE);
    const { bytesWritten } = await file.writev(chunks);
    if (bytesWritten < chunks.reduce((sum, chunk) => sum + chunk.length, 0))
      throw new Error("the disk took only a part of it and may be full");
  }
}

/** Without this a power cut can bring the old file back. Where a system can't do it, the new file stands all the same. */
async function flushFolder(path: string): Promise<void> {
  const folder = await open(path, "r").catch(() => null);
  await folder?.sync().catch(() => {});
  await folder?.close();
}
