/** Animations filmed by a video model: a clip that starts from the object's picture, for each view of each animation. */
import type { Done } from "../../../shared/bridge.ts";
import { newId } from "../../../shared/design/keys.ts";
import { byId } from "../../../shared/design/lookup.ts";
import { emptyHandedIn, isDirectional, markerInPrompt, sheetFor } from "../../../shared/design/node-facts.ts";
import type { Animation, SpriteSheetRef } from "../../../shared/design/records/animation.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { FACINGS, type Facing } from "../../../shared/design/records/primitives.ts";
import { type Failure, fail } from "../../../shared/edits/edit.ts";
import { clipsToFilm, partOfJump } from "../../../shared/planning/estimate.ts";
import { jobKey } from "../../../shared/planning/generating.ts";
import { VIDEO_TAKES } from "../../../shared/planning/prices.ts";
import { inPlainWords } from "../../games/files.ts";
import { type ClipOrder, fetchClip, generateVideo, type OrderNote } from "../../models/clips.ts";
import { NO_ART } from "../../models/sending.ts";
import { clipKindOf, clipSeconds, videoAnimationPrompt } from "../../prompts/clips.ts";
import { isActor } from "../../prompts/objects.ts";
import { pixelOf, sheetColours, soleView } from "../objects/prepare-object.ts";
import { type ArtHost, REMOVED_BEFORE, REMOVED_MEANWHILE } from "../road/art-host.ts";
import { batch, type Run } from "../road/claims.ts";
import { overtake, payForOne } from "../road/paid-jobs.ts";
import { type PaidJob, type Pipeline, spent } from "../road/receipts.ts";
import { attachFrames, writeCut } from "./attach-frames.ts";
import {
  type Cut,
  cutParts,
  faultOf,
  NO_FIGURE,
  STILL_CLIP,
  VIDEO_FPS,
  type View,
  viewOf,
  type Wanted,
} from "./cut-clips.ts";
import { clipOf, clipsOf, keepClip, readClip } from "./kept-clips.ts";

export const NO_DECODER = fail("this build can't decode video");
const MIXED_UP = spent(
  "the video came back from another picture (the animator mixed up two clips), so it wasn't used: make it again",
);
const NO_JUMP = fail("it's cut from the clip of the jump, and there is none: animate the jump first");
const NO_CLIP = fail("it's cut from the clip of the jump, which isn't on this computer: animate the jump again");

export function keyOf(objectId: string, { animation, facing }: View): string {
  return jobKey.frames(objectId, animation, facing);
}

/** Films animations, and says of each view what became of it. The parts of a jump come last: its one clip shows all of them. */
export async function generateVideoAnimations(
  host: ArtHost,
  objectId: string,
  views: readonly View[],
  run: Run,
): Promise<Done[]> {
  const object = byId(host.design.board).get(objectId);
  if (!object) return views.map(() => REMOVED_BEFORE);
  const animations = byId(object.animations);
  const partOf = ({ animation }: View) => {
    const found = animations.get(animation);
    return found && partOfJump(object, found);
  };
  const asked = object.animations.map((animation) => {
    const own = views.filter((view) => view.animation === animation.id);
    return { animation, facings: own.map(({ facing }) => facing) };
  });
  // What the price has counted: nothing else is paid for.
  const paid = new Set(
    clipsToFilm(object, asked).map(({ animation, facing }) => keyOf(objectId, { animation: animation.id, facing })),
  );
  const done = new Map<View, Done>();
  const createdAt = new Date().toISOString(); // by it, the sides of one request are known
  const make = async (view: View) => {
    const key = keyOf(objectId, view);
    done.set(
      view,
      await run({ keys: [key], run: () => filmed(host, objectId, view, { key, mayPay: paid.has(key), createdAt }) }),
    );
  };
  const isLater = (view: View) => partOf(view) === "descent" || partOf(view) === "landing";
  await batch(
    views.filter((view) => !isLater(view)),
    make,
  );
  await batch(views.filter(isLater), make, 1);
  return views.map((view) => done.get(view) as Done);
}

async function filmed(
  host: ArtHost,
  objectId: string,
  view: View,
  { key, mayPay, createdAt }: { key: string; mayPay: boolean; createdAt: string },
): Promise<Done> {
  try {
    if (!(await host.session.workshop.clips.canDecode())) return NO_DECODER;
    const { object, image, animation } = found(host, objectId, view);
    const part = partOfJump(object, animation);
    if (part === "descent" || part === "landing") {
      const cut = await cutFromJump(host, objectId, view, mayPay);
      if (cut) return cut;
      const isFilmed = object.animations.some((one) => partOfJump(object, one) && sheetFor(one, view.facing)?.video);
      if (!mayPay) return isFilmed ? NO_CLIP : NO_JUMP;
    }
    const like = [image.id, ...askedOf(animation)];
    return await payForOne(host, FILM, key, like, (job) => film(host, job, objectId, view, createdAt));
  } catch (error) {
    return fail(inPlainWords(error));
  }
}

/** What an animation is to show, as its own words and its move tell it. */
export function askedOf({ name, description, move, loop }: Animation): unknown[] {
  return [name, description, move, loop];
}

