/*
 * Runs updates from the feed to the next start, with a local server, real signatures, the system's
 * tar and a temporary folder. `publish` packs and signs a version and puts it on the server;
 * `updates` and `bring` look for it and fetch it through `releaseFeed`. What then lies in
 * `versions` is the state that `newerVersion` and `hasStarted` work on, so the order of those
 * calls plays out a series of starts. The tests at the end check version order, error texts and
 * release notes without the server.
 */
import { execFileSync } from "node:child_process";
import { createHash, generateKeyPairSync, sign } from "node:crypto";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type GenerationServer, json, startGenerationServer } from "../../../test/generation-server.ts";
import { isNewer, type UpdateStatus } from "../../shared/updates.ts";
import type { UpdateChannel } from "../../shared/window-settings.ts";
import { releaseFeed } from "./releases.ts";
import { notesText, plainUpdateError, Updates, whatsNewOnStart } from "./updates.ts";
import { hasStarted, newerVersion } from "./versions.ts";

const { publicKey, privateKey } = generateKeyPairSync("ed25519");
const key = publicKey.export({ format: "der", type: "spki" }).toString("base64");

let server: GenerationServer;
let folder: string;
let versions: string;
beforeEach(async () => {
  server = await startGenerationServer();
  folder = await mkdtemp(join(tmpdir(), "updates-"));
  // Not created here, since `prepare` makes it when there is something to fetch.
  versions = join(folder, "versions");
});
afterEach(async () => {
  await server[Symbol.asyncDispose]();
  await rm(folder, { recursive: true });
});

/** Publishes a version as a packed studio. */
async function publish(
  version: string,
  { signedBy = privateKey, damaged = false, program = "studio" } = {},
): Promise<void> {
  // The outer "studio" is the packed folder's own name, which unpacking strips: the program ends
  // up in build/studio/main below the version's folder.
  const build = join(folder, "studio", "build", "studio");
  for (const part of ["main", "page"]) await mkdir(join(build, part), { recursive: true });
  await writeFile(join(build, "main", "main.js"), program);
  await writeFile(join(build, "page", "index.html"), "page");
  const packed = execFileSync("tar", ["-cz", "-C", folder, "studio"]);
  const url = `${server.account.baseUrl.replace("/api/v1", "")}/studio.tgz`;
  const file = { url, size: packed.length, sha256: createHash("sha256").update(packed).digest("hex") };
  const notes = "<ul><li>Faster</li></ul>";
  // The signature covers this exact text, so it travels as a string inside the feed's JSON. Sent
  // as an object, it could come back spelled differently and fail.
  const release = JSON.stringify({ version, notes, files: { [`${process.platform}-${process.arch}`]: file } });
  const signature = sign(null, Buffer.from(release), signedBy).toString("base64");
  server.always("GET /beta.json", json(200, { release, signature }));
  // Zeros from byte 100 on leave the length as it was, so neither the size check nor the signature
  // of the manifest notices; the hash has to.
  server.always("GET /studio.tgz", (response) => void response.end(damaged ? packed.fill(0, 100) : packed));
}

function updates(version: string, publisher = { key }, channel: () => UpdateChannel = () => "beta") {
  const told: UpdateStatus[] = [];
  const feed = server.account.baseUrl.replace("/api/v1", "");
  const made = new Updates({
    version,
    updater: releaseFeed({ feed, ...publisher }, versions, version),
    channel,
    onStatus: (status) => told.push(status),
  });
  // Call it after a check has begun: a state left over from an earlier one would end the wait at
  // once.
  const settled = () => vi.waitFor(() => expect(made.status.state).toMatch(/ready|error|latest/));
  return { updates: made, told, settled };
}

/** Looks for a newer version, and waits for what comes of it. */
async function bring(version: string): Promise<UpdateStatus> {
  // A new `Updates` for each call, as after a restart: what is known of earlier tries has to come
  // from the folder.
  const { updates: running, settled } = updates(version);
  await running.check();
  await settled();
  return running.status;
}

