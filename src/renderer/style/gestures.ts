import { type PointerEvent, useRef, useState } from "react";
import type { StoreApi } from "zustand/vanilla";
import type { Design } from "../../shared/design/design.ts";
import type { MoodPin } from "../../shared/design/records/style.ts";
import { type Edit, type Failure, fail } from "../../shared/edits/edit.ts";
import type { Box } from "../../shared/look/moodboard.ts";
import { clamp } from "../../shared/numbers.ts";
import { useBlueprint } from "../state/blueprint.ts";
import { type Point, picked, pinBox, snapTo, toBoard, type View } from "./board-view.ts";

/** The design takes pins of these widths. */
const MIN_PIN_W = 60;
const MAX_PIN_W = 4000;
/** Until a press has gone this far on the screen, it is a click. */
const DRAG_PX = 3;
/** An answer can be here a moment before the design that it speaks of. */
const FOLLOW_MS = 60;

type Place = Pick<MoodPin, "x" | "y" | "w">;

type Drag = { pointer: number; from: Point; moved: boolean } & (
  | { kind: "pan"; view: View }
  | { kind: "band"; start: Point; keep: ReadonlySet<string> }
  | { kind: "move"; start: Point; origin: readonly MoodPin[]; pin: string; adds: boolean }
  | { kind: "resize"; start: Point; pin: MoodPin }
);

/** Changes some pins as they are by then. One that has been taken off meanwhile stays off. */
export function changePins(
  ids: Iterable<string>,
  change: (pin: MoodPin) => Partial<MoodPin> | undefined,
): (design: Design) => Edit | Failure {
  const wanted = new Set(ids);
  return ({ style }) => {
    const pins = style.moodboard.filter(({ id }) => wanted.has(id)).map((pin) => ({ ...pin, ...change(pin) }));
    return pins.length > 0 ? { type: "mood.pin", pins } : fail("it was taken off meanwhile");
  };
}

/** Where pins go that are dragged by a distance. With the grid, the first one lands on it and the others keep theirs to it. */
export function moved(pins: readonly MoodPin[], { x: dx, y: dy }: Point, snaps: boolean): Map<string, Place> {
  const [first] = pins;
  const by =
    first && snaps ? { x: snapTo(first.x + dx) - first.x, y: snapTo(first.y + dy) - first.y } : { x: dx, y: dy };
  return new Map(pins.map(({ id, x, y, w }) => [id, { x: Math.round(x + by.x), y: Math.round(y + by.y), w }]));
}

/** The width that a pin gets when its corner is dragged. With the grid, its right edge lands on it. */
export function resized({ x, w }: Place, dx: number, snaps: boolean): number {
  const held = (width: number) => clamp(width, MIN_PIN_W, MAX_PIN_W);
  const width = held(w + dx);
  return Math.round(held(snaps ? snapTo(x + width) - x : width));
}

type GestureOptions = {
  view: StoreApi<View>;
  snaps: boolean;
  chosen: ReadonlySet<string>;
  setChosen(pins: ReadonlySet<string>): void;
  readOnly: boolean;
};

