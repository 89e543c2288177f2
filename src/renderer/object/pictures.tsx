/** An object's pictures and their earlier versions, as its page shows them. */
import { useState } from "react";
import { byId } from "../../shared/design/lookup.ts";
import { type ImageRef, spriteVersion } from "../../shared/design/records/image.ts";
import { gameFile } from "../../shared/games.ts";
import { restoreConceptEdit } from "../../shared/planning/concepts.ts";
import { Picture } from "../kit/pictures/picture.tsx";
import { imageFileToPng } from "../kit/pictures/picture-files.ts";
import type { LateEdits } from "../library/actions.tsx";
import { say, sayWhy } from "../window/telling.ts";
import styles from "./pictures.module.css";

/** A concept's cut-out, or the whole picture in small where it has none. */
export function conceptSrc(gameId: string, { id, sprite }: ImageRef): string {
  return gameFile(gameId, sprite ? `images/${id}.cut.png?v=${spriteVersion(sprite)}` : `images/${id}.thumb.png`);
}

export function pictureSrc(gameId: string, { id }: Pick<ImageRef, "id">, size: "whole" | "thumb" = "whole"): string {
  return gameFile(gameId, `images/${id}${size === "thumb" ? ".thumb" : ""}.png`);
}

/** "Mar 3, 2026, 9:05 AM" */
export function longDate(time: string): string {
  return new Date(time).toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" });
}

/** Makes an earlier concept the current one, which stays among the versions, also one that has only just arrived. */
export function restoreConcept(objectId: string, imageId: string): LateEdits {
  return ({ board }) => {
    const object = byId(board).get(objectId);
    const edit = object && restoreConceptEdit(object, imageId);
    return edit ? [edit] : [];
  };
}

type VersionStripProps = {
  current?: ImageRef;
  earlier: readonly ImageRef[];
  /** The earlier one that is looked at. */
  preview?: string;
  onPreview(id: string | undefined): void;
  src(image: ImageRef): string;
  /** For pictures as broad as a concept sheet. */
  wide?: boolean;
};

export function VersionStrip({ current, earlier, preview, onPreview, src, wide }: VersionStripProps) {
  if (earlier.length === 0) return null;
  const box = (image: ImageRef, title: string, isShown: boolean, onClick: () => void) => (
    <button
      key={image.id}
      type="button"
      aria-pressed={isShown}
      title={title}
      className={styles.version}
      onClick={onClick}
    >
      <Picture src={src(image)} alt="" />
    </button>
  );
  return (
    <div data-versions className={styles.versions} data-wide={wide || undefined}>
      Versions
      {current && box(current, "The current one", preview === undefined, () => onPreview(undefined))}
      {earlier.map((image) => {
        const isShown = image.id === preview;
        return box(image, `Earlier: ${longDate(image.createdAt)}`, isShown, () =>
          onPreview(isShown ? undefined : image.id),
        );
      })}
    </div>
  );
}

/** Looking at an earlier version of something. One that is no longer there isn't looked at. */
export function usePreview(earlier: readonly ImageRef[]) {
  const [id, setId] = useState<string>();
  return { shown: earlier.find((image) => image.id === id), preview: setId };
}

/** Gives an object the user's own picture: the first among some files. */
export async function uploadConcept(gameId: string, objectId: string, files: readonly File[]): Promise<void> {
  const file = files.find(({ type, name }) => type.startsWith("image/") || /\.(heic|heif|avif)$/i.test(name));
  if (file) await uploadEach([file], (png) => plumora.project.upload(gameId, png, { objectId }));
}

/** Turns picture files into PNGs and hands them on, one after the other. Each that fails is told, and the next one goes on. */
export async function uploadEach(
  files: readonly File[],
  send: (png: Uint8Array) => Promise<{ ok: boolean; error?: string }>,
): Promise<void> {
  for (const file of files) {
    const png = await imageFileToPng(file).catch(() => undefined);
    if (!png) {
      say(`${file.name} can't be read as a picture: use PNG, JPEG or WebP.`, "warn");
      continue;
    }
    try {
      const answer = await send(png);
      if (!answer.ok) say(answer.error || "The image couldn't be used", "warn");
    } catch (error) {
      sayWhy(`${file.name} couldn't be added`, error);
    }
  }
}
