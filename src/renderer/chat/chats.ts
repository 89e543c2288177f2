import { createStore } from "zustand/vanilla";
import { recordOf } from "../../shared/record.ts";
import { type Chat, type ChatState, createChat } from "./chat.ts";
import { openQuestion } from "./reply-parts.ts";

/** What the rest of the window wants to know of a chat. */
export type ChatNews = {
  projectId: string;
  threadId: string;
  busy: boolean;
  /** When its reply began, in milliseconds since the epoch. Until that is told, it has changed nothing. */
  since: number;
  /** The partner has asked something. */
  asks: boolean;
  unseen: boolean;
};

type Entry = { chat: Chat; isOpen: boolean };

const entries = new Map<string, Entry>();
/** Of every chat that is open or at work, also in games that the user has left. */
export const chatNews = createStore<readonly ChatNews[]>(() => []);

/** The chat of a thread. It is one and the same for as long as its game is open or it has something to do. */
export function openChat(projectId: string, threadId: string): Chat {
  const key = `${projectId}/${threadId}`;
  const known = entries.get(key);
  if (known) {
    known.isOpen = true;
    return known.chat;
  }
  const chat = createChat(plumora, projectId, threadId, () => {
    if (!entries.get(key)?.isOpen) forget(key);
  });
  entries.set(key, { chat, isOpen: true });
  const follow = (state: ChatState) => tell({ projectId, threadId, ...newsOf(state) });
  chat.subscribe(follow);
  follow(chat.getState());
  return chat;
}

/** The user leaves a game. What its chats have begun goes on. */
export function leaveChats(projectId: string): void {
  for (const [key, entry] of [...entries]) {
    if (!key.startsWith(`${projectId}/`)) continue;
    entry.isOpen = false;
    if (entry.chat.isAtRest()) forget(key);
  }
}

function forget(key: string): void {
  entries.get(key)?.chat.close();
  entries.delete(key);
  chatNews.setState(
    chatNews.getState().filter((news) => keyOf(news) !== key),
    true,
  );
}

const keyOf = ({ projectId, threadId }: ChatNews) => `${projectId}/${threadId}`;

function newsOf({ messages, reply, unseen }: ChatState) {
  const last = reply ?? messages?.at(-1);
  const question = last?.role === "assistant" ? openQuestion(last.parts) : undefined;
  const asks = question !== undefined && question.state !== "output-error"; // whoever has stopped it knows of it
  const { since } = recordOf(reply?.metadata);
  return { busy: reply !== null, since: typeof since === "number" ? since : Number.POSITIVE_INFINITY, asks, unseen };
}

/** A chat changes with every word; this only with what is told here. */
function tell(news: ChatNews): void {
  const all = chatNews.getState();
  const before = all.find((each) => keyOf(each) === keyOf(news));
  if (before && JSON.stringify(before) === JSON.stringify(news)) return;
  chatNews.setState(before ? all.map((each) => (each === before ? news : each)) : [...all, news], true);
}
