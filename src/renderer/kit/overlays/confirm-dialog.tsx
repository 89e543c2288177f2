import { TriangleAlert } from "lucide-react";
import { Fragment } from "react";
import { Button } from "../button.tsx";
import styles from "./confirm-dialog.module.css";
import { Modal } from "./modal.tsx";

/** What the user is asked before something goes ahead. */
export type PlanAsk = {
  title: string;
  lines?: readonly string[];
  note?: string;
  /** The word on the button that says yes. */
  confirm: string;
  danger?: boolean;
};

/** Asks whether something may go ahead. Every way out but the confirm button is a no. */
export function ConfirmDialog({ request, onClose }: { request: PlanAsk; onClose(yes: boolean): void }) {
  const { title, lines = [], note = "You can undo this.", confirm, danger } = request;
  return (
    <Modal label={title} onClose={() => onClose(false)}>
      {/* A new question gets new buttons: a press that began on the old yes can't end on the new one. */}
      <Fragment key={JSON.stringify([title, lines])}>
        <div className={styles.question}>
          {danger && (
            <span className={styles.badge}>
              <TriangleAlert className={styles.icon} />
            </span>
          )}
          <div>
            <h2 className={styles.title}>{title}</h2>
            {lines.length > 0 && (
              <ul className={styles.lines}>
                {lines.map((line) => (
                  <li key={line}>{line.charAt(0).toUpperCase() + line.slice(1)}</li>
                ))}
              </ul>
            )}
            {note && <p className={styles.note}>{note}</p>}
          </div>
        </div>
        <div className={styles.answers}>
          <Button variant="ghost" onClick={() => onClose(false)}>
            Cancel
          </Button>
          <Button
            autoFocus
            variant={danger ? "danger" : "primary"}
            className={danger ? styles.danger : undefined}
            onClick={() => onClose(true)}
          >
            {confirm}
          </Button>
        </div>
      </Fragment>
    </Modal>
  );
}
