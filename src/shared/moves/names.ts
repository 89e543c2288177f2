import type { MotionMove } from "../design/records/animation.ts";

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
