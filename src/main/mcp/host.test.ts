import { once } from "node:events";
import { createServer, request } from "node:http";
import { connect as connectTo } from "node:net";
import { text } from "node:stream/consumers";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { McpActivity } from "../../shared/ai-apps.ts";
import { McpHost } from "./host.ts";
import { toolFailure } from "./tool-result.ts";

const TOKEN = "a-token-of-32-characters-in-all.";
const RUN = "x-plumora-run";

let token = TOKEN;
let host: McpHost;
let port = 0;
let activity: McpActivity[];
/** The signals of the calls of "wait", which only end when nobody wants their answer any more. */
let waiting: AbortSignal[];

beforeEach(async () => {
  token = TOKEN;
  activity = [];
  waiting = [];
  host = new McpHost({
    version: "1.2.3",
    // Read from the variable at each request, so a test can swap the token under a running host.
    token: async () => token,
    // The host itself adds read_more to these, so a chat sees four tools and everyone else three.
    tools: ({ chat }) =>
      ["find", "wait", ...(chat ? ["ask_user"] : [])].map((name) => {
        const annotations = { title: name, readOnlyHint: true, destructiveHint: false, openWorldHint: false };
        return { name, title: name, description: "", inputSchema: { type: "object" as const }, annotations };
      }),
    async call(tool, args, { name, run }, signal) {
      // Once aborted, this falls through to the failure below, whose text no test looks at.
      if (tool === "wait") {
        waiting.push(signal);
        await once(signal, "abort");
      }
      if (tool !== "find") return toolFailure(`no ${tool}`);
      const { length = 0 } = args as { length?: number };
      // Without a length the answer names the caller, as in "Codex main"; a caller without a run
      // gives "Codex undefined".
      return { content: [{ type: "text", text: length ? "é".repeat(length) : `${name} ${run?.threadId}` }] };
    },
    appsFile: () => "/nowhere/apps.json",
    onStatus: () => {},
    onActivity: (call) => activity.push(call),
  });
  // The host may move on to a later port when this one is taken, so only the returned number can
  // be relied on.
  port = await host.start(20_000 + Math.floor(Math.random() * 10_000));
});
afterEach(async () => {
  // One test fakes setInterval. Restoring it here also covers the case where that test fails
  // halfway.
  vi.useRealTimers();
  await host.stop();
});

/**
 * The token is read when connecting and then stays fixed in the client's headers: a client made
 * before a change of token goes on sending the old one.
 */
async function connect(headers = {}, name = "codex-mcp-client"): Promise<Client> {
  const client = new Client({ name, version: "1" });
  const requestInit = { headers: { Authorization: `Bearer ${token}`, ...headers } };
  const transport = new StreamableHTTPClientTransport(new URL(host.url ?? ""), { requestInit });
  await client.connect(transport as Parameters<Client["connect"]>[0]);
  return client;
}

async function say(client: Client, name: string, args = {}): Promise<string> {
  const { content } = await client.callTool({ name, arguments: args });
  return (content as { text: string }[])[0]?.text ?? "";
}

/** A request as it is, whoever would send it. */
async function send(headers: object, { path = "/mcp", method = "POST", body = "{}" } = {}) {
  // Later entries win, so a test overrides just the header it is about; an empty Authorization
  // counts as no token.
  const all = { Host: `127.0.0.1:${port}`, Authorization: `Bearer ${TOKEN}`, ...headers };
  const sent = request({ port, host: "127.0.0.1", path, method, headers: all as Record<string, string> });
  sent.end(method === "POST" ? body : undefined);
  const [response] = await once(sent, "response");
  return { status: response.statusCode, text: await text(response) };
}

// The short and long tokens must give 401 and not 500: timingSafeEqual throws on inputs of unequal
// length, which is why the entrance compares hashes. An McpHost without options is enough for a
// foreign agent token, since the constructor calls none of them.
test.each([
  ["no token", { Authorization: "" }, 401],
  ["another scheme", { Authorization: `Basic ${TOKEN}` }, 401],
  ["an agent that another start left behind", { Authorization: `Bearer ${new McpHost({} as never).agentToken}` }, 401],
  ["a short token", { Authorization: "Bearer a" }, 401],
  ["a long token", { Authorization: `Bearer ${TOKEN}${TOKEN}` }, 401],
  ["a token with one wrong letter", { Authorization: `Bearer ${TOKEN.slice(0, -1)}!` }, 401],
  ["a token that isn't ASCII", { Authorization: `Bearer ${TOKEN.slice(0, -1)}é` }, 401],
  ["another host's name", { Host: `example.org:${port}` }, 403],
  ["a host without a port", { Host: "localhost" }, 403],
  ["a web page", { Origin: "https://example.org" }, 403],
  ["a web page without an address", { Origin: "null" }, 403],
  ["a page of this computer", { Origin: `http://127.0.0.1:${port}` }, 403],
])("stays outside: %s", async (_, headers, status) => {
  // What it says isn't even read.
  expect(await send(headers, { body: "not JSON" })).toMatchObject({ status });
});

