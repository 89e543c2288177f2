/*
 * Checks that rigs built from the body plans are valid, keep their measured numbers and stay in
 * contact with the ground as they move. Side rigs come from fitRig, other facings from fitRigView
 * merged in by rigFor, and `sides` gives both for one plan. The ground tests sample a clip at many
 * times, and reachOf turns each sampled matrix into the lowest and highest y of a shown part,
 * where 0 is the ground and a positive number lies below it. That works in shares of a height of
 * 100, so those tests build their rigs at 100. The remaining tests compare exact positions,
 * strides and drawing layers, or the plan guessed from a name.
 */
import { describe, expect, test } from "vitest";
import { Rig, type RigAnim } from "../../design/records/rig.ts";
import type { Point } from "../../pictures/raster.ts";
import { shapeOf } from "../ground.ts";
import { apply, bendPoint, limbOf, partCorners } from "../limbs.ts";
import { sampleRig } from "../pose.ts";
import { rigProblems } from "../validate.ts";
import { rigFor } from "../views.ts";
import { drawnParts, drawnViewParts, PIECE_VIEW, planDef, RIG_PLANS, viewDef } from "./definitions.ts";
import { fitRig, fitRigView } from "./fit.ts";
import { type PartMeasure, WHOLE } from "./fit-measures.ts";
import { guessPlan } from "./guess-plan.ts";
import type { BodyPlan, ViewFacing } from "./plans.ts";

const PLANS = Object.keys(RIG_PLANS) as BodyPlan[];
const partOf = (rig: Pick<Rig, "parts">, name: string) => rig.parts.find((part) => part.name === name);
const clipOf = ({ anims }: { anims: readonly RigAnim[] }, name: string) => anims.find((anim) => anim.name === name);
/**
 * `key` is an index into the clip's keys, not a time. A missing clip, key or part gives undefined,
 * so a comparison fails with a readable difference instead of a thrown error.
 */
const poseOf = (anim: RigAnim | undefined, key: number, part: string) =>
  anim?.keys[key]?.poses.find((pose) => pose.part === part);
/**
 * `side` is the side rig whose clips the view keeps step with; without it the view works out its
 * own strides.
 */
const view = (plan: BodyPlan, facing: ViewFacing, side?: Rig) =>
  fitRigView(plan, facing, 100, undefined, undefined, undefined, undefined, side);

/** The rigs that a plan gives, one for each side. */
const sides = (plan: BodyPlan, height = 100) => {
  const rig = fitRig(plan, height);
  const down = fitRigView(plan, "down", height, undefined, undefined, undefined, undefined, rig);
  // Only a view drawn as a single piece gives a `piece` here; with several parts it is undefined
  // and their widths stay as fitted.
  const [piece] = down.parts.length === 1 ? down.parts : [];
  // The width has to be set before rigFor puts the view into the rig below. A piece 100 high
  // becomes 50 wide, and the clamp holds the result between 1 and 2048 at the extreme heights.
  if (piece) piece.width = Math.min(2048, Math.max(1, piece.height / 2)); // as its picture would have it
  return [rig, rigFor({ ...rig, views: { down } }, "down")];
};

test.each(PLANS)("a %s of any size is a rig that the design takes", (plan) => {
  // Four heights with two facings each make eight rigs for a plan. Comparing the issues with an
  // empty list prints them when the schema refuses a rig.
  for (const rig of [4, 100, 375, 4000].flatMap((height) => sides(plan, height))) {
    expect(Rig.safeParse(rig).error?.issues ?? []).toEqual([]);
    expect(rigProblems(rig)).toEqual([]);
  }
});

