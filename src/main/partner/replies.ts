import type { ChatEvent, ChatMessage, ChatPart, ReplyChunk } from "../../shared/chats.ts";
import { recordOf } from "../../shared/record.ts";
import { answeredWith, chunksOf, NO_REPLY } from "../../shared/reply.ts";
import { specByName } from "../../shared/tools/catalog.ts";
import { counted, listed } from "../../shared/words.ts";
import type { RunRef } from "../chats/agent-runs.ts";
import type { Making } from "../chats/approvals.ts";
import type { Conversation } from "../chats/conversation.ts";
import type { Goal } from "./goals.ts";
import { Questions } from "./questions.ts";

type Told = ChatEvent extends infer Event ? (Event extends unknown ? Omit<Event, "streamId"> : never) : never;
/** Whoever shows the reply. */
export type Listener = { streamId: string; tell(event: ChatEvent): void };

/**
 * One reply, from the user's message to its end. It goes on whatever the window shows: who opens the chat again takes it over
 * from there.
 */
export class Reply {
  readonly chat: RunRef;
  /** Settles once it has begun. False when it is over before that. */
  readonly begun: Promise<boolean>;
  /** Settles once it is over and saved. */
  readonly over: Promise<void>;
  /** What the user said that waits for the agent's next turn; null while no turn can follow. */
  inbox: string[] | null = null;
  /** The game closes: nobody is about to say more. */
  isLast = false;
  /** What the user asked for, while the agent works on it. */
  goal: Goal | null = null;
  readonly questions = new Questions();
  /** What the user has agreed to pay for: it is made whatever becomes of the reply. */
  readonly #making = new Set<Making>();
  readonly #stop = new AbortController();
  readonly #rest = new AbortController();
  readonly #streams = new Set<string>();
  #listener: Listener;
  #conversation: Conversation | null = null;
  #changesetIds: readonly string[] = [];
  #hasBegun = (_: boolean) => {};
  #isOver = () => {};

  constructor(chat: RunRef, listener: Listener) {
    this.chat = chat;
    this.#listener = listener;
    this.#streams.add(listener.streamId);
    this.begun = new Promise((settle) => {
      this.#hasBegun = settle;
    });
    this.over = new Promise((settle) => {
      this.#isOver = settle;
    });
  }

  get signal(): AbortSignal {
    return this.#stop.signal;
  }

  /** Its agent has done its last turn, or was stopped: whatever it still asks the user, or waits for, is over. */
  get rests(): AbortSignal {
    return this.#rest.signal;
  }

  /** What it has come to. */
  get message(): ChatMessage {
    return this.#conversation?.reply ?? NO_REPLY;
  }

  /** Settles once what it has come to outlives the studio. */
  get saved(): Promise<void> {
    return this.#conversation?.saved ?? Promise.resolve();
  }

  /** Whether its agent has told of a question that has no answer yet. */
  get asks(): boolean {
    return this.message.parts.some(isOpenQuestion);
  }

  hasStream(id: string): boolean {
    return this.#streams.has(id);
  }

  stop(): void {
    this.#stop.abort();
    this.#rest.abort();
  }

  /** Gives what the agent worked on until now. */
  rest(): Goal | null {
    const { goal } = this;
    this.goal = null;
    this.#rest.abort();
    return goal;
  }

  /** Has the reply know of paid work, and the goal of pictures that came of it: they want to be looked at. */
  async follow<Result>(work: () => Promise<Result>, making: Making = { count: 1, noun: "picture" }): Promise<Result> {
    this.#making.add(making);
    try {
      const result = await work();
      const isMade = [result].flat().some((one) => recordOf(one).ok === true);
      if (isMade && making.noun !== "sound" && this.goal) this.goal.artAt = Date.now();
      return result;
    } finally {
      this.#making.delete(making);
    }
  }

