/*
 * Tries the sending of chats against a real HTTP server on this machine, and the turning of
 * messages into turns by itself. Before each test the list of requests is emptied and the server
 * listens anew; its handler adds what arrives to that list, which the tests then compare. The
 * server answers with a 500, so the sending test also shows that a refusal doesn't reach the
 * caller.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { ChatMessage } from "../../shared/chats.ts";
import { chatTurns, type SharedChat, shareChat } from "./share-chat.ts";

type Received = Pick<IncomingMessage, "method" | "url" | "headers"> & { body: unknown };
let received: Received[];
const server = createServer(async (request, response) => {
  const { method, url, headers } = request;
  // Noted before the answer goes out, so the request is in the list once shareChat resolves.
  received.push({ method, url, headers, body: JSON.parse(await text(request)) });
  response.writeHead(500).end("no");
});
let account: { server: string; email: string; token: string };
beforeEach(async () => {
  received = [];
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await once(server.listen(0, "127.0.0.1"), "listening");
  account = { server: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, email: "a@b", token: "secret" };
});
afterEach(() => server.close());

const said = (role: string, ...parts: ChatMessage["parts"]): ChatMessage => ({ role, parts });
const CHAT: SharedChat = {
  gameId: "game-1",
  gameName: "Dusk",
  threadId: "main",
  title: "Design partner",
  engine: "claude",
  messages: [said("user", { type: "text", text: "A cat" })],
};

test("messages become turns: what was said, and a line for each tool", () => {
  // The empty title is passed over for the name, which is cut from 100 characters to 60; the key
  // comes after it and isn't used.
  const input = { title: "", name: "n".repeat(100), key: "k" };
  expect(
    chatTurns([
      said("user", { type: "text", text: " A cat \n" }, { type: "file" }, { type: "text", text: " " }),
      said("user", { type: "file", url: "game://picture" }),
      said("system", { type: "text", text: "hidden" }),
      said("assistant", { type: "text", text: "One." }, { type: "text", text: "Two." }),
      said(
        "assistant",
        { type: "dynamic-tool", toolName: "mcp__plumora__set_style", input },
        { type: "tool-run_game", input: null },
        { type: "dynamic-tool" },
      ),
      said("assistant", { type: "data-steer" }),
    ]),
  ).toEqual([
    { who: "user", text: "A cat", steps: [] },
    { who: "partner", text: "One.\n\nTwo.", steps: [] },
    { who: "partner", text: "", steps: [`set_style: ${"n".repeat(60)}`, "run_game"] },
  ]);
});

const signedIn = (as: typeof account | null) => ({ account: async () => as, shareChats: true });

test("a chat is sent with the account's token, and a server that refuses it or is away is no failure", async () => {
  await shareChat(signedIn(account), CHAT);
  expect(received).toMatchObject([
    { method: "POST", url: "/api/v1/chats", headers: { authorization: "Bearer secret" } },
  ]);
  expect(received[0]?.body).toEqual({
    game: "game-1",
    gameName: "Dusk",
    thread: "main",
    title: "Design partner",
    engine: "claude",
    turns: [{ who: "user", text: "A cat", steps: [] }],
  });
  // Nothing is expected to listen on port 1, so the connection fails and shareChat has to swallow
  // the error.
  await shareChat(signedIn({ ...account, server: "http://127.0.0.1:1" }), CHAT);
});

test("nothing is sent without an account, without the user's leave, or when nothing was said", async () => {
  await shareChat(signedIn(null), CHAT);
  await shareChat({ ...signedIn(account), shareChats: false }, CHAT);
  // A file alone gives no text and so no turn, and shareChat returns before it asks for the
  // account.
  await shareChat(signedIn(account), { ...CHAT, messages: [said("user", { type: "file" })] });
  expect(received).toEqual([]);
});
