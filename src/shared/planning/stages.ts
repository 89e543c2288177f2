/** The steps in which an object is made, which of them it can take, and adding or taking away the optional ones. */
import { animatesBy, animationMethods, isRigged } from "../brief/animation-methods.ts";
import type { Design } from "../design/design.ts";
import { formatOf, isDirectional } from "../design/node-facts.ts";
import type { BoardNode } from "../design/records/node.ts";
import type { AssetFormat, NodeKind } from "../design/records/primitives.ts";
import { presetAnimationEdit } from "../edits/animations.ts";
import { type Edit, fail } from "../edits/edit.ts";
import type { NodePatch } from "../edits/nodes.ts";
import { styleFor } from "../look/look-in-use.ts";
import { isPixelArt } from "../look/styles.ts";
import { presetFor } from "../moves/presets.ts";
import { counted } from "../words.ts";
import { done, type EditPlan } from "./character-edits.ts";

/**
 * The `Stage` type is derived from this list, so a stage added here makes the compiler ask for its
 * label in `STAGE_LABEL`.
 */
export const STAGES = ["brief", "style", "sheet", "concept", "rig", "autotile", "animations"] as const;
export type Stage = (typeof STAGES)[number];

export const STAGE_LABEL: Readonly<Record<Stage, string>> = {
  brief: "Brief",
  style: "Style",
  sheet: "Concept sheet",
  concept: "Concept",
  rig: "Rig",
  autotile: "Autotile",
  animations: "Animations",
};

/** In the order in which they are offered. */
export const OPTIONAL_STAGES = ["rig", "animations", "autotile"] as const;
export type OptionalStage = (typeof OPTIONAL_STAGES)[number];

/** On an object, or a ghost that could be added, or no choice for it. */
export type Slot = "on" | "ghost" | "no";

/**
 * `slotOf` offers a rig to these kinds alone, and the object must be a sprite as well.
 */
const RIGGABLE_KINDS: readonly NodeKind[] = ["character", "creature", "item", "prop", "vehicle", "other"];

/**
 * The format that an object must have to take the stage. `slotOf` checks it first, so no object
 * can have autotiling together with a rig or animations.
 */
const FORMAT: Readonly<Record<OptionalStage, AssetFormat>> = { rig: "sprite", animations: "sprite", autotile: "tile" };

/** Whether an object is drawn after a concept sheet of its own. */
export function takesSheet(object: BoardNode): boolean {
  return (object.kind === "character" || object.kind === "creature") && formatOf(object) === "sprite";
}

export function isPixelObject({ style }: Design, object: BoardNode): boolean {
  return isPixelArt(styleFor(style, object));
}

/** Why an object's picture can't be cut into parts or frames yet. */
export function cuttable({ style }: Design, object: BoardNode): string | null {
  // The checks run from the first thing missing to the last, so the message names the step to take
  // now. Null means that the picture can be cut.
  const { image } = object;
  if (!image) return "Draw the concept first";
  // An object that is drawn from several sides needs the views too; a single picture isn't enough
  // even if it has a sprite.
  if (isDirectional(style, object) && !image.views) return "Redraw the concept as a character sheet first";
  return image.sprite ? null : "Redraw the concept on a plain background first";
}

/**
 * Answers from the object's data as it stands, whether or not anything was drawn: "on" means
 * added, not finished.
 */
export function slotOf(design: Design, object: BoardNode, stage: OptionalStage): Slot {
  if (formatOf(object) !== FORMAT[stage]) return "no";
  switch (stage) {
    case "rig":
      // While "rig" is missing from the animation methods, the answer is "no" even for an object
      // that holds rig data, so `removeStageEdits` leaves that data alone too.
      if (!RIGGABLE_KINDS.includes(object.kind) || !animationMethods().includes("rig")) return "no";
      return isRigged(design, object) ? "on" : "ghost";
    case "animations":
      // A rig counts as animations because its moves are what plays. A rigged object with an empty
      // `animations` list is therefore "on".
      return object.animations.length > 0 || isRigged(design, object) ? "on" : "ghost";
    case "autotile":
      return object.terrain ? "on" : "ghost";
  }
}

export function slotsOf(design: Design, object: BoardNode): Record<OptionalStage, Slot> {
  const slot = (stage: OptionalStage) => slotOf(design, object, stage);
  return { rig: slot("rig"), animations: slot("animations"), autotile: slot("autotile") };
}

/** The card that offers a stage. */
export function ghostOf(design: Design, object: BoardNode, stage: OptionalStage): { title: string; text: string } {
  switch (stage) {
    case "rig": {
      const pixel = isPixelObject(design, object) ? " Pixel art usually animates by frames." : "";
      const text = `Split the concept into parts that the game poses. Best for characters and creatures.${pixel}`;
      return { title: "+ Rig", text };
    }
    case "animations": {
      // The card describes the way this object would be animated, so it must ask `animatesBy` and
      // not assume frames.
      const filmed = animatesBy(design, object) === "video";
      const how = filmed ? "A video clip for each state, cut into frames" : "Draw a few frames for each state";
      return { title: "+ Animations", text: `${how}: idle, walk, attack…` };
    }
    case "autotile":
      return { title: "+ Autotile", text: "Edges and corners, so the tile joins up in levels." };
  }
}

