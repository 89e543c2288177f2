/** The parts of a rig: drawn together on one sheet, cut apart, and put where they belong. */
import type { Outcome } from "../../../shared/art.ts";
import type { Design } from "../../../shared/design/design.ts";
import { newId } from "../../../shared/design/keys.ts";
import { byId } from "../../../shared/design/lookup.ts";
import { formatOf } from "../../../shared/design/node-facts.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import type { Facing } from "../../../shared/design/records/primitives.ts";
import type { RigPartImage, RigPlan } from "../../../shared/design/records/rig-part.ts";
import { fail } from "../../../shared/edits/edit.ts";
import { designFor, STYLE_REFERENCE_COUNT } from "../../../shared/look/look-in-use.ts";
import { jobKey } from "../../../shared/planning/generating.ts";
import { cuttable } from "../../../shared/planning/stages.ts";
import { drawnViewParts, planDef } from "../../../shared/rig/bodies/definitions.ts";
import { fitRig } from "../../../shared/rig/bodies/fit.ts";
import { guessPlan } from "../../../shared/rig/bodies/guess-plan.ts";
import type { PlanPart } from "../../../shared/rig/bodies/plans.ts";
import { displayHeight } from "../../../shared/scale/sizes.ts";
import {
  customPartsToDraw,
  type PartToDraw,
  planPartsToDraw,
  rigPartsPrompt,
  rigTurnaroundPrompt,
} from "../../prompts/sheets.ts";
import { sheetReference } from "../objects/concept-sheets.ts";
import { generateObjectImages } from "../objects/object-pictures.ts";
import { referenceImages } from "../objects/references.ts";
import { type ArtHost, pngSize, REMOVED_MEANWHILE } from "../road/art-host.ts";
import { type Asked, makeOnePaid } from "../road/claims.ts";
import { type Drawn, draw, storeDrawn } from "../road/drawing.ts";
import { isOutdone, OUTDONE, payForOne } from "../road/paid-jobs.ts";
import { type PaidJob, type Pipeline, spent } from "../road/receipts.ts";
import { fittedRig, rigEdit, STALE, SUBJECT, viewImages } from "./fit-rig.ts";

/**
 * Spread behind an id it makes a whole outcome; inside the paid job it is returned as it stands.
 */
const GONE = fail("no such object");
const NOT_APART = "the parts on the sheet couldn't be told apart; try again";

/** The parts of one side that a sheet was asked for. */
type Row = { facing: Facing; parts: { name: string; aspect: number; holding: boolean; id: string }[] };

/**
 * What finish needs beyond the drawing itself. Plan, picture and rows are fixed when the sheet is
 * asked for, so a later edit to the object can't change how its pieces are named.
 */
type Sheet = Drawn & {
  to: string;
  plan: RigPlan;
  /** The object's picture, which the parts were drawn from. */
  from: string;
  rows: Row[];
};

/**
 * Takes over once a sheet is drawn: the sheet is stored and cut into pieces, their colours are
 * matched to the object's picture, and the rig fitted with them goes into the design. The object
 * is looked up again after the slow steps, since it can be removed or edited during any of them.
 */
