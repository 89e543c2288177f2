/** How animations are cut out of clips, and when what came out isn't used. */
import { emptyHandedIn, markerInPrompt } from "../../../shared/design/node-facts.ts";
import type { Animation, SheetCut } from "../../../shared/design/records/animation.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import type { Facing } from "../../../shared/design/records/primitives.ts";
import { factsOf, movesNamed, movesTold, RUNNING_SECONDS } from "../../../shared/moves/which-move.ts";
import { partOfJump } from "../../../shared/planning/estimate.ts";
import { assetHeight } from "../../../shared/scale/sizes.ts";
import { CROUCH_SHARE, RUN_CROUCH_SHARE } from "../../imaging/clips/judge.ts";
import type { ClipCutRequest, FrameRange, MadeClip } from "../../imaging/clips/run.ts";
import { clipKindOf } from "../../prompts/clips.ts";
import { pixelOf } from "../objects/prepare-object.ts";
import type { ArtHost, Variant } from "../road/art-host.ts";

/** Frames a second that films are decoded and played at. */
export const VIDEO_FPS = 24;

export const STILL_CLIP =
  "the video came back without movement (the model held the picture still), so it wasn't used: try again";
export const NO_FIGURE = "couldn't find the figure in the video";

/** One view of an object's animation. */
export type View = { animation: string; facing: Facing };

/** The file that shows the object from one side. */
export function viewOf(facing: Facing): Variant {
  return facing === "down" ? "cut" : facing;
}

/** How an animation is cut. Its name decides where it says enough: of a blow's description, its victim may flinch. */
export function cutOf(object: BoardNode, animation: Animation): SheetCut {
  const part = partOfJump(object, animation);
  if (part) return part;
  const { name, description } = animation;
  const kind = clipKindOf(animation);
  const { move, all } = movesNamed(name);
  if (kind === "loop") return move === "idle" || move === "rest" || move === "hover" ? "idle" : "cycle";
  if (kind === "through") return "through";
  const isNamed = clipKindOf({ ...animation, description: "" }) === "return";
  const moves = isNamed ? all : movesTold(description);
  return moves.includes("hurt") && !all.includes("attack") ? "flinch" : "strike";
}

/** How long one stride should take; for moves that have none the film tells. */
function strideSeconds(name: string): number | undefined {
  return movesNamed(name).all.flatMap((move) => factsOf(move).stride ?? [])[0];
}

/** The colours of the object's own picture, for the frames of pixel art. */
async function framePalette(host: ArtHost, object: BoardNode) {
  const { image } = object;
  if (!image || !pixelOf(host, object)) return undefined;
  const views = await Promise.all((["cut", "side", "up"] as const).map((view) => host.readImage(image.id, view)));
  const found = views.filter((png) => png !== null);
  return found.length > 0 ? host.pictures.run("spritePalette", found) : undefined;
}

export type Wanted = {
  animation: Animation;
  /** Which of the figures side by side, from the left. */
  part: number;
  range?: FrameRange;
  /** The figure as it was sent, to choose between several takes. */
  figure?: Uint8Array;
  /** For frames that are there, and show another move than the one that is asked for by now. */
  how?: SheetCut | undefined;
};

/** An animation as it came out of a clip. */
export type Cut = MadeClip & { how: SheetCut; range?: FrameRange };

type Film = Pick<ClipCutRequest, "pngs" | "parts" | "guide"> & { fps?: number };

/** Cuts animations of an object as it is now out of a clip's frames: null for each that shows no figure. */
export async function cutParts(
  host: ArtHost,
  object: BoardNode,
  { fps = VIDEO_FPS, parts = 1, ...film }: Film,
  wanted: readonly Wanted[],
): Promise<(Cut | null)[]> {
  const { design } = host;
  const { image } = object;
  const marker = markerInPrompt(image?.prompt);
  const [concept, palette] = await Promise.all([
    image ? host.readImage(image.id, "cut") : null,
    framePalette(host, object),
  ]);
  // Only who is filmed alone, and after no guide, has kept its marker.
  const showsHand = parts === 1 && !image?.views && wanted.every(({ range }) => !range);
  const hows = wanted.map(({ animation, how }) => how ?? cutOf(object, animation));
  const results = await host.pictures.run("cutClipParts", {
    ...film,
    parts,
    ...(concept && { concept }),
    ...(marker && { marker }),
    record: showsHand && marker !== undefined && emptyHandedIn(design, object),
    wanted: wanted.map(({ animation, ...one }, i) => ({
      ...one,
      how: hows[i] as SheetCut,
      fps,
      cycleSeconds: strideSeconds(animation.name),
      height: assetHeight(design.style, object),
      loop: animation.loop,
      ...(palette && { palette }),
    })),
  });
  return results.map(({ made, range }, i) => made && { ...made, how: hows[i] as SheetCut, ...(range && { range }) });
}

/**
 * Why a cut isn't used; null when it is. `standing` is how much of its height the figure was to keep: someone who was told
 * to sneak isn't expected to stand.
 */
export function faultOf(object: BoardNode, { name }: Animation, cut: Cut | null, standing = 1): string | null {
  if (!cut) return NO_FIGURE;
  if (!cut.moves) return STILL_CLIP;
  if (object.kind !== "character" || (cut.how !== "cycle" && cut.how !== "idle")) return null;
  const least = strideSeconds(name) === RUNNING_SECONDS ? RUN_CROUCH_SHARE : CROUCH_SHARE;
  if (cut.standingShare / standing >= least) return null;
  return `it came back crouched to ${Math.round(cut.standingShare * 100)}% of the character's height (in the game it would look like it shrinks whenever it moves), so it wasn't used: pick a more upright move for it`;
}
