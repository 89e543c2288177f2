import { beforeEach, expect, test, vi } from "vitest";
import type { ChatEvent, ChatMessage, ChatRequest, ReplyChunk } from "../../shared/chats.ts";
import { createChat } from "./chat.ts";

const stored = new Map<string, string>();
/** The page has its connection to the main process again. */
let reconnected = () => {};

beforeEach(() => {
  vi.useFakeTimers();
  stored.clear();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  });
  vi.stubGlobal("addEventListener", (_: string, listener: () => void) => {
    reconnected = listener;
  });
  vi.stubGlobal("removeEventListener", () => {});
  return () => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  };
});

const ASK = { questions: [{ question: "Which colour?", options: [{ label: "Blue" }, { label: "Red" }] }] };
const text = (id: string, delta: string): ReplyChunk[] => [
  { type: "text-start", id },
  { type: "text-delta", id, delta },
];
const wordsOf = ({ parts }: ChatMessage) => parts.map(({ text }) => text).join();

/** A chat, and the main process as it knows it. */
function open({ running }: { running?: ChatMessage[] } = {}) {
  const requests: ChatRequest[] = [];
  const steered: { text: string; take(taken: boolean): Promise<void> }[] = [];
  const main = {
    requests,
    steered,
    running,
    stream: "",
    hear: (_: ChatEvent) => {},
    tell(...chunks: ReplyChunk[]) {
      for (const chunk of chunks) main.hear({ streamId: main.stream, type: "chunk", chunk });
      vi.advanceTimersByTime(100);
    },
    end: () => main.hear({ streamId: main.stream, type: "end" }),
  };
  const bridge = {
    chat: {
      onEvent: (listener: typeof main.hear) => {
        main.hear = listener;
        return () => {};
      },
      takeOver: async (stream: string) => {
        main.stream = stream;
        if (main.running) main.tell({ type: "start", messageId: "r1" } as ReplyChunk, ...text("t", "So far, "));
        return main.running ?? null;
      },
      send: vi.fn(async (request: ChatRequest) => {
        requests.push(request);
        main.stream = request.streamId;
        return true;
      }),
      attach: vi.fn(async () => {}),
      steer: (_game: string, _thread: string, text: string) =>
        new Promise<boolean>((answer) => {
          steered.push({
            text,
            async take(taken) {
              answer(taken);
              await vi.advanceTimersByTimeAsync(0);
            },
          });
        }),
      answer: async () => false,
      abort: async () => {},
    },
    threads: { history: async () => [{ id: "m0", role: "assistant", parts: [{ type: "text", text: "Hello." }] }] },
    project: {},
  };
  const chat = createChat(bridge as never, "light", "main");
  const sent = () => requests.map(({ messages }) => wordsOf(messages.at(-1) as ChatMessage));
  return { chat, main, bridge, sent };
}

test("a message goes out with what the partner doesn't have, and its reply becomes a part of the thread", async () => {
  const { chat, main } = open();
  chat.say("Make a wolf"); // before the thread is there
  await chat.load();
  expect(main.requests).toMatchObject([{ projectId: "light", messages: [{ role: "user" }] }]);
  main.hear({ streamId: "another", type: "end" });
  main.tell({ type: "start", messageId: "r1" } as ReplyChunk, ...text("t", "There"));
  expect(chat.getState().reply?.parts).toMatchObject([{ text: "There" }]);
  main.end();
  main.tell(...text("late", "Too late"));
  const { messages, reply } = chat.getState();
  expect(reply).toBeNull();
  expect(messages?.map(wordsOf)).toEqual(["Hello.", "Make a wolf", "There"]);
});

test.each([
  { name: "before its end", endsFirst: false },
  { name: "after its end", endsFirst: true },
])("what a reply refuses $name is sent when it is over: once, in order", async ({ endsFirst }) => {
  const { chat, main, sent } = open();
  await chat.load();
  chat.say("Make a wolf");
  chat.say("Blue");
  chat.say("And fast");
  if (endsFirst) main.end();
  for (const { take } of main.steered) await take(false);
  if (!endsFirst) main.end();
  expect(sent()).toEqual(["Make a wolf", "Blue"]);
  main.end();
  main.end();
  expect(sent()).toEqual(["Make a wolf", "Blue", "And fast"]);
  await vi.advanceTimersByTimeAsync(0);
  expect(stored.size).toBe(0);
});

test("pictures wait for the reply's end with their words, but a question gets its answer at once", async () => {
  const { chat, main, sent } = open();
  await chat.load();
  chat.say("Make a wolf");
  chat.setState({ text: "Like this", pictures: ["img_a", "img_b"] });
  chat.send();
  expect(main.steered).toEqual([]);
  main.tell({ type: "tool-input-available", toolCallId: "c", toolName: "ask_user", input: ASK });
  chat.setState({ text: "This blue", pictures: ["img_c"] });
  chat.send();
  expect(main.steered).toMatchObject([{ text: "This blue" }]);
  await main.steered[0]?.take(true);
  main.end();
  main.end();
  expect(sent()).toEqual(["Make a wolf", "Like this\n\n[image img_a] [image img_b],,", "[image img_c],"]);
  expect(main.requests[1]?.messages.at(-1)?.parts[1]).toEqual({
    type: "file",
    mediaType: "image/png",
    url: "game://light/images/img_a.thumb.png",
    filename: "img_a",
  });
});

