import "../base.css";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { Logo } from "../labels.tsx";
import { WindowOverlays } from "../overlays/telling.tsx";
import { ControlShow } from "./control-show.tsx";
import { FieldShow } from "./field-show.tsx";
import styles from "./gallery.module.css";
import { OverlayShow } from "./overlay-show.tsx";
import { TokenShow } from "./specimen.tsx";

/** Every piece of the kit in all its states, for whoever builds with it: `npx vite` serves it as /gallery.html. */
function Gallery() {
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

createRoot(document.getElementById("root") as HTMLElement).render(
  <StrictMode>
    <Gallery />
    <WindowOverlays />
  </StrictMode>,
);
