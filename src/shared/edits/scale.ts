import { ZodError, type z } from "zod";
import { playerNode } from "../design/cast.ts";
import type { Design } from "../design/design.ts";
import { byId } from "../design/lookup.ts";
import { formatOf } from "../design/node-facts.ts";
import type { BoardNode } from "../design/records/node.ts";
import { ScaleContract } from "../design/records/scale-contract.ts";
import { Style } from "../design/records/style.ts";
import { each, patched, put } from "../design/write.ts";
import { clamp, round4 } from "../numbers.ts";
import { isRecord } from "../record.ts";
import { type ResolvedScale, scaleOf } from "../scale/resolve.ts";
import { followsPlayerHeight } from "../scale/sizes.ts";
import { type Edit, type Failure, fail, type Given, type HandlerTable, issues, type Patch, record } from "./edit.ts";

export const scaleHandlers = {
  "style.scale"(design, edit: Given<{ patch: ScalePatch }>) {
    const patch: ScalePatch = record(edit, "patch");
    for (const part of ["player", "movement"] as const)
      if (patch[part] != null && !isRecord(patch[part])) return fail(`patch.${part} must be a record`);
    const refused = wrongNames(patch, design.board);
    if (refused) return refused;
    try {
      const scaled = applyScale(design, patch);
      const changesSets = patch.movement?.abilities || patch.movement?.profiles;
      return { ok: true, design: scaled, warnings: changesSets ? unknownAbilities(scaled.style.scale) : [] };
    } catch (error) {
      if (error instanceof ZodError) return fail(issues(error.issues, "patch"));
      throw error;
    }
  },
} satisfies HandlerTable;

/** Refuses what the contract's schema can't see: names that clash or lead nowhere. The patch isn't validated yet. */
function wrongNames({ player, movement }: ScalePatch, board: readonly BoardNode[]): Failure | undefined {
  const abilities = movement?.abilities;
  const keys = Array.isArray(abilities) ? abilities.map((ability) => ability?.key) : [];
  const repeated = keys.findIndex((key, index) => key && keys.indexOf(key) < index);
  if (repeated >= 0)
    return fail(`patch.movement.abilities.${repeated}.key: ability "${keys[repeated]}" is listed twice`);
  const object = player?.object;
  if (typeof object === "string" && !byId(board).has(object))
    return fail(`patch.player.object: no object with id ${object}`);
  return undefined;
}

function unknownAbilities({ movement }: ScaleContract): string[] {
  const keys = new Set(movement.abilities.map((ability) => ability.key));
  return movement.profiles.flatMap(({ id, abilities }) => {
    const unknown = abilities.filter((key) => !keys.has(key));
    return unknown.length > 0 ? [`Ability set "${id}" names abilities that don't exist: ${unknown.join(", ")}.`] : [];
  });
}

/** An object's `cells` and the contract's player height each have bounds of their own. */
const OBJECT_CELLS = { min: 0.25, max: 24 };
const PLAYER_CELLS = { min: 0.25, max: 12 };

type Contract = z.input<typeof ScaleContract>;
export type ScalePatch = Patch<Omit<Contract, "player" | "movement">> & {
  player?: Patch<NonNullable<Contract["player"]>> | null;
  movement?: Patch<NonNullable<Contract["movement"]>> | null;
};

/** The contract with a patch laid over it, not yet validated. */
function mergeScale(current: ScaleContract, patch: ScalePatch): Contract {
  const merged: Contract = patched(current, { ...patch, player: undefined, movement: undefined });
  if (patch.view && patch.viewRows === undefined) delete merged.viewRows; // it would win over the preset just chosen
  for (const part of ["player", "movement"] as const)
    merged[part] = patch[part] === null ? {} : patched(current[part], patch[part] ?? {});
  return merged;
}

/** A height in cells that comes out at exactly `px`, or null when no object can be that tall. */
export function toCells(px: number, tile: number): number | null {
  const twentieths = Math.round((px / tile) * 20) / 20;
  const cells = Math.round(twentieths * tile) === px ? twentieths : round4(px / tile);
  return within(cells, OBJECT_CELLS) ? cells : null;
}

