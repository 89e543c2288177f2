import { mkdir, mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { get, type IncomingMessage } from "node:http";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type LocalServer, startLocalServer } from "./local-server.ts";

let folder: string;
let server: LocalServer;

const files = {
  "page/index.html": "the studio",
  "page/assets/main-1a2b.js": "main()",
  "secret.txt": "secret",
  "games/g1/build/web/index.html": "<head></head>",
  "games/g1/build/web/index.js": "engine()",
  "games/g1/.plumora/images/img_1.png": "0123456789",
  "games/g1/.plumora/images-of-others/a.png": "secret",
  "games/g1/.plumora/buildshots/1.png": "shot",
  "games/g1/.plumora/design.json": "secret",
  "games/_g/build/web/index.html": "secret",
};

const start = () =>
  startLocalServer({
    addressFile: join(folder, "address.json"),
    pageFolder: join(folder, "page"),
    gameFolder: (id) => join(folder, "games", id),
    previewControls: (html) => html.replace("</head>", "controls</head>"),
    onUpgrade: (_, socket) => socket.end("HTTP/1.1 101 Switching Protocols\r\n\r\n"),
  });

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "local-server-"));
  for (const [name, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, name)), { recursive: true });
    await writeFile(join(folder, name), content);
  }
  await symlink(join(folder, "secret.txt"), join(folder, "games/g1/.plumora/images/link.png"));
  server = await start();
});
afterAll(async () => {
  await server.close();
  await rm(folder, { recursive: true });
});

/** Sends the path as it stands, unlike a browser, which tidies it first. */
async function ask(origin: string, path: string, headers: Record<string, string> = {}) {
  const { host, port } = new URL(origin);
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    const request = get({ host: "127.0.0.1", port, path, headers: { host, ...headers }, agent: false }, resolve);
    request.on("upgrade", resolve).on("error", reject);
  });
  return { status: response.statusCode, headers: response.headers, body: await text(response) };
}

test("a game's files are served from its three folders, and its index page gets the preview controls", async () => {
  const game = server.gameBase("g1");
  const index = { status: 200, body: "<head>controls</head>", headers: { "content-type": "text/html" } };
  for (const path of ["/play", "/play/", "/play/index.html?v=3"]) expect(await ask(game, path)).toMatchObject(index);
  expect(await ask(game, "/play/index.js")).toMatchObject({
    body: "engine()",
    headers: { "content-type": "text/javascript; charset=utf-8", "cache-control": "no-store" },
  });
  expect(await ask(game, "/images/img_1.png?v=16x16", { range: "bytes=2-4" })).toMatchObject({
    status: 206,
    body: "234",
    headers: { "content-type": "image/png", "access-control-allow-origin": "*", "content-range": "bytes 2-4/10" },
  });
  expect(server.gameAddress("game://g1/shots/1.png?v=2")).toBe(`${game}/shots/1.png?v=2`);
  expect((await ask(game, "/shots/1.png")).body).toBe("shot");
});

test.each([
  ["a way out", "/images/../design.json"],
  ["an escaped way out", "/images/%2e%2e%2fdesign.json"],
  ["a way out as Windows writes it", "/images/..%5cdesign.json"],
  ["a folder whose name begins like the right one", "/images/../images-of-others/a.png"],
  ["a link that leads out", "/images/link.png"],
  ["an absolute path", "/images//etc/passwd"],
  ["no prefix", "/"],
  ["another prefix", "/design.json"],
  ["a prefix that every record has", "/constructor/a"],
  ["a folder", "/images/."],
  ["an escape that can't be decoded", "/images/%E0%A4%A"],
  ["a missing file", "/images/img_2.png"],
])("%s is not found", async (_, path) => {
  expect(await ask(server.gameBase("g1"), path)).toMatchObject({ status: 404, body: "Not found" });
});

test("only the hosts that were handed out are served, and only the studio's page reaches the bridge", async () => {
  const { port, hostname } = new URL(server.studio);
  const game = server.gameBase("g1");
  for (const host of [`localhost:${port}`, `127.0.0.1:${port}`, `studio.localhost:${port}`, hostname]) {
    expect((await ask(server.studio, "/", { host })).status).toBe(404);
  }
  expect((await ask(server.gameBase("_g"), "/play/")).status).toBe(404);

  const upgrade = { connection: "upgrade", upgrade: "websocket" };
  expect((await ask(server.studio, "/bridge", { ...upgrade, origin: server.studio })).status).toBe(101);
  for (const origin of [game, "null", "https://example.com", `http://localhost:${port}`]) {
    expect((await ask(server.studio, "/bridge", { ...upgrade, origin })).status).toBe(404);
  }
  expect((await ask(game, "/bridge", { ...upgrade, origin: game })).status).toBe(404);
});

test("the page keeps its origin over a restart, and the browser keeps nothing of it but its assets", async () => {
  const { studio } = server;
  await server.close();
  server = await start();
  expect(server.studio).toBe(studio);
  expect((await ask(studio, "/")).headers["cache-control"]).toBe("no-store");
  expect((await ask(studio, "/assets/main-1a2b.js")).headers["cache-control"]).toContain("immutable");

  const neighbour = await start(); // the port is taken: it must not be shared
  expect(neighbour.studio).not.toBe(studio);
  await neighbour.close();
});
