/**
 * Films pictures as the video models do: a figure that stands as it was sent, and then moves. A short real MP4, since the
 * studio decodes and cuts what it gets. Nobody draws new limbs here: the figure's own picture is lifted, stretched and leant,
 * and its two sides swing against each other below the hip.
 */
import { findBrowser } from "../src/main/desktop/browser.ts";
import { launchBrowser } from "../src/main/desktop/launch.ts";
import { type LibraryMove, MOTION_JOINTS, MOTION_LIBRARY, type MotionJoint } from "../src/shared/moves/library.ts";
import { type Encoded, mp4 } from "./mp4.ts";

/**
 * Frame numbers in a plan count at this rate, so whoever decodes the clip must take 24 pictures a
 * second to find its segments.
 */
const FPS = 24;
const [WIDTH, HEIGHT] = [1280, 720];
/** Where the feet are, and how tall a standing figure is, in pixels. */
const GROUND = 0.88 * HEIGHT;
const STANDING = 360;

/** How a figure is at one moment, as shares of its standing height: off the ground, tall, its legs apart, its head ahead. */
type Pose = { lift: number; height: number; stride: number; lean: number };
/**
 * The pose to spread from: a branch of `poseAt` names only what differs from standing.
 */
const STILL: Pose = { lift: 0, height: 1, stride: 0, lean: 0 };

/** What the words of a prompt come to. */
function poseAt(prompt: string, time: number): Pose {
  // `wave` goes round once per unit of time and never stops. `beat` rises and falls once between 0
  // and 1 and stays at 0 from then on, since the time is clamped: an action happens once, then the
  // figure stands.
  const wave = Math.sin(2 * Math.PI * time);
  const beat = Math.max(0, Math.sin(Math.PI * Math.min(1, time)));
  // The first pattern that fits wins, so "a jump attack" is a jump. The patterns are bound only at
  // the start of a word, which lets "jumping" and "walks" fit as well.
  if (/\b(jump|leap|hop)/i.test(prompt)) return { ...STILL, lift: 0.35 * beat, stride: 0.1 * beat };
  if (/\b(attack|strike|slash|swing|punch|hit|hurt)/i.test(prompt))
    return { ...STILL, lean: 0.3 * beat, stride: 0.15 * beat };
  // The clamped time keeps the figure down at the end: from time 1 on it has 0.4 of its height and
  // leans by 0.4.
  if (/\b(die|death|collapse)/i.test(prompt))
    return { ...STILL, height: 1 - 0.6 * Math.min(1, time), lean: 0.4 * Math.min(1, time) };
  // The legs swing once per unit of time, while the absolute value lifts the body twice, once for
  // each step.
  if (/\b(walk|run|crawl|sneak|step|dash)/i.test(prompt))
    return { ...STILL, stride: 0.22 * wave, lift: 0.015 * Math.abs(wave) };
  // Words that fit nothing give a figure that breathes: 3% taller and shorter, with as small a
  // sway.
  return { ...STILL, height: 1 + 0.03 * wave, lean: 0.03 * wave };
}

/** A clip that begins with the picture that was sent. */
export function filmFrom(picture: string, prompt: string, seconds: number): Promise<Buffer> {
  // Seconds for one unit of a pose's time, which is one full cycle of a walk: 21.6 frames at 0.9.
  const stride = /\b(run|dash|sprint)/i.test(prompt) ? 0.6 : 0.9;
  // Eight still frames come first, and the time of the movement counts from behind them. In a
  // walk, frame 35 is at (35 - 8) / 24 / 0.9 = 1.25 cycles, where the legs are furthest apart.
  const poses = Array.from({ length: Math.round(seconds * FPS) }, (_, i) =>
    i < 8 ? STILL : poseAt(prompt, (i - 8) / FPS / stride),
  );
  // As a whole picture it has its background taken from its first pixel, and the figure stays
  // where it was drawn.
  return film({ pictures: [picture], isWhole: true }, poses);
}

/**
 * Segments are frame numbers in the film, `start` included and `end` not; `to` equals `end` here.
 * `heights` has one list per view, with the figure's height in pixels for each frame of the film,
 * the still ones included.
 */
export type Plan = {
  fps: number;
  segments: { move: string; start: number; end: number; to: number }[];
  heights: number[][];
};

