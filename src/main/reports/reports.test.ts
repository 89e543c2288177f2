/*
 * Runs a real `Reports` against a local account server that is started anew for each test, and
 * judges it by what arrives there and by the answers to the user. Crashes and written problems
 * share one way of sending, so the first test covers redaction and limits, the second the switch
 * and the failures.
 */
import { homedir } from "node:os";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type AccountServer, startAccountServer } from "../../../test/account/server.ts";
import { Reports } from "./reports.ts";

const TOKEN = "0123456789abcdefghijkl";

let server: AccountServer;
let crashReports = true;
let reports: Reports;
beforeEach(async () => {
  server = await startAccountServer();
  crashReports = true;
  reports = new Reports({
    settings: {
      // A getter, since a test flips the variable after `Reports` was built.
      get crashReports() {
        return crashReports;
      },
      account: async () => ({ server: server.url, email: "ann@example.com", token: TOKEN }),
      knownMcpToken: async () => null,
    },
    server: () => server.url,
    version: "1.2.3",
  });
});
afterEach(() => server[Symbol.asyncDispose]());

test("a crash is told once, at most twenty a run, and without what is private", async () => {
  const crash = (n: number) => reports.crash("main", new TypeError(`no ${n}`), "at main.js:1\nat main.js:2");
  await reports.crash("window", `${homedir()}/x ${"long ".repeat(98)}${TOKEN}`);
  // Thirty different crashes, 0 to 29, with 0 told three times. Each key is remembered before the
  // first await, so even simultaneous repeats count once; with the window's crash, 19 of these
  // fit.
  await Promise.all([crash(0), crash(0), ...Array.from({ length: 30 }, (_, n) => crash(n))]);
  expect(server.reports).toHaveLength(20);
  const [first] = server.reports;
  expect(first).toMatchObject({
    kind: "crash",
    appVersion: "1.2.3",
    message: expect.stringMatching(/^window: Error: ~\/x long/),
  });
  // Prefix, path and filler alone make 15 + 4 + 490 = 509 characters.
  expect(first.message).toHaveLength(500);
  expect(JSON.stringify(server.reports)).not.toContain(TOKEN.slice(0, 8)); // not even where it is cut
});

test("a switch keeps crashes back, but not what the user writes", async () => {
  crashReports = false;
  await reports.crash("main", new Error("no"));
  expect(await reports.problem("  ")).toEqual({ ok: false, error: "Write what happened first." });
  expect(await reports.problem(" The tree is blue. ")).toEqual({ ok: true });
  expect(server.reports).toMatchObject([{ kind: "feedback", message: "The tree is blue." }]);
  server.trouble.fails = { address: /reports/, status: 500 };
  expect(await reports.problem("x")).toMatchObject({ error: "The report couldn't be sent. Try again in a minute." });
  // Now the request itself throws, instead of bringing back a bad status.
  server.trouble.gone = true;
  expect(await reports.problem("x")).toMatchObject({ error: expect.stringContaining("check the internet connection") });
});
