/** What an object still needs, each with the steps that settle it: a paid job with its price, a free edit, or a place. */
import { isRigged } from "../brief/animation-methods.ts";
import { thingName } from "../brief/story-links.ts";
import type { Design } from "../design/design.ts";
import { byId, byKey } from "../design/lookup.ts";
import { formatOf } from "../design/node-facts.ts";
import type { BoardNode } from "../design/records/node.ts";
import type { Character } from "../design/records/story.ts";
import type { Edit } from "../edits/edit.ts";
import { capital, counted, listed } from "../words.ts";
import { done, newCharacterEdits } from "./character-edits.ts";
import { conceptChanges, conceptReason, keepConceptEdit } from "./concepts.ts";
import { type EstimateJob, estimate, facingsOf, missingFacings } from "./estimate.ts";
import { isAnimationJob, isJobOf, jobKey } from "./generating.ts";
import { storyEdits, waitingCharacter } from "./join-story.ts";
import { keepFramesEdits, keepRigEdit, outdatedAnimations, rigOutdated } from "./outdated.ts";
import { characterOf, isPlayer, objectRole } from "./roles.ts";
import { cuttable, type Stage } from "./stages.ts";
import { addStateEdit, neededStates } from "./states.ts";

/**
 * The group ids live only here: `as const` keeps each one a literal, and `AttentionGroup` is
 * derived from them. An item can't name a group that isn't in this list.
 */
export const ATTENTION_GROUPS = [
  { id: "outdated", label: "Out of date" },
  { id: "notDrawn", label: "Not drawn" },
  { id: "needsData", label: "Needs data" },
  { id: "problems", label: "Problems" },
] as const;
export type AttentionGroup = (typeof ATTENTION_GROUPS)[number]["id"];

/** One step: a paid `job`, free `edits`, or a stage to `open`. One that can't be taken yet says why in `disabled`. */
export type AttentionAction = {
  /**
   * A count may be part of the text, as in "Redraw 2", so the label changes as work gets done.
   */
  label: string;
  job?: EstimateJob;
  /**
   * Set by `paid` from an estimate of the same `job`. Free steps and steps that only open a stage
   * leave it out.
   */
  cents?: number;
  edits?: Edit[];
  open?: Stage;
  disabled?: string;
};

/** Tells the steps of one need apart, also when "Animate 3" has become "Animate 2". */
export function stepKey({ job, label }: AttentionAction): string {
  // A job's kind holds no number, so the key for `frames` is the same for three animations as for
  // two. Free steps have no job and fall back on their label. This works as long as no need offers
  // two paid steps of the same kind, or two free ones with the same label.
  return job?.kind ?? label;
}

export type AttentionItem = {
  /** Stays the same while the need does. */
  id: string;
  /**
   * Several items of one object can share a kind, such as two missing states or two problems.
   * Their `id` is what tells them apart.
   */
  kind: "problem" | "notDrawn" | "concept" | "parts" | "rig" | "frames" | "framesNotDrawn" | "state" | "data";
  group: AttentionGroup;
  stage: Stage;
  short: string;
  message: string;
  severity: "error" | "warning";
  /** The main one first. */
  actions: AttentionAction[];
};

/** A problem found in the design that may be an object's. */
export type Problem = {
  severity: "error" | "warning";
  /**
   * `kind` and `id` say whose problem it is, and `field` is a path matched by its beginning. All
   * three may be absent, so readers have to cope with `undefined`.
   */
  where: { kind?: string; id?: string; field?: string };
  message: string;
};

/** The art jobs that are running, by their keys: an object's id, alone or with ":" and what is being made of it. */
export type Busy = ReadonlySet<string>;

/**
 * Everything is optional. Without `problems` no problem items appear, and without `busy` nothing
 * counts as running, so needs are listed even while they are being settled.
 */
export type AttentionInput = {
  problems?: readonly Problem[];
  busy?: Busy;
  /** The model that draws pictures, for prices. */
  model?: string;
};

export function isBusy(objectId: string, busy?: Busy): boolean {
  // A plain lookup by id would miss keys that carry a suffix, so each key is tested in turn. A
  // missing or empty set gives false.
  return !!busy?.size && [...busy].some((key) => isJobOf(objectId, key));
}

