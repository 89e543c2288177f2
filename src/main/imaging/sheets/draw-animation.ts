import { animationStrips } from "../../../shared/moves/presets.ts";
import type { CutOptions } from "../cutout/background.ts";
import type { PicturePool } from "../pool.ts";

/** The pictures that an animation was drawn in, and how many frames each holds. As PNG files, like all pictures here. */
export type DrawnStrips = { raws: Uint8Array[]; counts: number[] };

/** What was drawn shows no frames to go on with: another drawing may. */
export class NoFrames extends Error {}

type Threads = Pick<PicturePool, "run">;

/** One strip to draw: frames `from` up to `to`. */
export type StripRequest = {
  index: number;
  from: number;
  to: number;
  /** The last frame of the strip before, from which the movement goes on. */
  previous?: Uint8Array;
};

/** Draws an animation in strips of at most eight frames, each after the other. */
export async function drawAnimationStrips(
  pictures: Threads,
  frames: number,
  draw: (strip: StripRequest) => Promise<Uint8Array>,
  options: CutOptions = {},
): Promise<DrawnStrips> {
  const drawn: DrawnStrips = { raws: [], counts: [] };
  for (const [index, { from, to }] of animationStrips(frames).entries()) {
    const strip: StripRequest = { index, from, to };
    if (index > 0) {
      const previous = await pictures.run("lastFrame", drawn.raws.at(-1)!, drawn.counts.at(-1)!, options);
      if (!previous) throw new NoFrames("couldn't find the frames of the first strip to continue from");
      strip.previous = previous;
    }
    drawn.raws.push(await draw(strip));
    drawn.counts.push(to - from);
  }
  return drawn;
}

/** One frame to draw, with what it should look like: its pose in a quick drawing, and the frame before. */
export type FrameRequest = { index: number; pose?: Uint8Array; previous?: Uint8Array };

/**
 * Draws an animation frame by frame, in more detail than a strip has room for. A quick drawing in strips guides it. The
 * result is laid out as strips again, so that what follows is the same for both.
 */
export async function drawAnimationFrames(
  pictures: Threads,
  frames: number,
  guide: () => Promise<DrawnStrips>,
  draw: (frame: FrameRequest) => Promise<Uint8Array>,
  options: CutOptions = {},
): Promise<DrawnStrips> {
  const { raws, counts } = await guide();
  const poses: (Uint8Array | null)[] = [];
  for (const [i, raw] of raws.entries()) {
    const count = counts[i] ?? 0;
    const found = await pictures.run("cutFrames", raw, count, options);
    poses.push(...(found ?? new Array<null>(count).fill(null)));
  }
  const figures: Uint8Array[] = [];
  for (let index = 0; index < frames; index++) {
    const [pose, previous] = [poses[index], figures.at(-1)];
    const raw = await draw({ index, ...(pose && { pose }), ...(previous && { previous }) });
    const figure = await pictures.run("figureOf", raw, options);
    if (!figure) throw new NoFrames(`couldn't find frame ${index + 1} in its image`);
    figures.push(figure);
  }
  const strips = animationStrips(frames).map(({ from, to }) => to - from);
  return { raws: await pictures.run("layStrips", figures, poses.slice(0, frames), strips), counts: strips };
}