test("plans say what is to be drawn, in whose words", () => {
  const names = (parts: readonly { name: string }[]) => parts.map(({ name }) => name).join(" ");
  // Parts that share a picture are named once: the biped's leg_back is absent, and one leg stands
  // for all six of the crawler.
  expect(names(drawnParts("biped"))).toBe("leg_front torso head arm_front item");
  expect(names(drawnParts("crawler"))).toBe("leg_f0 shell");
  expect(names(drawnViewParts("biped", "down"))).toBe("leg_right torso head arm_right item");
  // A plan without a definition gives undefined and empty lists, and a facing that a plan doesn't
  // describe falls back to PIECE_VIEW, the whole figure in one piece.
  expect([planDef("custom"), drawnParts("custom"), drawnViewParts("brute", "up")]).toEqual([undefined, [], []]);
  expect([viewDef("custom", "down"), viewDef("brute", "up")]).toEqual([PIECE_VIEW, PIECE_VIEW]);
  const [leg] = RIG_PLANS.crawler.parts.filter(({ of }) => of === undefined);
  // The subject must arrive word for word. `$&` is a pattern that String.replace would expand to
  // the matched text, and `{subject}` looks like a placeholder, so both would show a careless
  // substitution.
  expect(leg?.draw("a $& {subject}")).toContain("leg of a $& {subject}, vertical");
});

describe("builders place parts and steps by their measures", () => {
  test("a person", () => {
    const rig = fitRig("biped", 100);
    expect(partOf(rig, "torso")?.at).toEqual({ x: 0, y: -42.68 });
    expect(partOf(rig, "head")?.at).toEqual({ x: 1.26, y: -30.24 });
    const walk = clipOf(rig, "walk");
    expect([walk?.stride, clipOf(rig, "run")?.stride]).toEqual([54.626, 92.444]);
    // The angles keep the soles level: with the whole figure's lean of 3, the front leg gives 3 -
    // 36.133 + 15.525 + 17.608 = 0 and the back leg 3 - 0.51 + 40.245 - 42.735 = 0. A change to
    // one of them has to be made good by the others.
    expect(["", "leg_front", "leg_back", "arm_front"].map((name) => poseOf(walk, 0, name))).toEqual([
      { part: "", r: 3, y: 4.744 },
      { part: "leg_front", r: -36.133, b: 15.525, f: 17.608 },
      { part: "leg_back", r: -0.51, b: 40.245, f: -42.735 },
      { part: "arm_front", r: 18, b: -19.2 },
    ]);
  });

  test("a person from the front, in step with the side", () => {
    const rig = view("biped", "down");
    expect(partOf(rig, "arm_left")?.at).toEqual({ x: -10.62, y: -26.28 });
    expect(rig.sockets).toEqual([{ name: "hand", part: "arm_right", x: 0, y: 31.68 }]);
    expect(clipOf(rig, "walk")?.stride).toBe(55.484);
    expect(poseOf(clipOf(rig, "walk"), 6, "torso")).toEqual({ part: "torso", x: -1.152, r: -1.5 });
    expect(poseOf(clipOf(rig, "run"), 0, "arm_left")).toEqual({ part: "arm_left", r: 1.44, sy: 0.647 });
    const layers = (facing: ViewFacing) =>
      clipOf(view("biped", facing), "punch")?.keys.map(
        (_, key) => poseOf(clipOf(view("biped", facing), "punch"), key, "arm_right")?.z,
      );
    // Seen from behind, a punch goes away from the viewer, so the arm drops to layer -1 at key 2
    // and is back at 1 by the last key. From the front, key 2 sets no layer.
    expect([layers("down")?.[2], layers("up")]).toEqual([undefined, [1, undefined, -1, undefined, 1]]);
    // This side rig has a single clip, the walk, with an unusual length and stride. The view must
    // copy both from it, while its run, which the side lacks, keeps the view's own 0.6 and 95.
    const brisk = { ...fitRig("biped", 100), anims: [{ ...fitRig("biped", 100).anims[1], length: 0.7, stride: 33 }] };
    const inStep = view("cloaked", "up", Rig.parse(brisk));
    expect(clipOf(inStep, "walk")).toMatchObject({ length: 0.7, stride: 33 });
    expect(clipOf(inStep, "run")).toMatchObject({ length: 0.6, stride: 95 });
  });

  // Most heights are the reference heights of the builders, where a distance given in px comes out
  // unscaled: the cloaked hand is at x 7 and the flyer's front wing at x 1. The solid's pivot is a
  // third of its height up, 50 / 3 = 16.6667.
  test.each([
    ["cloaked", 64, "weapon", { x: 7, y: -20.4864 }, { x: 0, y: -13.7984 }],
    ["brute", 109, "arm", { x: -2, y: -35.861 }, { x: 0, y: 0 }],
    ["crawler", 35, "leg_b0", { x: -9.0752, y: -12.9675 }, { x: 0, y: -21.35 }],
    ["flyer", 42, "wing_front", { x: 1, y: -21.9452 }, { x: 0, y: -14.99 }],
    ["quadruped", 100, "head", { x: 43.89, y: -27.5 }, { x: 0, y: -43.65 }],
    ["solid", 50, "body", { x: 0, y: 0 }, { x: 0, y: -16.6667 }],
  ] as const)("a %s", (plan, height, part, at, pivot) => {
    const rig = fitRig(plan, height);
    expect([partOf(rig, part)?.at, rig.motion.pivot]).toEqual([at, pivot]);
  });
});

