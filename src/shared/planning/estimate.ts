/** The price of each paid job that a game can ask for, before it starts. */
import { animatesBy } from "../brief/animation-methods.ts";
import type { Design } from "../design/design.ts";
import { byId } from "../design/lookup.ts";
import { formatOf, isDirectional, isPersonlike, sheetFor } from "../design/node-facts.ts";
import { type Animation, isOwnMove } from "../design/records/animation.ts";
import type { BoardNode } from "../design/records/node.ts";
import { FACINGS, type Facing } from "../design/records/primitives.ts";
import { GUIDE_MIN_SECONDS, guideClipSeconds } from "../moves/guided.ts";
import { moveFor } from "../moves/library.ts";
import { STRIP_FRAMES } from "../moves/presets.ts";
import { jumpNamed } from "../moves/which-move.ts";
import { counted } from "../words.ts";
import { conceptBatches } from "./concepts.ts";
import {
  artLab,
  BREAKDOWN_CENTS,
  GUIDED_CENTS_PER_SECOND,
  imageCents,
  painterModel,
  quickImageCents,
  soundCents,
  videoAnimationCents,
} from "./prices.ts";

export type EstimateJob =
  | { kind: "concepts"; ids: readonly string[]; alone?: boolean }
  | { kind: "parts" | "autotile" | "sheet"; id: string }
  | { kind: "frames"; id: string; animations: readonly string[]; missingOnly?: boolean }
  | { kind: "breakdown" };

/** How many pictures and clips a job makes, what they cost, and how they are made up. */
export type Estimate = { images: number; cents: number; note: string };

const ONE_FACING: readonly Facing[] = ["down"];

/** The views that an object is drawn and animated in. */
export function facingsOf({ style }: Pick<Design, "style">, object: BoardNode): readonly Facing[] {
  return isDirectional(style, object) ? FACINGS : ONE_FACING;
}

export function missingFacings(design: Pick<Design, "style">, object: BoardNode, animation: Animation): Facing[] {
  return facingsOf(design, object).filter((facing) => !sheetFor(animation, facing));
}

/** Whether an object's animations are made from clips that follow a move of the library: those of a person's body are. */
export function guidedAnimation(object: Pick<BoardNode, "kind" | "humanoid">): boolean {
  return isPersonlike(object);
}

/** Whether an animation can't be made, since it follows a move of the user's own that isn't there. */
export function lacksMove(design: Design, object: BoardNode, animation: Animation): boolean {
  const isGuided = guidedAnimation(object) && animatesBy(design, object) === "video";
  return isGuided && isOwnMove(animation.move) && !moveFor(animation);
}

/** `model` draws pictures, `videoModel` films clips. */
export function estimate(design: Design, job: EstimateJob, model?: string, videoModel?: string): Estimate {
  switch (job.kind) {
    case "concepts":
      return estimateConcepts(design, job.ids, job.alone, model);
    case "parts":
    case "autotile":
    case "sheet":
      return { images: 1, cents: imageCents(design.style, "key", model), note: "" };
    case "frames": {
      const object = byId(design.board).get(job.id);
      if (!object) return { images: 0, cents: 0, note: "" };
      const facings = (animation: Animation) =>
        job.missingOnly ? missingFacings(design, object, animation) : facingsOf(design, object);
      const asked = object.animations.flatMap((animation) => {
        const made = job.animations.includes(animation.id) ? facings(animation) : [];
        return made.length > 0 ? [{ animation, facings: made }] : [];
      });
      return animatesBy(design, object) === "video"
        ? estimateClips(object, asked, videoModel)
        : estimateDrawing(design, asked, model);
    }
    case "breakdown":
      return { images: 0, cents: BREAKDOWN_CENTS, note: "" };
  }
}

/** What a running job costs, by the keys of what it makes. Several objects without a word behind their ids share a sheet. */
export function centsOfJob(design: Design, keys: readonly string[], model?: string, videoModel?: string): number {
  const parts = keys.map((key) => key.split(":"));
  const [first = "", second, third] = parts[0] ?? [];
  const sound = first === "sound" && byId(design.sounds).get(second ?? "");
  if (sound) return soundCents(sound);
  if (byId(design.board).has(first)) {
    const animations = parts.flatMap(([, animation = ""]) => animation);
    if (third !== undefined)
      return estimate(design, { kind: "frames", id: first, animations }, model, videoModel).cents;
    if (second === undefined && keys.length === 1) return estimateConcepts(design, [first], true, model).cents;
  }
  return imageCents(design.style, "key", model);
}

function estimateConcepts(design: Design, ids: readonly string[], alone = false, model?: string): Estimate {
  const objects = [...new Set(ids)].flatMap((id) => byId(design.board).get(id) ?? []);
  const batches = conceptBatches(design, objects, { alone });
  const cents = imageCents(design.style, "key", model);
  const painted = batches.alone.filter((object) => formatOf(object) === "background").length;
  const drawn = batches.alone.length - painted + batches.sheets.length;
  const pieces = [
    ...(batches.alone.length > 0 ? [`${batches.alone.length} drawn alone`] : []),
    ...(batches.sheets.length > 0 ? [counted(batches.sheets.length, "sheet")] : []),
  ];
  return {
    images: batches.alone.length + batches.sheets.length,
    cents: painted * imageCents(design.style, "key", painterModel()) + drawn * cents,
    note: objects.length > 1 ? pieces.join(", ") : "",
  };
}

