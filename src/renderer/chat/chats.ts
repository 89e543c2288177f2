import { recordOf } from "../../shared/record.ts";
import { type Chat, type ChatState, createChat } from "./chat.ts";
import { type ChatNews, chatNews } from "./news.ts";
import { openQuestion } from "./reply-parts.ts";

type Entry = { chat: Chat; isOpen: boolean };

const entries = new Map<string, Entry>();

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
  const follow = (state: ChatState) => tell(projectId, threadId, state);
  chat.subscribe(follow);
  follow(chat.getState());
  return chat;
}

/** The user leaves a game. What its chats have begun goes on. */
export function leaveChats(projectId: string): void {
  // A question that another game of this id was left with, which has been deleted since.
  dropNews((news) => news.projectId === projectId && !entries.has(keyOf(news)));
  for (const [key, entry] of [...entries]) {
    if (!key.startsWith(`${projectId}/`)) continue;
    entry.isOpen = false;
    if (entry.chat.isAtRest()) forget(key);
  }
}

function forget(key: string): void {
  entries.get(key)?.chat.close();
  entries.delete(key);
  dropNews((news) => keyOf(news) === key && !news.asks);
}

function dropNews(which: (news: ChatNews) => boolean): void {
  chatNews.setState(
    chatNews.getState().filter((news) => !which(news)),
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
function tell(projectId: string, threadId: string, state: ChatState): void {
  const all = chatNews.getState();
  const before = all.find((each) => each.projectId === projectId && each.threadId === threadId);
  const news: ChatNews = { projectId, threadId, ...newsOf(state) };
  if (!state.messages && !state.reply) news.asks = before?.asks ?? false; // it isn't read yet
  if (before && JSON.stringify(before) === JSON.stringify(news)) return;
  chatNews.setState(before ? all.map((each) => (each === before ? news : each)) : [...all, news], true);
}