test("whoever opens the chat takes over the reply that is being given", async () => {
  const { chat, main } = open({ running: [{ id: "m1", role: "user", parts: [{ type: "text", text: "Count" }] }] });
  await chat.load();
  expect(chat.getState()).toMatchObject({ messages: [{ id: "m1" }], reply: { parts: [{ text: "So far, " }] } });
  reconnected();
  await vi.advanceTimersByTimeAsync(0);
  main.tell({ type: "text-delta", id: "t", delta: "one" });
  main.end();
  expect(chat.getState().messages?.map(wordsOf)).toEqual(["Count", "So far, one"]);

  chat.say("Go on");
  main.running = undefined;
  reconnected(); // and meanwhile it has ended
  await vi.advanceTimersByTimeAsync(0);
  expect(chat.getState()).toMatchObject({ messages: [{ id: "m0" }], reply: null });
});

test("a reply that is stopped is busy until it has ended, and takes nothing in any more", async () => {
  const { chat, main, sent } = open();
  await chat.load();
  chat.say("Make a wolf");
  chat.stop();
  chat.say("No, a bear");
  expect(chat.getState()).toMatchObject({ stopping: true, later: [{ text: "No, a bear" }] });
  expect(main.steered).toEqual([]);
  main.end();
  expect(sent()).toEqual(["Make a wolf", "No, a bear"]);
});

test("no word is lost: neither when a message can't be sent, nor when the window is gone before it could be", async () => {
  const { chat, bridge, main } = open();
  await chat.load();
  bridge.chat.send.mockRejectedValueOnce(new Error("The studio stopped answering."));
  chat.write("A long message");
  chat.send();
  chat.write("and more");
  await vi.advanceTimersByTimeAsync(0);
  expect(chat.getState()).toMatchObject({
    text: "A long message\n\nand more",
    problem: "The studio stopped answering.",
    messages: [{ id: "m0" }],
  });

  chat.send();
  await vi.advanceTimersByTimeAsync(0);
  chat.setState({ text: "Look", pictures: ["img_a"] });
  chat.send(); // waits
  chat.write("half a th");
  expect(open().chat.getState()).toMatchObject({ text: "Look\n\nhalf a th", pictures: ["img_a"], later: [] });
  chat.write("");
  main.end();
  await vi.advanceTimersByTimeAsync(0);
  expect(stored.size).toBe(0);
});

test("what was sent waits for the next window, and its picture in the game, until the thread is sure to have it", async () => {
  const { chat, bridge, main } = open();
  await chat.load();
  let answer = (_: boolean) => {};
  bridge.chat.send.mockImplementationOnce((request) => {
    main.stream = request.streamId;
    return new Promise((resolve) => {
      answer = resolve;
    });
  });
  const waits = { text: "Look", pictures: ["img_a"] };
  chat.setState(waits);
  chat.send();
  const next = open();
  expect(next.chat.getState()).toMatchObject(waits);
  expect(next.bridge.chat.attach.mock.calls).toEqual([["light", ["img_a"], true]]);
  main.hear({ streamId: main.stream, type: "error", message: "This chat's file can't be read." });
  answer(false);
  await vi.advanceTimersByTimeAsync(0);
  expect(open().chat.getState()).toMatchObject(waits);
  expect(bridge.chat.attach).not.toHaveBeenCalled();

  chat.say("Once more");
  expect(main.requests[0]?.messages).toHaveLength(2);
  await vi.advanceTimersByTimeAsync(0);
  expect(stored.size).toBe(0);
  expect(bridge.chat.attach.mock.calls).toEqual([["light", ["img_a"], false]]);
});

test("whoever comes back finds why there is no answer, and what they had begun to answer", async () => {
  const { chat, main } = open();
  await chat.load();
  chat.say("Make a wolf");
  await vi.advanceTimersByTimeAsync(0);
  main.hear({ streamId: main.stream, type: "error", message: "You've hit your limit." });
  const choices = { of: "c", picked: [["Blue"]], own: ["like the sea"] };
  chat.choose(choices);

  const again = open();
  await again.chat.load();
  expect(again.chat.getState()).toMatchObject({ problem: "You've hit your limit.", choices });
  again.chat.say("Go on");
  expect(again.chat.getState()).toMatchObject({ problem: null, choices: null });
  await vi.advanceTimersByTimeAsync(0);
  expect(stored.size).toBe(0);
});
