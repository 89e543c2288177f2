/**
 * Which moves a name or a description says. Whoever films, cuts, prices or words an animation asks here: it is money when a
 * "grunt" is filmed as a run.
 */
import type { MotionMove } from "../design/records/animation.ts";

type Facts = {
  /** The library's move that a person follows. */
  follows?: MotionMove;
  /** Played once, it comes back to its first pose, or ends in another one. */
  ends?: "back" | "away";
  strikes?: true;
  /** How many seconds a stride takes, of who gets along by it. */
  stride?: number;
  /** The part of a jump that it is. */
  jump?: "rise" | "descent" | "landing";
};

/** A stride of who runs. */
export const RUNNING_SECONDS = 0.6;

const MOVES = {
  hold_on: { ends: "away" },
  breathe_fire: { ends: "back", strikes: true },
  kick: { ends: "back", strikes: true },
  get_up: { ends: "away" },
  death: { follows: "death", ends: "away" },
  hurt: { follows: "hurt", ends: "back" },
  roll: { follows: "roll", ends: "away" },
  dodge: { follows: "roll", ends: "back" },
  land: { follows: "land", jump: "landing" },
  fall: { follows: "fall", jump: "descent" },
  jump: { follows: "jump", jump: "rise" },
  cast: { follows: "cast", ends: "back", strikes: true },
  shoot: { follows: "shoot", ends: "back", strikes: true },
  punch: { follows: "punch", ends: "back", strikes: true },
  attack: { follows: "slash", ends: "back", strikes: true },
  chop: { follows: "slash", ends: "back", strikes: true },
  guard: { follows: "guard", ends: "back" },
  sneak: { follows: "sneak", stride: 0.9 },
  crouch: { follows: "crouch" },
  run: { follows: "run", stride: RUNNING_SECONDS },
  jog: { follows: "jog", stride: 0.9 },
  walk: { follows: "walk", stride: 0.9 },
  march: { follows: "walk", stride: 0.9 },
  push: { follows: "push" },
  swim: { follows: "swim" },
  dance: { follows: "dance" },
  talk: { follows: "talk" },
  pick_up: { follows: "pick_up" },
  interact: { follows: "interact" },
  open: { follows: "interact", ends: "away" },
  drop: { jump: "descent", ends: "away" },
  smash: { ends: "back", strikes: true },
  roar: { ends: "back" },
  change: { ends: "away" },
  charge: { stride: RUNNING_SECONDS },
  crawl: { stride: 0.9 },
  burn: {},
  hover: {},
  fly: {},
  /** What the library has no move for: it comes back, goes on, or stays as it is, sitting or lying. */
  gesture: { ends: "back" },
  busy: {},
  rest: {},
  idle: { follows: "idle" },
} as const satisfies Record<string, Facts>;
export type Move = keyof typeof MOVES;

export function factsOf(move: Move): Facts {
  return MOVES[move];
}

/** Each word whole and in any letter case, also in the forms that a verb has: hops, hopped, hopping, dodging. */
function verbs(words: string): RegExp {
  const forms = words.split("|").map((word) => {
    const last = word.slice(-1);
    return last === "e" ? `${word.slice(0, -1)}(?:es?|ed|ing)` : `${word}(?:s|es|${last}?(?:ed|ing))?`;
  });
  return whole(forms.join("|"));
}

function whole(words: string): RegExp {
  return new RegExp(`(?<![\\p{L}\\p{N}_])(?:${words})(?![\\p{L}\\p{N}_])`, "giu");
}

/** What gathers power; who charges otherwise runs. */
const CHARGED = "beam|laser|cannon|gun|weapon|spell|magic|energy|power";

