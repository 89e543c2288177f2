import { randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { Server } from "@modelcontextprotocol/sdk/server/index.js";
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js";
import {
  CallToolRequestSchema,
  type CallToolResult,
  ErrorCode,
  isJSONRPCRequest,
  ListToolsRequestSchema,
  type RequestId,
} from "@modelcontextprotocol/sdk/types.js";
import { z } from "zod";
import type { McpActivity } from "../../shared/ai-apps.ts";
import { MCP_INSTRUCTIONS } from "../../shared/guide/guide.ts";
import { pricedText, priceSettings } from "../../shared/planning/prices.ts";
import { recordOf } from "../../shared/record.ts";
import { specByName } from "../../shared/tools/catalog.ts";
import type { ServedTool } from "../../shared/tools/served.ts";
import { isChat, type RunRef } from "../chats/agent-runs.ts";
import type { McpCaller } from "../handlers/handler.ts";
import type { LongReplies } from "./long-replies.ts";
import { type ToolResult, toolFailure } from "./tool-result.ts";

const SERVER_NAME = "plumora-engine";

/** What the endpoint offers, and to whom it tells what happens there. */
export type Offer = {
  version: string;
  tools(session: { chat: boolean; client: string }): ServedTool[];
  call(tool: string, args: unknown, caller: McpCaller, signal: AbortSignal): Promise<ToolResult>;
  onActivity(activity: McpActivity): void;
};

type Events = {
  onOpen(id: string): void;
  /** Before each answer to an app that has opened a game. */
  onGame(id: string): Promise<void>;
  onClose(id: string): void;
  onReady(): void;
};

const ReadMore = z.object({ id: z.string(), part: z.int().min(1).optional() });

const READ_MORE = {
  name: "read_more",
  title: "Read more",
  description:
    "The next part of a long reply from another Plumora tool. Pass the id that reply gave; part picks one part again (1 is the first).",
  inputSchema: {
    type: "object" as const,
    properties: { id: { type: "string" }, part: { type: "integer", minimum: 1 } },
    required: ["id"],
  },
  annotations: { readOnlyHint: true },
};

/** Nothing is ever asked of the agents' programs that would come back in a form to be checked. */
const NO_FORMS = {
  getValidator() {
    throw new Error("no forms are sent");
  },
};

/** One connection of an AI agent, from its greeting to its end. */
export class McpSession {
  readonly caller: McpCaller;
  lastSeen = Date.now();
  /** Requests that are open, and with them the stream that most agents listen on. */
  connections = 0;
  readonly #transport: StreamableHTTPServerTransport;
  /** Tool calls that are being answered. */
  readonly #calls = new Set<RequestId>();

  constructor(client: string, run: RunRef | null, offer: Offer, long: LongReplies, events: Events) {
    this.caller = { name: callerName(client), ...(run && { run }) };
    const transport = new StreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      onsessioninitialized: events.onOpen,
    });
    transport.onclose = () => events.onClose(transport.sessionId ?? "");
    this.#transport = transport;

    const server = new Server(
      { name: SERVER_NAME, version: offer.version },
      {
        capabilities: { tools: {} },
        ...(!run && { instructions: instructions() }), // the studio's own agents are started with them
        jsonSchemaValidator: NO_FORMS,
      },
    );
    server.oninitialized = events.onReady;
    const chat = run !== null && isChat(run);
    server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: [...offer.tools({ chat, client }), READ_MORE] }));
    server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal, requestId }) => {
      // A call that was given up gets no answer, and its connection would stay open for ever.
      signal.addEventListener("abort", () => transport.closeSSEStream(requestId));
      const { name, arguments: args = {} } = params;
      if (name === READ_MORE.name) return readMore(long, args) as CallToolResult;
      this.#calls.add(requestId);
      const isOffered = offer.tools({ chat, client }).some((tool) => tool.name === name);
      const call = isOffered
        ? offer.call
        : async () => toolFailure(`${name} isn't available in this version of Plumora Engine.`);
      const result = await this.#call({ ...offer, call }, name, args, signal);
      if (this.caller.opened !== undefined) await events.onGame(transport.sessionId ?? "");
      this.#calls.delete(requestId);
      return long.split(result) as CallToolResult;
    });
    void server.connect(transport); // it only ties the two together
  }

  get calls(): number {
    return this.#calls.size;
  }

  async #call({ call, onActivity }: Offer, tool: string, args: object, signal: AbortSignal): Promise<ToolResult> {
    const result = await call(tool, args, this.caller, signal).catch((error: Error) => toolFailure(error.message));
    this.lastSeen = Date.now();
    const detail = detailOf(tool, args);
    const activity = { client: this.caller.name, tool, ok: !result.isError, at: Date.now() };
    onActivity({ ...activity, ...(detail !== undefined && { detail }) });
    return result;
  }

  async answer(request: IncomingMessage, response: ServerResponse, body: unknown): Promise<void> {
    this.lastSeen = Date.now();
    this.connections++;
    response.once("close", () => {
      this.connections--;
      // Nobody can be told any more: what still waits for the user mustn't be paid.
      if (!response.writableFinished) for (const id of requestsIn(body)) this.#cancel(id);
    });
    await this.#transport.handleRequest(request, response, body);
  }

  #cancel(requestId: RequestId): void {
    const params = { requestId, reason: "The connection ended." };
    this.#transport.onmessage?.({ jsonrpc: "2.0", method: "notifications/cancelled", params });
  }

  /** Whoever waits for an answer is told: an agent's program would wait on for many minutes. */
  async close(): Promise<void> {
    const error = { code: ErrorCode.ConnectionClosed, message: "Plumora Engine ended the connection." };
    const told = [...this.#calls].map((id) => this.#transport.send({ jsonrpc: "2.0", id, error }));
    await Promise.allSettled(told); // the others have given up
    await this.#transport.close();
  }
}

function requestsIn(body: unknown): RequestId[] {
  return (Array.isArray(body) ? body : [body]).filter(isJSONRPCRequest).map(({ id }) => id);
}

function readMore(long: LongReplies, args: object): ToolResult {
  const read = ReadMore.safeParse(args);
  return read.success
    ? long.more(read.data.id, read.data.part)
    : toolFailure("Invalid input for read_more: give the id that the long reply named, and a part from 1.");
}

function detailOf(tool: string, args: object): string | undefined {
  try {
    return specByName(tool)?.activity.detail?.(recordOf(args));
  } catch {
    return undefined; // the call is done, however odd what came with it
  }
}

/** One text for all sessions: it is long, and two thousand of them would fill the memory. */
let priced: { text: string; by: object } | undefined;

function instructions(): string {
  const by = priceSettings();
  if (priced?.by !== by) priced = { text: pricedText(MCP_INSTRUCTIONS), by };
  return priced.text;
}

const NAMES = [
  [/claude[- ]code/i, "Claude Code"],
  [/claude/i, "Claude"],
  [/codex/i, "Codex"],
  [/gemini/i, "Gemini CLI"],
] as const;

/** What users know an agent's program as. */
function callerName(client: string): string {
  return NAMES.find(([words]) => words.test(client))?.[1] ?? (client.trim() || "An AI app");
}
