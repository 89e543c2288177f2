import { readFile } from "node:fs/promises";
import type { IncomingMessage, OutgoingHttpHeaders, Server, ServerResponse } from "node:http";
import { extname, posix } from "node:path";
import type { Duplex } from "node:stream";
import { isProjectId } from "../../shared/games.ts";
import { placeInside } from "../games/files.ts";
import { handleErrors } from "../handle-errors.ts";
import { FIRST_ADDRESS, isSame, type Listening } from "./listen.ts";
import { fileInside, sendFile } from "./serve-file.ts";

/**
 * The window's page, pictures and game builds, on this machine alone. The host names are the keys: each is a token that
 * no other program or website can guess, and every game has its own. So a game's code, which an AI wrote, runs on
 * another origin than the studio's page and than every other game.
 *
 * A game can read the name of the page around it and tell anyone. So the studio's own name opens nothing without a
 * cookie, which is made anew at each start, is never an address and is known to the window's browser alone.
 */
export type LocalServer = {
  /** The origin of the studio's page. Origins have no port here: they stay the same whichever is free. */
  studio: string;
  /** The origin on which a game's build is played. */
  gameOrigin(id: string): string;
  close(): Promise<void>;
};

export type LocalServerOptions = {
  listening: Listening;
  /** The built page: index.html and its assets. */
  pageFolder: string;
  gameFolder(id: string): string;
  /** Puts into a web build's index page what lets the studio pause the game. */
  previewControls?(html: string): string;
  /** Runs before a game is played for the first time since the start. */
  beforePlay?(id: string): Promise<void>;
  /** The studio's page asks for a WebSocket. Host, origin and cookie are checked already. */
  onUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void;
};

/** What the studio's page may read of a game. Its web build alone is code, and has an origin of its own. */
const GAME_PICTURES = new Map([
  ["images", ".plumora/images"],
  ["shots", ".plumora/buildshots"],
]);
const GAME_BUILD = "build/web";

const GAME_TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".wasm": "application/wasm",
  ".pck": "application/octet-stream",
  ".png": "image/png",
  ".svg": "image/svg+xml",
};

const PAGE_TYPES: Record<string, string> = {
  ...GAME_TYPES,
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".woff2": "font/woff2",
  ".jpg": "image/jpeg",
  ".webp": "image/webp",
};

const NOTHING_RUNS = { "content-security-policy": "sandbox; default-src 'none'", "x-content-type-options": "nosniff" };

/** What a window shows whose browser isn't known yet, until `openWindow` leads it on. */
const FIRST_PAGE = '<!doctype html><title>Plumora Engine</title><body bgcolor="#141518">';