// Broken JSON is a SyntaxError and gives 400, while a body one byte over the limit of 20,000,000
// is a plain Error and gives 500. The default body "{}" parses but is no initialize request.
test.each([
  ["the token in other spelling", { Authorization: `bearer   ${TOKEN}  `, Host: "localhost:1" }, {}, 400, "initialize"],
  ["another path", {}, { path: "/mcp/" }, 404, "The MCP endpoint is /mcp"],
  ["a session that ended", { "mcp-session-id": "gone" }, {}, 404, "Session not found: connect again."],
  ["a stream without a session", {}, { method: "GET" }, 400, "Start with an initialize request."],
  ["no JSON", {}, { body: "{" }, 400, "JSON"],
  ["too much", {}, { body: " ".repeat(20_000_001) }, 500, "request too large"],
])("is answered plainly: %s", async (_, headers, options, status, words) => {
  const answer = await send(headers, options);
  expect(answer.status).toBe(status);
  expect(answer.text).toContain(words);
});

test("what is too large doesn't hold up the connection's next message", async () => {
  const message = (length: number) =>
    `POST /mcp HTTP/1.1\r\nHost: localhost:1\r\nAuthorization: Bearer ${TOKEN}\r\nContent-Length: ${length}\r\n\r\n${" ".repeat(length)}`;
  const socket = connectTo(port, "127.0.0.1");
  // Both requests go out on one connection. The second is only parsed when the first body has been
  // read to its end, even though everything past the limit is thrown away.
  socket.write(message(30_000_000) + message(0));
  let answers = "";
  for await (const part of socket) {
    answers += part;
    // The first gets 500 for its size, the second 400 because its empty body starts no session.
    // Leaving the loop destroys the socket; without the second answer it would wait until the test
    // times out.
    if (/ 500 .* 400 /s.test(answers)) break;
  }
});

