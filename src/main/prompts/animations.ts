/** The requests for drawn animations: a strip of frames in one picture, or one frame at a time. */
import type { Design } from "../../shared/design/design.ts";
import { emptyHandedIn, FACING_PROMPT, isPersonlike } from "../../shared/design/node-facts.ts";
import type { Animation } from "../../shared/design/records/animation.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Facing } from "../../shared/design/records/primitives.ts";
import { SPRITE_STYLES } from "../../shared/look/styles.ts";
import {
  ANIMATION_PRESETS,
  type AnimationPreset,
  animationStrips,
  facingFromName,
  presetFor,
} from "../../shared/moves/presets.ts";
import { jumpNamed, movesNamed } from "../../shared/moves/which-move.ts";
import { EMPTY_HANDS, HAND_MARKER } from "./hands.ts";
import { facingOf, isActor } from "./objects.ts";
import { BUT_ITS_OWN, cutOutNote, keyBackground, looksOf, promptOf, SHEET_IS_EXTRA } from "./words.ts";

/** Where on a three-view sheet a facing is drawn. */
const VIEW_NAME: Readonly<Record<Facing, string>> = {
  down: "the front view (left)",
  side: "the side view (middle)",
  up: "the back view (right)",
};

const ORDINAL = ["first", "second", "third", "fourth"];

type AnimationWords = {
  /** What is animated, in a word. */
  subject: string;
  /** It is drawn empty-handed. */
  empty: boolean;
  /** What happens in the animation. */
  what: string;
  /** The art style's name. */
  styled: string;
  direction: string;
  /** The picture that it is drawn after. */
  source: string;
};

function animationWords(design: Design, object: BoardNode, animation: Animation, facing?: Facing): AnimationWords {
  const { preset } = design.style;
  const subject = object.kind === "effect" ? "effect" : isActor(object) ? "character" : "object";
  const empty = emptyHandedIn(design, object);
  return {
    subject,
    empty,
    what: whatHappens(object, animation, empty),
    styled: preset ? SPRITE_STYLES[preset].label.toLowerCase() : "the reference's",
    direction: facing
      ? `${FACING_PROMPT[facing]}, drawn from ${VIEW_NAME[facing]} of the character sheet`
      : facingFromName(animation.name) || facingOf(design, object) || "facing the same way as in the reference",
    source: facing
      ? `the character in the attached character sheet (${object.name})`
      : `the ${subject} in the reference image (${object.name})`,
  };
}

const IN_THE_AIR = /\b(?:flying|hover(?:s|ing)?|float(?:s|ing))\b/i;
const FLYER = /\b(?:fly|flies|drift\w*|bats?|birds?|wasps?|bees?|moths?|ghosts?)\b(?!-)/i;

/**
 * Whether a figure is in the air when it does nothing. Its moves are worded after that, so it isn't guessed from what else
 * its description names: frogs catch flies, and goblins swing bats.
 */
export function flies(object: BoardNode): boolean {
  const { kind, name, rig, animations } = object;
  if (!isActor(object)) return false;
  if (rig) return rig.plan === "flyer";
  if (IN_THE_AIR.test(name)) return true;
  if (kind !== "creature") return false;
  const moves = new Set(animations.flatMap((animation) => movesNamed(animation.name).all));
  const onlyFlies = (moves.has("fly") || moves.has("hover")) && !moves.has("walk") && !moves.has("run");
  return FLYER.test(name) || IN_THE_AIR.test(looksOf(object)) || onlyFlies;
}

/** Fish, snakes and slimes have no legs to walk on. */
export const IN_ITS_OWN_WAY = "A body that is built differently makes the move in its own way.";

/** Presets tell what a body with arms and legs does. A torch has nothing to do with them, and a slime not much. */
function whatHappens(object: BoardNode, animation: Animation, empty: boolean): string {
  const { name, description } = animation;
  const own = ownWords(animation);
  if (own) return own;
  const preset = isActor(object) && (presetOfText(description) ?? presetFor(name));
  if (!preset) return name;
  if (flies(object) && ["idle", "walk", "run"].includes(preset.name)) {
    return `${preset.name === "idle" ? "Hovering on the spot" : "Flying forward"}, its wings or body beating in a steady rhythm.`;
  }
  const poses = (empty && preset.bodyOnly) || preset.description;
  const told = animation.frames === preset.frames ? poses : unnumbered(poses);
  return isActor(object) && !isPersonlike(object) ? `${told} ${IN_ITS_OWN_WAY}` : told;
}

/** The numbers count the preset's own frames. */
function unnumbered(poses: string): string {
  return poses.replace(/\b\d+: (\w)/g, (_, first: string) => first.toUpperCase());
}

/**
 * What the user or the AI says of an animation. A preset's text is often stored with it instead: numbered poses for
 * whoever draws frames, which a film has no use for.
 */
