import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { connect } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import type { McpStatus } from "../../shared/ai-apps.ts";
import { RUN_HEADER, type RunRef, runOf } from "../chats/agent-runs.ts";
import { handleErrors } from "../handle-errors.ts";
import { type Refusal, readBody, refusalOf } from "./entrance.ts";
import { LongReplies } from "./long-replies.ts";
import { ReturningApps } from "./returning-apps.ts";
import type { McpSession, Offer } from "./session.ts";

/** Set by the bridge (resources/mcp) when it greets again for an app that has opened a game. */
const HAD_GAME_HEADER = "x-plumora-had-game";
const PORTS = 20;
/** Some systems keep a port closed for so long after a program's connection had it by chance. */
const HELD_MS = 60_000;
const AGAIN_MS = 1000;
const CLIENT_SEEN_MS = 30 * 60_000;
/** A call that is sent on a connection just as we close it would be lost: most programs close theirs much earlier. */
const KEEP_CONNECTION_MS = 600_000;
/** Agents' programs often leave without a word. Beyond these, the sessions that have been silent longest are dropped. */
const MOST_SILENT = 200;

export type McpOptions = Offer & {
  /** Asked at each request, so that a new token counts at once. */
  token(): Promise<string>;
  /** The file in which it is kept which apps had opened a game. */
  appsFile(): string;
  onStatus(status: McpStatus): void;
};

/** The endpoint at which AI agents reach the studio's tools: MCP over HTTP, on this computer alone. */
export class McpHost {
  /** For the agents that the studio starts. One that outlives a killed studio can do nothing more in the next. */
  readonly agentToken = randomBytes(24).toString("base64url");
  readonly #options: McpOptions;
  readonly #sessions = new Map<string, McpSession>();
  readonly #long = new LongReplies();
  readonly #apps: ReturningApps;
  #http: Server | null = null;
  #port = 0;
  #error: string | undefined;
  #starting: AbortController | null = null;
  /** Starts and stops come one after another: a server that was overtaken would listen for ever. */
  #turn: Promise<unknown> = Promise.resolve();

  constructor(options: McpOptions) {
    this.#options = options;
    this.#apps = new ReturningApps(() => options.appsFile());
  }

  get url(): string | undefined {
    return this.#port === 0 ? undefined : `http://127.0.0.1:${this.#port}/mcp`;
  }

  /** On, or about to be. */
  get isOn(): boolean {
    return this.#port !== 0 || this.#starting !== null;
  }

  /** Settles once it listens, or doesn't. */
  get settled(): Promise<unknown> {
    return this.#turn;
  }

