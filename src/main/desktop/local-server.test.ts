import { once } from "node:events";
import { mkdir, mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { get, type IncomingMessage } from "node:http";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { FIRST_ADDRESS, type Listening, listen } from "./listen.ts";
import { type LocalServer, startLocalServer } from "./local-server.ts";

let folder: string;
let listening: Listening;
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

async function start(): Promise<LocalServer> {
  listening = await listen(join(folder, "address.json"));
  return startLocalServer({
    listening,
    pageFolder: join(folder, "page"),
    gameFolder: (id) => join(folder, "games", id),
    previewControls: (html) => html.replace("</head>", "controls</head>"),
    onUpgrade: (_, socket) => socket.end("HTTP/1.1 101 Switching Protocols\r\n\r\n"),
  });
}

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

type Headers = Record<string, string>;
const cookie = () => `${listening.cookie.name}=${listening.cookie.value}`;

/** Sends the path as it stands, unlike a browser, which tidies it first. */
async function ask(origin: string, path: string, headers: Headers = {}) {
  const { port } = listening;
  const { host } = new URL(origin);
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    const request = get({ host: "127.0.0.1", port, path, headers: { host, ...headers }, agent: false }, resolve);
    request.on("upgrade", resolve).on("error", reject);
  });
  return { status: response.statusCode, headers: response.headers, body: await text(response) };
}

/** As the studio's page asks. */
const see = (path: string, headers: Headers = {}) => ask(server.studio, path, { cookie: cookie(), ...headers });

/** Follows a game's address to the origin on which it is played. */
async function play(path: string) {
  const { status, headers } = await see(path);
  expect(status).toBe(307);
  const { origin, pathname, search } = new URL(headers.location ?? "");
  return { origin, answer: await ask(origin, pathname + search) };
}

test("a game's pictures are the page's to read, and its web build runs on an origin of its own", async () => {
  expect(await see("/game/g1/images/img_1.png?v=16x16", { range: "bytes=2-4" })).toMatchObject({
    status: 206,
    body: "234",
    headers: { "content-type": "image/png", "cache-control": "no-store", "content-range": "bytes 2-4/10" },
  });
  // A picture can be an SVG: opened by itself, it must not run as the studio's page.
  const shot = await see("/game/g1/shots/1.png");
  expect([shot.body, shot.headers["content-security-policy"]]).toEqual(["shot", "sandbox; default-src 'none'"]);

  for (const path of ["/game/g1/play", "/game/g1/play/", "/game/g1/play/index.html?v=3"]) {
    const { origin, answer } = await play(path);
    expect(answer).toMatchObject({
      status: 200,
      body: "<head>controls</head>",
      headers: { "content-type": "text/html" },
    });
    expect(await ask(origin, "/index.js")).toMatchObject({
      body: "engine()",
      headers: { "content-type": "text/javascript; charset=utf-8", "cache-control": "no-store" },
    });
    expect((await ask(origin, "/game/g1/images/img_1.png", { cookie: cookie() })).status).toBe(404);
  }
});

test.each([
  ["a way out", "/game/g1/images/../design.json"],
  ["an escaped way out", "/game/g1/images/%2e%2e%2fdesign.json"],
  ["a way out as Windows writes it", "/game/g1/images/..%5cdesign.json"],
  ["a folder whose name begins like the right one", "/game/g1/images/../images-of-others/a.png"],
  ["a link that leads out", "/game/g1/images/link.png"],
  ["an absolute path", "/game/g1/images//etc/passwd"],
  ["no area", "/game/g1"],
  ["another area", "/game/g1/design.json"],
  ["an area that every record has", "/game/g1/constructor/a"],
  ["a folder", "/game/g1/images/."],
  ["an escape that can't be decoded", "/game/g1/images/%E0%A4%A"],
  ["a missing file", "/game/g1/images/img_2.png"],
  ["what is no game", "/game/_g/play/"],
  ["a way out of the page's folder", "/../secret.txt"],
])("%s is not found", async (_, path) => {
  expect(await see(path)).toMatchObject({ status: 404, body: "Not found" });
});

