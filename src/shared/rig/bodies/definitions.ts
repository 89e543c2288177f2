/** The body kinds with what builds them. */
import type { RigPlan } from "../../design/records/rig-part.ts";
import { buildBiped } from "./biped.ts";
import { buildCloaked } from "./cloaked.ts";
import { buildBrute, buildCrawler, buildFlyer, buildQuadruped, buildSolid } from "./creatures.ts";
import type { Builder } from "./fit-measures.ts";
import { buildPiece, frontBack } from "./front-back.ts";
import { type BodyPlan, type PlanPart, type PlanParts, planData, type ViewFacing, viewData } from "./plans.ts";

export type PlanView = PlanParts & {
  build: Builder;
  /** The whole picture is its one part. */
  piece?: true;
};

export type PlanDef = PlanParts & {
  plan: BodyPlan;
  label: string;
  about: string;
  build: Builder;
  views?: Record<ViewFacing, PlanView>;
};

const BUILDERS: Readonly<Record<BodyPlan, Builder>> = {
  biped: buildBiped,
  cloaked: buildCloaked,
  brute: buildBrute,
  crawler: buildCrawler,
  flyer: buildFlyer,
  quadruped: buildQuadruped,
  solid: buildSolid,
};

function definitionOf(plan: BodyPlan): PlanDef {
  const [down, up] = [viewData(plan, "down"), viewData(plan, "up")];
  const views = down && up && { down: { ...down, build: frontBack("down") }, up: { ...up, build: frontBack("up") } };
  return { plan, ...planData(plan), build: BUILDERS[plan], ...(views && { views }) };
}

/** In the order in which they are offered. */
export const RIG_PLANS: Readonly<Record<BodyPlan, PlanDef>> = Object.freeze({
  biped: definitionOf("biped"),
  cloaked: definitionOf("cloaked"),
  brute: definitionOf("brute"),
  crawler: definitionOf("crawler"),
  flyer: definitionOf("flyer"),
  quadruped: definitionOf("quadruped"),
  solid: definitionOf("solid"),
});

/** The front or the back of every body that isn't built in parts from there. */
export const PIECE_VIEW: PlanView = {
  main: "body",
  piece: true,
  parts: [{ name: "body", role: "body", share: 1, aspect: 0.5, z: 0, seen: true, draw: () => "" }],
  build: buildPiece,
};

/** Nothing for parts that are listed by hand. */
export function planDef(plan: RigPlan): PlanDef | undefined {
  return plan === "custom" ? undefined : RIG_PLANS[plan];
}

export function viewDef(plan: RigPlan, facing: ViewFacing): PlanView {
  return planDef(plan)?.views?.[facing] ?? PIECE_VIEW;
}

/** The parts that need a picture of their own. */
export function drawnParts(plan: RigPlan): PlanPart[] {
  return (planDef(plan)?.parts ?? []).filter(({ of }) => of === undefined);
}

export function drawnViewParts(plan: RigPlan, facing: ViewFacing): PlanPart[] {
  const view = viewDef(plan, facing);
  return view.piece ? [] : view.parts.filter(({ of }) => of === undefined);
}
