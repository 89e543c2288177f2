/** The game's screenshot before there is a game: one painted moment of play, which all later art is drawn to fit. */
import type { Done } from "../../../shared/bridge.ts";
import { newId } from "../../../shared/design/keys.ts";
import type { ImageRef } from "../../../shared/design/records/image.ts";
import type { MoodPin } from "../../../shared/design/records/style.ts";
import { STYLE_REFERENCE_COUNT } from "../../../shared/look/look-in-use.ts";
import { MOOD_GAP } from "../../../shared/look/moodboard.ts";
import { jobKey } from "../../../shared/planning/generating.ts";
import { snapshotPrompt } from "../../prompts/game-pictures.ts";
import { moodboardReferences, referenceImages } from "../objects/references.ts";
import { ANY_PICTURE, type ArtHost } from "../road/art-host.ts";
import { makeOnePaid } from "../road/claims.ts";
import { draw, drawOne, onePicture } from "../road/drawing.ts";
import { isOutdone } from "../road/paid-jobs.ts";

/**
 * Paints one moment of play from a caption and pins it above the moodboard as the frame that leads
 * the look. The job draws with the current style and references, then the finished image is pinned
 * in a separate step, which decides whether it leads or has been outdone by another frame. A
 * leading frame also gives its main colours to a game whose palette is empty, so pinning has to
 * succeed first.
 */
const WIDTH = 520;
/**
 * Matches the 16:9 asked of the drawing: 520 × 9 / 16 is 292.5, rounded to 293.
 */
const HEIGHT = Math.round((WIDTH * 9) / 16);
/**
 * The number of colours asked of the picture when the palette is filled from it.
 */
const PALETTE_COLOURS = 8;

export const STYLE_FRAME = onePicture<null>("style frame", async (host, _, image, coming) => {
  const { moodboard } = host.design.style;
  // An image already on the board counts as done, so handling it twice adds no second pin.
  if (moodboard.some((pin) => pin.image.id === image.id)) return { ok: true };
  const frames = moodboard.filter(({ frame }) => frame).map((pin) => pin.image);
  // The frame mark and the note are taken off here, so that an outdone picture can be pinned
  // without them.
  const { frame, note, ...pin } = framePin(host, image);
  const leads = !isOutdone(image, frames, coming);
  // An outdone picture is still pinned, but as an ordinary one with no note.
  const pinned = await host.edit({ type: "mood.pin", pins: [leads ? { ...pin, frame, note } : { ...pin, note: "" }] });
  if (pinned.ok && leads) await paletteFromFrame(host, image.id);
  return pinned;
});

/** Draws what the caption tells in the game's look, and pins it as what everything else is drawn to fit. */
export async function generateStyleFrame(host: ArtHost, caption: string): Promise<Done & { imageId?: string }> {
  const asked = () => ({
    key: jobKey.styleFrame(caption),
    edit: { type: "mood.pin", pins: [framePin(host, ANY_PICTURE)] } as const,
  });
  // Two moments can be painted at once: both are pinned, and the later one leads.
  const result = await makeOnePaid(host, { busy: "this moment is being painted already", asked }, (key) => {
    const { preset: sprites, direction: words, palette: colours, camera } = host.design.style;
    const like = [caption, sprites, words, colours, camera];
    return drawOne(host, STYLE_FRAME, key, { to: null, like }, async (job, dataOf) => {
      // Read again when the job runs, since the style may have changed after the request.
      const { design } = host;
      const { preset, direction, palette, moodboard } = design.style;
      // Ordinary pins come first as references and earlier frames are left out, so a new frame
      // isn't drawn after an old one. With no ordinary pin, the general references serve.
      const references = moodboard.some((pin) => !pin.frame)
        ? await moodboardReferences(host, STYLE_REFERENCE_COUNT, { frames: false })
        : await referenceImages(host);
      const look = { ...(preset && { preset }), direction, palette };
      const prompt = snapshotPrompt(design, look, { kind: "level", caption }, { references: references.length > 0 });
      return draw(host, job, { prompt, noted: caption, references, aspectRatio: "16:9", dataOf });
    });
  });
  return result.ok ? { ok: true, imageId: result.image?.id } : result;
}

/** Above everything on the board, at its left edge. */
function framePin({ design }: ArtHost, image: ImageRef): MoodPin {
  const { moodboard } = design.style;
  // An empty board needs its own case, as the minimum of no numbers is Infinity. Otherwise, with
  // the topmost pin at y 100, the frame goes to 100 − 293 less the gap.
  const isEmpty = moodboard.length === 0;
  return {
    id: newId("pin_"),
    image,
    x: isEmpty ? 0 : Math.min(...moodboard.map(({ x }) => x)),
    y: isEmpty ? 0 : Math.min(...moodboard.map(({ y }) => y)) - HEIGHT - MOOD_GAP,
    w: WIDTH,
    note: "The game's look: every picture is drawn to fit it",
    frame: true,
  };
}

/** Gives a game without colours those of its screenshot. */
async function paletteFromFrame(host: ArtHost, imageId: string): Promise<void> {
  // The picture is read only when there is no palette to keep.
  const png = host.design.style.palette.length === 0 ? await host.readImage(imageId) : null;
  if (!png) return;
  const colours = await host.pictures.run("mainColours", png, PALETTE_COLOURS);
  // Each channel is rounded to a byte and written as two hex digits: 255, 128.4, 0 becomes
  // #ff8000.
  const palette = colours.map((colour) => `#${Buffer.from(colour.map(Math.round)).toString("hex")}`);
  // Checked again after the awaits, so colours chosen in the meantime are not overwritten.
  if (palette.length > 0 && host.design.style.palette.length === 0) await host.edit({ type: "style.set", palette });
}
