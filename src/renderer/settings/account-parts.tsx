/** What the account's page shares with its menu on home, which is there before that page is loaded. */
import { useStore } from "zustand";
import { Button } from "../kit/buttons.tsx";
import { say } from "../window/telling.ts";
import { plainError } from "../window/words.ts";
import styles from "./account.module.css";
import { account } from "./account-state.ts";
import { CopyBox } from "./copy-box.tsx";

/** The round badge that stands for the user. */
export function Initial({ email }: { email: string }) {
  return (
    <span aria-hidden className={styles.initial}>
      {[...email][0]?.toUpperCase() ?? "?"}
    </span>
  );
}

/** The browser has the word; the studio waits. */
export function SigningIn({ autoFocus, onCancel = () => {} }: { autoFocus?: boolean; onCancel?(): void }) {
  const page = useStore(account, ({ signInPage }) => signInPage);
  return (
    <>
      {page ? (
        <div className={styles.byHand}>
          No program here opens web pages. Sign in on this one, in any browser of this computer:
          <CopyBox text={page} />
        </div>
      ) : (
        <span className={styles.waiting}>Finish signing in in your browser…</span>
      )}
      <Button
        size="sm"
        autoFocus={autoFocus}
        onClick={() => {
          account.cancelSignIn().catch((error) => say(plainError(error), "warn"));
          onCancel();
        }}
      >
        Cancel
      </Button>
    </>
  );
}
