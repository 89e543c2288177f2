import { Undo2 } from "lucide-react";
import { useEffect, useState } from "react";
import type { Bridge } from "../../../shared/bridge.ts";
import { ANIMATION_METHODS, type AnimationMethod } from "../../../shared/brief/animation-methods.ts";
import { emptyDesign } from "../../../shared/design/load.ts";
import { byId } from "../../../shared/design/lookup.ts";
import type { SpriteSheetRef } from "../../../shared/design/records/animation.ts";
import type { Rig } from "../../../shared/design/records/rig.ts";
import { applyEdit } from "../../../shared/edits/apply.ts";
import { frozenHash } from "../../../shared/entities/canonical.ts";
import { fitRig } from "../../../shared/rig/bodies/fit.ts";
import { FrameStrip } from "../../animations/frame-strip.tsx";
import { FormShow } from "../../forms/testing/form-show.tsx";
import { Button } from "../../kit/buttons.tsx";
import { Specimen } from "../../kit/gallery/specimen.tsx";
import { BlueprintContext, useBlueprint, useBlueprintState } from "../../state/blueprint.ts";
import { localGame } from "../../state/testing/local-game.tsx";
import { planEdit } from "../rig-changes.ts";
import { RigMoves } from "../rig-moves.tsx";
import { RigSection } from "../rig-section.tsx";

/**
 * Used for the first fit and again when the body plan is changed, so the character keeps its
 * height.
 */
const HEIGHT = 96;
/** The pictures beside this file, with their sizes. */
const PICTURES = { leg_front: [54, 169], torso: [97, 138], head: [104, 115], arm_front: [41, 138] } as const;
const createdAt = "2026-01-01T00:00:00Z";

/**
 * One row of four frames with one hand entry for each. The third is "estimated" while the rest are
 * "marker", so the strip has both kinds to show.
 */
const STRIP: SpriteSheetRef = {
  id: "attack",
  frames: 4,
  frameWidth: 64,
  frameHeight: 64,
  rows: 1,
  createdAt,
  hands: [
    { x: 13, y: 16, angle: -130, source: "marker" },
    { x: 24, y: 9, angle: -110, source: "marker" },
    { x: 51, y: 32, angle: 20, source: "estimated" },
    { x: 32, y: 41, angle: 90, source: "marker" },
  ],
};

/** A traveller who is drawn in parts, in a game that has its pictures in this folder. */
function rigGame() {
  const added = applyEdit(emptyDesign(), { type: "node.add", node: { name: "Mira", kind: "character" } });
  // Edits return their failure instead of throwing it; throwing here stops the module at load with
  // the reason.
  if (!added.ok) throw new Error(added.error);
  // Fitted twice: the first fit supplies the parts and their names, the second takes the same rig
  // with picture sizes added.
  const undrawn = fitRig("biped", HEIGHT);
  const parts = undrawn.parts.map((part) => {
    // The cast claims that every part name has a picture, which isn't so; the test below leaves
    // the others undrawn.
    const size = PICTURES[part.name as keyof typeof PICTURES];
    return size ? { ...part, image: { id: part.name, width: size[0], height: size[1], createdAt } } : part;
  });
  const rig = fitRig("biped", HEIGHT, undefined, { ...undrawn, parts });
  // Has a sprite but no views, so the section treats the character as one-sided and the setup
  // canvas uses the "cut" picture.
  const image = {
    id: "figure",
    prompt: "",
    source: "uploaded" as const,
    createdAt,
    sprite: { width: 240, height: 384 },
  };
  const [object] = added.design.board;
  const drawn =
    object && applyEdit(added.design, { type: "animation.upsert", nodeId: object.id, name: "attack", loop: false });
  // Also catches an empty board, where `drawn` is undefined.
  if (!drawn?.ok) throw new Error(drawn?.error);
  // Picture, rig and sheet are put on the object directly, not through edits.
  const board = drawn.design.board.map((object) => ({
    ...object,
    image,
    rig,
    animations: object.animations.map((animation) => ({ ...animation, sheet: STRIP })),
  }));
  const game = localGame({ ...added.design, board } as typeof added.design, { id: "../rig/testing" });
  // What the main process does for drawn parts, as far as it needs no pictures.
  const project: Partial<Bridge["project"]> = {
    async refitRig(_, id, plan, only) {
      // Read from the latest state at each call, so earlier edits count.
      const object = byId(game.latest().board).get(id);
      // A caller can pass the hash of the rig it knows; if the rig has changed since, it is
      // refused and left alone.
      if (only !== undefined && frozenHash(object?.rig) !== only) return [{ id, ok: false, error: "it has changed" }];
      // A plan passed in wins over the rig's own. With "custom" or no plan nothing is changed, and
      // the answer is still ok.
      const body = plan ?? object?.rig?.plan;
      if (object && body && body !== "custom") await game.apply(planEdit(object, body, HEIGHT));
      return [{ id, ok: true }];
    },
    rigMatch: async () => null,
  };
  // Only these two project calls exist on the global object; a component that calls another one
  // fails here.
  Object.assign(globalThis, { plumora: { project } });
  return game;
}

