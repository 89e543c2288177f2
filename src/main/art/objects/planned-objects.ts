/** Objects that the user's own AI plans: all that a game still needs, or what a painted place of it is built from. */
import type { BoardNode } from "../../../shared/design/records/node.ts";
import type { LoreEntry } from "../../../shared/design/records/story.ts";
import { type Edit, type Failure, fail } from "../../../shared/edits/edit.ts";
import { jobKey } from "../../../shared/planning/generating.ts";
import { NO_AI } from "../../engines/jobs.ts";
import { inPlainWords } from "../../games/files.ts";
import { type ObjectPlan, planToNodes } from "../../models/object-plan.ts";
import { type PlannedObjects, planObjects, planPlace, type TextModel } from "../../models/planner.ts";
import type { ArtHost } from "../road/art-host.ts";
import { makeOne } from "../road/claims.ts";

/** The names of the objects that were added. */
export type Added = { ok: true; added: string[] } | Failure;

const BUSY = fail("already breaking the game down");

/** A place's picture shows more of what it is built from when it is larger. */
const PLACE_SIDE = 1536;

/** Adds every object that the game needs and doesn't have. */
export async function breakDownObjects(host: ArtHost): Promise<Added> {
  const { concept, mechanics } = host.design;
  if (host.session.refusal !== null) return fail(host.session.refusal);
  if (!host.session.workshop.textModel()) return fail(NO_AI);
  const isTold = concept.some(({ body }) => body.trim()) || mechanics.length > 0;
  if (!isTold) return fail("the concept and mechanics are empty: write them first");
  return makeOne<Added>(host, jobKey.objectPlan, BUSY, () =>
    addPlanned(host, (model) => planObjects({ model, design: host.design })),
  );
}

/** Adds what a place of the story is built from, as its concept art shows it. */
export async function addObjectsOfPlace(
  host: ArtHost,
  place: LoreEntry,
  from: NonNullable<BoardNode["from"]> & { image: { id: string } },
): Promise<Added> {
  const plan = async (model: TextModel) => {
    const image = await host.referenceUrl(await host.readOrThrow(from.image.id), PLACE_SIDE);
    return planPlace({ model, image, design: host.design, place });
  };
  return addPlanned(host, plan, { from });
}

async function addPlanned(
  host: ArtHost,
  plan: (model: TextModel) => Promise<PlannedObjects>,
  fields: Partial<BoardNode> = {},
): Promise<Added> {
  try {
    const model = host.session.workshop.textModel();
    if (!model) return fail(NO_AI);
    const { costUsd, ...planned } = await plan(model);
    host.session.addCost(costUsd);
    return await addObjects(host, planned, fields);
  } catch (error) {
    return fail(inPlainWords(error));
  }
}

/** All as one change. When one of them can't be added, the others still are. */
async function addObjects(host: ArtHost, plan: ObjectPlan, fields: Partial<BoardNode>): Promise<Added> {
  const nodes = planToNodes(plan, host.design).map((node) => ({ ...node, ...fields }));
  const names = nodes.map(({ name }) => name);
  if (nodes.length === 0) return { ok: true, added: [] };
  const edits = nodes.map((node): Edit => ({ type: "node.add", node }));
  const result = await host.edit({ type: "batch", edits });
  if (result.ok) return { ok: true, added: names };
  const added: string[] = [];
  for (const [at, edit] of edits.entries()) if ((await host.edit(edit)).ok) added.push(names[at] as string);
  return added.length > 0 ? { ok: true, added } : result;
}
