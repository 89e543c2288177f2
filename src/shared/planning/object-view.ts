/** All that the studio shows of one object: its stages with what can be done about each, its needs and its next step. */
import { animatesBy, isRigged } from "../brief/animation-methods.ts";
import type { Design } from "../design/design.ts";
import { footprintOf, formatOf } from "../design/node-facts.ts";
import type { BoardNode } from "../design/records/node.ts";
import type { AssetFormat } from "../design/records/primitives.ts";
import { round2 } from "../numbers.ts";
import { cellsOf } from "../scale/sizes.ts";
import { sizeText } from "../scale/text.ts";
import { counted } from "../words.ts";
import {
  type AttentionAction,
  type AttentionInput,
  type AttentionItem,
  attentionOf,
  keepAsIs,
  paid,
  rigParts,
} from "./attention.ts";
import { conceptChanges, conceptReason, keepConceptEdit, sheetChanges } from "./concepts.ts";
import { facingsOf, lacksMove, missingFacings } from "./estimate.ts";
import { keepFramesEdits, keepRigEdit, outdatedAnimations, redrawWarning, rigOutdated } from "./outdated.ts";
import { isDefaultPlayer, objectRole, type RoleId, roleInfo } from "./roles.ts";
import { chipOf, type NextStep, nextStep, type StageState, stageStates } from "./stage-states.ts";
import {
  cuttable,
  ghostOf,
  OPTIONAL_STAGES,
  type OptionalStage,
  type Slot,
  STAGE_LABEL,
  STAGES,
  type Stage,
  slotsOf,
  takesSheet,
} from "./stages.ts";
import { missingMoves } from "./states.ts";

/** What can be done about a stage: the main action, a second one, and a sentence shown with the main one. */
type StageActions = { run?: AttentionAction; alt?: AttentionAction; warning?: string };

export type StageView = StageActions & {
  stage: Stage;
  label: string;
  state: StageState;
  chip: string;
  attention: AttentionItem[];
};

export type ObjectView = {
  id: string;
  name: string;
  format: AssetFormat;
  role: RoleId;
  roleLabel: string;
  /** The player only because nobody has picked one. */
  defaultPlayer: boolean;
  rigged: boolean;
  facts: string[];
  /**
   * The stages that have a state, in the order of STAGES; `views` holds an entry for exactly
   * these.
   */
  stages: Stage[];
  slots: Record<OptionalStage, Slot>;
  ghosts: { stage: OptionalStage; title: string; text: string }[];
  views: Partial<Record<Stage, StageView>>;
  attention: AttentionItem[];
  next: NextStep;
};

/** What a new concept makes out of date; empty when that is nothing. */
export function redrawHint(design: Design, object: BoardNode): string {
  return redrawWarning(object, { rigged: isRigged(design, object), facings: facingsOf(design, object) });
}

/**
 * The attention items are worked out once and then shared by the states, the stage views and the
 * next step, so that all of them go by the same list.
 */
export function objectView(design: Design, object: BoardNode, input: AttentionInput = {}): ObjectView {
  const { id, name } = object;
  const attention = attentionOf(design, object, input);
  const states = stageStates(design, object, attention, input.busy);
  const rigged = isRigged(design, object);
  const stages = STAGES.filter((stage) => states[stage]);
  const views = stages.map((stage): [Stage, StageView] => {
    const state = states[stage] ?? "empty";
    const items = attention.filter((item) => item.stage === stage);
    const noMoves = rigged ? "No moves" : "Not drawn";
    // chipOf isn't told whether the object is rigged, so the empty animations stage gets its words
    // here.
    const chip = stage === "animations" && state === "empty" ? noMoves : chipOf(stage, state, items);
    // A stage is given its own state only, but the concept must also know whether the sheet is
    // being drawn.
    const actions = stageActions(design, object, stage, state, input.model, states.sheet === "busy");
    return [stage, { stage, label: STAGE_LABEL[stage], state, chip, attention: items, ...actions }];
  });
  const role = objectRole(design, object);
  const slots = slotsOf(design, object);
  const ghosts = OPTIONAL_STAGES.filter((stage) => slots[stage] === "ghost");
  return {
    id,
    name,
    format: formatOf(object),
    role,
    roleLabel: roleInfo(role).label,
    defaultPlayer: isDefaultPlayer(design, object),
    rigged,
    facts: factsOf(design, object, roleInfo(role).label),
    stages,
    slots,
    ghosts: ghosts.map((stage) => ({ stage, ...ghostOf(design, object, stage) })),
    views: Object.fromEntries(views),
    attention,
    next: nextStep(attention, id, input.busy),
  };
}

