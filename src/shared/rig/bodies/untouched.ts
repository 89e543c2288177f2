/** Tells what a body plan gave a rig from what somebody has made or changed. */
import { type Rig, RigAnim, type RigView } from "../../design/records/rig.ts";
import { channelsAt } from "../channels.ts";
import { planDef, viewDef } from "./definitions.ts";
import { fitRig, fitRigView, gaitOf, movesFor } from "./fit.ts";
import type { ViewFacing } from "./plans.ts";

type Side = RigView & Pick<Rig, "plan">;

/** The front or the back, which moves in step with its `side`. */
export type SeenFrom = { facing: ViewFacing; side: Pick<Rig, "anims"> };

type Untouched = { isMove(move: RigAnim): boolean; motion: boolean; sockets: boolean };

/** What is still the plan's: from when the rig was drawn, or from before that, when it was a stock figure. */
export function untouched(rig: Side, height: number, from?: SeenFrom): Untouched {
  const { plan } = rig;
  const definition = from ? viewDef(plan, from.facing) : planDef(plan);
  if (plan === "custom" || !definition) return { isMove: () => false, motion: false, sockets: false };
  const stock = from
    ? fitRigView(plan, from.facing, height, undefined, undefined, undefined, undefined, from.side)
    : fitRig(plan, height);
  const isIn = (plans: readonly RigAnim[], move: RigAnim) => {
    const one = plans.find(({ name }) => name === move.name);
    return (
      one !== undefined && (isAlmost(move, one) || isAlmost(looksOf(rig, move, height), looksOf(rig, one, height)))
    );
  };
  let fitted: RigAnim[] | undefined; // few need them
  return {
    isMove(move) {
      if (isIn(stock.anims, move)) return true;
      fitted ??= movesFor(definition, rig, height, gaitOf(from?.side));
      return isIn(fitted, move);
    },
    motion: isAlmost(rig.motion, stock.motion),
    sockets: isAlmost(rig.sockets, stock.sockets),
  };
}

const MOMENTS = 24;

/** What anyone sees of a move, lengths in heights of the rig: in another size the same move can have other keys. */
function looksOf(rig: Side, move: RigAnim, height: number) {
  const { keys: _, stride = 0, ...rest } = RigAnim.parse(move);
  const poses = Array.from({ length: MOMENTS + 1 }, (_, i) =>
    [...channelsAt(rig, move, (i * move.length) / MOMENTS).values()].map(({ x, y, ...turned }) => {
      return { ...turned, x: x / height, y: y / height };
    }),
  );
  return { ...rest, stride: stride / height, poses };
}

/** Whether two values are the same, but for what rounding does to numbers. */
function isAlmost(one: unknown, other: unknown): boolean {
  if (typeof one === "number" && typeof other === "number") return Math.abs(one - other) < 0.01;
  if (typeof one !== "object" || typeof other !== "object" || !one || !other) return one === other;
  const names = Object.keys(one);
  const values = (of: object, name: string) => (of as Record<string, unknown>)[name];
  return (
    names.length === Object.keys(other).length &&
    names.every((name) => isAlmost(values(one, name), values(other, name)))
  );
}