/** The first that is said decides: "hurt_run" is a way of being hurt. */
const WORDS: readonly [Move, RegExp][] = [
  // Together these words say something else than each by itself.
  ["gesture", whole("cast(?:s|ing)? (?:(?:the|an?|his|her|its|their) )?(?:fishing )?(?:line|rod|net|hook|lure)")],
  ["gesture", whole("(?:fish|fishing|line|net) cast(?:s|ing)?|air dash|jump scare")],
  ["gesture", whole("roll(?:s|ing)? (?:over|(?:(?:an?|the|his|her) )?(?:dice|die|eyes))|(?:dice|die) rolls?")],
  ["busy", whole("roll(?:s|ing)? (?:(?:an?|the) )?(?:dough|ball|barrel|boulder|log)|(?:bench|leg) press")],
  ["gesture", whole("str(?:ikes?|iking) (?:an? )?(?:\\w+ )?pose")],
  ["busy", whole("(?:push|press|pull|sit) ups|jump(?:s|ing)? (?:rope|jacks?)")],
  ["busy", whole(`charg(?:e|es|ing) (?:up|shot|${CHARGED})|(?:${CHARGED}) charg(?:e|ing)`)],
  ["burn", whole("(?:ship|engine|rocket|jet|booster) thrust|(?:thruster|engine|exhaust|jet) fire")],
  ["cast", whole("rais(?:es?|ing) (?:the )?(?:dead|undead|skeletons?|zombies?)")],
  ["hurt", whole("(?:guard|block) (?:break|broken)")],
  ["kick", whole("shoot(?:s|ing)? (?:(?:an?|the) )?(?:hoops?|baskets?|balls?|puck|goals?)")],
  ["shoot", whole("open(?:s|ing)? fire")],
  ["attack", whole("(?:sword|axe|pickaxe|hammer|club|staff) hits?")],
  ["chop", whole("us(?:es?|ing) (?:(?:an?|the) )?(?:axe|pickaxe|hammer|hoe|scythe|sickle)")],
  ["cast", whole("(?:magic|spell) attacks?|attacks? (?:magic|spell)")],
  ["shoot", whole("(?:ranged|bow|gun|pistol|rifle) (?:attack|shot)s?|attacks? (?:ranged|bow|gun|pistol|rifle)")],
  ["smash", whole("(?:hit(?:s|ting)?|grab(?:s|bing)?) (?:(?:an?|the) )?(?:enemy|opponent|target)")],
  ["jump", whole("(?:air|aerial)(?= (?:attack|strike|slash|punch|shot|shoot))")],
  ["smash", whole("hit(?:s|ting)? (?:(?:an?|the) )?(?:balls?|drums?|gong|anvil|nails?|bell)")],
  [
    "interact",
    whole(
      "pick(?:s|ing)? (?:(?:an?|the) )?locks?|lock ?pick(?:s|ing)?|push(?:es|ing)? (?:(?:an?|the) )?(?:button|switch|lever)",
    ),
  ],
  [
    "change",
    whole("put(?:s|ting)? away|open(?:s|ing)? (?:(?:an?|the|his|her|its) )?(?:arms|eyes|mouth|wings|umbrella)"),
  ],
  ["idle", whole("stand(?:s|ing)? guard")],
  [
    "hold_on",
    whole("ledge climb|climb ledge|(?:ledge|edge|wall) grab(?:s|bing)?|grab(?:s|bing)? (?:the )?(?:ledge|edge|wall)"),
  ],
  [
    "breathe_fire",
    whole("(?:fire|flame|ice|frost|poison|acid|lightning|dragon) breath(?:ing)?|breath attack|(?:breathe|spit)s? fire"),
  ],
  ["kick", verbs("kick|dropkick|bite|throw|headbutt")],
  [
    "get_up",
    whole(
      "(?:get|stand|wake)s? ?up|(?:sit|lie|kneel)s? ?down|falls? (?:down|asleep)|fall(?:ing)? (?:over|off|apart|asleep)|knock(?:ed)? ?(?:down|out)",
    ),
  ],
  ["rest", verbs("sit|kneel|lie|sleep")],
  ["rest", whole("lying|seated|dead")],
  ["busy", verbs("climb|hang|ride")],
  ["death", verbs("death|die|defeat|ko")],
  ["death", whole("dying")],
  ["hurt", verbs("hurt|damage|flinch|stagger|recoil|knockback")],
  ["hurt", whole("hits?|knock(?:s|ed)? back")],
  ["dodge", verbs("dodge|evade")],
  ["roll", verbs("roll|tumble|somersault")],
  ["land", verbs("land")],
  ["fall", verbs("fall|airborne|in[_ ]air|midair")],
  ["jump", verbs("jump|leap|hop")],
  ["cast", verbs("cast|spellcast|summon|conjure")],
  ["shoot", verbs("shoot|aim")],
  ["punch", verbs("punch|jab")],
  ["attack", verbs("attack|counterattack|strike|slash|swing")],
  ["chop", verbs("stab|backstab|chop|thrust")],
  ["sneak", verbs("sneak|creep|crouch walk|crouch run|crouch move|duck walk")],
  ["sneak", whole("crouch(?:ed|ing) walk(?:ing)?")],
  ["crouch", verbs("crouch|duck")],
  ["run", verbs("sprint|run|dash|gallop|rush")],
  ["jog", verbs("jog|trot")],
  ["walk", verbs("walk|patrol|wander|stroll")],
  ["march", verbs("march")],
  ["guard", verbs("block|guard|parry")],
  ["push", verbs("push|shove")],
  ["swim", verbs("swim")],
  ["dance", verbs("dance")],
  ["talk", verbs("talk|speak")],
  ["pick_up", verbs("pick|pickup|grab|collect|loot")],
  ["interact", verbs("interact|press")],
  ["open", verbs("open")],
  ["drop", verbs("drop|descend")],
  ["smash", verbs("lunge|smash|slam|stomp|pounce|swipe|claw|peck|spit|pound|bash|whip|sting")],
  ["smash", verbs("uppercut|tackle|combo")],
  ["smash", whole("hitting")],
  ["roar", verbs("roar|howl|growl|grunt|shout|scream|taunt")],
  ["change", verbs("close|shut|break|burst|explode|shatter|collapse|emerge|appear|vanish|transform|teleport|unfold")],
  [
    "change",
    verbs(
      "spawn|respawn|despawn|revive|disappear|fade|dissolve|hatch|crumble|bloom|grow|shrink|melt|draw|unsheathe|sheathe|holster|equip",
    ),
  ],
  ["change", whole("explosion|impact|splash|blast|muzzle flash")],
  ["gesture", verbs("reload|backflip|back flip|frontflip|front flip|cartwheel")],
  ["charge", verbs("charge")],
  ["crawl", verbs("crawl|skitter|scuttle")],
  ["hover", verbs("hover|float")],
  ["fly", verbs("fly|flap")],
  ["fly", whole("flies")],
  ["busy", verbs("hold|carry|lift|raise")],
];
/** Before "fire", these make it one that burns: what is done to it, where somebody is, and whose it is. */
const AT_FIRES =
  "(?:light|set|start|catch|mak|build|stok|feed|tend|fight|dous|extinguish)(?:e|s|es|ing)?|at|by|near|on|out|over|through|the|a|camp|torch|candle";
