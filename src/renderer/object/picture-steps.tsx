import { ImageUp, Maximize2 } from "lucide-react";
import { type ReactNode, useState } from "react";
import { byId } from "../../shared/design/lookup.ts";
import { formatOf } from "../../shared/design/node-facts.ts";
import type { ImageRef } from "../../shared/design/records/image.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { FACINGS, type Facing } from "../../shared/design/records/primitives.ts";
import { earlierConcepts } from "../../shared/planning/concepts.ts";
import type { ObjectView } from "../../shared/planning/object-view.ts";
import { Button, PaidButton } from "../kit/buttons.tsx";
import { ModelPicker } from "../kit/fields/model-fields.tsx";
import { Spinner } from "../kit/labels.tsx";
import { Picture } from "../kit/pictures/picture.tsx";
import { pickImages, useFileDrop } from "../kit/pictures/picture-files.ts";
import { FACING_LABEL, PictureTag } from "../kit/pictures/picture-tag.tsx";
import { ObjectArt, objectPicture } from "../kit/pictures/sprite-preview.tsx";
import { viewImages } from "../kit/pictures/viewer.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { type LateEdits, RunButton } from "../library/actions.tsx";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { Runs, StepFrame } from "./frames.tsx";
import styles from "./picture-steps.module.css";
import { conceptSrc, pictureSrc, restoreConcept, uploadConcept, usePreview, VersionStrip } from "./pictures.tsx";
import type { Step } from "./steps.ts";

/** Cutting is free, and enough when the whole picture is still there. */
const LOST_WAY = "Re-cut its art from the menu above, or redraw it below.";

const UNCUT = "There's no plain background to cut it from. Upload one on a plain background, or redraw it.";

export type StepProps = { n: number; step: Step; object: BoardNode; view: ObjectView };

/** While an earlier version is looked at, this stands in the step's foot. */
function PreviewFoot({ label, edits, onBack }: { label: string; edits: LateEdits; onBack(): void }) {
  return (
    <div className={styles.previewFoot}>
      <RunButton action={{ label, edits: [] }} edits={edits} variant="primary" size="md" onDone={onBack} />
      <Button variant="ghost" onClick={onBack}>
        Back to the current one
      </Button>
    </div>
  );
}

/** A character seen from every side, before it is drawn for the game. */
export function SheetStep({ n, step, object, view }: StepProps) {
  const { id: gameId } = useBlueprint();
  const { id, name, sheet, sheetVersions } = object;
  const earlier = sheetVersions.filter((one) => one.id !== sheet?.id);
  const { shown, preview } = usePreview(earlier);
  const stage = view.views.sheet;
  const picture = shown ?? sheet;

  let content: ReactNode;
  if (stage?.state === "busy") content = <Busy text="Drawing the concept sheet…" />;
  else if (picture) {
    const src = pictureSrc(gameId, picture);
    const title = `${name} · concept sheet${shown ? " (earlier)" : ""}`;
    content = (
      <button
        type="button"
        title="See it full size"
        className={styles.look}
        onClick={() => viewImages([{ src, title }])}
      >
        <Picture src={src} alt={`${name}: concept sheet`} way={shown ? undefined : "Redraw it below."} />
        <Maximize2 className={styles.enlarge} />
      </button>
    );
  } else {
    content = (
      <div className={styles.sides}>
        {["Front", "3/4", "Side", "Back"].map((side) => (
          <span key={side}>{side}</span>
        ))}
        <p>
          Like a studio's model sheet: {name} from every side in the game's look, to see and approve before the sprite
          and animations are made from it.
        </p>
      </div>
    );
  }

  return (
    <StepFrame
      id="sheet"
      n={n}
      title={step.title}
      blurb={step.blurb}
      view={stage}
      footer={
        shown ? (
          <PreviewFoot
            label="Use this sheet"
            edits={({ board }) => {
              const found = byId(board)
                .get(id)
                ?.sheetVersions.find((one) => one.id === shown.id);
              return found ? [{ type: "node.sheet", id, sheet: found }] : [];
            }}
            onBack={() => preview(undefined)}
          />
        ) : (
          <Runs
            object={object}
            view={stage}
            outdated={stage?.state === "stale" ? stage.warning : undefined}
            extra={<ModelPicker kind="image" />}
          />
        )
      }
    >
      <div className={styles.sheet} data-empty={(!picture && stage?.state !== "busy") || undefined}>
        {content}
        {shown && <PictureTag>Earlier sheet</PictureTag>}
      </div>
      <VersionStrip
        wide
        current={sheet}
        earlier={earlier}
        preview={shown?.id}
        onPreview={preview}
        src={(image) => pictureSrc(gameId, image, "thumb")}
      />
    </StepFrame>
  );
}

