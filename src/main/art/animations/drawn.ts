/** Animations drawn by the image model, as strips of frames or frame by frame, and cut into a sheet. */
import type { Done } from "../../../shared/bridge.ts";
import { newId } from "../../../shared/design/keys.ts";
import { byId } from "../../../shared/design/lookup.ts";
import { emptyHandedIn, isDirectional } from "../../../shared/design/node-facts.ts";
import type { Animation, SpriteSheetRef } from "../../../shared/design/records/animation.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { type Failure, fail } from "../../../shared/edits/edit.ts";
import { designFor } from "../../../shared/look/look-in-use.ts";
import { animationStrips, STRIP_FRAMES } from "../../../shared/moves/presets.ts";
import { artLab } from "../../../shared/planning/prices.ts";
import {
  type DrawnStrips,
  drawAnimationFrames,
  drawAnimationStrips,
  NoFrames,
} from "../../imaging/sheets/draw-animation.ts";
import { animationFramePrompt, animationPrompt } from "../../prompts/animations.ts";
import { sheetReference } from "../objects/concept-sheets.ts";
import { markerFor, sheetColours, spriteSpec } from "../objects/prepare-object.ts";
import { type ArtHost, REMOVED_BEFORE, REMOVED_MEANWHILE } from "../road/art-host.ts";
import { generate } from "../road/drawing.ts";
import { payForOne } from "../road/paid-jobs.ts";
import { type PaidJob, type Pipeline, spent } from "../road/receipts.ts";
import { attachFrames, revOf } from "./attach-frames.ts";
import { type View, viewOf } from "./cut-clips.ts";
import { askedOf } from "./filmed.ts";

/**
 * Told when there is no base picture to cut against; finish hands it on as it is, not as spent.
 */
const CHANGED = fail("the object changed while the animation was made");
/**
 * Compared by identity in finish, so cutStrips has to return this very object for the job to be
 * settled as spent.
 */
const NO_FRAMES = fail("couldn't find the frames in the generated image");

/** What was drawn, or why it is of no use. */
type Drawn = Strips | { unusable: string };
type Strips = {
  object: string;
  view: View;
  sheet: Pick<SpriteSheetRef, "id" | "createdAt" | "model" | "base" | "marker">;
  counts: number[];
};

export async function drawAnimation(host: ArtHost, objectId: string, view: View, key: string): Promise<Done> {
  const object = byId(host.design.board).get(objectId);
  const animation = byId(object?.animations ?? []).get(view.animation);
  // The frame count belongs here, unlike for a film, since it decides how many poses are drawn.
  // Without the animation this is undefined, and draw then throws before anything is generated.
  const like = animation && [object?.image?.id, animation.frames, ...askedOf(animation)];
  return payForOne(host, DRAWN, key, like, (job) =>
    draw(host, job, objectId, view).catch((error) => {
      // Pictures without usable frames become a result like any other, so finish can settle the
      // job with the reason. Other errors go on to payForOne.
      if (error instanceof NoFrames) return { unusable: error.message };
      throw error;
    }),
  );
}

/**
 * Draws the raw pictures and stores them uncut. The cutting is left to finish, which can repeat it
 * from the stored strips without drawing again.
 */
async function draw(host: ArtHost, job: PaidJob, objectId: string, view: View): Promise<Strips> {
  const { design } = host;
  const object = byId(design.board).get(objectId);
  const animation = byId(object?.animations ?? []).get(view.animation);
  if (!object?.image || !animation) throw new Error(REMOVED_BEFORE.error);
  const { image } = object;
  const seen = designFor(design, object);
  const facing = isDirectional(design.style, object) ? view.facing : undefined;
  const marker = emptyHandedIn(design, object) ? await markerFor(host, object) : undefined;
  const [picture, concept] = await Promise.all([host.reference(image), sheetReference(host, object)]);
  // Tells the prompts which extra pictures go along, so it must agree with the references that
  // drawOne sends.
  const attached = { marker, sheet: concept !== null };
  const addressOf = (png?: Uint8Array) => (png ? host.referenceUrl(png) : null);

  // Set anew by each drawing; the sheet names the model of the one that finished last.
  let model: string | undefined;
  const drawOne = async (
    prompt: string,
    parts: readonly (Uint8Array | undefined)[],
    options: Pick<Parameters<typeof generate>[2], "aspectRatio" | "use" | "quality">,
  ) => {
    // The order is the object's picture, then the parts as given, then the concept sheet. Missing
    // ones are null and drop out, so the prompt's flags have to say which are there.
    const sent = [picture, ...(await Promise.all(parts.map(addressOf))), concept].filter((one) => one !== null);
    const made = await generate(host, job, { prompt, references: sent, ...options });
    model = made.model;
    return (await host.pictures.run("storedPicture", await job.bytes(made.at))).png;
  };
  // Draws whole strips, each with the previous one as a reference where there is one. The low
  // quality is asked for only when the strips merely lead the drawing frame by frame.
  const strips = (quality?: "low") =>
    drawAnimationStrips(
      host.pictures,
      animation.frames,
      ({ previous, ...strip }) =>
        drawOne(animationPrompt(seen, object, animation, facing, { ...attached, strip }), [previous], {
          aspectRatio: "16:9",
          use: "pass",
          quality,
        }),
      { marker },
    );
  // Both ways end in the same shape, raw pictures with a count of frames for each, so all that
  // follows is blind to how they were drawn.
  const drawn: DrawnStrips =
    artLab().animation === "strip"
      ? await strips()
      : await drawAnimationFrames(
          host.pictures,
          animation.frames,
          () => strips("low"),
          ({ index, pose, previous }) => {
            // The flags follow the same two values that are sent as references below, in the same
            // order: pose, then previous.
            const shown = { ...attached, index, pose: pose !== undefined, previous: previous !== undefined };
            return drawOne(animationFramePrompt(seen, object, animation, facing, shown), [pose, previous], {});
          },
          { marker },
        );
  const id = newId("img_");
  const [first, second] = drawn.raws;
  // The names "" and "strip2" are the ones that cutStrips reads back. Only the first two raws are
  // stored.
  await host.writeImages(id, { "": first, ...(second && { strip2: second }) });
  // The base and the marker are noted because the cutting happens later, when the object may have
  // another picture or be drawn with another marker.
  const sheet = { id, createdAt: new Date().toISOString(), model, base: image.id, ...(marker && { marker }) };
  return { object: objectId, view, sheet, counts: drawn.counts };
}

