/*
 * Lists the built-in moves as data and turns one of them into solved figures on demand. An entry
 * pairs its texts and timing with a function from the imported modules that gives a pose for a
 * frame number. `performed` hands that pose to `solve`, which works out the joints in metres, the
 * way the head faces and the strain on the legs. Nothing is solved while the table loads, and no
 * result is passed from one frame to the next.
 */
import { dance, interact, pickUp, talk } from "./doing.mjs";
import { cast, death, guard, hurt, hurtHead, jab, punch, shoot, slash } from "./fighting.mjs";
import { fall, jump, land, roll } from "./leaping.mjs";
import { crouch, idle, jog, push, run, sneak, swim, walk } from "./moving.mjs";
import { solve } from "./skeleton.mjs";

/**
 * Lengths count frames, not seconds, so this rate sets how long a move lasts: at 24 the walk's 24
 * frames take one second and the talk's 72 take three.
 */
export const FPS = 24;

/**
 * The built-in moves. `about` becomes the description of an animation that follows the move, so it says what the body
 * does and nothing else. `length` is in frames.
 */
export const MOVES = [
  { name: "idle", about: "stands and breathes", loop: true, length: 60, pose: idle },
  { name: "walk", about: "walks", loop: true, length: 24, pose: walk },
  { name: "jog", about: "jogs", loop: true, length: 18, pose: jog },
  { name: "run", about: "runs fast", loop: true, length: 16, pose: run },
  { name: "crouch", about: "crouches low, looking about", loop: true, length: 48, pose: crouch },
  { name: "sneak", about: "creeps along, bent low", loop: true, length: 36, pose: sneak },
  { name: "roll", about: "rolls forward over its back and stands up", loop: false, length: 33, pose: roll },
  { name: "slash", about: "swings one arm down across its body", loop: false, length: 29, pose: slash },
  { name: "guard", about: "holds both fists up before its face", loop: true, length: 48, pose: guard },
  { name: "jab", about: "jabs with the front fist", loop: false, length: 18, pose: jab },
  { name: "punch", about: "punches with the back fist", loop: false, length: 26, pose: punch },
  { name: "cast", about: "draws both hands back and thrusts them forward", loop: false, length: 36, pose: cast },
  { name: "shoot", about: "aims with both hands, which kick up and settle", loop: false, length: 18, pose: shoot },
  { name: "hurt", about: "doubles over and stumbles back", loop: false, length: 22, pose: hurt },
  { name: "hurt_head", about: "reels back, its head snapping aside", loop: false, length: 24, pose: hurtHead },
  { name: "death", about: "staggers, drops and lies still on its back", loop: false, length: 48, pose: death },
  { name: "jump", about: "crouches and jumps up", loop: false, length: 20, pose: jump },
  { name: "fall", about: "falls, arms spread", loop: true, length: 24, pose: fall },
  { name: "land", about: "lands on its feet and stands up", loop: false, length: 22, pose: land },
  { name: "interact", about: "reaches out with one hand and turns it", loop: false, length: 36, pose: interact },
  { name: "pick_up", about: "bends down, grasps and stands up", loop: false, length: 46, pose: pickUp },
  { name: "push", about: "leans forward and pushes with both hands", loop: true, length: 32, pose: push },
  { name: "swim", about: "swims", loop: true, length: 40, pose: swim },
  { name: "dance", about: "dances from side to side", loop: true, length: 48, pose: dance },
  { name: "talk", about: "talks with its hands", loop: true, length: 72, pose: talk },
];

/** The figure at every frame of a move. A loop ends a frame before its first pose comes round again. */
export function performed({ loop, length, pose }) {
  // The walk, a loop of 24, gives 24 figures for frames 0 to 23, since frame 24 would show the
  // first pose twice in a row. The jump, which doesn't loop and has a length of 20, gives 21 for
  // frames 0 to 20; without the extra one its final pose would be lost.
  return Array.from({ length: loop ? length : length + 1 }, (_, frame) => solve(pose(frame)));
}
