import { round2 } from "../../../shared/numbers.ts";
import { luma, type Palette } from "../../../shared/pictures/colours.ts";
import { type Box, copyOf, opaqueBox, type Raster, wholeOf } from "../../../shared/pictures/raster.ts";
import { cropPadded } from "../clips/frames.ts";
import { resize, resizer } from "../resize.ts";
import { paletteOf } from "../sheets/palette.ts";
import {
  type Best,
  type Canvas,
  canvasOf,
  cover,
  type Flags,
  type Found,
  FULL_SCORE,
  INK_LUMA,
  ownOf,
  type Scene,
  type Shape,
  scan,
  sceneOf,
  shapeOf,
} from "./part-scan.ts";

type PartToFind = {
  name: string;
  image: Raster;
  /** Its place in the drawing order. */
  z: number;
  /** How tall it should be, as a share of the figure. */
  share: number;
  /** Parts drawn on one sheet have one scale. */
  sheet?: string;
};

/** Where a part lies in the object's picture, and how well it fits there. */
export type FoundPart = { x: number; y: number; w: number; h: number; score: number };

export type FoundParts = {
  /** The figure's box. */
  box: Box;
  parts: Map<string, FoundPart>;
};

/** The heights that a figure has while it is looked for everywhere, and then closely. */
const COARSE_HEIGHT = 64;
const FINE_HEIGHT = 144;

/** A part that fits less isn't there. */
const MIN_PART_SCORE = 0.45;

/** How much wider or narrower than drawn a part may be in the picture. */
const ASPECTS = [0.85, 0.92, 1, 1.09, 1.18];

/** The least height that a part can have in the rough search. */
const SMALLEST = 4;

/** How many heights are tried at least, and how far apart they may be. */
const STEPS = 14;
const STEP = 1.09;

/** The best places of the rough search that are looked at closely. */
const KEPT = 4;

type Sought = PartToFind & {
  palette: Palette;
  aspect: number;
  /** The part in one size, for one canvas: most are asked for more than once. */
  shape(w: number, h: number, canvas: Canvas): Shape;
};

/** The search everywhere, on a small copy, and the close one. What is taken is marked on the close one. */
type Search = { coarse: Canvas; fine: Canvas; taken: Flags };

/**
 * Finds the parts of a rig in the object's own picture, by their colours and their outlines, the front ones first: what
 * they cover can't speak against the others.
 */
export function findParts(base: Raster, wanted: readonly PartToFind[]): FoundParts {
  const box = opaqueBox(base) ?? wholeOf(base);
  const pad = Math.round(0.2 * box.h);
  const [left, top] = [box.x - pad, box.y - pad];
  const padded = cropPadded({ picture: base, x: 0, y: 0 }, { x: left, y: top, w: box.w + 2 * pad, h: box.h + 2 * pad });
  const fine = canvasOf(padded, Math.min(1, FINE_HEIGHT / box.h));
  const search = { fine, coarse: canvasOf(padded, COARSE_HEIGHT / box.h), taken: new Uint8Array(fine.w * fine.h) };

  const parts = new Map<string, FoundPart>();
  const sought = wanted
    .toSorted((a, b) => b.z - a.z)
    .flatMap((part): Sought[] => {
      const { width, height } = part.image;
      const palette = width < 2 || height < 2 ? [] : mainColours(part.image);
      return palette.length === 0 ? [] : [{ ...part, palette, aspect: width / height, shape: shapesOf(part.image) }];
    });
  const done = new Set<Sought>();
  for (const part of sought) {
    if (done.has(part)) continue;
    const group = sought.filter(
      (other) => other === part || (part.sheet && other.sheet === part.sheet && !done.has(other)),
    );
    const places = group.length > 1 ? searchTogether(group, search) : [searchAlone(part, search)];
    for (const [i, one] of group.entries()) {
      done.add(one);
      const found = refined(one, places[i]!, search);
      if (!found || found.score < MIN_PART_SCORE) continue;
      cover(search.taken, fine.w, one.shape(found.w, found.h, fine), found);
      const inPicture = (value: number) => value / fine.scale;
      parts.set(one.name, {
        x: round2(inPicture(found.x) + left),
        y: round2(inPicture(found.y) + top),
        w: round2(inPicture(found.w)),
        h: round2(inPicture(found.h)),
        score: round2(found.score),
      });
    }
  }
  return { box, parts };
}

function shapesOf(image: Raster): Sought["shape"] {
  const shapes = new Map<string, Shape>();
  const inSize = resizer(image);
  return (w, h, canvas) => {
    const size = `${w} ${h} ${canvas.w}`;
    const shape = shapes.get(size) ?? shapeOf(inSize(w, h), canvas.w);
    shapes.set(size, shape);
    return shape;
  };
}

/** A part's own few colours, without its outlines. */
function mainColours(image: Raster): Palette {
  const own = copyOf(image);
  for (let at = 0; at < own.data.length; at += 4) {
    if (luma(own.data[at]!, own.data[at + 1]!, own.data[at + 2]!) < INK_LUMA) own.data[at + 3] = 0;
  }
  return paletteOf(resize(own, Math.ceil(image.width / 6), Math.ceil(image.height / 6)), 6);
}

/** The heights that a part usually has in the rough search. */
function heightsOf({ share }: PartToFind): { least: number; most: number } {
  const least = Math.max(SMALLEST, 0.5 * share * COARSE_HEIGHT);
  return { least, most: Math.max(least + 1, Math.min(1.25 * COARSE_HEIGHT, 1.7 * share * COARSE_HEIGHT)) };
}

