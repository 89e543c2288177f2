/** The pictures that steer how all others are drawn: the snapshot in use, and the game's own screenshot. */
import type { ImageRef } from "../design/records/image.ts";
import type { Snapshot, SnapshotShot, Style } from "../design/records/style.ts";

/** The most style references that go with one picture request. */
export const STYLE_REFERENCE_COUNT = 4;

/** The order in which a snapshot's pictures lead as references. */
export const SHOT_RANK: Readonly<Record<SnapshotShot["kind"], number>> = {
  level: 0,
  moment: 1,
  cast: 2,
  title: 3,
  ui: 4,
};

export function shotsByRank(shots: readonly SnapshotShot[]): ImageRef[] {
  return shots.toSorted((a, b) => SHOT_RANK[a.kind] - SHOT_RANK[b.kind]).flatMap(({ image }) => (image ? [image] : []));
}

/** The snapshot in use. One without a drawn picture steers nothing yet. */
export function lookInUse(style: Pick<Style, "snapshot" | "snapshots">): Snapshot | undefined {
  const snapshot = style.snapshots.find(({ id }) => id === style.snapshot);
  return snapshot?.shots.some((shot) => shot.image) ? snapshot : undefined;
}

/** The picture that every generated image is fitted to. */
export function lookFrame(style: Style): ImageRef | null {
  const pinned = style.moodboard.findLast((pin) => pin.frame);
  if (pinned) return pinned.image;
  const level = lookInUse(style)?.shots.find((shot) => shot.kind === "level" && shot.image)?.image;
  return level && style.references.some(({ id }) => id === level.id) ? level : null;
}

export function framePinned(style: Pick<Style, "moodboard">): boolean {
  return style.moodboard.some((pin) => pin.frame);
}
