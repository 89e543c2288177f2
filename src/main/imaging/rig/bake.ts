import type { AnimEvent } from "../../../shared/design/records/animation.ts";
import type { Rig, RigAnim } from "../../../shared/design/records/rig.ts";
import { round1, round2 } from "../../../shared/numbers.ts";
import type { Palette } from "../../../shared/pictures/colours.ts";
import { around, blank, bounds, type Point, paste, type Raster } from "../../../shared/pictures/raster.ts";
import { resolveAnim } from "../../../shared/rig/channels.ts";
import { apply, bendAngle, bendMesh, bentPoints, limbOf, partCorners } from "../../../shared/rig/limbs.ts";
import { pixelParts } from "../../../shared/rig/pixels/parts.ts";
import { drawPixelPose } from "../../../shared/rig/pixels/pose.ts";
import { type PartState, sampleRig, socketPoint } from "../../../shared/rig/pose.ts";
import { cropPadded } from "../clips/frames.ts";
import { drawPose, fittedPictures, isBent, type PartPictures } from "./draw-pose.ts";

type BakeOptions = {
  fps?: number;
  /** Pixels of the sheet per game pixel, for smooth art. */
  texel: number;
  /** For pixel art. */
  palette?: Palette;
  /** Which of the wanted animations loop, where their clips don't say it right. */
  loops?: Readonly<Record<string, boolean>>;
};

type Hand = { x: number; y: number; angle: number };

export type BakedClip = {
  /** As it was asked for; the rig may have played another for it. */
  name: string;
  fps: number;
  loop: boolean;
  /** All frames in one row. */
  sheet: Raster;
  frames: number;
  /** Where the hand is in every frame, when the rig has one. */
  hands?: Hand[];
  events: AnimEvent[];
  /** Something held is used in it. */
  use: boolean;
  /** The game px per second at which it plays at its own speed. */
  pace?: number;
};

/** Clips as sheets whose cells have one size. The feet stand in the middle of a cell, at the line `feet` from its top. */
export type BakedRig = { w: number; h: number; feet: number; anims: BakedClip[] };

/** Animations in which something held is used. */
const USE_PREFIXES = ["attack", "use", "punch", "shoot", "throw", "swing", "cast"];

/** Nobody sees more pictures a second of someone who breathes. */
const IDLE_RATE = 0.67;

type Take = { name: string; clip: RigAnim; fps: number; loop: boolean; poses: PartState[][] };

/** Draws a rig's animations frame by frame, for games that play pictures. The rig is already in the game's size. */
export function bakeRig(
  rig: Rig,
  pictures: PartPictures,
  names: readonly string[],
  { fps = 12, texel: texels, palette, loops = {} }: BakeOptions,
): BakedRig {
  const texel = palette ? 1 : texels;
  const takes = names.flatMap((name): Take[] => {
    const clip = resolveAnim(rig, name);
    if (!clip) return [];
    const rate = clip.name === "idle" ? Math.max(4, Math.round(IDLE_RATE * fps)) : fps;
    const loop = loops[name] ?? clip.loop;
    const poses = bakeTimes(clip.length, loop, rate).map((time) => sampleRig(rig, clip.name, time));
    return [{ name, clip, fps: rate, loop, poses }];
  });

  const reach = reachOf(
    rig,
    takes.flatMap(({ poses }) => poses.flat()),
  );
  const pad = 2;
  const middle = Math.ceil(reach.half * texel) + pad;
  const line = Math.ceil(reach.top * texel) + pad;
  const height = line + Math.ceil(reach.bottom * texel) + pad;
  const draw = painter(rig, pictures, texel, palette);
  const drawn = takes.map(({ poses }) =>
    poses.map((states) => {
      const frame = blank(2 * middle, height);
      draw(frame, states, { x: middle, y: line });
      return frame;
    }),
  );

  const box = around(drawn.flat().flatMap((frame) => bounds(frame, 8) ?? []));
  const w = box ? 2 * (Math.max(middle - box.x, box.x + box.w - middle) + 1) : 2 * middle;
  const y = box ? Math.max(0, box.y - 1) : 0;
  const h = (box ? Math.min(height, box.y + box.h + 1) : height) - y;
  const feet = line - y;

  const onPixel = palette ? Math.round : round2;
  const anims = takes.map(({ name, clip, fps: rate, loop, poses }, i): BakedClip => {
    const sheet = blank(w * poses.length, h);
    drawn[i]!.forEach((frame, k) => {
      paste(sheet, cropPadded({ picture: frame, x: 0, y: 0 }, { x: middle - w / 2, y, w, h }), k * w, 0);
    });
    const hands = poses.flatMap((states) => {
      const hand = handOf(rig, states);
      if (!hand) return [];
      return { x: onPixel(hand.x * texel + w / 2), y: onPixel(hand.y * texel + feet), angle: round2(hand.angle) };
    });
    const isUse = (anim: string) => USE_PREFIXES.some((prefix) => anim.startsWith(prefix));
    return {
      name,
      fps: rate,
      loop,
      sheet,
      frames: poses.length,
      ...(hands.length === poses.length && { hands }),
      events: eventsOf(clip, loop, poses.length),
      use: isUse(name) || isUse(clip.name),
      ...(loop && clip.stride && { pace: round1(clip.stride / clip.length) }),
    };
  });
  return { w, h, feet, anims };
}

