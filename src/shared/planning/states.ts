/** The animations that the game plays for an object, and those of them that it lacks. */
import { isRigged } from "../brief/animation-methods.ts";
import { norm } from "../brief/story-links.ts";
import type { Design } from "../design/design.ts";
import { keptUnder } from "../design/lookup.ts";
import { formatOf } from "../design/node-facts.ts";
import type { BoardNode } from "../design/records/node.ts";
import type { AbilityKind } from "../design/records/scale-contract.ts";
import { presetAnimationEdit } from "../edits/animations.ts";
import type { Edit } from "../edits/edit.ts";
import { ANIMATION_PRESETS } from "../moves/presets.ts";
import { RIG_FALLBACKS } from "../rig/channels.ts";
import { withRoleClips } from "../rig/role-clips.ts";
import { displayHeight } from "../scale/sizes.ts";
import { objectRole } from "./roles.ts";

export type WantedState = {
  name: string;
  /** What the game plays it for. */
  why: string;
  /** Whether the object is expected to have it. The others only say what the game could play. */
  must: boolean;
  /** Only an animation of that very name will do. */
  own?: true;
};

const ABILITY_STATES: Readonly<Partial<Record<AbilityKind, string>>> = {
  dash: "dash",
  roll: "roll",
  wall_jump: "wall_slide",
  wall_cling: "wall_cling",
  glide: "glide",
  swim: "swim",
  ledge_grab: "ledge",
  slam: "attack_down",
};

const FIGHTING = /\b(?:attacks?|melee|fights?|combat|punch(?:es)?|sword|swing|strike)\b/i;

/** Whether the player strikes: there is something to swing, or a mechanic speaks of it. */
export const fights = keptUnder(
  ({ board, mechanics }: Design) =>
    board.some(({ held }) => held === "swing" || held === "thrust") ||
    mechanics.some(({ name, description }) => FIGHTING.test(`${name} ${description}`)),
);

function wantedStates(design: Design, object: BoardNode): WantedState[] {
  const states = new Map<string, WantedState>();
  const want = (name: string, why: string, must = false, own = false) => {
    const held = states.get(name);
    if (!held) states.set(name, { name, why, must, ...(own && { own }) });
    else if (must && !held.must) states.set(name, { ...held, why, must });
  };
  const role = objectRole(design, object);
  want("idle", "it stands still", role !== "item" && role !== "scenery"); // a thing that stands still is its picture
  switch (role) {
    case "player": {
      const { camera, scale } = design.style;
      const { mode, abilities } = scale.movement;
      // Who moves freely may fly, sail or swim: nothing there pulls down, and nobody has to walk.
      const moves = mode ?? (camera === "top-down" || camera === "isometric" ? "topdown" : "platformer");
      if (moves === "topdown") want("walk", "the player walks", true);
      if (moves === "platformer") {
        want("run", "the player runs", true, true);
        want("jump", "the player jumps", true);
        want("fall", "the player falls", true, true);
        want("land", "the player lands", true, true);
      }
      for (const { kind, name, key } of abilities) {
        const state = ABILITY_STATES[kind];
        if (state) want(state, `the player uses the ${name || key.replaceAll("_", " ")} ability`);
      }
      if (fights(design)) want("attack", "the player attacks", true);
      want("hurt", "it gets hit", moves === "platformer");
      want("death", "it dies", moves === "platformer");
      break;
    }
    case "creature":
      want("walk", "it moves");
      want("attack", "it attacks");
      want("hurt", "it gets hit");
      want("death", "it dies");
      break;
    case "character":
      want("talk", "it talks");
      break;
    case "item":
    case "scenery":
      break;
  }
  return [...states.values()];
}

/** The states that an object has, drawn or not. */
function stateNames(design: Design, object: BoardNode): string[] {
  const states = isRigged(design, object) ? (object.rig?.anims ?? []) : object.animations;
  return states.map(({ name }) => name);
}

/** Whether an object without any animation needs some. */
function mustAnimate(design: Design, object: BoardNode): boolean {
  return formatOf(object) === "sprite" && design.style.camera !== undefined && objectRole(design, object) === "player";
}

/** Whether one of the states is played for a name. Names are one in any letter case, as they are for whoever adds them. */
function covers(names: readonly string[], name: string, own?: boolean): boolean {
  const there = new Set(names.map(norm));
  if (there.has(name)) return true;
  const instead = own ? [] : (RIG_FALLBACKS[name] ?? []);
  return instead.some((other) => other !== "idle" && there.has(other));
}

/** What the game will play and the object lacks. */
export function neededStates(design: Design, object: BoardNode): WantedState[] {
  if (formatOf(object) !== "sprite") return []; // nothing else is animated
  if (isRigged(design, object)) {
    if (!object.rig?.parts.some(({ image }) => image)) return [];
  } else if (object.animations.length === 0 && !mustAnimate(design, object)) return [];
  const names = stateNames(design, object);
  return wantedStates(design, object).filter(({ name, must, own }) => must && !covers(names, name, own));
}

/** Adds an animation of a name, from its preset when there is one. */
export function addStateEdit(object: BoardNode, name: string): Edit {
  const preset = ANIMATION_PRESETS.find((one) => one.name === name);
  return presetAnimationEdit(object, preset ?? { name, frames: 4, fps: 8, loop: false, description: "" });
}

/** The standard moves that a rig lacks and its parts can make. */
export function missingMoves(design: Design, object: BoardNode): { names: string[]; edit: Edit } | undefined {
  const { id, rig } = object;
  if (!rig || rig.parts.length === 0) return undefined;
  const full = withRoleClips(rig, rig.height ?? displayHeight(design.style, object));
  const names = full.anims.slice(rig.anims.length).map(({ name }) => name);
  return names.length > 0 ? { names, edit: { type: "rig.set", nodeId: id, rig: full } } : undefined;
}
