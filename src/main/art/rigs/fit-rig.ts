/** Rigs fitted to the pictures that are there: the object's own, and those of its parts. Nothing is drawn here. */
import type { Outcome } from "../../../shared/art.ts";
import type { Design } from "../../../shared/design/design.ts";
import { byId } from "../../../shared/design/lookup.ts";
import { isDirectional } from "../../../shared/design/node-facts.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import type { Facing } from "../../../shared/design/records/primitives.ts";
import { Rig, type RigView } from "../../../shared/design/records/rig.ts";
import type { RigPartImage, RigPlan } from "../../../shared/design/records/rig-part.ts";
import { type Edit, type Failure, fail } from "../../../shared/edits/edit.ts";
import { frozenHash } from "../../../shared/entities/canonical.ts";
import { drawnViewParts, viewDef } from "../../../shared/rig/bodies/definitions.ts";
import { fitRig, fitRigView, resizedSide } from "../../../shared/rig/bodies/fit.ts";
import type { ViewFacing } from "../../../shared/rig/bodies/plans.ts";
import { type SeenFrom, untouched } from "../../../shared/rig/bodies/untouched.ts";
import { withRoleClips } from "../../../shared/rig/role-clips.ts";
import { rigFor } from "../../../shared/rig/views.ts";
import { displayHeight } from "../../../shared/scale/sizes.ts";
import { inPlainWords } from "../../games/files.ts";
import { cutFigure } from "../objects/prepare-object.ts";
import { type ArtHost, pngSize } from "../road/art-host.ts";

/** What the parts are called in the words that tell how each is drawn. */
export const SUBJECT = "the character";

/** Parts that have just been drawn, by name. */
type Fresh = ReadonlyMap<string, RigPartImage>;
const NOTHING_FRESH: Fresh = new Map();

/** The pictures of parts, by name, and the sheet that each was drawn on. */
type Drawn = { files: Record<string, Uint8Array>; sheets: Map<string, string> };

/** Those that can be read. A part's own picture counts more than a spare one of its name. */
async function drawnParts(
  host: ArtHost,
  { parts, spare = [] }: Pick<Rig, "parts" | "spare">,
  fresh: Fresh,
): Promise<Drawn> {
  const own = parts.flatMap(({ name, of, image }) => (image && of === undefined ? [{ name, image }] : []));
  const pictures = new Map([...spare, ...own].map(({ name, image }) => [name, image]));
  for (const [name, image] of fresh) pictures.set(name, image);
  const drawn: Drawn = { files: {}, sheets: new Map() };
  for (const [name, { id, sheet, createdAt }] of pictures) {
    const png = await host.readImage(id);
    if (!png) continue;
    drawn.files[name] = png;
    drawn.sheets.set(name, sheet ?? `drawn ${createdAt}`);
  }
  return drawn;
}

export type Views = Record<Facing, Uint8Array>;

/** An object seen from above is drawn from three sides. Null when it isn't, or when one of them is missing. */
export async function viewImages(host: ArtHost, design: Design, object: BoardNode): Promise<Views | null> {
  const { image } = object;
  if (!image?.views || !isDirectional(design.style, object)) return null;
  const [down, side, up] = await Promise.all(
    (["cut", "side", "up"] as const).map((variant) => host.readImage(image.id, variant)),
  );
  return down && side && up ? { down, side, up } : null;
}

/** The whole figure as it was drawn, without its backdrop; null while there is none. */
async function figureOf(host: ArtHost, object: BoardNode): Promise<Uint8Array | null> {
  return object.image?.sprite ? ((await cutFigure(host, object, object.image))?.thumb ?? null) : null;
}

type Fitting = {
  plan: RigPlan;
  /** Takes the plan's animations in place of the rig's own. */
  planAnimations?: boolean;
  /** What was drawn anew, from each side. Then everything else stays as the user has set it up. */
  fresh?: Partial<Record<Facing, Fresh>>;
};

