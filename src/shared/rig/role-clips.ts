/** The moves that every rig can have, made from what its parts are. */
import type { Rig, RigAnim } from "../design/records/rig.ts";
import type { RigPart, RigRole } from "../design/records/rig-part.ts";
import { roleOf } from "./bodies/plans.ts";
import { channelsAt } from "./channels.ts";
import { anim, cos, cycle, hit, keys, type Poses, sin, steps } from "./clips.ts";
import { dying, fallOf, isOnPaws, limbsOf } from "./dying.ts";
import { keptOnFeet, type Outline } from "./ground.ts";
import { apply, partCorners } from "./limbs.ts";
import { composeRig } from "./pose.ts";

/**
 * The order here is the order in which the clips are made, whatever order they are asked for in.
 * The type below comes from this list, so a name added here needs a builder in `CLIPS` to compile.
 */
export const ROLE_CLIPS = [
  "idle",
  "walk",
  "run",
  "fly",
  "jump",
  "fall",
  "land",
  "dash",
  "attack",
  "hurt",
  "death",
] as const;
type RoleClip = (typeof ROLE_CLIPS)[number];

/** Distances below are for a figure this many game px tall. */
const REFERENCE = 64;

/**
 * `hidden` is kept because a weapon that is hidden at rest has to be shown for its blow and put
 * away again.
 */
type Member = { name: string; hidden: boolean };
type Cast = Record<"legs" | "arms" | "heads" | "wings" | "tails" | "cloaks", Member[]> & {
  weapon: Member | undefined;
  /** What strikes. */
  striker: Member | undefined;
  /** On paws or all belly: leaning, it would push one end into the ground. */
  level: boolean;
};

/**
 * Sorts the parts into roles, the highest z first, so the first arm or weapon is the one in front.
 * The sort makes a copy: the order of `rig.parts` must stay, as poses refer to parts by their
 * place in it.
 */
function castOf(rig: Rig): Cast {
  const { parts } = rig;
  const frontFirst = parts.toSorted((a, b) => b.z - a.z);
  const membersOf = (found: readonly RigPart[]) => found.map(({ name, hidden = false }) => ({ name, hidden }));
  const members = (role: RigRole) => membersOf(frontFirst.filter((part) => roleOf(part) === role));
  // Legs and arms come from `limbsOf` and not from the role of each part, so that a leg with a
  // shin and a foot counts once.
  const legs = membersOf(inStep(limbsOf({ parts: frontFirst }, "leg")));
  const [arms, weapon] = [membersOf(limbsOf({ parts: frontFirst }, "arm")), members("weapon")[0]];
  const others = { heads: members("head"), wings: members("wing"), tails: members("tail"), cloaks: members("cloak") };
  // Without legs or wings, and not of a kind that topples, a body lies along the ground and must
  // not lean.
  const crawls = legs.length === 0 && others.wings.length === 0 && fallOf(rig) !== "topples";
  const level = isOnPaws(rig) || crawls;
  return { legs, arms, ...others, weapon, striker: weapon ?? arms[0], level };
}

/** The near legs from back to front, then the far ones from front to back: so no leg steps with the one behind it. */
function inStep(legs: readonly RigPart[]): readonly RigPart[] {
  // Two or three legs keep their order from front to back, which is enough for neighbours to
  // alternate.
  if (legs.length < 4) return legs;
  // With an odd number the near row gets the extra leg: five give three and two. The rows are
  // slices, so sorting them leaves the given list alone.
  const half = Math.ceil(legs.length / 2);
  const [near, far] = [legs.slice(0, half), legs.slice(half)];
  // With n legs a side, the near leg i gets index i and the far one beside it 2n - 1 - i. Those
  // add up to an odd number, so one is even and the other odd, and they swing opposite ways. With
  // three a side, the far leg at the front has index 3 and the near one 2.
  return [...near.sort((a, b) => a.at.x - b.at.x), ...far.sort((a, b) => b.at.x - a.at.x)];
}

