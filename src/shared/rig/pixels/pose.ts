/**
 * Draws a posed rig as pixel art. Parts stand on whole pixels and turn and bend in steps that move their ends by whole
 * pixels, so the drawing stays as crisp as one made by hand.
 */
import type { Rig } from "../../design/records/rig.ts";
import type { RigPart } from "../../design/records/rig-part.ts";
import { colourKey } from "../../pictures/colours.ts";
import { type Point, type Raster, SOLID } from "../../pictures/raster.ts";
import {
  type Affine,
  apply,
  bendMesh,
  bentPoints,
  type Limb,
  limbOf,
  type Pair,
  partCorners,
  partWidth,
} from "../limbs.ts";
import type { PartState } from "../pose.ts";
import type { PixelPart } from "./parts.ts";

/** Left, top, right and bottom of what was drawn, the last two exclusive. */
export type DrawnBox = [x0: number, y0: number, x1: number, y1: number];

type SnappedPose = {
  /** With a translation in whole pixels of the target. */
  m: Affine;
  bend: number;
  foot: number;
  /** Neither turned, resized, slanted nor bent: its art can be copied as it is. */
  asDrawn: boolean;
};

/** Writes one opaque pixel from a picture's byte index. */
type Put = (x: number, y: number, from: Raster, at: number) => void;

const DEG = Math.PI / 180;

/** Draws a pose with the rig's feet at `at`. Null when nothing of it shows. */
export function drawPixelPose(
  target: Raster,
  rig: Pick<Rig, "parts" | "plan">,
  states: readonly PartState[],
  parts: ReadonlyMap<string, PixelPart>,
  at: Point,
): DrawnBox | null {
  const { width, height, data } = target;
  const [ox, oy] = [Math.round(at.x), Math.round(at.y)];
  const box: DrawnBox = [width, height, 0, 0];
  const put: Put = (x, y, from, index) => {
    if (x < 0 || y < 0 || x >= width || y >= height) return;
    const to = (y * width + x) * 4;
    data[to] = from.data[index]!;
    data[to + 1] = from.data[index + 1]!;
    data[to + 2] = from.data[index + 2]!;
    data[to + 3] = 255;
    box[0] = Math.min(box[0], x);
    box[1] = Math.min(box[1], y);
    box[2] = Math.max(box[2], x + 1);
    box[3] = Math.max(box[3], y + 1);
  };
  for (const state of states) {
    const part = rig.parts[state.index];
    const pixelPart = state.show && part && parts.get(part.name);
    if (!pixelPart) continue;
    const limb = limbOf(rig, part);
    const pose = snapPose(rig, part, pixelPart, state, ox, oy);
    if (limb && (pose.bend !== 0 || pose.foot !== 0)) drawBent(target, rig, part, limb, pose, pixelPart, put);
    else if (pose.asDrawn) drawAsDrawn(part, pose.m, pixelPart, put);
    else drawTurned(target, rig, part, pose.m, pixelPart, put);
  }
  if (box[2] <= box[0]) return null;
  tidy(target, box);
  return box;
}

/** An angle at which a point at the lever's end has moved by whole pixels. */
function stepped(angle: number, lever: number): number {
  const travel = angle * lever;
  return Math.abs(travel) < 1 ? 0 : Math.round(travel) / lever;
}

export function snapPose(
  rig: Pick<Rig, "parts" | "plan">,
  part: RigPart,
  { art }: PixelPart,
  { m, bend, foot }: PartState,
  ox: number,
  oy: number,
): SnappedPose {
  const [w, h] = [partWidth(rig, part), part.height];
  const reach = Math.max(1, ...partCorners(rig, part).map(([x, y]) => Math.hypot(x, y)));
  const theta = Math.atan2(m[1], m[0]);
  const turn = stepped(theta, reach);
  const [c, s] = [Math.cos(theta), Math.sin(theta)];
  const pw = Math.round(art.width * (c * m[0] + s * m[1]));
  const ph = Math.round(art.height * (-s * m[2] + c * m[3]));
  const slant = Math.round((c * m[2] + s * m[3]) * h) / h;
  const [ax, by] = [(pw || 1) / w, (ph || 1) / h];
  const [cos, sin] = [Math.cos(turn), Math.sin(turn)];

  const limb = limbOf(rig, part);
  const length = limb ? Math.sqrt(limb.length2) : 0;
  const snappedBend = limb ? stepped(bend * DEG, length * (1 - limb.at)) / DEG : 0;
  const lever = limb?.end === undefined ? 0 : Math.max(length * (1 - limb.end), w);
  const snappedFoot = lever > 0 ? stepped(foot * DEG, lever) / DEG : 0;
  return {
    m: [
      cos * ax,
      sin * ax,
      cos * slant - sin * by,
      sin * slant + cos * by,
      Math.round(m[4] + ox),
      Math.round(m[5] + oy),
    ],
    bend: snappedBend,
    foot: snappedFoot,
    asDrawn:
      turn === 0 && pw === art.width && ph === art.height && slant === 0 && snappedBend === 0 && snappedFoot === 0,
  };
}

function drawAsDrawn({ pivot, flip }: RigPart, m: Affine, { art }: PixelPart, put: Put): void {
  const { width, height, data } = art;
  const [left, top] = [m[4] - Math.round(pivot.x * width), m[5] - Math.round(pivot.y * height)];
  for (let j = 0; j < height; j++) {
    for (let i = 0; i < width; i++) {
      const at = (j * width + (flip ? width - 1 - i : i)) * 4;
      if (data[at + 3]! >= SOLID) put(left + i, top + j, art, at);
    }
  }
}

