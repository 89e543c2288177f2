/*
 * Shows one facing's frames as a row of cells and turns clicks, keys and drops on them into edits.
 * Holds and events belong to the animation and are sent through change, while a hand belongs to
 * the facing's sheet and is sent through apply. All three are worked out from the live animation,
 * not from the one that was rendered, so that work done in between isn't overwritten. FrameStrip
 * remembers which frame is picked and which event a key has just moved; the cells and chips report
 * back to it, and AddEvent keeps track of its own questions.
 */
import { Plus, X } from "lucide-react";
import { type DragEvent, type KeyboardEvent, type MouseEvent, useState } from "react";
import { isEmptyHanded, sheetFor } from "../../shared/design/node-facts.ts";
import {
  type Animation,
  type AnimEvent,
  AnimEventType,
  type SpriteSheetRef,
} from "../../shared/design/records/animation.ts";
import type { Facing } from "../../shared/design/records/primitives.ts";
import type { HandFrame } from "../../shared/design/records/traits.ts";
import { animationEvents, animationHolds, isUseAnimation, STRIP_FRAMES } from "../../shared/moves/presets.ts";
import { clamp } from "../../shared/numbers.ts";
import type { Point } from "../../shared/pictures/raster.ts";
import { isPixelObject } from "../../shared/planning/stages.ts";
import { Checkbox } from "../kit/fields/choices.tsx";
import { fieldLook } from "../kit/fields/text-fields.tsx";
import { SpritePreview, sheetSrc } from "../kit/pictures/sprite-preview.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { type AnimationProps, newestOf, useAnimation } from "./animation-actions.tsx";
import styles from "./frame-strip.module.css";
import { placedHands, shoulderFrom } from "./hands.ts";

/**
 * Taken from the schema itself, so that a type added there appears in the list without a change
 * here.
 */
const EVENT_TYPES = AnimEventType.options;
/** The types that name something, with what is asked for. */
const NAMED: Partial<Record<AnimEventType, string>> = {
  sound: "sound key",
  vfx: "effect",
  spawn: "object",
  custom: "name",
};
/**
 * The order that clicks go through: ×1, ×2, ×3, ×4, ×0.5, and then ×1 again.
 */
const HOLD_STEPS = [1, 2, 3, 4, 0.5];
/**
 * A type of its own keeps dragged files and text from being taken for events. While something is
 * dragged over a frame the browser reveals its types but not its data, so onDragOver can test
 * nothing else.
 */
const EVENT_DRAG = "application/x-plumora-frame-event";
/**
 * The most height a frame's picture gets in the strip, in CSS pixels.
 */
const CELL_PX = 76;

/**
 * Events carry no id, so they are told apart by what they hold. Of two that are wholly alike the
 * first is taken, which makes no difference to the result.
 */
const isSame = (one: AnimEvent, other: AnimEvent) =>
  one.frame === other.frame && one.type === other.type && one.name === other.name;
/**
 * Sorts a copy and leaves the given list as it is. The sort is stable, so events on the same frame
 * keep their order.
 */
const byFrame = (events: readonly AnimEvent[]) => events.toSorted((a, b) => a.frame - b.frame);

type FrameStripProps = AnimationProps & { facing?: Facing };

