/** Clips are made while one waits: the server takes the job, says when the clip is done, and hands it out. */
import { setTimeout as wait } from "node:timers/promises";
import { type MadeMedia, pictureLink } from "./pictures.ts";
import { ModelCallError, plainProblem } from "./problems.ts";
import {
  type Answer,
  bodyOf,
  costOf,
  failureOf,
  type GuidePlan,
  headersOf,
  type ModelAccount,
  NO_ART,
  orStopped,
  PRODUCT,
  QUESTION_LIMIT_MS,
  waitingTime,
  whenRoom,
} from "./sending.ts";

const POLL_MS = 5000;
const CLIP_LIMIT_MS = 600_000;
const DOWNLOAD_LIMIT_MS = 120_000;
const DOWNLOAD_TRIES = 3;
/** Said of the moment, not of the clip. */
const NOT_NOW = new Set([408, 429]);
/** Said of the account: once it is signed in and has credits, the clip is there. */
const NOT_YOU = new Set([401, 402]);
/** Whoever refuses to hand out a clip for so long won't do it any more. */
const REFUSED_MS = 24 * 3_600_000;

/** The model that makes a figure follow moves; nobody picks it. */
export const GUIDED_MODEL = "viggle/animate";

/** What finds a clip again that was ordered, and its guide where it follows one. */
export type ClipOrder = {
  id: string;
  plan?: GuidePlan;
  /** Since when the server has it and doesn't hand it out. */
  refusedAt?: string;
};
/** Hears what was ordered as soon as that is so, and null when nothing will come of it. */
export type OrderNote = (order: ClipOrder | null) => Promise<void>;

type Waiting = {
  ordered?: OrderNote;
  abortSignal?: AbortSignal;
  /** Between two questions whether the clip is done. */
  pollMs?: number;
  /** The longest wait for the finished clip. */
  timeoutMs?: number;
};

export type ClipRequest = ModelAccount &
  Waiting & {
    model: string;
    prompt: string;
    /** The clip's first picture, as an address that holds it. */
    firstFrame: string;
    lastFrame?: string;
    aspectRatio?: string;
    seconds: number;
  };

export function generateVideo(request: ClipRequest): Promise<MadeMedia> {
  const { model, prompt, firstFrame, lastFrame, aspectRatio = "16:9", seconds } = request;
  const frames = [{ ...pictureLink(firstFrame), frame_type: "first_frame" }];
  if (lastFrame) frames.push({ ...pictureLink(lastFrame), frame_type: "last_frame" });
  return orStopped(request.abortSignal, async () => {
    const body = {
      model,
      prompt,
      frame_images: frames,
      aspect_ratio: aspectRatio,
      duration: seconds,
      resolution: "720p",
      generate_audio: false,
    };
    return orderClip(request, model, async () => ({ id: (await startClip(request, "/videos", body)).id }));
  });
}

export type GuidedClipRequest = ModelAccount &
  Waiting & {
    /** The moves, the figure's build and its views; handed on as it is. */
    guide: object;
    /** One picture of the figure for each view. */
    characters: readonly string[];
    /** The longest wait for room. */
    roomMs?: number;
  };

export function generateGuidedClip(request: GuidedClipRequest): Promise<MadeMedia & { plan: GuidePlan }> {
  const { guide, characters, roomMs } = request;
  return orStopped(request.abortSignal, async () => {
    const body = { model: GUIDED_MODEL, guide, characters };
    const made = await orderClip(request, GUIDED_MODEL, async () => {
      const { id, guide: plan } = await startClip(request, "/motions", body, roomMs);
      // The job is running by now: whoever is told to try again would pay for another one.
      if (!plan?.segments || !plan.heights) throw new ModelCallError(502, "update_required", "video");
      return { id, plan };
    });
    return { ...made, plan: made.plan as GuidePlan };
  });
}

async function orderClip(
  request: ModelAccount & Waiting,
  model: string,
  order: () => Promise<ClipOrder>,
): Promise<MadeMedia & { plan?: GuidePlan }> {
  const made = await order();
  await request.ordered?.(made);
  return fetchClip(request, made, model);
}

/** Waits for a clip that is ordered. */
export async function fetchClip(
  request: ModelAccount & Waiting,
  order: ClipOrder,
  model: string,
): Promise<MadeMedia & { plan?: GuidePlan }> {
  const { id, plan, refusedAt } = order;
  try {
    return { ...(await awaitClip(request, id, model)), ...(plan && { plan }) };
  } catch (error) {
    const isRefused = error instanceof ModelCallError && !NOT_YOU.has(error.status);
    const isLost = isRefused && refusedAt !== undefined && Date.now() - Date.parse(refusedAt) > REFUSED_MS;
    if (error instanceof NoClip || isLost) await request.ordered?.(null);
    else if (isRefused && !refusedAt) await request.ordered?.({ ...order, refusedAt: new Date().toISOString() });
    throw error;
  }
}

/** The account's own word that there will be no clip. */
class NoClip extends Error {}

