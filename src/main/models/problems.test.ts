/*
 * Checks which plain sentence a failed model call ends in. The table hands errors straight to
 * `plainProblem` and looks for a fragment of the sentence; the second test takes the longer way,
 * through `errorText` into the message of a `ModelCallError`.
 */
import { expect, test } from "vitest";
import { errorText, ModelCallError, type ModelSubject, plainProblem } from "./problems.ts";

const answer = (status: number, message: string) => ({ status, message });
/**
 * `unwrap` appends the cause's message, so ECONNREFUSED is searched too. "REFUS" stands inside a
 * word there, which `\brefus` doesn't match, and with no status the network pattern decides.
 */
const offline = new Error("fetch failed", { cause: new Error("connect ECONNREFUSED 127.0.0.1:443") });

test.each<[unknown, ModelSubject, string]>([
  // The text says more than the status.
  [answer(500, "blocked by our content policy"), "chat", "turned this request down (its content filter). Say it"],
  [answer(429, "too_many_jobs: full"), "video", "and this animation waited too long for its turn."],
  [answer(402, "insufficient_credits: You need 12 more."), "image", "You need 12 more."],
  [answer(402, '{"code":"insufficient_credits"}'), "image", "Out of credits."],
  [answer(403, "Monthly limit reached"), "image", "Out of credits."],
  [answer(403, "Forbidden"), "image", "didn't accept this computer's sign-in."],
  [answer(400, "The prompt is too long"), "chat", "Start a new chat"],
  [answer(400, "The prompt is too long"), "image", "Its description is too long for the image model. Shorten it."],
  [answer(400, "The prompt is too long"), "sound", "Its description is too long for Zint. Shorten it."],
  // An address that can't be reached has refused a connection, not a picture.
  [offline, "image", "Couldn't reach Plumora."],
  [answer(429, ""), "music", "Murl is getting too many requests right now."],
  [
    { statusCode: 408, status: 200, message: "" },
    "sound",
    "Zint's service is having trouble right now. Try again in a minute.",
  ],
  [answer(413, ""), "video", "Try again, or pick another model for the Animator."],
  [answer(418, ""), "image", "if it keeps happening, pick another model for the Artist."],
  [Object.create(null), "music", "Something went wrong with Murl. Try again."],
  [undefined, "chat", "Something went wrong with the AI model."],
])("%o of a %s call", (error, subject, sentence) => {
  expect(plainProblem(error, subject)).toContain(sentence);
});

test("an error without a message is worded by its code, else by its status", () => {
  // The status is used twice: as the "HTTP 502" text when the error says nothing, and as what
  // decides when no pattern fits that text.
  const wordsOf = (error: object | undefined, status: number) =>
    new ModelCallError(status, errorText(error, status), "image").message;
  // `errorText` makes "plan_limit: " of this. Nothing is left after the code once it is trimmed,
  // so the fixed sentence steps in.
  expect(wordsOf({ code: "plan_limit" }, 402)).toBe("Limit hit.");
  expect(wordsOf({ code: "insufficient_credits" }, 402)).toBe("Out of credits.");
  expect(wordsOf({ code: "plan_limit", message: "Ten pictures a day." }, 402)).toBe("Ten pictures a day.");
  expect(wordsOf(undefined, 502)).toContain("service is having trouble");
});
