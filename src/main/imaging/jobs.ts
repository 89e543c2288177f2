import { detectGrip } from "../../shared/pictures/grip.ts";
import type { Raster } from "../../shared/pictures/raster.ts";
import { exportIcon, exportObject } from "../godot/export/object-art.ts";
import { exportSound } from "../godot/export/sound-file.ts";
import { examineRun } from "../playtest/evidence.ts";
import { finishSound } from "../sound/finish.ts";
import { characterPicture, drawnFigures, firstFrame } from "./clips/first-frame.ts";
import { startsFrom } from "./clips/judge.ts";
import { cutClipParts } from "./clips/run.ts";
import { ownColours } from "./cutout/background.ts";
import { decodePng, encodePng, isBlank, isPicture, referencePicture, storedPicture, thumbnail } from "./files.ts";
import { withoutMarker } from "./hands/marker.ts";
import { markerColourFor } from "./hands/marker-colours.ts";
import { libraryPicture, librarySheet } from "./library-sheet.ts";
import { lookTarget } from "./light/look.ts";
import { renderLineup } from "./lineup/lineup.ts";
import { measureBuild } from "./measures/body-build.ts";
import {
  cutFrames,
  layStrips,
  prepareBackground,
  prepareFigure,
  preparePieces,
  prepareStrips,
  prepareTile,
} from "./prepare.ts";
import { boardSheet } from "./resize.ts";
import { rigJobs } from "./rig/jobs.ts";
import { frameRow, scaleSheet } from "./sheets/compose.ts";
import { figureOf, lastFrame } from "./sheets/frame-pictures.ts";
import { paletteOf, spritePalette } from "./sheets/palette.ts";
import { makeTerrain, previewTerrain } from "./terrain/jobs.ts";

/**
 * What the pool's threads can do, by name. Jobs take and give plain data, pictures as PNG files: those are small beside their
 * pixels. A step that needs several operations on one picture is one job, so that it is read and cut out once.
 * Whether a change did good is measured on pictures whose true cut-out is known (`testing/`); look at those in `test/.artifacts`.
 */
export const pictureJobs = {
  storedPicture,
  isPicture,
  isBlank,
  referencePicture,
  thumbnail,
  prepareFigure,
  prepareTile,
  prepareBackground,
  prepareStrips,
  preparePieces,
  frameRow: pngToPng(frameRow),
  scaleSheet: pngToPng(scaleSheet),
  lastFrame: pngToPng(lastFrame),
  figureOf: pngToPng(figureOf),
  cutFrames,
  layStrips,
  renderLineup,
  libraryPicture,
  librarySheet,
  cutClipParts,
  drawnFigures,
  firstFrame,
  characterPicture,
  makeTerrain,
  previewTerrain,
  startsFrom: async (frame: Uint8Array, sent: Uint8Array) => startsFrom(await decodePng(frame), await decodePng(sent)),
  ...rigJobs,
  measureBuild: onPng(measureBuild),
  /** The few colours that stand for a whole picture. */
  mainColours: async (png: Uint8Array, count: number) => paletteOf(await decodePng(await thumbnail(png, 192)), count),
  spritePalette: async (pngs: readonly Uint8Array[]) => spritePalette(await Promise.all(pngs.map(decodePng))),
  ownColours: onPng(ownColours),
  markerColourFor: onPng(markerColourFor),
  detectGrip: onPng(detectGrip),
  withoutMarker: async (png: Uint8Array, colour: string, figures?: number) =>
    encodePng(withoutMarker(await decodePng(png), colour, figures)),
  examineRun,
  finishSound,
  exportObject,
  exportIcon,
  exportSound,
  lookTarget: onPng(lookTarget),
  boardSheet: async (pngs: readonly Uint8Array[], cell?: number) =>
    encodePng(boardSheet(await Promise.all(pngs.map(decodePng)), cell)),
};

export type PictureJobs = typeof pictureJobs;

function onPng<Rest extends unknown[], Result>(work: (picture: Raster, ...rest: Rest) => Result) {
  return async (png: Uint8Array, ...rest: Rest): Promise<Result> => work(await decodePng(png), ...rest);
}

/** The same for work that gives a picture, or null when it finds none. */
function pngToPng<Rest extends unknown[]>(work: (picture: Raster, ...rest: Rest) => Raster | null) {
  return async (png: Uint8Array, ...rest: Rest): Promise<Uint8Array | null> => {
    const picture = work(await decodePng(png), ...rest);
    return picture && encodePng(picture);
  };
}