/** The lowest and the highest that a part reaches, in shares of the rig's height, down positive. */
function reachOf(rig: Rig, anim: string, t: number) {
  return sampleRig(rig, anim, t)
    .filter(({ show }) => show)
    .map((state) => {
      // `index` leads from a sampled state back to its part in the rig, whose size and pivot the
      // corners need.
      const part = rig.parts[state.index] as Rig["parts"][number];
      const limb = limbOf(rig, part);
      // The order matters: a corner is bent with its limb in the part's own space first, and then
      // moved by the part's matrix. Parts that aren't limbs skip the bend.
      const ys = shapeOf(rig, part, partCorners(rig, part)).map((point) => {
        return apply(state.m, ...(limb ? bendPoint(limb, ...point, state.bend, state.foot) : point))[1] / 100;
      });
      return { name: part.name, low: Math.max(...ys), high: Math.min(...ys) };
    });
}

test.each(PLANS)("a dying %s falls onto the ground, never into it, and lies there", (plan) => {
  const whole = { box: { x0: 0, y0: 0, x1: 1, y1: 1 } };
  // The body's picture is wider than high, and the item is square. A body 1.5 times as wide as its
  // height is the hard case for a one-piece view, since it has to turn or sink without a corner
  // going under.
  const pictures = new Map([
    ["body", { ...whole, aspect: 1.5 }],
    ["item", { ...whole, aspect: 1 }],
  ]);
  const wide = fitRigView(plan, "down", 100, pictures);
  // The width follows from the picture's aspect: 1.5 times a height of 100 is 150.
  for (const part of wide.parts) if (part.name === "body") part.width = 150;
  const armed = plan === "biped" ? [fitRig(plan, 100, pictures)] : [];
  for (const rig of [...sides(plan), ...armed, rigFor({ ...fitRig(plan, 100), views: { down: wide } }, "down")]) {
    const { length } = clipOf(rig, "death") as RigAnim;
    // 101 samples take in both the first moment and the last, so a dip between two keys shows up
    // as well.
    const lows = Array.from({ length: 101 }, (_, i) => reachOf(rig, "death", (i / 100) * length).map(({ low }) => low));
    expect(Math.max(...lows.flat())).toBeLessThan(0.02);
    const parts = reachOf(rig, "death", length);
    // A rig of one part calls it "body" whatever its plan, so the plan's main part is looked up
    // only when there are several.
    const main = parts.find(({ name }) => name === (rig.parts.length === 1 ? "body" : RIG_PLANS[plan].main));
    // At the end the main part may be at most 4% of the height above the ground; together with the
    // limit of 2% below it, this means that the body really lies.
    expect(main?.low).toBeGreaterThan(-0.04);
  }
});

/**
 * A box as found in a picture: its top left corner and its size, with y 0 at the ground and
 * negative numbers above. The torso of ADULT runs from -88 to -50, which leaves 50 px under it for
 * the legs.
 */
const place = (x: number, y: number, w: number, h: number) => ({ x, y, w, h, score: 1 });
/** A leg that stands on its heel. */
const endsAt = (x: number) => {
  const [top, bottom] = [0, 1].map((y) => ({ x, y })) as [Point, Point];
  return { top, bottom, left: top, right: top };
};
const ADULT = { torso: place(-12, -88, 24, 38), head: place(-7, -100, 14, 14) };