/** Draws poses with their feet at a place, smooth or as pixel art. */
function painter(rig: Rig, pictures: PartPictures, scale: number, palette: Palette | undefined) {
  if (palette) {
    const parts = pixelParts(rig, pictures, palette);
    return (frame: Raster, states: PartState[], feet: Point) => void drawPixelPose(frame, rig, states, parts, feet);
  }
  const fitted = fittedPictures(rig, pictures, scale);
  return (frame: Raster, states: PartState[], { x, y }: Point) =>
    drawPose(frame, rig, states, fitted, { scale, originX: x, originY: y });
}

/** When each frame is taken. A loop ends a step before it begins again, other clips with their last moment. */
export function bakeTimes(length: number, loop: boolean, fps: number): number[] {
  const steps = Math.max(1, Math.round(length * fps));
  return Array.from({ length: loop ? steps : steps + 1 }, (_, i) => (i * length) / steps);
}

function eventsOf({ events, length }: RigAnim, loop: boolean, frames: number): AnimEvent[] {
  const span = Math.max(1e-6, loop ? length : (length * frames) / Math.max(1, frames - 1));
  return events.map(({ t, type, name }) => {
    const frame = Math.min(frames - 1, Math.floor((t / span) * frames + 1e-6));
    return { frame, type, ...(name && { name }) };
  });
}

/** How far all poses reach from the feet, in game px. */
function reachOf(rig: Rig, states: readonly PartState[]): { half: number; top: number; bottom: number } {
  const reach = { half: 1, top: 1, bottom: 0 };
  for (const state of states) {
    const part = rig.parts[state.index]!;
    if (!state.show) continue;
    const limb = isBent(state) ? limbOf(rig, part) : undefined;
    const points = limb ? bentPoints(bendMesh(rig, part, limb), limb, state.bend, state.foot) : partCorners(rig, part);
    for (const point of points) {
      const [x, y] = apply(state.m, ...point);
      reach.half = Math.max(reach.half, Math.abs(x));
      reach.top = Math.max(reach.top, -y);
      reach.bottom = Math.max(reach.bottom, y);
    }
  }
  return reach;
}

/** Where the hand is in a pose, and the way its arm points there; nothing for a rig without a hand. */
function handOf(rig: Rig, states: readonly PartState[]): Hand | null {
  const socket = rig.sockets.find(({ name }) => name === "hand");
  const state = socket && states.find(({ name }) => name === socket.part);
  const point = socketPoint(rig, states, "hand");
  if (!state || !point) return null;
  const [, , c, d] = state.m;
  const limb = limbOf(rig, rig.parts[state.index]!);
  const share = limb ? (socket.x * limb.tip[0] + socket.y * limb.tip[1]) / limb.length2 : 0;
  const bend = limb ? bendAngle(limb, share, state.bend, state.foot) : 0;
  return { x: point[0], y: point[1], angle: (Math.atan2(d, c) * 180) / Math.PI + bend };
}
