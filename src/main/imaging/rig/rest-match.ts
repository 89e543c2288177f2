/*
 * Scores how well a rig's rest pose overlaps the object's picture, as shared pixels divided by the
 * pixels that either one has. The picture is cut to its opaque box and shrunk, the rig is drawn at
 * the same scale with its feet on the canvas's bottom edge, and both become masks of 0 and 1. The
 * picture's mask then slides sideways over the pose's, and the best overlap counts.
 */
import type { Rig } from "../../../shared/design/records/rig.ts";
import { round3 } from "../../../shared/numbers.ts";
import { blank, crop, opaqueBox, type Raster, SOLID } from "../../../shared/pictures/raster.ts";
import { channelsAt } from "../../../shared/rig/channels.ts";
import { composeRig } from "../../../shared/rig/pose.ts";
import { resize } from "../resize.ts";
import { drawPose, fittedPictures, type PartPictures } from "./draw-pose.ts";

/** The largest height that the two outlines are compared at. */
const HEIGHT = 128;

/** How closely a rig at rest covers the object's own picture, from 0 to 1. */
export function restPoseMatch(rig: Rig, pictures: PartPictures, base: Raster): number {
  const box = opaqueBox(base);
  if (!box || !rig.height) return 0;
  const height = Math.min(HEIGHT, box.h);
  const scale = height / rig.height;
  const width = Math.max(1, Math.round((box.w * height) / box.h));
  const art = solidOf(resize(crop(base, box), width, height));

  const margin = Math.round(0.5 * width);
  // With a width of 60 and a height of 100 the canvas is 120 by 130. Shifts from -30 to 30 then
  // start reading at columns 0 to 60, so a window of 60 never runs into the next row.
  const canvas = blank(width + 2 * margin, height + Math.round(0.3 * height));
  const origin = { originX: margin + width / 2, originY: canvas.height };
  const states = composeRig(rig, channelsAt(rig, undefined, 0));
  drawPose(canvas, rig, states, fittedPictures(rig, pictures, scale), { scale, ...origin });
  const pose = solidOf(canvas);
  const [artCount, poseCount] = [art, pose].map((mask) => mask.reduce((sum, bit) => sum + bit, 0)) as [number, number];
  if (artCount === 0 || poseCount === 0) return 0;

  const top = canvas.height - height;
  let best = 0;
  // A sword held forward moves the picture's middle far from the feet.
  for (let shift = -margin; shift <= margin; shift++) {
    let both = 0;
    for (let y = 0; y < height; y++) {
      const row = (y + top) * canvas.width + margin + shift;
      for (let x = 0; x < width; x++) both += art[y * width + x]! & pose[row + x]!;
    }
    // poseCount covers the whole canvas, so whatever of the pose sticks out of the window lowers
    // the score too.
    best = Math.max(best, both / (artCount + poseCount - both));
  }
  return round3(best);
}

function solidOf({ data }: Raster): Uint8Array {
  return Uint8Array.from({ length: data.length / 4 }, (_, pixel) => (data[pixel * 4 + 3]! >= SOLID ? 1 : 0));
}