/** Changes the scale contract and carries the objects along. Throws the validator's error for an invalid contract. */
export function applyScale(design: Design, patch: ScalePatch): Design {
  const scale = ScaleContract.parse(mergeScale(design.style.scale, patch));
  const scaled = carrySizes(design, { ...design, style: { ...design.style, scale } });
  const heightGiven = patch.player === null || patch.player?.h !== undefined;
  const changed = heightToContract(scaled, heightGiven);
  return playerNode(changed)?.id === playerNode(design)?.id ? changed : keepHeights(design, changed);
}

/** `after` is `before` with another style. Gives it with every object as large as it was, if the style decides that. */
export function keepSizes(before: Design, after: Design): Design {
  const [old, now] = [before.style, after.style];
  if (now.preset === old.preset && now.camera === old.camera) return after;
  if (!Style.safeParse(now).success) return after; // validating the design says what is wrong
  return isSameGrid(scaleOf(before), scaleOf(after)) ? after : carrySizes(before, after);
}

/** An object of `before` for a design of another style, as large there. */
export function keepSize(node: BoardNode, before: Pick<Design, "style">, after: Pick<Design, "style">): BoardNode {
  const [from, to] = [scaleOf(before), scaleOf(after)];
  return isSameGrid(from, to) ? node : carrySize(node, from, to);
}

function isSameGrid(a: ResolvedScale, b: ResolvedScale): boolean {
  return a.tile === b.tile && a.viewport.height === b.viewport.height;
}

/** Sizes in px are carried over: things in the world keep their height on the grid, the UI its share of the screen. */
function carrySizes(before: Design, after: Design): Design {
  const [from, to] = [scaleOf(before), scaleOf(after)];
  return { ...after, board: each(after.board, (node) => carrySize(node, from, to)) };
}

/** Another object is the player now: the characters who are as tall as the player by default stay as they were. */
function keepHeights(before: Design, after: Design): Design {
  const { h } = scaleOf(before).player;
  if (scaleOf(after).player.h === h) return after;
  const isFollower = (node: BoardNode) =>
    node.kind === "character" && formatOf(node) === "sprite" && (node.cells ?? node.size) === undefined;
  const player = playerNode(after)?.id;
  const board = each(after.board, (node) => (isFollower(node) && node.id !== player ? { ...node, cells: h } : node));
  return { ...after, board };
}

/** The player's own height becomes the contract's, or gives way when that is a fresh choice. */
function heightToContract(design: Design, heightGiven: boolean): Design {
  const player = playerNode(design);
  if (!player || !followsPlayerHeight(design, player)) return design;
  const { cells, size, ...rest } = player;
  if ((cells ?? size) === undefined) return design;
  const board = put(design.board, rest);
  if (heightGiven) return { ...design, board };
  if (cells === undefined || !within(cells, PLAYER_CELLS)) return design;
  const { scale } = design.style;
  return { ...design, board, style: { ...design.style, scale: { ...scale, player: { ...scale.player, h: cells } } } };
}

function carrySize(node: BoardNode, from: ResolvedScale, to: ResolvedScale): BoardNode {
  if (node.size === undefined || formatOf(node) !== "sprite") return node;
  const { size, ...rest } = node;
  if (node.cells !== undefined) return rest;
  if (node.kind === "ui") {
    const scaled = Math.round((size * to.viewport.height) / from.viewport.height);
    return scaled === size ? node : { ...rest, size: clamp(scaled, 4, 2048) };
  }
  const cells = toCells(size, from.tile);
  return cells === null ? node : { ...rest, cells };
}

/** The edit that gives an object a height in cells, or its default height back for null. */
export function heightEdit(design: Design, nodeId: string, cells: number | null): Edit {
  const node = byId(design.board).get(nodeId);
  if (!node || !followsPlayerHeight(design, node))
    return { type: "node.update", id: nodeId, patch: { cells, size: null } };
  const h = cells === null ? null : clamp(cells, PLAYER_CELLS.min, PLAYER_CELLS.max);
  return { type: "style.scale", patch: { player: { h } } };
}

function within(value: number, { min, max }: { min: number; max: number }): boolean {
  return value >= min && value <= max;
}
