/** The requests for filmed animations: a clip that starts from the object's picture and is cut into frames. */
import { isPersonlike } from "../../shared/design/node-facts.ts";
import type { Animation } from "../../shared/design/records/animation.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Facing } from "../../shared/design/records/primitives.ts";
import { moveFor } from "../../shared/moves/library.ts";
import { presetFor } from "../../shared/moves/presets.ts";
import { factsOf, movesNamed, movesTold, type Move as NamedMove } from "../../shared/moves/which-move.ts";
import { partOfJump } from "../../shared/planning/estimate.ts";
import { capital } from "../../shared/words.ts";
import { flies, IN_ITS_OWN_WAY, ownWords } from "./animations.ts";
import { EMPTY_HANDS } from "./hands.ts";
import { isActor } from "./objects.ts";
import { lineOf, looksOf, withoutStop } from "./words.ts";

/** Whether a clip loops, comes back to its first pose, or ends in another one. */
export type ClipKind = "loop" | "return" | "through";

type Move = Pick<Animation, "name" | "description" | "loop">;

const ARM_WORDS = /\b(?:arms?|hands?|elbows?|fists?)\b/i;
const ROLL_TRAVEL =
  /\b(?:along|across|over|on) the (?:ground|floor)\b|\brolls? (?:forward|ahead|along|across|away|over)\b/i;

/** The name decides. Descriptions speak of much else: a death begins with a hard hit. */
export function clipKindOf({ loop, name, description }: Move): ClipKind {
  if (loop) return "loop";
  const named = movesNamed(name).all;
  const comesBack = (moves: readonly NamedMove[]) => moves.some((move) => factsOf(move).ends === "back");
  if (named.includes("death")) return "through";
  if (comesBack(named)) return "return";
  if (named.some((move) => factsOf(move).ends === "away")) return "through";
  return comesBack(movesTold(description)) ? "return" : "through";
}

/** Whether a new animation repeats when nobody has said so: an attack or an explosion that looped would never end. */
export function loopsUnasked(animation: Pick<Animation, "name" | "move">): boolean {
  const { move, all } = movesNamed(animation.name);
  if (!animation.move && (move === "burn" || /loop/i.test(animation.name))) return true;
  const known = presetFor(animation.name) ?? moveFor(animation);
  return known?.loop ?? !all.some((one) => factsOf(one).ends);
}

export function clipSeconds(model: string, kind: ClipKind): number {
  return model.startsWith("kwaivgi/") && kind !== "loop" ? 3 : 4;
}

const SPRINGS = "it crouches a little and springs up into the air";
const FLIES = "it flies on the spot, wings or body beating in a steady rhythm";

/** What a body does whose animation is called just that. Whatever else a name says, the model is told the name. */
const ACTIONS: Partial<Record<NamedMove, string>> = {
  hurt: "it flinches, jerking backward with its head pulled in",
  death: "it staggers back, its knees give way, it collapses to the ground and lies still",
  attack: "it attacks with a short wind-up, then one fast strike forward",
  cast: "it draws back, then thrusts its hand forward to cast a spell",
  guard: "it raises its guard and braces, feet planted",
  run: "it runs, leaning forward, with long quick strides and pumping arms",
  walk: "it walks at an easy, steady pace",
  jump: SPRINGS,
  fall: SPRINGS,
  land: SPRINGS,
  drop: SPRINGS,
  fly: FLIES,
  hover: FLIES,
  roll: "it ducks down and tucks itself in",
  dodge: "it ducks down and tucks itself in",
};

const SEEN: Readonly<Record<Facing, string>> = {
  down: "seen from the front, facing the camera",
  side: "seen from the side, in profile",
  up: "seen from behind, with its back to the camera",
};

const STRIKE_TOWARD: Readonly<Record<Facing, string>> = {
  down: "toward the camera",
  side: "forward, the way it faces",
  up: "away from the camera",
};

const LOOK_END =
  "Static locked-off camera: no zoom, no pan, no cut. The background stays one perfectly flat plain white colour the whole time: no shadows on it, no lighting changes, no particles, no floor.";
const NOTHING_NEW =
  "Nothing appears that isn't in the picture: no new weapons, no flashes, no sparks, no glow, no colour changes.";

type ClipOptions = {
  /** The picture shows it with empty hands, whatever its description has in them. */
  empty?: boolean;
  /** The hand marker's colour, when the marker stays in the picture. */
  marker?: string;
  /** The way a single figure faces, for objects drawn in several facings. */
  facing?: Facing;
  /** What the first frame shows around the figure: a pale one would be lost on white. */
  backdrop?: "white" | "magenta";
};

