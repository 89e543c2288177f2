import { Dialog } from "@base-ui/react/dialog";
import { type ReactNode, useState } from "react";
import styles from "./modal.module.css";
import { useTopmost } from "./topmost.ts";

type ModalProps = {
  /** What the dialog is called. */
  label: string;
  onClose(): void;
  width?: number;
  children: ReactNode;
};

/** A dialog over the dimmed window, for as long as it is on the page. Its content provides what closes it. */
export function Modal({ label, onClose, width = 440, children }: ModalProps) {
  const follows = useTopmost(true);
  // Taken before the content is there: a field in it may take the focus as soon as it appears.
  const [opener] = useState(() => document.activeElement as HTMLElement | null);
  return (
    <Dialog.Root
      open
      onOpenChange={(_open, change) => {
        if (follows(change)) onClose();
      }}
    >
      <Dialog.Portal className={styles.layer}>
        <Dialog.Backdrop className={styles.backdrop} />
        <Dialog.Popup
          aria-label={label}
          className={styles.panel}
          style={{ width }}
          finalFocus={() => (opener?.isConnected ? opener : true)}
          // A key held down since the last question must not answer this one.
          onKeyDown={(event) => {
            const presses = event.key === "Enter" || event.key === " ";
            if (event.repeat && presses && event.target instanceof HTMLButtonElement) event.preventDefault();
          }}
        >
          {children}
        </Dialog.Popup>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
