/*
 * Checks the reply functions against the `ai` library: the same chunks are folded with `grown` and
 * read by `readUIMessageStream`, and both must give the same message. The folded reply is then
 * turned back into chunks and closed.
 */
import { readUIMessageStream, type UIMessageChunk } from "ai";
import { expect, test } from "vitest";
import type { ChatMessage, ReplyChunk } from "./chats.ts";
import { chunksOf, endOf, grown, NO_REPLY, STOPPED } from "./reply.ts";

const metadata = { agent: "partner", threadId: "main", since: 1 } as const;
const call = (toolCallId: string) =>
  ({ type: "tool-input-available", toolCallId, toolName: "find", input: {} }) as const;
/**
 * The awkward cases are in here: `c1` begins between two deltas of `t0`, `said-3` comes twice and
 * must stay one part, and neither `c2` nor `1:t0` is ever ended.
 */
const CHUNKS: ReplyChunk[] = [
  { type: "start", messageId: "r1", messageMetadata: metadata },
  { type: "text-start", id: "t0" },
  { type: "text-delta", id: "t0", delta: "Let me " },
  call("c1"),
  { type: "text-delta", id: "t0", delta: "look." },
  { type: "text-end", id: "t0" },
  call("c2"),
  { type: "data-steer", id: "said-3", data: { text: "Hurry", unread: true } },
  { type: "tool-output-error", toolCallId: "c1", errorText: "No credits." },
  { type: "data-steer", id: "said-3", data: { text: "Hurry" } },
  { type: "data-continue", data: { kind: "continue" } },
  { type: "text-start", id: "1:t0" },
  { type: "text-delta", id: "1:t0", delta: "Still" },
  { type: "finish", messageMetadata: { ...metadata, changesetIds: ["cs_1"] } },
];

test("a reply grows as the chat's message stream builds it, and can be told again from its start", async () => {
  const reply = CHUNKS.reduce(grown, NO_REPLY);
  const stream = new ReadableStream<UIMessageChunk>({
    start(controller) {
      for (const chunk of CHUNKS) controller.enqueue(chunk as UIMessageChunk);
      controller.close();
    },
  });
  let built: unknown;
  for await (const message of readUIMessageStream({ stream })) built = message;
  // `grown` keeps the id on a text part to find it again; the library's message has none there.
  const withoutTextIds = ({ parts, ...rest }: ChatMessage) => ({
    ...rest,
    parts: parts.map(({ id, ...part }) => (part.type === "text" ? part : { ...part, id })),
  });
  expect(withoutTextIds(reply)).toEqual(built);
  expect(chunksOf(reply).reduce(grown, NO_REPLY)).toEqual(reply);
  const stopped = { type: "tool-output-error", toolCallId: "c2", errorText: STOPPED };
  // Only `c2` is still open, since `c1` has its error. A reply without parts gets no closing
  // piece, even when cut.
  expect(endOf(reply, false)).toEqual([stopped]);
  expect(endOf(reply, true)).toEqual([stopped, { type: "data-continue", data: { kind: "stuck", text: STOPPED } }]);
  expect(endOf(NO_REPLY, true)).toEqual([]);
});
