import { Clapperboard, Trash2 } from "lucide-react";
import { useState } from "react";
import { byId } from "../../shared/design/lookup.ts";
import { framesOutdated, sheetFor } from "../../shared/design/node-facts.ts";
import type { Animation, AnimationVersion, SpriteSheetRef } from "../../shared/design/records/animation.ts";
import { spriteVersion } from "../../shared/design/records/image.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Facing } from "../../shared/design/records/primitives.ts";
import { gameFile } from "../../shared/games.ts";
import { MOTION_LIBRARY, motionMove, moveFor, moveLabel, moveNote } from "../../shared/moves/library.ts";
import { animationWordProblems } from "../../shared/planning/animation-words.ts";
import { paid } from "../../shared/planning/attention.ts";
import { facingsOf, guidedAnimation, missingFacings } from "../../shared/planning/estimate.ts";
import { earlierAnimations, restoreAnimationEdit } from "../../shared/planning/outdated.ts";
import { isPixelObject } from "../../shared/planning/stages.ts";
import { Button, IconButton } from "../kit/buttons.tsx";
import { Select } from "../kit/fields/choices.tsx";
import { Field, TextBox } from "../kit/fields/text-fields.tsx";
import { Spinner } from "../kit/labels.tsx";
import { SpritePreview } from "../kit/pictures/sprite-preview.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { RunButton } from "../library/actions.tsx";
import { MannequinPreview } from "../moves/mannequin-preview.tsx";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { useSettings } from "../window/settings.ts";
import styles from "./animation-card.module.css";
import { FACING_LABEL } from "./picture-steps.tsx";
import { longDate } from "./pictures.tsx";

type AnimationCardProps = { object: BoardNode; animation: Animation };

function sheetSrc(gameId: string, { id, frameWidth: width, frameHeight: height, rev }: SpriteSheetRef): string {
  return gameFile(gameId, `images/${id}.sheet.png?v=${spriteVersion({ width, height, rev })}`);
}

/** Is this animation being made? Its jobs are known by the object, the animation and the view. */
function useIsMade({ object, animation }: AnimationCardProps): boolean {
  const start = `${object.id}:${animation.id}:`;
  return useBlueprintState(({ project }) => project.generating.some((key) => key.startsWith(start)));
}

/** One way that the object moves: its frames for every view, what they are made from, and the way to make them. */
export function AnimationCard({ object, animation }: AnimationCardProps) {
  const { id: gameId } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const isBusy = useIsMade({ object, animation });
  const [previewed, setPreviewed] = useState<string>();
  const facings = facingsOf(design, object);
  const earlier = earlierAnimations(animation);
  const shown = earlier.find(({ id }) => id === previewed);
  const source: Animation | AnimationVersion = shown?.version ?? animation;
  const move = guidedAnimation(object) ? moveFor(animation) : undefined;
  const pixel = isPixelObject(design, object);

  const panel = (facing: Facing) => {
    const sheet = sheetFor(source, facing);
    if (sheet) {
      const { frames, frameWidth, frameHeight, order } = sheet;
      const fps = source.fps ?? animation.fps;
      return (
        <SpritePreview src={sheetSrc(gameId, sheet)} {...{ frames, frameWidth, frameHeight, order, fps, pixel }} />
      );
    }
    if (move) {
      const title = `${moveLabel(move.name)}: made in ${object.name}'s look when it's animated`;
      return <MannequinPreview move={move.name} camera={design.style.camera} facing={facing} title={title} />;
    }
    return !isBusy && <span className={styles.none}>Not drawn</span>;
  };

  return (
    <article data-item aria-label={animation.name.replaceAll("_", " ")} className={styles.card}>
      <div className={styles.panels} data-three={facings.length > 1 || undefined}>
        {facings.map((facing) => (
          <div key={facing} className={styles.panel}>
            {panel(facing)}
            {isBusy && !shown && (
              <span className={styles.busy}>
                <Spinner />
              </span>
            )}
            {facings.length > 1 && <span className={styles.facing}>{FACING_LABEL[facing]}</span>}
            {shown && <span className={styles.earlier}>Earlier version</span>}
          </div>
        ))}
      </div>
      {earlier.length > 0 && (
        <div className={styles.versions}>
          Versions
          {animation.sheet && (
            <button type="button" title="The current one" aria-pressed={!shown} onClick={() => setPreviewed(undefined)}>
              <FirstFrame gameId={gameId} sheet={animation.sheet} />
            </button>
          )}
          {earlier.map(({ id, createdAt, version }) => {
            const first = version.sheet ?? version.side ?? version.up;
            return (
              <button
                key={id}
                type="button"
                title={`Earlier: ${longDate(createdAt)}`}
                aria-pressed={shown?.id === id}
                onClick={() => setPreviewed(shown?.id === id ? undefined : id)}
              >
                {first && <FirstFrame gameId={gameId} sheet={first} />}
              </button>
            );
          })}
        </div>
      )}
      <MadeFrom object={object} animation={animation} />
      <footer className={styles.foot}>
        <AboutFrames object={object} animation={animation} isBusy={isBusy} earlier={shown} />
        {shown ? (
          <>
            <RunButton
              action={{ label: "Use this version", edits: [], ...(isBusy && { disabled: "It's being animated" }) }}
              edits={({ board }) => {
                const live = byId(board).get(object.id);
                const own = live && byId(live.animations).get(animation.id);
                // By its frames: a new version may have come before it.
                const found = own && earlierAnimations(own).find(({ id }) => id === shown.id);
                return live && own && found ? [restoreAnimationEdit(live, own, found.index)] : [];
              }}
              onDone={() => setPreviewed(undefined)}
            />
            <Button size="sm" variant="ghost" onClick={() => setPreviewed(undefined)}>
              Back
            </Button>
          </>
        ) : (
          <Actions object={object} animation={animation} isBusy={isBusy} />
        )}
      </footer>
    </article>
  );
}

