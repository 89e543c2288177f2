/** Wordings that an animation model gets wrong, each with what to write instead. */
import type { Animation } from "../design/records/animation.ts";
import { MOTION_LIBRARY, ownMoveInfo } from "../moves/library.ts";
import { ANIMATION_PRESETS } from "../moves/presets.ts";

/**
 * Decides which rules apply. "other" gets only the rules that name no kinds.
 */
type Kind = "idle" | "cycle" | "move" | "other";
/**
 * Without kinds a rule holds for every animation. The message is put straight after the quoted
 * phrase, so it begins with a space or a colon; with an example it ends in "e.g.", and the example
 * closes the sentence.
 */
type Rule = { kinds?: readonly Kind[]; words: RegExp; message: string; example?: string };

const MOST_WORDS = 35;

/**
 * These three are found anywhere in a name and in any case, so "Restless" counts as an idle
 * through "rest".
 */
const IDLE = /idle|stand|breath|wait|rest/i;
const CYCLE = /walk|run|jog|sprint|dash|patrol|wander|march|fly|hover|flap|swim|crawl|drive|ride/i;
const MOVE =
  /attack|hit|hurt|strike|slash|cast|shoot|fire|block|parry|punch|kick|bite|throw|thrust|stab|swing|flinch|recoil|stagger|dodge|taunt|roar|use/i;

/** Any of these words or phrases, whole, in any case. `bob\w*` stands for every word that begins so. */
function said(...phrases: readonly string[]): RegExp {
  // The group makes both word boundaries hold for every phrase, not just the first and last. The
  // phrases are parts of an expression and aren't escaped. The g flag is required by matchAll,
  // which throws without it.
  return new RegExp(`\\b(?:${phrases.join("|")})\\b`, "gi");
}

const OWN = "(?:his|her|its|their)";
/**
 * This list and the next have no group of their own, so they must be wrapped where they are used,
 * or their bars would split the whole expression.
 */
const HIT =
  "hits?|blows?|shots?|strikes?|impacts?|attacks?|bullets?|bolts?|blasts?|punch|punches|lasers?|projectiles?|gunfire";
const OF_WHOM = "an?|the enemy's|the|its|their|incoming|enemy's|enemy";

/**
 * The order here is the order in which problems are listed. Each rule gives one problem at most,
 * however many of its phrases a text has.
 */
const RULES: readonly Rule[] = [
  {
    kinds: ["idle"],
    words: said(
      "(?:bounc|hop|jump|leap|spring|skip|bob|tiptoe|stomp|march|walk)\\w*",
      "paces?|pacing|steps?|stepping",
      `on ${OWN} (?:heels|toes)`,
      `tap\\w* (?:(?:his|her|its|their|a) )?(?:foot|feet|toes?)`,
    ),
    message:
      " makes it lift its feet, but an idle keeps them planted. Say a small upper-body or hand movement instead, e.g.",
    example: "breathes slowly, spinning the key ring on one finger",
  },
  {
    kinds: ["idle"],
    words: said(
      "(?:danc|sway|lean|crouch|bend|kneel|squat|stretch|twirl)\\w*",
      "bows?|bowing|sits?|sitting",
      "(?:rocks?|rocking) (?:back|forward|on|from|side)\\w*",
      "turn\\w* (?:around|away|back)",
      "spin\\w* around",
    ),
    message: " moves its whole body, but an idle keeps its shape and keeps facing the same way.",
  },
  {
    kinds: ["idle"],
    words: said("(?:laugh|yawn|talk|shout|speak|wink|sneez|cough|chew)\\w*", "sings?|singing"),
    message: " changes its face, but an idle's face stays as it's drawn.",
  },
  {
    kinds: ["cycle"],
    words: said("(?:bounc|hop|jump|leap|skip)\\w*", "springs?|springy|springing"),
    message: " makes a cycle hop. Say a steady, grounded stride instead, e.g.",
    example: "walks briskly on the spot, arms swinging",
  },
  {
    kinds: ["cycle"],
    words: said(
      "(?:walks?|runs?|moves?|heads?|goes|travels?|drives?|flies) (?:across|away|off|into|toward\\w*)",
      "offscreen|off-screen|off screen|into the distance",
      "stops?|pauses?|halts?",
      "slows? down|speeds? up",
      "turn\\w* (?:around|away|back)",
    ),
    message: ": a cycle stays on the spot at one steady pace, facing the same way.",
  },
  {
    kinds: ["move"],
    words: said("then\\b[^.]*\\bthen", "twice|again|repeatedly|combo|flurry|three times|series of"),
    message: " asks for several moves. It's one quick move that comes back to the start pose.",
  },
  {
    words: said(
      `(?:from|by|after|when|as)\\s+(?:being\\s+)?(?:(?:${OF_WHOM})\\s+)?(?:[a-z-]+\\s+)?(?:${HIT})`,
      "(?:is|gets|being)\\s+(?:struck|hit|shot)",
    ),
    message:
      ": a hit, shot or blast isn't part of the animation (the game draws it), and the animator draws one if it's named. Say only how its body moves, e.g.",
    example: "its upper body snaps back and its head jerks, then it rights itself",
  },
  {
    words: said(
      "camera",
      "zoom\\w*",
      "pans?|panning",
      "closeup|close-up|cuts? to",
      "slowmotion|slow-motion|slow motion",
    ),
    message: ": the camera never moves (the animation becomes sprite frames).",
  },
  {
    words: said(
      "(?:glow|spark|flash)\\w*",
      "smoke|dust|particles?|explosions?|lightning|flames?|fireballs?|aura|beams?|shadows?",
      "motion trails?|speed lines",
    ),
    message: ": effects aren't drawn into an animation (the game adds them). Describe only how the body moves.",
  },
  {
    words: said(
      "another (?:character|person|man|woman|creature)",
      "someone|other people|a crowd|friends?",
      "the enemy|an enemy|enemies|opponents?|the player",
    ),
    message: ": the animation shows only this object, alone.",
  },
  {
    words: said(
      "pulls? out|takes? out|picks? up",
      "produces?|out of nowhere",
      "(?:vanish|disappear)\\w*",
      "changes? (?:into|color|colour)",
    ),
    message: ": nothing appears, vanishes or changes. It can only use what its sprite already shows.",
  },
];