export const RIG_PARTS: Pipeline<Sheet> = {
  name: "rig parts",
  async finish(host, { to: id, plan, from, rows, ...drawn }, job) {
    const image = await storeDrawn(host, job, drawn);
    const pieces = await cutSheet(host, image.id, rows);
    if (!pieces) return spent(NOT_APART); // it would be the same at every try
    const asked = byId(host.design.board).get(id);
    if (!asked) return REMOVED_MEANWHILE;
    // Comes before the pieces are matched and stored, so an outdone sheet leaves no part images
    // behind.
    if (isOutdone(image, [asked.rig?.sheet], job.coming())) return OUTDONE;
    const views = await viewImages(host, host.design, asked);
    // Prefers the picture's cut form and falls back on the picture as stored. It also stands in as
    // the colour model for a facing that has no view of its own.
    const cut = (await host.readImage(from, "cut")) ?? (await host.readOrThrow(from));
    // One map for each facing, because the same part name may occur in more than one of them.
    const fresh: Record<Facing, Map<string, RigPartImage>> = { side: new Map(), down: new Map(), up: new Map() };
    for (const { facing, part, png } of pieces) {
      const matched = await host.pictures.run("matchColours", png, views?.[facing] ?? cut);
      fresh[facing].set(part.name, await storedPart(host, part.id, matched.png, image));
    }
    // Fitting takes time, and the design may change under it. rigEdit gets the state the rig was
    // fitted to beside the live one; on STALE the fit is repeated from the newest design, with the
    // same stored pieces, so nothing is drawn or cut again. Any other result ends the loop.
    for (;;) {
      const { design } = host;
      const object = byId(design.board).get(id);
      if (!object) return REMOVED_MEANWHILE;
      const fitted = await fittedRig(host, design, object, { plan, fresh });
      const { createdAt, model } = image;
      const rig = { ...fitted, sheet: { id: image.id, from, createdAt, ...(model !== undefined && { model }) } };
      const result = await host.edit((live) => rigEdit({ design, object }, live, rig));
      if (result === STALE) continue;
      return result.ok ? { ok: true } : result;
    }
  },
};

type Piece = { facing: Facing; part: Row["parts"][number]; png: Uint8Array };

/** The parts on a sheet. What the figure holds is often left out: then the others are taken without it. */
async function cutSheet(host: ArtHost, id: string, rows: readonly Row[]): Promise<Piece[] | null> {
  const png = await host.readOrThrow(id);
  // Rows keep their place here even when parts drop out, so facings still line up with the counts
  // below.
  const withoutItems = rows.map(({ facing, parts }) => ({ facing, parts: parts.filter(({ holding }) => !holding) }));
  const hasItems = rows.some(({ parts }) => parts.some(({ holding }) => holding));
  // The full set comes first. With a torso, a head and a held sword, three pieces are looked for,
  // then two; without held parts a second try would only repeat the first.
  for (const wanted of hasItems ? [rows, withoutItems] : [rows]) {
    const parts = wanted.flatMap((row) => row.parts.map((part) => ({ facing: row.facing, part })));
    const counts = wanted.map((row) => row.parts.length);
    const aspects = wanted.map((row) => row.parts.map(({ aspect }) => aspect));
    // Several facings are first looked for as rows, so 6, 4 and 4 parts give the counts [6, 4, 4].
    // If that fails, or there is one row, the pieces are sought as a single run, here of 14.
    const inRows = counts.length > 1 && (await host.pictures.run("preparePieces", png, { rows: counts, aspects }));
    const pieces = inRows || (await host.pictures.run("preparePieces", png, { rows: [parts.length] }));
    // Pieces and names are paired by position alone, so the order of rows and parts must stay the
    // one that the sheet was asked for in.
    if (pieces) return parts.map((one, at) => ({ ...one, png: (pieces[at] as { png: Uint8Array }).png }));
  }
  return null;
}

async function storedPart(
  host: ArtHost,
  id: string,
  png: Uint8Array,
  { id: sheet, createdAt, model }: Drawn["image"],
): Promise<RigPartImage> {
  // The id was chosen before the sheet was drawn, so finishing the same data again stores under
  // the same id and not a new one.
  await host.storeImage(png, id);
  const { box } = await host.pictures.run("measurePart", png);
  // A size that can't be read becomes 1 by 1, which keeps width and height above zero.
  const { w, h } = pngSize(png) ?? { w: 1, h: 1 };
  return { id, width: w, height: h, box, createdAt, ...(model !== undefined && { model }), sheet };
}

type RigOptions = {
  /**
   * When left out, the plan of the present rig counts, and failing that a guess from the object.
   */
  plan?: RigPlan;
  /** Doesn't draw the object's picture first when it has none that can be cut. */
  noConcept?: boolean;
};

