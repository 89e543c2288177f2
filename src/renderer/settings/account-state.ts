import { useEffect } from "react";
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { AccountStatus } from "../../shared/account.ts";
import type { Bridge } from "../../shared/bridge.ts";
import { useSettings } from "../window/settings.ts";
import { sayWhy } from "../window/telling.ts";
import { plainError } from "../window/words.ts";

type AccountState = {
  /** Null until it has come for the first time. */
  status: AccountStatus | null;
  /** The user is in the browser, signing in. */
  signingIn: boolean;
  /** The page for it, where no program here could open it. */
  signInPage?: string | undefined;
};

/** What the window knows of the user's account, and what it can do with it. Of two answers, the one asked for last counts. */
export function createAccount(account: () => Bridge["account"]) {
  const store = createStore<AccountState>(() => ({ status: null, signingIn: false }));
  let asked = 0;
  let signIns = 0;

  /** What the user does is newer than all that was asked before it was done. */
  async function act(answer: Promise<AccountStatus>): Promise<void> {
    try {
      const status = await answer;
      asked++;
      store.setState({ status });
    } catch (error) {
      asked++;
      const { status } = store.getState();
      store.setState({ status: { signedIn: false, server: "", ...status, error: plainError(error) } });
    }
  }

  return {
    ...store,

    async refresh(): Promise<void> {
      const number = ++asked;
      const status = await account()
        .status()
        .catch(() => null); // what is known stays
      if (!status || number !== asked) return;
      // Why nobody is signed in is told once. The user reads it on coming back from the browser, which asks anew.
      const known = store.getState().status;
      const why = status.signedIn || known?.signedIn ? undefined : known?.error;
      store.setState({ status: { ...status, error: status.error ?? why } });
    },

    /** Over when the user has signed in in the browser, or hasn't. */
    async signIn(): Promise<void> {
      store.setState(({ status }) => ({ signingIn: true, status: status && { ...status, error: undefined } }));
      const mine = ++signIns;
      const stopListening = account().onSignInPage((signInPage) => store.setState({ signInPage }));
      await act(account().signIn());
      stopListening();
      if (mine === signIns) store.setState({ signingIn: false, signInPage: undefined });
    },

    cancelSignIn: () => account().cancelSignIn(),
    signOut: () => act(account().signOut()),
    setOverflow: (on: boolean) => act(account().setOverflow(on)),
  };
}

export const account = createAccount(() => plumora.account);

/** The account, asked for anew whenever the user comes back to the window: from paying, say. */
export function useAccount(): AccountState {
  const email = useSettings().account?.email;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another address is another account
  useEffect(() => {
    const refresh = () => void account.refresh(); // a listener of its own, which nobody else takes away
    refresh();
    window.addEventListener("focus", refresh);
    return () => window.removeEventListener("focus", refresh);
  }, [email]);
  return useStore(account);
}

/** Opens one of the account's pages: "portal", "plan:pro", "credits:25". */
export function openAccountPage(target: string): void {
  plumora.account.open(target).catch((error) => sayWhy("Couldn't open the page", error));
}
