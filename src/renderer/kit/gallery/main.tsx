import "../base.css";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { PageShow } from "../../design/testing/page-show.tsx";
import { RigShow } from "../../rig/testing/rig-show.tsx";
import { Logo } from "../labels.tsx";
import { WindowOverlays } from "../overlays/telling.tsx";
import { ViewerHost } from "../pictures/viewer.tsx";
import { ControlShow } from "./control-show.tsx";
import { FieldShow } from "./field-show.tsx";
import styles from "./gallery.module.css";
import { OverlayShow } from "./overlay-show.tsx";
import { PictureShow } from "./picture-show.tsx";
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
        <PictureShow />
        <TokenShow />
        <PageShow />
        <RigShow />
      </main>
    </div>
  );
}

createRoot(document.getElementById("root") as HTMLElement).render(
  <StrictMode>
    <Gallery />
    <WindowOverlays />
    <ViewerHost />
  </StrictMode>,
);
