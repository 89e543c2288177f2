/** An object's animations cut anew from what they were made of, in its present size and colours. Nothing is paid for. */
import { newId } from "../../../shared/design/keys.ts";
import { byId } from "../../../shared/design/lookup.ts";
import { emptyHandedIn, sheetFor } from "../../../shared/design/node-facts.ts";
import type { Animation, SheetCut, SpriteSheetRef } from "../../../shared/design/records/animation.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { FACINGS, type Facing } from "../../../shared/design/records/primitives.ts";
import type { HandFrame } from "../../../shared/design/records/traits.ts";
import { sheetLoops } from "../../../shared/moves/presets.ts";
import { round2 } from "../../../shared/numbers.ts";
import { pixelOf } from "../objects/prepare-object.ts";
import type { ArtHost } from "../road/art-host.ts";
import { attachFrames, type NewFrames, revOf, writeCut } from "./attach-frames.ts";
import { cutParts, VIDEO_FPS } from "./cut-clips.ts";
import { cutStrips, stripCounts } from "./drawn.ts";
import { type Place, placeIn } from "./filmed.ts";
import { clipOf, readClip, recordOf } from "./kept-clips.ts";

type Made = { animation: Animation; facing: Facing; sheet: SpriteSheetRef };

/** `scale` says how many times as tall as before the object is. */
export async function recutAnimations(host: ArtHost, objectId: string, scale = 1): Promise<void> {
  while (!(await recutAll(host, objectId, scale))) {} // it was resized meanwhile, say
}

/** False when the object is another one by the end. */
async function recutAll(host: ArtHost, objectId: string, scale: number): Promise<boolean> {
  const { design } = host;
  const object = byId(design.board).get(objectId);
  // Where nothing could be cut out of its picture, a backdrop say, its frames show the one before.
  const image = object?.image && [object.image, ...object.versions].find(({ sprite }) => sprite);
  if (!object || !image) return true;
  const shown = { ...object, image };
  const made = object.animations.flatMap((animation) =>
    FACINGS.flatMap((facing): Made[] => {
      const sheet = sheetFor(animation, facing);
      return sheet ? [{ animation: { ...animation, loop: sheetLoops(animation, sheet) }, facing, sheet }] : [];
    }),
  );
  const attach = async (frames: NewFrames[]) =>
    frames.length === 0 || (await attachFrames(host, { design, object }, frames, { isRecut: true })) !== null;

  for (const { animation, facing, sheet } of made.filter((one) => !one.sheet.video)) {
    const view = { animation: animation.id, facing };
    const counts = stripCounts(sheet, animation);
    const cut = await cutStrips(host, shown, animation, { view, sheet, counts });
    if ("error" in cut) continue; // uploaded frames have no strips, and older ones may have lost theirs
    const { hands: _, ...known } = cut;
    const hands = keepUserHands(sheet, cut, emptyHandedIn(design, object));
    if (!(await attach([{ ...view, sheet: { ...known, ...(hands && { hands }) } }]))) return false;
  }
  const filmed = made.filter(({ sheet }) => sheet.video);
  let failure: unknown;
  for (const id of new Set(filmed.map(({ sheet }) => clipOf(sheet)))) {
    // One clip can hold many: it is decoded once.
    const own = filmed.filter(({ sheet }) => clipOf(sheet) === id);
    const mp4 = await readClip(host, id);
    if (!mp4) {
      const scaled = await Promise.all(own.map((one) => scaledFrames(host, object, one, scale)));
      if (!(await attach(scaled.flat()))) return false;
      continue;
    }
    const fps = (await recordOf(host, id))?.plan.fps ?? VIDEO_FPS;
    const pngs = await host.session.workshop.clips.decode(mp4, fps).catch((error) => {
      failure ??= error; // it takes no other clip along
      return null;
    });
    if (!pngs) continue;
    const places = own.map(({ sheet, facing }) => placeIn(sheet, facing));
    const wanted = own.map(({ animation, sheet }, i) => ({
      animation,
      ...(places[i] as Place).place,
      how: filmedAs(animation, sheet),
    }));
    const cuts = await cutParts(host, shown, { pngs, parts: places[0]?.parts, fps }, wanted);
    const frames: NewFrames[] = [];
    for (const [i, { animation, facing, sheet }] of own.entries()) {
      const cut = cuts[i];
      if (cut?.moves) frames.push({ animation: animation.id, facing, ...(await writeCut(host, cut, sheet)) });
    }
    if (!(await attach(frames))) return false;
  }
  if (failure) throw failure;
  return true;
}

