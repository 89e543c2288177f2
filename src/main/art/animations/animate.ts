/** Has an object's animations made, each view the way that the object animates. */
import type { Outcome } from "../../../shared/art.ts";
import type { Done } from "../../../shared/bridge.ts";
import { animatesBy, isRigged } from "../../../shared/brief/animation-methods.ts";
import type { Design } from "../../../shared/design/design.ts";
import { byId } from "../../../shared/design/lookup.ts";
import { formatOf, isDirectional } from "../../../shared/design/node-facts.ts";
import { isOwnMove } from "../../../shared/design/records/animation.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { type Edit, fail } from "../../../shared/edits/edit.ts";
import { hasFrames, type LibraryMove, moveFor } from "../../../shared/moves/library.ts";
import { facingsOf, guidedAnimation, missingFacings } from "../../../shared/planning/estimate.ts";
import { cuttable } from "../../../shared/planning/stages.ts";
import { loadOwnMoves, motionsDir } from "../motions/motion-library.ts";
import { generateObjectImages } from "../objects/object-pictures.ts";
import { generateRig } from "../rigs/rig-parts.ts";
import { type ArtHost, REMOVED_BEFORE } from "../road/art-host.ts";
import { batch, makePaid, type Run } from "../road/claims.ts";
import type { View } from "./cut-clips.ts";
import { drawAnimation } from "./drawn.ts";
import { generateVideoAnimations, keyOf } from "./filmed.ts";
import { generateGuidedAnimations } from "./guided.ts";

type AnimateOptions = {
  /** Only what has no frames yet, also of the animations that are named. */
  missingOnly?: boolean;
  /** Fails where the object has no picture that can be animated, instead of having it drawn first. */
  noConcept?: boolean;
};

/** Makes animations of an object: those named, or all that miss frames. One answer for each view, in order. */
export async function generateAnimations(
  host: ArtHost,
  objectId: string,
  ids?: readonly string[],
  { missingOnly = false, noConcept = false }: AnimateOptions = {},
): Promise<Outcome[]> {
  const first = byId(host.design.board).get(objectId);
  if (!first) return [{ id: objectId, ...REMOVED_BEFORE }];
  if (isRigged(host.design, first)) return isWholeRig(first) ? [] : generateRig(host, objectId, { noConcept });

  const every = ids !== undefined && !missingOnly;
  const viewsOf = (design: Design, object: BoardNode) =>
    object.animations.flatMap((animation) => {
      if (ids && !ids.includes(animation.id)) return [];
      const facings = every ? facingsOf(design, object) : missingFacings(design, object, animation);
      return facings.map((facing): View => ({ animation: animation.id, facing }));
    });
  let views = viewsOf(host.design, first);
  if (views.length === 0) return [];
  const asked = (design: Design) => {
    const object = byId(design.board).get(objectId);
    if (!object) return REMOVED_BEFORE;
    if (formatOf(object) !== "sprite") return fail("only sprites can be animated");
    const uncut = noConcept ? cuttable(design, object) : null;
    if (uncut !== null) return fail(uncut);
    views = viewsOf(design, object);
    return views.map((view) => ({ key: keyOf(objectId, view) }));
  };
  const made = await makePaid(host, { busy: "already generating", asked }, async (free, run) => {
    const mine = views.filter((view) => free.has(keyOf(objectId, view)));
    const why = mine.length > 0 ? await drawFirst(host, objectId) : null;
    if (why !== null) return fail(`the sprite couldn't be made: ${why}`);
    if (every) await keepFrames(host, objectId, new Set(mine.map(({ animation }) => animation)));
    const done = await makeViews(host, objectId, mine, run);
    return new Map(mine.map((view, i) => [keyOf(objectId, view), done[i] ?? REMOVED_BEFORE]));
  });
  if ("error" in made) return [...new Set(views.map(({ animation }) => animation))].map((id) => ({ id, ...made }));
  return views.map((view) => ({ id: view.animation, ...(made.get(keyOf(objectId, view)) ?? REMOVED_BEFORE) }));
}

function isWholeRig({ rig }: BoardNode): boolean {
  return rig !== undefined && rig.parts.length > 0 && rig.parts.every((part) => part.image || part.of);
}

/** Draws the object's picture where it has none that can be animated, and says why there still is none. */
async function drawFirst(host: ArtHost, objectId: string): Promise<string | null> {
  const before = byId(host.design.board).get(objectId);
  if (before && cuttable(host.design, before) === null) return null;
  const [drawn] = await generateObjectImages(host, [objectId]);
  const { design } = host;
  const object = byId(design.board).get(objectId);
  if (drawn?.ok && object && cuttable(design, object) === null) return null;
  if (drawn && !drawn.ok) return drawn.error;
  return object && isDirectional(design.style, object)
    ? "its image isn't a sheet with three separate views"
    : "its image has no plain background to cut the sprite from";
}

/** What is made anew can be gone back to. */
async function keepFrames(host: ArtHost, nodeId: string, ids: ReadonlySet<string>): Promise<void> {
  const all = byId(host.design.board).get(nodeId)?.animations ?? [];
  const made = all.filter(({ id, sheet, side, up }) => ids.has(id) && (sheet || side || up));
  const edits = made.map(({ id }): Edit => ({ type: "animation.keep", nodeId, id }));
  if (edits.length > 0) await host.edit({ type: "batch", edits });
}

function makeViews(host: ArtHost, objectId: string, views: readonly View[], run: Run): Promise<Done[]> {
  const { design } = host;
  const object = byId(design.board).get(objectId);
  if (!object) return Promise.resolve(views.map(() => REMOVED_BEFORE));
  if (animatesBy(design, object) === "video") return animateByVideo(host, object, views, run);
  return batch(views, (view) => {
    const key = keyOf(objectId, view);
    return run({ keys: [key], run: () => drawAnimation(host, objectId, view, key) });
  });
}

/** People follow moves wherever there is one for an animation. All else is filmed as its words say. */
async function animateByVideo(host: ArtHost, object: BoardNode, views: readonly View[], run: Run): Promise<Done[]> {
  if (!guidedAnimation(object)) return generateVideoAnimations(host, object.id, views, run);
  const animations = byId(object.animations);
  const named = views.flatMap(({ animation }) => animations.get(animation)?.move ?? []);
  await loadOwnMoves(named.filter(isOwnMove));

  const done = new Map<View, Done>();
  const guided: { view: View; move: LibraryMove }[] = [];
  const rest: View[] = [];
  for (const view of views) {
    const animation = animations.get(view.animation);
    const move = animation && moveFor(animation);
    if (isOwnMove(animation?.move) && !(move && hasFrames(move))) done.set(view, ownMoveMissing());
    else if (move) guided.push({ view, move });
    else rest.push(view);
  }
  const [followed, filmed] = await Promise.all([
    generateGuidedAnimations(host, object.id, guided, run),
    generateVideoAnimations(host, object.id, rest, run),
  ]);
  for (const [i, { view }] of guided.entries()) done.set(view, followed[i] ?? REMOVED_BEFORE);
  for (const [i, view] of rest.entries()) done.set(view, filmed[i] ?? REMOVED_BEFORE);
  return views.map((view) => done.get(view) ?? REMOVED_BEFORE);
}

function ownMoveMissing() {
  return fail(
    `its move is from your own motion library, which Plumora can't reach: it looks in ${motionsDir()} and in your account's motion library (sign in, and check you're online)`,
  );
}