/** Whether frames are being made for any of an object's animations. */
export function framesBusy(objectId: string, busy?: Busy): boolean {
  // Frames are found by elimination: a running job of this object that is neither its concept,
  // sheet, rig nor terrain counts as frames. A new kind of object job has to be added to this
  // list, or it will be taken for frames.
  const others = [jobKey.concept, jobKey.sheet, jobKey.rig, jobKey.terrain].map((job) => job(objectId));
  return !!busy?.size && [...busy].some((key) => isJobOf(objectId, key) && !others.includes(key));
}

export function problemsOf(design: Design, object: BoardNode, problems: readonly Problem[]): Problem[] {
  if (problems.length === 0) return [];
  // Undefined when no Story character is tied to the object, which matters for the comparison
  // below.
  const character = characterOf(design, object.id)?.id;
  return problems.filter(({ where: { kind, id, field = "" } }) => {
    // Movement settings belong to the whole game but describe the player, so such a problem shows
    // only on the player's object. Other style problems belong to no object.
    if (kind === "style") return field.startsWith("scale.movement") && isPlayer(design, object);
    // The check for an id comes first because a character problem without one would otherwise
    // match every object that has no character, as undefined equals undefined.
    return id !== undefined && ((kind === "node" && id === object.id) || (kind === "character" && id === character));
  });
}

/**
 * Matched by prefix, first hit wins: a field such as "animations.2.name" leads to `animations`.
 * Put a longer prefix ahead of a shorter one that it begins with.
 */
const FIELD_STAGES: readonly [start: string, stage: Stage][] = [
  ["image", "concept"],
  ["versions", "concept"],
  ["rig", "rig"],
  ["animations", "animations"],
  ["terrain", "autotile"],
  ["style", "style"],
];

function problemStage({ where: { kind, field = "" } }: Problem): Stage {
  // Decided before the table is read, so a character's field that happens to begin with "image"
  // still leads to the brief. A field that matches no entry ends there too.
  if (kind === "character") return "brief";
  return FIELD_STAGES.find(([start]) => field.startsWith(start))?.[1] ?? "brief";
}

/** A paid step, priced. */
export function paid(
  design: Design,
  label: string,
  job: EstimateJob,
  model?: string,
  disabled?: string | null,
): AttentionAction {
  // The key `disabled` is added only for a real reason. Null or undefined, as when nothing stands
  // in the way, leaves it off, so a step can be tested for it directly.
  return { label, job, cents: estimate(design, job, model).cents, ...(disabled && { disabled }) };
}

/** A step that needs a picture which can be cut, with the new picture that makes it possible. */
function cutActions(design: Design, object: BoardNode, action: AttentionAction, model?: string): AttentionAction[] {
  // The blocked step stays first, with its reason, and the redraw that would unblock it follows. A
  // step that can be taken needs no such help and is returned alone.
  if (!action.disabled) return [action];
  return [action, paid(design, "Redraw concept", { kind: "concepts", ids: [object.id] }, model)];
}

/** How many of a rig's parts are drawn, and how many aren't. A part that reuses another's picture is neither. */
export function rigParts({ rig }: BoardNode): { drawn: number; undrawn: number } {
  // For four parts, one with a picture, one with `of`, one without a picture but named in `spare`,
  // and one plainly without, the result is 1 drawn and 1 undrawn. Without a rig both are 0.
  const parts = rig?.parts.filter(({ of }) => !of) ?? [];
  const spare = new Set(rig?.spare?.map(({ name }) => name));
  const drawn = parts.filter(({ image }) => image).length;
  return { drawn, undrawn: parts.filter(({ name, image }) => !image && !spare.has(name)).length };
}

export function attentionOf(design: Design, object: BoardNode, input: AttentionInput = {}): AttentionItem[] {
  // An object goes through either the rig or the frames check, never both. The order is fixed:
  // problems, concept, rig or frames, states, Story.
  return [
    ...problemItems(design, object, input),
    ...conceptItems(design, object, input),
    ...(isRigged(design, object) ? rigItems(design, object, input) : frameItems(design, object, input)),
    ...stateItems(design, object),
    ...storyItems(design, object),
  ];
}

