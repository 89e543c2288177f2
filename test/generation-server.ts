/**
 * A stand-in for the account's generation endpoints: a real server that makes a picture, a clip, a sound and a track for
 * whoever asks with its token, and keeps count. What it answers next can be laid out, the bad included:
 *
 *     await using server = await startGenerationServer();
 *     server.next("POST /images", noRoom, breaksOff); // then it makes pictures again
 *     await generateImage({ ...server.account, model, prompt });
 *     server.count("POST /images");
 */
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";
import sharp from "sharp";
import { paint } from "./painter.ts";

/** The addresses below "/api/v1", a clip's id written as ":id". */
export type Route =
  | "POST /images"
  | "POST /videos"
  | "POST /motions"
  | "GET /videos/:id"
  | "GET /videos/:id/content"
  | "POST /sounds"
  | "POST /music";

export type Received = {
  route: string;
  url: string;
  headers: NodeJS.Dict<string | string[]>;
  /** Bytes where no JSON was sent. */
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever they sent
  body: any;
  /** What was answered, where that was JSON, and when. */
  answer?: { body: unknown; at: number };
};

export type Reply = (response: ServerResponse, request: Received) => void | Promise<void>;

export type GenerationServer = AsyncDisposable & {
  /** What a request needs to be paid by the account. */
  account: { apiKey: string; baseUrl: string; headers: Record<string, string> };
  /** All that came, in order. */
  received: Received[];
  count(route: Route): number;
  /** The next answers at an address, one request each. */
  next(route: Route, ...replies: Reply[]): void;
  /** What an address answers whenever nothing else is laid out; one that isn't listed above needs no token. */
  always(route: string, reply: Reply): void;
};

type ServerOptions = {
  port?: number;
  /** Whose token pays, besides that of `account`. */
  isKnown?(token: string): boolean;
  /** Comes before every answer. Once it has answered itself, or hung up, there is no other. */
  before?: Reply;
  /** Answers what nobody else does. */
  others?: Reply;
};

