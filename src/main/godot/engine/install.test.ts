/*
 * Runs the installer, its HTTP reader and its zip reader against a local HTTP server that serves
 * archives built in memory. The server redirects a request to a second address and there answers
 * the byte range it was asked for, unless the current mood answers in its place. Tests swap the
 * served files or the mood, install into a folder of their own and then look at the folder, the
 * recorded requests or the error. Files, mood and requests are shared by the tests and the server
 * and set anew before each test, so the tests must not run at the same time.
 */
import { execFile, spawnSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, truncate, writeFile } from "node:fs/promises";
import { createServer, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import { crc32, deflateRawSync } from "node:zlib";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { GodotEngine } from "./engine.ts";
import { editorArchive, findGodot, GODOT_VERSION, godotPaths } from "./godot-install.ts";
import { openHttpSource } from "./http-source.ts";
import { installGodot } from "./install.ts";
import { listEntries, partOf } from "./zip.ts";

/** An archive as programs write it; with `zip64`, its sizes and places stand where those of large ones do. */
function zip(files: Record<string, string | Buffer>, { zip64 = false } = {}): Buffer {
  const [contents, directory]: [Buffer[], Buffer[]] = [[], []];
  let at = 0;
  for (const [name, content] of Object.entries(files)) {
    const data = Buffer.from(content as Buffer);
    const packed = deflateRawSync(data);
    const numbers = [data.length, packed.length, at];
    // The local header gets three bytes of extra data that the directory doesn't mention. A reader
    // must therefore take both lengths from this header to find the content: for a one-letter name
    // it starts 30 + 1 + 3 = 34 bytes after the header's start.
    const local = record(30, { 0: 0x04034b50, 8: [8], 26: [name.length], 28: [3] });
    contents.push(local, Buffer.from(name), Buffer.from("pad"), packed);
    at += 33 + name.length + packed.length;
    // Id 1 and a length of 24 announce three 8-byte numbers, in the order in which numbers64 takes
    // them: size, packed size, place.
    const extra = zip64 ? Buffer.concat([record(4, { 0: [1], 2: [24] }), ...numbers.map(wide)]) : Buffer.alloc(0);
    // With zip64 all three fields hold -1, which record() writes as 0xffffffff, the mark that
    // sends a reader to the extra data.
    const [size, compressed, place] = (zip64 ? [-1, -1, -1] : numbers) as [number, number, number];
    const fields = {
      10: [8],
      16: crc32(data),
      20: compressed,
      24: size,
      28: [name.length],
      30: [extra.length],
      42: place,
    };
    // Directory entries are gathered apart from the contents, since each holds the place of its
    // local header and all of them follow the last content.
    directory.push(record(46, { 0: 0x02014b50, ...fields }), Buffer.from(name), extra);
  }
  const size = Buffer.concat(directory).length;
  const count = Object.keys(files).length;
  // The first 32 bytes and three wide numbers make the 56-byte end record, with count, size and
  // offset at 32, 40 and 48. The locator after it takes 8 + 8 + 4 = 20 bytes and points to at +
  // size, where the directory ends and that record begins.
  const end64 = zip64
    ? [
        record(32, { 0: 0x06064b50 }),
        ...[count, size, at].map(wide),
        record(8, { 0: 0x07064b50 }),
        wide(at + size),
        Buffer.alloc(4),
      ]
    : [];
  // The 7 is the length of the word "comment" at the very end. Because of it the end record isn't
  // the last 22 bytes, and a reader has to search backwards for its signature.
  const end = record(22, { 0: 0x06054b50, 10: [count], 12: zip64 ? -1 : size, 16: zip64 ? -1 : at, 20: [7] });
  return Buffer.concat([...contents, ...directory, ...end64, end, Buffer.from("comment")]);
}

/** A record with numbers at their places: those in a list take two bytes, the others four. */
function record(size: number, fields: Record<number, number | number[]>): Buffer {
  const made = Buffer.alloc(size);
  for (const [at, value] of Object.entries(fields)) {
    // The shift turns -1 into 4294967295; writeUInt32LE throws on a negative number.
    if (typeof value === "number") made.writeUInt32LE(value >>> 0, Number(at));
    else made.writeUInt16LE(value[0] as number, Number(at));
  }
  return made;
}

function wide(value: number): Buffer {
  const made = Buffer.alloc(8);
  made.writeBigUInt64LE(BigInt(value));
  return made;
}

/** What the release page does with a request for a file, instead of answering as it should. */
type Mood = (response: ServerResponse, file: Buffer, first: number, last: number) => boolean;

/**
 * Server, origin and folder last for the whole run. The handler looks up the other three whenever
 * a request comes, so a test can assign new ones between two installs.
 */
let server: Server;
let origin: string;
let folder: string;
let files: Record<string, Buffer>;
let mood: Mood;
let requests: string[];

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "install-"));
  server = createServer((request, response) => {
    const url = request.url ?? "";
    // Noted before the redirect, so one download counts twice: once at its first address and once
    // at the stored one.
    requests.push(url);
    // As a release page does: it leads on to a signed address, which is good for a while.
    if (!url.startsWith("/stored/")) {
      response.writeHead(302, { location: `/stored/${basename(url)}` }).end();
      return;
    }
    const file = files[basename(url)];
    // "bytes=5-9" gives 5 and 9. The last byte is included in the range, hence the + 1 when the
    // file is cut below.
    const [first = 0, last = 0] = (request.headers.range?.match(/\d+/g) ?? []).map(Number);
    if (!file) return void response.writeHead(404).end();
    // A mood that returns true has answered by itself; a second answer to the same request would
    // fail.
    if (mood(response, file, first, last)) return;
    response.writeHead(206, { "content-range": `bytes ${first}-${last}/${file.length}` });
    response.end(file.subarray(first, last + 1));
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});