function factsOf({ style }: Design, object: BoardNode, role: string): string[] {
  const facts = [role];
  // The order of the checks below matters: a UI object without cells of its own is measured by
  // sizeText, cut off at the first bracket, even where its format is a sprite. An object that fits
  // no branch gets no size.
  const format = formatOf(object);
  const { w, h } = footprintOf(object);
  if (format === "tile") facts.push(counted(w * h, "cell", () => `${w}×${h}`));
  else if (object.kind === "ui" && object.cells === undefined)
    facts.push(sizeText(style, object).replace(/ \(.*$/, ""));
  else if (format === "sprite") facts.push(`${counted(round2(cellsOf(style, object)), "cell")} tall`);
  if (object.solid) facts.push("solid");
  return facts;
}

function stageActions(
  design: Design,
  object: BoardNode,
  stage: Stage,
  state: StageState,
  model: string | undefined,
  sheetBusy: boolean,
): StageActions {
  const { id, image, sheet, terrain } = object;
  const working = state === "busy" ? "It's being made" : undefined;
  switch (stage) {
    case "brief":
    case "style":
      return {};

    case "sheet": {
      const run = paid(design, sheet ? "Redraw" : "Draw concept sheet", { kind: "sheet", id }, model, working);
      const changed = conceptReason(sheetChanges(design, object));
      // Shown only where there is both a sheet and a picture, and a reason from sheetChanges takes
      // its place.
      const follow = "The concept and its animations follow the sheet; redrawing it doesn't redraw them.";
      return { run, ...withWarning(changed || (sheet && image ? follow : "")) };
    }

    case "concept": {
      const job = { kind: "concepts", ids: [id] } as const;
      const run = paid(design, image ? "Redraw" : "Draw concept", job, model, working);
      if (!image) {
        if (!takesSheet(object) || sheet) return { run };
        // The concept can still be drawn while its sheet is being drawn, so only the second action
        // is held back and the main one carries a warning.
        const drawing = sheetBusy ? "It's being drawn" : undefined;
        const alt = paid(design, "Draw the concept sheet first", { kind: "sheet", id }, model, drawing);
        return {
          run,
          alt,
          ...withWarning(drawing ? "It won't follow the concept sheet, which is still being drawn." : ""),
        };
      }
      // Keeping the concept is offered only where conceptChanges finds something, and dropped if
      // there is no edit for it.
      const keep = conceptChanges(design, object).length > 0 ? keepConceptEdit(design, object) : null;
      return { run, ...(keep && { alt: keepAsIs([keep]) }), ...withWarning(redrawHint(design, object)) };
    }

    case "rig": {
      const { drawn, undrawn } = rigParts(object);
      // With 2 parts drawn and 3 undrawn this is "Draw the rest", with 5 and 0 "Redraw parts";
      // with none drawn neither is used.
      const rest = undrawn > 0 ? "Draw the rest" : "Redraw parts";
      const label = drawn === 0 ? "Split into parts" : rest;
      const keep = rigOutdated(object) ? keepRigEdit(object) : null;
      // A concept that can't be cut is given as the reason before work in progress.
      const run = paid(design, label, { kind: "parts", id }, model, cuttable(design, object) ?? working);
      return { run, ...(keep && { alt: keepAsIs([keep]) }) };
    }

    case "autotile": {
      const label = terrain?.sheet ? "Remake edges" : "Make edges";
      const disabled = image ? working : "Draw the concept first";
      return { run: paid(design, label, { kind: "autotile", id }, model, disabled) };
    }

    case "animations":
      return isRigged(design, object) ? moveActions(design, object) : frameActions(design, object, model, working);
  }
}

/**
 * Leaves the key out instead of setting an empty text, so spreading the result adds nothing where
 * there is no warning.
 */
function withWarning(warning: string): Pick<StageActions, "warning"> {
  return warning ? { warning } : {};
}

function moveActions(design: Design, object: BoardNode): StageActions {
  const missing = missingMoves(design, object);
  const disabled = "Split the concept into parts first";
  if (missing) {
    const label = `Add ${counted(missing.names.length, "move")}`;
    // One drawn part is enough to enable this; with none the action stays visible but carries the
    // reason.
    return { run: { label, edits: [missing.edit], ...(rigParts(object).drawn === 0 && { disabled }) } };
  }
  // No moves are missing here. A rig with parts then needs no action, while an object without any
  // still shows a disabled step that tells what has to come first.
  return object.rig?.parts.length ? {} : { run: { label: "Add moves", disabled } };
}

function frameActions(design: Design, object: BoardNode, model?: string, working?: string): StageActions {
  const { id, animations } = object;
  const disabled = cuttable(design, object) ?? working;
  const undrawn = animations.filter((animation) => missingFacings(design, object, animation).length > 0);
  const stale = outdatedAnimations(object, facingsOf(design, object));
  // Builds the paid action for those of the wanted animations whose moves can be found. Of 3
  // wanted with 1 lacking its move, the label says 2 and the job names those two. If all lack
  // theirs, all stay in the job and the action is disabled instead. `wanted` must not be empty, or
  // the motion library would be given as the reason for that too.
  const frames = (word: string, wanted: typeof animations, missingOnly?: true) => {
    const found = wanted.filter((one) => !lacksMove(design, object, one));
    const chosen = found.length > 0 ? found : wanted;
    const job = {
      kind: "frames",
      id,
      animations: chosen.map((one) => one.id),
      ...(missingOnly && { missingOnly }),
    } as const;
    const lost =
      found.length === 0 ? "The moves are from your own motion library, which Plumora can't reach" : undefined;
    return paid(design, `${word} ${chosen.length}`, job, model, disabled ?? lost);
  };
  // With missingOnly, madeMeanwhile finds nothing that the job would replace, so filling gaps
  // never counts as already made; the redraw below leaves it out and can count.
  const run = undrawn.length > 0 ? frames("Animate", undrawn, true) : undefined;
  if (stale.length === 0) return run ? { run } : {};
  // Filling gaps comes first. Where there are any, redrawing is the second action, and keeping the
  // old frames is offered only once no gaps are left.
  const redraw = frames(animatesBy(design, object) === "video" ? "Remake" : "Redraw", stale);
  return run ? { run, alt: redraw } : { run: redraw, alt: keepAsIs(keepFramesEdits(object)) };
}
