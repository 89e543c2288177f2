/** The built-in moves, by the names that animations, clip requests and the mannequin know them by. */
export const MOTION_MOVES = [
  "idle",
  "walk",
  "jog",
  "run",
  "crouch",
  "sneak",
  "roll",
  "slash",
  "guard",
  "jab",
  "punch",
  "cast",
  "shoot",
  "hurt",
  "hurt_head",
  "death",
  "jump",
  "fall",
  "land",
  "interact",
  "pick_up",
  "push",
  "swim",
  "dance",
  "talk",
] as const;
export type MotionMove = (typeof MOTION_MOVES)[number];

/** A move of the user's own: "pack:path", as in "my-pack:fighting/spin_kick". */
export const OWN_MOVE_ID = /^[a-z0-9][a-z0-9-]{0,31}:[^:\s][^:]{0,199}$/;

export function isOwnMove(value: unknown): value is `${string}:${string}` {
  return typeof value === "string" && OWN_MOVE_ID.test(value);
}

/** The kinds that moves are sorted into, in the order in which the window lists them. */
export const MOTION_KINDS = {
  idle: "Idle",
  move: "Walk & run",
  turn: "Turn",
  jump: "Jump & climb",
  attack: "Attack",
  defend: "Dodge & block",
  hurt: "Hurt",
  death: "Death",
  getup: "Fall & get up",
  gesture: "Gesture & talk",
  use: "Use & carry",
  perform: "Dance & play",
  other: "Other",
} as const;
export type MotionKind = keyof typeof MOTION_KINDS;

export function isMotionKind(value: unknown): value is MotionKind {
  return typeof value === "string" && Object.hasOwn(MOTION_KINDS, value);
}

export const LIBRARY_KINDS: Readonly<Record<MotionMove, MotionKind>> = {
  idle: "idle",
  walk: "move",
  jog: "move",
  run: "move",
  crouch: "idle",
  sneak: "move",
  roll: "defend",
  slash: "attack",
  guard: "defend",
  jab: "attack",
  punch: "attack",
  cast: "attack",
  shoot: "attack",
  hurt: "hurt",
  hurt_head: "hurt",
  death: "death",
  jump: "jump",
  fall: "jump",
  land: "jump",
  interact: "use",
  pick_up: "use",
  push: "use",
  swim: "move",
  dance: "perform",
  talk: "gesture",
};

/** The built-in moves as the menus list them. */
export const MOVE_GROUPS: readonly { label: string; moves: readonly MotionMove[] }[] = [
  {
    label: "Moving",
    moves: ["idle", "walk", "jog", "run", "jump", "fall", "land", "crouch", "sneak", "roll", "swim"],
  },
  { label: "Fighting", moves: ["slash", "jab", "punch", "cast", "shoot", "guard", "hurt", "hurt_head", "death"] },
  { label: "Doing things", moves: ["interact", "pick_up", "push", "talk", "dance"] },
];

/** The animation that a move becomes on an object, where that isn't the move's own name. */
export const MOVE_ROLES: Readonly<Partial<Record<MotionMove, string>>> = {
  slash: "attack",
  jab: "attack",
  punch: "attack",
  cast: "attack",
  shoot: "attack",
  hurt_head: "hurt",
};
