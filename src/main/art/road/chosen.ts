import type { Design } from "../../../shared/design/design.ts";
import { byId } from "../../../shared/design/lookup.ts";
import type { ImageRef } from "../../../shared/design/records/image.ts";
import { FACINGS } from "../../../shared/design/records/primitives.ts";
import type { ElementRef } from "../../../shared/design/records/story.ts";
import { jobKey } from "../../../shared/planning/generating.ts";
import type { Change } from "../../session/project-session.ts";
import type { ArtHost } from "./art-host.ts";
import { overtake } from "./paid-jobs.ts";
import { isRestoring, stepsOf } from "./recuts.ts";

/**
 * An edit has something show art that is there: an earlier one that was picked, or the user's own concept art, which the window
 * brings by an edit. What was paid for before that is outdone. An undo picks nothing.
 */
export async function overtakeChosen(host: ArtHost, change: Change): Promise<void> {
  const { before, after, edits } = change;
  const isUndo = isRestoring(edits);
  const isPicked = (was: ImageRef | undefined, now: ImageRef | undefined, earlier: readonly ImageRef[]) =>
    !isUndo && now?.id !== was?.id && earlier.some(({ id }) => id === now?.id);
  const objects = changed(before.board, after.board).flatMap(([was, { id, image, sheet }]) => [
    ...(isPicked(was.image, image, was.versions) ? [jobKey.concept(id)] : []),
    ...(isPicked(was.sheet, sheet, was.sheetVersions) ? [jobKey.sheet(id)] : []),
  ]);
  const entries = (kind: ElementRef["kind"], { characters, lore }: Design, now: Design) =>
    (kind === "character" ? changed(characters, now.characters) : changed(lore, now.lore)).flatMap(
      ([was, { key, concept }]) => {
        const isOwn = concept?.source === "uploaded" && concept.id !== was.concept?.id;
        return isOwn || isPicked(was.concept, concept, was.concepts) ? [jobKey.story({ kind, key })] : [];
      },
    );
  const animations = edits
    .flatMap(stepsOf)
    .flatMap((step) =>
      step.type === "animation.restore" ? FACINGS.map((facing) => jobKey.frames(step.nodeId, step.id, facing)) : [],
    );
  const come = [...objects, ...entries("character", before, after), ...entries("lore", before, after), ...animations];
  if (come.length > 0) await overtake(host, come);
}

/** What was there and is another now, as it was and as it is. */
function changed<One extends { id: string }>(old: readonly One[], now: readonly One[]): [One, One][] {
  if (old === now) return [];
  return now.flatMap((one): [One, One][] => {
    const was = byId(old).get(one.id);
    return was && was !== one ? [[was, one]] : [];
  });
}