function Busy({ text }: { text: string }) {
  return (
    <span role="status" className={styles.busy}>
      <Spinner />
      {text}
    </span>
  );
}

/** The picture that the game uses: drawn, redrawn or the user's own. */
export function SpriteStep({ n, step, object, view }: StepProps) {
  const { id: gameId } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const readOnly = useReadOnly();
  const project = { id: gameId, design };
  const { id, name, image } = object;
  const earlier = earlierConcepts(object);
  const { shown, preview } = usePreview(earlier);
  const [isUploading, setUploading] = useState(false);
  const stage = view.views.concept;
  const isDrawing = stage?.state === "busy";
  const outdated = stage?.attention.find(({ kind }) => kind === "concept")?.message;
  const isUncut = image && !image.sprite && formatOf(object) === "sprite";
  const isBusy = isUploading || isDrawing;
  const facings: readonly Facing[] = image?.views && !shown ? FACINGS : ["down"];
  const { isOver, drop } = useFileDrop((files) => void upload(files), { disabled: isBusy || readOnly });

  async function upload(files: readonly File[]): Promise<void> {
    if (isDrawing) return;
    setUploading(true);
    await uploadConcept(gameId, id, files);
    setUploading(false);
  }

  /** Opens what was pressed, with all other sides and versions beside it. */
  function lookClosely(facing: Facing): void {
    const picture = (title: string, one: ImageRef, side?: Facing) => ({
      src: objectPicture(project, object, one, side).src,
      title: `${name} · ${title}`,
    });
    const side = (one: Facing) => (image?.views ? `sprite, ${FACING_LABEL[one].toLowerCase()}` : "sprite");
    const sides: readonly Facing[] = image?.views ? FACINGS : ["down"];
    const current = image ? sides.map((one) => picture(side(one), image, one)) : [];
    const versions = earlier.map((one) => picture(`earlier, ${new Date(one.createdAt).toLocaleDateString()}`, one));
    viewImages([...current, ...versions], shown ? current.length + earlier.indexOf(shown) : FACINGS.indexOf(facing));
  }

  return (
    <StepFrame
      id="concept"
      n={n}
      title={step.title}
      blurb={step.blurb}
      view={stage}
      right={
        !readOnly && (
          <PaidButton
            variant="ghost"
            icon={ImageUp}
            label="Upload"
            price="free"
            busy={isUploading}
            disabled={isDrawing && "It's being drawn"}
            onPay={async () => upload(await pickImages())}
          />
        )
      }
      footer={
        shown ? (
          <PreviewFoot
            label="Use this version"
            edits={restoreConcept(id, shown.id)}
            onBack={() => preview(undefined)}
          />
        ) : (
          <Runs
            object={object}
            view={stage}
            outdated={outdated ?? (isUncut ? UNCUT : undefined)}
            extra={<ModelPicker kind={formatOf(object) === "background" ? "painter" : "image"} />}
          />
        )
      }
    >
      <div
        className={styles.panels}
        data-over={isOver || undefined}
        data-three={facings.length > 1 || undefined}
        {...drop}
      >
        {facings.map((facing) => (
          <div key={facing} className={styles.panel}>
            {isBusy ? (
              <Busy text={isUploading ? "Uploading…" : "Drawing…"} />
            ) : shown || image ? (
              <button
                type="button"
                title="Look at it closely"
                className={styles.look}
                onClick={() => lookClosely(facing)}
              >
                <ObjectArt
                  project={project}
                  node={shown ? { ...object, image: shown } : object}
                  facing={facing}
                  way={shown ? "" : LOST_WAY}
                  still
                />
                <Maximize2 className={styles.enlarge} />
              </button>
            ) : (
              <p className={styles.undrawn}>
                <ImageUp />
                Not drawn yet. Draw it below, or drop an image here.
              </p>
            )}
            {facings.length > 1 && <PictureTag>{FACING_LABEL[facing]}</PictureTag>}
            {shown && <PictureTag>Earlier version</PictureTag>}
          </div>
        ))}
      </div>
      <VersionStrip
        current={image}
        earlier={earlier}
        preview={shown?.id}
        onPreview={preview}
        src={(one) => conceptSrc(gameId, one)}
      />
    </StepFrame>
  );
}