function found({ design }: ArtHost, objectId: string, view: View) {
  const object = byId(design.board).get(objectId);
  const animation = byId(object?.animations ?? []).get(view.animation);
  if (!object?.image || !animation) throw new Error(REMOVED_BEFORE.error);
  return { design, object, image: object.image, animation };
}

/** The figure as large as it was drawn, seen from one side. A marker that may stay shows the film where the hand is. */
export async function figureOf(
  host: ArtHost,
  object: BoardNode,
  facing: Facing,
  keepMarker = false,
): Promise<Uint8Array> {
  const { image } = object;
  const png = image && (await host.readImage(image.id));
  const views = image?.views !== undefined;
  const request = { views, marker: markerInPrompt(image?.prompt), keepMarker };
  const figures =
    png &&
    (await host.recent(`drawn figures ${image.id} ${object.sheet?.id} ${JSON.stringify(request)}`, async () =>
      host.pictures.run("drawnFigures", png, { ...request, own: await sheetColours(host, object, image.id) }),
    ));
  const shown = facing === "down" ? soleView(host.design, object) : facing;
  const figure = figures?.[views ? FACINGS.indexOf(shown) : 0];
  if (figure && (views || facing === "down")) return figure;
  const cut = image && (await host.readImage(image.id, viewOf(facing)));
  const small = cut && (await host.pictures.run("figureOf", cut));
  if (!small) throw new Error("couldn't cut the figure from its concept");
  return small;
}

export function pngAddress(png: Uint8Array): string {
  return `data:image/png;base64,${Buffer.from(png).toString("base64")}`;
}

/** What a fall or a landing is filmed as. */
const JUMP_FOR_FALL = { name: "jump", loop: false, description: "" };

type Film = {
  object: string;
  view: View;
  /** The picture that it was filmed from. */
  base: string;
  model: string;
  /** What was paid for. */
  takes: number[];
  /** The id of its frames. Until these are there, it is that of the picture that was sent. */
  sheet: string;
  createdAt: string;
};

async function film(host: ArtHost, job: PaidJob, objectId: string, view: View, createdAt: string): Promise<Film> {
  const { design, object, image, animation } = found(host, objectId, view);
  const paying = await host.paying();
  if (!paying) throw new Error(NO_ART);
  const { account, models } = paying;
  const marker = !image.views && emptyHandedIn(design, object) ? markerInPrompt(image.prompt) : undefined;
  const empty = isActor(object) && markerInPrompt(image.prompt) !== undefined; // whatever it would be drawn with now
  const [figure, concept] = await Promise.all([
    figureOf(host, object, view.facing, marker !== undefined),
    host.readImage(image.id, "cut"),
  ]);
  const isPixelArt = pixelOf(host, object) !== undefined;
  const { png, backdrop } = await host.pictures.run("firstFrame", figure, { concept, isPixelArt });

  const part = partOfJump(object, animation);
  const asked = part === "descent" || part === "landing" ? JUMP_FOR_FALL : animation;
  const facing = isDirectional(design.style, object) ? view.facing : undefined;
  const request = {
    model: models.video,
    prompt: videoAnimationPrompt(object, asked, { empty, marker, facing, backdrop }),
    firstFrame: pngAddress(png),
    seconds: clipSeconds(models.video, clipKindOf(asked)),
  };
  const all: Film = {
    object: objectId,
    view,
    base: image.id,
    model: models.video,
    takes: Array.from({ length: VIDEO_TAKES }, (_, take) => take),
    sheet: newId("img_"),
    createdAt,
  };
  await host.writeImages(all.sheet, { "": png });
  await job.keep(all); // a clip that is ordered is fetched, should the studio end now
  const takes = await Promise.allSettled(
    all.takes.map(() => job.pay((ordered: OrderNote) => generateVideo({ ...account, ...request, ordered }))),
  );
  const made = takes.flatMap((take) => (take.status === "fulfilled" ? [take.value.at] : []));
  const [first] = takes;
  if (made.length === 0 && first?.status === "rejected") throw first.reason;
  return { ...all, takes: made };
}

export const FILM: Pipeline<Film> = {
  name: "film",
  async finish(host, film, job) {
    const clips = await Promise.all(film.takes.map((at) => orderedClip(host, job, at, { model: film.model })));
    const takes = await Promise.all(clips.map(({ data }) => decoded(host, data)));
    const sent = await host.readImage(film.sheet);
    for (const { pngs } of takes) {
      const [first] = pngs;
      if (first && sent && !(await host.pictures.run("startsFrom", first, sent))) return MIXED_UP;
    }
    const { object: id, view, base, model } = film;
    const createdAt = job.dateOf(film.createdAt);
    for (;;) {
      const { design } = host;
      const object = byId(design.board).get(id);
      const animation = byId(object?.animations ?? []).get(view.animation);
      if (!object || !animation) return REMOVED_MEANWHILE;
      const best = await bestTake(host, object, animation, view.facing, takes);
      if ("error" in best) return spent(best.error);
      const cut = await writeCut(host, best.cut, { id: film.sheet, createdAt, base, model });
      const frames = { ...view, ...cut, coming: job.coming() };
      const done = await attachFrames(host, { design, object }, [frames], { fps: VIDEO_FPS });
      if (!done) continue; // it was resized meanwhile, say
      const [result = REMOVED_MEANWHILE] = done;
      if (result.ok) await keepClip(host, film.sheet, best.mp4);
      return result;
    }
  },
};

