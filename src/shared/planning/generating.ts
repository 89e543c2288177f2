import type { Design } from "../design/design.ts";
import { byId, byKey } from "../design/lookup.ts";
import type { Facing } from "../design/records/primitives.ts";
import type { ElementRef } from "../design/records/story.ts";
import type { SnapshotShot } from "../design/records/style.ts";
import { refKey } from "../design/story-refs.ts";

/** The keys that running jobs go by. They also stand in files: a job that an earlier studio left is known by its key. */
export const jobKey = {
  cover: "cover",
  /** By its words: two moments can be painted at once. */
  styleFrame: (caption: string) => `style:${caption.trim()}`,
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

/** What a job is for, as the user calls it. It has an id while it is in the design, and can be removed from it. */
type Subject = { name: string; id?: string };

type Naming = {
  begins: string;
  /** `second` and `third` are the key's further parts. `id` tells an element of the story from another that has its key now. */
  find(design: Design, second: string, third: string, id: string | undefined): Subject | undefined;
};

/**
 * Whatever can be made says here what it is for: then an undo that brings this back brings what was paid for, too. Keys that
 * begin with no word of their own begin with an object's id.
 */
const NAMINGS: Readonly<Record<keyof typeof jobKey, Naming | "object">> = {
  cover: { begins: "cover", find: () => ({ name: "the cover" }) },
  styleFrame: { begins: "style", find: () => ({ name: "the game's screenshot" }) },
  objectPlan: { begins: "objects", find: () => ({ name: "the list of objects" }) },
  shot: { begins: "snapshot", find: ({ style }, id) => byId(style.snapshots).get(id) },
  story: { begins: "story", find: findElement },
  sound: { begins: "sound", find: ({ sounds }, id) => byId(sounds).get(id) },
  concept: "object",
  sheet: "object",
  rig: "object",
  terrain: "object",
  frames: "object",
};

function findElement({ characters, lore }: Design, kind: string, key: string, id?: string): Subject | undefined {
  if (kind === "character") return id === undefined ? byKey(characters).get(key) : byId(characters).get(id);
  return id === undefined ? byKey(lore).get(key) : byId(lore).get(id);
}

export function subjectOf(design: Design, key: string, id?: string): Subject | undefined {
  const [first = "", second = "", third = ""] = key.split(":");
  for (const naming of Object.values(NAMINGS)) {
    if (naming !== "object" && naming.begins === first) return naming.find(design, second, third, id);
  }
  const object = byId(design.board).get(first);
  const isWhole = third === "" || byId(object?.animations ?? []).has(second);
  return object && { name: object.name, ...(isWhole && { id: object.id }) };
}

/** What is being made, in words. */
export function generatingName(design: Design, key: string): string {
  return subjectOf(design, key)?.name ?? key;
}
