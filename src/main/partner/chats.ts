/** The chats as the window uses them: a reply asked for, talked into, stopped. */
import { setTimeout as wait } from "node:timers/promises";
import { type ChatEvent, type ChatRequest, isThreadId } from "../../shared/chats.ts";
import { cutText } from "../../shared/cut-text.ts";
import type { Deps } from "../app/deps.ts";
import type { RunRef } from "../chats/agent-runs.ts";
import type { Companion, ProjectSession } from "../session/project-session.ts";
import { runAiChat } from "./chat-runner.ts";
import { describeError } from "./keep-going.ts";
import { Reply } from "./replies.ts";
import { allBegun, runKey, warmAiChat } from "./thread-agent.ts";

/** What an agent takes in besides its messages. Whatever is longer comes as one: no limit cuts those. */
const MOST_CHARS = 20_000;

/** Gives the reply to the request's last message. Never fails: how it ended is the last thing told. */
export async function runChat(deps: Deps, request: ChatRequest, tell: (event: ChatEvent) => void): Promise<void> {
  const { sessions, replies } = deps;
  const { streamId, projectId, threadId, messages, context } = request;
  const reply = new Reply({ projectId, threadId }, { streamId, tell });
  const turn = replies.add(reply);
  try {
    const project = await sessions.session(projectId);
    const thread = isThreadId(threadId) ? await project.threads.get(threadId) : null;
    if (!thread) throw new Error(`No chat thread ${threadId}.`);
    await turn;
    await runAiChat(deps, reply, { project, agent: thread.agent, messages, context });
    reply.end({ type: "end" });
    // The next message is often a correction, and finds the agent ready again.
    if (reply.signal.aborted && !reply.isLast) void reply.over.then(() => warmAiChat(deps, project, threadId));
  } catch (error) {
    reply.end({ type: "error", message: describeError(error) });
  }
}

/**
 * Has a reply given to what the page sends. Whoever hears that it was taken forgets it, so by then it is on the disk. False
 * when it never came into the thread.
 */
export async function sendAiChat(deps: Deps, request: ChatRequest, tell: (event: ChatEvent) => void): Promise<boolean> {
  void runChat(deps, request, tell);
  const reply = deps.replies.toldTo(request.streamId);
  const isTaken = (await reply?.begun) === true;
  await reply?.saved;
  return isTaken;
}

/**
 * Hands what the user says during a reply to its agent. False when no reply of the thread can take it. Whoever hears that it
 * was taken forgets it, so by then it is on the disk.
 */
export async function steerAiChat(
  deps: Deps,
  project: ProjectSession,
  threadId: string,
  text: string,
): Promise<boolean> {
  const chat = { projectId: project.id, threadId };
  if (await answerCard(deps, chat, text)) return true;
  const reply = deps.replies.of(chat);
  const isTaken = text.length <= MOST_CHARS && steer(deps, project, threadId, text);
  if (isTaken) await reply?.saved;
  return isTaken;
}

function steer(deps: Deps, project: ProjectSession, threadId: string, text: string): boolean {
  const { replies, chatRuns } = deps;
  const reply = replies.of({ projectId: project.id, threadId });
  if (!reply || reply.signal.aborted) return false;
  if (chatRuns.steer(runKey(project, threadId), { text })) {
    reply.questions.clear(); // a late answer is one, too
    return true; // the agent shows it
  }
  if (!reply.inbox) return false;
  reply.inbox.push(text);
  reply.note(text);
  return true;
}

/**
 * The answer to a question, from its card or the composer. An agent tells of its question before it asks it here, and a
 * quick answer waits for that. False when nobody waits for it any more: it is a message like any other. What is too long
 * for an answer follows it as a message.
 */
export async function answerCard(deps: Deps, chat: RunRef, text: string): Promise<boolean> {
  const reply = deps.replies.of(chat);
  const answer = cutText(text, MOST_CHARS);
  while (!answerQuestion(deps, chat, answer)) {
    if (!reply?.asks || reply.questions.areOpen) return false;
    await wait(50);
  }
  const rest = text.slice(answer.length);
  if (rest) {
    const project = await deps.sessions.find(chat.projectId);
    const isTaken = project !== null && steer(deps, project, chat.threadId, rest);
    if (!isTaken) reply?.note(rest); // the reply has just ended: its agent is told with the next message
  }
  await reply?.saved;
  return true;
}

/** False when the thread's agent waits for no answer. */
export function answerQuestion({ replies }: Deps, chat: RunRef, answer: string): boolean {
  const reply = replies.of(chat);
  if (!reply?.questions.answer(answer)) return false;
  reply.answered(answer);
  return true;
}

/** Ends every reply, and saves it. */
export async function abortAllChats({ replies, chatRuns }: Deps): Promise<void> {
  await replies.stopIn();
  chatRuns.closeAll();
}

/** Replies know what they change in a game, and end and are saved before it closes; for the open games' `accompany`. */
export function keepChats(deps: () => Deps): (session: ProjectSession) => Companion {
  return (session) => ({
    changed({ author }) {
      if (author.kind !== "agent") return;
      const reply = deps().replies.of({ projectId: session.id, threadId: author.threadId });
      if (reply?.goal) reply.noteChanges(session.changes.turnChangesets(reply.goal.origin));
    },
    async leave() {
      const { replies, chatRuns } = deps();
      await replies.stopIn(session.id);
      await allBegun(session);
      await chatRuns.closeIn(session.dir);
    },
  });
}