/** Draws the parts that a rig lacks, or all of them when it has them all, and fits the rig to the object's picture. */
export async function generateRig(
  host: ArtHost,
  objectId: string,
  { plan: asked, noConcept = false }: RigOptions = {},
): Promise<Outcome[]> {
  if (!byId(host.design.board).has(objectId)) return [{ id: objectId, ...GONE }];
  // Checks run from the most basic to the plan itself. A picture that can't be cut is a refusal
  // only with noConcept; otherwise drawPictureFirst deals with it inside the paid job.
  const wanted = (design: Design) => {
    const object = byId(design.board).get(objectId);
    if (!object) return GONE;
    if (formatOf(object) !== "sprite") return fail("only sprites can be rigged");
    const notYet = cuttable(design, object);
    if (noConcept && notYet) return fail(notYet);
    return { key: jobKey.rig(objectId), ...whyNoRig(design, object, planFor(object, asked)) };
  };
  const made = await makeOnePaid(host, { busy: "already drawing its parts", asked: wanted }, async (key) => {
    const why = await drawPictureFirst(host, objectId);
    if (why !== null) return fail(`its image couldn't be made first: ${why}`);
    // Looked up again, since drawing the picture may have taken a while and has changed the
    // object's image.
    const object = byId(host.design.board).get(objectId);
    if (!object) return GONE;
    const plan = planFor(object, asked);
    // The word "custom" doesn't say which parts are meant, so their names go along with the plan
    // and the picture's id. For other plans this is false.
    const own = plan === "custom" && object.rig?.parts.map(({ name }) => name);
    return payForOne(host, RIG_PARTS, key, [plan, object.image?.id, own], (job) =>
      drawParts(host, job, objectId, asked),
    );
  });
  return [made.ok ? { id: objectId, ok: true } : { id: objectId, ...made }];
}

/**
 * The caller's wish beats the rig's plan, and that beats the guess: a biped asked to be a "flyer"
 * becomes one, and stays a biped when nothing is asked.
 */
function planFor(object: BoardNode, asked: RigPlan | undefined): RigPlan {
  return asked ?? object.rig?.plan ?? guessPlan(object);
}

/** What may speak against a rig before anything is paid for. */
function whyNoRig({ style }: Design, object: BoardNode, plan: RigPlan): Pick<Asked, "refusal" | "edit"> {
  const { rig, id } = object;
  // The edit is only handed back, not made here. It holds the plan fitted to the object's display
  // height without any measured parts, as none are drawn yet.
  if (plan !== "custom") {
    return { edit: { type: "rig.set", nodeId: id, rig: fitRig(plan, displayHeight(style, object), undefined, rig) } };
  }
  return { refusal: rig?.parts.length ? null : "a custom rig needs its parts listed first (set_rig)" };
}

/** Draws the object's picture where it has none that can be cut, and says why there still is none. */
async function drawPictureFirst(host: ArtHost, id: string): Promise<string | null> {
  // Reads the live design at each call, because the object differs before and after its picture is
  // drawn.
  const now = () => byId(host.design.board).get(id);
  const before = now();
  // A missing object also gives null; the caller's own lookup then reports that it is gone.
  if (!before || cuttable(host.design, before) === null) return null;
  const [outcome] = await generateObjectImages(host, [id]);
  const object = now();
  const reason = object && cuttable(host.design, object);
  if (outcome?.ok && object?.image?.sprite && !reason) return null;
  // The drawing's own error comes first, then what still keeps the picture from being cut. The
  // last text covers an object that vanished or has no sprite.
  return outcome && !outcome.ok ? outcome.error : (reason ?? "no sprite");
}

/**
 * Runs inside the paid job and throws where generateRig would return a failure. The checks stand
 * before the call to draw, so a sheet without parts is never asked for.
 */