/** A proxy on the way may answer that there is no such page, too: only the account tells of its clips. */
function isGone({ status, body }: Answer): boolean {
  return (status === 404 || status === 410) && body.error !== undefined;
}

async function startClip(
  request: ModelAccount & Waiting,
  path: string,
  body: object,
  roomLimitMs?: number,
): Promise<Answer["body"] & { id: string }> {
  if (!request.baseUrl) throw new Error(NO_ART);
  const answer = await whenRoom(request, {
    path,
    body,
    subject: "video",
    headers: PRODUCT,
    roomWaitMs: request.pollMs,
    roomLimitMs,
    abortSignal: request.abortSignal,
  });
  const { id } = answer.body;
  if (!answer.ok || !id) throw failureOf(answer, "video");
  return { ...answer.body, id };
}

/** The clip is paid for, so only the server's own word, the user or a very long wait ends this without it. */
async function awaitClip(request: ModelAccount & Waiting, id: string, model: string): Promise<MadeMedia> {
  const { abortSignal: signal, pollMs = POLL_MS, timeoutMs = CLIP_LIMIT_MS } = request;
  const address = `${request.baseUrl}/videos/${encodeURIComponent(id)}`;
  const waited = waitingTime(pollMs + QUESTION_LIMIT_MS);
  for (;;) {
    await wait(pollMs, undefined, { signal });
    const answer = await read(request, address, QUESTION_LIMIT_MS, async (response) => ({
      status: response.status,
      ok: response.ok,
      body: bodyOf(await response.text()),
    }));
    if (answer && isGone(answer)) throw new NoClip(failureOf(answer, "video").message);
    if (answer && [401, 402, 403].includes(answer.status)) throw failureOf(answer, "video");
    const status = answer?.body.status;
    if (answer && (status === "failed" || status === "cancelled")) throw new NoClip(whyNoClip(answer));
    if (answer && status === "completed") {
      return { data: await download(request, `${address}/content?index=0`), costUsd: costOf(answer.body), model };
    }
    // Only after it was asked once more, since the clip may have come in the last moment.
    if (waited() > timeoutMs)
      throw answer?.ok === false ? failureOf(answer, "video") : new Error("the video took too long");
  }
}

function whyNoClip({ body }: Answer): string {
  const reason = String(body.error?.message || "failed");
  return /risk control/i.test(reason)
    ? "the video model refused this picture (its content filter); try another video model"
    : plainProblem({ message: reason }, "video");
}

/**
 * A server that answers with an error gets three tries. A connection that isn't there says nothing about the clip:
 * it is tried for as long as the clip itself would have been waited for.
 */
async function download(request: ModelAccount & Waiting, address: string): Promise<Buffer> {
  const { abortSignal: signal, pollMs = POLL_MS, timeoutMs = CLIP_LIMIT_MS } = request;
  const waited = waitingTime(DOWNLOAD_TRIES * pollMs + DOWNLOAD_LIMIT_MS);
  for (let tries = 1, refusals = 0; ; tries++) {
    const answer = await read(request, address, DOWNLOAD_LIMIT_MS, async (response) => {
      const bytes = Buffer.from(await response.arrayBuffer());
      if (response.ok && !isMessage(response, bytes)) return bytes;
      return { status: response.status, ok: response.ok, body: bodyOf(`${bytes}`) };
    });
    if (Buffer.isBuffer(answer)) return answer;
    if (answer) {
      refusals++;
      if (isGone(answer)) throw new NoClip(failureOf(answer, "video").message);
      const isFinal = answer.body.error !== undefined && answer.status >= 400 && answer.status < 500;
      if (refusals === DOWNLOAD_TRIES || (isFinal && !NOT_NOW.has(answer.status))) throw failureOf(answer, "video");
    } else if (tries >= DOWNLOAD_TRIES && waited() > timeoutMs) {
      throw new Error(plainProblem({ status: 504, message: "no answer" }, "video"));
    }
    await wait(pollMs * Math.min(tries, DOWNLOAD_TRIES), undefined, { signal });
  }
}

/** An error or a page that says "OK" and comes in place of the clip. Every clip has a zero early on, whatever it is called. */
function isMessage({ headers }: Response, bytes: Buffer): boolean {
  const isCalledText = /^(text\/|application\/json)/.test(headers.get("content-type") ?? "");
  return bytes.length === 0 || (isCalledText && !bytes.subarray(0, 100).includes(0));
}

/** Reads an address of the account's; nothing when there was no whole answer. */
async function read<Result>(
  request: ModelAccount & Waiting,
  address: string,
  limitMs: number,
  take: (response: Response) => Promise<Result>,
): Promise<Result | undefined> {
  const { abortSignal: stop } = request;
  const limit = AbortSignal.timeout(limitMs);
  try {
    const headers = { ...headersOf(request), ...PRODUCT };
    return await take(await fetch(address, { headers, signal: stop ? AbortSignal.any([stop, limit]) : limit }));
  } catch (error) {
    if (stop?.aborted) throw error;
    return undefined; // asked again: what is made waits at the server
  }
}
