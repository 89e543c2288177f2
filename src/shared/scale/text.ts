/** The scale in words, for the AI partner and the user: how big a cell, the screen, the player and each object is. */

import { playerNode } from "../design/cast.ts";
import type { Design } from "../design/design.ts";
import type { BoardNode } from "../design/records/node.ts";
import { round1 } from "../numbers.ts";
import { counted } from "../words.ts";
import {
  type ResolvedAbility,
  type ResolvedMovement,
  type ResolvedScale,
  resolveScale,
  type ScaledStyle,
  scaleOf,
  viewPx,
} from "./resolve.ts";
import { cellsOf, displayHeight, formatCells, playerCells } from "./sizes.ts";

/** A share in whole per cent. */
export function percent(part: number, whole: number): number {
  return Math.round((100 * part) / whole);
}

/** An object's size in one phrase. Things in the world are measured against the part of it that the screen shows. */
export function sizeText(style: ScaledStyle, node: BoardNode): string {
  const scale = resolveScale(style);
  const height = displayHeight(style, node);
  if (node.kind === "ui" && node.cells === undefined) {
    return `${height} px tall (${percent(height, scale.viewport.height)}% of the screen)`;
  }
  const cells = formatCells(cellsOf(style, node));
  return `${height} px tall (${cells} cells, ${percent(height, viewPx(scale).height)}% of the screen)`;
}

export function abilityText(ability: ResolvedAbility): string {
  const unlock = ability.unlock.trim();
  return `${ability.key} (${abilityEffect(ability)}, ${unlock ? `unlocked by ${unlock}` : "from the start"})`;
}

function abilityEffect({ kind, value, air }: ResolvedAbility): string {
  const cells = formatCells(value);
  const where = air ? "" : ", on the ground";
  switch (kind) {
    case "air_jump":
      return counted(value, "extra jump");
    case "dash":
      return `${cells} cells${where}`;
    case "roll":
      return `a ${cells}-cell roll${where}`;
    case "wall_jump":
      return `wall jumps up shafts up to ${cells} cells wide`;
    case "wall_cling":
      return "clings to walls";
    case "glide":
      return `glides, falling ${cells} cells a second`;
    case "swim":
      return "swims";
    case "ledge_grab":
      return "grabs ledges";
    case "slam":
      return `a ground slam: down + attack in the air, hitting ${cells} cells around the landing`;
    case "other":
      return "a key ability";
  }
}

/** What the screen shows. */
export function screenText({ view, viewport, window, zoom, tile }: ResolvedScale): string {
  let shown = "";
  if (window) {
    shown = `, shown at ${formatCells(window.height / viewport.height)}× in a ${window.width} × ${window.height} window`;
  } else if (zoom !== 1) {
    shown = `, the camera zoomed ${formatCells(zoom)}× on ${tile} px cells`;
  }
  return `${round1(view.cols)} × ${round1(view.rows)} cells (${viewport.width} × ${viewport.height} game px${shown})`;
}

/** The whole scale in one to three lines: sizes and movement, abilities, ability sets. */
export function scaleParagraph(design: Design): string {
  const scale = scaleOf(design);
  const { abilities, profiles } = scale.movement;
  const lines = [
    `One grid cell is ${scale.tile} px. The screen shows ${screenText(scale)}. ${playerText(design, scale)} ${movementText(scale.movement)}`,
  ];
  if (abilities.length) lines.push(`Abilities: ${abilities.map(abilityText).join("; ")}.`);
  if (profiles.length) {
    const sets = profiles.map((profile) => `${profile.id} = ${profile.abilities.join(", ") || "none"}`);
    lines.push(`Ability sets: ${sets.join("; ")}.`);
  }
  return lines.join("\n");
}

function playerText(design: Design, scale: ResolvedScale): string {
  const player = playerNode(design);
  const { w } = scale.player;
  const h = playerCells(design);
  const px = `${Math.round(w * scale.tile)} × ${Math.round(h * scale.tile)} px`;
  const share = percent(h * scale.tile, viewPx(scale).height);
  return `The player${player ? ` (${player.name})` : ""} is ${formatCells(w)} × ${formatCells(h)} cells (${px}, ${share}% of the screen height).`;
}

/** A jump's time in the air, in times to its top: players fall faster than they rise. */
const AIR_TIME = 1.75;

function movementText(movement: ResolvedMovement): string {
  const { mode, jumpHeight, jumpDistance, runSpeed, timeToApex, maxDrop } = movement;
  const speed = formatCells(runSpeed);
  const reach = runSpeed * timeToApex * AIR_TIME;
  // Gaps are a cell narrower than the jump, so less than that does no harm.
  const real = reach < jumpDistance - 1 ? ` (in truth ${formatCells(reach)}, by run speed and time to the top)` : "";
  switch (mode) {
    case "platformer":
      return `Jumps ${formatCells(jumpHeight)} cells high and ${formatCells(jumpDistance)} far${real}; runs ${speed} cells a second; falls of up to ${formatCells(maxDrop)} cells are fine.`;
    case "free":
      return `Moves freely, ${speed} cells a second.`;
    case "topdown":
      return `Moves top-down, ${speed} cells a second.`;
  }
}