/** Figures as they are found in their pictures, 100 px high, and how wide a leg with its foot is for its height. */
const BUILDS: [name: string, plan: BodyPlan, parts: Record<string, ReturnType<typeof place>>, foot?: number][] = [
  ["an adult", "biped", ADULT],
  ["a child", "biped", { torso: place(-14, -62, 28, 34), head: place(-20, -100, 40, 42) }],
  ["a wizard with his staff", "biped", { ...ADULT, item: place(14, -110, 8, 110) }],
  ["a knight who holds his sword forward", "biped", { ...ADULT, item: place(2, -52, 46, 12) }],
  ["a wanderer on long legs", "cloaked", { cloak: place(-20, -80, 40, 40), head: place(-15, -100, 30, 30) }],
  ["a wanderer in a long cloak", "cloaked", { cloak: place(-25, -75, 50, 68), head: place(-15, -100, 30, 32) }],
  ["an ogre on long legs", "brute", { body: place(-25, -100, 50, 60), arm: place(0, -90, 20, 60) }],
  ["an ogre on big feet", "brute", { body: place(-35, -100, 70, 80), arm: place(0, -80, 16, 50) }, 0.9],
  ["a spider", "crawler", { shell: place(-40, -100, 80, 45) }],
  ["a horse", "quadruped", { body: place(-40, -80, 80, 36), head: place(36, -100, 30, 40) }],
  ["a fat fly", "flyer", { body: place(-50, -70, 100, 70), wing_front: place(-10, -100, 20, 60) }],
];

// Each build changes the proportions that a plan assumes, so a builder that relied on fixed shares
// instead of the measured boxes would leave these figures floating or sunk.
test.each(BUILDS)("%s is on the ground at rest, at each step, hurt and dead", (_, plan, parts, foot) => {
  const measures = new Map<string, PartMeasure>(parts.item ? [["item", WHOLE]] : []);
  // The leg meets the ground at 0.3 of its picture's width, so most of the foot is in front of the
  // heel.
  if (foot) measures.set("leg_front", { ...WHOLE, aspect: foot, ends: endsAt(0.3) });
  const rig = fitRig(plan, 100, measures, undefined, undefined, new Map(Object.entries(parts)));
  for (const part of rig.parts) if (foot && part.role === "leg") part.width = foot * part.height; // as its picture has it
  const lows = (name: string) => {
    const length = clipOf(rig, name)?.length ?? 0;
    return Array.from({ length: 61 }, (_, i) => {
      return Math.max(...reachOf(rig, name, (i / 60) * length).map(({ low }) => low));
    });
  };
  for (const name of plan === "flyer" ? [] : ["idle", "walk", "hurt"]) {
    // The absolute value catches hovering as well as sinking. The clip's name is part of the
    // compared list so that a failure tells which clip it was.
    expect([name, Math.max(...lows(name).map(Math.abs)) < 0.02]).toEqual([name, true]);
  }
  expect(Math.max(...lows("death"))).toBeLessThan(0.02);
  // While dying, the lowest point may leave the ground by up to a fifth of the height, which the
  // crawler's hop needs.
  expect(Math.min(...lows("death"))).toBeGreaterThan(-0.2); // a hop
  const dead = reachOf(rig, "death", clipOf(rig, "death")?.length ?? 0);
  // A dead person must be flat: nothing may reach higher than 45% of the standing height.
  if (plan === "biped") expect(Math.min(...dead.map(({ high }) => high))).toBeGreaterThan(-0.45);
  // For a person the torso and both legs must touch the ground, not just one of them, or the body
  // would be propped up on a limb.
  const lies = plan === "biped" ? ["torso", "leg_front", "leg_back"] : [RIG_PLANS[plan].main];
  for (const { name, low } of dead.filter((part) => lies.includes(part.name))) {
    expect([name, Math.abs(low) < 0.02]).toEqual([name, true]);
  }
});

test("seen from the front, the dead don't lie on top of the arm under them", () => {
  // The arm hangs at the torso's side, from x 10 to 17, just where it comes to lie under a figure
  // that falls to that side.
  const arm = { ...place(10, -84, 7, 38), joint: { x: 16, y: -84 }, turn: -10 };
  const parts = new Map(Object.entries({ ...ADULT, arm_right: arm }));
  const view = fitRigView("biped", "down", 100, undefined, undefined, undefined, parts);
  const dead = reachOf(rigFor({ ...fitRig("biped", 100), views: { down: view } }, "down"), "death", 1);
  for (const { name, low } of dead.filter((part) => /torso|leg_right|arm_right/.test(part.name))) {
    // Torso, leg and arm must each end within 2% of the ground, so the arm can't hold the torso
    // up.
    expect([name, Math.abs(low) < 0.02]).toEqual([name, true]);
  }
});

