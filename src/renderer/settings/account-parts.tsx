/** What the account's page shares with its menu on home, which is there before that page is loaded. */
import { Button } from "../kit/buttons.tsx";
import { say } from "../window/telling.ts";
import { plainError } from "../window/words.ts";
import styles from "./account.module.css";
import { account } from "./account-state.ts";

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
  return (
    <>
      <span className={styles.waiting}>Finish signing in in your browser…</span>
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
