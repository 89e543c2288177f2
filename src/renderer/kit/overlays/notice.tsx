import { X } from "lucide-react";
import { IconButton } from "../icon-button.tsx";
import styles from "./notice.module.css";

export type NoticeTone = "info" | "good" | "warn";

/** The toast that says how something went. Its place is the bottom of the nearest positioned box. */
export function Notice({ text, tone, onClose }: { text: string; tone: NoticeTone; onClose(): void }) {
  return (
    <div role="status" className={styles.notice} data-tone={tone}>
      <span className={styles.text}>{text}</span>
      <IconButton icon={X} label="Dismiss" onClick={onClose} />
    </div>
  );
}