/** An animation's drawn frames side by side: how long each is held, what happens on it, and where the hand is. */
export function FrameStrip({ object, animation, facing = "down" }: FrameStripProps) {
  const { id: gameId, apply } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const { change, save } = useAnimation({ object, animation });
  const readOnly = useReadOnly();
  // The frame whose hand can be placed, counted from 0; undefined until a cell is clicked.
  const [picked, setPicked] = useState<number>();
  /** The event that a key has just moved: the focus goes with it. */
  const [moved, setMoved] = useState<AnimEvent>();
  const sheet = sheetFor(animation, facing);
  // A sheet's own count wins over the setting: 8 drawn frames stay 8 cells after the setting is
  // raised to 12, until a new sheet is made.
  const count = sheet?.frames ?? animation.frames;
  // These can be defaults. ownEvents tells whether any are saved with the animation, and the chips
  // are marked by it.
  const events = animationEvents(animation);
  const ownEvents = animation.events.length > 0;
  const holdsOf = (live: Animation) => {
    // Worked out for the number of cells on screen, with 1 wherever no hold is given, so the list
    // has exactly one number per cell.
    const held = animationHolds({ ...live, frames: count });
    return Array.from({ length: count }, (_, frame) => held?.[frame] ?? 1);
  };
  const holds = holdsOf(animation);
  const pixel = isPixelObject(design, object);

  // Starts from the events as they are shown, defaults included, so adding the first event of
  // one's own saves the defaults along with it.
  const addEvent = (event: AnimEvent) => change((live) => ({ events: byFrame([...animationEvents(live), event]) }));
  /** Moves an event to another frame, or away; one that is gone by then stays so. */
  const putEvent = (event: AnimEvent, frame?: number) =>
    change((live) => {
      const now = animationEvents(live);
      // Searches the live list by content, because an index from the render could point at another
      // event by now. If it isn't found, undefined is returned instead of a change.
      const at = now.findIndex((one) => isSame(one, event));
      const moved = frame === undefined ? [] : [{ ...event, frame }];
      // One splice does both jobs: with a frame the event is replaced by its moved copy, and
      // without one it is replaced by nothing.
      return at < 0 ? undefined : { events: byFrame(now.toSpliced(at, 1, ...moved)) };
    });

  function nextHold(frame: number): void {
    change((live) => {
      const now = holdsOf(live);
      // A hold that isn't among the steps has index -1 and so goes to the first one, ×1; from ×0.5
      // the remainder leads back there too.
      const next = HOLD_STEPS[(HOLD_STEPS.indexOf(now[frame] ?? 1) + 1) % HOLD_STEPS.length] ?? 1;
      // Saves the whole list and not just the clicked frame, so default holds become the
      // animation's own with the first click.
      return { holds: now.with(frame, next) };
    });
  }

  // The first click on a cell picks it, and later ones move its hand. The new place comes as a
  // function of the old, so that arrow keys pressed quickly add up from the stored hand and not
  // from the one last rendered.
  function placeHand(frame: number, to: (hand: Point) => Point): void {
    if (!sheet || frame !== picked) {
      setPicked(frame);
      return;
    }
    void apply((design) => {
      const own = newestOf(design, { object, animation })?.animation;
      const live = own && sheetFor(own, facing);
      if (!own || live?.id !== sheet.id) return null; // it was drawn anew: the hand is elsewhere there
      // A frame without a hand starts from its middle: in a frame of 64 by 64, the right arrow key
      // puts the first hand at 33, 32.
      const hand = live.hands?.[frame] ?? { x: live.frameWidth / 2, y: live.frameHeight / 2 };
      const hands = placedHands(live, frame, to(hand));
      return { type: "animation.sheet", nodeId: object.id, id: own.id, facing, sheet: { ...live, hands } };
    });
  }

  function onDrop(event: DragEvent, frame: number): void {
    const index = event.dataTransfer.getData(EVENT_DRAG);
    // Without the test for digits, a drop that carries no event would give an empty string, which
    // Number turns into 0, and the first event would move. An index past the end finds nothing and
    // is dropped too.
    const dragged = /^\d+$/.test(index) && events[Number(index)];
    if (!dragged) return;
    event.preventDefault();
    putEvent(dragged, frame);
  }

  return (
    <div className={styles.strip}>
      {sheet && (
        <span className={styles.played}>
          <SpritePreview
            src={sheetSrc(gameId, sheet)}
            fps={animation.fps}
            holds={holds}
            frames={count}
            frameWidth={sheet.frameWidth}
            frameHeight={sheet.frameHeight}
            pixel={pixel}
          />
        </span>
      )}
      <ol className={styles.frames}>
        {holds.map((hold, frame) => (
          <li
            // biome-ignore lint/suspicious/noArrayIndexKey: a frame is its place
            key={frame}
            aria-label={`Frame ${frame + 1}`}
            onDragOver={(event) => event.dataTransfer.types.includes(EVENT_DRAG) && event.preventDefault()}
            onDrop={(event) => onDrop(event, frame)}
          >
            <FrameCell
              {...{ sheet, frame, pixel }}
              isPicked={picked === frame}
              onPlace={readOnly ? undefined : (to) => placeHand(frame, to)}
            />
            <button
              type="button"
              data-repeats
              disabled={readOnly}
              className={styles.hold}
              data-own={animation.holds !== undefined || undefined}
              data-default={(!animation.holds && hold !== 1) || undefined}
              title={
                animation.holds || hold === 1
                  ? "How long this frame is shown (click to change): longer anticipation or contact frames"
                  : "A default hold for this animation; changing one makes them yours"
              }
              onClick={() => nextHold(frame)}
            >
              ×{hold}
            </button>
            {events.map(
              (event, index) =>
                event.frame === frame && (
                  <EventChip
                    // biome-ignore lint/suspicious/noArrayIndexKey: events have no other name
                    key={index}
                    event={event}
                    index={index}
                    isOwn={ownEvents}
                    isMoved={moved !== undefined && isSame(moved, event)}
                    onMove={(way) => {
                      // At either end the clamp gives the same frame back, and nothing is saved.
                      // It has to return before setMoved, since no chip changes place.
                      const to = clamp(frame + way, 0, count - 1);
                      if (to === frame) return;
                      // The moved chip is drawn anew under another frame and would lose the focus.
                      // Its content with the new frame is remembered, so the chip that matches
                      // takes the focus when it appears, and getting it clears the memory.
                      setMoved({ ...event, frame: to });
                      putEvent(event, to);
                    }}
                    onFocus={() => setMoved(undefined)}
                    onRemove={() => putEvent(event)}
                  />
                ),
            )}
            {!readOnly && <AddEvent frame={frame} onAdd={addEvent} />}
          </li>
        ))}
      </ol>
      <div className={styles.foot}>
        <Checkbox
          label="Use animation (held items follow the arm)"
          checked={isUseAnimation(animation)}
          onChange={(use) => save({ use })}
        />
        {sheet && isEmptyHanded(object) && <span>{handsSummary(sheet)}</span>}
        {!sheet && count > STRIP_FRAMES && <span>Over 8 frames: it's drawn as two strips.</span>}
      </div>
    </div>
  );
}

function handsSummary({ hands, rows }: Pick<SpriteSheetRef, "hands" | "rows">): string {
  // Missing hands count as 0 for any source. With 6 from markers and 2 placed by the user, the
  // line reads "Hands: 6 found, 0 estimated, 2 placed."
  const from = (source: HandFrame["source"]) => hands?.filter((hand) => hand.source === source).length ?? 0;
  let text = `Hands: ${from("marker")} found, ${from("estimated")} estimated, ${from("user")} placed.`;
  // Has to be asked before the estimates: in an empty list 0 estimated equals 0 hands, and the
  // text would speak of guesses.
  if (!hands?.length) text = "No hands: remake it to find them.";
  else if (from("estimated") === hands.length) {
    text = "No marker was found: the hands are guesses; place them, or remake the animation.";
  }
  return rows > 1 ? `${text} Drawn as two strips.` : text;
}

type FrameCellProps = {
  sheet: SpriteSheetRef | undefined;
  frame: number;
  pixel: boolean;
  isPicked: boolean;
  /** Picks the frame, or puts its hand somewhere else, in the frame's own pixels. */
  onPlace: ((to: (hand: Point) => Point) => void) | undefined;
};

/**
 * Cuts one frame out of the sheet with a shifted background and draws the hand above it. Without
 * onPlace the cell is disabled.
 */
function FrameCell({ sheet, frame, pixel, isPicked, onPlace }: FrameCellProps) {
  const { id: gameId } = useBlueprint();
  // Without a sheet these numbers give the empty cell its size, at a zoom of 1.
  const { frames = 1, frameWidth = 44, frameHeight = 56 } = sheet ?? {};
  // Enlarges by 4 at most for pixel art and by 2 otherwise, and never beyond the cell's height.
  // Pixel art 16 high could grow 4.75 times and stops at 4; a frame 64 high gets 1.1875 either
  // way.
  const zoom = sheet ? Math.min(pixel ? 4 : 2, CELL_PX / frameHeight) : 1;
  // The background is sized and shifted by this same rounded width, so that frames begin on whole
  // pixels: at a width of 76, the cell with index 2 shifts it by -152.
  const [width, height] = [Math.round(frameWidth * zoom), Math.round(frameHeight * zoom)];
  const hand = sheet?.hands?.[frame];
  // The line from shoulder to hand is drawn in the frame's own pixels; the svg's viewBox scales
  // it, so no zoom is applied to these points.
  const shoulder = sheet?.hands && shoulderFrom(sheet.hands, frameWidth, frameHeight);
  let title = `Frame ${frame + 1} (not made yet)`;
  if (sheet)
    title = isPicked
      ? "Click where the front hand is, or move it with the arrow keys"
      : "Pick this frame to move its hand";

  function onClick({ currentTarget, clientX, clientY, detail }: MouseEvent): void {
    // An unpicked cell lets the key's click through, as it must be possible to pick one by
    // keyboard; the point worked out below is then not used.
    if (isPicked && detail === 0) return; // a key was pressed, which is nowhere in the picture
    const { left, top } = currentTarget.getBoundingClientRect();
    // Goes from screen pixels back to the frame's own: at a zoom of 1.1875, a click 38 from the
    // left is x 32.
    onPlace?.(() => ({ x: (clientX - left) / zoom, y: (clientY - top) / zoom }));
  }
  function onKeyDown(event: KeyboardEvent): void {
    const way = { ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, -1], ArrowDown: [0, 1] }[event.key];
    // In a cell that isn't picked the arrow keys keep their usual effect; in the picked one they
    // move the hand by one frame pixel and no longer scroll.
    if (!way || !isPicked) return;
    event.preventDefault();
    const [dx = 0, dy = 0] = way;
    onPlace?.(({ x, y }) => ({ x: x + dx, y: y + dy }));
  }
  return (
    <button
      type="button"
      title={title}
      aria-current={isPicked} // not pressed: a second click on it does something else
      disabled={!onPlace}
      className={styles.cell}
      style={{ width, height }}
      onClick={onClick}
      onKeyDown={onKeyDown}
    >
      {sheet && (
        <span
          className={styles.art}
          data-pixel={pixel || undefined}
          style={{
            backgroundImage: `url("${sheetSrc(gameId, sheet)}")`,
            backgroundSize: `${frames * width}px ${height}px`,
            backgroundPositionX: -frame * width,
          }}
        />
      )}
      <span className={styles.number}>{frame + 1}</span>
      {hand && shoulder && (
        <svg viewBox={`0 0 ${frameWidth} ${frameHeight}`} aria-hidden data-source={hand.source}>
          <line x1={shoulder.x} y1={shoulder.y} x2={hand.x} y2={hand.y} strokeDasharray="1.5" opacity={0.8} />
          <circle cx={hand.x} cy={hand.y} r={1.8} />
          <path d={`M${hand.x - 3} ${hand.y}h6M${hand.x} ${hand.y - 3}v6`} />
        </svg>
      )}
    </button>
  );
}