/** The object's rig, fitted to what its pictures show. */
export async function fittedRig(
  host: ArtHost,
  design: Design,
  object: BoardNode,
  { plan, planAnimations = false, fresh }: Fitting,
): Promise<Rig> {
  const before = object.rig;
  const same = before?.plan === plan ? before : undefined;
  const height = displayHeight(design.style, object);
  const heightBefore = before?.height ?? height;
  const scale = height / heightBefore;
  const views = await viewImages(host, design, object);
  const base = views?.side ?? (await figureOf(host, object));
  const sideFresh = fresh?.side ?? NOTHING_FRESH;
  const drawn = await drawnParts(host, before ?? { parts: [] }, sideFresh);
  const was = { plan, height: heightBefore, scale };
  const keep = <Side extends RigView>(
    fitted: Side,
    old: RigView | undefined,
    drawnAnew: Fresh,
    from?: SeenFrom,
  ): Side => {
    if (!old || planAnimations) return fitted;
    const own = ownOf(old, fitted, was, from);
    return fresh ? withSetUp(fitted, own, scale !== 1, drawnAnew) : withMoves(fitted, own);
  };

  let rig: Rig;
  if (plan === "custom") {
    const own = before ?? Rig.parse({ plan, height });
    rig = own.anims.length > 0 ? own : withRoleClips(own, own.height ?? height);
  } else {
    const request = { plan, facing: "side", height, sheets: drawn.sheets } as const;
    const { measures, placements, sizes } = await host.pictures.run("placeParts", base, drawn.files, request);
    rig = keep(fitRig(plan, height, measures, before, SUBJECT, placements, sizes), same, sideFresh);
  }
  rig = withPictures(rig, sideFresh);
  const { match: _, ...fitted } = rig;
  const match = base && (await host.pictures.run("restPoseMatch", rig, drawn.files, base));
  rig = { ...fitted, ...(match !== null && { match }) };
  if (!views) return rig;

  const view = async (facing: ViewFacing): Promise<RigView> => {
    const old = same?.views?.[facing];
    const from = same && { facing, side: same };
    const isDrawn = old !== undefined && drawnFrom(plan, facing, old);
    const drawnAnew = fresh?.[facing] ?? NOTHING_FRESH;
    const parts = await drawnParts(host, { parts: isDrawn ? old.parts : [] }, drawnAnew);
    const isPiece = viewDef(plan, facing).piece === true || Object.keys(parts.files).length === 0;
    if (isPiece) return fittedPiece(host, { facing, height, picture: views[facing], side: rig, old, was, from });
    const sheets = { plan, facing, height, sheets: parts.sheets };
    const placed = await host.pictures.run("placeParts", views[facing], parts.files, sheets);
    const { measures, placements, sizes } = placed;
    const own = isDrawn ? old : undefined;
    const stock = fitRigView(plan, facing, height, measures, own, SUBJECT, placements, rig, sizes);
    const made = withPictures(keep(stock, own, drawnAnew, from), drawnAnew);
    const posed = { plan, height, ...made };
    return { ...made, match: await host.pictures.run("restPoseMatch", posed, parts.files, views[facing]) };
  };
  return { ...rig, views: { down: await view("down"), up: await view("up") } };
}

type Piece = {
  facing: ViewFacing;
  height: number;
  picture: Uint8Array;
  side: Rig;
  old: RigView | undefined;
  was: Was;
  from: SeenFrom | undefined;
};

/** A view of which no parts are drawn is the object's own picture from there, moved as a whole. */
async function fittedPiece(host: ArtHost, piece: Piece): Promise<RigView> {
  const { facing, height, picture, side, old, was, from } = piece;
  const { measures, placements } = await host.pictures.run("placePiece", picture, height);
  const [only, ...others] = old?.parts ?? [];
  const kept = only?.name === "body" && others.length === 0 ? old : undefined;
  const size = pngSize(picture) ?? { w: 1, h: 1 };
  const before = kept?.parts[0]?.image;
  const image: RigPartImage =
    before && before.width === size.w && before.height === size.h
      ? before
      : {
          id: await host.storeImage(picture),
          width: size.w,
          height: size.h,
          box: measures.get("body")?.box,
          createdAt: new Date().toISOString(),
        };
  const view = fitRigView("solid", facing, height, measures, kept, SUBJECT, placements, side);
  const made: RigView = {
    ...view,
    parts: view.parts.map((part) => ({ ...part, image })),
    ...(kept && kept.anims.length > 0 && { anims: ownOf(kept, view, { ...was, plan: "solid" }, from).anims }),
  };
  const posed: Rig = { plan: "solid", height, ...made };
  return { ...made, match: await host.pictures.run("restPoseMatch", posed, { body: picture }, picture) };
}

/** Whether the view has pictures of the parts that the plan draws from there. */
function drawnFrom(plan: RigPlan, facing: ViewFacing, { parts }: RigView): boolean {
  const names = new Set(drawnViewParts(plan, facing).map(({ name }) => name));
  return parts.some(({ name, image }) => image !== undefined && names.has(name));
}

function withPictures<Side extends RigView>(side: Side, fresh: Fresh): Side {
  const parts = side.parts.map((part) => {
    const image = part.of === undefined ? fresh.get(part.name) : undefined;
    return image ? { ...part, image } : part;
  });
  return { ...side, parts };
}

/** What a rig was before it was fitted, and how much larger it is now. */
type Was = { plan: RigPlan; height: number; scale: number };

