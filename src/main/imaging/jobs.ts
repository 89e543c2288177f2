import { detectGrip } from "../../shared/pictures/grip.ts";
import type { Raster } from "../../shared/pictures/raster.ts";
import { examineRun } from "../playtest/evidence.ts";
import { finishSound } from "../sound/finish.ts";
import { startsFrom } from "./clips/judge.ts";
import { cutClipParts } from "./clips/run.ts";
import { ownColours } from "./cutout/background.ts";
import { decodePng, encodePng } from "./files.ts";
import { withoutMarker } from "./hands/marker.ts";
import { markerColourFor } from "./hands/marker-colours.ts";
import { renderLineup } from "./lineup/lineup.ts";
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
import { figureOf, lastFrame } from "./sheets/frame-pictures.ts";
import { makeTerrain, previewTerrain } from "./terrain/jobs.ts";

/**
 * What the pool's threads can do, by name. Jobs take and give plain data, pictures as PNG files: those are small beside their
 * pixels. A step that needs several operations on one picture is one job, so that it is read and cut out once.
 */
export const pictureJobs = {
  prepareFigure,
  prepareTile,
  prepareBackground,
  prepareStrips,
  preparePieces,
  lastFrame: pngToPng(lastFrame),
  figureOf: pngToPng(figureOf),
  cutFrames,
  layStrips,
  renderLineup,
  cutClipParts,
  makeTerrain,
  previewTerrain,
  startsFrom: async (frame: Uint8Array, sent: Uint8Array) => startsFrom(await decodePng(frame), await decodePng(sent)),
  ownColours: onPng(ownColours),
  markerColourFor: onPng(markerColourFor),
  detectGrip: onPng(detectGrip),
  withoutMarker: async (png: Uint8Array, colour: string, figures?: number) =>
    encodePng(withoutMarker(await decodePng(png), colour, figures)),
  examineRun,
  finishSound,
  boardSheet: async (pngs: readonly Uint8Array[]) => encodePng(boardSheet(await Promise.all(pngs.map(decodePng)))),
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
