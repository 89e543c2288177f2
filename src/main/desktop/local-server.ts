import { createHmac, randomBytes } from "node:crypto";
import { readFile } from "node:fs/promises";
import {
  createServer,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type Server,
  type ServerResponse,
} from "node:http";
import type { AddressInfo } from "node:net";
import { extname, join, posix } from "node:path";
import type { Duplex } from "node:stream";
import { z } from "zod";
import { isProjectId } from "../../shared/games.ts";
import { readJson, writeText } from "../games/files.ts";
import { fileInside, sendFile } from "./serve-file.ts";

/**
 * The window's page, pictures and game builds, on this machine alone. The host names are the keys: each is a token that
 * no other program or website can guess, and every game has its own. So a game's code, which an AI wrote, runs on
 * another origin than the studio's page and than every other game.
 */
export type LocalServer = {
  /** The origin of the studio's page. */
  studio: string;
  /** The origin of a game's files, to be followed by "/play/…", "/images/…" or "/shots/…". */
  gameBase(id: string): string;
  /** "game://<id>/images/<file>" as an address that the window can load; any other address as it is. */
  gameAddress(address: string): string;
  close(): Promise<void>;
};

export type LocalServerOptions = {
  /** Keeps port and key: a page's local storage belongs to its origin, and must be there after a restart. */
  addressFile: string;
  /** The built page: index.html and its assets. */
  pageFolder: string;
  gameFolder(id: string): string;
  /** Puts into a web build's index page what lets the studio pause the game. */
  previewControls?(html: string): string;
  /** The studio's page asks for a WebSocket. Host and origin are checked already. */
  onUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void;
};

const Address = z.object({ port: z.int().min(1).max(65535), key: z.string().min(32) });

const GAME_FOLDERS = new Map([
  ["play", "build/web"],
  ["images", ".plumora/images"],
  ["shots", ".plumora/buildshots"],
]);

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

export async function startLocalServer(options: LocalServerOptions): Promise<LocalServer> {
  // A file that can't be read is as good as none: only the page's own preferences hang on it.
  const kept = Address.safeParse(await readJson(options.addressFile).catch(() => null)).data;
  const key = kept?.key ?? randomBytes(32).toString("hex");
  const token = (name: string) => createHmac("sha256", key).update(name).digest("hex").slice(0, 32);
  const server = createServer();
  const port = await listen(server, kept?.port ?? 0).catch(() => listen(server, 0)); // another program may have it by now
  const studioHost = `studio.${token("studio")}.localhost:${port}`;
  const studio = `http://${studioHost}`;
  const pageHeaders = {
    "content-security-policy": pagePolicy(studioHost, port),
    "referrer-policy": "no-referrer",
    "x-content-type-options": "nosniff",
  };
  /** Per host, its game. Only games whose address was asked for are served. */
  const games = new Map<string, string>();

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = decodedPath(request.url);
    const host = request.headers.host ?? "";
    const game = games.get(host);
    let sent = false;
    if (path !== null && (request.method === "GET" || request.method === "HEAD")) {
      if (host === studioHost) sent = await sendPageFile(request, response, options.pageFolder, path, pageHeaders);
      else if (game) sent = await sendGameFile(request, response, options.gameFolder(game), path, options);
    }
    if (!sent) response.writeHead(404, { "content-type": "text/plain" }).end("Not found");
  }

  server.on("request", (request, response) => {
    answer(request, response).catch((error: Error) => {
      console.error(`couldn't serve ${request.url}: ${error.message}`);
      response.destroy();
    });
  });
  server.on("upgrade", (request, socket, head) => {
    if (request.headers.host === studioHost && request.headers.origin === studio) {
      options.onUpgrade(request, socket, head);
    } else {
      socket.end("HTTP/1.1 404 Not Found\r\nconnection: close\r\n\r\n");
    }
  });

  if (port !== kept?.port) {
    await writeText(options.addressFile, JSON.stringify({ port, key }), { mode: 0o600 }).catch((error: Error) =>
      console.warn(`the window's preferences won't be there at the next start: ${error.message}`),
    );
  }

  function gameBase(id: string): string {
    const host = `game.${token(`game ${id}`)}.localhost:${port}`;
    if (isProjectId(id)) games.set(host, id);
    return `http://${host}`;
  }

  return {
    studio,
    gameBase,
    gameAddress(address) {
      const [, id, rest] = /^game:\/\/([^/?#]+)(.*)$/.exec(address) ?? [];
      return id === undefined ? address : gameBase(id) + rest;
    },
    close: () => stop(server),
  };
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

async function sendGameFile(
  request: IncomingMessage,
  response: ServerResponse,
  gameFolder: string,
  path: string,
  { previewControls }: Pick<LocalServerOptions, "previewControls">,
): Promise<boolean> {
  const [prefix = "", ...rest] = path.split("/");
  const folder = GAME_FOLDERS.get(prefix);
  if (!folder) return false;
  const name = posix.normalize(rest.join("/") || "index.html");
  const file = await fileInside(join(gameFolder, folder), name);
  if (!file) return false;
  if (prefix === "play" && name === "index.html") {
    const html = await readFile(file, "utf8");
    response.writeHead(200, { "content-type": "text/html", "cache-control": "no-store" });
    response.end(previewControls?.(html) ?? html);
    return true;
  }
  return sendFile(request, response, file, {
    "content-type": GAME_TYPES[extname(file).toLowerCase()] ?? "application/octet-stream",
    "cache-control": "no-store",
    // The studio's page reads the pixels of the pictures it has loaded.
    ...(prefix === "images" && { "access-control-allow-origin": "*" }),
  });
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
function pagePolicy(studioHost: string, port: number): string {
  const games = `http://*.localhost:${port}`;
  return [
    "sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-downloads allow-pointer-lock",
    "default-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    `img-src 'self' data: blob: ${games}`,
    `media-src 'self' data: blob: ${games}`,
    `connect-src 'self' data: blob: ws://${studioHost} ${games}`,
    "font-src 'self' data:",
    "worker-src 'self' blob:",
    `frame-src ${games}`,
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join("; ");
}

/** Gives the port: 0 asks for any that is free. */
function listen(server: Server, port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, "127.0.0.1", () => {
      server.off("error", reject);
      resolve((server.address() as AddressInfo).port);
    });
  });
}

function stop(server: Server): Promise<void> {
  return new Promise((resolve) => {
    server.close(() => resolve());
    server.closeAllConnections();
  });
}
