/** What an AI gets to see of an object. */
import { readFile } from "node:fs/promises";
import { isRigged } from "../../shared/brief/animation-methods.ts";
import type { Animation, SpriteSheetRef } from "../../shared/design/records/animation.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Rig } from "../../shared/design/records/rig.ts";
import { isPixelArt } from "../../shared/look/styles.ts";
import { isPixelObject } from "../../shared/planning/stages.ts";
import { rigFacings, rigFor, scaleRig } from "../../shared/rig/views.ts";
import { displayHeight } from "../../shared/scale/sizes.ts";
import type { ToolImage } from "../../shared/tools/tool.ts";
import { writeText } from "../games/files.ts";
import { dataPath, hasImage, imagePath } from "../games/game-folder.ts";
import type { PicturePool } from "../imaging/pool.ts";
import { defaultPoseCells } from "../imaging/rig/pose-sheet.ts";
import type { ProjectSession } from "../session/project-session.ts";

const SHEET_MAX = 1280;
/**
 * An upper limit: a clip with fewer steps shows them all.
 */
const STEPS_SHOWN = 8;
const POSE_CELL = 200;

/** Its concept sheet, its sprite from every side, and how it moves: those of them that there are. */
export async function objectPictures(
  game: ProjectSession,
  object: BoardNode,
  pictures: PicturePool,
): Promise<ToolImage[]> {
  const pixel = isPixelArt(game.design.style);
  const { image, sheet } = object;
  const shown: ToolImage[] = [];
  // Adds a picture only if its file is there, and tells whether it was, so the caller can fall
  // back on another. What is in more comes last and so wins over the style's pixel setting.
  const show = async (label: string, id: string, variant?: string, more: Partial<ToolImage> = {}) => {
    const isThere = await hasImage(game.dir, id, variant);
    if (isThere) shown.push({ path: imagePath(game.dir, id, variant), label, pixel, ...more });
    return isThere;
  };
  const big = { pixel: false, max: SHEET_MAX };
  if (sheet) await show("concept sheet (front, three-quarter, side and back)", sheet.id, undefined, big);
  // Without a sprite there is at most the concept sheet; rigs and animations aren't looked at.
  if (!image) return shown;
  const label = image.views ? "front" : "art";
  // The cut variant is preferred, and the picture as it was stored is shown only if there's no cut
  // one.
  if (!(await show(label, image.id, "cut"))) await show(label, image.id);
  if (image.views) {
    await show("side", image.id, "side");
    await show("back", image.id, "up");
  }
  // A rigged object ends here: its poses stand for its movement, and a drawn sheet isn't shown
  // besides.
  if (object.rig && isRigged(game.design, object)) {
    return [...shown, ...(await rigPoseSheets(game, object, object.rig, pictures))];
  }
  // Only the first animation that has a sheet is shown, as an example of how the object moves.
  const drawn = object.animations.find((animation) => animation.sheet);
  if (!drawn?.sheet || !(await hasImage(game.dir, drawn.sheet.id, "sheet"))) return shown;
  // Steps need both a video and an order that isn't empty; otherwise the sheet is shown whole.
  const steps = drawn.sheet.video && drawn.sheet.order?.length ? drawn.sheet.order : null;
  if (!steps)
    await show(`"${drawn.name}" animation, ${drawn.frames} frames`, drawn.sheet.id, "sheet", { max: SHEET_MAX });
  else shown.push({ ...(await stepsOf(game, drawn, drawn.sheet, steps, pictures)), pixel });
  return shown;
}

/** An animation that was cut from a clip, as a few of its steps from the first to the last. */
async function stepsOf(
  game: ProjectSession,
  { name }: Animation,
  { id, frameWidth, frameHeight }: SpriteSheetRef,
  order: readonly number[],
  pictures: PicturePool,
): Promise<Omit<ToolImage, "pixel">> {
  const count = Math.min(STEPS_SHOWN, order.length);
  const picked = Array.from({ length: count }, (_, k) => {
    // Spreads the picks evenly and keeps both ends. Of 20 steps, 8 are picked: 0, 3, 5, 8, 11, 14,
    // 16 and 19. With a single step count - 1 is 0, and Math.max keeps the division from giving
    // NaN.
    return order[Math.round((k * (order.length - 1)) / Math.max(1, count - 1))] as number;
  });
  const row = await pictures.run(
    "frameRow",
    await readFile(imagePath(game.dir, id, "sheet")),
    picked,
    frameWidth,
    frameHeight,
  );
  const path = await writeRender(game, `${id}.steps.png`, row as Uint8Array);
  return { path, label: `"${name}" animation (from video), ${count} of its ${order.length} steps`, max: SHEET_MAX };
}

/** A sheet of poses for each side that the rig is drawn from. */
async function rigPoseSheets(
  game: ProjectSession,
  object: BoardNode,
  whole: Rig,
  pictures: PicturePool,
): Promise<ToolImage[]> {
  const { design, dir } = game;
  // A file that can't be read gives null instead of failing, so the sheet is still drawn with the
  // parts there are.
  const read = (id: string, variant?: string) => readFile(imagePath(dir, id, variant)).catch(() => null);
  const pixel = isPixelObject(design, object) && whole.height !== undefined;
  // Shrinks or enlarges the rig to the height it has in the game: 192 high and shown at 48, it's
  // scaled by 0.25. The 1 is only for the type, since pixel already asks for a height.
  const rig = pixel ? scaleRig(whole, displayHeight(design.style, object) / (whole.height ?? 1)) : whole;
  const id = object.image?.id;
  const sprites = pixel && id ? await Promise.all(["cut", "side", "up"].map((variant) => read(id, variant))) : [];
  const known = sprites.filter((png) => png !== null);
  // Taken from whichever of the three sprites were found; with none, the option is left out of the
  // call below.
  const palette = known.length > 0 ? await pictures.run("spritePalette", known) : undefined;
  const facings = rigFacings(rig);
  return Promise.all(
    facings.map(async (facing) => {
      const side = rigFor(rig, facing);
      const parts: Record<string, Uint8Array> = {};
      for (const { name, of, image } of side.parts) {
        // A part with an of gets no entry here, nor does one without an image or whose file can't
        // be read.
        const png = image && of === undefined ? await read(image.id) : null;
        if (png) parts[name] = png;
      }
      // The same cells are drawn and named in the label, so the words match the poses in order; an
      // at of 0.25 reads as 25%.
      const cells = defaultPoseCells(side);
      const options = { cell: POSE_CELL, ...(palette && { palette }) };
      const png = await pictures.run("renderPoseSheet", side, parts, cells, options);
      // Each side needs a file name of its own, because the sheets are written at the same time
      // and would otherwise replace one another.
      const name = facing === "side" ? "rig" : `rig.${facing}`;
      const from = facings.length > 1 ? ` from the ${{ side: "side", down: "front", up: "back" }[facing]}` : "";
      const drawn = pixel ? " in pixels, as its frames are drawn" : "";
      const poses = cells.map(({ anim, at }) => `${anim} ${Math.round(at * 100)}%`).join(", ");
      return {
        path: await writeRender(game, `${object.id}.${name}.png`, png),
        label: `rig poses${from}${drawn}, left to right, row by row: ${poses}`,
        pixel: false,
        max: SHEET_MAX,
      };
    }),
  );
}

/** Keeps a picture that was made for an AI to look at, in place of the last one of its name. */
export async function writeRender(game: ProjectSession, name: string, png: Uint8Array): Promise<string> {
  const path = dataPath(game.dir, "renders", name);
  // The path is returned only once the file is written, so a caller can pass it on at once.
  await writeText(path, png);
  return path;
}