describe("an agent that goes by the book", () => {
  test("finds the tools, calls them, reads a long answer to its end, and hears what went wrong", async () => {
    const chat = await connect({ [RUN]: "game-1/main" });
    const { tools } = await chat.listTools();
    expect(tools.map(({ name }) => name)).toEqual(["find", "wait", "ask_user", "read_more"]);
    // The guide is long: an agent of the studio's own, which is started with it, would pay for it twice.
    const app = await connect();
    expect([chat.getInstructions(), app.getInstructions()]).toEqual([
      undefined,
      expect.stringContaining("get_started"),
    ]);
    expect(await say(chat, "find")).toBe("Codex main");

    const first = await say(chat, "find", { length: 30_001 });
    const id = /read_more with id "(\w+)" for part 2/.exec(first)?.[1];
    // Without a part number read_more goes on where the last answer ended, so these two calls must
    // run in this order to give parts 2 and 3.
    const rest = [await say(chat, "read_more", { id }), await say(chat, "read_more", { id })];
    expect(rest[1]).toMatch(/\[Part 3 of 3\. That's the end\.\]$/);
    // Counting the letters over all three parts shows that nothing is lost or repeated where the
    // text is cut.
    expect([first, ...rest].join("").match(/é/g)).toHaveLength(30_001);
    expect(await chat.callTool({ name: "read_more", arguments: { id, part: 4 } })).toMatchObject({ isError: true });

    const refused = await app.callTool({ name: "ask_user" }); // which only chats are offered
    expect(refused).toMatchObject({
      isError: true,
      content: [{ text: "ask_user isn't available in this version of Plumora Engine." }],
    });
    await expect(chat.listResources()).rejects.toThrow(/Method not found|does not support/);
    expect(activity.map(({ client, tool, ok }) => [client, tool, ok])).toEqual([
      ["Codex", "find", true],
      ["Codex", "find", true],
      ["Codex", "ask_user", false],
    ]);
  });

  test("is only offered the card for questions in a chat, and is who it says it is", async () => {
    const sync = await connect({ [RUN]: "game-1/sync" }, "claude-code");
    // The capital letter keeps this from being accepted as a run, so the caller has no thread. Its
    // name is trimmed.
    const other = await connect({ [RUN]: "Game-1/main" }, " My editor ");
    expect((await sync.listTools()).tools).toHaveLength(3);
    expect([await say(sync, "find"), await say(other, "find")]).toEqual(["Claude Code sync", "My editor undefined"]);
    expect(host.status().clients).toEqual(["Claude Code", "My editor"]);
  });

  test("gives a call up by cancelling it, or by leaving", async () => {
    const client = await connect();
    const cancel = new AbortController();
    const cancelled = client.callTool({ name: "wait" }, undefined, { signal: cancel.signal });
    // The call must have reached the tool before it is cancelled, or there would be no signal to
    // check.
    await vi.waitFor(() => expect(waiting).toHaveLength(1));
    cancel.abort();
    await expect(cancelled).rejects.toThrow();
    await vi.waitFor(() => expect(waiting[0]?.aborted).toBe(true));
    // Cancelling ends the one call; the session goes on.
    expect(await say(client, "find")).toBe("Codex undefined");

    void client.callTool({ name: "wait" }).catch(() => {});
    await vi.waitFor(() => expect(waiting).toHaveLength(2));
    expect(waiting[1]?.aborted).toBe(false);
    await client.close(); // without a word: its connections are just gone
    await vi.waitFor(() => expect(waiting[1]?.aborted).toBe(true));
  });

  test("sees signs of life while it waits for an answer", async () => {
    const client = await connect();
    // Faked after connecting but before the call, so that the interval set for this call is the
    // fake one. Other timers stay real, as the network needs them.
    vi.useFakeTimers({ toFake: ["setInterval"] });
    const { sessionId } = client.transport as StreamableHTTPClientTransport;
    // Sent by hand because the SDK's client doesn't pass on the comments in an event stream.
    const sent = request(host.url ?? "", {
      method: "POST",
      headers: {
        Authorization: `Bearer ${TOKEN}`,
        Accept: "application/json, text/event-stream",
        "Content-Type": "application/json",
        "mcp-session-id": sessionId ?? "",
      },
    });
    sent.end(JSON.stringify({ jsonrpc: "2.0", id: 7, method: "tools/call", params: { name: "wait" } }));
    const [response] = await once(sent, "response");
    vi.advanceTimersByTime(15_000);
    const [comment] = await once(response, "data");
    // A line that starts with a colon is a comment in an event stream: it keeps the connection
    // busy without being an answer.
    expect(`${comment}`).toMatch(/^:/);
    sent.destroy();
  });

  test("must connect again after a new start, and with a new token", async () => {
    const client = await connect();
    token = "another-token";
    await expect(client.listTools()).rejects.toThrow(/Wrong or missing token/);
    expect(await say(await connect(), "find")).toBe("Codex undefined");
    // With the old token valid again, the refusal below can only come from the session that the
    // restart ended.
    token = TOKEN;
    await host.start(port);
    // Its first request may still go out on a connection that is gone.
    await vi.waitFor(() => expect(client.listTools()).rejects.toThrow(/connect again/));
  });
});

test("the next process of a run takes the place of the last, but not of one that is still at work", async () => {
  const run = { [RUN]: "game-1/main" };
  // Connected one after another: the second takes the place of the first, which has no call
  // running, while the third belongs to another thread and replaces nobody.
  const [first, second, elsewhere] = [
    await connect(run),
    await connect(run),
    await connect({ [RUN]: "game-1/levels" }),
  ];
  await expect(first.listTools()).rejects.toThrow(/connect again/);
  void second.callTool({ name: "wait" }).catch(() => {});
  await vi.waitFor(() => expect(waiting).toHaveLength(1));
  const third = await connect(run);
  // The second has a call running, so the newcomer leaves it alone and both go on answering.
  expect(waiting[0]?.aborted).toBe(false);
  for (const client of [second, third, elsewhere]) expect(await say(client, "find")).toMatch(/^Codex/);
});

test("starts and stops come one after another: nothing goes on listening", async () => {
  // Both starts are queued, and the later one first closes the server of the earlier. Should they
  // overlap, one server would stay open after the stop.
  const ports = await Promise.all([host.start(port), host.start(port)]);
  await host.stop();
  expect(host.status()).toEqual({ running: false, clients: [] });
  for (const one of ports) await expect(fetch(`http://127.0.0.1:${one}/mcp`)).rejects.toThrow();
});

test("takes the next free port, and says so when there is none", async () => {
  const first = port + 100;
  // Takes all 20 ports that the host tries. These servers accept connections, so the host sees
  // that the first port is truly in use and moves on at once instead of waiting for it to come
  // free.
  const others = await Promise.all(
    Array.from({ length: 20 }, async (_, index) => {
      const server = createServer().listen(first + index, "127.0.0.1");
      await once(server, "listening");
      return server;
    }),
  );
  const error = `ports ${first} to ${first + 19} are all in use`;
  await expect(host.start(first)).rejects.toThrow(error);
  expect(host.status()).toEqual({ running: false, error, clients: [] });
  await new Promise((closed) => others[7]?.close(closed));
  // With first at 25,100, ports up to 25,106 are still taken and the host lands on 25,107. The
  // earlier error is gone from the status.
  expect(await host.start(first)).toBe(first + 7);
  expect(host.status()).toEqual({ running: true, url: `http://127.0.0.1:${first + 7}/mcp`, clients: [] });
  for (const server of others) server.close();
});

test("who still waits for an answer when the studio ends is told at once", async () => {
  const client = await connect();
  // The rejection is turned into its message right away, so it can't go unhandled while the host
  // stops.
  const answer = client.callTool({ name: "wait" }).catch((error: Error) => error.message);
  await vi.waitFor(() => expect(waiting).toHaveLength(1));
  await host.stop();
  // This text can only arrive because the host closes its sessions before it cuts the connections.
  expect(await answer).toContain("Plumora Engine ended the connection.");
  expect(waiting[0]?.aborted).toBe(true);
});