/** Frames are cut as what they were filmed as, whatever their name says by now, unless they are to loop since, or no more. */
function filmedAs({ loop }: Animation, { cut, ...sheet }: SpriteSheetRef): SheetCut | undefined {
  const isLoop = cut === "idle" || cut === "cycle";
  return sheet.loop !== undefined || isLoop === loop ? cut : undefined;
}

/** What changes less isn't worth the loss of sharpness. */
const LEAST_SCALE = 0.02;

/**
 * Frames whose clip isn't on this computer, in the object's new size. They are others from then on: an undo brings back the old
 * ones, and once the clip is there again, the next cut is made from it.
 */
async function scaledFrames(
  host: ArtHost,
  object: BoardNode,
  { animation, facing, sheet }: Made,
  scale: number,
): Promise<NewFrames[]> {
  const [png, first] = await Promise.all([host.readImage(sheet.id, "sheet"), host.readImage(sheet.id)]);
  if (!png || Math.abs(scale - 1) < LEAST_SCALE) return [];
  const [width, height] = [sheet.frameWidth, sheet.frameHeight].map((side) => Math.max(1, Math.round(side * scale)));
  const size = { width: width as number, height: height as number, nearest: pixelOf(host, object) !== undefined };
  const scaled = (picture: Uint8Array) => host.pictures.run("scaleSheet", picture, sheet, size);
  const [frames, relief] = [await scaled(png), sheet.normal && (await host.readImage(sheet.id, "normal"))];
  if (!frames) return [];
  const normal = relief && (await scaled(relief));
  const id = newId("img_");
  await host.writeImages(id, { "": first ?? frames, sheet: frames, ...(normal && { normal }) });
  const moved = (value: number) => round2(value * scale);
  const made: SpriteSheetRef = {
    ...sheet,
    id,
    clip: clipOf(sheet),
    frameWidth: size.width,
    frameHeight: size.height,
    rev: revOf(frames),
    ...(sheet.hands && { hands: sheet.hands.map((hand) => ({ ...hand, x: moved(hand.x), y: moved(hand.y) })) }),
    ...(sheet.feet !== undefined && { feet: Math.round(sheet.feet * scale) }),
  };
  return [{ animation: animation.id, facing, sheet: made, of: sheet.id }];
}

/** The hands that the user has placed stay, in the new frames' size: these stand on the same middle of their lower edge. */
export function keepUserHands(
  before: Pick<SpriteSheetRef, "hands" | "frameWidth" | "frameHeight">,
  after: Pick<SpriteSheetRef, "hands" | "frameWidth" | "frameHeight" | "frames">,
  isEmptyHanded: boolean,
): HandFrame[] | undefined {
  if (!isEmptyHanded) return undefined;
  if (!before.hands?.some(({ source }) => source === "user")) return after.hands;
  const scale = after.frameHeight / before.frameHeight;
  const moved = before.hands.map((hand) => ({
    ...hand,
    x: round2(after.frameWidth / 2 + (hand.x - before.frameWidth / 2) * scale),
    y: round2(after.frameHeight - (before.frameHeight - hand.y) * scale),
  }));
  if (!after.hands) return moved.length === after.frames ? moved : undefined;
  return after.hands.map((hand, i) => (moved[i]?.source === "user" ? moved[i] : hand));
}
