import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { blank, type Raster, SOLID, transparentShare } from "../../shared/pictures/raster.ts";
import type { MarkedShot } from "../godot/markers.ts";
import { decodePng } from "../imaging/files.ts";
import { type LabStats, labStats, lookTarget } from "../imaging/light/lab.ts";
import { exposure, keyFringe, labGap, pieceMask } from "../imaging/measures/screenshot.ts";
import { findSeams } from "../imaging/measures/seams.ts";
import { round2 } from "./finding.ts";
import type { Cover, PieceFacts, PieceMeasure, ScreenFacts, ShotMeasure, TextureMeasure } from "./record.ts";
import { isMoment } from "./run-findings.ts";

/** Fewer pixels of its own say nothing about a piece. The player is measured all the same. */
const MIN_SHOWN = 300;
/** A picture drawn larger than this is a backdrop, whatever it is called. */
const MOST_PIXELS = 4_000_000;
const LEAST_COVER = 0.05;

/** Who owns each pixel of a screenshot: an index into its pieces, or one of these. */
type Owners = Int32Array;
const NOBODY = -1;
const SOMEBODY_ELSE = -2;

type Files = { screens: ScreenFacts[]; shots: MarkedShot[]; probes: { name: string; path: string }[] };

/** Measures a run's screenshots, and the pictures that are drawn in them. Both lists are empty when there are none. */
export async function measureShots(
  game: string,
  { screens, shots, probes }: Files,
): Promise<{ pictures: ShotMeasure[]; textures: TextureMeasure[] }> {
  const textures = new Map<string, Raster | null>();
  const pictures: ShotMeasure[] = [];
  for (const screen of screens.filter(isMoment)) {
    const shot = await pictureAt(shots.find(({ name }) => name === screen.shot)?.path);
    if (!shot) continue;
    for (const { tex } of screen.pieces ?? []) {
      if (!textures.has(tex)) textures.set(tex, await pictureAt(fileOf(game, tex)));
    }
    const ids = await pictureAt(probes.find(({ name }) => name === screen.shot)?.path);
    pictures.push(measureShot(shot, screen, (tex) => textures.get(tex) ?? null, ids));
  }
  return {
    pictures,
    textures: [...textures].flatMap(([tex, picture]) =>
      picture ? [{ tex, fringe: keyFringe(picture), clear: Math.round(transparentShare(picture) * 1000) / 1000 }] : [],
    ),
  };
}

