import { chmod, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { markDamaged, readJson, readText, writeJson, writeText } from "./files.ts";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "files-"));
});
afterEach(() => rm(folder, { recursive: true }));

test("writes to one file end with the newest, and each is told once it or a newer one is there", async () => {
  const path = join(folder, "deep", "er", "a.json");
  const writes = Array.from({ length: 20 }, async (_, n) => {
    await writeJson(path, { n });
    expect(JSON.parse(await readFile(path, "utf8")).n).toBeGreaterThanOrEqual(n);
  });
  await Promise.all(writes);
  expect(await readFile(path, "utf8")).toBe('{\n  "n": 19\n}\n');
  expect(await readdir(join(folder, "deep", "er"))).toEqual(["a.json"]);
});

test("only a missing file is none; a failed write leaves the old one and the next write works", async () => {
  expect(await readText(join(folder, "none"))).toBeNull();
  await expect(readText(folder)).rejects.toThrow("EISDIR");

  const path = join(folder, "a.txt");
  await writeText(path, "old");
  await mkdir(`${path}.tmp`); // nothing can be written beside it
  await expect(writeText(path, "new")).rejects.toThrow();
  expect(await readFile(path, "utf8")).toBe("old");
  await rm(`${path}.tmp`, { recursive: true });
  await writeText(path, "newer");
  expect(await readFile(path, "utf8")).toBe("newer");
});

test("a file that isn't JSON is kept under another name before it is written over, each time", async () => {
  const path = join(folder, "jobs.json");
  for (const text of ["{", "[1"]) {
    await writeFile(path, text);
    expect(await readJson(path)).toBeNull();
    await writeJson(path, [], { compact: true });
  }
  expect(await readdir(folder)).toEqual(["jobs.damaged-2.json", "jobs.damaged.json", "jobs.json"]);
  expect(await readFile(join(folder, "jobs.damaged-2.json"), "utf8")).toBe("[1");
  expect(await readFile(path, "utf8")).toBe("[]");

  const unreadable = join(folder, "settings.json");
  await mkdir(join(unreadable, "a"), { recursive: true });
  markDamaged(unreadable);
  await writeText(unreadable, "{}");
  expect(await readdir(join(folder, "settings.damaged.json"))).toEqual(["a"]);
  expect(await readFile(unreadable, "utf8")).toBe("{}");
});

test("a file with a mode gets it also when it was there with another", async () => {
  const path = join(folder, "secret.json");
  await writeFile(path, "{}");
  await chmod(path, 0o644);
  await writeText(path, "{}", { mode: 0o600 });
  expect((await import("node:fs")).statSync(path).mode & 0o777).toBe(0o600);
});