function problemItems(design: Design, object: BoardNode, { problems = [] }: AttentionInput): AttentionItem[] {
  return problemsOf(design, object, problems).map((problem) => {
    const { message, severity, where } = problem;
    const stage = problemStage(problem);
    // The message is part of the id because one field can have several problems at once. Rewording
    // a message therefore makes it a new need.
    return {
      id: `problem:${where.kind}:${where.field}:${message}`,
      kind: "problem",
      group: "problems",
      stage,
      short: severity === "error" ? "Has a problem" : "Has a warning",
      message: capital(message),
      severity,
      actions: [{ label: "Open", open: stage }],
    };
  });
}

function conceptItems(design: Design, object: BoardNode, { busy, model }: AttentionInput): AttentionItem[] {
  const { id, image } = object;
  // A concept that is being drawn is no longer asked for, neither as missing nor as out of date.
  if (busy?.has(jobKey.concept(id))) return [];
  const draw = (label: string) => paid(design, label, { kind: "concepts", ids: [id] }, model);
  const base = { id: "concept", stage: "concept", severity: "warning" } as const;
  // Without a picture there is nothing to compare with the brief, so this returns before changes
  // are looked for.
  if (!image) {
    const message = "No concept yet: draw it, or drop an image on it.";
    const actions = [draw("Draw concept")];
    return [{ ...base, kind: "notDrawn", group: "notDrawn", short: "Not drawn", message, actions }];
  }
  const changes = conceptChanges(design, object);
  if (changes.length === 0) return [];
  const keep = keepConceptEdit(design, object);
  // Keeping the picture is offered only when there is an edit for it; otherwise redrawing is the
  // sole step.
  const actions = [draw("Redraw"), ...(keep ? [keepAsIs([keep])] : [])];
  const message = conceptReason(changes);
  return [{ ...base, kind: "concept", group: "outdated", short: "Concept out of date", message, actions }];
}

export function keepAsIs(edits: Edit[]): AttentionAction {
  return { label: "Keep as is", edits };
}

function rigItems(design: Design, object: BoardNode, { busy, model }: AttentionInput): AttentionItem[] {
  const { id, image } = object;
  // Parts are cut from the concept, so without one the object's only art need is the concept
  // itself.
  if (!image || busy?.has(jobKey.rig(id))) return [];
  const cut = (label: string) =>
    cutActions(design, object, paid(design, label, { kind: "parts", id }, model, cuttable(design, object)), model);
  const base = { stage: "rig", severity: "warning" } as const;
  const { drawn, undrawn } = rigParts(object);
  // With 3 drawn and 2 undrawn this reads "2 parts not drawn" and offers "Draw the rest". With
  // none drawn, also when there is no rig and both counts are 0, it offers "Split into parts".
  if (undrawn > 0 || drawn === 0) {
    const parts = counted(undrawn, "part");
    const texts =
      drawn > 0
        ? {
            short: `${parts} not drawn`,
            message: `${parts} of the rig ${undrawn === 1 ? "isn't" : "aren't"} drawn yet.`,
          }
        : { short: "Parts not drawn", message: "Split the concept into parts the game poses." };
    const actions = cut(drawn > 0 ? "Draw the rest" : "Split into parts");
    return [{ ...base, id: "parts", kind: "parts", group: "notDrawn", ...texts, actions }];
  }
  // Reached only when no part is missing, so a rig is never reported as unfinished and out of date
  // together.
  if (!rigOutdated(object)) return [];
  const keep = keepRigEdit(object);
  const actions = [...cut("Redraw parts"), ...(keep ? [keepAsIs([keep])] : [])];
  const message = "The concept changed after the parts were cut from it.";
  return [{ ...base, id: "rig", kind: "rig", group: "outdated", short: "Rig out of date", message, actions }];
}

