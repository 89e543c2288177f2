/*
 * Shows an object's size and lets the user change it, in the unit that suits its sort. Tiles get a
 * footprint in whole cells, UI without a size in cells gets screen pixels, and the rest get a
 * height in cells or pixels. `useScreen` works out the resulting height and its share of the view
 * for the last two. An emptied height is saved as null, and the field then shows the default as
 * its placeholder. For the player the height is a number of the game's scale rather than of the
 * object, so `Height` leaves the edit to `heightEdit`.
 */
import { TriangleAlert } from "lucide-react";
import { useState } from "react";
import { footprintOf, formatOf, isFloorTile, isMarking } from "../../shared/design/node-facts.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { heightEdit } from "../../shared/edits/scale.ts";
import { round4 } from "../../shared/numbers.ts";
import { isPixelObject } from "../../shared/planning/stages.ts";
import { scaleWarnings } from "../../shared/scale/report.ts";
import { resolveScale, viewPx } from "../../shared/scale/resolve.ts";
import { cellsOf, displayHeight, followsPlayerHeight, formatCells } from "../../shared/scale/sizes.ts";
import { counted } from "../../shared/words.ts";
import { Segmented } from "../kit/buttons.tsx";
import { Select } from "../kit/fields/choices.tsx";
import { NumberField } from "../kit/fields/number-field.tsx";
import { Field } from "../kit/fields/text-fields.tsx";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { HandsFixes } from "./hands.tsx";
import styles from "./size.module.css";
import { useUpdate } from "./use-object.ts";

/** How big the object is in the game. */
export function Size({ object }: { object: BoardNode }) {
  // The tile format is checked first, so it wins whatever the object's kind is.
  if (formatOf(object) === "tile") return <TileSize object={object} />;
  // UI that has `cells` set is treated like an object in the world.
  return object.kind === "ui" && object.cells === undefined ? (
    <ScreenSize object={object} />
  ) : (
    <Height object={object} />
  );
}

/**
 * The literal types matter: the select's value is looked up in this list again to get one of the
 * three and not just a string.
 */
const TILINGS = [
  { value: "floor", label: "Floor (repeats)" },
  { value: "piece", label: "Piece (placed)" },
  { value: "marking", label: "Marking (paint on the floor)" },
] as const;

function TileSize({ object }: { object: BoardNode }) {
  const { update, save } = useUpdate(object.id);
  const footprint = footprintOf(object);
  // The order decides: the floor test comes before the one for markings, and what passes neither
  // is a piece.
  const tiling = isFloorTile(object) ? "floor" : isMarking(object) ? "marking" : "piece";
  // The footprint is saved whole, so the other side is taken from the live object. If a 2 by 3
  // tile is made 4 wide just after its height became 5, the result is 4 by 5.
  const axis = (name: "w" | "h", label: string) => (
    <Field label={label}>
      <NumberField
        required
        min={1}
        max={16}
        value={footprint[name]}
        onSave={(cells) => save((live) => ({ footprint: { ...footprintOf(live), [name]: cells ?? 1 } }))}
      />
    </Field>
  );
  return (
    <div className={styles.fields}>
      {axis("w", "Cells wide")}
      {axis("h", "Cells tall")}
      <Field label="In levels">
        <Select
          value={tiling}
          options={TILINGS}
          onChange={(picked) => void update({ tiling: TILINGS.find(({ value }) => value === picked)?.value })}
        />
      </Field>
    </div>
  );
}

/**
 * The share is the height against that of the game's view: 90 px in a view of 360 px reads "25% of
 * screen".
 */
function useScreen(object: BoardNode) {
  const design = useBlueprintState(({ project }) => project.design);
  const scale = resolveScale(design.style);
  const height = displayHeight(design.style, object);
  return {
    design,
    scale,
    height,
    share: `${Math.round((100 * height) / viewPx(scale).height)}% of screen`,
    note: isPixelObject(design, object)
      ? "Pixel art is redrawn on a pixel grid at this size."
      : "Changing it resizes the art; nothing is regenerated.",
  };
}

