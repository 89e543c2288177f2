import type { Design } from "../design/design.ts";
import { byId, byKey } from "../design/lookup.ts";
import type { Facing } from "../design/records/primitives.ts";
import type { ElementRef } from "../design/records/story.ts";
import type { SnapshotShot } from "../design/records/style.ts";
import { refKey } from "../design/story-refs.ts";

/** The keys that running jobs go by. They also stand in files: a job that an earlier studio left is known by its key. */
export const jobKey = {
  cover: "cover",
  styleFrame: "style",
  objectPlan: "objects:plan",
  shot: (snapshotId: string, kind: SnapshotShot["kind"]) => `snapshot:${snapshotId}:${kind}`,
  story: (ref: ElementRef) => `story:${refKey(ref)}`,
  sound: (id: string) => `sound:${id}`,
  concept: (objectId: string) => objectId,
  sheet: (objectId: string) => `${objectId}:sheet`,
  rig: (objectId: string) => `${objectId}:rig`,
  terrain: (objectId: string) => `${objectId}:terrain`,
  frames: (objectId: string, animationId: string, facing: Facing) => `${objectId}:${animationId}:${facing}`,
};

export function isJobOf(objectId: string, key: string): boolean {
  return key === jobKey.concept(objectId) || key.startsWith(`${objectId}:`);
}

export function isAnimationJob(objectId: string, animationId: string, key: string): boolean {
  return key.startsWith(`${objectId}:${animationId}:`);
}

/** Whether what a job is for is in the design. */
export function isThere({ board, sounds, characters, lore, style }: Design, key: string): boolean {
  const [first = "", second = "", third = ""] = key.split(":");
  switch (first) {
    case "sound":
      return byId(sounds).has(second);
    case "story":
      return (second === "character" ? byKey(characters) : byKey(lore)).has(third);
    case "snapshot":
      return byId(style.snapshots).has(second);
    default: {
      const object = byId(board).get(first);
      return object !== undefined && (third === "" || byId(object.animations).has(second));
    }
  }
}

/** What is being made, in words. */
export function generatingName(design: Design, key: string): string {
  const { board, sounds, characters, lore, style } = design;
  const [first = "", second = "", third = ""] = key.split(":");
  const named = () => {
    switch (first) {
      case "cover":
        return "the cover";
      case "style":
        return "the game's screenshot";
      case "objects":
        return "the list of objects";
      case "sound":
        return byId(sounds).get(second)?.name;
      case "story":
        return (second === "character" ? byKey(characters).get(third) : byKey(lore).get(third))?.name;
      case "snapshot":
        return byId(style.snapshots).get(second)?.name;
      default:
        return byId(board).get(first)?.name;
    }
  };
  return named() ?? key;
}
