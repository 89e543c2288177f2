/*
 * Draws the library's moves as films of a flat figure, cuts clips out of them and measures the
 * result against what was drawn. Each pose becomes a cropped picture with its offset in the film,
 * and the stretch that the guided take names goes to the cut. The cut answers with places in that
 * stretch, so the checks look them up there before they compare seams, drift, reach or feet.
 */
import { expect, test } from "vitest";
import { type LibraryMove, MOTION_LIBRARY } from "../../../shared/moves/library.ts";
import { bounds, crop, type Raster } from "../../../shared/pictures/raster.ts";
import { guidedTake, jointAt, performed, type View } from "../testing/performer.ts";
import { cutClip, onTheSpot } from "./cut.ts";
import { type ClipFrame, differ, figureBox, quartered } from "./frames.ts";
import { videoSheet } from "./sheet.ts";

// Every move of the library, performed by a flat figure and cut out of the film again.
const size = { width: 480, height: 270 };
const [idle] = MOTION_LIBRARY.moves as [LibraryMove];
const stance = idle.frames[0]!;

function placed(picture: Raster, time: number): ClipFrame {
  const box = bounds(picture, 0)!;
  return { picture: crop(picture, box), x: box.x, y: box.y, time };
}

/** A guided film of one move; the figure wanders to the right by so many pixels in four seconds. */
function film(move: LibraryMove, view: View, drift = 0) {
  const { poses, start, end } = guidedTake(move, stance);
  // Four seconds are 96 frames at 24 a second: with a drift of 15, frame 48 is drawn 7.5 px to the
  // right.
  const frames = poses.map((pose, i) => placed(performed(pose, view, size.width, size.height, (drift * i) / 96), i));
  return { poses, start, stance: frames[0]!, part: frames.slice(start, end) };
}

const moves = (loop: boolean) => MOTION_LIBRARY.moves.filter((move) => move.loop === loop && move !== idle);
const SECONDS: Readonly<Record<string, number>> = { walk: 0.9, sneak: 0.9, run: 0.6 };

test.each<[View, number]>([
  ["right", 0],
  ["right", 15],
  ["front", 0],
])("seen from the %s, loops close and the body stays where it is, though it wanders %s px", (view, drift) => {
  for (const move of moves(true)) {
    const { poses, part, start } = film(move, view, drift);
    const options = { isRound: true, cycleSeconds: SECONDS[move.name] };
    const cut = cutClip(part, size, "cycle", options);
    const frames = onTheSpot(part, cut);
    // Two lookups: the order holds places in the used list, and that list holds places in the
    // film's part.
    const played = cut.order.map((i) => quartered(frames[cut.used[i]!]!));
    const steps = played.map((frame, i) => differ(frame, played[(i + 1) % played.length]!, 1));
    // The last comparison wraps round to the first picture. It has to leave the list before the
    // mean is taken, or a bad seam would raise its own limit.
    const seam = steps.pop()!;
    const mean = steps.reduce((sum, step) => sum + step, 0) / steps.length;
    expect(seam, `the seam of ${move.name}`).toBeLessThan(1.5 * mean);
    expect(cut.used.length % move.frames.length, `the rounds of ${move.name}`).toBe(0);
    for (const i of cut.used) {
      // The shift that was applied plus the drift that was drawn must cancel out. The drift counts
      // from the film's first frame, hence the start.
      const off = frames[i]!.x - part[i]!.x + (drift * (start + i)) / 96;
      expect(Math.abs(off), `${move.name} at ${i} of ${poses.length}`).toBeLessThan(2);
    }
  }
});

test.each<View>(["right", "front"])("seen from the %s, a blow lands where the hand is furthest", (view) => {
  for (const name of ["slash", "jab", "punch", "cast"]) {
    const move = MOTION_LIBRARY.moves.find((one) => one.name === name)!;
    const { part } = film(move, view);
    const cut = cutClip(part, size, "strike");
    const hit = cut.used[cut.order[cut.impact!]!]!;
    // Reach is measured from the side for both views, because a blow towards the viewer hardly
    // shows in x.
    const reach = move.frames.map((pose) => {
      const hands = (["hand_l", "hand_r"] as const).map(
        (hand) => jointAt(pose, hand, "right", size.width, size.height).x,
      );
      return Math.max(...hands);
    });
    expect(Math.abs(hit - reach.indexOf(Math.max(...reach))), name).toBeLessThanOrEqual(3);
  }
});

test("whatever a figure does, it stands on its sheet's ground, in the middle and in its own size", () => {
  const kinds = { land: "landing", jump: "rise", run: "cycle", death: "through" } as const;
  for (const [name, how] of Object.entries(kinds)) {
    const { part, stance: standing } = film(MOTION_LIBRARY.moves.find((move) => move.name === name)!, "right");
    const cut = cutClip(part, size, how, { stance: standing, isRound: true });
    // The wanted height is the standing figure's own, so the scale is 1 and film pixels can be
    // compared with cell pixels below.
    const sheet = videoSheet(part, cut, figureBox(standing)!.h, { stance: standing })!;
    const feet = sheet.used.map((i, cell) => {
      const { y, h } = figureBox(part[i]!)!;
      return y + h + sheet.drops[cell]! - sheet.box.y - sheet.feet;
    });
    expect(Math.abs(Math.max(...feet)), name).toBeLessThanOrEqual(3);
    if (cut.grounded) expect(Math.min(...feet), name).toBeGreaterThanOrEqual(0);
    expect(Math.abs(sheet.box.x + sheet.box.w / 2 - size.width / 2), name).toBeLessThanOrEqual(3);
    expect(sheet.frameHeight, name).toBe(sheet.box.h);
  }
});