/** A clip that was ordered, fetched if it isn't there yet. */
export function orderedClip(
  host: ArtHost,
  job: PaidJob,
  at: number,
  { model, timeoutMs }: { model: string; timeoutMs?: number },
) {
  return job.made(at, async (order: ClipOrder, ordered) => {
    const paying = await host.paying();
    if (!paying) throw new Error(NO_ART);
    const { isWantedAnew } = job;
    return fetchClip({ ...paying.account, timeoutMs, ordered, isWantedAnew }, order, model);
  });
}

type Take = { mp4: Uint8Array; pngs: Uint8Array[] };

async function decoded(host: ArtHost, mp4: Uint8Array): Promise<Take> {
  return { mp4, pngs: await host.session.workshop.clips.decode(mp4, VIDEO_FPS) };
}

/** The take that shows the animation best, or why none is used. */
async function bestTake(
  host: ArtHost,
  object: BoardNode,
  animation: Animation,
  facing: Facing,
  takes: readonly Take[],
): Promise<{ cut: Cut; mp4: Uint8Array } | Failure> {
  const figure = takes.length > 1 ? await figureOf(host, object, facing) : undefined;
  const faults: string[] = [];
  let best: { cut: Cut; mp4: Uint8Array } | undefined;
  for (const { mp4, pngs } of takes) {
    const [cut = null] = await cutParts(host, object, { pngs }, [{ animation, part: 0, figure }]);
    const fault = faultOf(object, animation, cut);
    if (fault !== null) faults.push(fault);
    else if (cut && (!best || (cut.score ?? 1) > (best.cut.score ?? 1))) best = { cut, mp4 };
  }
  // What came closest to being used says most.
  const told =
    faults.find((fault) => fault !== STILL_CLIP && fault !== NO_FIGURE) ?? faults.find((fault) => fault === STILL_CLIP);
  return best ?? fail(told ?? NO_FIGURE);
}

/** How a view's frames lie in their clip: alone, in a third of it, or in a piece of a guided one. */
export function placeIn({ guide, turnaround }: SpriteSheetRef, facing: Facing): Place {
  if (guide) return { parts: guide.parts, place: { part: guide.part, range: { start: guide.start, end: guide.end } } };
  return turnaround ? { parts: 3, place: { part: FACINGS.indexOf(facing) } } : { parts: 1, place: { part: 0 } };
}

export type Place = { parts: number; place: Pick<Wanted, "part" | "range"> };

/** A kept clip of the object's jump, made from its present picture. */
async function jumpClip(host: ArtHost, object: BoardNode, facing: Facing, unwanted: ReadonlySet<string>) {
  const isRise = (animation: Animation) => Number(partOfJump(object, animation) === "rise");
  const parts = object.animations.filter((one) => partOfJump(object, one)).toSorted((a, b) => isRise(b) - isRise(a));
  for (const part of parts) {
    const sheet = sheetFor(part, facing);
    const id = sheet && clipOf(sheet);
    if (!id || !sheet.video || sheet.base !== object.image?.id || unwanted.has(id)) continue;
    const mp4 = await readClip(host, id);
    if (mp4) return { id, sheet, mp4 };
  }
  return null;
}

/**
 * Cuts a fall or a landing out of the clip of the object's jump, which costs nothing. Null when there is none, or a guided one
 * that doesn't show it. `isNew` leaves out what it was cut from before: whoever pays for another one wants another one.
 */
async function cutFromJump(host: ArtHost, objectId: string, view: View, isNew: boolean): Promise<Done | null> {
  for (;;) {
    const { design, object, image, animation } = found(host, objectId, view);
    const jump = await jumpClip(host, object, view.facing, isNew ? clipsOf(animation) : new Set());
    if (!jump) return null;
    const { guide, turnaround, model } = jump.sheet;
    const { parts, place } = placeIn(jump.sheet, view.facing);
    const { pngs } = await decoded(host, jump.mp4);
    const [cut = null] = await cutParts(host, object, { pngs, parts }, [{ animation, ...place }]);
    const fault = faultOf(object, animation, cut);
    if (!cut || fault !== null) return guide ? null : fail(fault ?? NO_FIGURE);
    const frames = await writeCut(host, cut, {
      id: newId("img_"),
      createdAt: new Date().toISOString(),
      base: image.id,
      model,
      clip: jump.id,
      ...(turnaround && { turnaround }),
      ...(guide && { guide }),
    });
    const done = await attachFrames(host, { design, object }, [{ ...view, ...frames }], { fps: VIDEO_FPS });
    if (!done) continue; // it was resized meanwhile, say
    const [result = REMOVED_MEANWHILE] = done;
    if (result.ok) await overtake(host, [keyOf(objectId, view)]);
    return result;
  }
}