/** A plan in which the figure performs moves of the library one after another, and its film with all its views side by side. */
export function filmMoves(
  moves: readonly string[],
  characters: readonly string[],
): { plan: Plan; clip: Promise<Buffer> } {
  // All moves go into this one list, so its length is the number of the next frame. The starts and
  // ends below are read from it, which makes the order of the pushes matter.
  const poses: Pose[] = Array<Pose>(12).fill(STILL);
  const segments = moves.map((name) => {
    const move = MOTION_LIBRARY.moves.find((known) => known.name === name);
    // A library move gives one film frame for each of its own frames, without resampling. A name
    // that the library lacks is read as a prompt and lasts one second.
    const frames = move ? posesOf(move) : Array.from({ length: FPS }, (_, i) => poseAt(name, i / FPS));
    // A loop below 36 frames is filmed twice, so that its repetition can be seen. Unknown names
    // count as loops: their 24 frames become 48, and the segment covers both rounds.
    const isShort = (move?.loop ?? true) && frames.length < 1.5 * FPS;
    // Seven still frames on either side belong to no segment. If the first move is an unknown
    // name, it starts at 12 + 7 = 19 and ends at 67, and the next one starts at 67 + 7 + 7 = 81.
    poses.push(...Array<Pose>(7).fill(STILL));
    const start = poses.length;
    poses.push(...frames, ...(isShort ? frames : []));
    const end = poses.length;
    poses.push(...Array<Pose>(7).fill(STILL));
    return { move: name, start, end, to: end };
  });
  // Brings short plans up to 120 frames. It has to come before the heights, which need an entry
  // for each frame.
  while (poses.length < 5 * FPS) poses.push(STILL);
  // Only the pose's height counts, not its lift: a jumping figure is still 360 pixels tall, while
  // one at 0.4 of its height is 144.
  const heights = characters.map(() => poses.map(({ height }) => Math.round(STANDING * height)));
  // The plan is there at once and the clip is still a promise, so that a caller can answer with
  // the plan while the film is being made.
  return { plan: { fps: FPS, segments, heights }, clip: film({ pictures: characters, isWhole: false }, poses) };
}

/**
 * Turns recorded joints into the few shares that a flat picture can follow. A frame is a flat list
 * with three numbers per joint, in the order of `MOTION_JOINTS`; the second is read as the height,
 * the third as the way ahead.
 */
function posesOf({ frames }: LibraryMove): Pose[] {
  const at = (frame: readonly number[], joint: MotionJoint, axis: number) =>
    frame[3 * MOTION_JOINTS.indexOf(joint) + axis] ?? 0;
  // The measure for the whole move is its tallest moment, but at least 1.5. Without that floor a
  // move that is crouched or lying from start to end would be filmed at full height.
  const tallest = Math.max(...frames.map((frame) => at(frame, "head_top", 1)), 1.5);
  return frames.map((frame) => {
    // The lower toe decides: the figure is off the ground only when both feet are. Toes below zero
    // count as standing.
    const feet = Math.max(0, Math.min(at(frame, "toe_l", 1), at(frame, "toe_r", 1)));
    // Dividing by `tallest` makes shares of a standing figure. The stride is half the distance
    // between the ankles, since the page moves both sides by it in opposite directions. A lying
    // figure keeps a fifth of its height, so that there is something left to see.
    return {
      lift: feet / tallest,
      height: Math.max(0.2, (at(frame, "head_top", 1) - feet) / tallest),
      stride: (at(frame, "ankle_r", 2) - at(frame, "ankle_l", 2)) / 2 / tallest,
      lean: (at(frame, "head", 2) - at(frame, "pelvis", 2)) / tallest,
    };
  });
}

