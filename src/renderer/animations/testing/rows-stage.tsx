/*
 * Mounts the animation rows or a single frame strip in a bare page, and puts `stage` on the window
 * so that a script can drive them. `find` swaps the motion library behind the bridge, while `show`
 * builds a design through real edits, wraps it in a local game and renders it. All calls share one
 * React root, so each `show` takes the place of what the last one rendered. `stage.animations`
 * gives an empty list until the first `show`.
 */
import { useState } from "react";
import { createRoot } from "react-dom/client";
import "../../kit/base.css";
import type { MotionListing } from "../../../shared/art.ts";
import type { Bridge } from "../../../shared/bridge.ts";
import { emptyDesign } from "../../../shared/design/load.ts";
import type { Animation } from "../../../shared/design/records/animation.ts";
import { applyEdit } from "../../../shared/edits/apply.ts";
import { DEFAULT_MODELS } from "../../../shared/paid-models.ts";
import type { WindowSettings } from "../../../shared/window-settings.ts";
import { watchItems } from "../../kit/items.ts";
import { WindowOverlays } from "../../kit/overlays/telling.tsx";
import { loadMotionLibrary } from "../../moves/motion-library.ts";
import { ownMove } from "../../moves/testing/own-move.ts";
import { BlueprintContext, useBlueprintState } from "../../state/blueprint.ts";
import { localGame } from "../../state/testing/local-game.tsx";
import { followSettings } from "../../window/settings.ts";
import { Animations } from "../animation-rows.tsx";
import { FrameStrip } from "../frame-strip.tsx";

const KINDS = ["idle", "attack", "perform"] as const;
const NAMES = ["Étirement", "Haymaker", "Waltz"];
/**
 * Name, kind and loop all follow n % 3, so they stay in step: n = 4 gives "Haymaker 2", an attack
 * that doesn't loop. The number goes up after every three moves, which keeps the names distinct.
 */
const own = Array.from({ length: 2000 }, (_, n) =>
  ownMove(`${NAMES[n % 3]} ${Math.floor(n / 3) + 1}`, { id: `mine:${n}`, kind: KINDS[n % 3], loop: n % 3 !== 1 }),
);

const root = createRoot(document.body);
watchItems();
followSettings({ account: null, lab: { animation: "strip" }, models: DEFAULT_MODELS } as WindowSettings);

/** A character whose animations can be set, with 2,000 own moves once they are `found`. */
const stage = {
  animations: (): readonly Animation[] => [],
  async find(available: boolean): Promise<void> {
    const listing: MotionListing = {
      available,
      dir: "",
      stamp: `${available}`,
      packs: [],
      moves: available ? own : [],
    };
    // The bridge has to be in place before the library is loaded below, which is to read this
    // listing.
    Object.assign(globalThis, {
      plumora: { motions: { library: async () => listing, clip: async () => null } } as unknown as Bridge,
    });
    await loadMotionLibrary();
  },
  async show(animations: readonly (Pick<Animation, "name"> & Partial<Animation>)[], asStrip = false): Promise<void> {
    let design = emptyDesign();
    // Each edit builds on the design that the one before it left. A refused edit throws, so a bad
    // setup fails here and not later as an odd picture.
    const change = (edit: Parameters<typeof applyEdit>[1]): string => {
      const result = applyEdit(design, edit);
      if (!result.ok) throw new Error(result.error);
      design = result.design;
      return result.id ?? "";
    };
    const nodeId = change({ type: "node.add", node: { name: "Mira", kind: "character" } });
    // The sheet is set by an edit of its own, which needs the id that the upsert gives back.
    for (const { sheet, ...animation } of animations) {
      const id = change({ type: "animation.upsert", nodeId, ...animation });
      if (sheet) change({ type: "animation.sheet", nodeId, id, facing: "down", sheet });
    }
    const game = localGame(design);
    // Reads the game's state at each call, so edits made through the rows show up in it.
    stage.animations = () => game.getState().project.design.board[0]?.animations ?? [];
    root.render(
      <BlueprintContext value={game}>
        {asStrip ? <Strip /> : <Rows key={Math.random()} />}
        <WindowOverlays />
      </BlueprintContext>,
    );
  },
};
Object.assign(window, { stage });

function Rows() {
  const [object] = useBlueprintState(({ project }) => project.design.board);
  const [open, setOpen] = useState<string>();
  return (
    <main style={{ height: "100%", padding: 20, overflow: "auto" }}>
      {object && <Animations object={object} open={open} onOpen={setOpen} />}
    </main>
  );
}

function Strip() {
  const [object] = useBlueprintState(({ project }) => project.design.board);
  const [animation] = object?.animations ?? [];
  return object && animation && <FrameStrip object={object} animation={animation} />;
}
