import tokens from "../tokens.css?raw";
import styles from "./gallery.module.css";
import { Specimen } from "./specimen.tsx";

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