test("seen from the front, a staff falls to the side that the dying fall to, and never through the ground", () => {
  // The staff is as long as the figure is high and stands beside it, so a fall to the wrong side
  // would sweep its end through the ground.
  const parts = new Map(Object.entries({ ...ADULT, item: place(13, -100, 10, 100) }));
  const view = fitRigView("biped", "down", 100, new Map([["item", WHOLE]]), undefined, undefined, parts);
  const rig = rigFor({ ...fitRig("biped", 100), views: { down: view } }, "down");
  const lows = Array.from({ length: 61 }, (_, i) => {
    return Math.max(...reachOf(rig, "death", i / 60).map(({ low }) => low));
  });
  expect(Math.max(...lows)).toBeLessThan(0.02);
});

/**
 * Clips left out of the contact test, since the figure leaves the ground in them or, for death,
 * has tests of its own.
 */
const IN_THE_AIR = /jump|fall|dash|wall_slide|death/;
/**
 * Clips in which the figure stays put, so contact must hold at every sample and not just at some
 * moment.
 */
const STANDING = /idle|talk|use|focus|hurt|cast/;

test.each(PLANS.filter((plan) => plan !== "flyer"))("a %s neither hovers nor sinks in any of its moves", (plan) => {
  for (const rig of sides(plan)) {
    for (const { name, length } of rig.anims.filter((one) => !IN_THE_AIR.test(one.name))) {
      const lows = Array.from({ length: 40 }, (_, i) => {
        // The weapon is left out, as its tip near the ground could otherwise pass for a foot and
        // hide a hovering body.
        const parts = reachOf(rig, name, (i / 40) * length).filter((part) => part.name !== "weapon");
        return Math.max(...parts.map(({ low }) => low));
      });
      // Since down is positive, the smallest value is the moment when the figure is highest off
      // the ground, and the largest the moment when it is deepest.
      const [highest, lowest] = [Math.min(...lows), Math.max(...lows)];
      // Every clip here must touch the ground at least once and not sink more than 2%; a walk or
      // run may rise in between.
      expect([name, lowest < 0.02, lowest > -0.01]).toEqual([name, true, true]);
      if (STANDING.test(name)) expect([name, lowest < 0.02, highest > -0.01]).toEqual([name, true, true]);
    }
  }
});

test.each(["biped", "cloaked", "quadruped"] as const)("a %s begins to die as it stands", (plan) => {
  const turnOf = (rig: Rig, name: string) => {
    // The first two numbers of the matrix give the turn in radians. A plan without the named part
    // gets 1 and 0, a turn of 0, so the same two names serve for all three plans.
    const [a = 1, b = 0] = sampleRig(rig, "death", 0).find((state) => state.name === name)?.m ?? [];
    return Math.atan2(b, a);
  };
  for (const rig of sides(plan)) for (const name of ["head", "arm_right"]) expect(turnOf(rig, name)).toBeCloseTo(0);
});

test("a dying brute is on its feet or its knees until it falls", () => {
  const rig = fitRig("brute", 100);
  // The times run up to half of the 1.1 s clip, past the key at 0.44 where the brute kneels. One
  // leg near the ground is enough.
  for (const t of [0.1, 0.2, 0.3, 0.4, 0.5, 0.55]) {
    const legs = reachOf(rig, "death", t).filter(({ name }) => name.startsWith("leg"));
    expect(Math.max(...legs.map(({ low }) => low))).toBeGreaterThan(-0.02);
  }
});

