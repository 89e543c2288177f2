/**
 * Animations in which a figure follows moves: the account draws a guide that performs them, and a model has the object's
 * figure do the same. One clip shows several moves from all sides, and is kept for whoever asks for one of them later.
 */
import type { Done } from "../../../shared/bridge.ts";
import { newId } from "../../../shared/design/keys.ts";
import { byId } from "../../../shared/design/lookup.ts";
import type { Animation } from "../../../shared/design/records/animation.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { FACINGS, type Facing } from "../../../shared/design/records/primitives.ts";
import { fail } from "../../../shared/edits/edit.ts";
import { GUIDE_FPS, groupGuide, guideView } from "../../../shared/moves/guided.ts";
import type { LibraryMove } from "../../../shared/moves/library.ts";
import { inPlainWords } from "../../games/files.ts";
import { buildMeasures } from "../../imaging/measures/body-build.ts";
import { GUIDED_MODEL, generateGuidedClip, type OrderNote, tooOld } from "../../models/clips.ts";
import { NO_ART } from "../../models/sending.ts";
import { pixelOf } from "../objects/prepare-object.ts";
import { type ArtHost, REMOVED_BEFORE, REMOVED_MEANWHILE } from "../road/art-host.ts";
import type { Run } from "../road/claims.ts";
import { ASKED_NOW, type Coming, overtake, payFor } from "../road/paid-jobs.ts";
import { isOwnFault, type Made, type PaidJob, type Pipeline, spent } from "../road/receipts.ts";
import { attachFrames, type NewFrames, writeCut } from "./attach-frames.ts";
import { cutOf, cutParts, faultOf, NO_FIGURE, type View, type Wanted } from "./cut-clips.ts";
import { askedOf, figureOf, keyOf, NO_DECODER, orderedClip, pngAddress } from "./filmed.ts";
import {
  clipsOf,
  GuidePlan,
  type KeptClip,
  keepClip,
  keepRecord,
  keptClips,
  ownStates,
  readClip,
  refuseClip,
} from "./kept-clips.ts";

/**
 * Three hours, 10,800,000 ms, for the order as well as for fetching the clip in finish.
 */
const CLIP_LIMIT_MS = 3 * 3_600_000;
/**
 * One hour, used only when the clip is ordered.
 */
const ROOM_LIMIT_MS = 3_600_000;

/**
 * The outcome of a view that nothing else was said of. Its text also serves finish, which wraps it
 * as spent.
 */
const NOT_IN_CLIP = fail("the animation wasn't in a clip");

/** A view of an animation, the move that it follows, and the id that its frames will have. */
type GuidedView = View & { move: string; sheet: string };

