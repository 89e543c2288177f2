import {
  add,
  clamp,
  cross,
  dot,
  into,
  length,
  mix,
  mixFrames,
  subtract,
  times,
  turned,
  UPRIGHT,
  unit,
} from "./vectors.mjs";

// Metres. The figure stands 1.65 m tall.
const PELVIS_TO_CHEST = 0.28;
const CHEST_TO_NECK = 0.225;
const NECK_TO_HEAD = 0.108;
const HEAD_TO_TOP = 1.6 * NECK_TO_HEAD;
/** The neck leans forward. */
const HEAD_WAY = [0, 0.971, 0.239];
const HIP = [0.09, -0.015, 0];
const COLLAR = [0.025, 0.165, 0.02];
const COLLAR_TO_SHOULDER = [0.14, 0.005, -0.03];
const UPPER_ARM = 0.27;
const FOREARM = 0.24;
const HAND = 0.095;
const THIGH = 0.386;
const SHIN = 0.391;
const ANKLE_HEIGHT = 0.08;
const HEEL = 0.05;
const BALL = 0.125;
const TOE_HEIGHT = 0.015;

/** How much of the spine's turn and bend each of its three joints takes, from the pelvis up. */
const SPINE = [0.3, 0.35, 0.35];

/** How far the flesh reaches about a joint, for those that a body lies on. */
const GIRTH = {
  ...{ pelvis: 0.1, chest: 0.1, neck: 0.08, head: 0.08, head_top: 0.02 },
  ...{ shoulder_l: 0.06, elbow_l: 0.04, wrist_l: 0.03 },
  ...{ shoulder_r: 0.06, elbow_r: 0.04, wrist_r: 0.03 },
};

/** The joints of a figure in this pose, and the way its head faces. `strain` is how far a foot was out of reach. */
export function solve(pose) {
  const figure = assemble(pose);
  const [lying] = pose.lying;
  if (lying === 0) return figure;
  const gaps = Object.entries(GIRTH).map(([name, girth]) => figure.joints[name][1] - girth);
  const [x, y, z] = pose.hips;
  return assemble({ ...pose, hips: [x, y - Math.min(...gaps) * lying, z] });
}

function assemble(pose) {
  const pelvis = { at: pose.hips, frame: turned(UPRIGHT, pose.pelvis) };
  const chest = { ...pelvis };
  for (const share of SPINE) {
    chest.frame = turned(chest.frame, times(pose.spine, share));
    chest.at = add(chest.at, times(chest.frame[1], PELVIS_TO_CHEST / SPINE.length));
  }
  const neck = add(chest.at, times(chest.frame[1], CHEST_TO_NECK));
  const headFrame = turned(mixFrames(UPRIGHT, chest.frame, pose.follow[0]), pose.head);
  const head = add(neck, times(into(mixFrames(chest.frame, headFrame, 0.5), HEAD_WAY), NECK_TO_HEAD));
  const headTop = add(head, times(headFrame[1], HEAD_TO_TOP));

  const joints = { pelvis: pelvis.at, chest: chest.at, neck, head, head_top: headTop };
  let strain = 0;
  for (const side of ["l", "r"]) {
    const sign = side === "l" ? 1 : -1;
    const of = (name) => pose[`${name}_${side}`];
    const { missed, ...leg } = legOf(pelvis, of, sign);
    for (const [name, point] of Object.entries({ ...armOf(chest, of, sign), ...leg }))
      joints[`${name}_${side}`] = point;
    strain = Math.max(strain, missed);
  }
  return { joints, forward: headFrame[2], up: headFrame[1], strain };
}

/** What counts outward from the body, as a vector of the left or the right side. */
const outward = ([x, y, z], sign) => [x * sign, y, z];

