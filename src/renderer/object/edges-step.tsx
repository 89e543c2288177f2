/*
 * Lets the user set up how a tile joins its neighbours, and shows the result. Without terrain on
 * the object, the step offers a free button that plans the edits to add it; with terrain, it shows
 * the fields and then either progress, a preview or a note that there are no edges yet. The
 * preview loads the atlas image and paints a small sample island from it on a canvas, choosing
 * each tile by its neighbours.
 */
import { useEffect, useRef } from "react";
import { byId } from "../../shared/design/lookup.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { TerrainSheetRef, TerrainSpec } from "../../shared/design/records/traits.ts";
import { gameFile } from "../../shared/games.ts";
import { blobAtlasCoord, blobIndex, blobMask, TERRAIN_SAMPLE } from "../../shared/pictures/terrain-tiles.ts";
import { addStageEdits, isPixelObject } from "../../shared/planning/stages.ts";
import { PaidButton } from "../kit/buttons.tsx";
import { Select } from "../kit/fields/choices.tsx";
import { Field, TextBox } from "../kit/fields/text-fields.tsx";
import { Spinner } from "../kit/labels.tsx";
import { Picture } from "../kit/pictures/picture.tsx";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { useUpdate } from "../tuning/use-object.ts";
import styles from "./edges-step.module.css";
import { Runs, StepFrame } from "./frames.tsx";
import type { StepProps } from "./picture-steps.tsx";

/** An atlas that is cut anew keeps its id. */
function atlasSrc(gameId: string, { id, createdAt, look }: TerrainSheetRef): string {
  // The creation time in the query changes the address after a new cut, so the browser doesn't go
  // on showing the cached picture under the same id. It is encoded because it may hold characters
  // with a meaning in a URL; `look`, where there is one, follows directly.
  return gameFile(gameId, `images/${id}.terrain.png?v=${encodeURIComponent(createdAt)}${look ?? ""}`);
}

/** A tile's edges and corners, with which it joins up in levels. */
export function EdgesStep({ n, step, object, view }: StepProps) {
  const { applyPlan } = useBlueprint();
  // May be undefined, so the text and the button's label below both cope without it.
  const ghost = view.ghosts.find(({ stage }) => stage === "autotile");
  return (
    <StepFrame
      id="autotile"
      n={n}
      title={step.title}
      blurb={step.blurb}
      view={view.views.autotile}
      footer={view.views.autotile && <Runs object={object} view={view.views.autotile} />}
    >
      {object.terrain ? (
        <Terrain object={object} terrain={object.terrain} isBusy={view.views.autotile?.state === "busy"} />
      ) : (
        <div className={styles.ghost}>
          <p>{ghost?.text}</p>
          <PaidButton
            label={ghost?.title ?? "+ Autotile"}
            price="free"
            onPay={() =>
              applyPlan((design) => {
                // Looked up again in the design that the plan is made against, since the object
                // may have changed or gone since this render.
                const live = byId(design.board).get(object.id);
                const plan = live && addStageEdits(design, live, "autotile");
                // Three outcomes: a good plan gives its edits, a refused one its own error, and a
                // missing object, where `plan` is undefined, the fallback message.
                return plan?.ok ? { edits: plan.edits } : { error: plan?.error ?? "that object is gone" };
              })
            }
          />
        </div>
      )}
    </StepFrame>
  );
}

/**
 * The second layout is listed but disabled, so the menu's handler can write "blob47" without
 * looking at what was picked.
 */
const LAYOUTS = [
  { value: "blob47", label: "47 tiles (blob)" },
  { value: "corners16", label: "16 corners (later)", disabled: true },
];
/**
 * Limits the typing in the box and also the joined text when it is saved, which may be longer than
 * what was typed.
 */
const CAP_MAX = 200;

/**
 * A running job hides an existing sheet, so the old preview isn't shown while new edges are being
 * made.
 */