test("a planted foot goes back with the ground, and no walking foot is in the air on its way back", () => {
  const rig = fitRig("biped", 100);
  const walk = clipOf(rig, "walk") as RigAnim;
  const leg = partOf(rig, "leg_front") as Rig["parts"][number];
  const limb = limbOf(rig, leg) as NonNullable<ReturnType<typeof limbOf>>;
  const toe = (t: number) => {
    const state = sampleRig(rig, "walk", t).find(({ name }) => name === "leg_front");
    if (!state) throw new Error("no leg");
    return apply(state.m, ...bendPoint(limb, ...limb.tip, state.bend, state.foot));
  };
  // Stride is the distance covered in one cycle, so divided by the length it is the speed at which
  // the ground passes under the figure.
  const speed = (walk.stride ?? 0) / walk.length;
  const [x0, y0] = toe(0.05);
  for (const t of [0.1, 0.2, 0.3, 0.45]) {
    const [x, y] = toe(t);
    // A planted foot must slide back exactly as fast as the ground, or it would seem to skate.
    // With 0 digits the comparison allows half a pixel.
    expect(x).toBeCloseTo(x0 - speed * (t - 0.05), 0);
    expect(y).toBeCloseTo(y0, 0);
  }

  const scuttle = clipOf(fitRig("crawler", 35), "walk") as RigAnim;
  // slice(1) shifts the list by one, so `key` is the index of the key before `next`.
  for (const [key, next] of scuttle.keys.slice(1).entries()) {
    const now = poseOf(scuttle, key, "leg_f0");
    const later = next.poses.find(({ part }) => part === "leg_f0");
    // When the foot is off the ground at both keys its angle must fall, which swings it forward; a
    // rising angle would carry it back through the air.
    if ((now?.y ?? 0) < -0.5 && (later?.y ?? 0) < -0.5) expect(later?.r).toBeLessThan(now?.r ?? 0);
  }
});

test("long toes stay above the ground as a foot swings forward", () => {
  const rig = fitRig("biped", 100, new Map([["leg_front", { ...WHOLE, aspect: 0.6, ends: endsAt(0.3) }]]));
  for (const part of rig.parts) if (part.role === "leg") part.width = 0.6 * part.height; // as its picture has it
  const leg = partOf(rig, "leg_front") as Rig["parts"][number];
  const limb = limbOf(rig, leg) as NonNullable<ReturnType<typeof limbOf>>;
  // 46 samples, 0.02 s apart, cover the walk from 0 to 0.9 s.
  const toes = Array.from({ length: 46 }, (_, i) => {
    const state = sampleRig(rig, "walk", i / 50).find(({ name }) => name === "leg_front");
    return state ? apply(state.m, ...bendPoint(limb, ...partCorners(rig, leg)[2], state.bend, state.foot))[1] : 0;
  });
  // Two pixels are 2% of this rig's height, the same tolerance as in the ground tests.
  expect(Math.max(...toes)).toBeLessThan(2);
});

test("a swung weapon goes behind the body and comes back in front before it hides", () => {
  const rig = fitRig("cloaked", 64);
  const weapon = (anim: string, t: number) => {
    const { show, z } = sampleRig(rig, anim, t).find(({ name }) => name === "weapon") ?? {};
    return show ? z : "hidden";
  };
  // The attack starts behind the body on layer -3 and comes in front at 0.07, so 0.08 must already
  // read 3. From 0.29 the weapon is hidden.
  expect([0, 0.08, 0.29].map((t) => weapon("attack", t))).toEqual([-3, 3, "hidden"]);
  expect([0, 0.1, 0.25, 0.29].map((t) => weapon("attack_up", t))).toEqual([3, -3, 3, "hidden"]);
  expect([0, 0.1, 0.2].map((t) => weapon("attack2", t))).toEqual([3, 3, 3]);
  // Clips need their keys in order of time; map makes a new array, so the sort doesn't touch the
  // rig.
  for (const { keys } of rig.anims)
    expect(keys.map(({ t }) => t)).toEqual(keys.map(({ t }) => t).sort((a, b) => a - b));
});

// The names hold traps: "cloakroom" mustn't count as a cloak nor "Combat" as a bat, armour
// outweighs wings for a character, and an empty name falls back to solid.
test.each([
  ["character", "Hooded wanderer", "cloaked"],
  ["character", "A winged knight in armour", "biped"],
  ["character", "Guard of the cloakroom", "biped"],
  ["creature", "Cave bats", "flyer"],
  ["creature", "Armored beetle warrior", "brute"],
  ["creature", "Combat butterflies", "solid"],
  ["creature", "", "solid"],
] as const)("a %s called %s is built as a %s", (kind, name, plan) => {
  expect(guessPlan({ kind, name, description: "", imagePrompt: "" })).toBe(plan);
});