/** Runs in a page, where there are pictures and an encoder. */
const PAGE_SCRIPT = `
  async function figureOf(address, isWhole) {
    const picture = await createImageBitmap(await (await fetch(address)).blob());
    const canvas = new OffscreenCanvas(picture.width, picture.height);
    const context = canvas.getContext("2d");
    context.drawImage(picture, 0, 0);
    const pixels = context.getImageData(0, 0, canvas.width, canvas.height);
    const { data } = pixels;
    const ground = [...data.slice(0, 3)];
    let [left, top, right, bottom] = [canvas.width, canvas.height, 0, 0];
    for (let at = 0; at < data.length; at += 4) {
      if (isWhole && Math.hypot(...ground.map((value, c) => data[at + c] - value)) < 40) data[at + 3] = 0;
      if (data[at + 3] < 128) continue;
      const [x, y] = [(at / 4) % canvas.width, Math.floor(at / 4 / canvas.width)];
      [left, top, right, bottom] = [Math.min(left, x), Math.min(top, y), Math.max(right, x + 1), Math.max(bottom, y + 1)];
    }
    context.putImageData(pixels, 0, 0);
    return { canvas, left, top, w: Math.max(1, right - left), h: Math.max(1, bottom - top), ground };
  }

  function draw(context, { canvas, left, top, w, h }, x, feet, scale, { lift, height, stride, lean }) {
    const hip = 0.62;
    // Below the hip the two sides swing against each other; above it the figure leans.
    const part = (from, to, fromX, toX, shear, base) => {
      context.setTransform(scale, 0, shear * scale, scale * height, x, feet - lift * h * scale);
      context.drawImage(canvas, left + fromX * w, top + from * h, (toX - fromX) * w, (to - from) * h,
        (fromX - 0.5) * w - shear * (base - 1) * h, (from - 1) * h, (toX - fromX) * w, (to - from) * h);
    };
    part(hip, 1, 0, 0.52, -stride / (1 - hip), hip);
    part(hip, 1, 0.48, 1, stride / (1 - hip), hip);
    part(0, hip + 0.02, 0, 1, -lean, hip);
  }

  async function film(pictures, isWhole, poses, [width, height, fps, ground, standing]) {
    const figures = await Promise.all(pictures.map((address) => figureOf(address, isWhole)));
    const canvas = new OffscreenCanvas(width, height);
    const context = canvas.getContext("2d", { willReadFrequently: true });
    const chunks = [];
    let description;
    const encoder = new VideoEncoder({
      output(chunk, about) {
        const bytes = new Uint8Array(chunk.byteLength);
        chunk.copyTo(bytes);
        chunks.push({ isKey: chunk.type === "key", data: bytes.toBase64?.() ?? btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join("")) });
        const told = about?.decoderConfig?.description;
        if (told) description = btoa(String.fromCharCode(...new Uint8Array(told.buffer ?? told)));
      },
      error(problem) { throw problem; },
    });
    encoder.configure({ codec: "avc1.42001f", width, height, bitrate: 4e6, framerate: fps, avc: { format: "avc" } });
    for (const [i, pose] of poses.entries()) {
      context.resetTransform();
      context.fillStyle = isWhole ? "rgb(" + figures[0].ground + ")" : "white";
      context.fillRect(0, 0, width, height);
      for (const [part, figure] of figures.entries()) {
        const { canvas: sent, left, top, w, h } = figure;
        // A picture that was sent whole stays where it is; others stand in a row.
        if (isWhole) draw(context, figure, ((left + w / 2) * width) / sent.width, ((top + h) * height) / sent.height, height / sent.height, pose);
        else draw(context, figure, ((part + 0.5) * width) / figures.length, ground, standing / h, pose);
      }
      const frame = new VideoFrame(canvas, { timestamp: (i * 1e6) / fps, duration: 1e6 / fps });
      encoder.encode(frame, { keyFrame: i % 48 === 0 });
      frame.close();
    }
    await encoder.flush();
    return { chunks, description };
  }
`;

/**
 * Draws and encodes in a browser of its own, then wraps the encoded chunks as an MP4 here. Each
 * call starts and closes one browser.
 */
async function film(sent: { pictures: readonly string[]; isWhole: boolean }, poses: readonly Pose[]): Promise<Buffer> {
  const browser = await launchBrowser(findBrowser() ?? "", ["about:blank"], true);
  try {
    const [page] = await browser.pages();
    await page?.goto(new URL(".", import.meta.url).href); // browsers encode only for pages that they trust
    // Evaluated as text, the script leaves its functions as globals of the page, where the call
    // below finds `film`. It must come after the page has been opened, since going elsewhere would
    // drop them.
    await page?.evaluate(PAGE_SCRIPT);
    // The order matters twice: the arguments are those of the page's `film`, and the last list is
    // taken apart there by position.
    const args = [sent.pictures, sent.isWhole, poses, [WIDTH, HEIGHT, FPS, GROUND, STANDING]];
    const encoded = (await page?.evaluate(`film(${args.map((arg) => JSON.stringify(arg)).join()})`)) as Encoded;
    return mp4(encoded, { width: WIDTH, height: HEIGHT, fps: FPS });
  } finally {
    // Also when drawing or encoding fails, so that no browser process is left behind.
    await browser.close();
  }
}
