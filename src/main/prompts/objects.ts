/** The request for one object's own picture. */
import type { Design } from "../../shared/design/design.ts";
import { backdropDepthOf, footprintOf, formatOf, isFloorTile, isMarking } from "../../shared/design/node-facts.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { BackdropDepth } from "../../shared/design/records/traits.ts";
import { CAMERAS, isPixelArt } from "../../shared/look/styles.ts";
import {
  cellsOf,
  displayHeight,
  formatCells,
  gameResolution,
  playerCells,
  tileSize,
} from "../../shared/scale/sizes.ts";
import { percent } from "../../shared/scale/text.ts";
import { capital } from "../../shared/words.ts";
import { HELD_POSE, isHeldItem } from "./hands.ts";
import { isInWorld, markingHow, piecesKey, tileHow } from "./pieces.ts";
import {
  BUT_ITS_OWN,
  COPY_NOTHING,
  COPY_STYLE_ONLY,
  cameraLine,
  cutOutNote,
  FRAME_NOTE,
  GROUP_IS_ONE,
  gameOf,
  KEY_ABOVE,
  keyBackground,
  lightNote,
  lookOf,
  looksOf,
  promptOf,
  referencesLead,
  STYLE_REFERENCES_NOTE,
  styleLine,
  withoutStop,
} from "./words.ts";

/**
 * Kinds that are missing here, such as props, get ANY_POSE from poseOf. Held items don't reach
 * this table either: their pose comes from HELD_POSE.
 */
const POSE: Readonly<Partial<Record<BoardNode["kind"], string>>> = {
  character: "standing in a neutral idle pose",
  creature: "in a neutral idle pose",
  vehicle: "at rest",
  item: "shown whole at a clear angle, like a pickup or inventory icon",
  effect: "at the peak of the effect",
  ui: "as a clean game UI element, front-on",
};
/** Who sits on a throne, or has a fish's tail, doesn't stand. */
const OR_AS_TOLD = ", unless the description has another pose";
const ANY_POSE = "shown whole, clearly readable";

/**
 * The noun for the object throughout a prompt with references. A kind that isn't listed is called
 * a "game object".
 */
const THING: Readonly<Partial<Record<BoardNode["kind"], string>>> = {
  character: "character",
  creature: "creature",
  prop: "prop",
  item: "item",
  vehicle: "vehicle",
  effect: "effect",
  ui: "piece of game UI art",
};

/** The pictures that go along. */
type Attached = {
  /** Style references. */
  references?: boolean;
  /** The first is the object's concept sheet. */
  sheetFirst?: boolean;
  /** The game's screenshot is among them. */
  frame?: boolean;
};

/**
 * The format decides first, then whether there are references. Only a sprite has a separate prompt
 * for each case; backgrounds and tiles sort that out themselves. Without references, `frame` and
 * `sheetFirst` change nothing.
 */
export function objectImagePrompt(design: Design, object: BoardNode, attached: Attached = {}): string {
  const format = formatOf(object);
  // Runs over the finished prompt, so the word is also replaced where the user's own description
  // brought it in.
  if (format === "background") return withoutForeground(backgroundPrompt(design, object, attached));
  if (format === "tile") return tilePrompt(design, object, attached);
  return attached.references ? ledSpritePrompt(design, object, attached) : spritePrompt(design, object);
}

function spritePrompt(design: Design, object: BoardNode): string {
  const facing = facingOf(design, object);
  // Two things here matter to withHands: it finds the pose by a line that starts with "Pose: " and
  // swaps it for a held item, and it puts missing hand lines before the last line if that is the
  // key background. Keep that wording, and keep the background last.
  return promptOf([
    `A single 2D game sprite: ${object.name}. ${looksOf(object)}`,
    gameOf(design),
    lookOf(design, object),
    `Pose: ${poseOf(object)}${facing && `, ${facing}`}${isActor(object) ? OR_AS_TOLD : ""}.`,
    sizeNote(design, object),
    "Draw it exactly once, whole, centred and large, with nothing cut off.",
    ...worldLines(object, false),
    cutOutNote(design),
    keyBackground(object),
  ]);
}