/** What the pointer does on the board: select, move, resize, pan, and draw a rubber band. */
export function useGestures({ view, snaps, chosen, setChosen, readOnly }: GestureOptions) {
  const { latest, apply } = useBlueprint();
  const drag = useRef<Drag>(undefined);
  /** Where pins are shown while they are dragged, and until the design has them there. */
  const [moving, setMoving] = useState<ReadonlyMap<string, Place>>(new Map());
  const [band, setBand] = useState<Box>();

  function pointOf({ clientX, clientY, currentTarget }: PointerEvent<HTMLElement>): Point {
    const { left, top } = currentTarget.getBoundingClientRect();
    return { x: clientX - left - currentTarget.clientLeft, y: clientY - top - currentTarget.clientTop };
  }

  /** What a press on a pin selects. Nothing when the pin has just left the selection. */
  function choose(pin: string, adds: boolean): ReadonlySet<string> | undefined {
    if (!adds) return chosen.has(pin) ? chosen : new Set([pin]);
    const next = new Set(chosen);
    if (!next.delete(pin)) return next.add(pin);
    setChosen(next);
    return undefined;
  }

  function onPointerDown(event: PointerEvent<HTMLElement>): void {
    const target = event.target as Element;
    const isMain = event.button === 0;
    if (target.closest("[data-own]") || (!isMain && event.button !== 1) || drag.current) return;
    const frame = event.currentTarget;
    frame.focus({ preventScroll: true }); // a note that is being written is saved by that
    frame.setPointerCapture(event.pointerId);
    const from = pointOf(event);
    const press = { pointer: event.pointerId, from, moved: false };
    const start = toBoard(view.getState(), from);
    const { moodboard } = latest().style;
    const pin = isMain && moodboard.find(({ id }) => id === target.closest<HTMLElement>("[data-pin]")?.dataset.pin);
    if (pin && target.closest("[data-handle]")) {
      setChosen(new Set([pin.id]));
      drag.current = { ...press, kind: "resize", start, pin };
    } else if (pin) {
      const adds = event.shiftKey || event.ctrlKey || event.metaKey;
      const next = choose(pin.id, adds);
      if (!next) return;
      setChosen(next);
      if (!readOnly)
        drag.current = {
          ...press,
          kind: "move",
          start,
          pin: pin.id,
          adds,
          origin: moodboard.filter(({ id }) => next.has(id)),
        };
    } else if (isMain && event.shiftKey) drag.current = { ...press, kind: "band", start, keep: chosen };
    else drag.current = { ...press, kind: "pan", view: view.getState() };
  }

  function onPointerMove(event: PointerEvent<HTMLElement>): void {
    const now = drag.current;
    if (!now || now.pointer !== event.pointerId) return;
    const point = pointOf(event);
    const by = { x: point.x - now.from.x, y: point.y - now.from.y };
    now.moved ||= now.kind === "band" || Math.hypot(by.x, by.y) >= DRAG_PX;
    if (!now.moved) return;
    const at = toBoard(view.getState(), point);
    if (now.kind === "pan") view.setState({ x: now.view.x + by.x, y: now.view.y + by.y });
    else if (now.kind === "move") {
      setMoving(moved(now.origin, { x: at.x - now.start.x, y: at.y - now.start.y }, snaps));
    } else if (now.kind === "resize") {
      const { id, x, y } = now.pin;
      setMoving(new Map([[id, { x, y, w: resized(now.pin, at.x - now.start.x, snaps) }]]));
    } else {
      const { x, y } = now.start;
      setBand({ x: Math.min(x, at.x), y: Math.min(y, at.y), w: Math.abs(at.x - x), h: Math.abs(at.y - y) });
      const boxes = latest().style.moodboard.map((pin) => ({ id: pin.id, ...pinBox(pin) }));
      setChosen(new Set([...now.keep, ...picked(boxes, now.start, at)]));
    }
  }

  function onPointerUp(event: PointerEvent<HTMLElement>): void {
    const now = drag.current;
    if (!now || now.pointer !== event.pointerId) return;
    drag.current = undefined;
    setBand(undefined);
    if (now.kind === "pan" && !now.moved && event.button === 0) setChosen(new Set());
    // A press on one of several leaves them together only to be dragged.
    if (now.kind === "move" && !now.moved && !now.adds) setChosen(new Set([now.pin]));
    if (now.moved && (now.kind === "move" || now.kind === "resize")) void keep(now.kind, moving);
  }

  async function keep(kind: "move" | "resize", places: ReadonlyMap<string, Place>): Promise<void> {
    const change = ({ id }: MoodPin) => {
      const place = places.get(id);
      return place && (kind === "resize" ? { w: place.w } : { x: place.x, y: place.y });
    };
    // A refusal has been said by then, and the pins go back to where they are.
    const result = await apply(changePins(places.keys(), change)).catch(() => undefined);
    const end = () => setMoving((shown) => (shown === places ? new Map() : shown));
    if (result?.ok) setTimeout(end, FOLLOW_MS);
    else end();
  }

  return { moving, band, bind: { onPointerDown, onPointerMove, onPointerUp, onPointerCancel: onPointerUp } };
}