/** An earlier side in today's size. What nobody has changed in it is the plan's for the body as it is fitted now. */
function ownOf(old: RigView, fitted: RigView, { plan, height, scale }: Was, from?: SeenFrom): RigView {
  const plans = untouched({ plan, ...old }, height, from);
  const given = new Set(old.anims.filter(plans.isMove).map(({ name }) => name));
  const own = scale === 1 ? old : resizedSide({ plan, ...old }, scale);
  return {
    ...own,
    anims: own.anims.map((one) => (given.has(one.name) && fitted.anims.find(({ name }) => name === one.name)) || one),
    ...(plans.motion && { motion: fitted.motion }),
    ...(plans.sockets && { sockets: fitted.sockets }),
  };
}

/** Keeps the animations, with the parts that the user has added to the plan's: the animations may move them. */
function withMoves<Side extends RigView>(fitted: Side, own: RigView): Side {
  const names = new Set(fitted.parts.map(({ name }) => name));
  const added = own.parts.filter(({ name }) => !names.has(name));
  const { spare } = fitted as Partial<Rig>;
  const unused = spare?.filter(({ name }) => !added.some((part) => part.name === name));
  return {
    ...fitted,
    parts: [...fitted.parts, ...added],
    ...(own.anims.length > 0 && { anims: own.anims }),
    ...(unused && { spare: unused }),
  };
}

/** Keeps all that was set up. Only what was drawn anew is placed anew, too; in another size everything is. */
function withSetUp<Side extends RigView>(fitted: Side, own: RigView, isResized: boolean, fresh: Fresh): Side {
  const kept = withMoves(fitted, own);
  const parts = kept.parts.map((part) => {
    const before = own.parts.find(({ name }) => name === part.name);
    if (isResized || !before || fresh.has(part.of ?? part.name)) return part;
    return { ...before, ...(part.image && { image: part.image }) };
  });
  return { ...kept, parts, motion: own.motion, sockets: own.sockets };
}

/** The rig is to be fitted to something else by now. */
export const STALE = fail("stale");

/** Puts a rig that was fitted to `object` in its place, unless the object has changed since. */
export function rigEdit(fittedTo: { design: Design; object: BoardNode }, live: Design, rig: Rig): Edit | Failure {
  const { design, object } = fittedTo;
  const now = byId(live.board).get(object.id);
  if (!now) return fail("no such object");
  const isSame =
    now.rig === object.rig &&
    now.image === object.image &&
    displayHeight(live.style, now) === displayHeight(design.style, object);
  return isSame ? { type: "rig.set", nodeId: object.id, rig } : STALE;
}

type Refitting = {
  plan?: RigPlan;
  planAnimations?: boolean;
  /** The hash of the rig that the user agreed to change: what it has got since, they were never asked about. */
  only?: string;
};

/** Fits a rig again from the parts that are drawn, to another plan, another size or another picture. */
export async function refitRig(
  host: ArtHost,
  objectId: string,
  { plan: asked, planAnimations, only }: Refitting = {},
): Promise<Outcome[]> {
  const failed = (error: string): Outcome[] => [{ id: objectId, ok: false, error }];
  if (host.session.refusal !== null) return failed(host.session.refusal);
  try {
    for (;;) {
      const { design } = host;
      const object = byId(design.board).get(objectId);
      if (!object) return failed("no such object");
      if (!object.rig) return failed("it has no rig yet (generate_rig draws one)");
      const isOther = only !== undefined && frozenHash(object.rig) !== only;
      if (isOther) return failed("its rig has changed meanwhile; try again");
      const plan = asked ?? object.rig.plan;
      if (plan === "custom") return failed("a custom rig is placed by hand (set_rig)");
      const rig = await fittedRig(host, design, object, { plan, planAnimations });
      const result = await host.edit((live) => rigEdit({ design, object }, live, rig));
      if (result === STALE) continue;
      return result.ok ? [{ id: objectId, ok: true }] : failed(result.error);
    }
  } catch (error) {
    return failed(inPlainWords(error));
  }
}

/** How closely the rig at rest covers the object's picture, from 0 to 1; null when there is nothing to compare. */
export async function rigMatch(host: ArtHost, objectId: string, facing: Facing = "side"): Promise<number | null> {
  const { design } = host;
  const object = byId(design.board).get(objectId);
  if (!object?.rig || !object.image?.sprite) return null;
  const rig = rigFor(object.rig, facing);
  const { files } = await drawnParts(host, { parts: rig.parts }, NOTHING_FRESH);
  const views = await viewImages(host, design, object);
  const base = views?.[facing] ?? (await figureOf(host, object));
  return base && Object.keys(files).length > 0 ? host.pictures.run("restPoseMatch", rig, files, base) : null;
}
