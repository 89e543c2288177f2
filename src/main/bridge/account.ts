/*
 * Answers what the window asks about the user's account. Most requests change something in the
 * settings or on the server and then end in `status`, which asks anew, so the page gets the state
 * after the change. The account window and the controller of the current sign-in are shared by the
 * handlers. After a sign-in or sign-out the settings are told to the page before the status is
 * returned.
 */
import type { AccountStatus } from "../../shared/account.ts";
import {
  accountLink,
  accountStatus,
  accountTarget,
  isAboutCredits,
  planCatalog,
  setOverflow,
  signOut,
} from "../account/account.ts";
import { AccountWindow, openPage } from "../account/account-window.ts";
import { CANCELLED, signIn } from "../account/sign-in.ts";
import { syncNow } from "../account/sync-watch.ts";
import type { Deps } from "../app/deps.ts";
import { accountServer, isHeadless, openUrlsFile } from "../app/environment.ts";
import { inPlainWords } from "../games/files.ts";
import { tellSettings } from "./settings.ts";

/** The user's account: signing in and out, what it holds, and its pages. */
export function registerAccount(deps: Deps): void {
  const { bridge, settings, sessions, showWindow } = deps;
  const accountWindow = new AccountWindow({
    headless: isHeadless(),
    onClosed: () => void showWindow().catch(() => {}), // it was closed first
  });
  const account = () => settings.account().catch(() => null); // who can't be read can't be sent along
  // Belongs to the latest sign-in. The first one has no sign-in behind it, so cancelling before
  // any has begun does no harm.
  let signingIn = new AbortController();

  async function status(): Promise<AccountStatus> {
    const now = await accountStatus(settings, accountServer());
    // Nobody is signed in any more, so the pages of the account must not stay open.
    if (!now.signedIn) await accountWindow.close();
    if (!now.signedIn && now.error) await tellSettings(deps); // the server has signed this computer out
    return now;
  }

  bridge.handle("account:status", [], status);

  const cancel = () => signingIn.abort(new Error(CANCELLED));
  bridge.handle("account:cancelSignIn", [], cancel);

  bridge.handle("account:signIn", [], async () => {
    // A new attempt ends the one before it. The signal is then kept in a constant, since a later
    // attempt replaces `signingIn` while this one still waits.
    cancel();
    signingIn = new AbortController();
    const { signal } = signingIn;
    const server = accountServer();
    // Whoever opens the page by hand gets signed in, too.
    const show = (address: string) => openPage(address).catch(() => bridge.push("account:signInPage", address));
    try {
      // The signal goes along to the storing as well, so a cancellation can still count after the
      // server has answered.
      await settings.setAccount(await signIn(server, show, signal), signal);
    } catch (error) {
      // A failed attempt may leave an earlier account in place, so the answer tells what the
      // settings hold, together with the reason.
      const { account } = await settings.toApi();
      return { signedIn: account !== null, server, ...account, error: inPlainWords(error) };
    }
    await tellSettings(deps);
    for (const session of await sessions.all()) syncNow(session);
    await showWindow().catch(() => {}); // signed in all the same
    return status();
  });

  bridge.handle("account:signOut", [], async () => {
    await signOut(settings);
    await tellSettings(deps);
    return status();
  });

  bridge.handle("account:open", [accountTarget], async (target) => {
    const from = await account();
    const inWindow = from && openUrlsFile() === null;
    // If the window doesn't show the page, the browser gets it below, as it does when nobody is
    // signed in.
    if (inWindow && (await accountWindow.show(target, () => accountLink(from, target)))) return;
    const server = from?.server ?? accountServer();
    await openPage(`${server}/account#${isAboutCredits(target) ? "buy" : "plan"}`);
  });

  bridge.handle("account:catalog", [], async () => planCatalog((await account())?.server ?? accountServer()));

  bridge.handle("account:setOverflow", [(on) => on === true], async (on) => {
    // Without an account there is nothing to set, and the status says so.
    const from = await account();
    if (from) await setOverflow(from, on);
    return status();
  });
}
