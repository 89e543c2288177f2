import { generateKeyPairSync } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startAccountServer } from "./account/server.ts";
import { json } from "./generation-server.ts";
import { newUser, startStudio, studioPage } from "./studio.ts";

const { layOut, pack, signed } = await import("../scripts/release.mjs" as string);

test("an installed studio brings its next version, restarts into it, and keeps what was typed last", async () => {
  await using server = await startAccountServer();
  await using user = await newUser();
  const { publicKey, privateKey } = generateKeyPairSync("ed25519");
  const key = publicKey.export({ format: "der", type: "spki" }).toString("base64");
  const publisher = { feed: `${server.url}/releases`, key };
  const folder = join(user.userData, "..");
  const packed = join(folder, "next.tgz");
  layOut(process.env.STUDIO_BUILD, join(folder, "next"), { version: "9.1.0", publisher });
  const file = pack(join(folder, "next"), packed, `${server.url}/next.tgz`);
  const release = { version: "9.1.0", notes: "- Quicker", files: { [`${process.platform}-${process.arch}`]: file } };
  server.always("GET /releases/stable.json", json(200, JSON.parse(signed(release, privateKey))));
  server.always("GET /next.tgz", async (response) => void response.end(await readFile(packed)));

  const installed = join(folder, "installed");
  layOut(process.env.STUDIO_BUILD, installed, { version: "9.0.0", publisher });
  const program = join(installed, "build", "studio", "main", "main.js");
  const old = await startStudio(user, { PLUMORA_ACCOUNT_SERVER: server.url }, program);
  await old.page.waitForFunction(`document.body.innerText.includes("Version 9.1.0 is ready")`);
  const id = await old.page.evaluate(async () => (await plumora.projects.create()).id);
  await old.page.evaluate((id) => void plumora.project.edit(id, { type: "rename", title: "Last Light" }), id);
  await old.page.evaluate(() => void plumora.updates.install());
  expect(await old.ended).toBe(0);

  const page = await studioPage(user, { process: { exitCode: null } as never, output: () => "" });
  await page.waitForSelector("#root > *");
  expect(await page.evaluate(async () => (await plumora.updates.status()).version)).toBe("9.1.0");
  expect(await page.evaluate(async () => (await plumora.projects.list())[0]?.title)).toBe("Last Light");
  await page.close({ runBeforeUnload: true });
});
