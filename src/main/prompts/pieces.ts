/** One picture of several separate pieces of game art, which is cut apart in the order listed. */
import type { Design } from "../../shared/design/design.ts";
import { footprintOf, isFloorTile, isMarking, isTile } from "../../shared/design/node-facts.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { isPixelArt } from "../../shared/look/styles.ts";
import { displayHeight, tileSize } from "../../shared/scale/sizes.ts";
import { counted } from "../../shared/words.ts";
import {
  COPY_NOTHING,
  cameraLine,
  cameraWords,
  cutOutNote,
  FRAME_NOTE,
  fold,
  glassNote,
  lightNote,
  lineOf,
  lookOf,
  looksOf,
  promptOf,
  referencesLead,
  styleLine,
  withoutStop,
} from "./words.ts";

/** Unlike the background of a single subject, it allows for pieces of ground. */
const PIECES_KEY =
  "Background: solid flat pure magenta (#FF00FF) between and around the pieces, right up to each piece's outline: no paper, card or panel behind a piece. Gaps and holes through a piece (between leaves, branches, limbs or bars) show the same flat magenta, never shaded, and the magenta casts no light or colour onto the pieces. No shadows on the background, and no text, labels or numbers beside the pieces.";

/**
 * Joins the fixed background words and the glass note for these objects into one line. The note
 * depends on the kind of object: a coin gets it, while a lone effect is left as clear as it is.
 */
export function piecesKey(objects: readonly BoardNode[]): string {
  return lineOf([PIECES_KEY, glassNote(objects)]);
}

/** More pieces than this make a second row. */
const COLUMNS = 4;

/**
 * A flag that is left out counts as not attached. `frame` only takes effect together with
 * `styleReferences`, while `fromConcept` works with either opening.
 */
type Attached = {
  /** Style reference pictures go along. */
  styleReferences?: boolean;
  /** The first picture is the painted level that the pieces come from. */
  fromConcept?: boolean;
  /** The game's screenshot goes along. */
  frame?: boolean;
};

/**
 * Collects the lines of the prompt in reading order and passes an empty string for each one that
 * doesn't apply. The order of `objects` is a contract: it sets the numbers of the pieces and their
 * places in the grid, and the finished picture is cut apart by it.
 */
export function piecesPrompt(design: Design, objects: readonly BoardNode[], attached: Attached = {}): string {
  const { style, title } = design;
  const { styleReferences: led = false, fromConcept } = attached;
  const count = objects.length;
  const pieces = count === 1 ? "piece" : "pieces";
  const camera = cameraWords(style);
  // With style references the prompt opens by pointing at them; without, it has to describe the
  // look in words. The first object stands for the whole sheet when the style is worded. Empty
  // camera words also drop the comma before them, so the sentence still ends cleanly after the
  // title.
  const lead = led
    ? [
        referencesLead(`${count} new, separate ${pieces} of game art`, count > 1),
        styleLine(design, objects[0]),
        cameraLine(design),
      ]
    : [
        `A sprite sheet of ${count} separate game ${pieces} for the 2D game "${title}"${camera && `, ${camera}`}.`,
        lookOf(design, objects[0]),
      ];
  // A screenshot without style references is ignored here, so neither the frame note nor the light
  // note speaks of it.
  const framed = led && attached.frame === true;
  // Interface pieces and effects aren't lit by the world, so a sheet of nothing but those gets no
  // word about the frame or the light.
  const inWorld = objects.filter(isInWorld);
  // The row length is the smaller of four and the count: three pieces give "3 to a row", and six
  // give "4 to a row", which makes rows of four and two.
  return promptOf([
    ...lead,
    `Draw each piece exactly once, at a consistent scale (one cell is ${tileSize(style)} game pixels). Arrange them in a tidy grid, ${Math.min(COLUMNS, count)} to a row, in this order from left to right and top to bottom, each in its own space with a wide gap of background all around it; pieces never touch or overlap:`,
    ...objects.map((object, index) => pieceLine(design, object, index)),
    fromConcept
      ? "The first attached picture is the level these pieces come from: copy each piece's look, colours and detail from it exactly."
      : "",
    framed && inWorld.length > 0 ? FRAME_NOTE : "",
    inWorld.some((object) => !isTile(object)) ? lightNote(framed) : "",
    isPixelArt(style)
      ? "Pixel art at the game's own resolution: draw every piece at its size in art pixels, scaled up so each art pixel is one large crisp square, with no detail finer than one art pixel."
      : "",
    objects.every(isTile) ? "" : cutOutNote(design),
    piecesKey(objects),
    led ? COPY_NOTHING : "",
  ]);
}

