/*
 * Renders the concept art of one story element: the picture in use, its earlier versions, the
 * buttons to upload, draw and send it, and a note on the game objects that belong to it. The card
 * calls useConceptArt once and passes the resulting art object down, so its parts share the same
 * drawing, uploading and sending flags. Which parts appear depends on the form of the element's
 * kind, on read-only mode and on whether there is concept art yet. Game objects are looked up in
 * the design from the element's reference, not stored on the element.
 */
import { BookOpen, Brush, Library, Maximize2, Sparkles, Upload } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { objectsOfStory } from "../../shared/brief/story-links.ts";
import type { ImageRef } from "../../shared/design/records/image.ts";
import { formOf, type StoryForm } from "../../shared/design/story-modules.ts";
import { gameFile } from "../../shared/games.ts";
import { formatCents, imageCents } from "../../shared/planning/prices.ts";
import { Button, PaidButton } from "../kit/buttons.tsx";
import { Checkbox } from "../kit/fields/choices.tsx";
import { Spinner } from "../kit/labels.tsx";
import { Picture } from "../kit/pictures/picture.tsx";
import { pickImages, useFileDrop } from "../kit/pictures/picture-files.ts";
import { viewImages } from "../kit/pictures/viewer.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { useSettings } from "../window/settings.ts";
import { ago } from "../window/words.ts";
import styles from "./concept-art.module.css";
import { isLore, kindOf, pathOf, refOf, type StoryElement, useElementEdits } from "./elements.ts";
import { Card } from "./pieces.tsx";
import { type Art, galleryOf, useConceptArt, whyNotDrawn } from "./use-concept-art.ts";

/** What is drawn of an element, as its empty picture says it. */
const DRAWN: Readonly<Record<Exclude<StoryForm, "map">, string>> = {
  character: "A model sheet: front, three-quarter, side and back.",
  creature: "A model sheet: front, three-quarter, side and back.",
  place: "The place as the game will show it.",
  thing: "The object from the front and the side, and a close-up.",
  idea: "Key art that shows it at a glance.",
};

/**
 * Hands only the first picked file to the upload; when the list of picked files is empty,
 * art.upload gets undefined. The button is also disabled while other work on the art is busy,
 * though it shows as busy only for an upload.
 */
export function UploadButton({ art }: { art: Art }) {
  if (useReadOnly()) return null;
  return (
    <Button
      size="xs"
      variant="ghost"
      icon={Upload}
      busy={art.uploading}
      disabled={art.uploading || art.busy}
      onClick={async () => art.upload((await pickImages())[0])}
    >
      Upload
    </Button>
  );
}

export function DrawButton({
  el,
  art,
  size,
}: { el: StoryElement; art: Art } & Pick<ComponentProps<typeof Button>, "size">) {
  // The price depends on the design's style and on the image model in the settings, so both are
  // read here and the label follows when either changes.
  const style = useBlueprintState(({ project }) => project.design.style);
  const model = useSettings().models.image;
  // This wording is for an element without concept art. While drawing, the label is "Drawing…",
  // and once there is a concept it is "Draw again", for a map as well.
  const first = kindOf(el) === "map" ? "Draw a map" : "Generate concept";
  return (
    <PaidButton
      size={size}
      icon={Sparkles}
      variant={el.concept ? "secondary" : "primary"}
      label={art.drawing ? "Drawing…" : el.concept ? "Draw again" : first}
      price={formatCents(imageCents(style, "key", model))}
      busy={art.drawing}
      disabled={art.busy}
      title={whyNotDrawn(el) ?? "Drawn after your moodboard"}
      onPay={art.draw}
    />
  );
}

/**
 * Only "uploaded" is told apart; a picture with another source, or with none, reads as drawn.
 */
const wordOf = ({ source }: ImageRef) => (source === "uploaded" ? "added" : "drawn");

/** Takes a picture that is dropped on it. */
export function DropArea({ art, children, ...area }: { art: Art; className?: string; children: ReactNode }) {
  const readOnly = useReadOnly();
  // Takes the first dropped file whose type starts with "image/". Of a text file and two PNGs, the
  // first PNG is uploaded; if none matches, art.upload gets undefined.
  const { isOver, drop } = useFileDrop((files) => art.upload(files.find(({ type }) => type.startsWith("image/"))), {
    disabled: readOnly,
    onlyPictures: true,
  });
  // The drop handlers are spread last, so they win over a prop of the same name in area. A false
  // isOver becomes undefined, because React would write data-over="false" and a selector that only
  // asks for the attribute would still match.
  return (
    <div {...area} data-over={isOver || undefined} {...drop}>
      {children}
    </div>
  );
}

