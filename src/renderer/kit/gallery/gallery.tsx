import { Logo } from "../logo.tsx";
import { ControlShow } from "./control-show.tsx";
import { FieldShow } from "./field-show.tsx";
import styles from "./gallery.module.css";
import { OverlayShow } from "./overlay-show.tsx";
import { TokenShow } from "./token-show.tsx";

/** Every piece of the kit in all its states, for whoever builds with it: `npx vite` serves it as /gallery.html. */
export function Gallery() {
  return (
    <div className={styles.window}>
      <header className={styles.header}>
        <Logo className={styles.logo} />
        Kit gallery
      </header>
      <main className={styles.page}>
        <ControlShow />
        <FieldShow />
        <OverlayShow />
        <TokenShow />
      </main>
    </div>
  );
}