/**
 * Built once, when the module is imported.
 */
export const game = rigGame();

/** The studio offers no rigs. */
(ANIMATION_METHODS as AnimationMethod[]).push("rig");
const NEEDED = [
  { name: "land", why: "the player lands", must: true },
  { name: "swim", why: "the player swims", must: true },
];

/** The editors of rigs and of drawn frames, for objects that animate by these. */
export function RigShow() {
  return (
    <BlueprintContext value={game}>
      <Specimen name="RigSection" wide>
        <Mira />
      </Specimen>
      <Specimen name="FrameStrip" wide>
        <Strip />
      </Specimen>
      <FormShow />
      <Specimen name="RigMoves" wide>
        <Moves />
      </Specimen>
    </BlueprintContext>
  );
}

function Mira() {
  const [object] = useBlueprintState(({ project }) => project.design.board);
  return (
    object && (
      <div style={{ width: "100%" }}>
        <Undo rig={object.rig} id={object.id} />
        <RigSection object={object} />
      </div>
    )
  );
}

/** The studio's own history is the main process's, which isn't here. */
function Undo({ id, rig }: { id: string; rig: Rig | undefined }) {
  const { apply } = useBlueprint();
  // The last entry is the rig as it is now, so undoing needs at least two.
  const [past, setPast] = useState<(Rig | undefined)[]>([]);
  // Rigs are compared by identity. The effect depends on the rig alone, so shortening the list
  // doesn't put the present rig back.
  useEffect(() => setPast((before) => (before.at(-1) === rig ? before : [...before, rig])), [rig]);
  return (
    <Button
      size="sm"
      icon={Undo2}
      disabled={past.length < 2}
      onClick={() => {
        // Takes off two entries, because the restored rig is added again by the effect: [A, B, C]
        // becomes [A], B is applied, and the list ends as [A, B]. An entry without a rig is sent
        // as null.
        setPast(past.slice(0, -2));
        void apply({ type: "rig.set", nodeId: id, rig: past.at(-2) ?? null });
      }}
    >
      Undo
    </Button>
  );
}

function Moves() {
  const [object] = useBlueprintState(({ project }) => project.design.board);
  return (
    object && (
      <div style={{ display: "grid", width: "100%", gap: 12 }}>
        <RigMoves object={object} needed={NEEDED} />
      </div>
    )
  );
}

function Strip() {
  const [object] = useBlueprintState(({ project }) => project.design.board);
  // Takes the first animation of the first object, here "attack"; with neither there, nothing is
  // shown.
  const [animation] = object?.animations ?? [];
  return object && animation && <FrameStrip object={object} animation={animation} />;
}