export function ownWords({ description }: Pick<Animation, "description">): string {
  return presetOfText(description) ? "" : description.trim();
}

function presetOfText(text: string): AnimationPreset | undefined {
  const told = text.trim();
  return ANIMATION_PRESETS.find((preset) => preset.description === told || preset.bodyOnly === told);
}

type Attached = {
  /** The colour of the hand marker that the object was drawn with. */
  marker?: string;
  /** The object's concept sheet is the last picture. */
  sheet?: boolean;
};

/** Of a sign that is animated, the picture shows the words. */
function backgroundOf(object: BoardNode): string {
  return keyBackground(object).replace(BUT_ITS_OWN, "except for words that the reference shows on it");
}

/** The strip that is drawn: its place, its first frame, and one past its last. */
type Strip = { index: number; from: number; to: number };

export function animationPrompt(
  design: Design,
  object: BoardNode,
  animation: Animation,
  facing: Facing | undefined,
  { strip, ...attached }: Attached & { strip?: Strip },
): string {
  const words = animationWords(design, object, animation, facing);
  const { frames, name } = animation;
  const [first, second] = animationStrips(frames);
  const part = second && first ? (strip ?? { index: 0, ...first }) : undefined;
  const count = part ? part.to - part.from : frames;
  return promptOf([
    `A sprite sheet of one 2D game animation: exactly ${count} frames of ${words.source}, animation "${name}", ${words.direction}.${part ? stripNote(part, frames) : ""} ${words.what}`,
    `Layout: the ${count} frames side by side in one horizontal row, in order from left to right, evenly spaced with clear empty space between them. Every frame at the same scale, the whole ${words.subject} visible in each${footing(object, name, "feet on the same ground line (at the same height if it flies or swims)", "at the same height")}.`,
    ...closing(design, words, attached),
    `${backgroundOf(object)} No motion trails joining frames, no frame borders, no numbers but its own.`,
  ]);
}

function stripNote({ index, from, to }: Strip, frames: number): string {
  const these = ` These are frames ${from + 1} to ${to} of a ${frames}-frame animation`;
  return index === 0
    ? `${these}: draw only those ${to - from}; the rest are drawn separately.`
    : `${these}. The second attached image is frame ${from}, the last frame of the part already drawn: continue the motion from it, so frame ${from + 1} follows it directly, at exactly its size and ground line.`;
}

/** Only who stands has feet on the ground; the game itself lifts a jumper. */
function footing(object: BoardNode, animation: string, standing: string, other: string): string {
  if (object.kind === "effect") return "";
  const part = jumpNamed(animation);
  const stands = isActor(object) && part !== "rise" && part !== "descent";
  return stands ? `, ${standing}` : other && `, ${other}`;
}

function closing(design: Design, words: AnimationWords, { marker, sheet }: Attached) {
  return [
    `Keep it identical to the reference: the same design, proportions, colours, outline, shading and ${words.styled} art style.`,
    sheet ? SHEET_IS_EXTRA : "",
    words.empty ? EMPTY_HANDS : "",
    words.empty && marker ? HAND_MARKER(marker) : "",
    cutOutNote(design),
  ];
}

type FrameAttached = Attached & {
  /** The frame, from 0. */
  index: number;
  /** A sketch of the pose goes along, and the frame before. */
  pose?: boolean;
  previous?: boolean;
};

export function animationFramePrompt(
  design: Design,
  object: BoardNode,
  animation: Animation,
  facing: Facing | undefined,
  { index, pose, previous, ...attached }: FrameAttached,
): string {
  const words = animationWords(design, object, animation, facing);
  const { frames, loop, name } = animation;
  const pictures = [`attached image is ${words.source}: draw exactly that ${words.subject}.`];
  if (pose) {
    pictures.push(
      "attached image is a rough sketch of this frame's pose: copy its pose (the body, the limbs, where it is in the motion), not its drawing.",
    );
  }
  if (previous) {
    pictures.push(
      `attached image is frame ${index} of the animation, the one just before: carry the motion on from it by one step, and keep everything else the same as it (size, proportions, colours, details).`,
    );
  }
  const back =
    loop && index === frames - 1 ? " It's the last frame of a loop: it leads straight back into frame 1." : "";
  return promptOf([
    `One frame of a 2D game animation: frame ${index + 1} of ${frames} of ${words.source}, animation "${name}", ${words.direction}.${back} The whole animation: ${words.what}`,
    pictures.map((picture, at) => `The ${ORDINAL[at]} ${picture}`).join(" "),
    `Exactly one ${words.subject}, the whole of it visible, centred${footing(object, name, "feet on the ground line unless it flies or swims", "")}, at the same scale as the reference.`,
    ...closing(design, words, attached),
    `${backgroundOf(object)} No motion trails, no frame borders, no numbers but its own.`,
  ]);
}
