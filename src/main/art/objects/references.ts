/** The pictures that go along with a drawing, so that it comes out in the game's look. Each is an address that holds it. */
import { playerNode } from "../../../shared/design/cast.ts";
import type { Design } from "../../../shared/design/design.ts";
import { formatOf } from "../../../shared/design/node-facts.ts";
import type { ImageRef } from "../../../shared/design/records/image.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import type { MoodPin, Style } from "../../../shared/design/records/style.ts";
import {
  framePinned,
  hasOwnStyle,
  lookFrame,
  lookInUse,
  STYLE_REFERENCE_COUNT,
  shotsByRank,
  styleFor,
} from "../../../shared/look/look-in-use.ts";
import { round1 } from "../../../shared/numbers.ts";
import { sentReferences } from "../../../shared/planning/concepts.ts";
import { cellsOf } from "../../../shared/scale/sizes.ts";
import { isInWorld } from "../../prompts/pieces.ts";
import type { ArtHost } from "../road/art-host.ts";

/** The most pins that are laid out on one contact sheet, and its longer side: the pictures on it are small. */
const SHEET_PICTURES = 16;
const SHEET_SIDE = 1600;

/** The most earlier pictures that lead where nothing else sets the look. */
const MOST_ANCHORS = 3;

type Redrawn = ReadonlySet<string>;
const NONE: Redrawn = new Set();

/** The place that an object comes from, then the look. What is being redrawn with it would bring back the old look. */
export async function referenceImages(
  host: ArtHost,
  limit = STYLE_REFERENCE_COUNT,
  object?: BoardNode,
  redrawn = NONE,
): Promise<string[]> {
  const from = object?.from?.image;
  const place = from && from.id !== object.sheet?.id ? await host.reference(from) : null;
  if (!place) return styleReferences(host, limit, object, redrawn);
  return [place, ...(await styleReferences(host, limit - 1, object, redrawn))];
}

async function styleReferences(
  host: ArtHost,
  limit = STYLE_REFERENCE_COUNT,
  object?: BoardNode,
  redrawn = NONE,
): Promise<string[]> {
  if (limit <= 0) return [];
  const { design } = host;
  const game = design.style;
  const isOwn = hasOwnStyle(object?.style);
  const frame = isOwn ? null : lookFrame(game);
  const chosen = (references: readonly ImageRef[]) =>
    object ? sentReferences(design, object, references) : references.slice(-limit);

  if (frame && framePinned(game)) {
    const shown = await readable(host, [frame], limit);
    // One place stays free for the rest of the moodboard.
    const found = [...shown, ...(await readable(host, chosen(game.references), limit - shown.length - 1))];
    return withMoodboard(host, found, limit, game.moodboard.length > 1);
  }
  if (game.moodboard.length > 0 && !isOwn && !frame) return moodboardReferences(host, limit);

  const style = object ? styleFor(game, object) : game;
  const found = await readable(host, object ? chosen(style.references) : lookReferences(game, frame), limit);
  const all = await withMoodboard(host, found, limit, frame !== null && game.moodboard.length > 0);
  if (all.length > 0 || !object) return all;
  const anchors = styleAnchors(design, object, Math.min(limit, MOST_ANCHORS), redrawn);
  return readable(host, anchors, limit);
}

/** The shots of the look in use, then the other references, the newest first. */
function lookReferences(style: Style, frame: ImageRef | null): ImageRef[] {
  const shots = frame ? shotsByRank(lookInUse(style)?.shots ?? []) : [];
  const ids = new Set(shots.map(({ id }) => id));
  return [...shots, ...style.references.filter(({ id }) => !ids.has(id)).toReversed()];
}

async function withMoodboard(host: ArtHost, found: string[], limit: number, hasMore: boolean): Promise<string[]> {
  return hasMore && found.length < limit ? [...found, ...(await moodboardReferences(host, 1))] : found;
}

/** The first so many pictures that can be read. */
async function readable(host: ArtHost, pictures: readonly ImageRef[], limit: number): Promise<string[]> {
  const found: string[] = [];
  for (const picture of pictures) {
    if (found.length >= limit) break;
    const url = await host.reference(picture);
    if (url) found.push(url);
  }
  return found;
}

/** The moodboard as one reads it. A large one goes along as a contact sheet, with its first pictures by themselves. */
export async function moodboardReferences(
  host: ArtHost,
  limit = STYLE_REFERENCE_COUNT,
  { frames = true }: { frames?: boolean } = {},
): Promise<string[]> {
  const pins = host.design.style.moodboard
    .filter((pin) => frames || !pin.frame)
    .toSorted((a, b) => a.y - b.y || a.x - b.x);
  const pictures = pins.map(({ image }) => image);
  if (pins.length <= limit) return readable(host, pictures, limit);
  const sheet = await contactSheet(host, pins.slice(0, SHEET_PICTURES));
  return [...(sheet ? [sheet] : []), ...(await readable(host, pictures, limit - 1))];
}

