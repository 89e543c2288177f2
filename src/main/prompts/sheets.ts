/** Pictures that the studio cuts up itself: the body parts of a cut-out figure, and the material of a terrain. */
import { cutText } from "../../shared/cut-text.ts";
import type { Design } from "../../shared/design/design.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Facing } from "../../shared/design/records/primitives.ts";
import type { RigPart } from "../../shared/design/records/rig-part.ts";
import { isPixelArt } from "../../shared/look/styles.ts";
import { round2 } from "../../shared/numbers.ts";
import { cellsOf, formatCells, tileSize } from "../../shared/scale/sizes.ts";
import { counted } from "../../shared/words.ts";
import { sideOn } from "./pieces.ts";
import {
  cutOutNote,
  FRAME_NOTE,
  fold,
  gameOf,
  lookOf,
  looksOf,
  promptOf,
  SHEET_IS_EXTRA,
  STYLE_REFERENCES_NOTE,
  withoutStop,
} from "./words.ts";

/** A body part that is to be drawn alone, and its height in grid cells. */
export type PartToDraw = { name: string; draw: string; cells: number };

/** A part of a body plan, as far as drawing it goes. */
type PlannedPart = {
  /**
   * Written with underscores between words; `inWords` turns them into spaces for the prompt.
   */
  name: string;
  /** Its height as a share of the figure's. */
  share: number;
  /** The part whose picture it reuses. */
  of?: string;
  /** It is what the figure holds. */
  holding?: boolean;
  /** How to draw it alone, for the words that stand for the figure. */
  draw: (subject: string) => string;
};

/**
 * Turns a ready-made body plan into the parts to draw. Heights are shares of the figure, so one
 * plan fits figures of any size: a share of 0.25 on a figure of 2 cells gives 0.5 cells. `subject`
 * can be passed when other words should stand for the figure.
 */
export function planPartsToDraw(
  object: BoardNode,
  { style }: Design,
  parts: readonly PlannedPart[],
  subject = figureOf(object),
): PartToDraw[] {
  // Parts that reuse another part's picture need no drawing. What the figure holds is drawn only
  // if its hands are set to "drawn".
  return parts
    .filter((part) => !part.of && (!part.holding || object.hands === "drawn"))
    .map(({ name, draw, share }) => ({ name, draw: draw(subject), cells: round2(share * cellsOf(style, object)) }));
}

/**
 * Does the same for parts that were set up by hand. Their height is in game pixels rather than a
 * share, so it is divided by the tile size: 24 pixels on tiles of 16 give 1.5 cells. A part
 * without a description gets a sentence made from its name and the figure.
 */
export function customPartsToDraw({ style }: Design, object: BoardNode, parts: readonly RigPart[]): PartToDraw[] {
  return parts
    .filter((part) => !part.of)
    .map(({ name, description, height }) => ({
      name,
      draw: description || `The ${inWords(name)} of ${figureOf(object)}.`,
      cells: round2(height / tileSize(style)),
    }));
}

function inWords(name: string): string {
  // Replaces every underscore, so "upper_arm" becomes "upper arm", also in names of three or more
  // words.
  return name.replaceAll("_", " ");
}

function figureOf(object: BoardNode): string {
  // The name is blanked first because it is put in front below and would otherwise be said twice.
  // The closing stop goes because the looks end up inside brackets.
  const looks = fold(looksOf({ ...object, name: "" })).replace(/\.$/, "");
  // The looks are repeated in the words for parts, so they are held to 220 to keep the prompt
  // short. Without any looks the name stands alone, with no empty brackets.
  return looks ? `${object.name} (${cutText(looks, 220)})` : object.name;
}

/**
 * The order is fixed: the object's own picture, then the sheet, then the style references.
 * `partsEnd` refers to the pictures by that order, so the caller has to attach them in the same
 * one.
 */
type Attached = {
  /** The concept sheet is the second picture, after the object's own. */
  sheet?: boolean;
  /** Style references come after those. */
  styleReferences?: boolean;
};

/**
 * Asks for the parts of a figure seen from one side only. The numbers in the list follow the order
 * of `parts`, left to right and top to bottom, at most four to a row. Fewer than four parts make a
 * single row.
 */