test("a build's folder has no way out either", async () => {
  const { origin } = await play("/game/g1/play/");
  for (const path of ["/../../.plumora/design.json", "/%2e%2e%2f%2e%2e%2f.plumora/design.json"]) {
    expect((await ask(origin, path)).status).toBe(404);
  }
  await mkdir(join(folder, "games/g2/build"), { recursive: true });
  await symlink(join(folder, "page"), join(folder, "games/g2/build/web")); // nor is it one itself
  expect((await play("/game/g2/play/")).answer.status).toBe(404);
});

test("only the window's browser gets the page, and only its page the bridge", async () => {
  const { hostname } = new URL(server.studio);
  expect((await see("/")).status).toBe(200);
  for (const host of ["localhost", "127.0.0.1", `127.0.0.1:${listening.port}`, "studio.localhost", `x${hostname}`]) {
    expect((await see("/", { host })).status).toBe(404);
  }
  // A game can read the studio's address, and tell it to anyone.
  for (const cookie of ["", "studio=", `studio=${"0".repeat(64)}`]) {
    for (const path of ["/", "/game/g1/images/img_1.png"]) expect((await see(path, { cookie })).status).toBe(404);
  }

  const upgrade = { connection: "upgrade", upgrade: "websocket" };
  expect((await see("/bridge", { ...upgrade, origin: server.studio })).status).toBe(101);
  expect((await see("/bridge", { ...upgrade, origin: server.studio, cookie: "" })).status).toBe(404);
  const { origin: game } = await play("/game/g1/play/");
  for (const origin of [game, "null", "https://example.com", "http://localhost"]) {
    expect((await see("/bridge", { ...upgrade, origin })).status).toBe(404);
  }
  expect((await ask(game, "/bridge", { ...upgrade, origin: game })).status).toBe(404);
});

test("the first address leads the window's browser to the page, once, and nobody else", async () => {
  const first = (cookie = "") => ask(FIRST_ADDRESS, new URL(FIRST_ADDRESS).pathname, { cookie });
  const known = `${listening.lastingCookie.name}=${listening.lastingCookie.value}`;
  expect((await first(known)).status).toBe(200); // no browser was called
  listening.expect();
  expect((await first(`${listening.lastingCookie.name}=${"0".repeat(64)}`)).headers.location).toBeUndefined();
  const { host, pathname, search } = new URL((await first(known)).headers.location ?? "");
  expect((await first(known)).headers.location).toBeUndefined();

  const enter = (origin: string) => ask(origin, pathname + search);
  expect((await enter("http://localhost")).status).toBe(404);
  const { body, headers } = await enter(`http://${host}`);
  expect(body).toBe("the studio");
  expect(headers["set-cookie"]).toEqual([`${cookie()}; HttpOnly; SameSite=Strict; Path=/`]);
  expect((await enter(`http://${host}`)).status).toBe(404);
});

test("whoever breaks off a connection at once does no harm", async () => {
  const errors = vi.fn();
  process.on("uncaughtException", errors);
  for (let n = 0; n < 50; n++) {
    const socket = connect(listening.port, "127.0.0.1");
    await once(socket, "connect");
    socket.write("GET / HTTP/1.1\r\nHost: x\r\nConnection: upgrade\r\nUpgrade: websocket\r\n\r\n");
    socket.resetAndDestroy();
  }
  expect((await see("/")).status).toBe(200);
  process.off("uncaughtException", errors);
  expect(errors).not.toHaveBeenCalled();
});

test("the page keeps its origin over a restart, and the browser keeps nothing of it but its assets", async () => {
  const before = listening;
  const neighbour = await start(); // has another port, as after a restart when the old one is taken
  expect(neighbour.studio).toBe(server.studio);
  expect(listening.cookie.value).not.toBe(before.cookie.value);
  await neighbour.close();
  listening = before;
  expect((await see("/")).headers["cache-control"]).toBe("no-store");
  expect((await see("/assets/main-1a2b.js")).headers["cache-control"]).toContain("immutable");
});