export function startLocalServer(options: LocalServerOptions): LocalServer {
  const { listening } = options;
  const { server, host, cookie } = listening;
  const studioHost = host("studio");
  const studio = `http://${studioHost}`;
  const pageHeaders = {
    "content-security-policy": pagePolicy(studioHost),
    "referrer-policy": "no-referrer",
    "x-content-type-options": "nosniff",
  };
  const gameHost = (id: string) => host(`game ${id}`);
  /** Per host, the game that is played there. Only what the studio's page has asked for is served. */
  const played = new Map<string, string>();

  /** Whether a request comes from the studio's own page: no game's page can make the browser send the cookie. */
  function isStudio({ headers }: IncomingMessage): boolean {
    return headers.host === studioHost && isSame(headers.cookie, `${cookie.name}=${cookie.value}`);
  }

  /** The first address leads the window's browser in, and from then on the cookie does. */
  function enters({ headers, url }: IncomingMessage, response: ServerResponse): boolean {
    if (!listening.enters(headers.host, url)) return false;
    response.setHeader("set-cookie", `${cookie.name}=${cookie.value}; HttpOnly; SameSite=Strict; Path=/`);
    return true;
  }

  function answerFirst(request: IncomingMessage, response: ServerResponse): void {
    const location = listening.lead(request.headers.cookie);
    response.writeHead(location ? 303 : 200, {
      ...(location && { location }),
      "content-type": "text/html",
      "cache-control": "no-store",
    });
    response.end(location ? "" : FIRST_PAGE);
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (`http://${request.headers.host}${request.url}` === FIRST_ADDRESS) return answerFirst(request, response);
    const path = decodedPath(request.url);
    const game = played.get(request.headers.host ?? "");
    let sent = false;
    // A worker would go on answering in place of later builds.
    const isWorker = request.headers["service-worker"] !== undefined;
    if (path !== null && !isWorker && (request.method === "GET" || request.method === "HEAD")) {
      if (game) sent = await sendBuild(request, response, options.gameFolder(game), path, options);
      else if (isStudio(request) || enters(request, response)) sent = await answerPage(request, response, path);
    }
    if (!sent) response.writeHead(404, { "content-type": "text/plain" }).end("Not found");
  }

  async function answerPage(request: IncomingMessage, response: ServerResponse, path: string): Promise<boolean> {
    const [, id, area = "", name = ""] = /^game\/([^/]+)\/([^/]+)\/?(.*)$/s.exec(path) ?? [];
    if (id === undefined) return sendPageFile(request, response, options.pageFolder, path, pageHeaders);
    if (!isProjectId(id)) return false;
    if (area === "play") {
      const host = gameHost(id);
      if (!played.has(host)) await options.beforePlay?.(id);
      played.set(host, id);
      const query = /\?.*/s.exec(request.url ?? "")?.[0] ?? "";
      response.writeHead(307, { location: `http://${host}/${encodeURI(name)}${query}`, "cache-control": "no-store" });
      response.end();
      return true;
    }
    const folder = GAME_PICTURES.get(area);
    const file = folder && (await gameFile(options.gameFolder(id), folder, name));
    return !!file && sendFile(request, response, file, { ...gameHeaders(file), ...NOTHING_RUNS });
  }

  listening.answerWith((request, response) => {
    answer(request, response).catch((error: Error) => {
      console.error(`couldn't serve ${request.url}: ${error.message}`);
      response.destroy();
    });
  });
  server.on("upgrade", (request, socket, head) => {
    handleErrors(socket);
    if (isStudio(request) && request.headers.origin === studio) options.onUpgrade(request, socket, head);
    else socket.end("HTTP/1.1 404 Not Found\r\nconnection: close\r\n\r\n");
  });

  return { studio, gameOrigin: (id) => `http://${gameHost(id)}`, close: () => stop(server) };
}

async function sendPageFile(
  request: IncomingMessage,
  response: ServerResponse,
  folder: string,
  path: string,
  headers: OutgoingHttpHeaders,
): Promise<boolean> {
  const file = await fileInside(folder, path || "index.html");
  if (!file) return false;
  return sendFile(request, response, file, {
    ...headers,
    "content-type": PAGE_TYPES[extname(file).toLowerCase()] ?? "application/octet-stream",
    // The build names its assets after their content.
    "cache-control": path.startsWith("assets/") ? "public, max-age=31536000, immutable" : "no-store",
  });
}

async function sendBuild(
  request: IncomingMessage,
  response: ServerResponse,
  game: string,
  path: string,
  { previewControls }: Pick<LocalServerOptions, "previewControls">,
): Promise<boolean> {
  const name = posix.normalize(path || "index.html");
  const file = await gameFile(game, GAME_BUILD, name);
  if (!file) return false;
  if (name !== "index.html") return sendFile(request, response, file, gameHeaders(file));
  const html = await readFile(file, "utf8");
  response.writeHead(200, { "content-type": "text/html", "cache-control": "no-store" });
  response.end(previewControls?.(html) ?? html);
  return true;
}

/** A file in one of a game's folders, which can itself be a link: games come from anywhere. */
async function gameFile(game: string, folder: string, name: string): Promise<string | null> {
  const place = await placeInside(game, folder).catch(() => null); // the game may be gone
  return place && fileInside(place, name);
}

function gameHeaders(file: string): OutgoingHttpHeaders {
  return {
    "content-type": GAME_TYPES[extname(file).toLowerCase()] ?? "application/octet-stream",
    "cache-control": "no-store",
  };
}

/** The path without its first "/" and its query, decoded once, or null when it can't be. */
function decodedPath(url = ""): string | null {
  try {
    return decodeURIComponent(url.replace(/^\//, "").replace(/[?#].*$/s, ""));
  } catch {
    return null;
  }
}

/** The sandbox holds for the games' frames too: without popups and top navigation, none can open or replace a window. */
function pagePolicy(studioHost: string): string {
  return [
    "sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-downloads allow-pointer-lock",
    "default-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "media-src 'self' data: blob:",
    `connect-src 'self' data: blob: ws://${studioHost}`,
    "font-src 'self' data:",
    "worker-src 'self' blob:",
    "frame-src 'self' http://*.localhost", // a game's address here leads on to the game's own origin
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join("; ");
}

function stop(server: Server): Promise<void> {
  return new Promise((resolve) => {
    server.close(() => resolve());
    server.closeAllConnections();
  });
}
