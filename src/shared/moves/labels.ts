import { snakeCase, trimCut } from "../design/keys.ts";
import { motionMove, type OwnMoveInfo, ownMoveInfo } from "./library.ts";
import { isOwnMove } from "./names.ts";

export function moveLabel(name: string): string {
  if (isOwnMove(name)) return ownMoveInfo(name)?.label ?? lastPart(name).replaceAll("_", " ");
  if (name === "hurt_head") return "Hurt (head)";
  const words = name.replaceAll("_", " ");
  return words.charAt(0).toUpperCase() + words.slice(1);
}

function lastPart(id: string): string {
  return id.slice(Math.max(id.lastIndexOf("/"), id.indexOf(":")) + 1);
}

/** The note shown under a move's label; empty when there is nothing to say. */
export function moveNote(name: string): string {
  if (isOwnMove(name)) return ownMoveInfo(name)?.detail ?? "";
  return motionMove(name)?.about ?? "";
}

/** The animation that an own move becomes on an object, when its kind says so. */
export function ownMoveRole(info: OwnMoveInfo): string | undefined {
  switch (info.kind) {
    case "move":
      return /\b(run|running|sprint|charge|dash)\b/i.test(info.label) ? "run" : "walk";
    case "idle":
    case "jump":
    case "attack":
    case "hurt":
    case "death":
      return info.kind;
    default:
      return undefined;
  }
}

/** An own move's label as an animation name: "Spin Kick (fast)" gives spin_kick_fast. */
export function ownMoveSlug(info: OwnMoveInfo): string {
  return trimCut(snakeCase(info.label), 32) || "move";
}
