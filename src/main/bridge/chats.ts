/*
 * Connects the window's chat channels to the AI partner, the running replies, the approvals and
 * the stored threads. A request is checked by the parsers at the bottom, then sent on; events of
 * its reply go back through a teller tied to the page that asked. A page that comes later can take
 * a running reply over, or else read the thread's history. Parsers either throw or fall back to a
 * harmless value, depending on the channel.
 */
import { type ChatEvent, type ChatRequest, isAgentId, isChatMessage, isThreadId } from "../../shared/chats.ts";
import { ChatContext } from "../../shared/entities/chat-context.ts";
import { recordOf } from "../../shared/record.ts";
import type { Deps } from "../app/deps.ts";
import { keepAttached } from "../art/road/collect-pictures.ts";
import { conversationIn } from "../chats/conversation.ts";
import { answerCard, sendAiChat, steerAiChat } from "../partner/chats.ts";
import { warmAiChat } from "../partner/thread-agent.ts";
import { gameId, text, texts } from "./arguments.ts";
import { shownEvent, shownMessages } from "./shown-chat.ts";
import type { Page } from "./window-bridge.ts";

/** What passes between the user and the AI partner. */
export function registerChats(deps: Deps): void {
  const { bridge, sessions, approvals, replies } = deps;
  // Binds events to one page, so a reply's events reach the page that sent or took over the chat.
  // They pass through shownEvent first, as messages do through shownMessages.
  const teller = (page: Page) => (event: ChatEvent) => bridge.push("chat:event", shownEvent(event), page);

  bridge.handle("chat:send", [chatRequest], (request, page) => sendAiChat(deps, request, teller(page)));
  bridge.handle("chat:abort", [anyText], (streamId) => replies.stop(streamId));
  bridge.handle("chat:takeOver", [text("a stream"), gameId, threadId], async (streamId, projectId, threadId, page) => {
    const reply = replies.of({ projectId, threadId });
    // Without a reply in this thread, the optional calls all give undefined and the handler ends
    // with null, which leaves the page to read the history.
    await reply?.begun;
    const messages = reply?.takeOver({ streamId, tell: teller(page) });
    if (messages) return shownMessages(messages);
    await reply?.over; // then it stands in the thread
    return null;
  });
  bridge.handle("chat:steer", [gameId, anyText, words], async (projectId, threadId, said) => {
    // Checked before the session is opened: an empty text or a bad thread id is answered with
    // false, not with an error.
    if (said === "" || !isThreadId(threadId)) return false;
    return steerAiChat(deps, await sessions.session(projectId), threadId, said);
  });
  bridge.handle("chat:answer", [anyText, anyText, words], (projectId, threadId, said) =>
    said === "" ? false : answerCard(deps, { projectId, threadId }, said),
  );

  bridge.handle(
    "chat:attach",
    [gameId, (ids) => texts(ids) ?? [], (is) => is === true],
    async (id, pictures, isAttached) => {
      const { dir, refusal } = await sessions.session(id);
      // A session with a refusal gets nothing written to its folder, and the window isn't told of
      // an error.
      if (refusal === null) await keepAttached(dir, pictures, isAttached);
    },
  );

  bridge.handle("approvals:list", [], () => approvals.list());
  // Only a literal true approves; a missing or odd value counts as no.
  bridge.handle("approvals:answer", [anyText, (yes) => yes === true], (id, yes) => approvals.answer(id, yes));

  const threads = async (id: string) => (await sessions.session(id)).threads;
  bridge.handle("threads:list", [gameId], async (id) => (await threads(id)).list());
  bridge.handle("threads:create", [gameId, newThread], async (id, { agent, title }) =>
    (await threads(id)).create(agent, title),
  );
  bridge.handle("threads:history", [gameId, threadId], async (id, thread) => {
    const project = await sessions.session(id);
    void warmAiChat(deps, project, thread); // whoever reads a chat is about to write in it
    return shownMessages((await conversationIn(project.threads, thread)).soFar);
  });
  bridge.handle("threads:rename", [gameId, threadId, title], async (id, thread, title) =>
    (await threads(id)).rename(thread, title),
  );
  bridge.handle("threads:archive", [gameId, threadId], async (id, thread) => (await threads(id)).archive(thread));
}

/**
 * Throws when the stream id or any message is malformed, since nothing could be sent then. A
 * context that doesn't parse isn't worth failing for: the request goes on as if the blueprints tab
 * were open with nothing selected.
 */
function chatRequest(value: unknown): ChatRequest {
  const { streamId, projectId, threadId, messages, context } = recordOf(value);
  if (typeof streamId !== "string" || !Array.isArray(messages) || !messages.every(isChatMessage)) {
    throw new Error("invalid chat request");
  }
  const looksAt = ChatContext.safeParse(context);
  return {
    streamId,
    projectId: String(projectId),
    threadId: String(threadId),
    messages,
    context: looksAt.success ? looksAt.data : { tab: "blueprints", selection: [] },
  };
}

function threadId(value: unknown): string {
  if (!isThreadId(value)) throw new Error("invalid thread id");
  return value;
}

function newThread(value: unknown) {
  const { agent, title } = recordOf(value);
  if (!isAgentId(agent)) throw new Error("invalid agent");
  // Spreading false adds nothing, so without a text the title key is absent and create gets
  // undefined.
  return { agent, ...(typeof title === "string" && { title }) };
}

function title(value: unknown): string {
  if (typeof value !== "string") throw new Error("expected a title");
  return value;
}

/**
 * Turns anything but a string into "" instead of throwing, unlike threadId and title; the handlers
 * that use it must cope with an empty text.
 */
const anyText = (value: unknown) => (typeof value === "string" ? value : "");
const words = (value: unknown) => anyText(value).trim();
