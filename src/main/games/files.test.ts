import {
  chmod,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  readlink,
  realpath,
  rm,
  symlink,
  utimes,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { markDamaged, placeInside, readJson, readText, removeData, writeJson, writeText } from "./files.ts";
import { disk } from "./testing/failing-disk.ts";

vi.mock("node:fs/promises", async (real) =>
  (await import("./testing/failing-disk.ts")).withFaults(await real<typeof import("node:fs/promises")>()),
);

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "files-"));
});
afterEach(async () => {
  Object.assign(disk, { full: null, held: null });
  await rm(folder, { recursive: true });
});

test("writes to one file end with the newest, and each is told once it or a newer one is there", async () => {
  const path = join(folder, "new", "a.json");
  const writes = Array.from({ length: 20 }, async (_, n) => {
    await writeJson(path, { n });
    expect(JSON.parse(await readFile(path, "utf8")).n).toBeGreaterThanOrEqual(n);
  });
  await Promise.all(writes);
  expect(await readFile(path, "utf8")).toBe('{\n  "n": 19\n}\n');
  expect(await readdir(join(folder, "new"))).toEqual(["a.json"]);
});

test("only a missing file is none, and an editor's mark at its start is no part of it", async () => {
  expect(await readText(join(folder, "none"))).toBeNull();
  await expect(readText(folder)).rejects.toThrow("EISDIR");
  await writeFile(join(folder, "a.json"), '\uFEFF{"a":1}');
  expect(await readJson(join(folder, "a.json"))).toEqual({ a: 1 });
});

test.each([
  ["a full disk", { full: /a\.txt/ }],
  ["a file that another program holds", { held: /a\.txt/ }],
])("%s leaves the old file whole, and the next write works", async (_, fault) => {
  const path = join(folder, "a.txt");
  await writeText(path, "old");
  Object.assign(disk, fault);
  await expect(writeText(path, "new")).rejects.toThrow();
  expect(await readdir(folder)).toEqual(["a.txt"]);
  expect(await readFile(path, "utf8")).toBe("old");
  Object.assign(disk, { full: null, held: null });
  await writeText(path, "newer");
  expect(await readFile(path, "utf8")).toBe("newer");
});

test("a link to a file stays one; a folder that was deleted isn't brought back", async () => {
  await mkdir(join(folder, "elsewhere"));
  await writeFile(join(folder, "elsewhere", "real.json"), "old");
  await symlink(join("elsewhere", "real.json"), join(folder, "linked.json"));
  await writeText(join(folder, "linked.json"), "new");
  expect(await readlink(join(folder, "linked.json"))).toBe(join("elsewhere", "real.json"));
  expect(await readFile(join(folder, "elsewhere", "real.json"), "utf8")).toBe("new");

  await rm(join(folder, "elsewhere"), { recursive: true });
  await expect(writeText(join(folder, "elsewhere", "history", "index.json"), "")).rejects.toThrow("ENOENT");
  await removeData(join(folder, "elsewhere", ".plumora", "shots")); // nor is anything left to remove
});

test("a path leads where its links do, while others make its folders", async () => {
  await mkdir(join(folder, "game"));
  await symlink("later", join(folder, "game", "way"));
  await symlink(join("..", "other"), join(folder, "game", "out"));
  await symlink("out", join(folder, "game", "two"));
  const place = (path: string) => placeInside(join(folder, "game"), path);
  for (const path of ["way/a", "out/a", "two", "../other"]) expect(await place(path), path).toBeNull();
  const real = await realpath(join(folder, "game"));
  const paths = Array.from({ length: 300 }, (_, n) => join("later", `${n % 9}`, `${n}`, "a"));
  const found = paths.map(async (path, n) => {
    const made = n % 3 === 0 && mkdir(join(folder, "game", path), { recursive: true });
    expect(await place(path)).toBe(join(real, path));
    await made;
  });
  await Promise.all(found);
  expect(await place("way/a")).toBe(join(real, "later", "a"));
});

test("what killed studios left half-written goes, but not what another one may be writing", async () => {
  const [old, young] = ["a.json.0123456789ab.tmp", "a.json.ba9876543210.tmp"];
  for (const name of [old, young, "user.tmp"]) await writeFile(join(folder, name), "{");
  for (const name of [old, "user.tmp"]) await utimes(join(folder, name), 0, 0);
  await writeText(join(folder, "a.json"), "{}");
  await vi.waitFor(async () => expect(await readdir(folder)).toEqual(["a.json", young, "user.tmp"]));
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
