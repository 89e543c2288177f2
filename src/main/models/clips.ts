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
/** Too slow, too many requests: said of the moment, not of the clip. */
const NOT_NOW = new Set([408, 429]);

/** The model that makes a figure follow moves; nobody picks it. */
export const GUIDED_MODEL = "viggle/animate";

/** What finds a clip again that was ordered, and its guide where it follows one. */
export type ClipOrder = { id: string; plan?: GuidePlan };

type Waiting = {
  /** Hears what was ordered as soon as that is so, and null when the server says that nothing will come of it. */
  ordered?(order: ClipOrder | null): Promise<void>;
  /** The same clip, ordered before. Another one is ordered only when nothing came of it. */
  earlier?: ClipOrder;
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
  const { earlier, ordered } = request;
  const found = earlier && (await fetchClip(request, earlier, model).catch(nothingFromNothing));
  if (found) return found;
  const made = await order();
  await ordered?.(made);
  try {
    return await fetchClip(request, made, model);
  } catch (error) {
    if (isNothing(error)) await ordered?.(null);
    throw error;
  }
}

/** Waits for a clip that is ordered. */
export async function fetchClip(
  request: ModelAccount & Waiting,
  { id, plan }: ClipOrder,
  model: string,
): Promise<MadeMedia & { plan?: GuidePlan }> {
  return { ...(await awaitClip(request, id, model)), ...(plan && { plan }) };
}

/** The server's own word that there will be no clip. */
class NoClip extends Error {}

function isNothing(error: unknown): boolean {
  return error instanceof NoClip || (error instanceof ModelCallError && error.status === 404);
}

function nothingFromNothing(error: unknown): null {
  if (isNothing(error)) return null;
  throw error;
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
    if (answer && [401, 402, 403, 404].includes(answer.status)) throw failureOf(answer, "video");
    const status = answer?.body.status;
    if (answer && (status === "failed" || status === "cancelled")) throw new NoClip(whyNoClip(answer));
    if (answer && status === "completed") {
      return { data: await download(request, `${address}/content?index=0`), costUsd: costOf(answer.body), model };
    }
    // Only after it was asked once more, since the clip may have come in the last moment.
    if (waited() > timeoutMs) throw new Error("the video took too long");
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
    const clip = await read(request, address, DOWNLOAD_LIMIT_MS, async (response) =>
      response.ok ? Buffer.from(await response.arrayBuffer()) : response.status,
    );
    if (Buffer.isBuffer(clip)) return clip;
    if (clip !== undefined) refusals++;
    const isLast = refusals === DOWNLOAD_TRIES || (tries >= DOWNLOAD_TRIES && waited() > timeoutMs);
    if (isLast || (clip !== undefined && clip < 500 && !NOT_NOW.has(clip))) {
      const detail = clip === undefined ? "no answer" : `HTTP ${clip}`;
      throw new ModelCallError(clip ?? 504, `couldn't download the video (${detail})`, "video");
    }
    await wait(pollMs * Math.min(tries, DOWNLOAD_TRIES), undefined, { signal });
  }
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
