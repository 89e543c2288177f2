/** Pictures that the user brings, or takes from elsewhere in the game. */
import type { UploadTarget } from "../../../shared/art.ts";
import type { Done } from "../../../shared/bridge.ts";
import type { Design } from "../../../shared/design/design.ts";
import { byId } from "../../../shared/design/lookup.ts";
import type { ImageRef } from "../../../shared/design/records/image.ts";
import { type Failure, fail } from "../../../shared/edits/edit.ts";
import { jobKey } from "../../../shared/planning/generating.ts";
import { inPlainWords } from "../../games/files.ts";
import { type ArtHost, uploaded } from "../road/art-host.ts";
import { overtake } from "../road/paid-jobs.ts";
import { setObjectImage } from "./prepare-object.ts";

/** The most style references that an object has of its own. */
const OWN_REFERENCES = 8;

export type Uploaded = { ok: true; imageId: string } | Failure;

/** Keeps a picture file of any kind in the game, and puts it where it belongs. */
export async function upload(host: ArtHost, picture: Uint8Array, target: UploadTarget): Promise<Uploaded> {
  if (host.session.refusal !== null) return fail(host.session.refusal);
  if ("objectStyle" in target && !byId(host.design.board).has(target.objectStyle)) return fail("no such object");
  try {
    if (await host.pictures.run("isBlank", picture)) return fail("That picture is empty: all of it is transparent.");
    const imageId = await host.storeImage(picture);
    const placed = await place(host, target, uploaded(imageId));
    return placed.ok ? { ok: true, imageId } : placed;
  } catch (error) {
    return fail(inPlainWords(error));
  }
}

async function place(host: ArtHost, target: UploadTarget, image: ImageRef): Promise<Done> {
  if ("objectId" in target) {
    const done = await setObjectImage(host, target.objectId, image);
    if (done.ok) await overtake(host, [jobKey.concept(target.objectId)]);
    return done;
  }
  if ("style" in target) return host.edit({ type: "style.addReference", image });
  if (!("objectStyle" in target)) return { ok: true };
  const id = target.objectStyle;
  return host.edit((live) => {
    const object = byId(live.board).get(id);
    if (!object) return fail("no such object");
    const own = object.style ?? { direction: "", references: [] };
    const references = [...own.references, image].slice(-OWN_REFERENCES);
    return { type: "node.update", id, patch: { style: { ...own, references } } };
  });
}

/** Makes a picture of this game the object's, or a style reference of the game. */
export async function attachImage(
  host: ArtHost,
  target: { objectId: string } | { style: true },
  imageId: string,
): Promise<Done> {
  if (host.session.refusal !== null) return fail(host.session.refusal);
  if (!/^img_[a-z0-9]+$/.test(imageId) || !(await host.takeUp(imageId))) {
    return fail(`no image ${imageId} in this game`);
  }
  const { prompt, source, model } = pictureIn(host.design, imageId) ?? uploaded(imageId);
  // Of a drawing, the prompt tells the colour of its hand marker.
  const image: ImageRef = { ...uploaded(imageId, prompt), source, ...(model !== undefined && { model }) };
  try {
    // A picture's files are cut to one object's size: the other one would show them, too.
    const isAnothers = "objectId" in target && isPictureOfOthers(host.design, imageId, target.objectId);
    const id = isAnothers ? await host.storeImage(await host.readOrThrow(imageId)) : imageId;
    return await place(host, target, { ...image, id });
  } catch (error) {
    return fail(inPlainWords(error));
  }
}

function isPictureOfOthers({ board }: Design, imageId: string, objectId: string): boolean {
  const others = board.filter(({ id }) => id !== objectId);
  return others.some(({ image, versions }) => [image, ...versions].some((picture) => picture?.id === imageId));
}

/** What the design knows of a picture that some object has, or had. */
function pictureIn({ board }: Design, id: string): ImageRef | undefined {
  for (const { image, versions, sheet, sheetVersions } of board) {
    const found = [image, ...versions, sheet, ...sheetVersions].find((picture) => picture?.id === id);
    if (found) return found;
  }
  return undefined;
}
