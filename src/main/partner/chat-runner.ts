/** Answers a message of the user's: the agent is told it, and sent on until what was asked for is done. */
import { randomUUID } from "node:crypto";
import type { AgentId, ChatMessage, ReplyChunk } from "../../shared/chats.ts";
import type { ChatContext } from "../../shared/entities/chat-context.ts";
import { endOf } from "../../shared/reply.ts";
import type { Deps } from "../app/deps.ts";
import { type Conversation, conversationIn } from "../chats/conversation.ts";
import { shareChat } from "../chats/share-chat.ts";
import type { TurnResult } from "../engines/run.ts";
import { showGame } from "../handlers/call/which-game.ts";
import type { ProjectSession } from "../session/project-session.ts";
import { Goal } from "./goals.ts";
import { keepGoingText, nextChatStep } from "./keep-going.ts";
import {
  contextBlock,
  earlierTranscript,
  leftOver,
  MEANWHILE,
  meanwhileText,
  picturesOf,
  said,
  unseenPictures,
  wordsOf,
} from "./message.ts";
import { tellOf } from "./other-game.ts";
import type { Reply } from "./replies.ts";
import { newRunFor, runFor, type SavedSession, saveSession, type ThreadAgent } from "./thread-agent.ts";
import { cutAt, firstHints } from "./wiki-hints.ts";

const TITLE_CHARS = 80;

export type Asked = {
  project: ProjectSession;
  /** Whom the thread is with. */
  agent: AgentId;
  context: ChatContext;
  /** As the page sent them, the user's new one last. */
  messages: readonly ChatMessage[];
};

/** Gives the whole reply. Fails with a sentence for the user; what there is of the reply is saved then, too. */
export async function runAiChat(deps: Deps, reply: Reply, { project, agent, context, messages }: Asked): Promise<void> {
  const { chat, signal } = reply;
  const last = messages.at(-1);
  if (last?.role !== "user") throw new Error("Nothing to answer.");
  const message = { ...last, id: last.id ?? randomUUID() };
  const conversation = await conversationIn(project.threads, chat.threadId);
  const written = conversation.begin([...messages.slice(0, -1).filter(({ id }) => id !== undefined), message]);
  reply.beginIn(conversation);
  reply.inbox = [];
  const metadata = { agent, threadId: chat.threadId, since: Date.now() };
  reply.push({ type: "start", messageId: randomUUID(), messageMetadata: metadata });

  const words = said(message);
  reply.goal = new Goal({ agent, threadId: chat.threadId, title: titleOf(message) });
  const talk = new Talk(deps, { reply, project, conversation, message, words, context, written });
  const problem = await talk.untilDone().catch((error: Error) => error);

  reply.inbox = null;
  const isCut = signal.aborted || problem !== undefined;
  for (const chunk of endOf(reply.message, isCut)) reply.push(chunk);
  const { goesOn } = reply;
  if (isCut && goesOn !== undefined) reply.push({ type: "data-continue", data: { kind: "stuck", text: goesOn } });
  const changesetIds = await endTurn(deps, reply, project, message);
  reply.push({ type: "finish", messageMetadata: { ...metadata, ...(changesetIds.length > 0 && { changesetIds }) } });
  await conversation.end();
  void share(deps, project, chat.threadId, conversation.messages);
  if (problem !== undefined && !signal.aborted) throw problem;
}

/** What the history calls the changes of a reply: the user's own words, without the marks of their pictures. */
function titleOf(message: ChatMessage): string {
  return cutAt(wordsOf(message).replace(/\s+/g, " ").trim(), TITLE_CHARS);
}

/** What the agent has changed is complete. The window goes on to the game that it went on to. */
async function endTurn(deps: Deps, reply: Reply, project: ProjectSession, asked: ChatMessage): Promise<string[]> {
  const { sessions, games, builds } = deps;
  const goal = reply.rest();
  builds.of(project).build.rest(reply.chat);
  if (!goal) return [];
  const { origin, game } = goal;
  project.changes.closeFor(origin);
  if (game !== undefined && game !== project.id) {
    const other = await sessions.find(game);
    if (other) {
      other.changes.closeFor(origin);
      builds.of(other).build.rest(reply.chat);
      await tellOf(deps, other, { asked, reply: reply.message, changesetIds: other.changes.turnChangesets(origin) });
    }
    if (games.window === project.id) showGame(deps, game);
  }
  return project.changes.turnChangesets(origin);
}

async function share(
  { settings }: Deps,
  { id, design, threads }: ProjectSession,
  threadId: string,
  messages: readonly ChatMessage[],
): Promise<void> {
  const title = await threads.get(threadId).then(
    (thread) => thread?.title ?? "",
    () => "",
  );
  await shareChat(settings, { gameId: id, gameName: design.title, threadId, title, engine: settings.engine, messages });
}

type Parts = {
  reply: Reply;
  project: ProjectSession;
  conversation: Conversation;
  message: ChatMessage;
  /** What the user said in it. */
  words: string;
  context: ChatContext;
  /** Settles once it is on the disk. */
  written: Promise<void>;
};

/** The turns that a reply takes. */
class Talk {
  readonly #deps: Deps;
  readonly #parts: Parts;
  #agent!: ThreadAgent;
  #saved: SavedSession | undefined;
  #isAnew = false;

  constructor(deps: Deps, parts: Parts) {
    this.#deps = deps;
    this.#parts = parts;
  }