afterAll(async () => {
  server.close();
  await rm(folder, { recursive: true, force: true });
});

const editor = editorArchive();
const program = Buffer.alloc(3_000_000, "the engine's program ");

// The editor's archive is plain and the templates' bundle is zip64, so a full install goes through
// both ways of reading a directory.
beforeEach(() => {
  mood = () => false;
  requests = [];
  files = {
    [editor.file]: zip({ [editor.exe]: program }),
    [`Godot_v${GODOT_VERSION}-stable_export_templates.tpz`]: zip(
      {
        "templates/version.txt": `${GODOT_VERSION}.stable\n`,
        "templates/web_nothreads_debug.zip": "debug",
        "templates/web_nothreads_release.zip": "release",
        "templates/macos.zip": "mac",
        "templates/windows_release_x86_64.exe": "windows",
        "templates/linux.x86_64": "never asked for",
      },
      { zip64: true },
    ),
  };
});

async function install(options: Partial<Parameters<typeof installGodot>[0]> = {}) {
  const baseDir = options.baseDir ?? (await mkdtemp(join(folder, "engine-")));
  return installGodot({ baseDir, releases: origin, ...options });
}

test("the engine comes with the templates it lacks, and what is there isn't fetched again", async () => {
  const baseDir = join(folder, "first");
  expect(await findGodot(baseDir)).toBeNull();
  const told: string[] = [];
  const made = await install({
    baseDir,
    onProgress: ({ file, written, total }) => told.push(`${file} ${written}/${total}`),
  });
  // No templates were named, so only the default ones are there: neither the other files of the
  // bundle nor any half-written part.
  expect(await findGodot(baseDir)).toEqual(made);
  expect((await readFile(made.exe)).equals(program)).toBe(true);
  expect((await stat(made.exe)).mode & 0o111).toBe(0o111);
  expect(told).toContain(`${basename(made.exe)} ${program.length}/${program.length}`);
  expect((await readdir(made.templatesDir)).sort()).toEqual([
    "version.txt",
    "web_nothreads_debug.zip",
    "web_nothreads_release.zip",
  ]);

  requests = [];
  await install({ baseDir });
  expect(requests).toEqual([]);
  await install({ baseDir, templates: ["macos.zip"] });
  expect(requests.some((url) => url.includes(editor.file))).toBe(false);

  // A stamp of another build makes the installer replace the editor although its program is whole.
  await writeFile(join(made.dir, "engine-build.txt"), "4.7.1-plumora.2\n");
  expect(await findGodot(baseDir, { build: "official" })).toBeNull();
  await install({ baseDir, templates: ["macos.zip"] });
  expect(await findGodot(baseDir, { build: "official", templates: ["macos.zip"] })).not.toBeNull();
});

test.each<[string, () => void]>([
  [
    "a line that drops again and again",
    () => {
      let left = 3;
      mood = (response, file, first, last) => {
        // Short ranges, such as the one-byte probe and the 30-byte local header, pass and don't
        // use up a drop. The length promised below is that of the whole range, so the client
        // notices that the line broke after 400 bytes.
        if (last - first < 1000 || left-- <= 0) return false;
        response.writeHead(206, { "content-length": last - first + 1 });
        response.write(file.subarray(first, first + 400), () => response.destroy());
        return true;
      };
    },
  ],
  [
    "a server that is busy for a moment",
    () => {
      let left = 1;
      // The first stored request is the probe. Its 503 becomes an error with a cause, which
      // openHttpSource takes as a reason to wait 500 ms and ask again.
      mood = (response) => left-- > 0 && !!response.writeHead(503).end();
    },
  ],
  [
    "a signed address that has run out",
    () => {
      let until = 4;
      mood = (response) => {
        // Counting 4, 3, 2, 1, 0, the fifth stored request is turned down. Probe, tail, directory
        // and local header come before it, so it hits the program's content, and the reader has to
        // go back to the first address for a new redirect.
        if (until-- !== 0) return false;
        response.writeHead(403).end();
        return true;
      };
    },
  ],
])("%s doesn't matter", async (_, upset) => {
  // Random bytes don't shrink when packed, so the ranges stay long enough for the first case to
  // cut them.
  files[editor.file] = zip({ [editor.exe]: randomBytes(20_000) });
  upset();
  const made = await install();
  expect((await stat(made.exe)).size).toBe(20_000);
});

