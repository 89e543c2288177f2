/*
 * Pins down how the settings word times, amounts and plan comparisons, that CopyBox hides tokens,
 * and which answer the account store believes. The text helpers are called directly and CopyBox is
 * drawn to static markup, so no DOM is needed. The account test runs on a fake bridge whose status
 * answers are held back and released by hand, which lets it put them in the wrong order.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test, vi } from "vitest";
import type { AccountStatus } from "../../shared/account.ts";
import type { Bridge } from "../../shared/bridge.ts";
import type { UpdateStatus } from "../../shared/updates.ts";
import { updateLine } from "./about.tsx";
import { untilText } from "./account.tsx";
import { createAccount } from "./account-state.ts";
import { engineReady, whoText } from "./ai.tsx";
import { dollarsIn, roughly } from "./buy-credits.tsx";
import { CopyBox } from "./copy-box.tsx";
import { planFeatures } from "./plans-dialog.tsx";

// Hoisted above the imports, so that a module that reads navigator while it loads finds this one.
vi.hoisted(() => vi.stubGlobal("navigator", { platform: "Linux", userAgent: "Chrome", maxTouchPoints: 0 }));

test("times, amounts and states read as people say them", () => {
  // The second argument is now. Past and short times both read "1 min", and a started minute
  // counts whole: 7201 seconds give "2 h 1 min".
  const left = [-60, 30, 3600, 7200, 7201, 25 * 3600, 48 * 3600].map((seconds) => untilText(1000 + seconds, 1000));
  expect(left).toEqual(["1 min", "1 min", "1 h", "2 h", "2 h 1 min", "1 day 1 h", "2 days"]);

  // Steps grow with the amount: 97.4 falls to 95 and 97.5 rises to 100, while 1049 falls to 1000
  // and 1050 rises to 1100. Small ones are cut, 7.9 to 7.
  const counts = [7.9, 23, 97.4, 97.5, 999, 1049, 1050].map(roughly);
  expect(counts).toEqual([7, 25, 95, 100, 1000, 1000, 1100]);

  const typed = ["50", "$50", " 50 ", "50.5", "", "1e2", "0x19", "050", "-5", "12345"].map(dollarsIn);
  expect(typed).toEqual([50, 50, 50, ...Array(7).fill(undefined)]);

  const update = (state: UpdateStatus["state"], more = {}) => updateLine({ version: "1.0.0", state, ...more });
  expect(update("downloading", { percent: 0 })).toBe("Downloading the update…");
  expect(update("downloading", { next: "1.1.0", percent: 40 })).toBe("Downloading 1.1.0 (40%)…");
  expect(update("error", { error: "no version has been published yet" })).toBe(
    "Couldn't check for updates: no version has been published yet.",
  );

  expect([undefined, "ann@example.com", "ChatGPT"].map(whoText)).toEqual(["", " as ann@example.com", " with ChatGPT"]);
  // A null for signedIn doesn't block the engine; false does.
  expect([true, false, null].map((signedIn) => engineReady({ installed: true, connected: true, signedIn }))).toEqual([
    true,
    false,
    true,
  ]);
});

test.each([
  [
    [1, 4, 8],
    ["8× Pro's art, each day and week", "Twice Max's art"],
  ],
  [
    [1, 4, 10],
    ["10× Pro's art, each day and week", "2.5× Max's art"],
  ],
  [
    [1, 4, 12],
    ["12× Pro's art, each day and week", "3× Max's art"],
  ],
])("plans of %j times the art compare with the first and the one before", (times, items) => {
  const plans = ["Pro", "Max", "Pro Max"].map((name, i) => ({ id: name, name, usd: 10, times: times[i] as number }));
  expect(planFeatures(plans, 1).items).toEqual(["4× Pro's art, each day and week"]);
  expect(planFeatures(plans, 2)).toEqual({ lead: "Everything in Max, plus:", items });
});

test("no token stands on the screen, however often the text is drawn", () => {
  const text = 'one "Bearer abc-123" and Bearer def.456, not Bearer <turn it on>';
  // Drawn twice to catch state kept between drawings, such as the lastIndex of a global regular
  // expression.
  for (const drawn of [1, 2].map(() => renderToStaticMarkup(<CopyBox text={text} />))) {
    expect(drawn).not.toMatch(/abc-123|def\.456/);
    expect(drawn).toContain("Bearer &lt;turn it on&gt;");
  }
});

test("of the account's answers the newest counts, and why nobody is signed in stays to be read", async () => {
  const signedIn: AccountStatus = { signedIn: true, server: "s", email: "ann@example.com" };
  const signedOut: AccountStatus = { signedIn: false, server: "s" };
  const answers: ((status: AccountStatus) => void)[] = [];
  const requests: Partial<Bridge["account"]> = {
    status: () => new Promise((resolve) => answers.push(resolve)),
    signOut: async () => signedOut,
    onSignInPage: () => () => {},
    signIn: async () => ({ ...signedOut, error: "Signing in was cancelled." }),
  };
  const account = createAccount(() => requests as Bridge["account"]);
  // The newest resolver is the right one only because refresh has called status before it returns
  // its promise.
  const refresh = (answer: AccountStatus) => {
    const refreshed = account.refresh();
    answers.at(-1)?.(answer);
    return refreshed;
  };
  // This request starts before the sign-out and is answered after it, so its "signed in" is stale
  // and must not win.
  const slow = account.refresh();
  await account.signOut();
  answers[0]?.(signedIn);
  await slow;
  expect(account.getState().status).toEqual(signedOut);

  // The plain signed-out answer carries no error, yet the reason from before has to survive it;
  // signing in clears it.
  await account.signIn();
  await refresh(signedOut);
  expect(account.getState().status?.error).toBe("Signing in was cancelled.");
  await refresh(signedIn);
  expect(account.getState().status?.error).toBeUndefined();
});
