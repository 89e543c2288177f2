/** An agent's turn ends before its work does: whether it is sent on, and with which words. */

import { cut } from "../../shared/cut-text.ts";
import { recordOf } from "../../shared/record.ts";
import { inPlainWords } from "../games/files.ts";
import { plainProblem } from "../models/problems.ts";

const MAX_CONTINUES = 40;
const IDLE_TURNS = 3;
const QUOTED_CHARS = 600;

/** Begins every word that the studio itself sends an agent on with. */
const KEPT_GOING = "(From Plumora Engine, not the user.)";

type AfterTurn = {
  /** The agent has declared the request finished, and the studio agreed. */
  done: boolean;
  waitingOnUser: boolean;
  /** The turn changed something. */
  changed: boolean;
  /** So did it, or one before it. */
  hasWorked: boolean;
  /** How often the agent was sent on. */
  continues: number;
  /** How many turns in a row had changed nothing. */
  idle: number;
  /** How many messages of the user's are waiting for it. */
  inbox: number;
};

type ChatStep = { go: true; idle: number } | { go: false /** Why it stops before it is done. */; stuck?: string };

export function nextChatStep({ done, waitingOnUser, changed, hasWorked, continues, idle, inbox }: AfterTurn): ChatStep {
  if (inbox > 0) return { go: true, idle: 0 };
  if (done || waitingOnUser) return { go: false };
  if (!hasWorked) return { go: false }; // an answer in words is one
  const still = changed ? 0 : idle + 1;
  if (still >= IDLE_TURNS) return { go: false, stuck: `Stopped: ${IDLE_TURNS} turns in a row changed nothing.` };
  if (continues >= MAX_CONTINUES) {
    return { go: false, stuck: `Stopped after ${MAX_CONTINUES} turns: send a message to carry on.` };
  }
  return { go: true, idle: still };
}

export function keepGoingText(request: string): string {
  const text = request.replace(/\s+/g, " ").trim();
  const quoted = cut(text, QUOTED_CHARS);
  return `${KEPT_GOING} Your turn ended without calling finish_request, so this isn't finished: "${quoted}". Keep going with what's left. When everything it asked for is made and checked, call finish_request. If only the user can decide something, ask with ask_user.`;
}

/** Why a chat failed, as a sentence for the user. */
export function describeError(error: unknown): string {
  if (!(error instanceof Error) || typeof recordOf(error).statusCode === "number") return plainProblem(error, "chat");
  return error.name === "AbortError" || error.message === "stopped" ? "Stopped." : inPlainWords(error);
}