/** The element's pictures, to go back to an earlier one. */
export function Versions({ el, art }: { el: StoryElement; art: Art }) {
  const { id } = useBlueprint();
  const readOnly = useReadOnly();
  const gallery = galleryOf(el);
  // With a single picture there is nothing to go back to, so the row starts at two.
  if (gallery.length < 2) return null;
  return (
    <div className={styles.versions}>
      {gallery.map((picture) => {
        // Compared by id. Without a concept the right side is undefined, so no picture is marked
        // and each can be chosen. In read-only mode the others are disabled, and a click on the
        // one in use does nothing.
        const inUse = picture.id === el.concept?.id;
        return (
          <button
            key={picture.id}
            type="button"
            className={styles.version}
            aria-pressed={inUse}
            disabled={readOnly && !inUse}
            title={`${inUse ? "In use" : "Use this one"} · ${wordOf(picture)} ${ago(picture.createdAt)}`}
            onClick={() => !inUse && art.use(picture)}
          >
            <Picture src={gameFile(id, `images/${picture.id}.thumb.png`)} alt="" loading="lazy" />
          </button>
        );
      })}
    </div>
  );
}

function ConceptPicture({ el, art }: { el: StoryElement; art: Art }) {
  const { id } = useBlueprint();
  const { concept, name } = el;
  const form = formOf(kindOf(el));
  const gallery = galleryOf(el);
  // Opens the viewer with the whole gallery, starting at the picture in use. It is only reachable
  // from the button that is drawn when there is a concept; the index would be -1 if that concept
  // weren't in the gallery.
  const look = () =>
    viewImages(
      gallery.map((picture) => ({
        src: gameFile(id, `images/${picture.id}.png`),
        title: `${name} · concept${picture.id === concept?.id ? " (in use)" : ""}`,
      })),
      gallery.findIndex((picture) => picture.id === concept?.id),
    );
  // Without a concept the hint from DRAWN stands in for the picture, but not while the art is
  // busy. The test against "map" is also what lets the types index DRAWN, which has no entry for
  // that form. The veil is separate from this choice, so it lies over an existing picture during a
  // redraw too.
  return (
    <DropArea art={art} className={styles.picture}>
      {concept ? (
        <button type="button" title="Look at it closely" onClick={look}>
          <Picture
            key={concept.id} // or the former picture would stay until this one has loaded
            src={gameFile(id, `images/${concept.id}.png`)}
            alt={`${name} concept art`}
            way="Draw it again, or upload it."
          />
          <Maximize2 />
        </button>
      ) : (
        !art.busy && form !== "map" && <p>{DRAWN[form]}</p>
      )}
      {art.drawing && (
        <span className={styles.veil}>
          <Spinner /> Drawing after your moodboard…
        </span>
      )}
    </DropArea>
  );
}

/** An element's concept art, and its way into the game. */
export function ConceptArtCard({ el, className }: { el: StoryElement; className?: string }) {
  // One art object for the whole card: a second call of the hook in a child could hold flags of
  // its own, and its buttons would no longer be disabled by work started here.
  const art = useConceptArt(el);
  const design = useBlueprintState(({ project }) => project.design);
  const form = formOf(kindOf(el));
  const { concept } = el;
  const count = galleryOf(el).length;
  const objects = objectsOfStory(design, refOf(el));
  // Finds the last place on the path of parents that has concept art. If the path is A with art, B
  // with art and C without, the result is B. Entries that aren't places are passed over, and other
  // forms than place and thing get no such note.
  const around =
    form === "place" || form === "thing"
      ? pathOf(design, el.parent).findLast((place) => formOf(place.kind) === "place" && place.concept)
      : undefined;
  // An idea has no send button. For the others, objects that exist already turn the button into an
  // update, except for a place, which is sent as pieces each time.
  const sends = form !== "idea";
  return (
    <Card title="Concept art" icon={Sparkles} right={<UploadButton art={art} />} className={className}>
      <div className={styles.art}>
        <ConceptPicture el={el} art={art} />
        <div className={styles.actions}>
          <DrawButton el={el} art={art} />
          {sends && <SendButton el={el} art={art} isUpdate={objects.length > 0 && form !== "place"} />}
        </div>
        {design.style.moodboard.length === 0 && (
          <p data-warn>
            Your moodboard is empty, so the art has no look to follow yet: add pictures on the Style tab first.
          </p>
        )}
        {around && <p>Drawn to fit {around.name}: its concept art goes with your moodboard.</p>}
        {concept && (
          <p>
            {concept.source === "uploaded" ? "Added" : "Drawn"} {ago(concept.createdAt)}
            {count > 1 && ` · all ${count} below: click one to use it`}
          </p>
        )}
        <Versions el={el} art={art} />
        <InGame el={el} />
      </div>
    </Card>
  );
}

