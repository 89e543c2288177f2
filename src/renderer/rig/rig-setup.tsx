/*
 * Lets the user set up a rig's rest pose on a canvas, over a faint picture of the object. Pointer,
 * wheel and keys are all turned into functions from rig to rig. Such a function is first applied
 * to the saved rig for display, then sent through side.changeRig, and dropped once that is done.
 * Drags and wheel turns show their result before they are sent. Drawing and hit testing both work
 * from the displayed rig, so the hand meets what the eye sees.
 */
import { type KeyboardEvent, type PointerEvent, useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { spriteVersion } from "../../shared/design/records/image.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Rig } from "../../shared/design/records/rig.ts";
import { gameFile } from "../../shared/games.ts";
import type { Pair } from "../../shared/rig/limbs.ts";
import { rigHeight } from "../../shared/rig/pose.ts";
import { MotionForm } from "../forms/rig-forms.tsx";
import { Checkbox } from "../kit/fields/choices.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint } from "../state/blueprint.ts";
import { COLOURS, drawGround, drawPart, markPart, pictureOf, placed, type View } from "./draw-rig.ts";
import { PartFields } from "./part-fields.tsx";
import { partAt, pivotOf } from "./posing.ts";
import styles from "./preview.module.css";
import { movePart, movePivot, restStates, scalePart } from "./rest-pose.ts";
import { loadPicture, useCrisp, usePartImages } from "./rig-pictures.ts";
import type { RigSide } from "./use-rig.ts";

/**
 * Side of the square canvas in its own units. The real pixel count is this times k, and pointer
 * places are converted back to these units.
 */
const SETUP = 320;
/**
 * Milliseconds without a wheel event after which the resizing so far is sent.
 */
const WHEEL_MS = 350;
/**
 * Growing multiplies by this and shrinking divides by it, so one step each way gives the old size
 * again: 1.04 / 1.04 = 1.
 */
const STEP = 1.04;

/**
 * A function instead of a finished rig, so the same change can be applied to the saved rig for
 * display and handed to changeRig.
 */
type Change = (rig: Rig) => Rig;
type ArtView = "cut" | "side" | "up";

/** The object's picture from a side, once it is there. */
function useArt(gameId: string, { image }: BoardNode, view: ArtView): HTMLImageElement | undefined {
  const [art, setArt] = useState<HTMLImageElement>();
  // "cut" is measured by the sprite, the other views by their own entry. A missing entry gives no
  // address and so no picture.
  const size = view === "cut" ? image?.sprite : image?.views?.[view];
  // The version is part of the address, so a picture with a new version is loaded although its id
  // is the same.
  const src = image?.sprite && size && gameFile(gameId, `images/${image.id}.${view}.png?v=${spriteVersion(size)}`);
  useEffect(() => {
    // Loads can end out of order or after the component has gone. The flag belongs to one run of
    // the effect, so a late picture for an old address is dropped; until the new one arrives the
    // old one stays.
    let isGone = false;
    if (!src) setArt(undefined);
    else void loadPicture(src).then((picture) => !isGone && setArt(picture ?? undefined));
    return () => {
      isGone = true;
    };
  }, [src]);
  return art;
}

type RigSetupProps = {
  object: BoardNode;
  rig: Rig;
  side: RigSide;
  selected: string | undefined;
  /**
   * Called with undefined when nothing is selected any more.
   */
  onSelect(part: string | undefined): void;
  view: ArtView;
};

/** The rest pose over the object's own picture: parts are moved, sized and turned there until they cover it. */
export function RigSetup({ object, rig, side, selected, onSelect, view: artView }: RigSetupProps) {
  const { id: gameId } = useBlueprint();
  const readOnly = useReadOnly();
  const canvas = useRef<HTMLCanvasElement>(null);
  const [hasPicture, setHasPicture] = useState(true);
  /** What the hand is doing to the rig, which the design doesn't have yet. */
  const [change, setChange] = useState<{ of: Change }>();
  // A ref, since several moves can come before the next render. `from` is in rig units, and `of`
  // stays unset until the pointer moves, so a mere click sends nothing.
  const drag = useRef<{ part: string; pivot: boolean; from: Pair; of?: Change }>(null);
  const wheel = useRef<{ of: Change; timer: ReturnType<typeof setTimeout> }>(null);

  const k = useCrisp(canvas, SETUP);
  const pictures = usePartImages(gameId, rig);
  const art = useArt(gameId, object, artView);
  const live = useMemo(() => change?.of(rig) ?? rig, [change, rig]);
  const states = useMemo(() => restStates(live), [live]);
  // Taken from the saved rig, not the live one, so the picture keeps its height in rig units while
  // parts are dragged over it.
  const artHeight = rig.height ?? rigHeight(rig);
  // The taller of rig and picture, with a tenth to spare, fills 78% of the canvas. At a height of
  // 96 for both this is 249.6 / 105.6, about 2.36. The floor of 8 keeps a tiny or empty rig from a
  // huge or infinite scale.
  const scale = (SETUP * 0.78) / Math.max(8, 1.1 * Math.max(rigHeight(live), artHeight));
  // Puts the rig's origin at (160, 288) on the canvas: centred, on the ground line. Up is negative
  // y.
  const view = useMemo((): View => ({ scale, ox: SETUP / 2, oy: 0.9 * SETUP }), [scale]);

  async function send(of: Change): Promise<void> {
    // The wrapper gives each change an identity, so a change begun during the wait isn't cleared
    // when this one ends. It also keeps React from calling the function as a state updater.
    const sent = { of };
    setChange(sent);
    await side.changeRig(of);
    setChange((now) => (now === sent ? undefined : now));
  }

  useEffect(() => {
    const pen = canvas.current?.getContext("2d");
    if (!pen) return;
    drawGround(pen, SETUP, view.oy, k);
    if (art && hasPicture) {
      // The picture takes the rig's height, its width follows from its own proportions, and it
      // stands centred on the ground line.
      const height = artHeight * view.scale;
      const width = (height * art.naturalWidth) / art.naturalHeight;
      pen.globalAlpha = 0.35;
      pen.drawImage(art, view.ox - width / 2, view.oy - height, width, height);
    }
    for (const state of states) {
      const part = live.parts[state.index];
      if (!part) continue;
      const toCanvas = placed(state.m, view, 1, k);
      // Hidden parts are drawn faintly instead of left out, so they can still be set up. Over the
      // picture the others let a little of it through.
      pen.globalAlpha = part.hidden ? 0.45 : art && hasPicture ? 0.85 : 1;
      drawPart(pen, live, part, { bend: 0, foot: 0 }, pictureOf(pictures, part), toCanvas);
      pen.globalAlpha = 1;
      if (part.name === selected) markPart(pen, live, part, toCanvas, 1.5 / view.scale, 0);
    }
    const onCanvas = ([x, y]: Pair): Pair => [x * view.scale + view.ox, y * view.scale + view.oy];
    // From here on, drawing is in canvas units, so dots and lines keep their size at any zoom.
    // This second pass comes after all parts, so no part covers a dot.
    pen.setTransform(k, 0, 0, k, 0, 0);
    for (const { name, index } of states) {
      const [x, y] = onCanvas(pivotOf(states, name) ?? [0, 0]);
      const isSelected = name === selected;
      // Only the selected part gets a dashed line to its parent's pivot, and none if no such pivot
      // is found.
      const parent = isSelected ? pivotOf(states, live.parts[index]?.parent) : undefined;
      if (parent) {
        pen.setLineDash([3, 3]);
        pen.strokeStyle = "rgba(245, 165, 36, 0.6)";
        pen.lineWidth = 1;
        pen.beginPath();
        pen.moveTo(...onCanvas(parent));
        pen.lineTo(x, y);
        pen.stroke();
        pen.setLineDash([]);
      }
      pen.beginPath();
      pen.arc(x, y, isSelected ? 6 : 2.5, 0, 2 * Math.PI);
      pen.fillStyle = isSelected ? COLOURS.selected : "rgba(255, 255, 255, 0.6)";
      pen.fill();
      if (!isSelected) continue;
      pen.strokeStyle = "#1b1f27";
      pen.lineWidth = 1.5;
      pen.stroke();
    }
    pen.resetTransform();
  }, [live, states, pictures, art, hasPicture, artHeight, selected, view, k]);

  // The reverse of onCanvas, measured against the size on screen. On a canvas shown 640 wide, a
  // point 320 from its left edge becomes 160, which is x = 0 in the rig.
  function placeOf({ clientX, clientY, currentTarget }: PointerEvent): Pair {
    const { left, top, width, height } = currentTarget.getBoundingClientRect();
    const x = ((clientX - left) / width) * SETUP;
    const y = ((clientY - top) / height) * SETUP;
    return [(x - view.ox) / view.scale, (y - view.oy) / view.scale];
  }

  function onPointerDown(event: PointerEvent): void {
    const from = placeOf(event);
    const pivot = pivotOf(states, selected);
    // The selected part's pivot goes first, within 8 canvas units, so it can be gripped even where
    // it lies outside its part or under another.
    const isOnPivot = pivot && Math.hypot(pivot[0] - from[0], pivot[1] - from[1]) * view.scale <= 8;
    const part = isOnPivot ? selected : partAt(live, states, ...from, 0);
    // Comes before the read-only check: looking at a part is allowed there, dragging isn't. A
    // press beside all parts clears the selection.
    onSelect(part);
    if (!part || readOnly) return;
    drag.current = { part, pivot: isOnPivot || event.altKey, from };
    // Capture keeps the moves and the release coming when the pointer leaves the canvas.
    event.currentTarget.setPointerCapture(event.pointerId);
  }

  function onPointerMove(event: PointerEvent): void {
    if (!drag.current) return;
    const { part, pivot, from } = drag.current;
    const [x, y] = placeOf(event);
    const move = pivot ? movePivot : movePart;
    // Measured from where the drag began and applied to the saved rig, so moves don't add up: from
    // 10 to 12 and then to 15 is a shift of 5, not 7.
    const of: Change = (now) => move(now, part, x - from[0], y - from[1]);
    drag.current.of = of;
    setChange({ of });
  }

  function onPointerUp(): void {
    const of = drag.current?.of; // the page may not have been drawn with it yet
    drag.current = null;
    if (of) void send(of);
  }

  /** Turned quickly, the wheel makes one change. */
  const onWheel = useEffectEvent((event: WheelEvent) => {
    if (!selected || readOnly || event.deltaY === 0) return;
    event.preventDefault();
    const before = wheel.current;
    clearTimeout(before?.timer);
    const factor = event.deltaY < 0 ? STEP : 1 / STEP;
    // Builds on the steps not yet sent, so three notches up scale by 1.04³, about 1.125. Each step
    // keeps the part it was made for, even if the selection changes before the timer runs out.
    const of: Change = (now) => scalePart(before?.of(now) ?? now, selected, factor);
    setChange({ of });
    wheel.current = { of, timer: setTimeout(settleWheel, WHEEL_MS) };
  });
  // Run by the timer and on unmounting. Emptying the ref first means that a turn is sent once.
  const settleWheel = useEffectEvent(() => {
    const turned = wheel.current;
    wheel.current = null;
    clearTimeout(turned?.timer);
    if (turned) void send(turned.of);
  });
  // Added by hand because React's own wheel listeners are passive and can't stop the scrolling.
  // The effect events read current state, so the listener is added once.
  useEffect(() => {
    const area = canvas.current;
    area?.addEventListener("wheel", onWheel, { passive: false }); // the page doesn't scroll under it
    return () => {
      area?.removeEventListener("wheel", onWheel);
      settleWheel(); // whoever goes away at once keeps the size all the same
    };
  }, []);

  function onKeyDown(event: KeyboardEvent): void {
    if (!selected) return;
    const far = event.shiftKey ? 5 : 1;
    // Distances are in rig units, 1 or 5 with shift. Keys not listed give undefined and fall
    // through to the size keys.
    const way = { ArrowLeft: [-far, 0], ArrowRight: [far, 0], ArrowUp: [0, -far], ArrowDown: [0, far] }[event.key];
    if (event.key === "Escape") onSelect(undefined);
    else if (readOnly) return;
    else if (way) void send((now) => (event.altKey ? movePivot : movePart)(now, selected, way[0] ?? 0, way[1] ?? 0));
    else if (event.key === "+" || event.key === "=") void send((now) => scalePart(now, selected, STEP));
    else if (event.key === "-") void send((now) => scalePart(now, selected, 1 / STEP));
    else return;
    // Reached only by keys that did something; the others returned above and keep their usual
    // effect in the browser.
    event.preventDefault();
  }

  // Looked up in the live rig, so the fields follow a drag. A selected name that the rig no longer
  // has brings back the hint and the motion form.
  const part = live.parts.find(({ name }) => name === selected);
  return (
    <div className={styles.preview}>
      <div className={styles.stage}>
        <canvas
          ref={canvas}
          tabIndex={0}
          aria-label="The rest pose"
          width={SETUP * k}
          height={SETUP * k}
          data-posed
          className={styles.canvas}
          onPointerDown={onPointerDown}
          onPointerMove={onPointerMove}
          onPointerUp={onPointerUp}
          onPointerCancel={() => {
            // A cancelled drag is dropped unsent, and the canvas goes back to the saved rig.
            drag.current = null;
            setChange(undefined);
          }}
          onKeyDown={onKeyDown}
        />
        <div className={styles.row}>
          <Checkbox label="Show its image" disabled={false} checked={hasPicture} onChange={setHasPicture} />
          {!part && <span className={styles.hint}>Click a part to set it up.</span>}
        </div>
      </div>
      <div className={styles.inside}>
        {part ? (
          <PartFields key={part.name} rig={live} part={part} side={side} />
        ) : (
          <>
            <p className={styles.hint}>
              The rest pose every animation starts from. Drag a part to move it, drag its dot to move the point it turns
              about, scroll over it to resize, arrows nudge it (alt: its pivot).
            </p>
            <h4>Motion</h4>
            <MotionForm rig={rig} onChange={side.saveRig} />
          </>
        )}
      </div>
    </div>
  );
}