/**
 * The version for when style references are attached: it opens with them and closes with what may
 * be copied from them. If the first picture is the object's own concept sheet, COPY_STYLE_ONLY
 * takes the place of COPY_NOTHING.
 */
function ledSpritePrompt(design: Design, object: BoardNode, { frame = false, sheetFirst }: Attached): string {
  const { kind, name, cells } = object;
  const thing = THING[kind] ?? "game object";
  // UI without a size in cells is measured against the screen and not the grid, the same
  // distinction that sizeNote makes.
  const where = kind === "ui" && cells === undefined ? "on screen" : "in the game";
  const once = isActor(object) ? "drawn just once: one figure, in one view, centred" : "drawn once, centred";
  // UI gets no camera line, since it lies flat on the screen. Pixel art gets the full size note;
  // other styles only a height in pixels and a plea for big shapes.
  return promptOf([
    referencesLead(`a new ${thing}`),
    styleLine(design, object),
    kind === "ui" ? "" : cameraLine(design),
    `The ${thing}: ${name}. ${looksOf(object)}`,
    ledPose(design, object),
    isPixelArt(design.style)
      ? sizeNote(design, object)
      : `It is shown ${displayHeight(design.style, object)} px tall ${where}, so keep its shapes big and readable.`,
    `The whole ${thing}, ${once} and large, with nothing cut off.${isActor(object) ? ` ${GROUP_IS_ONE}` : ""}`,
    ...worldLines(object, frame),
    cutOutNote(design),
    keyBackground(object),
    sheetFirst ? COPY_STYLE_ONLY : COPY_NOTHING,
  ]);
}

/**
 * Must follow the description in the prompt, because an actor's line refers to a pose "described
 * above" and offers the neutral one only in its absence.
 */
function ledPose(design: Design, object: BoardNode): string {
  const facing = facingOf(design, object);
  const pose = poseOf(object);
  if (isActor(object)) return `${facing && `Seen ${facing}. `}If no pose is described above: ${pose}.`;
  // Worded exactly like the line that withHands would add, so that it finds the line already there
  // and doesn't repeat it.
  return isHeldItem(object) ? `Held pose: ${pose}.` : `${capital(pose)}${facing && `, ${facing}`}.`;
}

/**
 * Many choices hang on this: who can join the cast, who has a facing, whose pose may be overruled
 * by the description, and the "one figure, in one view" wording. Adding a kind changes them all.
 */
export function isActor({ kind }: Pick<BoardNode, "kind">): boolean {
  return kind === "character" || kind === "creature";
}

function poseOf(object: BoardNode): string {
  // A character may have `held` set too, but isHeldItem turns it down, so it keeps its idle pose.
  // The first test is there for the type: it rules out undefined as a key.
  return object.held && isHeldItem(object) ? HELD_POSE[object.held] : (POSE[object.kind] ?? ANY_POSE);
}

/** How what has a front faces when the game's camera looks at it. */
export function facingOf({ style }: Design, object: Pick<BoardNode, "kind">): string {
  // Empty when the game has no camera set, or for things without a front; callers test for that
  // and leave out the comma and the facing.
  return style.camera && (isActor(object) || object.kind === "vehicle") ? CAMERAS[style.camera].facing : "";
}

/**
 * What isn't in the game's world gets none of these lines. Callers without a screenshot among
 * their references pass false, which leaves FRAME_NOTE out.
 */
function worldLines(object: BoardNode, framed: boolean): string[] {
  if (!isInWorld(object)) return [];
  return [framed ? FRAME_NOTE : "", lightNote(framed), NOTHING_UNDER];
}

/**
 * Ground painted under a sprite would be carried along with it onto whatever it is placed on. The
 * last clause spares things that hang or fly from being told that they stand.
 */
const NOTHING_UNDER =
  "Nothing under it: no ground, grass, stones, snow, puddle or shadow beneath it; it ends where it ends, and the game stands it on its own ground, unless it hangs, floats or flies.";

