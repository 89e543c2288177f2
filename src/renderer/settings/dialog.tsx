import { X } from "lucide-react";
import type { ReactNode } from "react";
import { IconButton } from "../kit/buttons.tsx";
import { SectionLabel } from "../kit/labels.tsx";
import { Modal } from "../kit/overlays/panels.tsx";
import { Boundary } from "../kit/page.tsx";
import styles from "./dialog.module.css";

type DialogProps = {
  title: string;
  /** What stands beside the title. */
  aside?: ReactNode;
  footer?: ReactNode;
  width: number;
  closesOnEscape?: boolean;
  onClose(): void;
  children: ReactNode;
};

/** A dialog of the window's own: its title and its footer stay while the rest scrolls. */
export function Dialog({ title, aside, footer, children, ...modal }: DialogProps) {
  return (
    <Modal label={title} startsUnfocused {...modal}>
      <div className={styles.frame}>
        <header className={styles.header}>
          <h2>{title}</h2>
          {aside}
          <IconButton icon={X} label="Close" onClick={modal.onClose} />
        </header>
        <div className={styles.body}>{children}</div>
        {footer && <footer className={styles.footer}>{footer}</footer>}
      </div>
    </Modal>
  );
}

type BlockProps = {
  title: string;
  hint?: ReactNode;
  /** More than the hint says, as its tooltip. */
  more?: string;
  children?: ReactNode;
};

/** One block of the settings. What breaks in it leaves the others alone. */
export function Block({ title, hint, more, children }: BlockProps) {
  return (
    <section aria-label={title} className={styles.block}>
      <SectionLabel>{title}</SectionLabel>
      {hint && (
        <p className={styles.hint} title={more}>
          {hint}
        </p>
      )}
      <Boundary what="section">{children}</Boundary>
    </section>
  );
}