test("a new version comes by itself, and the next start is its own", async () => {
  await publish("1.10.0");
  await mkdir(join(versions, ".1.9.5.new"), { recursive: true }); // of a studio that was killed
  await writeFile(join(versions, ".1.9.5.part"), "half");
  // 1.10.0 is newer than 1.9.0 by number, though it would sort before it as text.
  const { updates: running, told, settled } = updates("1.9.0");
  // The check answers while the download is still running, hence the wait that follows.
  expect(await running.check()).toMatchObject({ state: "downloading", next: "1.10.0", notes: "Faster", percent: 0 });
  await settled();
  expect(running.status).toMatchObject({ state: "ready", percent: 100 });
  expect(told[0]).toMatchObject({ state: "checking" });
  // The leftovers and this download's own ".part" and ".new" are gone; the note about the version
  // stays beside it.
  expect((await readdir(versions)).sort()).toEqual([".1.10.0.seen", "1.10.0"]);
  expect(await newerVersion(versions, "1.9.0")).toBe("1.10.0");
});

test("a version that has opened its window once is never given up; one that hasn't is, and is fetched once more", async () => {
  await publish("1.1.0");
  await bring("1.0.0");
  // Each call of `newerVersion` counts as a start. Without `hasStarted` after it, that start is
  // held against the version.
  const starts = async (times: number) => {
    const started = [];
    for (let start = 0; start < times; start++) started.push(await newerVersion(versions, "1.0.0"));
    return started;
  };
  expect(await starts(3)).toEqual(["1.1.0", "1.1.0", null]); // twice it hasn't
  expect(await bring("1.0.0")).toMatchObject({ state: "ready" });
  expect(await starts(3)).toEqual(["1.1.0", "1.1.0", null]);
  // Two downloads are noted by now, which is the limit, so `prepare` refuses before it fetches
  // anything.
  expect(await bring("1.0.0")).toMatchObject({ error: "version 1.1.0 doesn't start on this computer" });

  await publish("1.2.0");
  await bring("1.0.0");
  await hasStarted(versions, "1.2.0");
  expect(await starts(4)).toEqual(["1.2.0", "1.2.0", "1.2.0", "1.2.0"]);
});

test("a version that lost its program or its page is fetched anew, and one that comes without is no version", async () => {
  await publish("1.1.0");
  await bring("1.0.0");
  await hasStarted(versions, "1.1.0");
  const build = join(versions, "1.1.0", "build", "studio");
  // Both rounds together with the first fetch make three downloads, more than a version gets that
  // never opened its window. This one has, so it must still come.
  for (const spoil of [
    () => writeFile(join(build, "main", "main.js"), ""),
    () => rm(join(build, "page"), { recursive: true }),
  ]) {
    await spoil();
    expect(await newerVersion(versions, "1.0.0")).toBeNull();
    expect(await bring("1.0.0")).toMatchObject({ state: "ready" });
    expect(await newerVersion(versions, "1.0.0")).toBe("1.1.0");
  }
  await publish("1.2.0", { program: "" });
  // The archive is intact and signed, so it fails only once unpacked. The download is noted before
  // that check, so failed tries count and the third is refused.
  const tries = [await bring("1.0.0"), await bring("1.0.0"), await bring("1.0.0")].map(({ error }) => error);
  const without = "version 1.2.0 came without its program";
  expect(tries).toEqual([without, without, "version 1.2.0 doesn't start on this computer"]);
});

test("the last version that worked stays until a newer one has opened its window", async () => {
  for (const version of ["1.1.0", "1.2.0-beta.1"]) {
    await publish(version);
    await bring("1.0.0");
  }
  /** The installed studio goes to the newest one, which looks for a newer one in turn. */
  const start = async () => {
    const version = (await newerVersion(versions, "1.0.0")) ?? "";
    // The version just started asks with its own number, and that mustn't spoil the older one kept
    // to fall back on.
    await newerVersion(versions, version);
    return version;
  };
  // The beta is offered twice without opening its window; the third start falls back to 1.1.0.
  expect([await start(), await start(), await start()]).toEqual(["1.2.0-beta.1", "1.2.0-beta.1", "1.1.0"]);
  await hasStarted(versions, "1.2.0");
  expect((await readdir(versions)).filter((name) => !name.startsWith("."))).toEqual([]);
});

test("who wants no beta versions any more doesn't get the one that was brought, unless they change their mind", async () => {
  await publish("1.2.0-beta.1");
  server.always("GET /stable.json", json(404, {}));
  let channel: UpdateChannel = "beta";
  const { updates: running, settled } = updates("1.0.0", { key }, () => channel);
  const change = async (to: UpdateChannel) => {
    channel = to;
    await running.changeChannel();
    await settled();
    return [running.status.state, await newerVersion(versions, "1.0.0")];
  };
  await running.check();
  // Three rounds offer the version once more than it would get without opening its window, so a
  // change of channel mustn't count as a failed start.
  for (const _ of [1, 2, 3]) {
    expect(await change("stable")).toEqual(["error", null]); // nothing is published there
    expect(await change("beta")).toEqual(["ready", "1.2.0-beta.1"]);
  }
});

