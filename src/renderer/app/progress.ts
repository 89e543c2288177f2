/*
 * Works out how far a game is from its design alone, with nothing stored, so the answers can't
 * fall behind the design. Conditions are turned into one of three values by progress, and
 * designStep folds the parts of designProgress into a single one. The status functions put the
 * same design into words for the user, apart from those values.
 */
import type { Design } from "../../shared/design/design.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { formOf } from "../../shared/design/story-modules.ts";
import { takesSheet } from "../../shared/planning/stages.ts";
import { counted, figures } from "../window/words.ts";

/** How far a step of making the game is. */
export type Progress = "done" | "progress" | "todo";

export const PROGRESS_LABEL: Record<Progress, string> = { done: "done", progress: "under way", todo: "not started" };

/**
 * Done is asked first, so it wins whatever begun says.
 */
function progress(done: boolean, begun: boolean): Progress {
  return done ? "done" : begun ? "progress" : "todo";
}

export function designProgress({ concept, mechanics, style, characters, lore }: Design) {
  // A section whose body is only blanks doesn't count as written.
  const isWritten = concept.some(({ body }) => body.trim());
  const hasRules = mechanics.length > 0;
  const hasWorld = characters.length + lore.length > 0;
  // Lore of other forms needs no concept. A world made only of such lore leaves this list empty,
  // and the story is done, since every holds for an empty list.
  const drawn = [...characters, ...lore.filter(({ kind }) => ["creature", "place", "thing"].includes(formOf(kind)))];
  return {
    concept: progress(isWritten && hasRules, isWritten || hasRules),
    style: progress(style.moodboard.length > 0 || style.snapshot !== undefined, style.snapshots.length > 0),
    story: progress(hasWorld && drawn.every((element) => element.concept), hasWorld),
  };
}

/** The whole Library step. */
export function libraryStep(design: Design): Progress {
  // Where a sheet is needed, one animation of either sort must exist, and each entry in animations
  // must have its sheet. Rig animations count without one.
  const isMade = (object: BoardNode) =>
    object.image !== undefined &&
    (!takesSheet(object) ||
      (object.animations.length + (object.rig?.anims.length ?? 0) > 0 &&
        object.animations.every(({ sheet }) => sheet)));
  // An empty board would pass every, so its length is asked as well.
  return progress(design.board.length > 0 && design.board.every(isMade), design.board.length > 0);
}

export function libraryStatus({ board, sounds }: Design): string {
  const drawn = board.filter(({ image }) => image).length;
  return `${figures(drawn)} of ${counted(board.length, "object")} drawn · ${counted(sounds.length, "sound")}`;
}

/** The whole Design step. */
export function designStep(design: Design): Progress {
  // One part done and two to do gives "progress": a single started part is enough to begin the
  // step.
  const parts = Object.values(designProgress(design));
  return progress(
    parts.every((part) => part === "done"),
    parts.some((part) => part !== "todo"),
  );
}

export function designStatus({ concept, mechanics, style, characters }: Design): string {
  return [
    concept.length > 0 ? counted(concept.length, "section") : "No game document yet",
    counted(mechanics.length, "mechanic"),
    look(style),
    counted(characters.length, "character"),
  ].join(" · ");
}

function look({ snapshot, snapshots, moodboard }: Design["style"]): string {
  if (snapshot !== undefined)
    return `Look in use: ${snapshots.find(({ id }) => id === snapshot)?.name ?? "a snapshot"}`;
  // A count of zero leaves false here, which the filter drops, so no separator is left dangling.
  // With both gone the joined text is empty and the fallback shows.
  const tried = [
    moodboard.length > 0 && `${counted(moodboard.length, "picture")} on the moodboard`,
    snapshots.length > 0 && `${counted(snapshots.length, "look")} tried`,
  ];
  return tried.filter(Boolean).join(" · ") || "No look picked yet";
}
