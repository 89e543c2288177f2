import { useEffect, useEffectEvent, useState } from "react";
import type { LibraryHit } from "../../shared/art.ts";
import { newId } from "../../shared/design/keys.ts";
import type { ImageRef } from "../../shared/design/records/image.ts";
import { MOODBOARD_MAX, pinWidth, placeNew } from "../../shared/look/moodboard.ts";
import { useIsOnTop } from "../kit/layers.tsx";
import { imageFileToPng } from "../kit/pictures/picture-files.ts";
import { useBlueprint } from "../state/blueprint.ts";
import { say, sayWhy } from "../window/telling.ts";
import { because, plainError } from "../window/words.ts";
import { learnSize, type Point, pinBox, sizeOf, snapTo } from "./board-view.ts";

/** Where a key or a paste belongs to a text. */
export const TYPING = "input, textarea, select, [contenteditable]";

/** The most pictures that are added at once. */
export const MAX_ADD = 24;

export function picturesWord(count: number): string {
  return count === 1 ? "a picture" : `${count} pictures`;
}

type NewPicture = { image: ImageRef; source?: string };

/** The ways in which pictures come onto the board. `onPinned` hears which pins are new, and whether they were put at a point. */
export function useAddPictures(snaps: boolean, onPinned: (pins: string[], at?: Point) => void) {
  const { id: gameId, latest, apply } = useBlueprint();
  const [adding, setAdding] = useState(false);
  const room = () => MOODBOARD_MAX - latest().style.moodboard.length;
  const sayFull = () => say(`The moodboard holds ${MOODBOARD_MAX} pictures at most: take some off first.`, "warn");

  async function store(file: File): Promise<NewPicture> {
    const png = await imageFileToPng(file);
    const answer = await plumora.project.upload(gameId, png, { chat: true });
    if (!answer.ok || !answer.imageId) throw new Error(answer.ok ? "it wasn't stored" : answer.error);
    const header = new DataView(png.buffer, png.byteOffset); // a PNG has its size there
    learnSize(answer.imageId, { w: header.getUint32(16), h: header.getUint32(20), isWhole: true });
    const image: ImageRef = {
      id: answer.imageId,
      prompt: "",
      source: "uploaded",
      createdAt: new Date().toISOString(),
    };
    // What is pasted is always called so.
    return file.name && file.name !== "image.png" ? { image, source: file.name.slice(0, 200) } : { image };
  }

  async function pin(pictures: readonly NewPicture[], at?: Point): Promise<void> {
    let ids: string[] = [];
    const { ok } = await apply(({ style }) => {
      const sizes = pictures.map(({ image }) => {
        const { w, h } = sizeOf(image.id) ?? { w: 4, h: 3 };
        return { w: pinWidth(w / h), h: (pinWidth(w / h) * h) / w };
      });
      const places = placeNew(style.moodboard.map(pinBox), sizes, at);
      const pins = pictures.map(({ image, source }, index) => {
        const { x, y } = places[index] as Point;
        const place = snaps ? { x: snapTo(x), y: snapTo(y) } : { x, y };
        return { id: newId("pin_"), image, ...place, w: sizes[index]?.w, note: "", ...(source && { source }) };
      });
      ids = pins.map(({ id }) => id);
      return { type: "mood.pin", pins };
    });
    if (ok) onPinned(ids, at);
  }

  return {
    adding,
    room,

    async addFiles(files: readonly File[], at?: Point): Promise<void> {
      const pictures = files.filter(({ type }) => type.startsWith("image/"));
      if (pictures.length === 0) return say("Only pictures go on the moodboard.", "warn");
      const free = room();
      if (free <= 0) return sayFull();
      const taken = pictures.slice(0, Math.min(MAX_ADD, free));
      const stored: NewPicture[] = [];
      let problem = "";
      setAdding(true);
      for (const file of taken) {
        try {
          stored.push(await store(file));
        } catch (error) {
          problem = plainError(error);
        }
      }
      setAdding(false);
      if (stored.length === 0) return say(because("Those pictures couldn't be added", problem), "warn");
      await pin(stored, at);

      const left = pictures.length - taken.length;
      const failed = taken.length - stored.length;
      const whyLeft = free < MAX_ADD ? `the moodboard holds ${MOODBOARD_MAX}` : `${MAX_ADD} go on it at once`;
      const reasons = [
        ...(left > 0 ? [`${picturesWord(left)} left out, since ${whyLeft}`] : []),
        ...(failed > 0 ? [`${picturesWord(failed)} couldn't be read`] : []),
      ];
      if (reasons.length > 0) say(`Pinned ${picturesWord(stored.length)}; ${reasons.join("; ")}.`, "warn");
    },

    async addFromLibrary(hits: readonly LibraryHit[]): Promise<void> {
      if (hits.length === 0) return;
      setAdding(true);
      try {
        const answer = await plumora.looks.pinLibrary(
          gameId,
          hits.map(({ id }) => id),
        );
        const { ids, skipped } = answer;
        if (!answer.ok) say(answer.error || "Those couldn't be pinned.", "warn");
        else {
          onPinned(ids);
          if (skipped.length > 0) {
            const left = `${skipped.length} left out: on the board already, or impossible to read`;
            say(`Pinned ${picturesWord(ids.length)}; ${left}.`);
          }
        }
      } catch (error) {
        sayWhy("Those couldn't be pinned", error);
      }
      setAdding(false);
    },
  };
}

/** Pictures that are pasted anywhere in the window, unless into a text or over a dialog. */
export function usePastedPictures(frame: { current: HTMLElement | null }, onPaste: (files: File[]) => void): void {
  const isOnTop = useIsOnTop();
  const paste = useEffectEvent((event: ClipboardEvent) => {
    const isElsewhere = (event.target as Element).closest?.(TYPING) || frame.current?.closest("[inert]");
    if (isElsewhere || !isOnTop()) return;
    const pictures = [...(event.clipboardData?.files ?? [])].filter(({ type }) => type.startsWith("image/"));
    if (pictures.length === 0) return;
    event.preventDefault();
    onPaste(pictures);
  });
  useEffect(() => {
    const listener = (event: ClipboardEvent) => paste(event);
    document.addEventListener("paste", listener);
    return () => document.removeEventListener("paste", listener);
  }, []);
}