/** Makes animations from moves, and says of each view what became of it. */
export async function generateGuidedAnimations(
  host: ArtHost,
  objectId: string,
  views: readonly { view: View; move: LibraryMove }[],
  run: Run,
): Promise<Done[]> {
  if (views.length === 0) return [];
  // Kept by the id of the frames, which is new for each view, so two requests for the same
  // animation and side don't overwrite each other.
  const done = new Map<string, Done>();
  // The frames' id is chosen before anything is paid for and is kept with the job, so a job that
  // is finished later still writes to the same id.
  const asked = views.map(({ view, move }): GuidedView => ({ ...view, move: move.name, sheet: newId("img_") }));
  /** Tells what became of some, and frees their keys. */
  const tell = async (some: readonly GuidedView[], outcomes: readonly Done[]) => {
    const each = some.map((view, i) =>
      run({ keys: [keyOf(objectId, view)], run: async () => outcomes[i] ?? NOT_IN_CLIP }).then((outcome) =>
        done.set(view.sheet, outcome),
      ),
    );
    await Promise.all(each);
  };
  try {
    if (!(await host.session.workshop.clips.canDecode())) return views.map(() => NO_DECODER);
    const figures = await figuresFor(host, objectId, asked);
    // Several views of one move share an entry. What is still in here after the kept clips have
    // been tried has to be paid for.
    const fresh = new Map(views.map(({ move }) => [move.name, move]));
    for (const { id, record, moves } of await usableClips(host, objectId, figures, asked, [...fresh.values()])) {
      const some = asked.filter(({ move }) => moves.includes(move));
      const cut = await cutKept(host, objectId, { id, record }, some);
      if (!cut) continue; // it is gone: they are made anew
      // The moves are struck off whatever the cutting gave: a view that failed is told so, and
      // isn't paid for in the same call.
      for (const move of moves) fresh.delete(move);
      await tell(some, cut);
    }
    // One clip is ordered for each group, and the groups go one after another.
    for (const moves of groupGuide([...fresh.values()])) {
      const some = asked.filter(({ move }) => moves.some(({ name }) => name === move));
      const isAsked = (keys: readonly string[]) => (view: View) => keys.includes(keyOf(objectId, view));
      // The job gets only those views whose keys payFor hands over, which may be fewer than were
      // asked for.
      const made = await payFor(host, GUIDED, likeOf(host, objectId, figures, some, moves), (job, keys) =>
        make(host, job, { objectId, figures, moves, views: some.filter(isAsked(keys)) }),
      );
      await tell(
        some,
        some.map((view) => made.get(keyOf(objectId, view)) ?? NOT_IN_CLIP),
      );
    }
  } catch (error) {
    // Views that were already told their outcome keep it; the error is told only for the rest.
    return asked.map(({ sheet }) => done.get(sheet) ?? fail(inPlainWords(error)));
  }
  return asked.map(({ sheet }) => done.get(sheet) ?? NOT_IN_CLIP);
}

/** What each view is to show, by its key. */
function likeOf(
  { design }: ArtHost,
  objectId: string,
  { base }: Figures,
  views: readonly GuidedView[],
  moves: readonly LibraryMove[],
): Record<string, unknown> {
  const animations = byId(byId(design.board).get(objectId)?.animations ?? []);
  const own = ownStates(moves);
  return Object.fromEntries(
    views.map((view) => {
      const animation = animations.get(view.animation);
      // The base picture, the move, its own state and the animation's wording: a change in one of
      // them makes it another request.
      return [keyOf(objectId, view), [base, view.move, own[view.move], ...(animation ? askedOf(animation) : [])]];
    }),
  );
}

/**
 * The facings and pictures run in parallel, and a facing's index is also its part of the clip.
 */
type Figures = { base: string; facings: Facing[]; pngs: Uint8Array[]; isPixelArt: boolean };

async function figuresFor(host: ArtHost, objectId: string, views: readonly View[]): Promise<Figures> {
  const object = byId(host.design.board).get(objectId);
  if (!object?.image) throw new Error(REMOVED_BEFORE.error);
  // Filtered from FACINGS rather than collected from the views, so the order is the same whatever
  // order the views came in.
  const facings = FACINGS.filter((facing) => views.some((view) => view.facing === facing));
  const pngs = await Promise.all(facings.map((facing) => figureOf(host, object, facing)));
  return { base: object.image.id, facings, pngs, isPixelArt: pixelOf(host, object) !== undefined };
}

