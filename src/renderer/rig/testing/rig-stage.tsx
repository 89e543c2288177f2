/*
 * Renders `RigShow` with the window's overlays, and puts a `stage` object on `window` from which
 * the first board object's rig and the count of design changes can be read.
 */
import { createRoot } from "react-dom/client";
import "../../kit/base.css";
import { DEFAULT_MODELS } from "../../../shared/paid-models.ts";
import type { WindowSettings } from "../../../shared/window-settings.ts";
import { WindowOverlays } from "../../kit/overlays/telling.tsx";
import { followSettings } from "../../window/settings.ts";
import { game, RigShow } from "./rig-show.tsx";

followSettings({ account: null, lab: { animation: "strip" }, models: DEFAULT_MODELS } as WindowSettings);

/** How often the rig was changed, and what it is now. */
const stage = {
  changes: 0,
  rig: () => game.latest().board[0]?.rig,
};
Object.assign(window, { stage });
let last = game.latest();
game.subscribe(({ project }) => {
  // Compared by identity: news that brings the same design object isn't counted.
  if (project.design !== last) stage.changes++;
  last = project.design;
});

createRoot(document.body).render(
  <main style={{ height: "100%", overflow: "auto" }}>
    <RigShow />
    <WindowOverlays />
  </main>,
);