function ScreenSize({ object }: { object: BoardNode }) {
  const { save } = useUpdate(object.id);
  const { design, share, note } = useScreen(object);
  // The height without the object's own `size`, for the placeholder. The object is copied with
  // that field unset, so nothing stored changes.
  const usual = displayHeight(design.style, { ...object, size: undefined });
  return (
    <Field
      label={`Height on screen, in screen px (${share})`}
      hint={`UI isn't sized in grid cells: it keeps its share of the screen. ${note}`}
    >
      <NumberField
        min={4}
        max={2048}
        value={object.size}
        placeholder={`${usual} (default)`}
        onSave={(size) => save({ size: size ?? null })}
      />
    </Field>
  );
}

function Height({ object }: { object: BoardNode }) {
  const { save } = useBlueprint();
  const { design, scale, height, share, note } = useScreen(object);
  // Affects the display alone; the height is saved in cells in either unit.
  const [unit, setUnit] = useState<"cells" | "px">("cells");
  const { style } = design;
  const isPlayer = followsPlayerHeight(design, object);
  // Tells a height that was set from a default one. The player's is set on the scale; another
  // object's may be in `cells` or in `size`.
  const isSet = isPlayer ? style.scale.player.h !== undefined : (object.cells ?? object.size) !== undefined;
  const most = isPlayer ? 12 : 24;
  const cells = cellsOf(style, object);
  // Takes the height out of the player's stored size, so that resolving the scale again gives the
  // height that would apply if none were set.
  const { h: _, ...unsetPlayer } = style.scale.player;
  const usual = isPlayer
    ? resolveScale({ ...style, scale: { ...style.scale, player: unsetPlayer } }).player.h
    : cellsOf(style, { ...object, cells: undefined, size: undefined });
  const inPx = unit === "px";
  // At least 1 px, so that a tiny default doesn't read as 0. With 16 px a cell, a default of 1.5
  // cells shows as 24.
  const usualPx = Math.max(1, Math.round(usual * scale.tile));
  const text = counted(cells, "cell", formatCells);
  // The `key` starts a new number field when the unit changes, so nothing typed as cells is left
  // to be read as pixels. The limits are converted as well: with 18 px a cell, 0.25 cells is 4.5
  // px, so the minimum is 5.
  return (
    <div className={styles.height}>
      <Field label="Height on screen">
        <NumberField
          key={unit}
          step={inPx ? 1 : 0.25}
          min={inPx ? Math.ceil(0.25 * scale.tile) : 0.25}
          max={inPx ? most * scale.tile : most}
          unit={unit}
          value={isSet ? (inPx ? height : Number(formatCells(cells))) : undefined}
          placeholder={`${inPx ? usualPx : formatCells(usual)} (default)`}
          onSave={(value) => {
            // Pixels go back to cells: 20 px at 16 px a cell is 1.25. An emptied field gives null,
            // which returns to the default.
            const wanted = value === undefined ? null : inPx ? round4(value / scale.tile) : value;
            return save((newest) => heightEdit(newest, object.id, wanted));
          }}
        />
      </Field>
      <Segmented
        name="Unit"
        value={unit}
        options={[
          { value: "cells", label: "cells" },
          { value: "px", label: "px" },
        ]}
        onChange={setUnit}
      />
      <p className={styles.hint}>
        {inPx ? `${height} px = ${text}` : `${text} = ${height} px`} · {share}
        <br />
        {isPlayer && "It is also the player's body height, from which levels, jumps and the camera are sized. "}
        {note}
      </p>
      {scaleWarnings(design)
        .filter(({ nodeId }) => nodeId === object.id)
        .map((warning) => (
          <p key={warning.code} className={styles.warning}>
            <TriangleAlert />
            <span>
              {warning.code === "hands" ? (
                <>
                  {object.name} is drawn empty-handed, but its description says it holds something.{" "}
                  <HandsFixes object={object} />
                </>
              ) : (
                warning.text
              )}
            </span>
          </p>
        ))}
    </div>
  );
}