function armOf(chest, of, sign) {
  const fromChest = (v) => add(chest.at, into(chest.frame, v));
  const reach = outward(of("hand"), sign);
  const shoulder = fromChest(add(shoulderFor(reach, sign), [0, of("shrug")[0], 0]));
  const hanging = fromChest(add(outward(add(COLLAR, COLLAR_TO_SHOULDER), sign), reach));
  const elbowWay = into(chest.frame, outward(of("elbow"), sign));
  const target = mix(hanging, outward(of("grip"), sign), of("held")[0]);
  const { middle: elbow, end: wrist } = limb(shoulder, target, elbowWay, UPPER_ARM, FOREARM);

  const forearm = unit(subtract(wrist, elbow));
  const back = unit(subtract(elbowWay, times(forearm, dot(forearm, elbowWay))));
  const curl = (of("wrist")[0] * Math.PI) / 180;
  const way = subtract(times(forearm, Math.cos(curl)), times(back, Math.sin(curl)));
  return { shoulder, elbow, wrist, hand: add(wrist, times(way, HAND)) };
}

function legOf(pelvis, of, sign) {
  const hip = add(pelvis.at, into(pelvis.frame, outward(HIP, sign)));
  const [loose] = of("loose");
  const standing = standingFoot(outward(of("foot"), sign), of("sole"), sign);
  const target = mix(standing.ankle, add(hip, into(pelvis.frame, outward(of("leg"), sign))), loose);
  // A knee is a hinge: it bends forward of the line from hip to ankle, whichever way the body is turned.
  const hinge = mix(pelvis.frame[0], standing.frame[0], 0.4 * (1 - loose));
  const kneeWay = add(unit(cross(subtract(target, hip), hinge)), times(pelvis.frame[0], of("knee")[0] * sign));
  const { middle: knee, end: ankle } = limb(hip, target, kneeWay, THIGH, SHIN);
  const foot = mixFrames(standing.frame, hangingFoot(knee, ankle, hinge, of("ankle")), loose);
  const toe = add(ankle, into(foot, [0, TOE_HEIGHT - ANKLE_HEIGHT, BALL]));
  return { hip, knee, ankle, toe, missed: length(subtract(ankle, target)) };
}

/** The shoulder rides up with a raised arm and forward with one that reaches. */
function shoulderFor(reach, sign) {
  const way = unit(reach);
  const far = clamp(length(reach) / (UPPER_ARM + FOREARM), 0, 1);
  const raise = 28 * clamp((way[1] + 0.35) / 1.35, 0, 1) * far;
  const forward = (way[2] > 0 ? 16 : 12) * way[2] * far;
  const frame = turned(UPRIGHT, [-forward * sign, 0, -raise * sign]);
  return add(outward(COLLAR, sign), into(frame, outward(COLLAR_TO_SHOULDER, sign)));
}

/** Two bones from `start` toward `target`, the joint between them pointing `way`. */
function limb(start, target, way, first, second) {
  const gap = subtract(target, start);
  const along = unit(gap);
  const reach = clamp(length(gap), Math.abs(first - second) + 0.02, (first + second) * 0.999);
  const aside = unit(subtract(way, times(along, dot(way, along))));
  const cos = (first ** 2 + reach ** 2 - second ** 2) / (2 * first * reach);
  const sin = Math.sqrt(Math.max(0, 1 - cos ** 2));
  const middle = add(start, add(times(along, first * cos), times(aside, first * sin)));
  return { middle, end: add(start, times(along, reach)) };
}

/** The foot at the end of a leg that nothing bears. */
function hangingFoot(knee, ankle, hinge, [pointed]) {
  const up = unit(subtract(knee, ankle));
  const forward = unit(cross(hinge, up));
  return turned([cross(up, forward), up, forward], [0, pointed, 0]);
}

/**
 * The foot over a place on the ground: raised toes turn it on its heel, a raised heel on its ball. The higher it is
 * lifted, the more it turns about the ankle instead.
 */
function standingFoot([x, lift, z], [pitch, turn], sign) {
  const flat = turned(UPRIGHT, [turn * sign, 0, 0]);
  const frame = turned(flat, [0, -pitch, 0]);
  const held = 1 - clamp(lift / 0.1, 0, 1);
  const pivot = [0, -ANKLE_HEIGHT * held, (pitch > 0 ? -HEEL : BALL) * held];
  const ankle = subtract(add([x, lift + ANKLE_HEIGHT, z], into(flat, pivot)), into(frame, pivot));
  return { frame, ankle };
}
