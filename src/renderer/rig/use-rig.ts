/** What the rig's editors know of an object's rig, and how they change it. */
import { useEffect, useState } from "react";
import type { Design } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Facing } from "../../shared/design/records/primitives.ts";
import type { Rig, RigAnim } from "../../shared/design/records/rig.ts";
import { type Edit, type Failure, fail } from "../../shared/edits/edit.ts";
import { frozenHash } from "../../shared/entities/canonical.ts";
import { RIG_PLANS } from "../../shared/rig/bodies/definitions.ts";
import type { BodyPlan } from "../../shared/rig/bodies/plans.ts";
import { rigFor, withFacing } from "../../shared/rig/views.ts";
import { displayHeight } from "../../shared/scale/sizes.ts";
import { type EditPlan, useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { confirm, say } from "../window/telling.ts";
import { plainError } from "../window/words.ts";
import { planEdit, planSwitchLines, rigShape } from "./rig-changes.ts";

/** Changes to a rig as it is seen from one side. */
export type RigSide = ReturnType<typeof useRigSide>;

/** Each change is built from what the rig is when its turn comes, so none takes back the one before it. */
export function useRigSide({ id }: BoardNode, facing: Facing) {
  const { apply, save } = useBlueprint();
  const where = { nodeId: id, ...(facing !== "side" && { facing }) };
  const rigOf = ({ board }: Design) => byId(board).get(id)?.rig;
  const setRig =
    (change: (rig: Rig) => Rig) =>
    (design: Design): Edit | Failure => {
      const rig = rigOf(design);
      if (!rig) return fail("it was removed meanwhile");
      return { type: "rig.set", nodeId: id, rig: withFacing(rig, facing, change(rigFor(rig, facing))) };
    };
  const setMove =
    (name: string, change: (anim: RigAnim) => RigAnim) =>
    (design: Design): Edit | Failure => {
      const rig = rigOf(design);
      const anim = rig && rigFor(rig, facing).anims.find((one) => one.name === name);
      return anim ? { type: "rig.anim", ...where, anim: change(anim) } : fail("it was removed meanwhile");
    };
  return {
    changeRig: (change: (rig: Rig) => Rig) => apply(setRig(change)),
    changeMove: (name: string, change: (anim: RigAnim) => RigAnim) => apply(setMove(name, change)),
    addMove: (anim: RigAnim) => apply({ type: "rig.anim", ...where, anim }),
    removeMove: (name: string) => apply({ type: "rig.anim.remove", ...where, name }),
    /** For a field's `onSave`. */
    saveRig: (change: (rig: Rig) => Rig) => save(setRig(change)),
    saveMove: (name: string, change: (anim: RigAnim) => RigAnim) => save(setMove(name, change)),
  };
}

const SETTLE_MS = 250;

/** How closely the rig at rest covers the object's picture, from 0 to 1; nothing until that is known. */
export function useRigMatch(
  { id, rig, image }: BoardNode,
  drawn: boolean,
  facing: Facing = "side",
): number | undefined {
  const { id: gameId } = useBlueprint();
  const stored = rig && rigFor(rig, facing).match;
  const shape = rigShape(rig);
  const inputs = `${facing} ${image?.id} ${shape}`;
  const [measured, setMeasured] = useState<{ inputs: string; match: number }>();
  const canMeasure = drawn && image !== undefined;
  useEffect(() => {
    if (!canMeasure) return;
    let isGone = false;
    const timer = setTimeout(async () => {
      // Where it can't be measured, the last fit's figure stays.
      const match = await measure(gameId, id, facing).catch(() => null);
      if (!isGone && match !== null) setMeasured({ inputs, match });
    }, SETTLE_MS);
    return () => {
      isGone = true;
      clearTimeout(timer);
    };
  }, [gameId, id, facing, inputs, canMeasure]);
  return measured?.inputs === inputs ? measured.match : stored;
}

async function measure(gameId: string, id: string, facing: Facing): Promise<number | null> {
  return plumora.project.rigMatch(gameId, id, facing);
}

/** Fits the rig to the object's picture, for nothing. Gives the reason when that fails, or when it isn't `only` any more. */
export async function refit(gameId: string, id: string, plan?: BodyPlan, only?: Rig): Promise<string | undefined> {
  try {
    const [outcome] = await plumora.project.refitRig(gameId, id, plan, only && frozenHash(only));
    return outcome && !outcome.ok ? outcome.error || "It couldn't be fitted." : undefined;
  } catch (error) {
    return plainError(error);
  }
}

/** Makes an object's rig another body, once the user has agreed to what that loses. */
export function usePlanSwitch({ id }: BoardNode): (plan: BodyPlan) => Promise<void> {
  const { id: gameId, latest, applyPlan } = useBlueprint();
  const style = useBlueprintState(({ project }) => project.design.style);
  return async (plan) => {
    const object = byId(latest().board).get(id);
    if (!object) return;
    const { label } = RIG_PLANS[plan];
    const askOf = (live: BoardNode) => {
      const lines = live.rig ? planSwitchLines(live.rig, plan, displayHeight(style, live)) : [];
      if (lines.length === 0) return undefined;
      return {
        title: `Switch ${live.name} to ${label}?`,
        lines,
        note: "Drawn parts are kept: switching back brings them back. You can undo this.",
        confirm: `Switch to ${label}`,
      };
    };
    const { parts = [], spare = [] } = object.rig ?? {};
    // Pictures of an earlier body are fitted as well: the new one may use them again.
    const hasDrawnParts = spare.length > 0 || parts.some(({ image, of }) => image && of === undefined);
    if (!object.image || !hasDrawnParts) {
      const planned: EditPlan = (design) => {
        const live = byId(design.board).get(id);
        if (!live) return { error: `${object.name} is gone` };
        const ask = askOf(live);
        return { edits: [planEdit(live, plan, displayHeight(design.style, live))], ...(ask && { ask }) };
      };
      await applyPlan(planned);
      return;
    }
    // An AI can add a move while the question is open, or while the rig is fitted: then it is asked about, too.
    for (let agreed = ""; ; ) {
      const live = byId(latest().board).get(id);
      if (!live) return;
      const ask = askOf(live);
      const lost = ask?.lines.join("\n") ?? "";
      if (ask && lost !== agreed) {
        if (!(await confirm(ask))) return;
        agreed = lost;
        continue;
      }
      const problem = await refit(gameId, id, plan, live.rig);
      if (problem && byId(latest().board).get(id)?.rig !== live.rig) continue;
      if (problem) say(problem, "warn");
      return;
    }
  };
}
