/** Pictures from the user's own files. */
import { type DragEvent, useState } from "react";

const MAX_SIDE = 2048;

/** A picture file as PNG, made smaller where it is larger than that; never made larger. Throws when it is no picture. */
export async function imageFileToPng(file: Blob, maxSide = MAX_SIDE): Promise<Uint8Array> {
  const picture = await createImageBitmap(file).catch(() => {
    throw new Error("use a PNG, JPEG or WebP file"); // the browser's own words help nobody
  });
  const scale = Math.min(1, maxSide / Math.max(picture.width, picture.height));
  const size = (side: number) => Math.max(1, Math.round(side * scale));
  const canvas = new OffscreenCanvas(size(picture.width), size(picture.height));
  const pen = canvas.getContext("2d");
  if (!pen) throw new Error("this picture can't be drawn");
  pen.imageSmoothingQuality = "high";
  pen.drawImage(picture, 0, 0, canvas.width, canvas.height);
  picture.close();
  return new Uint8Array(await (await canvas.convertToBlob({ type: "image/png" })).arrayBuffer());
}

/** Has the user choose pictures. None when they cancel. */
export function pickImages(multiple = false): Promise<File[]> {
  const chooser = Object.assign(document.createElement("input"), { type: "file", accept: "image/*", multiple });
  return new Promise((resolve) => {
    chooser.onchange = () => resolve([...(chooser.files ?? [])]);
    chooser.oncancel = () => resolve([]);
    chooser.click();
  });
}

type DropOptions = {
  disabled?: boolean;
  /** Only what has a picture among it. */
  onlyPictures?: boolean;
};

/**
 * Has an element take files that are dropped on it: `drop` goes to the element, and `isOver` tells that some are held
 * over it. What it doesn't take, the window refuses.
 */
export function useFileDrop(
  onFiles: (files: File[], event: DragEvent) => void,
  { disabled = false, onlyPictures = false }: DropOptions = {},
) {
  const [isOver, setOver] = useState(false);

  /** Of files that are dragged only the types are known yet. */
  function isTaken({ dataTransfer }: DragEvent): boolean {
    const files = [...dataTransfer.items].filter(({ kind }) => kind === "file");
    return !disabled && (onlyPictures ? files.some(({ type }) => type.startsWith("image/")) : files.length > 0);
  }
  function onDragOver(event: DragEvent): void {
    setOver(isTaken(event));
    if (!isTaken(event)) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "copy";
  }

  const drop = {
    onDragEnter: onDragOver,
    onDragOver,
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      if (!currentTarget.contains(relatedTarget as Node | null)) setOver(false);
    },
    onDrop(event: DragEvent) {
      setOver(false);
      if (!isTaken(event)) return;
      event.preventDefault();
      onFiles([...event.dataTransfer.files], event);
    },
  };
  return { isOver, drop };
}