test.each<[string, () => void, RegExp]>([
  [
    "a server that gives whole files only",
    () => {
      mood = (response, file) => !!response.writeHead(200).end(file);
    },
    /range requests not supported \(HTTP 200\)/,
  ],
  [
    "something else than an archive",
    () => {
      files[editor.file] = Buffer.from("<html>Sign in to the hotel's network</html>");
    },
    /not a zip archive/,
  ],
  [
    "a damaged program",
    () => {
      const archive = zip({ [editor.exe]: program });
      // The bytes are the signature of a directory entry, and 16 bytes on stands its checksum. The
      // content still unpacks without an error, so only the comparison afterwards can refuse it.
      archive.writeUInt32LE(7, archive.indexOf(Buffer.from([0x50, 0x4b, 1, 2])) + 16);
      files[editor.file] = archive;
    },
    /checksum mismatch after extraction/,
  ],
  [
    "a path that leads out of the folder",
    () => {
      files[editor.file] = zip({ "a/../../x": "", [editor.exe]: program });
    },
    /has a path outside its folder/,
  ],
  [
    "templates of another version",
    () => {
      files[`Godot_v${GODOT_VERSION}-stable_export_templates.tpz`] = zip({ "templates/version.txt": "4.1.stable" });
    },
    /export templates are for 4\.1\.stable, expected/,
  ],
])("%s is refused, and the next try works", async (_, upset, why) => {
  const baseDir = await mkdtemp(join(folder, "upset-"));
  // A shallow copy is enough, because the cases put new buffers in place and leave the old ones
  // unchanged.
  const sound = { ...files };
  upset();
  await expect(install({ baseDir })).rejects.toThrow(why);
  expect(await findGodot(baseDir)).toBeNull();
  files = sound;
  mood = () => false;
  await install({ baseDir });
  expect(await findGodot(baseDir)).not.toBeNull();
});

test("a full disk is told as such, and what a killed install left goes", async () => {
  const baseDir = await mkdtemp(join(folder, "full-"));
  const { templatesDir } = godotPaths(baseDir);
  const template = join(templatesDir, "web_nothreads_debug.zip");
  await mkdir(templatesDir, { recursive: true });
  // The install runs in this process, so partOf gives the very name it will write to, and the link
  // sends those writes to a device that is always full. The link outlives the clean-up at the
  // start, which spares parts of running processes.
  await symlink("/dev/full", partOf(template));
  await expect(install({ baseDir })).rejects.toMatchObject({ code: "ENOSPC" });
  // This process has ended when spawnSync returns, so its id stands for a killed install. The
  // second leftover has no id in its name and must go as well.
  const { pid = 0 } = spawnSync(process.execPath, ["--version"]);
  for (const left of [`${template}.part`, `${template}.${pid}.part`]) await writeFile(left, "half a template");
  await install({ baseDir });
  expect(await readFile(template, "utf8")).toBe("debug");
  expect((await readdir(templatesDir)).filter((name) => name.endsWith(".part"))).toEqual([]);
});

test("an install that was cut anywhere is made whole by the next one", async () => {
  const baseDir = await mkdtemp(join(folder, "cut-"));
  const { exe, dir, templatesDir } = await install({ baseDir });
  const stamp = join(dir, "engine-build.txt");
  const template = join(templatesDir, "web_nothreads_release.zip");
  // Four cuts: each of the two files is removed once and emptied once, as truncate without a
  // length cuts to 0. An empty file must count as missing.
  for (const [file, cut] of [exe, template].flatMap((file) => [[file, rm] as const, [file, truncate] as const])) {
    await cut(file);
    expect(await findGodot(baseDir)).toBeNull();
    await install({ baseDir });
    expect(await findGodot(baseDir)).not.toBeNull();
  }
  await rm(stamp); // the program is there, and nothing says which build it is
  await install({ baseDir });
  expect((await readFile(exe)).equals(program)).toBe(true);
});

