/** What went wrong with a paid model, in one plain sentence for the user. */

/** What a failed call was for. */
export type ModelSubject = "chat" | "image" | "video" | "sound" | "music";

type ProblemKind =
  | "noCredits"
  | "signedOut"
  | "update"
  | "limit"
  | "jobs"
  | "refused"
  | "tooLong"
  | "key"
  | "credits"
  | "busy"
  | "down"
  | "model"
  | "network"
  | "other";

/** Each subject's model, the role in which another can be picked, and what it makes. */
const WORDS: Readonly<Record<ModelSubject, { model: string; role?: string; made: string }>> = {
  chat: { model: "The AI model", role: "the Design partner", made: "request" },
  image: { model: "The image model", role: "the Artist", made: "picture" },
  video: { model: "The video model", role: "the Animator", made: "animation" },
  sound: { model: "Zint", made: "sound" },
  music: { model: "Murl", made: "track" },
};

/** The account server's codes that are always worded here; with any other code its own message is shown. */
export const ACCOUNT_CODES: ReadonlySet<string> = new Set([
  "insufficient_credits",
  "signed_out",
  "update_required",
  "plan_limit",
]);

/** A word that begins with "refus": a computer that can't be reached says ECONNREFUSED. */
const REFUSED =
  /moderation|content policy|content filter|content management|safety|\brefus|risk control|flagged|blocked|not allowed to generate|violat/i;
const TOO_LONG =
  /context length|context window|maximum context|too many tokens|prompt is too long|input is too long|token limit/i;
const NETWORK = /fetch failed|network|econnreset|econnrefused|enotfound|etimedout|socket hang up|getaddrinfo/i;

/** The first that is found decides, before any status: a refusal is one with whatever status it came. */
const BY_TEXT: readonly [RegExp, ProblemKind][] = [
  [/insufficient_credits/, "noCredits"],
  [/signed_out/, "signedOut"],
  [/update_required/, "update"],
  [/plan_limit/, "limit"],
  [/too_many_jobs/, "jobs"],
  [REFUSED, "refused"],
  [TOO_LONG, "tooLong"],
];

/** The status and the words of anything that was thrown. */
function unwrap(error: unknown): { status?: number; text: string } {
  if (typeof error !== "object" || error === null) return { text: String(error) };
  const { status, statusCode, message } = error as Record<string, unknown>;
  const code = [statusCode, status].find((value) => typeof value === "number");
  const cause = error instanceof Error && error.cause instanceof Error ? ` ${error.cause.message}` : "";
  const text = typeof message === "string" ? message + cause : Object.prototype.toString.call(error);
  return { ...(code !== undefined && { status: code }), text };
}

function problemOf(error: unknown): ProblemKind {
  const { status, text } = unwrap(error);
  const said = BY_TEXT.find(([words]) => words.test(text));
  if (said) return said[1];
  if (status === undefined) return NETWORK.test(text) ? "network" : "other";
  if (status === 401) return "key";
  if (status === 402) return "credits";
  if (status === 403) return /credit|limit/i.test(text) ? "credits" : "key";
  if (status === 429) return "busy";
  if (status === 408 || status >= 500) return "down";
  return [400, 404, 413, 422].includes(status) ? "model" : "other";
}

export function plainProblem(error: unknown, subject: ModelSubject = "chat"): string {
  const { model, role, made } = WORDS[subject];
  const named = role ? model.charAt(0).toLowerCase() + model.slice(1) : model;
  const another = role ? `, or pick another model for ${role}` : "";
  switch (problemOf(error)) {
    case "key":
      return "Your Plumora account didn't accept this computer's sign-in. Sign in again in Settings, under Account.";
    case "credits":
      return "Out of credits.";
    case "noCredits":
      return textAfter("insufficient_credits:", error) || "Out of credits.";
    case "signedOut":
      return "Plumora Engine is signed out of your account. Sign in again in Settings, under Account.";
    case "update":
      return "This version of Plumora Engine is too old to make art. Update it: restart it to install the update it downloaded, or get the latest from the website.";
    case "limit":
      return textAfter("plan_limit:", error) || "Limit hit.";
    case "jobs":
      return `Too many pictures and clips were already being made on your account at once, and this ${made} waited too long for its turn. Make it again once they're done.`;
    case "refused":
      return subject === "chat"
        ? "The AI model turned this request down (its content filter). Say it another way."
        : `${model} turned this ${made} down (its content filter). Try again, or say it another way.`;
    case "tooLong":
      return subject === "chat"
        ? "This chat has grown too long for the AI model. Start a new chat: the design keeps everything."
        : `Its description is too long for ${named}. Shorten it.`;
    case "busy":
      return `${model} is getting too many requests right now. Wait a minute and try again.`;
    case "down":
      return `${model}'s service is having trouble right now. Try again in a minute${another}.`;
    case "model":
      return `${model} couldn't take this request. Try again${another}.`;
    case "network":
      return "Couldn't reach Plumora. Check the internet connection and try again.";
    case "other":
      return `Something went wrong with ${named}. Try again${role ? `; if it keeps happening, pick another model for ${role}` : ""}.`;
  }
}

/** The account server words some messages itself, behind a code. Text without that code before it is raw data. */
function textAfter(code: string, error: unknown): string {
  const { text } = unwrap(error);
  const at = text.indexOf(code);
  return at < 0 ? "" : text.slice(at + code.length).trim();
}

/** A model's answer that was an error. Its message is a sentence for the user; the detail only steers the wording. */
export class ModelCallError extends Error {
  override readonly name = "ModelCallError";
  readonly status: number;

  constructor(status: number, detail: string, subject: ModelSubject) {
    super(plainProblem({ status, message: detail }, subject));
    this.status = status;
  }
}

/** An error as a service writes it into its answer. */
export type ErrorBody = {
  code?: unknown;
  message?: unknown;
  status?: unknown;
  /** It came as a mere text, and not as a record. */
  isText?: boolean;
};

/** An answer's error as the detail of a `ModelCallError`. A code says enough without a message. */
export function errorText(error: ErrorBody | undefined, httpStatus: number): string {
  const message = error?.message ? String(error.message) : "";
  if (error?.code) return `${error.code}: ${message}`;
  return message || `HTTP ${httpStatus}`;
}