function sizeNote(design: Design, object: BoardNode): string {
  const { style } = design;
  const height = displayHeight(style, object);
  const detail = isPixelArt(style)
    ? "Every pixel counts: a bold silhouette with carefully placed detail."
    : "A clear silhouette first, with only as much detail as reads at that size.";
  // No cells means no place on the grid, so the height is given as a share of the screen: 54 px at
  // a resolution 1080 high is 5%. UI that does have cells is measured like any other object below.
  if (object.kind === "ui" && object.cells === undefined) {
    const share = percent(height, gameResolution(style).height);
    return `It will be shown ${height} px tall on screen, ${share}% of the screen height. ${detail}`;
  }
  const cells = formatCells(cellsOf(style, object));
  // Tests the printed text and not the number, so that "cell" or "cells" agrees with the figure
  // the reader sees.
  return `It will be shown ${height} px tall in the game: ${cells} grid cell${cells === "1" ? "" : "s"}, where the player is ${formatCells(playerCells(design))} cells and a ground tile is one cell. ${detail}`;
}

/** A character or creature of a game seen from above, from three sides. */
export function turnaroundPrompt(design: Design, object: BoardNode): string {
  // Any camera but isometric is called top-down here, so this should only be asked for in games
  // that are seen from above.
  const seen = design.style.camera === "isometric" ? "isometric" : "top-down";
  // The three views are numbered lines that belong to the sentence ending in a colon, so nothing
  // may be put between them. The ban on labels shares a line with the key background, which
  // thereby stays in the last line, where withHands looks for it.
  return promptOf([
    `A character sheet for a 2D ${seen} game: ${object.name}. ${looksOf(object)}`,
    gameOf(design),
    lookOf(design),
    `Show the same character three times in one row, left to right, at the same size, feet on the same ground line (at the same height if it flies or swims), with clear space between them, ${POSE[object.kind] ?? "in a neutral pose"} in each${OR_AS_TOLD}:`,
    "1. facing the camera (front view, seen from slightly above)",
    "2. facing right (side profile)",
    "3. facing away from the camera (back view)",
    "Identical design, proportions and colours in all three views.",
    sizeNote(design, object),
    cutOutNote(design),
    `${keyBackground(object)} No labels beside the views.`,
  ]);
}

/**
 * Three outcomes, tested in this order: a marking on the floor, a square floor texture that
 * repeats, and any other piece of the level. Only the last gives the object's name; the other two
 * go by its looks alone.
 */
function tilePrompt(design: Design, object: BoardNode, { references, frame }: Attached): string {
  const { style } = design;
  const { w, h } = footprintOf(object);
  const tile = tileSize(style);
  // Shared by all three prompts. A screenshot is mentioned only if references are attached at all.
  const game = [
    gameOf(design),
    lookOf(design),
    references ? STYLE_REFERENCES_NOTE : "",
    references && frame ? FRAME_NOTE : "",
  ];
  // Tested before the floor tile, so what counts as both is cut out from a key colour and not made
  // into a seamless texture.
  if (isMarking(object)) {
    return promptOf([
      `A marking painted on the floor of a 2D game: ${looksOf(object)}`,
      ...game,
      markingHow(w, h),
      "Background: solid flat pure magenta (#FF00FF).",
    ]);
  }
  // The prompt asks for a square texture, so a floor tile of 2 by 1 cells falls through to the
  // level piece below.
  if (isFloorTile(object) && w === h) {
    // The footprint in cells times the tile size in pixels: 2 by 2 cells of 16 px make 32x32.
    const pixel = isPixelArt(style) ? ` Drawn as a ${w * tile}x${h * tile} pixel tile.` : "";
    return promptOf([
      `A seamless, tileable square texture for a 2D game: ${looksOf(object)}`,
      ...game,
      `It fills the whole image edge to edge and repeats seamlessly when tiled, with no border and no single object in the middle.${pixel} No text, ${BUT_ITS_OWN}.`,
    ]);
  }
  // The sides may differ here: 3 by 1 cells of 16 px give 48x16.
  const pixel = isPixelArt(style) ? ` Drawn as ${w * tile}x${h * tile} art pixels.` : "";
  return promptOf([
    `A single piece of a 2D game's level: ${object.name}. ${looksOf(object)}`,
    ...game,
    `${tileHow(design, object)}${pixel}`,
    piecesKey([object]),
  ]);
}

