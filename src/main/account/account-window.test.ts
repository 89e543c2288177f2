/*
 * Takes one AccountWindow through a purchase and a change of user, with a local server behind it
 * that notes each visited address in `visits`. The links are mocks, so a test can tell whether a
 * new address was asked for or the open window only came to the front. The steps build on one
 * another: each `show` depends on the target and the window that the one before has left.
 */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { expect, test, vi } from "vitest";
import { json, startGenerationServer } from "../../../test/generation-server.ts";
import { openLink } from "../desktop/system.ts";
import { AccountWindow } from "./account-window.ts";

vi.mock("../desktop/system.ts", () => ({ openLink: vi.fn(async () => {}), openPage: vi.fn(async () => {}) }));

test("the account's window shows what was asked for last, keeps to itself, and closes after a purchase", async () => {
  await using server = await startGenerationServer();
  const url = server.account.baseUrl.replace("/api/v1", "");
  const visits: string[] = [];
  const visit =
    (content: string) =>
    (response: { end(text: string): void }, { url }: { url: string }) => {
      visits.push(url);
      response.end(`<title>Pay</title>${content}`);
    };
  server.always("GET /pay", visit("<body>") as never);
  // The cookie comes back in the query of /buy/done, so `visits` also tells whether the window
  // kept it.
  server.always(
    "GET /links",
    visit(`<script>
    document.cookie = "seen=1";
    open("https://example.com/terms");
    setTimeout(() => { location = "/buy/done?" + document.cookie }, 300);
  </script>`) as never,
  );
  server.always("GET /buy/done", visit("Thank you") as never);
  server.always("GET /favicon.ico", json(404, {}));

  const onClosed = vi.fn();
  const window = new AccountWindow({ headless: true, onClosed });
  const link = (path: string) => vi.fn(async () => `${url}${path}`);
  // No address, so nothing opens and no target is remembered.
  expect(await window.show("credits:10", async () => null)).toBe(false);
  expect(await window.show("credits:100", link("/pay?usd=100"))).toBe(true);
  const again = link("/pay?usd=100");
  await window.show("credits:100", again);
  expect(again).not.toHaveBeenCalled(); // it only comes to the front
  await window.show("credits:10", link("/pay?usd=10"));
  expect(visits).toEqual(["/pay?usd=100", "/pay?usd=10"]);

  await window.show("plan:pro", link("/links"));
  await vi.waitFor(() => expect(openLink).toHaveBeenCalledWith("https://example.com/terms"));
  await vi.waitFor(() => expect(onClosed).toHaveBeenCalledOnce());
  expect(visits.at(-1)).toBe("/buy/done?seen=1");

  // The same target as before, but the window has closed by itself, so a new one opens and the
  // link is asked again.
  await window.show("plan:pro", link("/pay?fresh"));
  const { stdout } = await promisify(execFile)("ps", ["-axww", "-o", "args="]);
  expect(stdout).not.toContain("/pay?fresh"); // the link signs in: it is no argument that other users can read
  await window.close(); // the user signs out, and another one signs in
  // Had `close` not waited for the window's end, this equal target would only bring the old user's
  // page to the front.
  const theirs = link("/pay?theirs");
  await window.show("plan:pro", theirs);
  expect(theirs).toHaveBeenCalledOnce();
  await window.close();
});
