import { ZodError } from "zod";
import type { Design } from "../design/design.ts";
import type { BoardNode } from "../design/records/node.ts";
import type { ScaleContract } from "../design/records/scale-contract.ts";
import { isRecord } from "../record.ts";
import { applyScale, type ScalePatch } from "../scale/changes.ts";
import { type Failure, fail, type HandlerTable, issues } from "./edit.ts";
import { record } from "./fields.ts";

export const scaleHandlers: HandlerTable = {
  "style.scale"(_draft, edit, { before }) {
    const patch: ScalePatch = record(edit, "patch");
    for (const part of ["player", "movement"] as const)
      if (patch[part] != null && !isRecord(patch[part])) return fail(`patch.${part} must be a record`);
    const refused = wrongNames(patch, before.board);
    if (refused) return refused;
    let design: Design;
    try {
      design = applyScale(before, patch);
    } catch (error) {
      if (error instanceof ZodError) return fail(issues(error.issues, "patch"));
      throw error;
    }
    const changesSets = patch.movement?.abilities || patch.movement?.profiles;
    return { ok: true, design, warnings: changesSets ? unknownAbilities(design.style.scale) : [] };
  },
};

/** Refuses what the contract's schema can't see: names that clash or lead nowhere. The patch isn't validated yet. */
function wrongNames({ player, movement }: ScalePatch, board: readonly BoardNode[]): Failure | undefined {
  const abilities = movement?.abilities;
  const keys = Array.isArray(abilities) ? abilities.map((ability) => ability?.key) : [];
  const repeated = keys.findIndex((key, index) => key && keys.indexOf(key) < index);
  if (repeated >= 0)
    return fail(`patch.movement.abilities.${repeated}.key: ability "${keys[repeated]}" is listed twice`);
  const object = player?.object;
  if (typeof object === "string" && !board.some((node) => node.id === object))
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
