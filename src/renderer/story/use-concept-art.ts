import { useRef, useState } from "react";
import { type ImageRef, kept } from "../../shared/design/records/image.ts";
import { formOf, storyModule } from "../../shared/design/story-modules.ts";
import { elementOf } from "../../shared/design/story-refs.ts";
import { jobKey } from "../../shared/planning/generating.ts";
import { imageFileToPng } from "../kit/pictures/picture-files.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { say } from "../window/telling.ts";
import { because, counted, plainError } from "../window/words.ts";
import { kindOf, overviewOf, refOf, type StoryElement, useElementEdits } from "./elements.ts";

/** The picture takes the place of the one in use, which stays at hand. */
export function setConcept(el: StoryElement, picture: ImageRef): StoryElement {
  return { ...el, concept: picture, concepts: kept(el.concept, el.concepts, picture) };
}

/** All its pictures, newest first. */
export function galleryOf({ concept, concepts }: StoryElement): ImageRef[] {
  const all = concept ? [concept, ...concepts.filter(({ id }) => id !== concept.id)] : [...concepts];
  return all.sort((a, b) => (a.createdAt < b.createdAt ? 1 : a.createdAt > b.createdAt ? -1 : 0));
}

/** Why there is nothing to draw an element from, if so. */
export function whyNotDrawn(el: StoryElement): string | undefined {
  const isMap = kindOf(el) === "map";
  if (el.looks.trim() || overviewOf(el).trim() || (isMap && el.parent)) return undefined;
  if (isMap) return "Say what it's a map of first";
  const { looks, kind } = storyModule(kindOf(el));
  return kind === "event" ? "Describe the moment first" : `Write its ${looks.toLowerCase()} first`;
}

/** Everything that is done with the pictures of the element on the page. */
export function useConceptArt(el: StoryElement) {
  const { id, latest } = useBlueprint();
  const ref = refOf(el);
  const { change } = useElementEdits(ref);
  const busy = useBlueprintState(({ project }) => project.generating.includes(jobKey.story(ref)));
  /** How many pictures are being added: one after the other, in the order in which they came. */
  const [uploads, setUploads] = useState(0);
  const lastUpload = useRef<Promise<void>>(Promise.resolve());
  const [sending, setSending] = useState(false);

  function upload(file: File | undefined): void {
    if (!file) return;
    setUploads((count) => count + 1);
    lastUpload.current = lastUpload.current.then(() => add(file)).then(() => setUploads((count) => count - 1));
  }

  async function add(file: File): Promise<void> {
    try {
      const answer = await plumora.project.upload(id, await imageFileToPng(file), { chat: true });
      if (!answer.ok || !answer.imageId) throw new Error(answer.ok ? "" : answer.error);
      const picture: ImageRef = {
        id: answer.imageId,
        prompt: "",
        source: "uploaded",
        createdAt: new Date().toISOString(),
      };
      await change((newest) => setConcept(newest, picture));
    } catch (error) {
      say(because("Couldn't add the picture", plainError(error) || "unknown error"), "warn");
    }
  }

  return {
    busy,
    /** While the pieces of a place are looked for it is busy too, and nothing is drawn. */
    drawing: busy && !sending,
    sending,
    uploading: uploads > 0,
    upload,
    use: (picture: ImageRef) => change((newest) => setConcept(newest, picture)),
    async draw(): Promise<void> {
      const asked = elementOf(latest(), ref); // with what was typed just before
      const reason = asked ? whyNotDrawn(asked) : "It was removed meanwhile";
      const ways = asked && kindOf(asked) === "map" ? ": choose a place, or write its overview" : "";
      if (reason) return say(`${reason}${ways}.`, "warn");
      const answer = await plumora.project.storyConcept(id, ref).catch(failed);
      // It may have been drawn, and come too late.
      if (!answer.ok) say(because(`${el.name} has no new picture`, answer.error || "unknown error"), "warn");
    },
    async send(): Promise<void> {
      setSending(true);
      const answer = await plumora.project.storyToLibrary(id, ref).catch(failed);
      setSending(false);
      if (!answer.ok) return say(because("Couldn't send it to the Library", answer.error || "unknown error"), "warn");
      if (formOf(kindOf(el)) !== "place") {
        return say(`${el.name} is in the Library: its art is drawn after this concept art.`);
      }
      const { added = [] } = answer;
      say(
        added.length === 0
          ? "The Library has every piece of it already."
          : `Added ${counted(added.length, "piece")} to the Library: ${added.join(", ")}.`,
      );
    },
  };
}

function failed(error: unknown): { ok: false; error: string } {
  return { ok: false, error: plainError(error) };
}

export type Art = ReturnType<typeof useConceptArt>;
