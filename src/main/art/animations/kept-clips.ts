/**
 * The clips that animations were cut from, kept so that these can be cut again. One that follows a guide has a record beside
 * it, since it shows more moves than those that were asked for first.
 */
import { createHash } from "node:crypto";
import { readdir, readFile } from "node:fs/promises";
import { z } from "zod";
import { type Animation, isOwnMove, type SpriteSheetRef } from "../../../shared/design/records/animation.ts";
import { Facing } from "../../../shared/design/records/primitives.ts";
import type { LibraryMove } from "../../../shared/moves/library.ts";
import { readJson, writeJson, writeText } from "../../games/files.ts";
import { dataPath } from "../../games/game-folder.ts";
import type { ArtHost } from "../road/art-host.ts";
import { VIDEO_FPS, type View } from "./cut-clips.ts";

const frame = z.int().min(0);

/** What the server says of a guide it drew: where each move lies, and how tall the figures are in every frame. */
export const GuidePlan = z.object({
  segments: z.array(z.object({ move: z.string(), start: frame, end: frame, to: frame })),
  heights: z.array(z.array(z.number())),
  fps: z.number().min(1).max(30).default(VIDEO_FPS),
});
export type GuidePlan = z.infer<typeof GuidePlan>;

const KeptClip = z.object({
  /** The object's picture that it was made from, and the views that stand in it side by side. */
  base: z.string(),
  facings: z.array(Facing),
  plan: GuidePlan,
  /** The user's own moves as they were then, by their ids: they can be changed. */
  own: z.record(z.string(), z.string()).default({}),
  /** The views that were cut from it and not used. */
  refused: z.array(z.object({ animation: z.string(), facing: Facing })).default([]),
  /** Since when whatever plays it ends over it. */
  unplayedSince: z.string().optional(),
});
export type KeptClip = z.infer<typeof KeptClip>;

/** Ids come from designs, which may come from anywhere: what isn't one must never become a path. */
function clipPath({ session }: ArtHost, id: string, ending: "mp4" | "json"): string {
  if (!/^[A-Za-z0-9_-]{1,120}$/.test(id)) throw new Error(`"${id.slice(0, 60)}" isn't a clip's id`);
  return dataPath(session.dir, "videos", `${id}.${ending}`);
}

/** The clip that frames were cut from. */
export function clipOf({ clip, id }: SpriteSheetRef): string {
  return clip ?? id;
}

/** All clips that an animation has been cut from, as far back as it is remembered. */
export function clipsOf({ versions, ...now }: Animation): Set<string> {
  return new Set(
    [now, ...versions].flatMap(({ sheet, side, up }) => [sheet, side, up].flatMap((one) => (one ? clipOf(one) : []))),
  );
}

/** The clip, or null when it isn't there any more. */
export async function readClip(host: ArtHost, id: string): Promise<Uint8Array | null> {
  try {
    return await readFile(clipPath(host, id, "mp4"));
  } catch {
    return null; // whoever wants it does without it
  }
}

export async function keepClip(host: ArtHost, id: string, mp4: Uint8Array, record?: KeptClip): Promise<void> {
  await writeText(clipPath(host, id, "mp4"), mp4);
  if (record) await keepRecord(host, id, record);
}

export function keepRecord(host: ArtHost, id: string, record: KeptClip): Promise<void> {
  return writeJson(clipPath(host, id, "json"), record, { compact: true });
}

/** From now on the clip is offered to these views no more. */
export async function refuseClip(host: ArtHost, id: string, record: KeptClip, views: readonly View[]): Promise<void> {
  if (views.length === 0) return;
  record.refused.push(...views.map(({ animation, facing }) => ({ animation, facing })));
  await keepRecord(host, id, record);
}

/** The guided clips that were made from a picture and show just these views. */
export async function keptClips(
  host: ArtHost,
  base: string,
  facings: readonly Facing[],
): Promise<{ id: string; record: KeptClip }[]> {
  const files = await readdir(dataPath(host.session.dir, "videos")).catch(() => []); // there are none yet
  const ids = files.flatMap((file) => /^([\w-]+)\.json$/.exec(file)?.[1] ?? []);
  const inOrder = ids.toSorted().reverse();
  const clips = await Promise.all(
    inOrder.map(async (id) => {
      const record = await recordOf(host, id);
      return record?.base === base && record.facings.join() === facings.join() ? [{ id, record }] : [];
    }),
  );
  return clips.flat();
}

/** What is known of a guided clip; null for any other. */
export async function recordOf(host: ArtHost, id: string): Promise<KeptClip | null> {
  const json = await readJson(clipPath(host, id, "json")).catch(() => null); // without it the clip is only cut as before
  return KeptClip.safeParse(json).data ?? null;
}

/** Tells one state of the user's own moves from another. */
export function ownStates(moves: readonly LibraryMove[]): Record<string, string> {
  const stateOf = ({ frames }: LibraryMove) => createHash("sha1").update(JSON.stringify(frames)).digest("hex");
  return Object.fromEntries(moves.filter(({ name }) => isOwnMove(name)).map((move) => [move.name, stateOf(move)]));
}