/**
 * The index is the member's place in its list, which decides its side of the swing. An empty list
 * gives an empty object, so spreading it adds no pose.
 */
function each(members: readonly Member[], pose: (index: number) => Poses[string]): Poses {
  return Object.fromEntries(members.map(({ name }, index) => [name, pose(index)]));
}

/** Neighbouring legs and arms move against each other. */
function alt(index: number): number {
  return index % 2 === 0 ? 1 : -1;
}

function even<T>(index: number, first: T, second: T): T {
  return index % 2 === 0 ? first : second;
}

/** The rig with every standard move that it lacks and its parts can make. */
export function withRoleClips(rig: Rig, height: number): Rig {
  // A move is lacking only when no animation has its exact name, so the rig's own ones are never
  // replaced.
  const lacking = ROLE_CLIPS.filter((name) => !rig.anims.some((one) => one.name === name));
  if (rig.parts.length === 0 || lacking.length === 0) return rig;
  return { ...rig, anims: [...rig.anims, ...roleClips(rig, height, lacking)] };
}

/**
 * Names that aren't standard moves are ignored, and so is `fly` for a body without wings.
 */
export function roleClips(rig: Rig, height: number, names: readonly string[] = ROLE_CLIPS): RigAnim[] {
  const cast = castOf(rig);
  // Only distances grow with the height: 40 becomes 80 at a height of 128. Angles, stretches and
  // times are the same for every size.
  const s = (distance: number) => (distance * height) / REFERENCE;
  const makes = (name: RoleClip) => names.includes(name) && (name !== "fly" || cast.wings.length > 0);
  // Gives the outlines that a clip is kept on the ground by: the legs' where there are legs, or
  // else every part's.
  const feet: Outline = (part) => {
    return cast.legs.length === 0 || roleOf(part) === "leg" ? partCorners(rig, part) : undefined;
  };
  // Wings without legs carry the body in all its moves, so its clips aren't fitted to the ground.
  const flies = cast.legs.length === 0 && cast.wings.length > 0;
  return ROLE_CLIPS.filter(makes).map((name) => {
    const clip = CLIPS[name](cast, s, rig);
    return flies ? clip : keptOnFeet(rig, clip, feet);
  });
}

type Scale = (distance: number) => number;

/**
 * In the builders `u` goes from 0 to 1 over a cycle, and `sin` and `cos` count in whole turns, so
 * `u + 0.25` is a quarter turn ahead. `u` is multiplied by whole numbers in them, or the loop
 * would jump where it closes. The hop in `gait` is the exception.
 */
