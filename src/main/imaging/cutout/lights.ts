import { luma } from "../../../shared/pictures/colours.ts";
import { type Raster, spread } from "../../../shared/pictures/raster.ts";
import { BACKDROP, type Cells, FIGURE, LIGHT } from "./cells.ts";
import type { Ground } from "./ground.ts";
import { LIGHT_SLOPE } from "./pieces.ts";

/** Light is followed inwards in steps of so much, and outwards until it is fainter than this, or so many cells. */
const LEVEL = 6;
const FAINTEST = 7;
const FURTHEST = 24;

/**
 * The own colour of the light, smoke or glass around every cell: red, green and blue, and a weight that they are multiplied
 * by. Null when there is none.
 */
export function lightColours(cells: Cells): Float32Array | null {
  const { picture, behind, marks, awayOf, slopeOf, queue } = cells;
  const { width, height, data } = picture;
  if (!marks.includes(LIGHT)) return null;
  const levelOf = (cell: number) => Math.floor(awayOf(cell) / LEVEL);
  // Out to its faint end, and in to where it is densest.
  const tops = new Uint8Array(marks.length); // the highest level on the way in
  const steps = new Uint8Array(marks.length); // on the way out
  spread(picture, queue, collect(marks, queue), (cell, from) => {
    if (marks[cell] === LIGHT || steps[from]! > FURTHEST) return false;
    const isOutside = marks[cell] === BACKDROP;
    const top = Math.max(tops[from]!, levelOf(from));
    if (isOutside ? awayOf(cell) < FAINTEST : slopeOf(cell) >= LIGHT_SLOPE || levelOf(cell) < top - 1) return false;
    if (isOutside) steps[cell] = steps[from]! + 1;
    else tops[cell] = top;
    marks[cell] = LIGHT;
    return true;
  });
  const lengths = lengthsOf(cells, levelOf);
  const lights = new Float32Array(marks.length * 4);
  for (let cell = 0; cell < marks.length; cell++) {
    if (marks[cell] !== LIGHT) continue;
    const at = cell * 4;
    const share = Math.min(1, awayOf(cell) / lengths[cell]!);
    for (let c = 0; c < 3; c++)
      lights[at + c] = share * share * unmixed(data[at + c]!, behind[at + c]!, Math.max(0.02, share));
    lights[at + 3] = share * share;
  }
  blur(lights, width, height, 3);
  return lights;
}

function collect(marks: Uint8Array, queue: Int32Array): number {
  let count = 0;
  for (let cell = 0; cell < marks.length; cell++) if (marks[cell] === LIGHT) queue[count++] = cell;
  return count;
}

/** A solid middle is at least so many cells of one level, has so little of the key's cast, and lies away from edges. */
const LEAST_SOLID = 60;
const SOLID_CAST = -0.05;
const SOLID_SHARE = 0.3;
const MOST_EDGE = 0.4;

/**
 * How far the light's own colour is from the backdrop's, for each of its cells. Goes from the densest places down, and each
 * passes it on. At a top that is something solid, as in a fading ghost; or light that ends where a thing stands in it.
 */
function lengthsOf(cells: Cells, levelOf: (cell: number) => number): Float32Array {
  const { picture, marks, castOf, awayOf, slopeOf, queue } = cells;
  const { width } = picture;
  const sorted = queue.slice(0, collect(marks, queue)).sort((a, b) => levelOf(b) - levelOf(a));
  const lengths = new Float32Array(marks.length);
  const isSolid = new Uint8Array(marks.length);
  const seen = new Uint8Array(marks.length);
  for (const start of sorted) {
    if (seen[start] === 1) continue;
    seen[start] = 1;
    queue[0] = start;
    let above = -1;
    const size = spread(picture, queue, 1, (cell, from) => {
      if (marks[cell] !== LIGHT) return false;
      if (lengths[cell]! > 0 && (above < 0 || isSolid[cell]! > isSolid[above]!)) above = cell;
      if (seen[cell] === 1 || levelOf(cell) !== levelOf(from)) return false;
      seen[cell] = 1;
      return true;
    });
    const tier = queue.subarray(0, size);
    let [length, solid] = above < 0 ? [0, 0] : [lengths[above]!, isSolid[above]!];
    if (solid === 0) {
      let [edge, cast, share] = [0, 0, 0];
      for (const cell of tier) {
        const around = [cell - 2, cell + 2, cell - 2 * width, cell + 2 * width];
        if (around.some((other) => marks[other] !== BACKDROP && slopeOf(other) >= LIGHT_SLOPE)) edge++;
        cast += castOf(cell) / size;
        share += densityOf(cells, cell) / size;
      }
      if (size > LEAST_SOLID && cast < SOLID_CAST + SOLID_SHARE * (size / sorted.length) && edge < MOST_EDGE * size)
        [length, solid] = [awayOf(start), 1];
      else if (above < 0) length = awayOf(start) / share;
    }
    for (const cell of tier) {
      lengths[cell] = length;
      isSolid[cell] = solid;
    }
    if (solid === 0 || isSolid[above] === 1) continue;
    // Grain that is denser than something solid is solid, too.
    spread(picture, queue, size, (cell) => {
      if (lengths[cell] === 0 || isSolid[cell] === 1) return false;
      lengths[cell] = length;
      isSolid[cell] = 1;
      return true;
    });
  }
  return lengths;
}