  status(): McpStatus {
    const { url } = this;
    const seenSince = Date.now() - CLIENT_SEEN_MS;
    const seen = [...this.#sessions.values()].filter(({ lastSeen }) => lastSeen >= seenSince);
    return {
      running: url !== undefined,
      ...(url && { url }),
      ...(this.#error && { error: this.#error }),
      clients: [...new Set(seen.map(({ caller }) => caller.name))],
    };
  }

  /** Takes the first free port from the given one on, and gives it. Whoever was connected must connect again. */
  start(port: number): Promise<number> {
    const starting = new AbortController();
    this.#starting = starting;
    return this.#inTurn(async () => {
      await this.#stop();
      try {
        this.#port = await this.#listen(port, starting.signal);
        this.#error = undefined;
        return this.#port;
      } catch (error) {
        this.#error = starting.signal.aborted ? undefined : (error as Error).message;
        throw error;
      } finally {
        if (this.#starting === starting) this.#starting = null;
        this.#tell();
      }
    });
  }

  stop(): Promise<void> {
    this.#starting?.abort();
    return this.#inTurn(async () => {
      await this.#stop();
      this.#tell();
    });
  }

  #inTurn<Result>(step: () => Promise<Result>): Promise<Result> {
    const run = this.#turn.then(step);
    this.#turn = run.catch(() => {}); // its caller hears of it; the next step runs all the same
    return run;
  }

  async #listen(first: number, signal: AbortSignal): Promise<number> {
    const since = Date.now();
    for (let port = first; port < first + PORTS; ) {
      const http = handleErrors(
        createServer({ keepAliveTimeout: KEEP_CONNECTION_MS }, (request, response) => {
          void this.#handle(request, response);
        }),
      );
      try {
        await once(http.listen(port, "127.0.0.1"), "listening");
        this.#http = http;
        return port;
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== "EADDRINUSE") throw error;
      }
      // The user's AI apps were set up with the first one: it is given up only to a program that is there.
      const comesFree = port === first && Date.now() - since < HELD_MS && !(await isAnswered(port));
      if (comesFree) await wait(AGAIN_MS, undefined, { signal });
      else port++;
    }
    throw new Error(`ports ${first} to ${first + PORTS - 1} are all in use`);
  }

  async #stop(): Promise<void> {
    const http = this.#http;
    this.#http = null;
    this.#port = 0;
    const cut = [...this.#sessions].flatMap(([session, { connections, caller }]) =>
      connections > 0 && !caller.run && caller.opened !== undefined
        ? [{ session, app: caller.name, hasSaid: caller.opened !== null }]
        : [],
    );
    await this.#apps.cutOff(cut).catch(() => {}); // then it is known as long as the studio runs
    await Promise.allSettled([...this.#sessions.values()].map((session) => session.close()));
    this.#sessions.clear();
    if (!http) return;
    const closed = once(http, "close");
    http.close();
    http.closeAllConnections();
    await closed;
  }

  #tell(): void {
    this.#options.onStatus(this.status());
  }

  async #handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    handleErrors(request);
    handleErrors(response);
    try {
      const refusal = await refusalOf(request, { token: this.#options.token, agentToken: this.agentToken });
      if (refusal) return plain(response, refusal);
      const body = request.method === "POST" ? await readBody(request) : undefined;
      const id = request.headers["mcp-session-id"];
      const session = typeof id === "string" ? this.#sessions.get(id) : await this.#greeted(request, body);
      if (session) return await session.answer(request, response, body);
      if (id === undefined) problem(response, 400, "Start with an initialize request.");
      else {
        if (request.method !== "DELETE") await this.#apps.cameBack(`${id}`);
        problem(response, 404, "Session not found: connect again.");
      }
    } catch (error) {
      if (response.headersSent) return void response.destroy();
      plain(response, { status: error instanceof SyntaxError ? 400 : 500, text: (error as Error).message });
    }
  }

  /** A new session for a request that asks for one. */
  async #greeted(request: IncomingMessage, body: unknown): Promise<McpSession | undefined> {
    // The protocol's own code comes with the first agent: until the window is there, it would only be in the way.
    const [{ isInitializeRequest }, { McpSession }] = await Promise.all([
      import("@modelcontextprotocol/sdk/types.js"),
      import("./session.ts"),
    ]);
    if (!isInitializeRequest(body)) return undefined;
    const run = runOf(request.headers[RUN_HEADER]);
    // Where it can't be written down, the app's game is known as long as the studio runs.
    const keepGame = (id: string) => this.#apps.hasGame(id, session.caller.name).catch(() => {});
    const session: McpSession = new McpSession(body.params.clientInfo.name, run, this.#options, this.#long, {
      onOpen: (id) => {
        this.#sessions.set(id, session);
        if (session.caller.opened === null) void keepGame(id);
        this.#dropSilent(session, run);
        this.#tell();
      },
      onGame: async (id) => {
        const says = hasToSay && session.caller.opened !== null;
        hasToSay &&= !says;
        if (says) await this.#apps.saidGame(session.caller.name);
        await keepGame(id);
      },
      onClose: (id) => {
        if (this.#sessions.delete(id)) this.#tell();
      },
      onReady: () => this.#tell(),
    });
    const goesOn = !run && (await this.#apps.goesOn(session.caller.name));
    let hasToSay = goesOn || request.headers[HAD_GAME_HEADER] !== undefined;
    if (hasToSay) session.caller.opened = null;
    return session;
  }

  /** The newest process of a run takes the place of those before it: some agents start one for every turn. */
  #dropSilent(newest: McpSession, run: RunRef | null): void {
    const others = [...this.#sessions.values()].filter((session) => session !== newest);
    const replaced = others.filter(({ caller, calls }) => calls === 0 && run !== null && isSameRun(caller.run, run));
    const silent = others.filter(({ calls, connections }) => calls + connections === 0);
    const longest = silent
      .toSorted((a, b) => a.lastSeen - b.lastSeen)
      .slice(0, Math.max(0, silent.length - MOST_SILENT));
    for (const session of new Set([...replaced, ...longest])) void session.close();
  }
}

function isAnswered(port: number): Promise<boolean> {
  return new Promise((settle) => {
    const connection = connect(port, "127.0.0.1", () => {
      connection.destroy();
      settle(true);
    }).on("error", () => settle(false));
  });
}

function isSameRun(a: RunRef | undefined, b: RunRef): boolean {
  return a?.projectId === b.projectId && a.threadId === b.threadId;
}

function plain(response: ServerResponse, { status, text, headers }: Refusal): void {
  response.writeHead(status, { "Content-Type": "text/plain; charset=utf-8", ...headers }).end(text);
}

function problem(response: ServerResponse, status: number, message: string): void {
  const body = { jsonrpc: "2.0", error: { code: -32000, message }, id: null };
  response.writeHead(status, { "Content-Type": "application/json" }).end(JSON.stringify(body));
}