async function contactSheet(host: ArtHost, pins: readonly MoodPin[]): Promise<string | null> {
  const ids = pins.map(({ image }) => image.id);
  const made = host.recent(`contact sheet ${ids.join()}`, async () => {
    const pngs = (await Promise.all(ids.map((id) => host.readImage(id)))).filter((png) => png !== null);
    if (pngs.length === 0) throw new Error("none of the moodboard's pictures can be read");
    return host.referenceUrl(await host.pictures.run("boardSheet", pngs), SHEET_SIDE);
  });
  return made.catch(() => null); // as with a picture that can't be read
}

/** Earlier pictures of the game in the object's style, those of the most similar objects first. */
function styleAnchors(design: Design, object: BoardNode, limit = MOST_ANCHORS, redrawn: Redrawn = NONE): ImageRef[] {
  const isBackground = (node: BoardNode) => formatOf(node) === "background";
  const styleOf = (node: BoardNode) => JSON.stringify(styleFor(design.style, node));
  const [style, words] = [styleOf(object), wordsOf(object)];
  const likeness = (node: BoardNode) =>
    2 * [...wordsOf(node)].filter((word) => words.has(word)).length + (node.kind === object.kind ? 1 : 0);
  return design.board
    .filter((node) => node.id !== object.id && !redrawn.has(node.id) && node.image?.source === "generated")
    .filter((node) => isBackground(node) === isBackground(object) && styleOf(node) === style)
    .map((node) => ({ image: node.image as ImageRef, likeness: likeness(node) }))
    .toSorted((a, b) => b.likeness - a.likeness || compare(a.image.createdAt, b.image.createdAt))
    .slice(0, limit)
    .map(({ image }) => image);
}

function wordsOf({ name }: BoardNode): Set<string> {
  return new Set(
    name
      .toLowerCase()
      .split(/[^a-z0-9]+/)
      .filter((word) => word.length > 2),
  );
}

function compare(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}

/** Whether nothing at all would tell the model how the object's picture should look. */
export function drawnFromNothing(design: Design, object: BoardNode): boolean {
  const { style } = design;
  if (styleFor(style, object).references.length > 0 || styleAnchors(design, object).length > 0) return false;
  return hasOwnStyle(object.style) || (!lookFrame(style) && style.moodboard.length === 0);
}

/** Whether the game's screenshot is among the pictures that go along, for the object to fit it. */
export async function framed(host: ArtHost, object: BoardNode, references: readonly string[]): Promise<boolean> {
  const frame = hasOwnStyle(object.style) ? null : lookFrame(host.design.style);
  const url = frame && (await host.reference(frame));
  return url !== null && references.includes(url);
}

export type Beside = {
  /** The player's picture. */
  url: string;
  /** Says in the prompt what it is there for. */
  note: string;
  /** Asks once more for a picture without the player. */
  again: string;
};

/** The player's art, which others are drawn after as long as it isn't being redrawn itself. */
export async function besideThePlayer(
  host: ArtHost,
  objects: readonly BoardNode[],
  redrawn: ReadonlySet<string>,
): Promise<Beside | null> {
  const { design } = host;
  const player = playerNode(design);
  const art = player?.sheet ?? player?.image;
  if (!player || !art || redrawn.has(player.id)) return null;
  const pieces = objects.filter(
    (object) => formatOf(object) === "sprite" && isInWorld(object) && !hasOwnStyle(object.style),
  );
  const [first] = pieces;
  const url = first && (await host.reference(art));
  if (!url) return null;
  const cells = (object: BoardNode) => String(round1(cellsOf(design.style, object)));
  const { name } = player;
  const sizes = pieces.map((piece) => `${piece.name} ${cells(piece)}`).join(", ");
  const alone =
    pieces.length > 1
      ? `draw only the pieces asked for: ${name} is not one of them`
      : `draw ${first.name} alone: ${name} is not in the picture`;
  return {
    url,
    note: `One attached picture is ${name}, the player character, ${cells(player)} grid cells tall in the game. It is a reference for palette, line, shading and scale only (in grid cells: ${sizes}), not part of the picture: ${alone}.`,
    again: `Important: the last attempt also painted ${name}, the reference picture's character, beside it. ${name} is not in this picture: draw ${first.name} alone.`,
  };
}
