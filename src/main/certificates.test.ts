/*
 * Checks that a failed fetch is told as a certificate's fault by the code in its cause, and that
 * another failure gives null.
 */
import { expect, test } from "vitest";
import { whyUntrusted } from "./certificates.ts";

test.each([
  ["SELF_SIGNED_CERT_IN_CHAIN", "isn't trusted"], // a company's filter
  ["CERT_NOT_YET_VALID", "check this computer's date"], // a clock that began anew
  ["ENOTFOUND", null],
])("%s is told as a certificate's fault: %s", (code, told) => {
  const why = whyUntrusted(new TypeError("fetch failed", { cause: { code } }));
  // For the null row the && yields null itself, so nothing may be told.
  expect(why).toEqual(told && expect.stringContaining(told));
});
