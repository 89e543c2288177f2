/*
 * Asks an image model for one picture and hands back its bytes with their cost. The request goes
 * out through whenRoom, inside orStopped, which gets the caller's abort signal; a failed answer
 * becomes an error made by failureOf, and a good one is decoded from base64.
 */
import { MAX_REFERENCES } from "../../shared/paid-models.ts";
import { costOf, failureOf, type ModelAccount, NO_ART, orStopped, PRODUCT, whenRoom } from "./sending.ts";

export type ImageRequest = ModelAccount & {
  model: string;
  prompt: string;
  /** Such as "16:9"; a square when absent. */
  aspectRatio?: string;
  quality?: string;
  /** Pictures as addresses that hold them; the first four are sent. */
  references?: readonly string[];
  abortSignal?: AbortSignal;
  roomWaitMs?: number;
  answerLimitMs?: number;
};

/** A picture or a clip, and what it cost in US dollars. */
export type MadeMedia = { data: Buffer; costUsd: number; model: string };

export const NO_PICTURE = "The image model sent back no picture. Try again, or pick another model for the Artist.";

export function generateImage(request: ImageRequest): Promise<MadeMedia> {
  const { model, prompt, aspectRatio = "1:1", quality = "low", references = [] } = request;
  const { abortSignal, roomWaitMs, answerLimitMs } = request;
  return orStopped(abortSignal, async () => {
    // Thrown inside the async function, so it arrives as a rejection like the other failures.
    if (!request.baseUrl) throw new Error(NO_ART);
    const answer = await whenRoom(request, {
      path: "/images",
      body: {
        model,
        prompt,
        n: 1,
        aspect_ratio: aspectRatio,
        ...(model.startsWith("openai/") && { quality }),
        ...(references.length > 0 && { input_references: references.slice(0, MAX_REFERENCES).map(pictureLink) }),
      },
      subject: "image",
      headers: PRODUCT,
      roomWaitMs,
      answerLimitMs,
      abortSignal,
    });
    // An answer can carry an error in its body despite a successful status, so both are checked
    // before the picture is read.
    if (!answer.ok || answer.body.error) throw failureOf(answer, "image");
    const picture = answer.body.data?.[0]?.b64_json;
    // Covers a missing list, an empty one and an entry without image data alike.
    if (!picture) {
      throw new Error(NO_PICTURE);
    }
    return { data: Buffer.from(picture, "base64"), costUsd: costOf(answer.body), model };
  });
}

export function pictureLink(url: string) {
  return { type: "image_url", image_url: { url } };
}
