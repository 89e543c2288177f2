import type { Style } from "../design/records/style.ts";
import { ACTION_ROGUELITE_1 } from "./action-roguelite.ts";
import { GameReference, type Support } from "./reference.ts";

export const REFERENCES: readonly GameReference[] = [ACTION_ROGUELITE_1].map((study) => GameReference.parse(study));

/** Stands before a reference's art direction inside a game's own notes on its look. */
export const REFERENCE_LOOK = "The reference's look:";

/** The parts of a reference's text, in their order. */
export const REFERENCE_PARTS = [
  "look",
  "camera",
  "movement",
  "combat",
  "hud",
  "ui",
  "screens",
  "flow",
  "systems",
  "levels",
  "gaps",
] as const;
export type ReferencePart = (typeof REFERENCE_PARTS)[number];

/** The reference that an AI names by its id or its name. */
export function referenceOf(ref: string): GameReference | undefined {
  const asked = ref.trim().toLowerCase();
  const id = asked.replace(/\s+/g, "-");
  return REFERENCES.find((study) => study.id === asked || study.name.toLowerCase() === asked || study.id === id);
}

/** The reference that a game follows, also under the id that it had when the game was made. */
export function followedReference(style: Pick<Style, "reference">): GameReference | undefined {
  const id = style.reference?.trim().toLowerCase();
  return id ? REFERENCES.find((study) => study.id === id || study.was?.id === id) : undefined;
}

/** What a game like it needs beyond what the engine brings. */
export function referenceGaps(ref: GameReference): Support[] {
  return ref.support.filter(({ status }) => status !== "supported");
}

function nameMark(name: string): string {
  return `Like ${name}:`;
}

/** The notes on a game's look as an AI or a picture model may read them: old ones can name the game behind a reference. */
export function directionOf(style: Pick<Style, "direction" | "reference">): string {
  const notes = style.direction.trim();
  const was = followedReference(style)?.was;
  return was ? notes.replaceAll(nameMark(was.name), REFERENCE_LOOK) : notes;
}

/** Where a reference's art direction begins in a game's notes, or -1. What stands before it is the game's own. */
export function referenceLookAt(notes: string, ref: GameReference): number {
  const marks = [REFERENCE_LOOK, nameMark(ref.name), ...(ref.was ? [nameMark(ref.was.name)] : [])];
  const found = marks.map((mark) => notes.indexOf(mark)).filter((at) => at >= 0);
  return found.length > 0 ? Math.min(...found) : -1;
}

/** The notes on a game's look without what a reference has added to them. */
export function ownNotes(style: Pick<Style, "direction" | "reference">): string {
  const followed = followedReference(style);
  const at = followed ? referenceLookAt(style.direction, followed) : -1;
  return at < 0 ? style.direction : style.direction.slice(0, at).trimEnd();
}

/** Whether a style reference's prompt marks it as a picture of the retired reference boards, which steer nothing. */
export function boardOf(prompt: string | undefined): "retired" | null {
  return /^reference:[a-z0-9-]+\/.+$/.test(prompt ?? "") ? "retired" : null;
}
