/*
 * Runs the rig's imaging functions on PNG bytes instead of rasters. A job decodes its input files,
 * hands the rasters to the imported function of its own name and encodes any picture that comes
 * back. Jobs share no state, so a part is decoded anew whenever it is passed in.
 */
import type { Rig } from "../../../shared/design/records/rig.ts";
import type { Raster } from "../../../shared/pictures/raster.ts";
import { decodePng, encodePng } from "../files.ts";
import { type BakedClip, type BakedRig, bakeRig } from "./bake.ts";
import type { PartPictures } from "./draw-pose.ts";
import { matchColours } from "./match-colours.ts";
import { measurePart } from "./measure-part.ts";
import { type PlacedParts, type PlaceRequest, placeParts, placePiece } from "./place-parts.ts";
import { type PoseCell, renderPoseSheet } from "./pose-sheet.ts";
import { restPoseMatch } from "./rest-match.ts";

/** The same record with its pictures as PNG files. */
type AsFiles<Kind> = { [Field in keyof Kind]: Kind[Field] extends Raster ? Uint8Array : Kind[Field] };

/** A rig's part pictures as PNG files, by the name of the part that each was drawn for. */
type PartFiles = Readonly<Record<string, Uint8Array>>;

/**
 * Promise.all keeps the order of the record's entries, so the map has it too. One file that can't
 * be decoded fails the whole job.
 */
async function readParts(files: PartFiles): Promise<PartPictures> {
  return new Map(
    await Promise.all(Object.entries(files).map(async ([name, png]) => [name, await decodePng(png)] as const)),
  );
}

export const rigJobs = {
  measurePart: async (part: Uint8Array) => measurePart(await decodePng(part)),

  matchColours: async (part: Uint8Array, reference: Uint8Array) => {
    const { raster, shifted } = matchColours(await decodePng(part), await decodePng(reference));
    // A shift of 0 returns the very bytes that came in, which saves encoding an unchanged picture.
    return { png: shifted === 0 ? part : await encodePng(raster), shifted };
  },

  // Only null skips the decoding of the base and is passed on as it is.
  placeParts: async (base: Uint8Array | null, parts: PartFiles, request: PlaceRequest): Promise<PlacedParts> =>
    placeParts(base && (await decodePng(base)), await readParts(parts), request),

  placePiece: async (picture: Uint8Array, height: number): Promise<PlacedParts> =>
    placePiece(await decodePng(picture), height),

  restPoseMatch: async (rig: Rig, parts: PartFiles, base: Uint8Array) =>
    restPoseMatch(rig, await readParts(parts), await decodePng(base)),

  renderPoseSheet: async (
    rig: Rig,
    parts: PartFiles,
    cells?: readonly PoseCell[],
    options?: Parameters<typeof renderPoseSheet>[3],
  ) => encodePng(renderPoseSheet(rig, await readParts(parts), cells, options)),

  bakeRig: async (
    rig: Rig,
    parts: PartFiles,
    names: readonly string[],
    options: Parameters<typeof bakeRig>[3],
  ): Promise<Omit<BakedRig, "anims"> & { anims: AsFiles<BakedClip>[] }> => {
    const baked = bakeRig(rig, await readParts(parts), names, options);
    // Only the sheet is replaced in a copy of each clip, and the clips keep their order although
    // they are encoded concurrently.
    const anims = baked.anims.map(async (clip) => ({ ...clip, sheet: await encodePng(clip.sheet) }));
    return { ...baked, anims: await Promise.all(anims) };
  },
};