/** The colour that gives another one when so much of it covers the backdrop. */
function unmixed(mixed: number, behind: number, share: number): number {
  return Math.min(255, Math.max(0, behind + (mixed - behind) / share));
}

/** How dense light is by itself. Many colours would do: what is bright is as clear as it can be, and smoke is grey. */
function densityOf({ picture, behind, castOf }: Cells, cell: number): number {
  const at = cell * 4;
  let least = 0.02;
  for (let c = 0; c < 3; c++) {
    const [value, key] = [picture.data[at + c]!, behind[at + c]!];
    // Where the key leaves little room, grain would pass for light.
    least = Math.max(least, Math.abs(value - key) / Math.max(64, value > key ? 255 - key : key));
  }
  least = Math.min(1, least);
  const [r, g, b] = [0, 1, 2].map((c) => unmixed(picture.data[at + c]!, behind[at + c]!, least)) as [
    number,
    number,
    number,
  ];
  const grey = Math.min(1, Math.max(least, 1 - castOf(cell)));
  const bright = Math.min(1, Math.max(0, (luma(r, g, b) - 90) / 80));
  const saturation = 1 - Math.min(r, g, b) / Math.max(1, r, g, b);
  return bright * Math.min(grey, (1 + 0.25 * saturation) * least) + (1 - bright) * grey;
}

/** Evens out four values a cell over a square around it, so that the faint parts of a light get the colour of its strong ones. */
function blur(values: Float32Array, width: number, height: number, reach: number): void {
  const pass = (lines: number, length: number, line: number, next: number) => {
    const old = new Float32Array(length);
    for (let first = 0; first < lines * line * 4; first += line * 4) {
      for (let at = first; at < first + 4; at++) {
        for (let i = 0; i < length; i++) old[i] = values[at + i * next * 4]!;
        let sum = 0;
        for (let i = 0; i < Math.min(reach, length); i++) sum += old[i]!;
        for (let i = 0; i < length; i++) {
          if (i + reach < length) sum += old[i + reach]!;
          if (i - reach > 0) sum -= old[i - reach - 1]!;
          values[at + i * next * 4] = sum;
        }
      }
    }
  };
  pass(height, width, width, 1);
  pass(width, height, 1, width);
}

/** How far from the light's colour something else is. */
const OTHER = 24;

/** Light from this density on is solid. Between the other two it fades out. */
const DENSE = 0.98;
const GONE = 0.02;
const READABLE = 0.08;

/** Light is followed on to what stands in it while a pixel has so much of the key's cast. */
const LEAST_SHOWN = 0.04 * 255;

type Lit = {
  ground: Ground;
  owners: Uint8Array;
  casts: Uint8Array;
  out: Raster;
  /** From `lightColours` of the cells. */
  lights: Float32Array;
  cells: Cells;
};

/**
 * Makes light as clear as it is. What stands in it becomes the figure's again, and gets the light for its backdrop.
 */
export function unmixLights(picture: Raster, { ground, owners, casts, out, lights, cells }: Lit): void {
  const { width, data } = picture;
  const behind = ground.data;
  const queue = new Int32Array(owners.length);
  const rings = new Uint8Array(owners.length);
  const end = spread(picture, queue, collect(owners, queue), (pixel, from) => {
    if (owners[pixel] !== FIGURE || rings[from]! >= FURTHEST || casts[pixel]! < LEAST_SHOWN) return false;
    owners[pixel] = LIGHT;
    rings[pixel] = rings[from]! + 1;
    return true;
  });
  for (const pixel of queue.subarray(0, end)) {
    const [at, y] = [pixel * 4, Math.floor(pixel / width)];
    const [column, row] = [Math.floor((pixel - y * width) / cells.side), Math.floor(y / cells.side)];
    const light = (row * cells.picture.width + column) * 4;
    const weight = lights[light + 3]!;
    const [R, G, B] = [
      lights[light]! / weight - behind[at]!,
      lights[light + 1]! / weight - behind[at + 1]!,
      lights[light + 2]! / weight - behind[at + 2]!,
    ];
    const [r, g, b] = [data[at]! - behind[at]!, data[at + 1]! - behind[at + 1]!, data[at + 2]! - behind[at + 2]!];
    const share = Math.min(1, Math.max(0, (r * R + g * G + b * B) / Math.max(1, R * R + G * G + B * B)));
    const rest = [r - share * R, g - share * G, b - share * B] as const;
    if (weight === 0 || share > DENSE || Math.hypot(...rest) > OTHER) {
      owners[pixel] = FIGURE;
      continue;
    }
    for (let c = 0; c < 3; c++) {
      out.data[at + c] = Math.min(255, Math.max(0, Math.round(lights[light + c]! / weight + share * rest[c]!)));
      behind[at + c] = data[at + c]!;
    }
    out.data[at + 3] = Math.round(255 * share * Math.min(1, Math.max(0, (share - GONE) / (READABLE - GONE))));
  }
}