  /** Gives what went wrong, if anything did. */
  async untilDone(): Promise<Error | undefined> {
    const { reply, words } = this.#parts;
    const { questions, signal } = reply;
    const first = await unlessStopped(signal, this.#firstMessage());
    if (!first) return new Error("Stopped.");
    const changes = () => reply.goal?.changes ?? 0;

    let next: { text: string; pictures?: string[]; delivered?: string[] } = first;
    for (let continues = 0, idle = 0; ; continues++) {
      const before = changes();
      const { error } = await this.#turn(next, continues);
      if (error !== undefined) return new Error(error);
      const step = nextChatStep({
        done: reply.goal?.isDone === true,
        waitingOnUser: questions.areOpen,
        changed: changes() > before,
        hasWorked: changes() > 0,
        continues,
        idle,
        inbox: reply.inbox?.length ?? 0,
      });
      if (!step.go) {
        reply.inbox = null; // what the user says from now on begins a reply of its own
        if (step.stuck) reply.push({ type: "data-continue", data: { kind: "stuck", text: step.stuck } });
        return undefined;
      }
      idle = step.idle;
      const delivered = reply.inbox?.splice(0) ?? [];
      if (delivered.length > 0) questions.clear();
      else reply.push({ type: "data-continue", data: { kind: "continue" } });
      next = { text: delivered.length > 0 ? meanwhileText(delivered) : keepGoingText(words), delivered };
    }
  }

  async #firstMessage(): Promise<{ text: string; pictures: string[] }> {
    const { reply, project, message, words, context, written } = this.#parts;
    const [agent, pictures, hints] = await Promise.all([
      runFor(this.#deps, project, reply.chat.threadId),
      picturesOf(project.dir, message, this.#deps.pictures),
      reply.goal ? firstHints(this.#deps.wiki, reply.goal, words) : "",
      written,
    ]);
    this.#agent = agent;
    this.#saved = agent.saved;
    const earlier = this.#earlier();
    const last = earlier.findLastIndex(({ role }) => role === "assistant"); // what came after it got no answer
    const left = leftOver(earlier[last], { isItsOwn: (agent.saved?.seen ?? 0) > last });
    return {
      text: `${left}${contextBlock(project.design, context)}\n\n${words}${unseenPictures(message)}${hints}`,
      pictures,
    };
  }

  #earlier(): ChatMessage[] {
    const { conversation, message } = this.#parts;
    return conversation.messages.filter(({ id }) => id !== message.id);
  }

  /** What was said in the thread that the agent doesn't know. */
  #unseen(): string {
    const { saved } = this.#agent;
    const earlier = this.#earlier();
    if (!saved) return earlierTranscript(earlier);
    return earlierTranscript(earlier.slice(saved.seen ?? earlier.length), { header: MEANWHILE });
  }

  async #turn(
    { text, pictures, delivered = [] }: { text: string; pictures?: string[]; delivered?: string[] },
    continues: number,
  ): Promise<TurnResult> {
    const { reply, project, conversation } = this.#parts;
    const hear = (chunk: ReplyChunk) => {
      if (chunk.type === "data-steer") return reply.note(chunk.data.text);
      if (chunk.type === "tool-output-error" && reply.signal.aborted) return; // it was stopped along with the reply
      this.#remember();
      reply.push(turnChunk(chunk, continues));
    };
    const send = (known: string) => this.#agent.run.turn({ text: `${known}${text}`, pictures }, hear, reply.signal);
    // Whoever goes home just after they have sent a message ends what waits for a first one.
    if (this.#agent.run.dead) this.#agent = await runFor(this.#deps, project, reply.chat.threadId);
    let result = await send(continues === 0 ? this.#unseen() : "");
    if (result.lost && !this.#isAnew) {
      this.#isAnew = true;
      this.#agent = await newRunFor(this.#deps, project, reply.chat.threadId, this.#agent);
      const known = continues === 0 ? this.#earlier() : [...conversation.messages, reply.message];
      result = await send(earlierTranscript(known));
    }
    const hasHeard = result.error === undefined || result.sessionId !== undefined;
    reply.markRead([...(reply.inbox ?? []), ...(result.unread ?? []), ...(hasHeard ? [] : delivered)]);
    return result;
  }

  /** From the agent's first word on: a studio that is killed now finds the agent's own conversation again. */
  #remember(): void {
    const { run, engine } = this.#agent;
    const { project, reply, conversation } = this.#parts;
    const seen = conversation.messages.length + 1;
    const { sessionId } = run;
    if (!sessionId || (this.#saved?.sessionId === sessionId && this.#saved.seen === seen)) return;
    this.#saved = { sessionId, seen };
    void saveSession(project, reply.chat.threadId, engine, this.#saved);
  }
}

/** Texts of a later turn never share an id with those before it. */
function turnChunk(chunk: ReplyChunk, turn: number): ReplyChunk {
  return turn > 0 && "id" in chunk && chunk.id !== undefined ? { ...chunk, id: `${turn}:${chunk.id}` } : chunk;
}

/** Undefined as soon as the user has stopped the reply. */
function unlessStopped<Result>(signal: AbortSignal, work: Promise<Result>): Promise<Result | undefined> {
  const stopped = new Promise<undefined>((stop) => {
    if (signal.aborted) stop(undefined);
    signal.addEventListener("abort", () => stop(undefined));
  });
  return Promise.race([work, stopped]);
}