/** So many values from one to another, each larger than the one before by the same factor. */
function stepsBetween(from: number, to: number, count: number): number[] {
  return Array.from({ length: count }, (_, i) => from * (to / from) ** (i / (count - 1)));
}

/** The usual sizes, and then smaller ones for as long as the smallest fits best: a spider can be nearly all legs. */
function* sizesToTry(usual: readonly number[], least: number, fitsBest: (size: number) => boolean): Generator<number> {
  yield* usual;
  let size = usual[0]!;
  while (size / STEP >= least && fitsBest(size)) {
    size /= STEP;
    yield size;
  }
}

/** The part anywhere in the rough picture, at one height and in all its widths. */
function tryHeight(part: Sought, height: number, scene: Scene, best: Best): void {
  for (const aspect of ASPECTS) {
    const width = Math.max(2, Math.round(height * part.aspect * aspect));
    scan(scene, part.shape(width, height, scene.canvas), wholeRange(scene.canvas), best);
  }
}

function wholeRange({ w, h }: Canvas) {
  return { x: [0, w], y: [0, h] } as const;
}

function searchAlone(part: Sought, { coarse, fine, taken }: Search): Found[] {
  const scene = sceneOf(coarse, ownOf(coarse, part.palette), reducedFlags(taken, fine, coarse));
  const best: Best = { places: [], keep: KEPT, above: -1 };
  const { least, most } = heightsOf(part);
  const usual = [...new Set(stepsBetween(least, most, STEPS).map(Math.round))];
  for (const height of sizesToTry(usual, SMALLEST, (size) => best.places[0]?.h === Math.round(size))) {
    tryHeight(part, Math.round(height), scene, best);
  }
  return best.places;
}

/** Parts of one sheet: the one scale at which all of them fit best together. */
function searchTogether(group: readonly Sought[], { coarse, fine, taken }: Search): Found[][] {
  const scales = group.map((part) => {
    const { least, most } = heightsOf(part);
    return { least: least / part.image.height, most: most / part.image.height };
  });
  const from = Math.min(...scales.map(({ least }) => least));
  const to = Math.max(...scales.map(({ most }) => most));
  const count = Math.max(STEPS, Math.ceil(Math.log(to / from) / Math.log(STEP)) + 1);
  const free = reducedFlags(taken, fine, coarse);
  const own = group.map(({ palette }) => ownOf(coarse, palette));
  const tryScale = (scale: number, keep: number, toBeat: number) => {
    const hidden = free.slice();
    let total = 0;
    const places = group.map((part, i) => {
      // What can't make this scale the best one, whatever the parts after it score, isn't worth a close look.
      const above = toBeat - total - (group.length - 1 - i) * FULL_SCORE - 1e-9;
      const best: Best = { places: [], keep, above: Math.max(-1, above) };
      const height = Math.round(part.image.height * scale);
      if (height >= SMALLEST) tryHeight(part, height, sceneOf(coarse, own[i]!, hidden), best);
      const [first] = best.places;
      if (first) {
        total += first.score;
        cover(hidden, coarse.w, part.shape(first.w, first.h, coarse), first);
      }
      return best.places;
    });
    return { total, places };
  };
  const least = SMALLEST / Math.max(...group.map(({ image }) => image.height));
  let best = { scale: 0, total: 0 };
  for (const scale of sizesToTry(stepsBetween(from, to, count), least, (size) => best.scale === size)) {
    const { total } = tryScale(scale, 1, best.total);
    if (total > best.total) best = { scale, total };
  }
  return tryScale(best.scale, KEPT, 0).places;
}

/** The best of a part's rough places, in the closer picture. */
function refined(part: Sought, places: readonly Found[], { coarse, fine, taken }: Search): Found | undefined {
  const scene = sceneOf(fine, ownOf(fine, part.palette), taken);
  const ratio = fine.scale / coarse.scale;
  const reach = Math.ceil(1.5 * ratio) + 1;
  const best: Best = { places: [], keep: 1, above: -1 };
  for (const place of places) {
    const stretch = place.w / place.h / part.aspect;
    for (const taller of [0.92, 0.96, 1, 1.04, 1.08]) {
      const h = Math.max(2, Math.round(place.h * ratio * taller));
      for (const wider of [0.96, 1, 1.04]) {
        const w = Math.max(2, Math.round(h * part.aspect * stretch * wider));
        const x = (place.x + place.w / 2) * ratio - w / 2;
        const y = (place.y + place.h / 2) * ratio - h / 2;
        const around = (at: number) => [Math.floor(at - reach), Math.ceil(at + reach)] as const;
        scan(scene, part.shape(w, h, fine), { x: around(x), y: around(y) }, best);
      }
    }
  }
  return best.places[0];
}

/** The flags of the close search, for the rough one. */
function reducedFlags(flags: Flags, fine: Canvas, coarse: Canvas): Flags {
  const ratio = fine.scale / coarse.scale;
  const near = (at: number, size: number) => Math.min(size - 1, Math.floor((at + 0.5) * ratio));
  return Uint8Array.from({ length: coarse.w * coarse.h }, (_, pixel) => {
    const [x, y] = [pixel % coarse.w, Math.floor(pixel / coarse.w)];
    return flags[near(y, fine.h) * fine.w + near(x, fine.w)]!;
  });
}