/** The kept clips that these views can be cut from, each with the moves that are taken from it. */
async function usableClips(
  host: ArtHost,
  objectId: string,
  { base, facings }: Figures,
  views: readonly GuidedView[],
  moves: readonly LibraryMove[],
) {
  const animations = byId(byId(host.design.board).get(objectId)?.animations ?? []);
  const own = ownStates(moves);
  const clips = (await keptClips(host, base, facings)).map((clip) => ({ ...clip, moves: [] as string[] }));
  // Each move is looked up by itself and goes to the first clip that fits, so no move is taken
  // from two clips, while one clip may serve several.
  for (const { name } of moves) {
    const clip = clips.find(({ id, record }) => {
      // A move whose own state the record doesn't hold counts as unchanged. One that was recorded
      // with another state than it has now can't be used.
      const isAsNow = (record.own[name] ?? own[name]) === own[name];
      // Who asks again wants another take, and not the one that they had or that was no good.
      const isOld = ({ animation, facing }: View) => {
        const found = animations.get(animation);
        const isRefused = record.refused.some((view) => view.animation === animation && view.facing === facing);
        return isRefused || (found !== undefined && clipsOf(found).has(id));
      };
      const shows = record.plan.segments.some(({ move }) => move === name);
      // One view that had this clip before, or was refused by it, rules the clip out for the whole
      // move, so that all sides of the move come from the same clip.
      return shows && isAsNow && !views.some((view) => view.move === name && isOld(view));
    });
    clip?.moves.push(name);
  }
  return clips.filter((clip) => clip.moves.length > 0);
}

/**
 * Null means that the clip's file is gone, and the caller then has its moves made anew. Otherwise
 * there is one outcome for each view, in their order, even if the decoding failed.
 */
async function cutKept(
  host: ArtHost,
  objectId: string,
  clip: { id: string; record: KeptClip },
  views: readonly GuidedView[],
): Promise<Done[] | null> {
  const mp4 = await readClip(host, clip.id);
  if (!mp4) return null;
  try {
    // Decoded at the plan's own rate, because the segments of the plan are counted in frames of
    // that rate.
    const pngs = await host.session.workshop.clips.decode(mp4, clip.record.plan.fps);
    const createdAt = new Date().toISOString();
    const done = await cutGuided(host, { ...clip, pngs, object: objectId, createdAt, views });
    // A view that failed has no new frames, so its key isn't among those that are overtaken.
    const come = views.filter((_, i) => done[i]?.ok);
    await overtake(
      host,
      come.map((view) => keyOf(objectId, view)),
    );
    return done;
  } catch (error) {
    // With a refusal beside the session the record is left alone. Otherwise an error that is the
    // clip's own fault marks these views as refused, and usableClips passes the clip over next
    // time; for other errors no refusal is added.
    if (host.session.refusalBeside === null) {
      if (isOwnFault(error, clip.record))
        await refuseClip(host, clip.id, clip.record, views); // the next try is with another one
      else await keepRecord(host, clip.id, clip.record);
    }
    return views.map(() => fail(inPlainWords(error)));
  }
}

/**
 * What a paid job keeps for finish. The base, facings and own states go on into the clip's record,
 * the rest says whose frames are to be cut.
 */
type Guided = Pick<KeptClip, "base" | "facings" | "own"> & {
  object: string;
  views: GuidedView[];
  /** The clip's own id. */
  clip: string;
  createdAt: string;
};

type Making = { objectId: string; figures: Figures; moves: readonly LibraryMove[]; views: GuidedView[] };

/**
 * Prepares the pictures and the guide, keeps the job's data and orders the clip. Nothing is cut
 * here: finish fetches the clip and does the rest.
 */
async function make(host: ArtHost, job: PaidJob, { objectId, figures, views, ...group }: Making): Promise<Guided> {
  // A move whose views all fell away isn't put into the guide, so the clip isn't made longer for
  // it.
  const moves = group.moves.filter(({ name }) => views.some(({ move }) => move === name));
  const paying = await host.paying();
  if (!paying) throw new Error(NO_ART);
  const { base, facings, pngs, isPixelArt } = figures;
  const { camera } = host.design.style;
  const own = ownStates(moves);
  const [front] = pngs; // facings are in order, and the front tells most of a build
  const characters = await Promise.all(pngs.map((png) => host.pictures.run("characterPicture", png, isPixelArt)));
  // The views are listed in the order of the facings, as the characters are, so each picture
  // belongs to the guide's view at the same index. Moves are sent in full only if they have an own
  // state.
  const guide = {
    moves: moves.map(({ name }) => name),
    build: buildMeasures(await host.pictures.run("measureBuild", front as Uint8Array)),
    views: facings.map((facing) => guideView(camera, facing)),
    fps: GUIDE_FPS,
    ...(Object.keys(own).length > 0 && { own: moves.filter(({ name }) => name in own) }),
  };
  const request = { guide, characters: characters.map(pngAddress) };
  const createdAt = new Date().toISOString();
  const all: Guided = { object: objectId, views, base, facings, own, clip: newId("img_"), createdAt };
  await job.keep(all); // a clip that is ordered is fetched, should the studio end now
  const limits = { timeoutMs: CLIP_LIMIT_MS, roomMs: ROOM_LIMIT_MS };
  // The job's single order, which is why finish asks for number 0.
  await job.pay((ordered: OrderNote) => generateGuidedClip({ ...paying.account, ...request, ...limits, ordered }));
  return all;
}

