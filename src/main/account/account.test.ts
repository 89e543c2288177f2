/*
 * Tests signing in, the account's status and signing out against an account server that runs on
 * this computer. Each test gets a server, a folder and settings of its own, which the hooks put
 * into shared variables and clear away afterwards. Some tests go the whole way through `signIn`,
 * with `pick` in the browser's place; others store an account directly and then ask for its
 * status. `server.trouble` makes the server slow, failing or gone.
 */
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type AccountServer, startAccountServer } from "../../../test/account/server.ts";
import { secretStore } from "../desktop/secrets.ts";
import { Settings } from "../settings/settings.ts";
import { accountStatus, accountTarget, paidAt, signOut } from "./account.ts";
import { computerName, signIn, waitForCode } from "./sign-in.ts";

let server: AccountServer;
let folder: string;
let settings: Settings;
beforeEach(async () => {
  vi.stubEnv("PLUMORA_MOCK_KEYCHAIN", "1");
  server = await startAccountServer();
  folder = await mkdtemp(join(tmpdir(), "account-"));
  const defaults = { projectsDir: folder, updateChannel: "stable" } as const;
  settings = await Settings.load(join(folder, "settings.json"), defaults, secretStore(folder), () => server.url);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await server[Symbol.asyncDispose]();
  await rm(folder, { recursive: true });
});

/**
 * Skips the browser: the server gives out a token, and the settings store it with the server's
 * address, which the status asks later.
 */
const signedInAs = (kind: string) => {
  const account = server.visitors.signIn(server.visitors.people[kind] as never);
  return settings.setAccount({ server: server.url, ...account });
};
/** The user picks an account on the server's page. */
const pick = async (address: string) => void fetch(`${address}&as=plan`).catch(() => {}); // the server may be gone by then
const status = () => accountStatus(settings, server.url);

test("the browser brings back a code that is traded for a token", async () => {
  const opened: string[] = [];
  const open = async (address: string) => {
    opened.push(address);
    await pick(address);
  };
  const account = await signIn(server.url, open, new AbortController().signal);
  expect(account).toMatchObject({ server: server.url, email: "pia@example.com" });
  expect(opened[0]).toMatch(/\/connect\?port=\d+&state=[\w-]{22}&name=Plumora%20Engine%20on%20/);
  // The ending ".local" is dropped, and a computer without a name still gets words that can be
  // shown.
  expect(computerName("anns-mac.local")).toBe("Plumora Engine on anns-mac");
  expect(computerName("")).toBe("Plumora Engine on this computer");
});

test("only the callback of this sign-in counts, and then nobody listens any more", async () => {
  const answers: unknown[] = [];
  let port = 0;
  const code = await waitForCode({
    server: server.url,
    state: "mine",
    async open(opened) {
      port = opened;
      // This connection never sends a request. The listener has to end in spite of it, which the
      // last line of the test checks.
      const idle = connect(port, "127.0.0.1"); // browsers hold connections open for later
      await once(idle, "connect");
      // A socket that is cut off may emit an error, and one without a handler would end the test
      // run.
      idle.on("error", () => {});
      // The right callback comes last, because it ends the listening: the four before it must be
      // turned down without ending the wait.
      for (const path of [
        "/favicon.ico",
        "/callback?state=other&code=1",
        "/callback?state=mine&code=",
        "//",
        "/callback?state=mine&code=42",
      ]) {
        // Not followed, so that the redirect itself can be checked: its status and where it leads.
        const answer = await fetch(`http://127.0.0.1:${port}${path}`, { redirect: "manual" });
        answers.push([answer.status, answer.headers.get("location")]);
      }
    },
  });
  expect(code).toBe("42");
  // The code may arrive before the last answer has been noted, so the five answers are waited for
  // separately.
  await vi.waitFor(() => expect(answers).toHaveLength(5));
  // Another path gives 404, a foreign state or an empty code 400. "//" is no address that can be
  // resolved against a base, and must still get its answer.
  expect(answers).toEqual([
    [404, null],
    [400, null],
    [400, null],
    [404, null],
    [302, `${server.url}/connected`],
  ]);
  await expect(fetch(`http://127.0.0.1:${port}/callback`)).rejects.toThrow();
});