test.each([
  ["signed by somebody else", { signedBy: generateKeyPairSync("ed25519").privateKey }, "isn't signed like this copy"],
  ["damaged on its way", { damaged: true }, "damaged"],
])("one that is %s isn't installed", async (_, how, why) => {
  await publish("2.0.0", how);
  const { updates: running, settled } = updates("1.0.0");
  await running.check();
  await settled();
  expect(running.status.error).toContain(why);
  // With a wrong signature `find` throws before the folder exists, hence the catch. With damage
  // the folder is there but emptied, and no download is noted, as the hash is checked first.
  expect(await readdir(versions).catch(() => [])).toEqual([]);
});

test("without a publisher's key, a newer version or a feed there is nothing to install", async () => {
  const { updates: early } = updates("1.0.0");
  expect(await early.check()).toMatchObject({ state: "error", error: "no version has been published yet" });
  await publish("1.0.0");
  // The same `Updates` as before: a check that succeeds clears the earlier error.
  expect(await early.check()).toMatchObject({ state: "latest", error: undefined });
  await publish("1.1.0");
  // Valid JSON, but without the fields of a feed.
  server.always("GET /beta.json", json(200, []));
  expect((await early.check()).error).toBe("the update site's answer can't be read");
  await publish("1.1.0");
  // The key is passed as undefined inside an object, since leaving out the argument would bring in
  // the default key.
  const { updates: keyless } = updates("1.0.0", { key: undefined as never });
  expect((await keyless.check()).error).toContain("isn't signed like this copy");
  const sources = new Updates({ version: "1.0.0", updater: null, channel: () => "beta", onStatus() {} });
  expect(await sources.check()).toEqual({ version: "1.0.0", state: "unsupported" });
});

test.each([
  ["1.10.0", "1.9.9", true],
  ["1.0.0", "1.0.0", false],
  ["1.0.0", "1.0.0-beta.2", true],
  ["1.0.0-beta.10", "1.0.0-beta.9", true],
  ["1.0.0-beta.1", "1.0.0", false],
])("%s is newer than %s: %s", (a, b, newer) => expect(isNewer(a, b)).toBe(newer));

// The full disk stands in the second line of tar's message, so the whole text is searched. An
// unknown error keeps its first line, cut to 160 characters: "odd " and 156 more.
test.each([
  ["getaddrinfo ENOTFOUND x", "the update site can't be reached (check the internet connection)"],
  ["terminated", "the update site can't be reached (check the internet connection)"], // a line that drops
  ["Command failed: tar -xzf a\ntar: b: Cannot write: No space left on device", "the disk is full"],
  ["Code Signature did not pass", "the update isn't signed like this copy, so it wasn't installed"],
  [`odd ${"x".repeat(200)}\nstack`, `odd ${"x".repeat(156)}`],
])("%s is told as: %s", (message, text) => expect(plainUpdateError(new Error(message))).toBe(text));

test("what is new is told to who used another version before", async () => {
  const changelog = "# Changelog\r\n\r\n## 1.2.0\r\n\r\n### Art\r\n- Faster\r\n\r\n## 1.1.0\r\n- Older\r\n";
  expect(whatsNewOnStart("1.1.0", "1.2.0", changelog)).toEqual({ version: "1.2.0", notes: "### Art\n- Faster" });
  expect(whatsNewOnStart(undefined, "1.2.0", changelog)).toBeUndefined();
  // "1.2" has no heading of its own and mustn't match that of 1.2.0.
  expect(whatsNewOnStart("earlier", "1.2", changelog)).toBeUndefined();
  expect(notesText([{ note: "<b>A</b>" }, { note: null }, { note: "B" }])).toBe("A\nB");
  // Fails as long as the changelog has no section for the version in package.json.
  const own = await readFile(new URL("../../../CHANGELOG.md", import.meta.url), "utf8");
  const { version } = JSON.parse(await readFile(new URL("../../../package.json", import.meta.url), "utf8"));
  expect(whatsNewOnStart("earlier", version, own)).toBeDefined();
});