export const GUIDED: Pipeline<Guided> = {
  name: "guided clip",
  // Keeps the clip first and cuts it afterwards, and returns an outcome by key.
  async finish(host, { object, views, clip, createdAt, ...about }, job) {
    const { data, ...answer } = await orderedClip(host, job, 0, { model: GUIDED_MODEL, timeoutMs: CLIP_LIMIT_MS });
    // The plan comes with the answer from outside, so its shape is checked before the cutting
    // relies on it. If it doesn't fit, this throws before the clip is kept.
    const plan = GuidePlan.safeParse(answer.plan);
    if (!plan.success) throw tooOld();
    const record: KeptClip = { ...about, plan: plan.data, refused: [] };
    await keepClip(host, clip, data, record);
    // From here on nothing is lost: the next one who asks for these moves has them from the kept clip. What was removed
    // meanwhile may come back, and gets its frames then.
    const asked = views.filter((view) => job.keys.includes(keyOf(object, view)));
    // A late job speaks only for the keys that it still has. Otherwise every view gets an entry,
    // and those not cut below stay with the outcome they start with.
    const settled = job.isLate ? asked : views;
    const all = new Map<string, Made>(settled.map((view) => [keyOf(object, view), spent(NOT_IN_CLIP.error)]));
    // A function, as the refusal may come while the clip is being decoded or cut; it has to be
    // read when the outcome is settled.
    const isClosed = () => host.session.refusalBeside !== null;
    try {
      const pngs = await host.session.workshop.clips.decode(data, record.plan.fps);
      const made = { id: clip, record, pngs, object, createdAt: job.dateOf(createdAt), views: asked };
      const cut = await cutGuided(host, made, (view) => job.coming(keyOf(object, view)));
      for (const [i, view] of asked.entries()) {
        const done = cut[i] ?? NOT_IN_CLIP;
        // A view with frames, one that was removed, or any view while the session refuses keeps
        // its plain outcome. Only a real failure of the cutting is marked as spent.
        all.set(keyOf(object, view), done.ok || done === REMOVED_MEANWHILE || isClosed() ? done : spent(done.error));
      }
    } catch (error) {
      // When the decoding or cutting throws, no view has an outcome of its own, so all that were
      // asked for get the same one.
      for (const view of asked) all.set(keyOf(object, view), spent(inPlainWords(error)));
    }
    return all;
  },
};

type GuidedClip = {
  id: string;
  record: KeptClip;
  pngs: Uint8Array[];
  object: string;
  createdAt: string;
  views: readonly GuidedView[];
};

