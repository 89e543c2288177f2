import { type LibraryMove, motionMove } from "./library.ts";
import type { MotionMove } from "./names.ts";

/** One of the words as a whole word, in any letter case, also with s, es, ed or ing after it. */
function anyForm(words: string): RegExp {
  return new RegExp(`(?<![\\p{L}\\p{N}_])(?:${words})(?:s|es|ed|ing)?(?![\\p{L}\\p{N}_])`, "iu");
}

/** The words that lead to a move. The first rule that matches decides, so "hurt_run" is a way of being hurt. */
const FORMS: readonly { words: RegExp; move: MotionMove; nameOnly?: true }[] = [
  { words: anyForm("death|die|dies|dying|defeat|defeated|ko"), move: "death" },
  { words: anyForm("hurt|hit|damage|damaged|flinch|stagger|recoil"), move: "hurt" },
  { words: anyForm("roll|dodge|tumble|evade"), move: "roll" },
  { words: anyForm("land|landing"), move: "land" },
  { words: anyForm("fall|falling|airborne|in[_ ]air|midair"), move: "fall" },
  { words: anyForm("jump|leap|hop"), move: "jump" },
  { words: anyForm("cast|spell|magic"), move: "cast" },
  { words: anyForm("shoot|fire|gun|pistol|aim"), move: "shoot" },
  { words: anyForm("punch|jab"), move: "punch" },
  { words: anyForm("attack|strike|slash|swing|sword|stab|chop"), move: "slash" },
  { words: anyForm("block|guard|parry"), move: "guard" },
  { words: anyForm("sneak|creep"), move: "sneak" },
  { words: anyForm("crouch|duck"), move: "crouch" },
  { words: anyForm("sprint|run|dash"), move: "run" },
  { words: anyForm("jog|trot"), move: "jog" },
  { words: anyForm("walk|patrol|wander|stroll|march"), move: "walk" },
  { words: anyForm("push|shove"), move: "push" },
  { words: anyForm("swim"), move: "swim" },
  { words: anyForm("dance"), move: "dance" },
  { words: anyForm("talk|speak"), move: "talk" },
  { words: anyForm("pick|grab|collect|loot"), move: "pick_up" },
  { words: anyForm("interact|use|open|press"), move: "interact" },
  // A description that mentions standing or waiting ("stands still, waving") is mostly of something else.
  { words: anyForm("idle|stand|breath|wait|rest"), move: "idle", nameOnly: true },
];

/** The move that an animation follows: the one chosen for it, or else the one that its name or description says. */
export function moveFor(animation: { name: string; description?: string; move?: string }): LibraryMove | undefined {
  if (animation.move) return motionMove(animation.move);
  const name = animation.name.replace(/[_-]+/g, " ");
  const description = animation.description ?? "";
  const form =
    FORMS.find((rule) => rule.words.test(name)) ?? FORMS.find((rule) => !rule.nameOnly && rule.words.test(description));
  return form && motionMove(form.move);
}