export function rigPartsPrompt(
  design: Design,
  object: BoardNode,
  parts: readonly PartToDraw[],
  attached: Attached,
): string {
  return promptOf([
    sheetLine(design, parts.length),
    `The character is ${figureOf(object)}, exactly as in the first attached picture: every part must match that picture's shapes, colours, line weight, shading and proportions, as if cut out of it.`,
    lookOf(design),
    "Each part is drawn whole and on its own, seen from the side facing right, with nothing of any other part attached to it (no head on the body, no hand on the weapon unless asked). Draw every part at exactly the size, angle and proportions it has in the first picture, as if cut out of it and pulled apart (except arms and legs, which are always drawn straight: they bend in the game): complete whatever other parts hide in the picture (the top of a body behind the head, the rest of a limb), and where a part joins another, draw a little extra overlap so the joint is hidden when they're assembled.",
    `Arrange the parts in a tidy grid, ${Math.min(4, parts.length)} to a row, in this order from left to right and top to bottom, each in its own space with a wide gap of background all around it; parts never touch or overlap (the heights below are in grid cells, all at one scale):`,
    ...parts.map((part, index) => partLine(part, index + 1)),
    ...partsEnd(design, attached),
  ]);
}

/** The parts that are still to be drawn of one view. */
export type PartsRow = { facing: Facing; parts: readonly PartToDraw[] };

/**
 * The places in brackets refer to the first attached picture, which has the front on the left, the
 * side in the middle and the back on the right. They have to agree with the description of that
 * picture in `rigTurnaroundPrompt`.
 */
const ROW_WORDS: Readonly<Record<Facing, string>> = {
  side: "seen from the side, facing right (like the middle figure)",
  down: "seen from the front, facing the viewer (like the left figure)",
  up: "seen from behind (like the right figure)",
};

/**
 * Asks for the parts of several views on one sheet, with one row for each view instead of a grid.
 * The caller's order of `rows` is the order from top to bottom.
 */
export function rigTurnaroundPrompt(
  design: Design,
  object: BoardNode,
  rows: readonly PartsRow[],
  attached: Attached,
): string {
  // Counts on across the rows, so no number appears twice: after a first row of six parts, the
  // second begins at 7.
  let number = 0;
  // These lines must be built before the prompt is put together, because building them is what
  // raises `number` to the total that the opening line states. A single row is called "The row",
  // without a number.
  const lines = rows.flatMap(({ facing, parts }, index) => [
    `${rows.length > 1 ? `Row ${index + 1}` : "The row"}, every part ${ROW_WORDS[facing]}, left to right:`,
    ...parts.map((part) => partLine(part, ++number)),
  ]);
  return promptOf([
    sheetLine(design, number),
    `The character is ${figureOf(object)}, exactly as in the first attached picture, which shows it from the front (left), the side (middle) and the back (right): every part must match that picture's shapes, colours, line weight, shading and proportions, as if cut out of it.`,
    lookOf(design),
    "Each part is drawn whole and on its own, with nothing of any other part attached to it (no head on the body). Draw every part at exactly the size and proportions it has in the first picture, as if cut out of it and pulled apart (arms and legs always straight: they bend in the game): complete whatever other parts hide in the picture (the top of a body behind the head, the rest of a limb), and where a part joins another, draw a little extra overlap so the joint is hidden when they're assembled.",
    `Lay the parts out in ${rows.length > 1 ? `${rows.length} rows, one for each side, well apart` : "one row"}, each part in its own space with a wide gap of background all around it; parts never touch or overlap (the heights below are in grid cells, all at one scale):`,
    ...lines,
    ...partsEnd(design, attached),
  ]);
}

/**
 * The opening that both kinds of sheet share. The count has to equal the number of listed parts,
 * or the prompt would contradict itself.
 */
function sheetLine(design: Design, count: number): string {
  return `A sheet of ${counted(count, "separate body part")} of ONE character, for cut-out animation (the parts are moved like a paper puppet in the game). ${gameOf(design)}`;
}

/**
 * The height is told in grid cells for each part, which keeps the parts in proportion to one
 * another on a sheet without a ruler.
 */
function partLine({ name, draw, cells }: PartToDraw, number: number): string {
  return `${number}. ${inWords(name)}: ${draw} About ${formatCells(cells)} tall.`;
}

/**
 * The lines that close both kinds of sheet. Their background words differ from those for game
 * pieces in allowing each part its own number.
 */
function partsEnd(design: Design, { sheet, styleReferences }: Attached): string[] {
  // The shared note calls the sheet the last image, but here style references may follow it, so
  // the words are changed to the second picture. `replace` leaves the text as it is when the
  // phrase isn't found, so a rewording of the shared note has to be matched here.
  return [
    sheet
      ? SHEET_IS_EXTRA.replace("The last attached image", "The second attached picture").replace(
          "the first image",
          "the first picture",
        )
      : "",
    styleReferences
      ? `The ${sheet ? "pictures after it" : "later attached pictures"} are style references (art style and rendering only, not their content).`
      : "",
    cutOutNote(design),
    "Background: solid flat pure magenta (#FF00FF) between and around the parts, right up to each part's outline: no paper, card or panel behind a part. No shadows on the background, no text, no labels, no numbers but the part's own.",
  ];
}