/** Cuts views out of a clip and brings them into the design; what isn't used is noted in the clip's record. */
async function cutGuided(
  host: ArtHost,
  clip: GuidedClip,
  comingOf: (view: GuidedView) => Coming = () => ASKED_NOW,
): Promise<Done[]> {
  const { id, record, pngs, object: objectId, createdAt, views } = clip;
  const { base, facings, plan } = record;
  // The picture is divided into one part for each facing, in the order of the record.
  const parts = facings.length;
  for (;;) {
    const { design } = host;
    const object = byId(design.board).get(objectId);
    if (!object) return views.map(() => REMOVED_MEANWHILE);
    // Started afresh in each round, so that a round given up because of a resize leaves no
    // outcomes behind.
    const outcomes = new Map<GuidedView, Done>();
    const wanted: (Wanted & { view: GuidedView })[] = [];
    for (const view of views) {
      const animation = byId(object.animations).get(view.animation);
      // Three cases: with animation and segment the view is cut, without a segment the move isn't
      // in the clip, and without the animation it was removed meanwhile.
      const segment = plan.segments.find(({ move }) => move === view.move);
      if (animation && segment)
        wanted.push({ view, ...wantedOf(object, animation, segment), part: facings.indexOf(view.facing) });
      else outcomes.set(view, animation ? NOT_IN_CLIP : REMOVED_MEANWHILE);
    }
    const film = { pngs, parts, guide: { heights: plan.heights }, fps: plan.fps };
    // The cuts come back in the order of what was wanted, and the loop below pairs them by index.
    const cuts = await cutParts(
      host,
      object,
      film,
      wanted.map(({ view: _, ...one }) => one),
    );

    const refused: View[] = [];
    const frames: (NewFrames & { view: GuidedView })[] = [];
    for (const [i, { view, ...one }] of wanted.entries()) {
      const cut = cuts[i] ?? null;
      const fault = faultOf(object, one.animation, cut, standingOf(plan, one));
      // A view without a usable cut is both told and noted as refused. Views that were removed or
      // have no segment are only told, as the clip isn't to blame.
      if (!cut || fault !== null) {
        refused.push(view);
        outcomes.set(view, fail(fault ?? NO_FIGURE));
        continue;
      }
      // Notes which part and stretch of the clip the frames came from. placeIn reads it when
      // something is cut from this clip again.
      const piece = cut.range && { guide: { part: one.part, parts, ...cut.range } };
      const about = { id: view.sheet, createdAt, base, model: GUIDED_MODEL, clip: id, ...piece };
      const { animation, facing } = view;
      frames.push({ view, animation, facing, coming: comingOf(view), ...(await writeCut(host, cut, about)) });
    }
    // Without frames an empty list stands in, which still counts as done, so the refusals below
    // are recorded and the loop ends.
    const done = frames.length > 0 ? await attachFrames(host, { design, object }, frames, { fps: plan.fps }) : [];
    if (!done) continue; // it was resized meanwhile, say
    for (const [i, { view }] of frames.entries()) outcomes.set(view, done[i] ?? REMOVED_MEANWHILE);
    // Only after the frames were attached, since a repeated round judges every view again at the
    // new size.
    await refuseClip(host, id, record, refused);
    return views.map((view) => outcomes.get(view) ?? NOT_IN_CLIP);
  }
}

type Segment = GuidePlan["segments"][number];

function wantedOf(object: BoardNode, animation: Animation, { start, end, to }: Segment) {
  // A move that is cut "through" runs on to the segment's `to`; others stop at its `end`.
  return { animation, range: { start, end: cutOf(object, animation) === "through" ? to : end } };
}

/** How much of its height the guide's own figure keeps in a stretch: most of a sneak is lower than a stance. */
function standingOf({ heights }: GuidePlan, { part, range }: Wanted): number {
  // The first height of the part stands for the upright figure. With heights 100, 60, 70, 65, 90
  // and a range from 1 to 4, the stretch is 60, 70, 65; sorted, its middle is 65, and the result
  // is 0.65.
  const all = heights[part] ?? [];
  const during = all.slice(range?.start, range?.end).toSorted((a, b) => a - b);
  const [standing, usual] = [all[0], during[during.length >> 1]];
  // Never above 1, so a stretch higher than the stance asks for no more than full height. Missing
  // heights or an empty stretch give 1 too. Of an even number of heights the upper middle one
  // counts.
  return standing && usual ? Math.min(1, usual / standing) : 1;
}