type EventChipProps = {
  event: AnimEvent;
  /**
   * The place in the strip's whole list of events, not among those of this frame: a drag carries
   * it as text, and onDrop looks the event up with it.
   */
  index: number;
  isOwn: boolean;
  isMoved: boolean;
  /**
   * One frame back or forward; the strip stops it at the ends.
   */
  onMove(way: -1 | 1): void;
  onFocus(): void;
  onRemove(): void;
};

/**
 * One small button serves both ways of editing by keyboard: pressing it removes the event, and the
 * left and right arrows move it.
 */
function EventChip({ event, index, isOwn, isMoved, onMove, onFocus, onRemove }: EventChipProps) {
  const readOnly = useReadOnly();
  // A named event reads "sound:step", one without a name just "hit".
  const text = event.name ? `${event.type}:${event.name}` : event.type;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: by keyboard, the button in it moves it
    <span
      data-item
      className={styles.event}
      data-own={isOwn || undefined}
      title={isOwn ? "Drag to another frame" : "A default event for this animation; editing makes it yours"}
      draggable={!readOnly}
      onDragStart={({ dataTransfer }) => dataTransfer.setData(EVENT_DRAG, `${index}`)}
    >
      <span>{text}</span>
      {!readOnly && (
        <button
          type="button"
          // biome-ignore lint/a11y/noAutofocus: it had the focus on the frame that the event came from
          autoFocus={isMoved}
          aria-label="Remove event"
          title={`Remove ${text}, or move it with the arrow keys`}
          onClick={onRemove}
          onFocus={onFocus}
          onKeyDown={(press) => {
            const way = { ArrowLeft: -1, ArrowRight: 1 }[press.key] as -1 | 1 | undefined;
            if (!way) return;
            press.preventDefault();
            onMove(way);
          }}
        >
          <X />
        </button>
      )}
    </span>
  );
}