test("a sign-in ends when it is cancelled, takes too long or is refused", async () => {
  const cancel = new AbortController();
  // `open` does nothing, so no browser ever comes back, and only the cancel or the limit can end
  // the wait.
  const waiting = { server: server.url, state: "mine", open: async () => {} };
  const cancelled = waitForCode({ ...waiting, signal: cancel.signal });
  cancel.abort();
  await expect(cancelled).rejects.toThrow("Signing in was cancelled.");
  await expect(waitForCode({ ...waiting, limitMs: 20 })).rejects.toThrow("Signing in took too long. Try again.");

  // The browser has come back, and the server is slow: Cancel still counts.
  const late = new AbortController();
  // The user's pick takes about 300 ms and the trade of the code for a token another 300, so a
  // cancel at 450 falls into the trade.
  server.trouble.delayMs = 300;
  const signing = signIn(server.url, pick, late.signal);
  setTimeout(() => late.abort(), 450);
  await expect(signing).rejects.toThrow("Signing in was cancelled.");
  server.trouble.delayMs = 0;
  // Fails for the token's address alone: the browser still brings back its code, and the error
  // comes from the trade.
  server.trouble.fails = { address: /token/, status: 500 };
  await expect(signIn(server.url, pick, new AbortController().signal)).rejects.toThrow(
    "The account server answered with HTTP 500.",
  );
});

test("the status tells what the server says, and what it doesn't is no “none”", async () => {
  expect(await status()).toEqual({ signedIn: false, server: server.url });
  await signedInAs("plan");
  expect(await status()).toMatchObject({ signedIn: true, credits: 640, plan: { name: "Pro", live: true }, free: null });
  await signedInAs("credits");
  expect(await status()).toMatchObject({ email: "cora@example.com", plan: null });
  server.trouble.fails = { address: /me$/, status: 500 };
  // The email comes from the stored account. Credits and plan are left out, since a plan of null
  // would claim that there is none.
  expect(await status()).toEqual({
    signedIn: true,
    email: "cora@example.com",
    server: server.url,
    error: "Couldn't reach your account just now (HTTP 500).",
  });
});

test("a sign-in that its server has ended is forgotten, but not one that took its place", async () => {
  await signedInAs("plan");
  const { token = "" } = (await settings.account()) ?? {};
  server.visitors.signOut(token);
  // The delay leaves time to store a new account before the 401 for the old token arrives.
  // `accountStatus` then sees that the stored token is another one, and asks again with it instead
  // of clearing it.
  server.trouble.delayMs = 100;
  const asked = status();
  await signedInAs("free"); // the user signs in again while the answer is on its way
  expect(await asked).toMatchObject({ signedIn: true, email: "finn@example.com" });

  // This time no new sign-in has replaced the token, so the 401 does clear the account.
  server.visitors.signOut((await settings.account())?.token);
  expect(await status()).toMatchObject({ signedIn: false, error: expect.stringContaining("signed out") });
  expect(await settings.account()).toBeNull();
});

test("signing out works without the server, too", async () => {
  await signedInAs("plan");
  // `signOut` swallows whatever becomes of its goodbye and clears the account after it.
  server.trouble.gone = true;
  await signOut(settings);
  expect(await settings.account()).toBeNull();
});

// Credits take one to four digits, so 12345 falls back to "buy"; a plan's name has small letters
// only, so "Pro" does, too.
test.each([
  ["credits:25", "credits:25"],
  ["credits:12345", "buy"],
  ["plan:promax", "plan:promax"],
  ["plan:Pro", "buy"],
  [undefined, "buy"],
])("the account page %s is %s", (wanted, target) => expect(accountTarget(wanted)).toBe(target));

// The match has to end at a word's end: "done?x" counts and "doner" doesn't, and "bought=10" isn't
// taken for "bought=1".
test.each([
  ["https://a/buy/done", true],
  ["https://a/buy/done?x", true],
  ["https://a/buy/doner", false],
  ["https://a/account?subscribed=1", true],
  ["https://a/account?bought=10", false],
])("%s is where a purchase leads: %s", (address, paid) => expect(paidAt(address)).toBe(paid));