async function drawParts(host: ArtHost, job: PaidJob, id: string, asked: RigPlan | undefined): Promise<Sheet> {
  const { design } = host;
  const object = byId(design.board).get(id);
  if (!object) throw new Error("no such object");
  if (!object.image) throw new Error("Draw the concept first");
  const plan = planFor(object, asked);
  // Having views decides two things together: whether three facings are drawn or just the side,
  // and which of the two prompts is used.
  const hasViews = (await viewImages(host, design, object)) !== null;
  const rows = rowsToDraw(design, object, plan, hasViews);
  const parts = rows.flatMap((row) => row.parts);
  if (parts.length === 0) throw new Error("the rig has no parts to draw");

  const own = await host.reference(object.image);
  const sheet = await sheetReference(host, object);
  const style = await referenceImages(host, STYLE_REFERENCE_COUNT, object);
  const attached = { sheet: sheet !== null, styleReferences: style.length > 0 };
  const seen = designFor(design, object);
  // Keeps the order of the rows in the prompt, which cutSheet relies on.
  const told = rows.map(({ facing, parts: wanted }): Row => {
    const planned = new Map(plannedParts(plan, facing).map((part) => [part.name, part]));
    return {
      facing,
      parts: wanted.map(({ name }) => {
        // A part the plan doesn't know, such as one the user listed for a custom rig, counts as
        // square and not held.
        const { aspect = 1, holding = false } = planned.get(name) ?? {};
        return { name, aspect, holding, id: newId("img_") };
      }),
    };
  });
  // Noted before drawing starts, as the object may have another picture by the time the sheet is
  // finished.
  const from = object.image.id;
  // Three parts or more get a wide sheet, one or two a square one.
  return draw(host, job, {
    prompt: hasViews
      ? rigTurnaroundPrompt(seen, object, rows, attached)
      : rigPartsPrompt(seen, object, parts, attached),
    references: [own, sheet, ...style].filter((url) => url !== null),
    aspectRatio: parts.length > 2 ? "16:9" : "1:1",
    dataOf: (drawn): Sheet => ({ ...drawn, to: id, plan, from, rows: told }),
  });
}

function plannedParts(plan: RigPlan, facing: Facing): readonly PlanPart[] {
  return facing === "side" ? (planDef(plan)?.parts ?? []) : drawnViewParts(plan, facing);
}

/** What is still undrawn, side by side; everything when nothing is, or all of it. */
function rowsToDraw(design: Design, object: BoardNode, plan: RigPlan, hasViews: boolean) {
  // A rig of another plan doesn't count: going from biped to flyer, every part is undrawn and so
  // the whole new body is asked for.
  const before = object.rig?.plan === plan ? object.rig : undefined;
  const rowOf = (facing: Facing): { facing: Facing; parts: PartToDraw[] } => {
    const parts =
      plan === "custom" && facing === "side"
        ? customPartsToDraw(design, object, object.rig?.parts ?? [])
        : planPartsToDraw(object, design, plannedParts(plan, facing), hasViews ? SUBJECT : undefined);
    return { facing, parts };
  };
  const isDrawn = (facing: Facing, name: string) => {
    const side = facing === "side" ? before : before?.views?.[facing];
    // Spare parts are looked at for the side only, and by name.
    const isSpare = facing === "side" && before?.spare?.some((spare) => spare.name === name);
    return isSpare || side?.parts.some((part) => part.name === name && part.image) === true;
  };
  const facings: readonly Facing[] = hasViews ? ["side", "down", "up"] : ["side"];
  const rows = facings.map(rowOf);
  const missing = rows.map(({ facing, parts }) => ({
    facing,
    parts: parts.filter(({ name }) => !isDrawn(facing, name)),
  }));
  const count = (of: typeof rows) => of.reduce((sum, { parts }) => sum + parts.length, 0);
  // With 14 parts of which 5 are missing, the 5 are drawn. With 0 or 14 missing it is the whole
  // 14, so asking again for a complete rig redraws it.
  const isPartly = count(missing) > 0 && count(missing) < count(rows);
  // Facings with nothing to draw drop out, so no row of the sheet is asked to hold zero parts.
  return (isPartly ? missing : rows).filter(({ parts }) => parts.length > 0);
}
