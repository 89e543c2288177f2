import type { SpriteSheetRef } from "../../shared/design/records/animation.ts";
import type { HandFrame } from "../../shared/design/records/traits.ts";
import { round2 } from "../../shared/numbers.ts";
import type { Point } from "../../shared/pictures/raster.ts";

/** Where the shoulder is when a frame says nothing of it. */
const usualShoulder = (width: number, height: number): Point => ({ x: width / 2, y: 0.3 * height });

/**
 * The shoulder that a figure's arms hang on: the point nearest to the lines of them all. Hands that the user has placed
 * don't count, so that it stays where it is while they place one after the other.
 */
export function shoulderFrom(hands: readonly HandFrame[], width: number, height: number): Point {
  let [a, b, c, rx, ry, lines] = [0, 0, 0, 0, 0, 0];
  for (const { x, y, angle, source } of hands) {
    if (source === "user") continue;
    const turn = (angle * Math.PI) / 180;
    const [dx, dy] = [Math.cos(turn), Math.sin(turn)];
    const [m00, m01, m11] = [1 - dx * dx, -dx * dy, 1 - dy * dy];
    a += m00;
    b += m01;
    c += m11;
    rx += m00 * x + m01 * y;
    ry += m01 * x + m11 * y;
    lines++;
  }
  const det = a * c - b * b;
  if (lines < 2 || Math.abs(det) <= 0.001) return usualShoulder(width, height);
  return { x: (c * rx - b * ry) / det, y: (a * ry - b * rx) / det };
}

/** The hands of a sheet once the user has placed that of one frame. Frames that had none get a guess. */
export function placedHands(
  { frames, frameWidth, frameHeight, hands }: Pick<SpriteSheetRef, "frames" | "frameWidth" | "frameHeight" | "hands">,
  frame: number,
  point: Point,
): HandFrame[] {
  const [x, y] = [round2(point.x), round2(point.y)];
  const shoulder = hands ? shoulderFrom(hands, frameWidth, frameHeight) : usualShoulder(frameWidth, frameHeight);
  const angle = round2((Math.atan2(y - shoulder.y, x - shoulder.x) * 180) / Math.PI);
  return Array.from({ length: frames }, (_, i) =>
    i === frame
      ? { x, y, angle, source: "user" as const }
      : (hands?.[i] ?? { x: frameWidth / 2, y: frameHeight / 2, angle: 0, source: "estimated" as const }),
  );
}