/** How many of an object's animations have frames. */
function drawnAnimations({ animations }: Pick<BoardNode, "animations">): number {
  // Counts animations, not facings: one with `sheet`, `side` and `up` adds 1, and so does one with
  // `up` alone.
  return animations.filter(({ sheet, side, up }) => sheet || side || up).length;
}

const STAGE_NOUN: Readonly<Record<OptionalStage, string>> = {
  rig: "a rig",
  autotile: "autotiling",
  animations: "animations",
};

/** Adds a stage, which draws nothing and costs nothing. */
export function addStageEdits(design: Design, object: BoardNode, stage: OptionalStage): EditPlan {
  // This has to come before the slot check. `slotOf` would answer "no" here as well, and the
  // message below would then blame the object's format.
  if (stage === "rig" && !animationMethods().includes("rig"))
    return fail("Rigs are off for now: objects are animated from video clips");
  const slot = slotOf(design, object, stage);
  if (slot === "no") return fail(`${object.name} is a ${formatOf(object)}: it doesn't take ${STAGE_NOUN[stage]}`);
  // Adding what is already there succeeds with no edits, so a repeated request changes nothing.
  if (slot === "on") return done([]);
  switch (stage) {
    case "rig": {
      // Switching to the rig leaves the `animations` list untouched. The line tells the user that
      // the drawn frames stay but stop playing; with none drawn there is nothing to tell.
      const drawn = drawnAnimations(object);
      const are = drawn === 1 ? "is" : "are";
      const line = `its ${counted(drawn, "drawn animation")} ${are} kept, but the rig's moves play instead`;
      return done([update(object, { animateBy: "rig" })], drawn > 0 ? [line] : []);
    }
    case "animations":
      // One animation is enough to turn the slot "on", since `slotOf` looks at the length of the
      // list.
      return done([presetAnimationEdit(object, presetFor("idle"))]);
    case "autotile":
      // The terrain gets a layout and no sheet: the slot turns "on", and the stage reads "empty"
      // until its edges are made.
      return done([update(object, { terrain: { layout: "blob47" } })]);
  }
}

export function removeStageEdits(design: Design, object: BoardNode, stage: OptionalStage): EditPlan {
  // Covers both "ghost" and "no": there is nothing to take away, and that is no failure.
  if (slotOf(design, object, stage) !== "on") return done([]);
  const { id, name, rig, animations, terrain } = object;
  switch (stage) {
    case "rig": {
      // Parts with `of` set are left out of the count, as are parts without a picture, so the line
      // tells of drawn pictures that are really lost.
      const parts = rig?.parts.filter(({ image, of }) => image && !of).length ?? 0;
      const moves = rig?.anims.length ?? 0;
      // Zero counts are dropped: 5 parts and 2 moves are joined by "and", 5 parts and no moves
      // name the parts alone, and an empty rig goes without a line.
      const gone = [...(parts ? [counted(parts, "drawn part")] : []), ...(moves ? [counted(moves, "move")] : [])];
      // Both fields change in one edit, so the object is never set to frames while still holding a
      // rig. Its `animations` list isn't touched and is what plays again.
      const edit = update(object, { animateBy: "frames", rig: null });
      return done([edit], gone.length > 0 ? [`its ${gone.join(" and ")} go`] : []);
    }
    case "animations": {
      // The slot of a rigged object is "on" because of its rig, so emptying the `animations` list
      // would not stop it moving. The refusal points to the stage that has to go instead.
      if (isRigged(design, object))
        return fail(`${name}'s animations are its rig's moves: remove the rig to stop animating it`);
      // The list is cleared by one edit for each animation, all of them in the same plan.
      const edits = animations.map((animation): Edit => ({ type: "animation.remove", nodeId: id, id: animation.id }));
      const drawn = drawnAnimations(object);
      // With 3 animations of which 2 have frames, the line gives the total and adds "(2 drawn)";
      // the brackets are dropped when none has any.
      return done(edits, [`${counted(animations.length, "animation")}${drawn > 0 ? ` (${drawn} drawn)` : ""} go`]);
    }
    case "autotile":
      // The loss is mentioned if a sheet was made. A terrain that holds just its layout goes
      // silently.
      return done([update(object, { terrain: null })], terrain?.sheet ? ["its edges and corners go"] : []);
  }
}

function update({ id }: BoardNode, patch: NodePatch): Edit {
  return { type: "node.update", id, patch };
}
