/** The picture on the front of the game's box. It stands in the project file, so the design's history knows nothing of it. */
import type { Done } from "../../../shared/bridge.ts";
import { lookFrame, STYLE_REFERENCE_COUNT } from "../../../shared/look/look-in-use.ts";
import { jobKey } from "../../../shared/planning/generating.ts";
import { inPlainWords } from "../../games/files.ts";
import type { Cover } from "../../games/game-folder.ts";
import { type CoverPictures, castOf, coverPrompt } from "../../prompts/game-pictures.ts";
import { referenceImages } from "../objects/references.ts";
import type { ArtHost } from "../road/art-host.ts";
import { makeOnePaid } from "../road/claims.ts";
import { draw, drawOne, lookOf, onePicture } from "../road/drawing.ts";
import { ASKED_NOW, isOutdone, OUTDONE, overtake } from "../road/paid-jobs.ts";

/** Home shows covers larger than lists show art. */
const COVER_THUMB = 720;
const COVER_CAST = 2;
/** Whoever is left out of these has no art yet. */
const CAST_ASKED = 4;

export const COVER = onePicture<{ title: string }>(
  "cover",
  (host, { title }, { id, createdAt }, coming) =>
    useCover(host, { image: id, source: "generated", createdAt, title }, coming),
  COVER_THUMB,
);

export async function generateCover(host: ArtHost, idea = ""): Promise<Done & { imageId?: string }> {
  const wish = { busy: "the cover is being drawn already", beside: true, asked: () => ({ key: jobKey.cover }) };
  const result = await makeOnePaid(host, wish, (key) => {
    const { title } = host.design;
    return drawOne(
      host,
      COVER,
      key,
      { to: { title }, like: [idea, title, lookOf(host.design)] },
      async (job, dataOf) => {
        const { references, pictures } = await coverReferences(host);
        const prompt = coverPrompt(host.design, pictures, idea);
        return draw(host, job, { prompt, references, aspectRatio: "3:4", painting: true, dataOf });
      },
    );
  });
  return result.ok ? { ok: true, imageId: result.image?.id } : result;
}

/** The game's look, then who plays in it, with what the prompt says of them. */
async function coverReferences(host: ArtHost): Promise<{ references: string[]; pictures: CoverPictures }> {
  const { design } = host;
  const frame = lookFrame(design.style);
  const screenshot = frame && (await host.reference(frame));
  const references = screenshot ? [screenshot] : await referenceImages(host, 2);
  const style = references.length;
  const cast: string[] = [];
  for (const { name, sheet, image } of castOf(design, CAST_ASKED)) {
    if (cast.length === COVER_CAST || references.length === STYLE_REFERENCE_COUNT) break;
    const art = (sheet && (await host.reference(sheet))) ?? (image && (await host.reference(image)));
    if (!art) continue;
    references.push(art);
    cast.push(name);
  }
  return {
    references,
    pictures: { ...(screenshot ? { screenshot: true } : style > 0 && { style }), ...(cast.length > 0 && { cast }) },
  };
}

/** Makes it the cover; the one before it can be put back. One that comes too late is that itself, where there is none yet. */
async function useCover({ session }: ArtHost, cover: Cover, coming = ASKED_NOW): Promise<Done> {
  const current = session.file.cover;
  if (current?.image === cover.image) return { ok: true };
  const { previous, ...before } = current ?? {};
  const dated = (one?: Cover) => one && { id: one.image, createdAt: one.createdAt };
  const isOld = isOutdone({ id: cover.image, createdAt: cover.createdAt }, [dated(current), dated(previous)], coming);
  if (isOld && previous) return previous.image === cover.image ? { ok: true } : OUTDONE;
  const next = !current ? cover : isOld ? { ...current, previous: cover } : { ...cover, previous: before as Cover };
  await session.saveFile({ touch: false, cover: next });
  session.changed();
  return { ok: true };
}

/** Makes an uploaded picture the cover. */
export async function setCoverPicture(host: ArtHost, picture: Uint8Array): Promise<Done> {
  try {
    const image = await host.storeImage(picture, undefined, COVER_THUMB);
    return await useCover(host, { image, source: "uploaded", createdAt: new Date().toISOString() });
  } catch (error) {
    return { ok: false, error: inPlainWords(error) };
  }
}

export async function previousCover(host: ArtHost): Promise<Done> {
  const previous = host.session.file.cover?.previous;
  if (!previous) return { ok: false, error: "there's no earlier cover" };
  try {
    const done = await useCover(host, previous);
    if (done.ok) await overtake(host, [jobKey.cover]);
    return done;
  } catch (error) {
    return { ok: false, error: inPlainWords(error) };
  }
}
