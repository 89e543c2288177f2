import type { ReactNode } from "react";
import tokens from "../tokens.css?raw";
import styles from "./gallery.module.css";

/** One piece of the kit with its name, in the states that matter. */
export function Specimen({ name, wide, children }: { name: string; wide?: boolean; children: ReactNode }) {
  return (
    <section className={styles.specimen} data-wide={wide || undefined} aria-label={name}>
      <h3>{name}</h3>
      <div className={styles.states}>{children}</div>
    </section>
  );
}

const COLORS = [...new Set(tokens.match(/--color-[\w-]+(?=:)/g))];

export function TokenShow() {
  return (
    <Specimen name="Colours" wide>
      {COLORS.map((name) => (
        <span key={name} className={styles.swatch} style={{ ["--swatch" as string]: `var(${name})` }}>
          {name.replace("--color-", "")}
        </span>
      ))}
    </Specimen>
  );
}