/** In a list that is closed, the first arrow key would choose already. */
function openList(list: HTMLSelectElement | null): void {
  // Used as a ref, so React passes null when the list goes away. Being one fixed function, it runs
  // when the list appears and not at every render, which would open the list again.
  try {
    list?.showPicker();
  } catch {
    // Nobody has just pressed anything: it opens at the next press.
  }
}

/** Asks for an event's type, and then for its name where it has one. */
function AddEvent({ frame, onAdd }: { frame: number; onAdd(event: AnimEvent): void }) {
  // Goes from undefined (a plain button) to "type" (the list), then to a chosen type if that needs
  // a name (the input), and to "answered", which is the button again but with the focus.
  const [asked, setAsked] = useState<"type" | AnimEventType | "answered">();
  // Leaving the list or the input drops what was asked. It goes to undefined and not to
  // "answered", or the button would pull the focus back from where the user went.
  const close = () => setAsked(undefined);
  if (asked === "type") {
    return (
      <select
        // biome-ignore lint/a11y/noAutofocus: it takes the place of the button that was just pressed
        autoFocus
        aria-label={`The event on frame ${frame + 1}`}
        className={`${fieldLook} ${styles.ask}`}
        value=""
        ref={openList}
        onBlur={close}
        onKeyDown={(event) => {
          if (event.key !== "Escape") return;
          event.preventDefault();
          setAsked("answered");
        }}
        onChange={({ target }) => {
          // The "event…" line has an empty value, which is no type: it closes the list without
          // adding anything.
          const type = AnimEventType.safeParse(target.value).data;
          // A type that needs a name isn't added yet: the input takes over, and its Enter adds the
          // event.
          if (type && NAMED[type]) return setAsked(type);
          setAsked("answered");
          if (type) onAdd({ frame, type });
        }}
      >
        <option value="">event…</option>
        {EVENT_TYPES.map((type) => (
          <option key={type}>{type}</option>
        ))}
      </select>
    );
  }
  if (asked && asked !== "answered") {
    const limit = asked === "sound" || asked === "spawn" ? 80 : 40; // those are keys
    return (
      <input
        key={asked}
        // biome-ignore lint/a11y/noAutofocus: it takes the place of the list in which its type was just chosen
        autoFocus
        aria-label={`The ${NAMED[asked]} of the event on frame ${frame + 1}`}
        placeholder={NAMED[asked]}
        maxLength={limit}
        className={`${fieldLook} ${styles.ask}`}
        onBlur={close}
        onKeyDown={(event) => {
          // While text is being composed with an input method, Enter accepts the composed
          // characters and must not send the name.
          if (event.nativeEvent.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
          event.preventDefault();
          const name = event.currentTarget.value.trim();
          setAsked("answered");
          // Escape adds nothing. Enter on an empty input still adds the event, but leaves the name
          // out instead of storing an empty one.
          if (event.key === "Enter") onAdd({ frame, type: asked, ...(name && { name }) });
        }}
      />
    );
  }
  // The focus is taken only after an answer; otherwise the buttons of all frames would ask for it
  // when the strip first appears.
  return (
    <button
      type="button"
      // biome-ignore lint/a11y/noAutofocus: it comes back in place of what has just been answered
      autoFocus={asked === "answered"}
      data-item
      className={styles.more}
      aria-label={`Add an event on frame ${frame + 1}`}
      title="Add an event on this frame"
      onClick={() => setAsked("type")}
    >
      <Plus />
    </button>
  );
}
