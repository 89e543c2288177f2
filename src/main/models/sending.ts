/**
 * How a paid request goes out and its answer comes back. What is sent twice is paid twice, so a request goes out again
 * only when the server says that it didn't take it.
 */
import * as http from "node:http";
import * as https from "node:https";
import { text } from "node:stream/consumers";
import { setTimeout as wait } from "node:timers/promises";
import { followsProxy } from "../app/environment.ts";
import { type ErrorBody, errorText, ModelCallError, type ModelSubject, plainProblem } from "./problems.ts";

/** The account that pays, as every request needs it. */
export type ModelAccount = {
  /** The account's token. */
  apiKey: string;
  /** The account server's model address, ending in "/api/v1". Nothing is ever sent anywhere else. */
  baseUrl: string;
  headers?: Record<string, string>;
  /** Who it is, the same after every sign-in. It is never sent. */
  payer?: string;
};

export const NO_ART = "Sign in to your Plumora account in Settings first: art is paid with its credits.";

/** Between two tries while the account has as many jobs running as it may, and how long it is tried. */
const ROOM_WAIT_MS = 15_000;
const ROOM_LIMIT_MS = 600_000;

/** The slowest pictures take some five minutes. Who gives up earlier has paid for nothing. */
const ANSWER_LIMIT_MS = 900_000;

/** A question that costs nothing is asked anew after this. */
export const QUESTION_LIMIT_MS = 60_000;

/** The fields that answers have; which of them are there depends on what was asked. */
export type AnswerBody = {
  error?: ErrorBody;
  data?: { b64_json?: string; b64_wav?: string }[];
  usage?: { cost?: number };
  text?: string;
  id?: string;
  status?: string;
  guide?: GuidePlan;
};

/** A guide as the server drew it: which move each stretch of the clip shows, and how tall the figure is in each frame. */
export type GuidePlan = { segments?: unknown; heights?: unknown };

export type Answer = { status: number; ok: boolean; body: AnswerBody };

export type PaidRequest = {
  path: string;
  body: object;
  subject: ModelSubject;
  headers?: Record<string, string>;
  /** Between two tries while there is no room, and how long it is tried. */
  roomWaitMs?: number;
  roomLimitMs?: number;
  /** How long the answer may take once the server has the request. */
  answerLimitMs?: number;
  abortSignal?: AbortSignal;
};

/** Sends a request, and sends it again for as long as the account has too many jobs running to take it. */
export async function whenRoom(account: ModelAccount, request: PaidRequest): Promise<Answer> {
  const { roomWaitMs = ROOM_WAIT_MS, roomLimitMs = ROOM_LIMIT_MS, abortSignal: signal } = request;
  const waited = waitingTime(roomWaitMs + QUESTION_LIMIT_MS);
  for (;;) {
    const answer = await post(account, request);
    const isFull = answer.status === 429 && answer.body.error?.code === "too_many_jobs";
    if (!isFull || waited() >= roomLimitMs) return answer;
    await wait(roomWaitMs, undefined, { signal });
  }
}

/** `fetch` gives up after five silent minutes, when a slow picture may be all but done. */
async function post(account: ModelAccount, request: PaidRequest): Promise<Answer> {
  const { path, subject, answerLimitMs = ANSWER_LIMIT_MS, abortSignal: signal } = request;
  const url = new URL(account.baseUrl + path);
  const { Agent, request: send } = url.protocol === "https:" ? https : http;
  // A line of its own, which no server has half closed. A new agent follows no proxy unless it is told.
  const proxy: object = followsProxy() ? { proxyEnv: process.env } : {};
  const agent = new Agent(proxy);
  const options = { method: "POST", headers: { ...headersOf(account), ...request.headers }, agent, signal };
  const tick = Math.min(answerLimitMs, 10_000);
  const waited = waitingTime(2 * tick);
  let timer: NodeJS.Timeout | undefined;
  try {
    return await new Promise<Answer>((resolve, reject) => {
      const sent = send(url, options, (response) => {
        const status = response.statusCode ?? 0;
        text(response).then((body) => resolve({ status, ok: isOk(status), body: bodyOf(body) }), reject);
      });
      sent.on("error", reject);
      // Routers forget a connection on which nothing is said for minutes, and the answer with it.
      sent.on("socket", (socket) => socket.setKeepAlive(true, 30_000));
      sent.end(JSON.stringify(request.body));
      timer = setInterval(() => {
        if (waited() >= answerLimitMs) sent.destroy(new ModelCallError(504, "no answer", subject));
      }, tick);
    });
  } catch (error) {
    if (signal?.aborted || error instanceof ModelCallError) throw error;
    throw new Error(plainProblem(new Error("network"), subject), { cause: error });
  } finally {
    clearInterval(timer);
  }
}

function isOk(status: number): boolean {
  return status >= 200 && status < 300;
}

/** What pictures and clips are sent with besides. */
export const PRODUCT = { "X-Title": "Plumora Engine" };

export function headersOf(account: ModelAccount): Record<string, string> {
  return { ...account.headers, Authorization: `Bearer ${account.apiKey}`, "Content-Type": "application/json" };
}

/** What isn't JSON counts as empty. */
export function bodyOf(answer: string): AnswerBody {
  try {
    const body: unknown = JSON.parse(answer);
    if (typeof body !== "object" || body === null) return {};
    const { error } = body as { error?: unknown };
    return typeof error === "string" ? { ...body, error: { message: error, isText: true } } : body;
  } catch {
    return {};
  }
}

/** The charge in US dollars; 0 when the service names none. */
export function costOf({ usage }: AnswerBody): number {
  return Number(usage?.cost) || 0;
}

/** The error of an answer that isn't what was asked for. Services put errors into answers that say OK, too. */
export function failureOf({ status, ok, body }: Answer, subject: ModelSubject): ModelCallError {
  const own = body.error?.status;
  const told = typeof own === "number" ? own : ok ? 502 : status;
  return new ModelCallError(told, errorText(body.error, status), subject);
}

/** Whatever a stopped piece of work was doing, it fails with the one word that the chat shows as "Stopped.". */
export async function orStopped<Result>(signal: AbortSignal | undefined, work: () => Promise<Result>): Promise<Result> {
  try {
    signal?.throwIfAborted();
    return await work();
  } catch (error) {
    if (signal?.aborted) throw new Error("stopped", { cause: error });
    throw error;
  }
}

/**
 * Counts how long something has been waited for, from one look to the next. No stretch counts as longer than it can
 * have taken: a computer that slept for an hour hasn't waited for one.
 */
export function waitingTime(longestStretchMs: number): () => number {
  let total = 0;
  let last = performance.now();
  return () => {
    const now = performance.now();
    total += Math.min(now - last, longestStretchMs);
    last = now;
    return total;
  };
}
