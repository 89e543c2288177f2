import { clamp } from "../../../shared/numbers.ts";

/** Where a picture stands in the viewer: its scale, and its middle seen from the window's, in window pixels. */
export type View = { scale: number; x: number; y: number };
export type Size = { width: number; height: number };
type Point = { x: number; y: number };

/** What a picture that fits leaves free for the bars above and below it. */
const MARGIN = { side: 56, top: 60, bottom: 84 };
/** A picture that fits stands in the middle between the bars. */
const MIDDLE: Point = { x: 0, y: (MARGIN.top - MARGIN.bottom) / 2 };
const MAX_SCALE = 32;
/** A small picture is made larger by whole steps only, so that its pixels stay equal. */
const MOST_ENLARGED = 8;

export function roomOf(window: Size): Size {
  return { width: window.width - 2 * MARGIN.side, height: window.height - MARGIN.top - MARGIN.bottom };
}

/** The scale at which a picture fits. */
export function fitScale(picture: Size, room: Size): number {
  if (Math.min(picture.width, picture.height, room.width, room.height) <= 0) return 1;
  const scale = Math.min(room.width / picture.width, room.height / picture.height);
  return scale < 1 ? scale : Math.min(Math.floor(scale), MOST_ENLARGED);
}

function clampScale(scale: number, fit: number): number {
  return clamp(scale, Math.min(fit, 1) / 2, MAX_SCALE);
}

/** Changes the scale, and leaves the spot of the picture that is under a point where it is. */
export function zoomAt(view: View, wanted: number, fit: number, at: Point = MIDDLE): View {
  const scale = clampScale(wanted, fit);
  const times = scale / view.scale;
  return { scale, x: at.x - (at.x - view.x) * times, y: at.y - (at.y - view.y) * times };
}

export function fitted(fit: number): View {
  return { scale: fit, ...MIDDLE };
}

export function isFitted({ scale, x, y }: View, fit: number): boolean {
  return Math.abs(scale - fit) < 1e-6 && x === MIDDLE.x && y === MIDDLE.y;
}

/** By how much a turn of the wheel changes the scale; some mice count in lines. */
export function wheelFactor({ deltaY, deltaMode }: Pick<WheelEvent, "deltaY" | "deltaMode">): number {
  return Math.exp(-deltaY * (deltaMode === 1 ? 33 : 1) * 0.0025);
}

/** What a double click on the picture does: nearer, or back to where all of it is seen. */
export function toggled(view: View, fit: number, at: Point): View {
  return view.scale <= fit * 1.01 ? zoomAt(view, Math.max(1, 2 * fit), fit, at) : fitted(fit);
}
