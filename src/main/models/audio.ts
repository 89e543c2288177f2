import { cutText } from "../../shared/cut-text.ts";
import type { Sound } from "../../shared/design/records/sound.ts";
import { soundLoops } from "../../shared/design/sound-facts.ts";
import { MAX_SOUND_PROMPT } from "../../shared/paid-models.ts";
import { ACCOUNT_CODES } from "./problems.ts";
import { type Answer, costOf, failureOf, type ModelAccount, orStopped, whenRoom } from "./sending.ts";

export const NO_SOUND =
  "Sign in to your Plumora account in Settings first: sounds and music are paid with its credits.";

export type AudioCall = ModelAccount & {
  prompt: string;
  abortSignal?: AbortSignal;
  roomWaitMs?: number;
  answerLimitMs?: number;
};

/** `data` is a WAV file; `text` is what the service says about it. */
export type MadeSound = { data: Buffer; costUsd: number; text?: string };

export function makeSound(call: AudioCall & { seconds: number; loop?: boolean }): Promise<MadeSound> {
  const prompt = cutText(call.prompt.trim(), MAX_SOUND_PROMPT);
  return make(call, "sound", "/sounds", { prompt, seconds: call.seconds, loop: call.loop === true });
}

export function makeMusic(call: AudioCall): Promise<MadeSound> {
  return make(call, "music", "/music", { prompt: call.prompt });
}

function make(call: AudioCall, subject: "sound" | "music", path: string, body: object): Promise<MadeSound> {
  const { abortSignal, roomWaitMs, answerLimitMs } = call;
  return orStopped(abortSignal, async () => {
    if (!call.baseUrl) {
      throw new Error(NO_SOUND);
    }
    const answer = await whenRoom(call, { path, body, subject, roomWaitMs, answerLimitMs, abortSignal });
    if (!answer.ok || answer.body.error) throw soundProblem(answer, subject);
    const sound = answer.body.data?.[0]?.b64_wav;
    if (!sound) throw new Error(`${subject === "music" ? "Murl" : "Zint"} sent back nothing. Try again.`);
    const { text } = answer.body;
    return { data: Buffer.from(sound, "base64"), costUsd: costOf(answer.body), ...(text && { text }) };
  });
}

/** The server words the troubles of its sound services itself, and knows more of them. */
function soundProblem(answer: Answer, subject: "sound" | "music"): Error {
  const problem = failureOf(answer, subject);
  const { code, message } = answer.body.error ?? {};
  if (!message || ACCOUNT_CODES.has(String(code))) return problem;
  return Object.assign(new Error(String(message)), { status: problem.status });
}

/** The request for a track of the game. */
export function musicPrompt(sound: Pick<Sound, "name" | "prompt" | "kind" | "loop">): string {
  const own = (sound.prompt?.trim() || `${sound.name}: music for a video game`).replace(/[\s.]+$/, "");
  const loops = soundLoops(sound);
  return [
    `${own}.`,
    loops
      ? "Background music for a video game, made to loop: a steady tempo the whole way, no fade-in, no fade-out and no ending."
      : "Music for a moment of a video game, played once: a short piece with a clear ending.",
    "Instrumental only, no vocals, except for voices that the description asks for.",
    ...(loops ? ["About 90 seconds long, unless the description asks for another length."] : []),
  ].join(" ");
}

/** The tempo that a description asks for, in beats a minute. */
export function askedBpm(text?: string): number | undefined {
  const bpm = Number(text?.match(/(\d{2,3})\s*bpm/i)?.[1]);
  return bpm >= 40 && bpm <= 240 ? bpm : undefined;
}