function frameItems(design: Design, object: BoardNode, { busy, model }: AttentionInput): AttentionItem[] {
  const { id, image, animations } = object;
  if (!image || animations.length === 0 || formatOf(object) !== "sprite") return [];
  const jobs = [...(busy ?? [])];
  // Each animation is checked on its own: one whose frames are being made drops out of both lists
  // below while the others stay.
  const idle = animations.filter((animation) => !jobs.some((key) => isAnimationJob(id, animation.id, key)));
  // Membership goes by identity, so the outdated ones must be the very objects in `animations`,
  // not copies.
  const old = new Set(outdatedAnimations(object, facingsOf(design, object)));
  const outdated = idle.filter((animation) => old.has(animation));
  const undrawn = idle.filter((animation) => missingFacings(design, object, animation).length > 0);
  const uncut = cuttable(design, object);
  const base = { stage: "animations", severity: "warning" } as const;
  const items: AttentionItem[] = [];
  if (outdated.length > 0) {
    const ids = outdated.map((animation) => animation.id);
    const redraw = paid(design, `Redraw ${ids.length}`, { kind: "frames", id, animations: ids }, model, uncut);
    items.push({
      ...base,
      id: "frames",
      kind: "frames",
      group: "outdated",
      short: `${counted(ids.length, "state")} out of date`,
      message: `${listed(outdated.map(({ name }) => name))} ${ids.length === 1 ? "was" : "were"} drawn from an earlier concept.`,
      actions: [...cutActions(design, object, redraw, model), keepAsIs(keepFramesEdits(object, ids))],
    });
  }
  if (undrawn.length > 0) {
    const ids = undrawn.map((animation) => animation.id);
    // Unlike the redraw above, this job carries `missingOnly`, so facings that already have frames
    // aren't asked for again.
    const job: EstimateJob = { kind: "frames", id, animations: ids, missingOnly: true };
    items.push({
      ...base,
      id: "framesNotDrawn",
      kind: "framesNotDrawn",
      group: "notDrawn",
      short: `${counted(ids.length, "state")} not drawn`,
      message: `${listed(undrawn.map(({ name }) => name))} ${ids.length === 1 ? "has" : "have"} no frames yet.`,
      actions: cutActions(design, object, paid(design, `Animate ${ids.length}`, job, model, uncut), model),
    });
  }
  return items;
}

function stateItems(design: Design, object: BoardNode): AttentionItem[] {
  const rigged = isRigged(design, object);
  // The id and label keep the raw name, while the short text is made readable: `open_door` becomes
  // "Needs an open door state". A rigged object is sent to the stage, others get the state by a
  // free edit.
  return neededStates(design, object).map(({ name, why }) => {
    // Other states fall back on idle, which idle itself can't do.
    const instead = name === "idle" ? "it shows its first state" : "it stands idle instead";
    const label = `Add ${name}`;
    return {
      id: `state:${name}`,
      kind: "state",
      group: "needsData",
      stage: "animations",
      short: `Needs ${/^[aeiou]/.test(name) ? "an" : "a"} ${name.replaceAll("_", " ")} state`,
      message: `The game plays ${name} when ${why}; without it, ${instead}.`,
      severity: "warning",
      actions: [rigged ? { label, open: "animations" } : { label, edits: [addStateEdit(object, name)] }],
    };
  });
}

/** For somebody whom no Story character stands behind: the character that waits for them, if there is one. */
export function unknownToStory(design: Design, object: BoardNode): { waiting: Character | undefined } | undefined {
  // Undefined means that nothing is wanting. An object whose `waiting` is undefined means that the
  // Story lacks this character and nobody waits for them, so callers must test the result itself
  // and not just `waiting`.
  if (objectRole(design, object) !== "character" || characterOf(design, object.id)) return undefined;
  const { from } = object;
  const origin = from?.kind === "character" ? byKey(design.characters).get(from.key) : undefined;
  if (origin && byId(design.board).has(origin.object)) return undefined; // another view of somebody who is in the game
  return { waiting: waitingCharacter(design, object) };
}

function storyItems(design: Design, object: BoardNode): AttentionItem[] {
  const unknown = unknownToStory(design, object);
  if (!unknown) return [];
  const isView = thingName(object.name, design.board) !== object.name;
  // A new character is made only for somebody with no waiting entry whose name isn't that of a
  // view. For "Bo (side view)" a new one would double Bo, so the view is joined to the Story
  // instead.
  const plan = unknown.waiting || isView ? done(storyEdits(design, object)) : newCharacterEdits(design, object);
  return [
    {
      id: "data:character",
      kind: "data",
      group: "needsData",
      stage: "brief",
      short: "Not in the Story",
      message: "No Story character plays it: pick one on its Brief, or make one.",
      severity: "warning",
      actions: [{ label: "Make a story character", edits: plan.ok ? plan.edits : [] }],
    },
  ];
}
