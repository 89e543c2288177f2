/*
 * Runs laid-out studios with made-up versions to test how one version replaces another. The first
 * test goes the whole way, from a signed release on a feed through download and restart to a
 * version that breaks; the next two put a broken 9.1.0 straight into the user's versions folder
 * and look at which version start.mjs ends up with. The last starts no studio: it gives the
 * release script a feed with differing contents and checks what comes out for both channels.
 */
import { generateKeyPairSync } from "node:crypto";
import { cp, mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { expect, test } from "vitest";
import { startAccountServer } from "./account/server.ts";
import { json, startGenerationServer } from "./generation-server.ts";
import { newUser, runStudio, startStudio, studioPage } from "./studio.ts";

const { channelFiles, layOut, pack, signed } = await import("../scripts/release.mjs" as string);

test("an installed studio brings its next version, keeps what was typed last, and goes back from one that breaks", async () => {
  await using server = await startAccountServer();
  await using user = await newUser();
  const { publicKey, privateKey } = generateKeyPairSync("ed25519");
  const key = publicKey.export({ format: "der", type: "spki" }).toString("base64");
  const publisher = { feed: `${server.url}/releases`, key };
  const folder = join(user.userData, "..");
  // Puts a version on the feed: lay out, change, pack, sign. The change has to come before
  // packing, or the archive would hold the working main.js.
  const publish = async (version: string, change = async (_program: string) => {}) => {
    const [unpacked, packed] = [join(folder, version), join(folder, `${version}.tgz`)];
    layOut(process.env.STUDIO_BUILD, unpacked, { version, publisher });
    await change(join(unpacked, "build", "studio", "main", "main.js"));
    const file = pack(unpacked, packed, `${server.url}/${version}.tgz`);
    const release = { version, notes: "- Quicker", files: { [`${process.platform}-${process.arch}`]: file } };
    server.always("GET /releases/stable.json", json(200, JSON.parse(signed(release, privateKey))));
    server.always(`GET /${version}.tgz`, async (response) => void response.end(await readFile(packed)));
  };
  /** Restarts into the version that is ready, and gives the window that opens. */
  const update = async (page: Page, next: string) => {
    await page.waitForFunction(`document.body.innerText.includes("Version ${next} is ready")`);
    // Not waited for in the page, since installing closes the very window that would give the
    // answer.
    await page.evaluate(() => void plumora.updates.install());
    await new Promise<void>((closed) => page.once("close", () => closed()));
    // The test didn't start this process itself, so studioPage is given an object that looks like
    // one still running: an exitCode of null and no output.
    const opened = await studioPage(user, { process: { exitCode: null } as never, output: () => "" });
    await opened.waitForSelector("#root > :not(.opening)");
    return opened;
  };
  const version = (page: Page) => page.evaluate(async () => (await plumora.updates.status()).version);

  await publish("9.1.0");
  const installed = join(folder, "installed");
  layOut(process.env.STUDIO_BUILD, installed, { version: "9.0.0", publisher });
  await mkdir(join(installed, "src")); // people unpack it anywhere: it takes itself for no source
  await writeFile(join(installed, ".env.local"), "PLUMORA_ACCOUNT_SERVER=http://127.0.0.1:9\n");
  const old = await startStudio(user, { PLUMORA_ACCOUNT_SERVER: server.url }, join(installed, "start.mjs"));
  const id = await old.page.evaluate(async () => (await plumora.projects.create()).id);
  // Sent without waiting for the edit, so that the restart can follow closely on it; the title
  // must still be there in 9.1.0.
  await old.page.evaluate((id) => void plumora.project.edit(id, { type: "rename", title: "Last Light" }), id);
  const next = await update(old.page, "9.1.0");
  expect(await old.ended).toBe(0);
  expect(await version(next)).toBe("9.1.0");
  expect(await next.evaluate(async () => (await plumora.projects.list())[0]?.title)).toBe("Last Light");

  await publish("9.2.0", (program) => writeFile(program, "throw new Error('It breaks');"));
  await next.evaluate(() => void plumora.updates.check());
  // The main.js of 9.2.0 throws at once, so the window that opens must be that of 9.1.0, the
  // version before, and not of the installed 9.0.0.
  const back = await update(next, "9.2.0");
  expect(await version(back)).toBe("9.1.0");
  await back.close({ runBeforeUnload: true });
});

test("a new version that ends before it has a window leaves the one before, at once", async () => {
  await using user = await newUser();
  const installed = join(user.userData, "..", "installed");
  const next = join(user.userData, "versions", "9.1.0");
  layOut(process.env.STUDIO_BUILD, installed, { version: "9.0.0" });
  await cp(join(installed, "build"), join(next, "build"), { recursive: true });
  await writeFile(join(next, "build", "studio", "main", "main.js"), "process.exit(1);");
  const first = runStudio(user, { PLUMORA_DEBUG_PORT: "0" }, join(installed, "start.mjs"));
  // 1 is what the replaced main.js exits with, so 9.1.0 was tried. The window that is looked for
  // next comes without another start by the test.
  expect(await first.ended).toBe(1);
  const page = await studioPage(user, { process: { exitCode: null } as never, output: () => "" });
  await page.waitForSelector("#root > :not(.opening)");
  expect(await page.evaluate(async () => (await plumora.updates.status()).version)).toBe("9.0.0");
  await page.close({ runBeforeUnload: true });
});

test("a new version whose page breaks is tried twice, then the one before starts", async () => {
  await using user = await newUser();
  const installed = join(user.userData, "..", "installed");
  const next = join(user.userData, "versions", "9.1.0");
  for (const [folder, version] of [
    [installed, "9.0.0"],
    [next, "9.1.0"],
  ]) {
    layOut(process.env.STUDIO_BUILD, folder, { version });
  }
  const page = join(next, "build", "studio", "page", "index.html");
  // Without its module script the page still loads, but the studio's code in it never runs. The
  // process stays alive, so unlike in the test above no exit code tells of the fault.
  await writeFile(page, (await readFile(page, "utf8")).replace(/<script type="module".*?<\/script>/, ""));
  for (const start of [1, 2]) {
    const broken = runStudio(user, { PLUMORA_DEBUG_PORT: "0" }, join(installed, "start.mjs"));
    const window = await studioPage(user, broken);
    await window.waitForFunction("document.readyState === 'complete'");
    expect([start, await broken.quit()]).toEqual([start, 0]);
  }
  const studio = await startStudio(user, {}, join(installed, "start.mjs"));
  expect(await studio.page.evaluate(async () => (await plumora.updates.status()).version)).toBe("9.0.0");
  await studio.quit();
});

test("a release takes over from the feed's server only what its publisher has signed", async () => {
  await using server = await startGenerationServer();
  const address = server.account.baseUrl.replace("/api/v1", "");
  const { privateKey } = generateKeyPairSync("ed25519");
  const windows = { "win32-x64": { url: "https://example.com/win.tgz", size: 1, sha256: "aa" } };
  const linux = { "linux-x64": { url: "https://example.com/linux.tgz", size: 1, sha256: "bb" } };
  const there = (channel: string, version: string, signedBy = privateKey) => {
    const text = signed({ version, files: windows }, signedBy);
    server.always(`GET /${channel}.json`, json(200, JSON.parse(text)));
    return text;
  };
  const released = async (version: string) => {
    const { stable, beta } = await channelFiles(address, { version, files: linux }, privateKey);
    // What is published is JSON whose release field is itself JSON in a string, hence the two
    // rounds of parsing.
    return { stable: stable && JSON.parse(JSON.parse(stable).release), beta: JSON.parse(JSON.parse(beta).release) };
  };
  server.always("GET /stable.json", json(404, {}));
  server.always("GET /beta.json", json(404, {}));
  const alone = { version: "3.0.1", files: linux };
  expect(await released("3.0.1")).toEqual({ stable: alone, beta: alone });

  // Signed with strange keys, the feed counts for nothing: neither the Windows file nor the higher
  // 999.0.0 is taken over, and the result is the same as with an empty feed.
  there("stable", "3.0.1", generateKeyPairSync("ed25519").privateKey);
  there("beta", "999.0.0", generateKeyPairSync("ed25519").privateKey);
  expect(await released("3.0.1")).toEqual({ stable: alone, beta: alone });

  there("stable", "3.0.1");
  there("beta", "3.1.0-beta.1"); // a newer one stays where it is
  // Releasing 3.0.0 neither takes stable back from 3.0.1 nor adds its Linux file to it.
  expect((await released("3.0.0")).stable).toEqual({ version: "3.0.1", files: windows });
  const newer = { version: "3.1.0-beta.1", files: windows };
  const both = { ...windows, ...linux };
  // The same version gets the files of both, while the beta channel keeps its newer version
  // untouched. The feed changes only through there(), so the last case begins with the Windows
  // files alone again.
  expect(await released("3.0.1")).toEqual({ stable: { version: "3.0.1", files: both }, beta: newer });
  const [stable, beta] = [
    { version: "3.0.1", files: windows },
    { version: "3.1.0-beta.1", files: both },
  ];
  expect(await released("3.1.0-beta.1")).toEqual({ stable, beta });
});