/** The file of a resource, or undefined when the path leads out of the game. */
function fileOf(game: string, path: string): string | undefined {
  const parts = path.replace(/^res:\/\//, "").split(/[\\/]/);
  return parts.includes("..") || /^[A-Za-z]:/.test(path) ? undefined : join(game, ...parts);
}

/** A picture of the run, or null when it isn't there: a run that was cut off leaves half of one. */
async function pictureAt(path: string | undefined): Promise<Raster | null> {
  return path === undefined ? null : readFile(path).then(decodePng).catch(() => null);
}

/** What one screenshot shows. `ids` is the picture that tells at each pixel which piece it is. */
export function measureShot(
  shot: Raster,
  screen: ScreenFacts,
  texture: (tex: string) => Raster | null,
  ids: Raster | null,
): ShotMeasure {
  const drawn = screen.pieces ?? [];
  const probe =
    ids?.width === shot.width && ids.height === shot.height && drawn.some((piece) => piece.probe !== undefined) ? ids : null;
  const pieces = drawn.filter(({ turned }) => probe || !turned).sort((a, b) => b.order - a.order);
  const masks = pieces.map((piece) => maskOf(piece, texture));
  const owners = probe ? ownersIn(probe, pieces) : topmost(shot, pieces, masks);

  const measured: PieceMeasure[] = [];
  let player: ShotMeasure["player"];
  for (const [index, piece] of pieces.entries()) {
    if (piece.role === "backdrop" || (probe ? piece.probe === undefined : !masks[index])) continue;
    const own = ownPixels(shot, owners, index, piece.rect);
    if (own.count < MIN_SHOWN && piece.role !== "player") continue;
    const stats = labStats(own.raster);
    const ring = stats && ringStats(shot, owners, index, piece.rect);
    if (!ring) continue;
    const { name, id, object, role, layer, tex, rect } = piece;
    const around = labGap(stats, ring);
    measured.push({ name, id, object, role, layer, tex, around });
    if (role === "player") player = { name, around, rect, covered: covering(shot, owners, pieces, masks, index) };
  }
  const { p5, p95, dark } = exposure(shot);
  return {
    shot: screen.shot,
    size: [shot.width, shot.height],
    exposure: { p5, p95, dark },
    play: lookTarget(shot),
    seams: findSeams(shot),
    pieces: measured,
    ...(player && { player }),
  };
}

type Mask = { left: number; top: number; width: number; height: number; alpha: Uint8Array };

function maskOf(piece: PieceFacts, texture: (tex: string) => Raster | null): Mask | null {
  const [left, top, width, height] = piece.rect.map(Math.round) as PieceFacts["rect"];
  const picture = piece.turned ? null : texture(piece.tex);
  if (!picture || width <= 0 || height <= 0 || width * height > MOST_PIXELS) return null;
  const { region, flip_h: flipH, flip_v: flipV } = piece;
  return { left, top, width, height, alpha: pieceMask(picture, width, height, { region, flipH, flipV }) };
}

/** Every pixel belongs to the highest piece whose picture is solid there. */
function topmost(shot: Raster, pieces: readonly PieceFacts[], masks: readonly (Mask | null)[]): Owners {
  const owners = new Int32Array(shot.width * shot.height).fill(NOBODY);
  for (const index of pieces.keys()) {
    eachSolid(shot, masks[index], (pixel) => {
      if (owners[pixel] === NOBODY) owners[pixel] = index;
    });
  }
  return owners;
}

function ownersIn({ data }: Raster, pieces: readonly PieceFacts[]): Owners {
  const index = new Map(pieces.map(({ probe }, n) => [probe, n]));
  return Int32Array.from({ length: data.length / 4 }, (_, pixel) => {
    const at = pixel * 4;
    const number = data[at]! | (data[at + 1]! << 8) | (data[at + 2]! << 16);
    return number === 0 ? NOBODY : (index.get(number) ?? SOMEBODY_ELSE);
  });
}

/** Goes through the pixels of a screenshot at which a piece's picture is solid. */
function eachSolid(shot: Raster, mask: Mask | null | undefined, visit: (pixel: number) => void): void {
  if (!mask) return;
  const { left, top, width, height, alpha } = mask;
  for (let y = Math.max(0, -top); y < Math.min(height, shot.height - top); y++) {
    for (let x = Math.max(0, -left); x < Math.min(width, shot.width - left); x++) {
      if (alpha[y * width + x]! >= SOLID) visit((top + y) * shot.width + left + x);
    }
  }
}

/** The pixels in which a piece shows, cut out of the screenshot. */
export function ownPixels(shot: Raster, owners: Owners, index: number, rect: PieceFacts["rect"]) {
  return cutOut(shot, rect, 0, (pixel) => owners[pixel] === index);
}

/** How it looks round a piece, and through the gaps in it. */
export function ringStats(shot: Raster, owners: Owners, index: number, rect: PieceFacts["rect"]): LabStats | null {
  const margin = Math.max(8, Math.round(Math.min(rect[2], rect[3]) / 4));
  return labStats(cutOut(shot, rect, margin, (pixel) => owners[pixel] !== index).raster);
}

function cutOut(shot: Raster, rect: PieceFacts["rect"], margin: number, isIn: (pixel: number) => boolean) {
  const [x, y, w, h] = rect.map(Math.round) as PieceFacts["rect"];
  const [left, top] = [Math.max(0, x - margin), Math.max(0, y - margin)];
  const [right, bottom] = [Math.min(shot.width, x + w + margin), Math.min(shot.height, y + h + margin)];
  const raster = blank(Math.max(0, right - left), Math.max(0, bottom - top));
  const [source, target] = [words(shot), words(raster)];
  let count = 0;
  for (let row = top; row < bottom; row++) {
    for (let column = left; column < right; column++) {
      const pixel = row * shot.width + column;
      if (!isIn(pixel)) continue;
      target[count === -1 ? 0 : (row - top) * raster.width + column - left] = source[pixel]! | OPAQUE;
      count++;
    }
  }
  return { raster, count };
}