/** What the game draws in front of a background must not be painted into it. */
const BACKDROP_ONLY = {
  sky: "Only what lies far behind the play area: the sky and the far distance, fading into soft atmosphere. The game draws its own ground, platforms, walls and props in front of it, so none of them appear: no ground surface, grass edge, cliffs, platforms, rocks or props near the camera. Even from left to right with no single focal object, soft and lower in contrast than the game's pieces. No characters, no UI, no text.",
  band: `Only a band of distant scenery along the bottom of the image, behind the play area, running off both side edges. ${KEY_ABOVE} The game draws its own ground, platforms, walls and props in front of it, so none of them appear: no ground surface, grass edge, cliffs, platforms or props near the camera. No characters, no UI, no text.`,
  front: `Only a low strip of things very near the camera, in front of the play area: their tops along the lower edge of the image, dark and simple, none higher than a sixth of it, with wide gaps between them, running off both side edges. ${KEY_ABOVE} The game is seen through the rest. No characters, no UI, no text.`,
  under:
    "Seen from straight above: the ground (or whatever the scene has in its place) far below or around the map, an even texture filling the image edge to edge and repeating in every direction. No walls, paths, buildings, props or characters, no UI, no text.",
  stage:
    "A painted scene the characters stand in front of: unless the scene says otherwise, a flat, clear floor across the lower quarter and the scenery above it. No characters, no UI, no text.",
};

/**
 * Goes only into the prompt for a stage with references.
 */
const STAGE_LIGHT =
  "Composition and light, unless the scene says otherwise: where the characters stand is lit in a pool of light in the middle; the walls and the top fall into deep shadow toward the edges; a few strong accents of coloured light; dark shapes framing the bottom edge. Big, clearly designed shapes with crisp edges and a strong value structure, not an even haze.";

/**
 * The three distances share one wording, that of a band of scenery; every other depth is itself a
 * key of BACKDROP_ONLY. The return type guards this: a new depth without a text there won't
 * compile.
 */
function backdropKind(depth: BackdropDepth): keyof typeof BACKDROP_ONLY {
  return depth === "far" || depth === "mid" || depth === "near" ? "band" : depth;
}

function backgroundPrompt(design: Design, object: BoardNode, { references }: Attached): string {
  const kind = backdropKind(backdropDepthOf(design.style, object));
  // The closing stop is taken off first, so that the exception for the scene's own text joins the
  // ban on text as one sentence.
  const only = `${withoutStop(BACKDROP_ONLY[kind])}, ${BUT_ITS_OWN}.`;
  // Bands and front strips leave part of the image to be keyed out, so they are introduced as one
  // layer, while the other kinds fill the screen.
  const isLayer = kind === "band" || kind === "front";
  if (!references) {
    const what = isLayer ? "One layer of a 2D game's backdrop" : "A full-screen 2D game backdrop";
    return promptOf([`${what}: ${looksOf(object)}`, gameOf(design), lookOf(design), only]);
  }
  // A reference may be a shot of play with figures and UI over it, hence the order to look at the
  // painted scene only.
  return promptOf([
    `${referencesLead(isLayer ? "one layer of a new background" : "a new full-screen background")} Only the painted scene in them matters: ignore any characters, cards, text, numbers or effects over it.`,
    styleLine(design, object),
    `The scene: ${looksOf(object)}`,
    kind === "stage" ? STAGE_LIGHT : "",
    only,
    COPY_NOTHING,
  ]);
}

/** The word alone makes image models paint bushes and rocks along the bottom edge. */
function withoutForeground(text: string): string {
  // Catches "foreground", "fore-ground", "fore ground" and longer forms such as "foregrounds", in
  // any case, and puts a lower-case "front" in their place.
  return text.replace(/fore[-_\s]?ground\w*/gi, "front");
}