function FirstFrame({ gameId, sheet }: { gameId: string; sheet: SpriteSheetRef }) {
  const { frameWidth, frameHeight } = sheet;
  return <SpritePreview src={sheetSrc(gameId, sheet)} frameWidth={frameWidth} frameHeight={frameHeight} />;
}

type AboutFramesProps = AnimationCardProps & {
  isBusy: boolean;
  earlier: ReturnType<typeof earlierAnimations>[0] | undefined;
};

function AboutFrames({ object, animation, isBusy, earlier }: AboutFramesProps) {
  const { sheet } = earlier?.version ?? animation;
  const isMade = Boolean(animation.sheet || animation.side || animation.up);
  const isOld = framesOutdated(object, animation);
  let facts = `${sheet?.frames ?? 0} frames · ${earlier?.version.fps ?? animation.fps} fps`;
  if (!sheet && !isMade) facts = "not drawn yet";
  else if (sheet?.video) facts = `from video · ${sheet.order?.length ?? sheet.frames} steps`;
  let line = facts;
  if (earlier) line = `earlier version, ${longDate(earlier.createdAt)} · ${facts}`;
  else if (isBusy) line = "animating…";
  else if (isOld) line = `${facts} · from an earlier sprite`;
  return (
    <div className={styles.about} data-old={(isOld && !earlier && !isBusy) || undefined}>
      <strong>{animation.name.replaceAll("_", " ")}</strong>
      <span title={line}>
        {sheet?.video && <Clapperboard role="img" aria-label="From video" />}
        {line}
      </span>
    </div>
  );
}

function Actions({ object, animation, isBusy }: AnimationCardProps & { isBusy: boolean }) {
  const { applyPlan } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const model = useSettings().models.image;
  const readOnly = useReadOnly();
  if (readOnly) return null;
  const missing = missingFacings(design, object, animation);
  const isMade = missing.length < facingsOf(design, object).length;
  const job = {
    kind: "frames",
    id: object.id,
    animations: [animation.id],
    ...(missing.length > 0 && { missingOnly: true }),
  } as const;
  const why = isBusy ? "It's being animated" : object.image ? undefined : "Draw the sprite first";
  const name = animation.name.replaceAll("_", " ");
  return (
    <>
      <RunButton
        variant={isMade ? "ghost" : "secondary"}
        action={paid(design, missing.length > 0 ? "Animate" : "Remake", job, model, why)}
      />
      <IconButton
        icon={Trash2}
        label={`Remove ${name}`}
        disabled={isBusy}
        title={isBusy ? "It's being animated" : undefined}
        onClick={() =>
          void applyPlan((newest) => {
            const live = byId(newest.board).get(object.id);
            const own = live && byId(live.animations).get(animation.id);
            if (!own) return { edits: [] };
            const edits = [{ type: "animation.remove", nodeId: object.id, id: own.id }];
            if (!own.sheet && !own.side && !own.up) return { edits };
            const ask = { title: `Remove ${name}?`, lines: ["its drawn frames go"], confirm: "Remove", danger: true };
            return { edits, ask };
          })
        }
      />
    </>
  );
}

/** What the frames are made from: a move of the library, or the user's words. */
function MadeFrom({ object, animation }: AnimationCardProps) {
  const { apply, save } = useBlueprint();
  const { id, name, description } = animation;
  const isGuided = guidedAnimation(object);
  const move = isGuided ? moveFor(animation) : undefined;
  const edit = { type: "animation.upsert", nodeId: object.id, id, name };
  const [problem] = move ? [] : animationWordProblems(animation);
  const isMade = Boolean(animation.sheet || animation.side || animation.up);

  function follow(picked: string): void {
    void apply((design) => {
      const live = byId(byId(design.board).get(object.id)?.animations ?? []).get(id);
      const next = motionMove(picked);
      if (!live || !next) return null;
      // Words that only said what the old move is would go on steering how the new one is cut.
      const isOldMoves = !live.description || live.description === moveFor(live)?.about;
      return { ...edit, move: picked, loop: next.loop, ...(isOldMoves && { description: next.about }) };
    });
  }

  const moves = MOTION_LIBRARY.moves.map((one) => ({ value: one.name, label: moveLabel(one.name) }));
  const own =
    move && !moves.some(({ value }) => value === move.name) ? [{ value: move.name, label: moveLabel(move.name) }] : [];
  const none = move ? [] : [{ value: "", label: "None: in your words" }];
  return (
    <div className={styles.from}>
      {isGuided && (
        <Field label={isMade ? "Move · the next remake follows it" : "Move"} hint={move && moveNote(move.name)}>
          <Select
            value={move?.name ?? ""}
            options={[...none, ...own, ...moves]}
            onChange={(picked) => picked && follow(picked)}
          />
        </Field>
      )}
      {!move && (
        <Field label="What it does · the next remake follows it">
          <TextBox
            rows={2}
            value={description}
            placeholder="What happens, e.g. stands still, spinning the key ring on one finger"
            onSave={(text) => save({ ...edit, description: text.trim() })}
          />
        </Field>
      )}
      {/* Its line is always there: no button moves away from under a press that has just saved the words. */}
      {!move && (
        <p className={styles.problem} title={problem}>
          {problem}
        </p>
      )}
    </div>
  );
}
