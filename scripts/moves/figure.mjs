// The mannequin's body in wooden pieces, as it stands at ease: metres, y up, facing +z, its left toward +x.
import { add, cross, length, mix, subtract, times, UPRIGHT, unit } from "./vectors.mjs";

const WOOD = [208, 198, 180];
const JOINT = [138, 124, 104];

/** Around a piece, and over each of its round ends. */
const SIDES = 16;
const RINGS = 5;

/**
 * Every piece is what a ball fills that changes its size on the way from one place to another. It belongs to the bone of
 * a joint and goes where that bone goes.
 */
function piecesOf(at) {
  const pieces = [];
  /** `wide` stretches it from side to side. */
  const piece = (joint, from, to, sizes, colour = WOOD, wide = 1) =>
    pieces.push({ joint, from, to, sizes, colour, wide });
  const ball = (joint, size) => piece(joint, at[joint], at[joint], [size, size], JOINT);
  const beside = (joint, x, y = 0, z = 0) => add(at[joint], [x, y, z]);

  piece("pelvis", beside("pelvis", 0, 0.02, 0.002), beside("chest", 0, 0.01), [0.083, 0.08], JOINT, 1.3);
  piece("pelvis", beside("pelvis", 0, -0.025, -0.006), beside("pelvis", 0, 0.04, 0), [0.09, 0.092], WOOD, 1.45);
  piece("chest", beside("chest", 0, -0.005, 0.004), beside("chest", 0, 0.125, 0.002), [0.09, 0.084], WOOD, 1.5);
  piece("chest", beside("shoulder_r", 0.045), beside("shoulder_l", -0.045), [0.054, 0.054]);
  piece("chest", beside("neck", 0, -0.05, -0.008), beside("neck", 0, 0.015), [0.068, 0.046]);
  piece("neck", at.neck, at.head, [0.046, 0.044], JOINT);
  piece("head", beside("head_top", 0, -0.092, -0.008), beside("head", 0, 0.012, 0.03), [0.092, 0.06]);
  piece("head", beside("head", 0, 0.058, 0.088), beside("head", 0, 0.036, 0.106), [0.009, 0.014]);

  for (const side of ["l", "r"]) {
    const [shoulder, elbow, wrist, hand] = ["shoulder", "elbow", "wrist", "hand"].map((name) => `${name}_${side}`);
    piece(shoulder, at[shoulder], at[elbow], [0.048, 0.036]);
    ball(elbow, 0.038);
    piece(elbow, at[elbow], at[wrist], [0.036, 0.026]);
    piece(wrist, mix(at[wrist], at[hand], 0.15), at[hand], [0.026, 0.029]);
    piece(hand, at[hand], add(at[hand], times(unit(subtract(at[hand], at[wrist])), 0.045)), [0.026, 0.019]);

    const [hip, knee, ankle, toe] = ["hip", "knee", "ankle", "toe"].map((name) => `${name}_${side}`);
    piece(hip, at[hip], at[knee], [0.078, 0.052]);
    ball(knee, 0.054);
    piece(knee, at[knee], at[ankle], [0.05, 0.033]);
    piece(knee, mix(at[knee], beside(ankle, 0, 0, -0.03), 0.2), mix(at[knee], at[ankle], 0.6), [0.05, 0.042]);
    // The sole is flat: each end of the foot stands on the ground.
    const forward = unit(subtract(at[toe], [at[ankle][0], at[toe][1], at[ankle][2]]));
    const onGround = ([x, , z], size) => [x, size, z];
    const heel = onGround(add(at[ankle], times(forward, -0.035)), 0.034);
    piece(ankle, at[ankle], heel, [0.035, 0.034]);
    piece(ankle, at[ankle], onGround(at[toe], 0.028), [0.033, 0.028]);
    piece(ankle, heel, onGround(at[toe], 0.028), [0.034, 0.028]);
    piece(toe, onGround(at[toe], 0.028), onGround(add(at[toe], times(forward, 0.045)), 0.021), [0.028, 0.021]);
  }
  return pieces;
}

/** All pieces as one surface: for each corner its place, normal, colour and joint, and three corners a triangle. */
export function surfaceOf(at) {
  const surface = { places: [], normals: [], colours: [], joints: [], triangles: [] };
  for (const piece of piecesOf(at)) addPiece(surface, piece);
  return surface;
}

function addPiece(surface, { joint, from, to, sizes, colour, wide }) {
  const gap = length(subtract(to, from));
  const y = gap > 0 ? unit(subtract(to, from)) : UPRIGHT[1];
  const x = unit(cross(y, Math.abs(y[2]) < 0.9 ? UPRIGHT[2] : UPRIGHT[0]));
  const z = cross(x, y);
  // Where the flanks touch the balls, as an angle from the equator.
  const tilt = gap > 0 ? Math.asin(Math.max(-1, Math.min(1, (sizes[0] - sizes[1]) / gap))) : 0;
  const rings = [];
  for (let i = 0; i <= RINGS; i++) rings.push([from, sizes[0], -Math.PI / 2 + ((tilt + Math.PI / 2) * i) / RINGS]);
  for (let i = 0; i <= RINGS; i++) rings.push([to, sizes[1], tilt + ((Math.PI / 2 - tilt) * i) / RINGS]);

  const first = surface.places.length;
  for (const [centre, size, angle] of rings) {
    for (let side = 0; side < SIDES; side++) {
      const around = (side / SIDES) * 2 * Math.PI;
      const out = add(times(x, Math.cos(around)), times(z, Math.sin(around)));
      const normal = add(times(out, Math.cos(angle)), times(y, Math.sin(angle)));
      surface.places.push(add(centre, times([normal[0] * wide, normal[1], normal[2]], size)));
      surface.normals.push(unit([normal[0] / wide, normal[1], normal[2]]));
      surface.colours.push(colour);
      surface.joints.push(joint);
    }
  }
  for (let ring = 0; ring + 1 < rings.length; ring++) {
    for (let side = 0; side < SIDES; side++) {
      const [a, b] = [side, (side + 1) % SIDES].map((one) => first + ring * SIDES + one);
      surface.triangles.push([a, a + SIDES, b], [b, a + SIDES, b + SIDES]);
    }
  }
}
