/**
 * The game puts held items into its figures' hands. So a figure is drawn with an empty hand that a small square marks,
 * and an item as if it were held. Later steps read the marker's colour back from the stored prompt.
 */
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { HeldUse } from "../../shared/design/records/traits.ts";

/** For pictures of several frames or views, and for a single one. */
export const EMPTY_HANDS =
  "Empty-handed: holds no tool, weapon or item in any frame, even if one is described; the game draws held items separately. For a swing, strike or use, the hand moves as if gripping a handle, fist closed.";
const EMPTY_HANDS_ONE =
  "Empty-handed: holds no tool, weapon or item, even if one is described; the game draws held items separately.";

const MARKER_NAMES: Readonly<Record<string, string>> = { "#00FF00": "green", "#00FFFF": "cyan", "#FFFF00": "yellow" };

export function HAND_MARKER(colour: string, one = false): string {
  const hex = colour.trim().toUpperCase();
  return `Hand marker: ${one ? "" : "in every frame (and view), "}one small square of solid pure ${MARKER_NAMES[hex] ?? "bright"} ${hex}, about a twentieth of the character's height, exactly on the front hand (the hand nearest the viewer), covering the closed fist. Nothing else in the image uses that colour.`;
}

const DIAGONAL =
  "pointing diagonally up and to the right at 45 degrees, handle or grip at the bottom-left, head, blade or tip at the top-right, as if held in a hand, drawn with no hand";

export const HELD_POSE: Readonly<Record<HeldUse, string>> = {
  swing: DIAGONAL,
  thrust: DIAGONAL,
  aim: "pointing straight right, grip at the left, muzzle or tip at the right end, as if held in a hand, drawn with no hand",
  hold: "upright, handle at the bottom, as if held in a hand, drawn with no hand",
  throw: "shown whole, centred",
};

/** The pose of an item that is held in the hand; a character's `held` says nothing of how it is drawn. */
function heldPose({ kind, held }: Pick<BoardNode, "kind" | "held">): string | undefined {
  return held && kind !== "character" && kind !== "creature" ? HELD_POSE[held] : undefined;
}

export function isHeldItem(object: Pick<BoardNode, "kind" | "held">): boolean {
  return heldPose(object) !== undefined;
}

type Hands = {
  marker: string;
  /** The figure is drawn empty-handed in this game. */
  empty: boolean;
  /** One picture, not several frames or views. */
  one: boolean;
};

/** The prompt with the hand lines that it lacks. The key background stays last. */
export function withHands(prompt: string, object: Pick<BoardNode, "kind" | "held">, hands: Hands): string {
  const pose = heldPose(object);
  const lines = prompt.split("\n");
  const posed = pose ? lines.findIndex((line) => line.startsWith("Pose: ")) : -1;
  if (posed >= 0) return lines.with(posed, `Pose: ${pose}.`).join("\n");

  const wanted = pose ? [`Held pose: ${pose}.`] : hands.empty ? emptyHands(hands) : [];
  const missing = wanted.filter((line) => !prompt.includes(line));
  const last = lines.at(-1) ?? "";
  const isKeyed = lines.length > 1 && (last.startsWith("Background:") || last.includes("#FF00FF"));
  return lines.toSpliced(isKeyed ? -1 : lines.length, 0, ...missing).join("\n");
}

function emptyHands({ marker, one }: Pick<Hands, "marker" | "one">): string[] {
  return [one ? EMPTY_HANDS_ONE : EMPTY_HANDS, HAND_MARKER(marker, one)];
}

/** The hand lines for a sheet of pieces, which names them. */
export function piecesHands(
  objects: readonly BoardNode[],
  marker: string,
  isEmpty: (object: BoardNode) => boolean,
): string {
  const figures = objects.filter(isEmpty).map(({ name }) => name);
  const items = objects.flatMap((object, at) => {
    const pose = heldPose(object);
    return pose ? [`piece ${at + 1} (${object.name}) is drawn ${pose}`] : [];
  });
  return [
    ...(figures.length > 0 ? [`${figures.join(", ")}: ${emptyHands({ marker, one: false }).join(" ")}`] : []),
    ...(items.length > 0 ? [`Held items: ${items.join("; ")}.`] : []),
  ].join("\n");
}
