// Draws moves as strips of figures, from each of their sides, to be looked at:
//   node scripts/moves/draw.mjs <folder> [move] [first frame] [last frame]
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { MOVES, performed } from "./moves.mjs";
import { LIMBS, TRUNK } from "./touching.mjs";

/**
 * Pixels a metre. The cell sizes below are in metres: a cell is 1.35 * 105 = 141.75 pixels wide
 * and 2.2 * 105 = 231 high, with the ground 15.75 above its lower edge.
 */
const SCALE = 105;
const COLUMNS = 11;
const WIDE = 1.35;
const HIGH = 2.2;
const FLOOR = 0.15;

const LEFT = "#d9824a";
const RIGHT = "#4a86d9";
const BODY = "#b9b4a8";

/** Lines as [from, to, thickness in metres, colour]. */
const BONES = [
  ["shoulder_l", "shoulder_r", 0.11, BODY],
  ["neck", "head", 0.09, BODY],
  ...TRUNK.filter(([name]) => name !== "head").map(([, from, to, half]) => [from, to, 2 * half, BODY]),
  ...["l", "r"].flatMap((side) =>
    LIMBS.map(([, from, to, half]) => [`${from}_${side}`, `${to}_${side}`, 2 * half, side === "l" ? LEFT : RIGHT]),
  ),
];

/** How a point is seen: across the picture, up, and toward the viewer. */
const VIEWS = {
  // The figure faces +z with its left toward +x, so from the front its left side is on the right
  // of the picture. The views only swap axes and signs, so they turn directions as well as places.
  front: ([x, y, z]) => [x, y, z],
  right: ([x, y, z]) => [z, y, -x],
  back: ([x, y, z]) => [-x, y, -z],
  left: ([x, y, z]) => [-z, y, x],
};

function figure({ joints, forward }, view) {
  const at = (name) => view(joints[name]);
  // SVG counts y downward, so height changes its sign.
  const px = ([x, y]) => `${(x * SCALE).toFixed(1)},${(-y * SCALE).toFixed(1)}`;
  // The dark line is 2.5 pixels wider than the coloured one over it, which leaves an outline of
  // 1.25 on each side.
  const line = (a, b, width, colour) =>
    `<path d="M${px(a)}L${px(b)}" stroke="#222" stroke-width="${width * SCALE + 2.5}"/>` +
    `<path d="M${px(a)}L${px(b)}" stroke="${colour}" stroke-width="${width * SCALE}"/>`;
  const parts = BONES.map(([from, to, width, colour]) => ({
    depth: (at(from)[2] + at(to)[2]) / 2,
    svg: line(at(from), at(to), width, colour),
  }));
  const middle = at("head").map((value, i) => (value + at("head_top")[i]) / 2);
  // The nose ends 0.12 m from the middle of the head, just outside the ball's radius of 0.1.
  const nose = view(forward).map((value, i) => middle[i] + value * 0.12);
  // The ball covers the start of the nose. When the nose points toward the viewer, its tip is
  // drawn again on top, as a line without length that the round caps make a dot.
  parts.push({
    depth: middle[2],
    svg: `${line(middle, nose, 0.03, "#e0483e")}<circle cx="${middle[0] * SCALE}" cy="${-middle[1] * SCALE}" r="${0.1 * SCALE}" fill="${BODY}" stroke="#222"/>${nose[2] > middle[2] ? line(nose, nose, 0.03, "#e0483e") : ""}`,
  });
  // The farthest parts come first, so that nearer ones paint over them.
  return parts
    .sort((a, b) => a.depth - b.depth)
    .map((part) => part.svg)
    .join("");
}

function strip(move, first, last) {
  const poses = performed(move);
  // Spreads at most 11 frames evenly: 0 to 24 gives a step of 2.4 and the frames 0, 2, 5, 7 and so
  // on to 24. A short range such as 0 to 4 keeps a step of 1 and fills five columns.
  const step = Math.max(1, (last - first) / (COLUMNS - 1));
  const frames = [];
  // The 0.01 keeps the last frame when adding up fractions lands slightly above it.
  for (let i = 0; i < COLUMNS && first + i * step <= last + 0.01; i++) frames.push(Math.round(first + i * step));
  const cells = Object.values(VIEWS).flatMap((view, row) =>
    frames.map((frame, column) => {
      // The origin of a cell is on the ground in its middle: 70.875, 215.25 for the first one.
      const [x, y] = [(column + 0.5) * WIDE * SCALE, ((row + 1) * HIGH - FLOOR) * SCALE];
      return `<g transform="translate(${x},${y})"><path d="M${-0.6 * SCALE},0H${0.6 * SCALE}M0,4V-4" stroke="#999"/>${figure(poses[frame], view)}<text y="16" fill="#555" text-anchor="middle">${frame}</text></g>`;
    }),
  );
  const [width, height] = [COLUMNS * WIDE * SCALE, Object.keys(VIEWS).length * HIGH * SCALE];
  const title = `${move.name}: ${move.about} (${poses.length} frames${move.loop ? ", loop" : ""})`;
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" fill="none" stroke-linecap="round" font-size="13" font-family="sans-serif"><path d="M0,0H${width}V${height}H0" fill="#fff"/><text x="8" y="20" fill="#000" font-size="18">${title}</text>${cells.join("")}</svg>`;
}

const [folder, only, first, last] = process.argv.slice(2);
if (!folder) throw new Error("say which folder the pictures go to");
mkdirSync(folder, { recursive: true });
// Without a name every move is drawn.
for (const move of MOVES.filter(({ name }) => !only || name === only)) {
  const picture = strip(move, Number(first ?? 0), Number(last ?? performed(move).length - 1));
  await sharp(Buffer.from(picture))
    .png()
    .toFile(join(folder, `${move.name}.png`));
}