test("on Windows the program for consoles is no engine without the one that it starts", async () => {
  // Installer and test both ask for the platform while they run, so the archive's name and the
  // places of its files follow this value. It has to be restored even on failure, or later tests
  // would run as on Windows.
  const system = vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  try {
    const { file, exe } = editorArchive();
    const engine = exe.replace("_console", "");
    files[file] = zip({ [engine]: program, [exe]: "starts the other one" });
    const { dir } = await install({ baseDir: join(folder, "windows") });
    await truncate(join(dir, engine));
    expect(await findGodot(join(folder, "windows"))).toBeNull();
    await install({ baseDir: join(folder, "windows") });
    expect((await readFile(join(dir, engine))).equals(program)).toBe(true);
  } finally {
    system.mockRestore();
  }
});

test("two studios that install the engine at once don't spoil each other's", async () => {
  const baseDir = await mkdtemp(join(folder, "two-"));
  // The path is resolved against the working directory, so the tests have to be started from the
  // project's root.
  const { buildProgram } = await import(/* @vite-ignore */ pathToFileURL("scripts/setup.mjs").href);
  const built = pathToFileURL(join(await buildProgram(["src/main/godot/engine/install.ts"]), "install.js")).href;
  const script = `import("${built}").then((made) => made.installGodot(${JSON.stringify({ baseDir, releases: origin })}))`;
  // Real processes are needed, because the names of half-written files differ by process id. They
  // must run asynchronously: the server lives in this process and couldn't answer while it was
  // blocked.
  const studios = [1, 2].map(() => promisify(execFile)(process.execPath, ["--eval", script]));
  await Promise.all(studios);
  const found = await findGodot(baseDir);
  expect((await readFile(found?.exe ?? "")).equals(program)).toBe(true);
});

test("a line on which nothing comes any more is taken up again", async () => {
  let left = 1;
  mood = (response, file, first, last) => {
    if (last - first < 1000 || left-- <= 0) return false;
    // The reader takes the size from the probe alone, so this odd range does no harm. After three
    // bytes the response stays open and silent; 300 ms later the reader gives up the line and asks
    // for bytes 3 to 4999.
    response.writeHead(206, { "content-length": last - first + 1, "content-range": `bytes 0-1/${file.length}` });
    response.write(file.subarray(first, first + 3));
    return true;
  };
  files["a.zip"] = randomBytes(5000);
  const source = await openHttpSource(`${origin}/a.zip`, 300);
  expect((await source.read(0, 5000)).equals(files["a.zip"])).toBe(true);
});

test("an export that can't get its template says so, and the engine stays ready", async () => {
  const baseDir = await mkdtemp(join(folder, "status-"));
  await install({ baseDir });
  const told: object[] = [];
  // Replaced only after the install, which needs the server. The failure is tried four times, with
  // waits of 500, 1000 and 2000 ms, so the test takes some seconds.
  vi.stubGlobal("fetch", () => Promise.reject(new Error("no network")));
  const engine = new GodotEngine({ baseDir, background: null, onStatus: (status) => told.push(status) });
  await expect(engine.ensure(["macos.zip"])).rejects.toThrow("no network");
  vi.unstubAllGlobals();
  expect(told).toEqual([expect.objectContaining({ installing: true }), { ready: true, installing: false }]);
  expect(await engine.status()).toEqual({ ready: true, installing: false });
});

test("a program that has changed since the studio was released is never put in place", async () => {
  const { engineSums } = await import(/* @vite-ignore */ pathToFileURL("scripts/release.mjs").href);
  const programs = await engineSums({ releases: origin });
  await install({ programs });
  // Buffer.from copies, so the shared program keeps its first byte. The archive's own checksum
  // fits the changed content, which leaves the SHA-256 as the only thing that can tell.
  const changed = Buffer.from(program).fill("x", 0, 1);
  files[editor.file] = zip({ [editor.exe]: changed });
  const baseDir = await mkdtemp(join(folder, "false-"));
  await expect(install({ baseDir, programs })).rejects.toThrow("isn't the program that its makers released");
  expect(existsSync(godotPaths(baseDir).exe)).toBe(false);
});

test("programs come over lines that nobody else can write to", async () => {
  // The address is refused before anything is fetched, and as the error has no cause, it isn't
  // tried again.
  await expect(openHttpSource("http://example.org/a.zip")).rejects.toThrow("isn't a safe address");
});

test("a directory that claims more than it holds isn't read past its end", async () => {
  const archive = zip({ a: "1" });
  // The end record starts 7 + 22 bytes before the end and holds its count at 10, hence 7 + 12. The
  // directory is 46 + 1 = 47 bytes long, so a second entry would begin right at its end.
  archive.writeUInt16LE(2, archive.length - 7 - 12);
  const read = async (offset: number, length: number) => archive.subarray(offset, offset + length);
  await expect(listEntries({ size: archive.length, read, stream: async function* () {} })).rejects.toThrow(
    "corrupt central directory at entry 1",
  );
});