/** What somebody holds tells what they do where nothing else does. */
const THINGS: typeof WORDS = [
  ["cast", whole("spells?|magic")],
  ["shoot", whole(`guns?|pistols?|(?<!\\b(?:${AT_FIRES}) )fires?|fired|firing`)],
  ["attack", whole("swords?")],
  ["interact", verbs("use")],
];
/** What goes on by itself: a fire that flickers neither shoots nor ends, and a lamp that glows white hits nobody. */
const GOES_ON = verbs("flicker|burn|glow|crackle|blaze|smoulder|smolder|shimmer|pulse|twinkle|fire roar|roaring fire");
const OF_THINGS: ReadonlySet<Move> = new Set(["shoot", "hurt", "roar"]);
/** Said in a description ("stands still, waving"), these are mostly of something else. */
const REST = verbs("idle|stance|stand|breath|breathe|wait|rest");
const IDLE = verbs("idle|stance");
/** Whatever trips over, takes off, passes out or blows away does so once, and no facing is called that. */
const ONCE = /\w (?:over|off|out|away)$/i;

/** Tells no other move: the way that somebody faces, a number, how far or fast. */
const HOW =
  /^(?:\d+|up|down|side|left|right|front|back|north|south|east|west|start|end|cycle|anim|animation|high|low|long|short|big|small|fast|slow|quick|light|heavy|soft|hard|forward|air|loop|looping)$/;