/** An animation and the views to be made of it. */
type Asked = { animation: Animation; facings: readonly Facing[] };

/** Animations made from video: those that follow a library move share clips, all others have one for each view. */
function estimateClips(object: BoardNode, asked: readonly Asked[], videoModel?: string): Estimate {
  const isGuided = ({ animation }: Asked) => guidedAnimation(object) && moveFor(animation) !== undefined;
  const guided = guidedClips(asked.filter(isGuided).map(({ animation }) => animation));
  const clips = clipsToFilm(
    object,
    asked.filter((one) => !isGuided(one)),
  ).length;
  const pieces = [
    ...(guided.clips > 0 ? [`${counted(guided.moves, "move")} in ${counted(guided.clips, "guided clip")}`] : []),
    ...(clips > 0 ? [counted(clips, "video clip")] : []),
  ];
  return {
    images: clips + guided.clips,
    cents: clips * videoAnimationCents(videoModel) + guided.cents,
    note: pieces.join(", "),
  };
}

/**
 * The views that a clip is paid for. A fall and a landing are cut from the jump's clip where there is one of the object's
 * present picture.
 */
export function clipsToFilm(object: BoardNode, asked: readonly Asked[]): { animation: Animation; facing: Facing }[] {
  const jumps = new Set<Facing>();
  for (const animation of object.animations) {
    if (partOfJump(object, animation) !== "rise") continue;
    for (const facing of FACINGS) {
      const sheet = sheetFor(animation, facing);
      // A guided clip holds other moves too: whether a fall can be cut from it shows only when it is tried.
      if (sheet?.video && !sheet.guide && sheet.base === object.image?.id) jumps.add(facing);
    }
  }
  const clips: { animation: Animation; facing: Facing }[] = [];
  const landings: Asked[] = [];
  for (const one of asked) {
    const part = partOfJump(object, one.animation);
    if (part === "descent" || part === "landing") {
      landings.push(one); // made after all others
      continue;
    }
    clips.push(...one.facings.map((facing) => ({ animation: one.animation, facing })));
    if (part === "rise") for (const facing of one.facings) jumps.add(facing);
  }
  for (const { animation, facings } of landings) {
    for (const facing of facings) {
      if (!jumps.has(facing)) clips.push({ animation, facing });
      jumps.add(facing);
    }
  }
  return clips;
}

/** Only who has a body jumps: a "fall" of leaves is an animation like any other. */
export function partOfJump({ kind }: BoardNode, { name }: Pick<Animation, "name">): ReturnType<typeof jumpNamed> {
  return kind === "character" || kind === "creature" ? jumpNamed(name) : undefined;
}

/** The clips that follow library moves, each showing its moves from every side. */
function guidedClips(animations: readonly Animation[]): { clips: number; cents: number; moves: number } {
  const moves = new Map(animations.flatMap((animation) => moveFor(animation) ?? []).map((move) => [move.name, move]));
  const lengths = moves.size > 0 ? guideClipSeconds([...moves.values()]) : [];
  const seconds = lengths.reduce((sum, length) => sum + Math.max(GUIDE_MIN_SECONDS, Math.ceil(length - 1e-9)), 0);
  return { clips: lengths.length, cents: seconds * GUIDED_CENTS_PER_SECOND, moves: moves.size };
}

/** Drawn animations: strips of frames, or each frame by itself after a quick strip that guides it. */
function estimateDrawing(design: Design, asked: readonly Asked[], model?: string): Estimate {
  const sum = (count: (frames: number) => number) =>
    asked.reduce((total, { animation, facings }) => total + count(animation.frames) * facings.length, 0);
  const strips = sum((frames) => Math.ceil(frames / STRIP_FRAMES));
  if (artLab().animation === "strip") {
    const cents = strips * imageCents(design.style, "pass", model);
    return { images: strips, cents, note: strips > 1 ? counted(strips, "strip") : "" };
  }
  const frames = sum((count) => count);
  return {
    images: strips + frames,
    cents: strips * quickImageCents(model) + frames * imageCents(design.style, "key", model),
    note: `${counted(frames, "frame")} one by one, after a quick guide`,
  };
}

/** What objects cost on shared sheets and each alone, where that is dearer. */
export function sheetChoice(
  design: Design,
  ids: readonly string[],
  model?: string,
): { together: number; apart: number } | null {
  const together = estimate(design, { kind: "concepts", ids }, model).cents;
  const apart = estimate(design, { kind: "concepts", ids, alone: true }, model).cents;
  return apart > together ? { together, apart } : null;
}