export const DRAWN: Pipeline<Drawn> = {
  name: "drawn animation",
  async finish(host, drawn, job) {
    if ("unusable" in drawn) return spent(drawn.unusable);
    const { object: id, view, counts } = drawn;
    const sheet = { ...drawn.sheet, createdAt: job.dateOf(drawn.sheet.createdAt) };
    // Each round reads the design anew. When attachFrames gives nothing back, the object is looked
    // up again and the strips are cut again to its present size.
    for (;;) {
      const { design } = host;
      const object = byId(design.board).get(id);
      const animation = byId(object?.animations ?? []).get(view.animation);
      if (!object || !animation) return REMOVED_MEANWHILE;
      const made = await cutStrips(host, object, animation, { view, sheet, counts });
      // Strips without frames won't get better, so the job is spent; any other failure is returned
      // as it is.
      if (made === NO_FRAMES) return spent(NO_FRAMES.error);
      if ("error" in made) return made;
      const done = await attachFrames(host, { design, object }, [{ ...view, sheet: made, coming: job.coming() }]);
      if (done) return done[0] ?? REMOVED_MEANWHILE; // or it was resized meanwhile, say
    }
  },
};

/** Cuts the stored strips of a drawn animation into its sheet, in the object's size and colours. */
export async function cutStrips(
  host: ArtHost,
  object: BoardNode,
  { loop }: Animation,
  { view, sheet, counts }: Omit<Strips, "object">,
): Promise<SpriteSheetRef | Failure> {
  const { image } = object;
  // The object's own picture from the same side goes into the cutting as the base.
  const base = image && (await host.readImage(image.id, viewOf(view.facing)));
  if (!base) return CHANGED;
  const strips = await Promise.all([
    host.readImage(sheet.id),
    ...(counts.length > 1 ? [host.readImage(sheet.id, "strip2")] : []),
  ]);
  const raws = strips.filter((png) => png !== null);
  // With counts of [6, 4] and no second strip stored, one picture is fewer than two counts, and
  // nothing is cut.
  if (raws.length < counts.length) return NO_FRAMES;
  const own = await sheetColours(host, object, image.id);
  const options = { steady: loop, loop, marker: sheet.marker, own };
  const made = await host.pictures.run("prepareStrips", raws, counts, base, spriteSpec(host, object), options);
  if (!made) return NO_FRAMES;
  // The neutral value is left out, so that it doesn't end up in the sheet's record with the other
  // measures.
  const { png, neutral: _, ...measures } = made;
  // Written beside the raw strips under its own name, so these stay as they were and can be cut
  // again.
  await host.writeImages(sheet.id, { sheet: png });
  return { ...sheet, ...measures, rev: revOf(png) };
}

/** How many frames each stored strip of a sheet holds. The animation may have asked for more than were drawn, or for less. */
export function stripCounts({ frames, rows }: SpriteSheetRef, animation: Animation): number[] {
  const asked = animationStrips(animation.frames);
  // The animation's present split fits only if the sheet has no more frames than are asked for and
  // as many rows as that split has strips.
  if (frames <= animation.frames && rows === asked.length) return asked.map(({ from, to }) => to - from);
  if (rows === 1) return [frames]; // more may have been drawn in one strip than were asked for
  // For two rows whose split must be worked out: the first strip is taken as full, but leaves at
  // least one frame for the second. With exactly STRIP_FRAMES frames, the first gets one less and
  // the second gets one.
  const first = Math.min(STRIP_FRAMES, frames - 1);
  return [first, frames - first];
}