/** The whole pixels that points lie in, inside the target. */
function around({ width, height }: Raster, points: readonly Pair[]): DrawnBox {
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)];
  return [
    Math.max(0, Math.floor(Math.min(...xs))),
    Math.max(0, Math.floor(Math.min(...ys))),
    Math.min(width, Math.ceil(Math.max(...xs)) + 1),
    Math.min(height, Math.ceil(Math.max(...ys)) + 1),
  ];
}

function drawTurned(
  target: Raster,
  rig: Pick<Rig, "parts" | "plan">,
  part: RigPart,
  m: Affine,
  { big }: PixelPart,
  put: Put,
): void {
  const [w, h] = [partWidth(rig, part), part.height];
  const det = m[0] * m[3] - m[2] * m[1];
  if (Math.abs(det) < 1e-9) return;
  const corners = partCorners(rig, part).map(([x, y]) => apply(m, x, y));
  const [x0, y0, x1, y1] = around(target, corners);
  for (let py = y0; py < y1; py++) {
    for (let px = x0; px < x1; px++) {
      const [dx, dy] = [px + 0.5 - m[4], py + 0.5 - m[5]];
      const u = (m[3] * dx - m[2] * dy) / det / w + part.pivot.x;
      const v = (-m[1] * dx + m[0] * dy) / det / h + part.pivot.y;
      if (u < 0 || u >= 1 || v < 0 || v >= 1) continue;
      const at = sample(big, part.flip ? 1 - u : u, v);
      if (at >= 0) put(px, py, big, at);
    }
  }
}

/** The byte index of the solid pixel at a place in a picture, or -1. */
function sample({ width, height, data }: Raster, u: number, v: number): number {
  const x = Math.min(width - 1, Math.max(0, Math.floor(u * width)));
  const y = Math.min(height - 1, Math.max(0, Math.floor(v * height)));
  const at = (y * width + x) * 4;
  return data[at + 3]! >= SOLID ? at : -1;
}

function drawBent(
  target: Raster,
  rig: Pick<Rig, "parts" | "plan">,
  part: RigPart,
  limb: Limb,
  { m, bend, foot }: SnappedPose,
  { big }: PixelPart,
  put: Put,
): void {
  const mesh = bendMesh(rig, part, limb);
  const points = bentPoints(mesh, limb, bend, foot).map(([x, y]) => apply(m, x, y));
  const written = new Set<number>();
  for (const triangle of mesh.triangles) {
    const [a, b, c] = triangle.map((point) => points[point]!) as [Pair, Pair, Pair];
    const [uvA, uvB, uvC] = triangle.map((point) => mesh.uv[point]!) as [Pair, Pair, Pair];
    const area = (b[0] - a[0]) * (c[1] - a[1]) - (c[0] - a[0]) * (b[1] - a[1]);
    if (Math.abs(area) < 1e-9) continue;
    const [x0, y0, x1, y1] = around(target, [a, b, c]);
    for (let py = y0; py < y1; py++) {
      for (let px = x0; px < x1; px++) {
        const pixel = py * target.width + px;
        if (written.has(pixel)) continue;
        const [x, y] = [px + 0.5, py + 0.5];
        const wb = ((x - a[0]) * (c[1] - a[1]) - (c[0] - a[0]) * (y - a[1])) / area;
        const wc = ((b[0] - a[0]) * (y - a[1]) - (x - a[0]) * (b[1] - a[1])) / area;
        const wa = 1 - wb - wc;
        if (wa < -1e-6 || wb < -1e-6 || wc < -1e-6) continue;
        const [u, v] = [0, 1].map((k) => uvA[k]! * wa + uvB[k]! * wb + uvC[k]! * wc) as [number, number];
        const at = sample(big, u, v);
        if (at < 0) continue; // a later triangle may have something here
        written.add(pixel);
        put(px, py, big, at);
      }
    }
  }
}

/** Fills single holes in what was drawn, and takes single pixels away. */
function tidy({ width, height, data }: Raster, [x0, y0, x1, y1]: DrawnBox): void {
  const isSolid = (x: number, y: number) =>
    x >= 0 && y >= 0 && x < width && y < height && data[(y * width + x) * 4 + 3]! >= SOLID;
  const holes: [at: number, key: number][] = [];
  const strays: number[] = [];
  for (let y = Math.max(0, y0 - 1); y < Math.min(height, y1 + 1); y++) {
    for (let x = Math.max(0, x0 - 1); x < Math.min(width, x1 + 1); x++) {
      const at = (y * width + x) * 4;
      if (!isSolid(x, y)) {
        if (!isSolid(x - 1, y) || !isSolid(x + 1, y) || !isSolid(x, y - 1) || !isSolid(x, y + 1)) continue;
        const keys = [at - 4, at + 4, at - width * 4, at + width * 4].map((one) => colourKey(data, one));
        const times = keys.map((key) => keys.filter((one) => one === key).length);
        holes.push([at, keys[times.indexOf(Math.max(...times))]!]);
      } else {
        const rows = [y - 1, y, y + 1];
        const neighbours = rows.flatMap((row) => [x - 1, x, x + 1].filter((column) => isSolid(column, row)));
        if (neighbours.length === 1) strays.push(at);
      }
    }
  }
  for (const [at, key] of holes) data.set([key >> 16, (key >> 8) & 255, key & 255, 255], at);
  for (const at of strays) data[at + 3] = 0;
}

/** Poses of a rig for the same rig k times as large, whose parts are prepared at that size. */
export function scaledStates(states: readonly PartState[], k: number): PartState[] {
  return states.map((state) => {
    const [a, b, c, d, e, f] = state.m;
    return { ...state, m: [a, b, c, d, e * k, f * k] };
  });
}
