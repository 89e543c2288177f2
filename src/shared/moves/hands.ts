import type { Design } from "../design/design.ts";
import { formatOf } from "../design/node-facts.ts";
import type { BoardNode } from "../design/records/node.ts";

/**
 * A hand marker is a small square that the image model draws on the front hand of an empty-handed figure, so that the
 * game can put the held item there. These are its colours, the first that stands clear of the figure's own being used.
 */
export const MARKER_COLOURS = ["#00FF00", "#00FFFF", "#FFFF00"] as const;

export function handsOf(node: Pick<BoardNode, "kind" | "hands">): "empty" | "drawn" {
  return node.hands ?? (node.kind === "character" ? "empty" : "drawn");
}

export function isEmptyHanded(node: BoardNode): boolean {
  return (
    handsOf(node) === "empty" &&
    formatOf(node) === "sprite" &&
    node.kind !== "tile" &&
    node.kind !== "environment" &&
    node.kind !== "ui"
  );
}

/** True when the game has an item that is held in the hand. */
function holdsItems(design: Design): boolean {
  return design.board.some((node) => node.held !== undefined);
}

/** True when the object is drawn empty-handed in this game: a character left at the default is once there are held items. */
export function emptyHandedIn(design: Design, node: BoardNode): boolean {
  return isEmptyHanded(node) && (node.hands === "empty" || holdsItems(design));
}

/** The marker colour that a picture's prompt asked for. */
export function markerInPrompt(prompt: string | undefined): string | undefined {
  return prompt?.match(/Hand marker:.*?(#[0-9a-fA-F]{6})/)?.[1]?.toUpperCase();
}