/**
 * Each flag adds one line about its picture. They don't depend on one another, and one that is
 * left out adds nothing.
 */
type TerrainPictures = {
  styleReferences?: boolean;
  /** The game's screenshot. */
  frame?: boolean;
  /** The material's current tile. */
  tile?: boolean;
};

/**
 * Asks for two pieces on one image: the inside of the material on the left and its edge on the
 * right. An empty object is enough for the last argument, since `attached` falls back to no
 * pictures.
 */
export function terrainPrompt(
  design: Design,
  object: BoardNode,
  { attached = {} }: { attached?: TerrainPictures },
): string {
  const { style } = design;
  // A blank name becomes "the ground", so the sentences built around it still read properly.
  const name = fold(object.name) || "the ground";
  const subject = withoutStop(fold(looksOf({ ...object, name: "" })));
  // The looks are added only if they say more than the name. With the name "Grass" and the looks
  // "grass", the opening is just "Terrain art for a 2D game: Grass."
  const told = subject && subject.toLowerCase() !== name.toLowerCase() ? `. ${subject}` : "";
  const tile = tileSize(style);
  return promptOf([
    `Terrain art for a 2D game: ${name}${told}.`,
    "Draw exactly two separate pieces on one image, side by side, with a wide gap between them:",
    ...terrainPieces(design, name.toLowerCase(), withoutStop(fold(object.terrain?.cap ?? ""))),
    gameOf(design),
    lookOf(design),
    isPixelArt(style)
      ? `Pixel art: one tile of the texture is ${tile}x${tile} pixels in the game, so use chunky, clean pixels on a clear grid, no anti-aliasing and no blur.`
      : `One tile of the texture is shown about ${tile} px wide in the game: clear, readable detail at that size.`,
    attached.styleReferences ? STYLE_REFERENCES_NOTE : "",
    attached.frame ? `${FRAME_NOTE} The ground the characters walk on there is this ground.` : "",
    attached.tile ? "The attached tile shows this material as it looks now: keep its colours, texture and detail." : "",
    "Background: solid flat pure magenta (#FF00FF) everywhere around and between the two pieces. No shadow, no ground line, no gradient, no border, no labels, no text.",
  ]);
}

/** The inside of the material, and its edge. Painted side-view games have a top with depth. */
function terrainPieces(design: Design, material: string, cap: string): [inside: string, edge: string] {
  // Shared by both branches below, whose first piece is numbered 1. The strip's place on the right
  // must stay in step with the first piece's place on the left.
  const strip = "2. On the right, a long horizontal strip about four times as wide as it is tall:";
  const ends = "It repeats seamlessly from left to right and runs straight across, with no ends drawn.";
  // Pixel art is left out of this branch even from the side, so it gets the flat edge below
  // instead of a top that recedes into the distance.
  if (sideOn(design) && !isPixelArt(design.style)) {
    return [
      `1. On the left, a square, seamless, tileable texture of the ${material} as if cut away and seen from the side: the inside of the ground below its surface, in big, simple, calm shapes and the material's darker tones, with no small repeating detail, no flowers or plants, no light from one side and no single object in the middle, so a wide wall of it reads as solid ground behind the action. It repeats seamlessly in every direction: no border, no outline, no frame.`,
      `${strip} the ${material}'s top edge seen from the side and a little from above, so it has depth: ${cap || "its natural surface"} along the top, the walkable top surface receding slightly into the distance across the upper half of the strip, then its front edge and the first of the material below it, flat along the bottom. ${ends}`,
    ];
  }
  // From the side, a missing cap is replaced by the natural surface of the material. From above it
  // is simply left out together with its colon. In both cases the bottom edge is flat, because
  // that is where the strip meets the texture.
  const edge = sideOn(design)
    ? `the top surface as seen from the side: ${cap || `the natural top surface of the ${material}`}, whose bottom edge is flat where it meets the material`
    : `the border where ${material} meets the open ground, seen from above${cap && `: ${cap}`}, with the open ground along its top edge and a flat bottom edge where it meets the material`;
  // The inside comes first and the edge second, as the return type names them; the prompt lists
  // them in that order under its own numbers.
  return [
    `1. On the left, a square, seamless, tileable texture of the inside of the ${material}, filling its square edge to edge. It repeats seamlessly in every direction: no border, no outline, no frame, no darker edges, no light from one side, and no single object in the middle; small, even detail that stays calm when repeated.`,
    `${strip} ${edge}. ${ends}`,
  ];
}