/** What stands in the game's world and is lit by it. */
export function isInWorld({ kind }: Pick<BoardNode, "kind">): boolean {
  // Works by exclusion, so a kind that isn't named here counts as standing in the world.
  return kind !== "ui" && kind !== "effect";
}

/**
 * The number is the index plus one. The looks lose their own closing stop because the template
 * puts one after them; otherwise two would stand in a row.
 */
function pieceLine(design: Design, object: BoardNode, index: number): string {
  return `${index + 1}. ${object.name}: ${withoutStop(fold(looksOf(object)))}. ${howDrawn(design, object)}`;
}

/**
 * Grid pieces leave at once for `tileHow`, since they fill their cells edge to edge. The rest are
 * told to be whole, with a height only in pixel art.
 */
function howDrawn(design: Design, object: BoardNode): string {
  if (isTile(object)) return tileHow(design, object);
  const under = isInWorld(object) ? " Nothing under it: no ground, grass, stones or puddle." : "";
  const tall = isPixelArt(design.style)
    ? ` About ${Math.round(displayHeight(design.style, object))} art pixels tall in the game.`
    : "";
  return `Shown whole, with nothing cut off.${under}${tall}`;
}

/**
 * Also decides in the terrain prompt whether the ground is seen cut away or from above. A front
 * camera counts as side-on.
 */
export function sideOn({ style }: Pick<Design, "style">): boolean {
  return style.camera === "side" || style.camera === "front";
}

/** How a piece of the grid is drawn so that it fits its cells. */
export function tileHow(design: Design, object: BoardNode): string {
  const { w, h } = footprintOf(object);
  // Markings have to be caught before the floor test: their words ask for magenta between the
  // lines, the opposite of a texture that fills its rectangle.
  if (isMarking(object)) return markingHow(w, h);
  // A door of 1x2 cells becomes "An exact 1:2 rectangle (1 cell wide, 2 tall)". It isn't a
  // repeating texture, so nothing is said of seams.
  if (!isFloorTile(object)) return `${rectangle(w, h)}, ${asSeen(design)}, filling its rectangle edge to edge.`;

  // The word follows the footprint: 3x1 gives "an exact 3:1 rectangle covering 3x1 cells", 2x2
  // gives "an exact square covering 2x2 cells", and a single cell is just "an exact square".
  const form = w === h ? "square" : "rectangle";
  const shape = `an exact ${w === h ? "" : `${w}:${h} `}${form}`;
  const fills = `filling its ${form} edge to edge`;
  const cells = w * h > 1 ? ` covering ${w}x${h} cells` : "";
  if (sideOn(design)) {
    return `A seamless texture of the ground's inside, seen from the side as if cut away: ${shape}${cells}, ${fills}, darker and calmer than the things standing on it, with big simple shapes and no small repeating detail, so it repeats in every direction without visible seams.`;
  }
  return `A seamless floor texture: ${shape}${cells && `${cells} of floor`}, flat and seen from straight above, ${fills}, calm and even so it repeats in every direction without visible seams. Unless it is meant to be a grid of tiles, its detail is irregular (stones or boards of different sizes, joints that don't follow the ${form}'s edges) so the repeat doesn't show.`;
}

function rectangle(w: number, h: number): string {
  return `An exact ${w}:${h} rectangle (${cellsWide(w)}, ${h} tall)`;
}

function cellsWide(w: number): string {
  return `${counted(w, "cell")} wide`;
}

/** Grid pieces are flat rectangles in every game, also where the camera looks down at an angle. */
function asSeen({ style }: Design): string {
  // Only the side camera ends here. Front and top-down share the last branch below, and isometric
  // gets its own words so that the piece isn't skewed.
  if (style.camera === "side") return "drawn as the game's camera sees it";
  const views =
    "upright things like wall faces and doors face-on; flat things like wall tops and rugs from straight above";
  return style.camera === "isometric"
    ? `drawn flat, not at the game's diagonal angle (${views})`
    : `drawn as the game's camera sees it (${views})`;
}

/**
 * The rectangle only sets how the paint is laid out and must not be filled. The background has to
 * show between the lines, or cutting out would keep a slab of floor with the marking.
 */
export function markingHow(w: number, h: number): string {
  return `Only the paint of a marking on the floor, seen from straight above and completely flat: the painted lines, symbols or letters alone, laid out over an exact ${w}:${h} rectangle (${cellsWide(w)}, ${h} tall), with the magenta background showing everywhere between them. No floor, ground, asphalt or surface under the paint, no shadow, nothing standing on it.`;
}
