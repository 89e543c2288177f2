/*
 * Renders each body part of a figure from its own SVG and returns the parts as separate cut-outs,
 * keyed by name. Each is cropped to what is drawn, so sizes differ and the place in the square is
 * lost.
 */
import { bounds, crop, type Raster } from "../../../shared/pictures/raster.ts";
import { drawn } from "./drawn-pictures.ts";

/** The parts of a hero as a model draws them for a rig, each upright and by itself. Units as in the other drawings. */
const INK = `stroke="#1c1424" stroke-width="12" stroke-linejoin="round" stroke-linecap="round"`;

/**
 * Each part has the whole square to itself, so coordinates of different parts don't fit together.
 */
const PARTS = {
  torso: `<g ${INK}><path d="M380 200 Q500 150 620 200 L640 700 Q500 760 360 700 Z" fill="#c8453c"/>
    <path d="M358 620 L642 620 L640 700 Q500 760 360 700 Z" fill="#6b4226"/><circle cx="560" cy="380" r="46" fill="#f0c040"/></g>`,
  head: `<g ${INK}><circle cx="500" cy="500" r="280" fill="#f4c89c"/>
    <path d="M220 500 Q200 200 500 190 Q800 200 780 460 Q640 380 440 400 Q300 420 220 500 Z" fill="#5a3820"/>
    <ellipse cx="660" cy="520" rx="34" ry="56" fill="#ffffff"/></g><circle cx="672" cy="530" r="20" fill="#101018"/>`,
  arm_front: `<g ${INK}><path d="M430 100 Q500 60 570 100 L560 640 L440 640 Z" fill="#c8453c"/>
    <path d="M444 560 L556 560 L548 800 L452 800 Z" fill="#f0c090"/><circle cx="500" cy="850" r="74" fill="#f0c090"/></g>`,
  leg_front: `<g ${INK}><path d="M420 60 Q500 20 580 60 L560 840 L440 840 Z" fill="#3c5a8c"/>
    <path d="M436 780 L564 780 L570 860 Q680 870 680 940 L430 940 Z" fill="#5a3a24"/></g>`,
} as const;

export type DrawnPart = keyof typeof PARTS;

/**
 * The size is the side of the square, not of a part: at 512, an outline of 12 units is about 6
 * pixels wide.
 */
export async function drawnParts(size = 512): Promise<Map<DrawnPart, Raster>> {
  const parts = new Map<DrawnPart, Raster>();
  for (const [name, svg] of Object.entries(PARTS)) {
    // The figure is taken rather than the picture, which has the backdrop and its unevenness.
    const { figure } = await drawn(svg, size);
    parts.set(name as DrawnPart, crop(figure, bounds(figure)!));
  }
  return parts;
}