  /** What is still made after its end, as a sentence that stays true; undefined when there is nothing. */
  get goesOn(): string | undefined {
    const counts = new Map<string, number>();
    for (const { count, noun } of this.#making) counts.set(noun, (counts.get(noun) ?? 0) + count);
    if (counts.size === 0) return undefined;
    const things = listed([...counts].map(([noun, count]) => counted(count, noun)));
    const isOne = counts.size === 1 && counts.values().next().value === 1;
    return isOne
      ? `${things} that you approved is made all the same: it is paid for, and will wait for your review.`
      : `${things} that you approved are made all the same: they are paid for, and will wait for your review.`;
  }

  /** From now on its pieces are kept in the conversation. */
  beginIn(conversation: Conversation): void {
    this.#conversation = conversation;
    this.#hasBegun(true);
  }

  push(chunk: ReplyChunk): void {
    this.#conversation?.push(chunk);
    this.tell({ type: "chunk", chunk });
  }

  /** As the history has them by now. */
  noteChanges(changesetIds: readonly string[]): void {
    if (changesetIds.join() === this.#changesetIds.join()) return;
    this.#changesetIds = changesetIds;
    this.#conversation?.noteChanges(changesetIds);
  }

  tell(event: Told): void {
    const { streamId } = this.#listener;
    this.#listener.tell({ ...event, streamId } as ChatEvent);
  }

  /**
   * Tells another listener everything since the start, and from then on whatever comes. Gives the messages that it answers,
   * or null once it is a part of the thread itself.
   */
  takeOver(listener: Listener): readonly ChatMessage[] | null {
    if (!this.#conversation?.reply) return null;
    this.tell({ type: "end" }); // for whoever listened so far
    this.#listener = listener;
    this.#streams.add(listener.streamId);
    for (const chunk of chunksOf(this.message)) this.tell({ type: "chunk", chunk });
    return this.#conversation.messages;
  }

  /** Shows what the user said, where the reply has got to. */
  note(text: string): void {
    this.push({ type: "data-steer", id: `said-${this.message.parts.length}`, data: { text, unread: true } });
  }

  /** The agent knows what the user said meanwhile, but for these texts. */
  markRead(unread: readonly string[]): void {
    const left = [...unread];
    for (const { type, id, data } of this.message.parts) {
      if (type !== "data-steer" || !recordOf(data).unread) continue;
      const text = String(recordOf(data).text);
      if (left.includes(text)) left.splice(left.indexOf(text), 1);
      else this.push({ type, id: String(id), data: { text } });
    }
  }

  /** The user's answer to the agent's question. It stands there at once: whatever ends the agent now, it isn't lost. */
  answered(text: string): void {
    const question = this.message.parts.findLast(isOpenQuestion);
    const output = { ok: true, text: answeredWith(text) } as const;
    if (question) this.push({ type: "tool-output-available", toolCallId: String(question.toolCallId), output });
    else this.push({ type: "data-steer", data: { text } });
  }

  end(event: Told): void {
    this.rest();
    this.tell(event);
    this.#hasBegun(false);
    this.#isOver();
  }
}

function isOpenQuestion(part: ChatPart): boolean {
  return part.state === "input-available" && isQuestion(part);
}

export function isQuestion({ type }: ChatPart): boolean {
  return specByName(type.slice("tool-".length))?.name === "ask_user";
}

/** The replies that are being given, the oldest first. */
export class Replies {
  readonly #replies = new Set<Reply>();

  /** Resolves when it is the reply's turn: a thread has one at a time. */
  async add(reply: Reply): Promise<void> {
    const before = this.#in(reply.chat);
    this.#replies.add(reply);
    void reply.over.then(() => this.#replies.delete(reply));
    await Promise.all(before.map(({ over }) => over));
  }

  /** Whether any is being given. */
  get underway(): boolean {
    return this.#replies.size > 0;
  }

  /** Whether one works on the game: in its own chat, or in another game's that has gone on to it. */
  workOn(game: string): boolean {
    return [...this.#replies].some(({ chat, goal }) => chat.projectId === game || goal?.game === game);
  }

  of(chat: RunRef): Reply | undefined {
    return this.#in(chat)[0];
  }

  #in({ projectId, threadId }: RunRef): Reply[] {
    return [...this.#replies].filter(({ chat }) => chat.projectId === projectId && chat.threadId === threadId);
  }

  /** The one that is told to this stream. */
  toldTo(streamId: string): Reply | undefined {
    return [...this.#replies].find((reply) => reply.hasStream(streamId));
  }

  stop(streamId: string): void {
    this.toldTo(streamId)?.stop();
  }

  /** Stops those of one game, or all, and waits until they are saved. */
  async stopIn(projectId?: string): Promise<void> {
    const replies = [...this.#replies].filter(({ chat }) => projectId === undefined || chat.projectId === projectId);
    for (const reply of replies) {
      reply.isLast = true;
      reply.stop();
    }
    await Promise.all(replies.map(({ over }) => over));
  }
}
