import type { ReactNode } from "react";
import type { Facing } from "../../../shared/design/records/primitives.ts";
import styles from "./picture-tag.module.css";

/** From where a picture shows something. */
export const FACING_LABEL: Readonly<Record<Facing, string>> = { down: "Front", side: "Side", up: "Back" };

/** Says in a picture's corner what it is. */
export function PictureTag({ isRight = false, children }: { isRight?: boolean; children: ReactNode }) {
  return (
    <span className={styles.tag} data-right={isRight || undefined}>
      {children}
    </span>
  );
}
