import { useEffect, useState } from "react";
import type { UpdateStatus } from "../../shared/updates.ts";
import { Button } from "../kit/buttons.tsx";
import { PatchNotes } from "../settings/about.tsx";
import { sayWhy } from "../window/telling.ts";
import styles from "./update-notice.module.css";

/** Tells in the window's corner of a version that is on its way or ready, or else what is new in this one. */
export function UpdateNotice() {
  const [update, setUpdate] = useState<UpdateStatus>();
  /** The notice that was put away. The next one is another: a version that was downloading gets ready. */
  const [hidden, setHidden] = useState<string>();
  useEffect(() => {
    plumora.updates.status().then(setUpdate, () => {}); // its next news comes by itself
    return plumora.onUpdateStatus(setUpdate);
  }, []);

  if (!update) return null;
  const { state, next, notes, percent = 0, whatsNew } = update;
  const isReady = state === "ready";
  const notice = next && (isReady || state === "downloading") ? `${next}:${state}` : undefined;
  if (notice && notice !== hidden) {
    return (
      <aside aria-label="Update" className={styles.notice}>
        <h2>
          Version {next} is {isReady ? "ready" : "downloading"}
        </h2>
        {!isReady && percent > 0 && <progress max={100} value={percent} className={styles.progress} />}
        {notes && <PatchNotes notes={notes} />}
        <div className={styles.actions}>
          <Button size="sm" variant="ghost" title="It installs when you quit" onClick={() => setHidden(notice)}>
            {isReady ? "Later" : "Hide"}
          </Button>
          {isReady && (
            <Button
              size="sm"
              variant="primary"
              onClick={() => plumora.updates.install().catch((error) => sayWhy("Couldn't restart", error))}
            >
              Restart to update
            </Button>
          )}
        </div>
      </aside>
    );
  }
  if (!whatsNew) return null;
  return (
    <aside aria-label="What's new" className={styles.notice}>
      <h2>What's new in {whatsNew.version}</h2>
      <PatchNotes notes={whatsNew.notes} />
      <div className={styles.actions}>
        <Button
          size="sm"
          onClick={() => plumora.updates.dismissWhatsNew().catch((error) => sayWhy("Couldn't put it away", error))}
        >
          Got it
        </Button>
      </div>
    </aside>
  );
}