/** An animation's name in separate words: "swordSlash2" is "sword Slash 2". */
function spoken(name: string): string {
  return name
    .replace(/[_-]+/g, " ")
    .replace(/(\p{Ll})(?=\p{Lu})|(\p{L})(?=\p{N})/gu, "$& ")
    .trim();
}

/** A lid that swings open strikes nobody, nor does who swings on a rope or swings their legs. */
const SWAYS =
  /\b(?:rope|vine|grapple|monkey bar|lantern|lamp|sign|pendulum|bell) sw[iu]ng\w*|\bsw[iu]ng\w*(?= (?:open|shut|(?:(?:his|her|its|their) )?(?:legs|feet)|(?:(?:on|from) )?(?:an? |the )?(?:rope|vine))\b)/gi;
/** Who pushes or builds with blocks has no guard up, nor does who salutes the guard. */
const NOUNS =
  /(?<=\b(?:push|pull|place|put|lift|carry|drop|throw|stack|hold|break|build)(?:e?s|ing)? )blocks?\b|(?<=\b(?:an?|the|another) (?:\w+ )?)(?:blocks?|guards?)\b/gi;

/** The moves that a text tells of, such as a description, the one that decides first. */
export function movesTold(text: string): Move[] {
  const saidOf = (list: typeof WORDS) => {
    let left = text.replace(SWAYS, "").replace(NOUNS, "");
    return list.flatMap(([move, words]) => {
      if (left.search(words) < 0) return [];
      left = left.replace(words, " "); // each word counts once: who casts a line casts no spell
      return [move];
    });
  };
  const moves = saidOf(WORDS);
  return [...new Set(moves.length > 0 ? moves : saidOf(THINGS))];
}

export type NamedMoves = {
  /** The one that decides; none where no word is known. */
  move?: Move;
  all: readonly Move[];
  /** The name says just this, so that one may say it in other words. */
  isPlain: boolean;
};

export function movesNamed(name: string): NamedMoves {
  const text = spoken(name);
  const says = (words: RegExp) => text.search(words) >= 0;
  // "Sword idle" is a stance; "crouch idle" a crouch.
  const isOther = (one: Move) =>
    (says(IDLE) && (one === "hurt" || factsOf(one).strikes)) || (says(GOES_ON) && OF_THINGS.has(one));
  const all = movesTold(text).filter((one) => !isOther(one));
  if (says(REST)) all.push("idle");
  if (all.length === 0 && says(ONCE)) all.push("change");
  if (says(GOES_ON)) all.push("burn");
  const [move] = all;
  const isSame = (one: Move) => one === move || (move && factsOf(one).jump && factsOf(move).jump);
  const lists: typeof WORDS = [...WORDS, ["idle", REST], ["burn", GOES_ON]];
  const own = lists.flatMap(([one, words]) => (isSame(one) ? [words] : []));
  const left = own.reduce((rest, words) => rest.replace(words, " "), text);
  const isPlain = move !== undefined && left.split(" ").every((word) => word === "" || HOW.test(word.toLowerCase()));
  return { ...(move && { move }), all, isPlain };
}

/** The library's move that shows what is said. Nobody there strikes as they jump or run, or does anything in a crouch. */
export function followed(moves: readonly Move[]): MotionMove | undefined {
  const facts = moves.map(factsOf);
  const isMixed = facts.some(({ strikes }) => strikes) && facts.some(({ stride, jump }) => stride || jump);
  const isCrouched = moves.includes("crouch") && moves.some((one) => one !== "crouch" && one !== "idle");
  return isMixed || isCrouched ? undefined : facts[0]?.follows;
}

/** The part of a jump that an animation is by its name. A "jump attack" or a "landslide" is something else. */
export function jumpNamed(name: string): Facts["jump"] {
  const { move, isPlain } = movesNamed(name);
  return move && isPlain ? factsOf(move).jump : undefined;
}