export async function startGenerationServer(options: ServerOptions = {}): Promise<GenerationServer> {
  const { port: wanted = 0, isKnown = () => false, before, others = problem(404) } = options;
  const received: Received[] = [];
  const planned = new Map<string, Reply[]>();
  const usual = new Map<string, Reply>(Object.entries(GOOD));
  const apiKey = "token-of-the-account";

  const server = createServer(async (request, response) => {
    const url = request.url ?? "";
    const path = new URL(url, "http://server").pathname.replace("/api/v1", "");
    const route = `${request.method} ${path.replace(/^\/videos\/[^/]+/, "/videos/:id")}`;
    const body = await buffer(request).catch(() => null); // the studio was killed, or has given up
    if (!body) return;
    const isJson = request.headers["content-type"] === "application/json";
    const content = body.length === 0 ? null : isJson ? JSON.parse(`${body}`) : body;
    const told: Received = { route, url, headers: request.headers, body: content };
    received.push(told);
    await before?.(response, told);
    if (response.destroyed || response.headersSent) return;
    const token = request.headers.authorization?.replace("Bearer ", "") ?? "";
    const isStranger = route in GOOD && token !== apiKey && !isKnown(token);
    const reply = isStranger ? problem(401, { code: "signed_out" }) : planned.get(route)?.shift();
    await (reply ?? usual.get(route) ?? others)(response, told);
  });
  server.listen(wanted, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  return {
    account: { apiKey, baseUrl: `http://127.0.0.1:${port}/api/v1`, headers: { "X-Plumora-Version": "1.2.3" } },
    received,
    count: (route) => received.filter((request) => request.route === route).length,
    next: (route, ...replies) => planned.set(route, [...(planned.get(route) ?? []), ...replies]),
    always: (route, reply) => usual.set(route, reply),
    async [Symbol.asyncDispose]() {
      server.closeAllConnections();
      server.close();
      await once(server, "close");
    },
  };
}

export function json(status: number, body: unknown): Reply {
  return (response, request) => {
    response.writeHead(status, { "Content-Type": "application/json" }).end(JSON.stringify(body));
    request.answer = { body, at: Date.now() };
  };
}

export function problem(status: number, error: { code?: string; message?: string; status?: number } = {}): Reply {
  return json(status, { error });
}

/** The account has as many jobs running as it may: nothing was taken, nothing is charged. */
export const noRoom = problem(429, { code: "too_many_jobs", message: "Too many jobs are running." });

/** Takes the request and is gone. */
export const hangsUp: Reply = (response) => void response.destroy();

/** Sends half of an answer and is gone. */
export const breaksOff: Reply = (response) => {
  const half = JSON.stringify({ data: [{ b64_json: "A".repeat(100_000) }] });
  response.writeHead(200, { "Content-Type": "application/json", "Content-Length": 2 * half.length });
  response.write(half, () => response.destroy());
};

/** Takes the request and never says a word. */
export const silent: Reply = () => {};

/** A figure in the middle of flat magenta, as cut-out art is asked for. */
export function figureOnKey(width = 512, height = 512, colour = "#2f6f4f"): Promise<Buffer> {
  const figure = `<ellipse cx="50%" cy="50%" rx="18%" ry="36%" fill="${colour}" stroke="#101014" stroke-width="6"/>`;
  const background = `<rect width="100%" height="100%" fill="#ff00ff"/>`;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${background}${figure}</svg>`;
  return sharp(Buffer.from(svg)).png().toBuffer();
}

export function madePicture(picture: Buffer, cost = 0.04): Reply {
  return json(200, { data: [{ b64_json: picture.toString("base64") }], usage: { cost } });
}

export function madeSound(cost: number, seconds = 0.5): Reply {
  return json(200, { data: [{ b64_wav: wav(seconds).toString("base64") }], usage: { cost } });
}

const GOOD: Record<Route, Reply> = {
  "POST /images": async (response, request) => madePicture(await paint(request.body ?? {}))(response, request),
  "POST /videos": json(200, { id: "clip-1", status: "pending" }),
  "POST /motions": (response, request) => json(200, { id: "clip-1", guide: guideOf(request.body) })(response, request),
  "GET /videos/:id": json(200, { id: "clip-1", status: "completed", usage: { cost: 0.09 } }),
  "GET /videos/:id/content": async (response) => {
    const clip = new URL("../src/main/desktop/testing/three-colours.mp4", import.meta.url);
    response.writeHead(200, { "Content-Type": "video/mp4" }).end(await readFile(clip));
  },
  "POST /sounds": madeSound(0.01),
  "POST /music": madeSound(0.05),
};

/** Each move a second long, one after another, the figure as tall all the way. */
function guideOf(body: { guide?: { moves?: string[]; fps?: number; views?: unknown[] } } | null) {
  const { moves = [], fps = 24, views = [{}] } = body?.guide ?? {};
  return {
    fps,
    segments: moves.map((move, at) => ({ move, start: at * fps, end: (at + 1) * fps, to: (at + 1) * fps })),
    heights: views.map(() => Array<number>(moves.length * fps).fill(360)),
  };
}

/** A soft tone. */
function wav(seconds: number, rate = 22_050): Buffer {
  const samples = Math.round(seconds * rate);
  const file = Buffer.alloc(44 + 2 * samples);
  file.write("RIFF", 0);
  file.writeUInt32LE(36 + 2 * samples, 4);
  file.write("WAVEfmt ", 8);
  file.writeUInt32LE(16, 16);
  file.writeUInt16LE(1, 20); // PCM
  file.writeUInt16LE(1, 22); // one channel
  file.writeUInt32LE(rate, 24);
  file.writeUInt32LE(2 * rate, 28);
  file.writeUInt16LE(2, 32);
  file.writeUInt16LE(16, 34);
  file.write("data", 36);
  file.writeUInt32LE(2 * samples, 40);
  for (let at = 0; at < samples; at++) {
    file.writeInt16LE(Math.round(8000 * Math.sin((2 * Math.PI * 440 * at) / rate)), 44 + 2 * at);
  }
  return file;
}
