// Writes the built-in moves' data file, and the mannequin that performs them. Run it after changing a move; `draw.mjs`
// shows the moves.
import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { buildProgram, root } from "../setup.mjs";
import { mannequin } from "./mannequin.mjs";
import { FPS, MOVES, performed } from "./moves.mjs";
import { touching } from "./touching.mjs";

const source = [
  "src/shared/moves/library.ts",
  "src/shared/rig/mannequin/bones.ts",
  "src/shared/rig/mannequin/motion-clip.ts",
];
const folder = await buildProgram(source);
/**
 * Each TypeScript path is cut to its file name, so "src/shared/moves/library.ts" is imported as
 * "library.js" from the build folder. The exports then merge into one object, in which a later
 * file would win over an earlier one with the same name.
 */
const parts = source.map((file) => import(pathToFileURL(join(folder, file.replace(/.*\/(.*)\.ts$/, "$1.js"))).href));
const studio = Object.assign({}, ...(await Promise.all(parts)));

/**
 * Flattens points into one list and rounds to thousandths: 0.12345 becomes 0.123.
 */
const row = (points) => points.flat().map((value) => Math.round(value * 1000) / 1000);

/**
 * Both checks throw before anything is written, so a move that fails leaves the old data file and
 * mannequin as they were.
 */
const moves = MOVES.map((move) => {
  const figures = performed(move);
  // The index is -1 when no frame is strained, so frame 0 has to count as a find below.
  const strained = figures.findIndex(({ strain }) => strain > 0.01);
  if (strained >= 0) throw new Error(`${move.name}: a foot is out of reach at frame ${strained}`);
  const touch = touching(move);
  if (touch) throw new Error(`${move.name}: ${touch}`);
  return {
    name: move.name,
    about: move.about,
    loop: move.loop,
    fps: FPS,
    frames: figures.map(({ joints }) => row(studio.MOTION_JOINTS.map((joint) => joints[joint]))),
    face: figures.map(({ forward, up }) => row([forward, up])),
  };
});

const file = join(root, "src/shared/moves/built-in.json");
writeFileSync(file, JSON.stringify(moves));
execFileSync("npx", ["biome", "format", "--write", file], { cwd: root, stdio: "inherit" });

mkdirSync(join(root, "resources/mannequin"), { recursive: true });
// The mannequin gets the same rounded numbers as the data file.
writeFileSync(join(root, "resources/mannequin/mannequin.glb"), mannequin(moves, studio));