function Terrain({ object, terrain, isBusy }: { object: BoardNode; terrain: TerrainSpec; isBusy: boolean }) {
  const { id: gameId } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const { update, save } = useUpdate(object.id);
  const { camera } = design.style;
  // Changes the wording alone: from the side the text describes the top surface, from other
  // cameras the border. Both are stored in the same `cap`.
  const isSeenFromSide = camera === "side" || camera === "front";
  const { sheet, cap = "" } = terrain;
  return (
    <div className={styles.terrain}>
      <div className={styles.fields}>
        <Field label="Layout">
          <Select
            value="blob47"
            options={LAYOUTS}
            onChange={() => void update((live) => ({ terrain: { ...live.terrain, layout: "blob47" } }))}
          />
        </Field>
        <Field label={isSeenFromSide ? "Surface on exposed tops" : "Border where it meets open ground"}>
          <TextBox
            rows={2}
            maxLength={CAP_MAX}
            value={cap}
            placeholder={isSeenFromSide ? "e.g. short grass with a few flowers" : "e.g. a border of loose pebbles"}
            onSave={(_, joined) =>
              save(({ terrain: live }) => {
                // Takes the old cap out, so that it can't survive when the new text is empty. An
                // object whose terrain is gone by now starts from a bare "blob47" spec.
                const { cap: _, ...rest } = live ?? { layout: "blob47" as const };
                // The first trim keeps leading blanks from using up the limit, and the second
                // removes a blank that the cut leaves at the end: if character 200 is a space, 199
                // are stored.
                const words = joined(live?.cap ?? "")
                  .trim()
                  .slice(0, CAP_MAX)
                  .trim();
                // Empty words leave the field out altogether instead of storing "", which is why
                // `cap` gets a default where it is read.
                return { terrain: words ? { ...rest, cap: words } : rest };
              })
            }
          />
        </Field>
      </div>
      {isBusy ? (
        <p role="status" className={styles.none}>
          <Spinner /> Making the edges…
        </p>
      ) : sheet ? (
        <TerrainPreview src={atlasSrc(gameId, sheet)} sheet={sheet} pixel={isPixelObject(design, object)} />
      ) : (
        <p className={styles.none}>
          No edges yet: painted cells show the tile's own image, or the material's colour. Make edges draws one image of
          its texture and surface, made into 47 matching tiles.
        </p>
      )}
    </div>
  );
}

/**
 * Side of a sample cell on the canvas in pixels: 12 by 7 cells make 288 by 168.
 */
const CELL = 24;

/** For each cell of the sample island the tile that stands there; -1 where there is none. */
function sampleBlobs(): number[][] {
  // Outside the sample the optional chaining gives undefined, which isn't "#", so the island's rim
  // counts as open ground and gets edge tiles.
  const isGround = (column: number, row: number) => TERRAIN_SAMPLE[row]?.[column] === "#";
  return TERRAIN_SAMPLE.map((cells, row) =>
    [...cells].map((_, column) => (isGround(column, row) ? blobIndex(blobMask(isGround, column, row)) : -1)),
  );
}

function TerrainPreview({ src, sheet, pixel }: { src: string; sheet: TerrainSheetRef; pixel: boolean }) {
  const island = useRef<HTMLCanvasElement>(null);
  // Runs again for a new address or pixel setting, and paints on the same canvas.
  useEffect(() => {
    const atlas = new Image();
    // Set before `src`, so the handler is in place when loading begins.
    atlas.onload = () => {
      const pen = island.current?.getContext("2d");
      if (!pen) return;
      // The atlas is eight tiles wide, so the tile size follows from the picture itself: 512
      // pixels give tiles of 64.
      const tile = atlas.naturalWidth / 8;
      pen.clearRect(0, 0, pen.canvas.width, pen.canvas.height);
      // Smoothing would blur the hard edges of pixel art when a tile is scaled to the cell size.
      pen.imageSmoothingEnabled = !pixel;
      sampleBlobs().forEach((row, y) => {
        row.forEach((slot, x) => {
          if (slot < 0) return;
          const at = blobAtlasCoord(slot);
          // Cuts one tile out and scales it to a cell. With tiles of 64, atlas place (3, 2) is
          // read from (192, 128), and island cell (5, 1) is painted at (120, 24).
          pen.drawImage(atlas, at.x * tile, at.y * tile, tile, tile, x * CELL, y * CELL, CELL, CELL);
        });
      });
    };
    atlas.src = src;
    return () => {
      // An atlas that finishes loading after the address has changed, or after the preview has
      // gone, must not paint over the newer one.
      atlas.onload = null;
    };
  }, [src, pixel]);
  return (
    <figure className={styles.preview} data-pixel={pixel || undefined}>
      <canvas ref={island} width={12 * CELL} height={7 * CELL} />
      <span className={styles.atlas}>
        <Picture src={src} alt="All its tiles" way="Remake the edges below." />
      </span>
      <figcaption>
        47 tiles at {sheet.tile} px{sheet.source === "synth" && ", made from one image"}; the last slot is a plain
        variant.
      </figcaption>
    </figure>
  );
}