const CLIPS: Record<RoleClip, (cast: Cast, s: Scale, rig: Rig) => RigAnim> = {
  idle: ({ heads, wings, tails, cloaks }, s) =>
    anim(
      "idle",
      2.4,
      true,
      cycle(2.4, 8, (u) => {
        // Runs between -1 and 1. At 1 the body is 2.5 % taller and 1.2 % narrower, and at -1 it is
        // the other way round.
        const b = sin(u);
        return {
          "": { y: b * s(0.8), sx: 1 - 0.012 * b, sy: 1 + 0.025 * b },
          ...each(heads, () => ({ r: 1.2 * b, y: b * s(0.5) })),
          ...each(wings, (i) => ({ r: 6 * sin(2 * u + 0.1 * i) })),
          ...each(tails, () => ({ r: 5 * sin(u + 0.2) })),
          ...each(cloaks, () => ({ skew: 1.5 * sin(u + 0.25) })),
        };
      }),
    ),
  walk: (cast, s) => gait(cast, s, WALK),
  run: (cast, s) => gait(cast, s, RUN),
  // The small shift for each wing sets one slightly ahead of the next, so that they don't beat as
  // one.
  fly: ({ legs, wings, tails }, s) =>
    anim(
      "fly",
      0.5,
      true,
      cycle(0.5, 8, (u) => ({
        "": { y: sin(u) * s(2) },
        ...each(wings, (i) => ({ r: 35 * sin(u + 0.08 * i) })),
        ...each(legs, () => ({ r: 10 })),
        ...each(tails, () => ({ r: 8 * sin(u + 0.3) })),
      })),
    ),
  // The arms and cloaks have one key each, so they hold that pose for the whole clip. The last key
  // names the body alone, and the legs stay drawn up as they were at 0.12 s.
  jump: ({ legs, arms, cloaks }) =>
    anim(
      "jump",
      0.3,
      false,
      keys([
        [0, { "": { sx: 1.06, sy: 0.92 }, ...each(legs, (i) => ({ r: even(i, 5, -10) })) }],
        [
          0.12,
          {
            "": { sx: 0.95, sy: 1.06 },
            ...each(legs, (i) => ({ r: even(i, -12, -30) })),
            ...each(arms, () => ({ r: -40 })),
            ...each(cloaks, () => ({ skew: 7, sy: 1.05 })),
          },
        ],
        [0.3, { "": { sx: 1, sy: 1 } }],
      ]),
    ),
  fall: ({ legs, arms, heads, cloaks, wings }, s) =>
    anim(
      "fall",
      0.4,
      true,
      cycle(0.4, 4, (u) => {
        // The body itself isn't moved here, so a rig with none of these parts would end up with
        // empty keys.
        const poses = {
          ...each(legs, (i) => ({ r: even(i, -6, 8) })),
          ...each(arms, () => ({ r: -35 })),
          ...each(heads, () => ({ r: -6, y: -s(1) })),
          ...each(cloaks, () => ({ skew: 3 * sin(u) })),
          ...each(wings, (i) => ({ r: 20 * sin(u + 0.1 * i) })),
        };
        // The whole body stretches instead when there is nothing else to pose.
        return Object.keys(poses).length > 0 ? poses : { "": { sx: 0.96, sy: 1.04 } };
      }),
    ),
  // The body lands wide and low with its legs spread 20 degrees either way, and both ease back to
  // rest.
  land: ({ legs }) =>
    anim(
      "land",
      0.18,
      false,
      keys([
        [0, { "": { sx: 1.1, sy: 0.9 }, ...each(legs, (i) => ({ r: -20 * alt(i) })) }],
        [0.18, { "": { sx: 1, sy: 1 }, ...each(legs, () => ({ r: 0 })) }],
      ]),
    ),
  // A single key, so the pose holds for as long as the loop plays.
  dash: ({ legs, arms, cloaks, level }) =>
    anim(
      "dash",
      0.25,
      true,
      keys([
        [
          0,
          {
            "": { r: level ? 0 : 14, sx: 1.14, sy: 0.86 },
            ...each(legs, (i) => ({ r: even(i, -18, -32) })),
            ...each(arms, () => ({ r: 60 })),
            ...each(cloaks, () => ({ skew: -40, sx: 1.2 })),
          },
        ],
      ]),
    ),
  // The rest angle is measured for each rig, so that an arm that hangs and a sword that points
  // forward strike the same way. Without a striker the body lunges, and that clip is never laid
  // over another.
  attack: ({ legs, striker, level }, s, rig) =>
    striker ? strike(striker, restAngle(rig, striker.name), legs.length > 0, level ? 0 : 6) : lunge(s),
  // With legs it plays on top of the current move, which goes on beneath it, and without legs it
  // takes the whole body.
  hurt: ({ legs, heads, level }) =>
    anim(
      "hurt",
      0.28,
      false,
      keys([
        [0, { "": { r: level ? 0 : -16, sx: 0.9, sy: 1.08 }, ...each(heads, () => ({ r: -14 })) }, "step"],
        [0.28, { "": { r: 0, sx: 1, sy: 1 }, ...each(heads, () => ({ r: 0 })) }],
      ]),
      { over: legs.length > 0 },
    ),
  // Each way to fall has a pose for the start of it and one for the end. One that flattens ends at
  // a fifth of its height and 1.3 times its width. One that sinks drops its heads without tipping
  // over. Any other tips by -84 degrees, which is backwards for a rig that faces right.
  death: ({ legs, heads }, _, rig) => {
    const fall = fallOf(rig);
    if (fall === "flattens") return dying(rig, fall, { "": { sx: 1.08, sy: 0.8 } }, { "": { sx: 1.3, sy: 0.2 } });
    if (fall === "sinks") {
      return dying(
        rig,
        fall,
        { "": { sy: 0.9 }, ...each(heads, () => ({ r: -20 })) },
        each(heads, () => ({ r: 30 })),
      );
    }
    return dying(
      rig,
      fall,
      { "": { r: -12, sy: 0.9 }, ...each(heads, () => ({ r: -20 })), ...each(legs, (i) => ({ r: 30 * alt(i) })) },
      { "": { r: -84 }, ...each(heads, () => ({ r: -6 })), ...each(legs, (i) => ({ r: 4 * alt(i) })) },
    );
  },
};