/** At the end of what stands before a phrase: "never", "isn't", "with no", and one more word at most. */
const NEGATED = /(?:\b(?:never|not|no|nor|without)|n't)\s+(?:\w+\s+)?$/i;
/**
 * Characters looked at before a phrase. The negation, the word between and the spaces must fit:
 * "without " takes 8, which leaves 16 for the other word and its space.
 */
const NEGATION_REACH = 24;

/** What the studio itself writes into an animation; the user can't be told to mend it. */
const OWN_TEXTS: ReadonlySet<string | undefined> = new Set([
  ...ANIMATION_PRESETS.flatMap(({ description, bodyOnly }) => [description, bodyOnly ?? description]),
  ...MOTION_LIBRARY.moves.map(({ about }) => about),
]);

/**
 * Loop and move may be missing: an animation without loop counts as looping, one without a move as
 * having an empty one.
 */
type Described = Pick<Animation, "name" | "description"> & Partial<Pick<Animation, "loop" | "move">>;

/** Whether nobody has described an animation: it has no text, or one that came with its preset or its move. */
export function isUndescribed({ description, move = "" }: Pick<Animation, "description" | "move">): boolean {
  const text = description.trim();
  // The empty text is settled first, so a move without info, whose about is undefined, can't equal
  // what is left.
  return !text || OWN_TEXTS.has(text) || text === ownMoveInfo(move)?.about;
}

/** What is wrong with an animation's description, as sentences for its author. */
export function animationWordProblems(animation: Described): string[] {
  // Comes before the rules, so a studio text is passed over even if it has a phrase that they
  // name.
  if (isUndescribed(animation)) return [];
  const text = animation.description.trim();
  const kind = kindOf(animation);
  const problems = RULES.flatMap(({ kinds, words, message, example }) => {
    // Undefined both when the rule is for other kinds and when each of its phrases in the text is
    // negated; either way the rule adds nothing.
    const phrase = !kinds || kinds.includes(kind) ? firstSaid(words, text) : undefined;
    return phrase ? [`"${phrase}"${message}${example ? ` "${example}".` : ""}`] : [];
  });
  // The text is trimmed and not empty here, so the split gives no empty words at its ends and the
  // count is at least 1.
  const count = text.split(/\s+/).length;
  if (count > MOST_WORDS) problems.push(`Keep it to one short sentence of what the body does (it's ${count} words).`);
  return problems;
}

function kindOf({ name, loop = true }: Described): Kind {
  // The order settles names that fit several kinds: a looping "idle_walk" is an idle, a looping
  // "run_attack" a cycle. Without a loop neither is possible, so a "walk" that plays once is
  // "other".
  if (loop && IDLE.test(name)) return "idle";
  if (loop && CYCLE.test(name)) return "cycle";
  return MOVE.test(name) ? "move" : "other";
}

/** The first of the phrases in a text that isn't said not to be so. */
function firstSaid(words: RegExp, text: string): string | undefined {
  // Goes on past negated phrases: in "never hops, but jumps" the first is skipped and "jumps" is
  // given. matchAll works on a copy of the expression, so the shared rule keeps its search
  // position.
  for (const match of text.matchAll(words)) {
    // Without the floor of 0 a phrase near the start would give a negative index, which slice
    // counts from the end. At index 6 of a 30-character text that is 12, past the phrase, so its
    // negation would be lost.
    const before = text.slice(Math.max(0, match.index - NEGATION_REACH), match.index);
    if (!NEGATED.test(before)) return match[0];
  }
  return undefined;
}