export function videoAnimationPrompt(object: BoardNode, animation: Move, options: ClipOptions = {}): string {
  const kind = clipKindOf(animation);
  const { facing, marker, empty = false } = options;
  const hands = empty ? EMPTY_HANDS : "";
  const end = LOOK_END.replace("plain white", `plain ${options.backdrop ?? "white"}`);

  const seen = facing ? `, ${SEEN[facing]}` : "";
  return lineOf([
    `${sentence(figureWords(object, empty))}${seen}.`,
    bodyOf(object, animation, kind, facing),
    isActor(object) && !isPersonlike(object) && !ownWords(animation) && movesNamed(animation.name).move !== "idle"
      ? IN_ITS_OWN_WAY
      : "",
    hands,
    marker ? "A small bright square on its front hand moves with the hand." : "",
    ...styleOf(object, end),
  ]);
}

/** A coin may turn, and a torch glow. Of an effect all is light and particles. */
function styleOf(object: BoardNode, end: string): string[] {
  const look = "Flat 2D sprite animation in the picture's own style, with the same colours, outlines and pixels.";
  if (object.kind === "effect") return [look, end.replace(", no particles", "")];
  if (!isActor(object)) return [look, end, "Nothing appears that isn't in the picture."];
  const facing =
    "It keeps facing the way it faces in the picture the whole time, never turning toward or away from the camera.";
  return [look, facing, end, NOTHING_NEW];
}

function sentence(text: string): string {
  return capital(withoutStop(text));
}

function kindWord(object: BoardNode, other: string): string {
  return isActor(object) ? object.kind : other;
}

/** The figure in a few words: what its looks say first. */
function figureWords(object: BoardNode, empty: boolean): string {
  const looks = looksOf({ ...object, name: "" }).replace(/\s*\([^)]*\)/g, "");
  const first = looks.split(/[;:.,、。，；：]/, 1)[0]?.trim() ?? "";
  return first && first.length <= 90 && !empty
    ? `${object.name}, ${first.charAt(0).toLowerCase()}${first.slice(1)}`
    : `${object.name}, the ${kindWord(object, "object")} in the picture`;
}

function bodyOf(object: BoardNode, animation: Move, kind: ClipKind, facing?: Facing): string {
  const { move, all, isPlain } = movesNamed(animation.name);
  const walks = isActor(object) && !flies(object);
  const idles = walks && kind === "loop" && move === "idle" && isPlain;
  const getsAlong = walks && kind === "loop" && all.some((one) => factsOf(one).stride);
  const strides = getsAlong && (facing === "down" || facing === "up");
  const rolls = isActor(object) && kind !== "loop" && move === "roll" && isPlain;

  const unwanted = strides ? ARM_WORDS : rolls ? ROLL_TRAVEL : undefined;
  const clauses = ownWords(animation)
    .split(/, */)
    .filter((clause) => !unwanted?.test(clause));
  const said = sentence(clauses.join(", ")) || sentence(plainAction(object, animation, idles));

  // Things fall and land as they are described; only a body jumps.
  if (kind !== "loop" && partOfJump(object, animation)) {
    return `${said}: it jumps straight up and lands back on the same spot, its knees bending to take the landing, then stands.`;
  }
  if (idles) {
    const rest = isPersonlike(object)
      ? "Only its shoulders rise and fall gently, and it stays standing in place."
      : "Only its body rises and falls gently, and it stays in place.";
    return `${said}. ${rest}`;
  }
  if (kind === "loop") {
    const place = getsAlong ? "in place as if on a treadmill" : "in place";
    return `${said}, ${place}, at one steady pace the whole time, staying in the middle of the picture.${strides ? " Its arms hang down at its sides." : ""}`;
  }
  if (kind === "return") {
    const moves =
      isActor(object) && all.some((one) => factsOf(one).strikes)
        ? `It strikes ${STRIKE_TOWARD[facing ?? "side"]},`
        : "It moves";
    return `${said}. ${moves} quickly, once, then holds that pose.`;
  }
  return rolls
    ? `${said}. It curls into a round ball that spins on the spot, then uncurls and stands up again, the same as at the start.`
    : `${said}, once, and ends in its final pose.`;
}

function plainAction(object: BoardNode, { name, loop }: Move, idles: boolean): string {
  // Of a creature that isn't like a person, nobody knows: it may be a fish or a slime.
  if (idles) return isPersonlike(object) ? "it stands and breathes slowly" : "it rests and breathes slowly";
  const own = `it does its ${name.replace(/[_-]+/g, " ").trim()} move`;
  const { move, all, isPlain } = movesNamed(name);
  if (!isActor(object) || !move) return own;
  if (flies(object)) {
    if (move === "death" && isPlain) return "it goes limp, drops to the ground and lies still";
    if (loop && (move === "idle" || all.some((one) => factsOf(one).stride))) return FLIES;
  }
  return (isPlain && ACTIONS[move]) || own;
}
