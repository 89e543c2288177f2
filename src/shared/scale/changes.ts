import type { z } from "zod";
import type { Design } from "../design/design.ts";
import { formatOf } from "../design/node-facts.ts";
import type { BoardNode } from "../design/records/node.ts";
import { ScaleContract } from "../design/records/scale-contract.ts";
import type { Edit } from "../edits/edit.ts";
import { assignFields } from "../edits/fields.ts";
import { type ResolvedScale, round4, scaleOf } from "./resolve.ts";
import { followsPlayerHeight, playerNode } from "./sizes.ts";

/** An object's `cells` and the contract's player height each have bounds of their own. */
const OBJECT_CELLS = { min: 0.25, max: 24 };
const PLAYER_CELLS = { min: 0.25, max: 12 };

/** A value sets its field, null clears it, a field left out stays as it is. */
type Patch<T> = { [Field in keyof T]?: T[Field] | null };
type Contract = z.input<typeof ScaleContract>;
export type ScalePatch = Patch<Omit<Contract, "player" | "movement">> & {
  player?: Patch<NonNullable<Contract["player"]>> | null;
  movement?: Patch<NonNullable<Contract["movement"]>> | null;
};

export function patched<T extends object>(base: T | undefined, patch: Patch<T> | null | undefined): Partial<T> {
  if (patch === null) return {};
  const result: Partial<T> = { ...base };
  assignFields(result, { ...patch });
  return result;
}

/** The contract with a patch laid over it, not yet validated. */
export function mergeScale(current: ScaleContract, patch: ScalePatch): Contract {
  const { player, movement, ...rest } = patch;
  const { player: currentPlayer, movement: currentMovement, ...currentRest } = current;
  const merged = patched<Contract>(currentRest, rest);
  if (patch.view && patch.viewRows === undefined) delete merged.viewRows; // it would win over the preset just chosen
  return { ...merged, player: patched(currentPlayer, player), movement: patched(currentMovement, movement) };
}

/** A height in cells that comes out at exactly `px`, or null when no object can be that tall. */
export function toCells(px: number, tile: number): number | null {
  const twentieths = Math.round((px / tile) * 20) / 20;
  const cells = Math.round(twentieths * tile) === px ? twentieths : round4(px / tile);
  return within(cells, OBJECT_CELLS) ? cells : null;
}

/** Gives a patch its type: an edit's fields have none. */
export function scalePatch(patch: ScalePatch): ScalePatch {
  return patch;
}

/** Changes the scale contract and carries the objects along. Throws the validator's error for an invalid contract. */
export function applyScale(design: Design, patch: ScalePatch): Design {
  const scale = ScaleContract.parse(mergeScale(design.style.scale, patch));
  const heightGiven = patch.player === null || patch.player?.h !== undefined;
  return carrySizes(design, { ...design, style: { ...design.style, scale } }, heightGiven);
}

/**
 * `after` is `before` with another style or scale. Gives it with every object the height it had: on the grid, or as a
 * share of the screen for the UI. The player's own height moves into the contract, unless `heightGiven` says that the
 * contract's is a fresh choice.
 */
export function carrySizes(before: Design, after: Design, heightGiven = false): Design {
  const [from, to] = [scaleOf(before), scaleOf(after)];
  const design = { ...after, board: after.board.map((node) => carrySize(node, from, to)) };

  const player = playerNode(design);
  const hasOwnHeight = player && (player.cells ?? player.size) !== undefined;
  if (!hasOwnHeight || !followsPlayerHeight(design, player)) return design;
  const { cells, size, ...rest } = player;
  if (!heightGiven && (cells === undefined || !within(cells, PLAYER_CELLS))) return design;
  const { scale } = design.style;
  return {
    ...design,
    style: heightGiven ? design.style : { ...design.style, scale: { ...scale, player: { ...scale.player, h: cells } } },
    board: design.board.map((node) => (node === player ? rest : node)),
  };
}

function carrySize(node: BoardNode, from: ResolvedScale, to: ResolvedScale): BoardNode {
  if (node.size === undefined || formatOf(node) !== "sprite") return node;
  const { size, ...rest } = node;
  if (node.cells !== undefined) return rest;
  if (node.kind === "ui") {
    const scaled = Math.round((size * to.viewport.height) / from.viewport.height);
    return scaled === size ? node : { ...rest, size: Math.min(2048, Math.max(4, scaled)) };
  }
  const cells = toCells(size, from.tile);
  return cells === null ? node : { ...rest, cells };
}

/** The edit that gives an object a height in cells, or its default height back for null. */
export function heightEdit(design: Design, nodeId: string, cells: number | null): Edit {
  const node = design.board.find(({ id }) => id === nodeId);
  if (!node || !followsPlayerHeight(design, node))
    return { type: "node.update", id: nodeId, patch: { cells, size: null } };
  const h = cells === null ? null : Math.min(PLAYER_CELLS.max, Math.max(PLAYER_CELLS.min, cells));
  return { type: "style.scale", patch: scalePatch({ player: { h } }) };
}

function within(value: number, { min, max }: { min: number; max: number }): boolean {
  return value >= min && value <= max;
}
