// Writes the built-in moves' data file. Run it after changing a move; `draw.mjs` shows the moves.
import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { FPS, MOVES, performed } from "./moves.mjs";

/** The order in which a frame's row lists the joints. */
const JOINTS = [
  ...["pelvis", "chest", "neck", "head", "head_top"],
  ...["shoulder_l", "elbow_l", "wrist_l", "hand_l"],
  ...["shoulder_r", "elbow_r", "wrist_r", "hand_r"],
  ...["hip_l", "knee_l", "ankle_l", "toe_l"],
  ...["hip_r", "knee_r", "ankle_r", "toe_r"],
];

const row = (points) => points.flat().map((value) => Math.round(value * 1000) / 1000);

const moves = MOVES.map((move) => {
  const figures = performed(move);
  const strained = figures.findIndex(({ strain }) => strain > 0.01);
  if (strained >= 0) throw new Error(`${move.name}: a foot is out of reach at frame ${strained}`);
  return {
    name: move.name,
    about: move.about,
    loop: move.loop,
    fps: FPS,
    frames: figures.map(({ joints }) => row(JOINTS.map((joint) => joints[joint]))),
    face: figures.map(({ forward, up }) => row([forward, up])),
  };
});

const file = fileURLToPath(new URL("../../src/shared/moves/built-in.json", import.meta.url));
writeFileSync(file, JSON.stringify(moves));
execFileSync("npx", ["biome", "format", "--write", file], { stdio: "inherit" });
