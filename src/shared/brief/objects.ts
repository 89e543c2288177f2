/*
 * Writes the Markdown section on a design's board: a bullet for each object, then the scale
 * warnings if there are any. A bullet is put together from small helpers that word the size, the
 * picture and the animations, all read from the design without changing it. The object's format
 * decides how its size is told.
 */
import type { Design } from "../design/design.ts";
import { footprintOf, formatOf, isDirectional } from "../design/node-facts.ts";
import type { BoardNode } from "../design/records/node.ts";
import { scaleWarnings } from "../scale/report.ts";
import { tileSize } from "../scale/sizes.ts";
import { sizeText } from "../scale/text.ts";
import { isRigged } from "./animation-methods.ts";

/** Every object in one line: what it is, how big, and what of its art is there. */
export function objectsSection(design: Design): string {
  const lines = design.board.map((node) => objectLine(design, node));
  const warnings = scaleWarnings(design).map(({ text }) => `- ${text}`);
  return [
    "## Objects",
    ...(lines.length > 0 ? lines : ["(empty board)"]),
    ...(warnings.length > 0 ? [["Scale warnings:", ...warnings].join("\n")] : []),
  ].join("\n\n");
}

function objectLine(design: Design, node: BoardNode): string {
  const { id, name, kind, solid, description } = node;
  const format = formatOf(node);
  // The animation words come straight after the picture words, without a comma: they are empty or
  // bring their own "; ".
  const facts = [
    kind === format ? kind : `${kind} ${format}`,
    sizeWords(design, node) + (solid ? ", solid" : ""),
    `id ${id}`,
    pictureWords(design, node) + animationWords(design, node),
  ];
  return `- **${name}** (${facts.join(", ")}): ${description.trim() || "(no description)"}`;
}

/**
 * There is no return after the switch, so the type check asks for a case here when a new format is
 * added.
 */
function sizeWords({ style }: Design, node: BoardNode): string {
  switch (formatOf(node)) {
    case "background":
      return "full screen";
    case "tile": {
      // A footprint of 2 by 3 with tiles of 16 gives "2x3 cells (32x48 px)".
      const { w, h } = footprintOf(node);
      const tile = tileSize(style);
      return `${w}x${h} cells (${w * tile}x${h * tile} px)`;
    }
    case "sprite":
      return sizeText(style, node);
  }
}

function pictureWords({ style }: Design, node: BoardNode): string {
  if (!node.image) return "no image yet";
  // An image may have no views at all. With only one of side and up it counts as a plain "has
  // image".
  const { side, up } = node.image.views ?? {};
  return isDirectional(style, node) && side && up ? "has front, side and back views" : "has image";
}

function animationWords(design: Design, node: BoardNode): string {
  const { rig, animations } = node;
  if (rig && isRigged(design, node)) {
    // A part with "of" set needs no image of its own here; one part with neither is enough for the
    // note.
    const undrawn = rig.parts.some(({ of, image }) => !of && !image) ? ", parts not drawn yet" : "";
    return `; cut-out rig (${rig.plan}${undrawn}), animations: ${rig.anims.map(({ name }) => name).join(", ")}`;
  }
  if (animations.length === 0) return "";
  const directional = isDirectional(design.style, node);
  const moves = animations.map(({ name, frames, sheet, side, up }) => {
    // A sheet alone is enough unless the object is directional: then "walk" with 4 frames and no
    // up view reads "walk (4 frames, not made yet)".
    const made = sheet && (!directional || (side && up));
    return `${name} (${frames} frames${made ? "" : ", not made yet"})`;
  });
  return `; animations${directional ? " (each facing down, side and up)" : ""}: ${moves.join(", ")}`;
}