function SendButton({ el, art, isUpdate }: { el: StoryElement; art: Art; isUpdate: boolean }) {
  const isPlace = formOf(kindOf(el)) === "place";
  // The hook runs on each render before the early return, so the order of hooks stays the same
  // when read-only mode changes.
  if (useReadOnly()) return null;
  // Without concept art the button stays visible but disabled, and its title says what is needed
  // first. The wording for a place comes before the one for an update.
  return (
    <Button
      size="sm"
      icon={Library}
      variant={el.concept ? "primary" : "secondary"}
      busy={art.sending}
      disabled={!el.concept || art.busy || art.sending}
      title={
        !el.concept
          ? "It needs concept art first"
          : isPlace
            ? "Break it into the pieces it's built from, in the Library"
            : "Make it an object in the Library, drawn after this art"
      }
      onClick={art.send}
    >
      {isPlace ? "Send pieces to Library" : isUpdate ? "Update in Library" : "Send to Library"}
    </Button>
  );
}

/**
 * Caps the list of links: with 11 objects, 8 are named and the line ends in "and 3 more".
 */
const MOST_NAMED = 8;

/** Which objects of the game it is, or that it is none yet. */
function InGame({ el }: { el: StoryElement }) {
  const { go } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const readOnly = useReadOnly();
  // The updates below are functions of the element they are handed, not of el from this render, so
  // they don't write back older values of its other fields.
  const { change } = useElementEdits(refOf(el));
  const objects = objectsOfStory(design, refOf(el));
  const form = formOf(kindOf(el));
  const { storyOnly } = el;
  // The three parts have conditions of their own. The notice is only for a character, creature or
  // thing without an object; its button sets storyOnly to true or back to undefined, not to false.
  // The checkbox is for elements that aren't lore entries and aren't story-only, whether or not
  // they have an object, and its update gives null if it meets a lore entry.
  return (
    <>
      {objects.length > 0 && (
        <p>
          In the Library:{" "}
          {objects.slice(0, MOST_NAMED).map(({ id, name }, index) => (
            <span key={id}>
              {index > 0 && ", "}
              <button type="button" className={styles.object} onClick={() => go({ view: "object", id, part: null })}>
                {name} ↗
              </button>
            </span>
          ))}
          {objects.length > MOST_NAMED && ` and ${objects.length - MOST_NAMED} more`}
        </p>
      )}
      {objects.length === 0 && (form === "character" || form === "creature" || form === "thing") && (
        <div className={styles.notice} data-warn={!storyOnly || undefined}>
          <p>
            {storyOnly
              ? "Only in the story: it has no object in the game."
              : "Not in the game yet: send it to the Library to make its object, or keep it only in the story."}
          </p>
          {!readOnly && (
            <Button
              size="xs"
              icon={storyOnly ? Brush : BookOpen}
              onClick={() => change((newest) => ({ ...newest, storyOnly: storyOnly ? undefined : true }))}
            >
              {storyOnly ? "Put it in the game" : "Story only"}
            </Button>
          )}
        </div>
      )}
      {!isLore(el) && !storyOnly && (
        <Checkbox
          label="A type of person: the game has many of them"
          title="Customers, guards, passers-by: the game shows many of them, not one person with a name"
          checked={el.many ?? false}
          onChange={(many) =>
            void change((newest) => (isLore(newest) ? null : { ...newest, many: many ? true : undefined }))
          }
        />
      )}
    </>
  );
}