type Gait = {
  name: "walk" | "run";
  length: number;
  /**
   * The ground that one cycle covers at the reference height. The player sets its pace by it: at
   * 80 px/s a stride of 40 takes half a second, whatever the clip's own length is.
   */
  stride: number;
  /**
   * Degrees to each side of rest for the legs; the arms get three quarters of it.
   */
  swing: number;
  /**
   * A distance at the reference height, so it is scaled, unlike the angles below it.
   */
  bob: number;
  /** Degrees with legs, and without. */
  lean: [number, number];
  head: number;
  tail: number;
  cloak: number;
};

const WALK: Gait = {
  name: "walk",
  length: 0.9,
  stride: 40,
  swing: 24,
  bob: 1.6,
  lean: [4, 2],
  head: 1.2,
  tail: 6,
  cloak: 2.3,
};
const RUN: Gait = {
  name: "run",
  length: 0.62,
  stride: 62,
  swing: 38,
  bob: 3.2,
  lean: [10, 6],
  head: 2,
  tail: 10,
  cloak: 3.4,
};

/**
 * Bodies with legs step, those with wings alone flap along, and those with neither hop. All three
 * give a stride, so that their pace follows the ground.
 */
function gait({ legs, arms, heads, wings, tails, cloaks, level }: Cast, s: Scale, how: Gait): RigAnim {
  const { name, swing, bob } = how;
  // At least 1, since the player divides by the stride and takes 0 to mean that there is none.
  const stride = Math.max(1, s(how.stride));
  const walks = legs.length > 0;
  if (!walks && wings.length === 0) {
    // A hop takes a fifth longer than a step cycle: 1.08 s for the walk.
    const length = how.length * 1.2;
    const hop = cycle(length, 8, (u) => {
      // Halving `u` gives one hop a cycle: 1 at the start, 0 at the middle, and 1 again at the
      // end. The sine has changed its sign by then, and the absolute value closes the loop.
      const up = Math.abs(sin(u / 2 + 0.25));
      // On the ground, with `up` at 0, the body is 8 % wider and 10 % lower; at the top it has its
      // own shape.
      return { "": { y: -up * s(2.5 * bob), sx: 1 + 0.08 * (1 - up), sy: 1 - 0.1 * (1 - up) } };
    });
    return anim(name, length, true, hop, { stride });
  }
  const paces = cycle(how.length, 12, (u) => {
    const w = sin(u);
    // On legs the body is highest as they pass each other and lowest at full swing, so it bobs
    // twice a cycle. On wings it rises and sinks once. The first arm swings against the first leg,
    // and wings that don't carry the body barely move.
    return {
      "": { r: level ? 0 : how.lean[walks ? 0 : 1], y: walks ? -Math.abs(cos(u)) * s(bob) : w * s(bob) },
      ...each(legs, (i) => ({ r: -alt(i) * w * swing })),
      ...each(arms, (i) => ({ r: alt(i) * w * swing * 0.75 })),
      ...each(heads, () => ({ r: sin(2 * u) * how.head })),
      ...each(tails, () => ({ r: w * how.tail })),
      ...each(wings, (i) => ({ r: walks ? 4 * sin(2 * u + 0.1 * i) : 30 * sin(2 * u + 0.08 * i) })),
      ...each(cloaks, () => ({ skew: how.cloak * sin(2 * u) })),
    };
  });
  // Two steps, half a cycle apart: 0.01 and 0.45 for the walk. The first isn't at 0, because the
  // player reports only events after the time it starts from, and would miss it on the first lap.
  const events = walks ? steps(0.01, Math.round((how.length / 2) * 100) / 100) : [];
  return anim(name, how.length, true, paces, { events, stride });
}

/** Which way a part points at rest, from its joint to its middle: 0 is forward, 90 down. */
function restAngle(rig: Rig, name: string): number {
  // Composed with its parents, so the angle is the one seen on screen and not the part's own turn.
  const place = composeRig(rig, channelsAt(rig, undefined, 0)).find((state) => state.name === name);
  const part = place && rig.parts[place.index];
  if (!part) return 0;
  // Two opposite corners are enough, as the middle lies halfway between them.
  const [from, , to] = partCorners(rig, part);
  const [x, y] = apply(place.m, (from[0] + to[0]) / 2, (from[1] + to[1]) / 2);
  // The last two entries of the matrix are where the joint is. An arm that hangs straight down
  // gives 90, and a blade that points ahead gives 0.
  return (Math.atan2(y - place.m[5], x - place.m[4]) * 180) / Math.PI;
}

/** A weapon or an arm swings from above its head to before it; with legs, they go on running under it. */
function strike({ name, hidden }: Member, rest: number, over: boolean, lean: number): RigAnim {
  // Turns are added to the rest pose, so the rest angle is taken off. For an arm at 90 they are
  // -190 and -60, which put it at -100 and 30 on screen.
  const [raised, struck] = [-100 - rest, 30 - rest];
  // The striker is held up until 0.05 s, comes down by 0.14, stays there until 0.2 and is back at
  // rest by 0.31. A hidden one goes only after that, so it doesn't vanish in the middle of its
  // swing.
  const swing = keys([
    [0, { [name]: { r: raised, ...(hidden && { show: true }) }, "": { r: lean } }, "step"],
    [0.05, { [name]: { r: raised } }, "linear"],
    [0.14, { [name]: { r: struck }, "": { r: 0 } }, "out"],
    [0.2, { [name]: { r: struck } }, "linear"],
    [0.31, { [name]: { r: 0 } }],
    ...(hidden ? keyOf(0.32, { [name]: { show: false } }) : []),
  ]);
  // The hit lasts from just after the swing begins until the striker starts back.
  return anim("attack", 0.32, false, swing, { events: hit(0.06, 0.2), over });
}

/**
 * Gives a list with a single key, so that it can be spread among the others or left out.
 */
function keyOf(time: number, poses: Poses): [number, Poses, "step"][] {
  return [[time, poses, "step"]];
}

/** The whole body throws itself forward. */
function lunge(s: Scale): RigAnim {
  // Draws back 2, then shoots 5 ahead by 0.18 s, narrow on the way back and long on the way out.
  // The first and last keys are the same, so the body ends where it began.
  const leap = keys([
    [0, { "": { x: 0, sx: 1, sy: 1 } }],
    [0.1, { "": { x: -s(2), sx: 0.93, sy: 1.06 } }],
    [0.18, { "": { x: s(5), sx: 1.12, sy: 0.9 } }, "out"],
    [0.34, { "": { x: 0, sx: 1, sy: 1 } }],
  ]);
  // The hit lies around the furthest reach, from just before 0.18 s into the way back.
  return anim("attack", 0.34, false, leap, { events: hit(0.16, 0.26) });
}
