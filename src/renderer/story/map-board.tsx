import { MapPin as MapPinIcon, X } from "lucide-react";
import {
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  memo,
  type PointerEvent,
  useEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { newId } from "../../shared/design/keys.ts";
import type { ElementRef, LoreEntry, MapPin } from "../../shared/design/records/story.ts";
import { elementOf } from "../../shared/design/story-refs.ts";
import { gameFile } from "../../shared/games.ts";
import { clamp } from "../../shared/numbers.ts";
import { Button, IconButton } from "../kit/buttons.tsx";
import { useGoOnFrom } from "../kit/items.ts";
import { Words } from "../kit/labels.tsx";
import { useKeys } from "../kit/layers.tsx";
import { Picture } from "../kit/pictures/picture.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { ElementPicker } from "./element-cards.tsx";
import styles from "./map-board.module.css";
import { ElementThumb } from "./pieces.tsx";

/** Places are fractions of the picture, so that pins stay where they are on a picture of any size. */
type Point = Pick<MapPin, "x" | "y">;

const MOST_PINS = 200;
/** Further than this a press is a drag: hands aren't steady. */
const DRAG_PX = 4;
/** A pin with its label is this high, and a board at least this wide. */
const PIN_PX = 46;
const BOARD_PX = 560;
/** An answer can be here a moment before the map that it speaks of. */
const FOLLOW_MS = 60;
const STEP = 0.01;
const BIG_STEP = 0.05;

const within = (fraction: number) => clamp(fraction, 0, 1);

type MapBoardProps = {
  /** A map that has a picture. */
  entry: LoreEntry;
  /** Hands on a change of the pins as they are by then. */
  onPins(change: (pins: readonly MapPin[]) => readonly MapPin[]): Promise<unknown>;
  onOpen(ref: ElementRef): void;
};

/** A map with pins that mark where the world's elements are. */
export function MapBoard({ entry, onPins, onOpen }: MapBoardProps) {
  const { id } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const readOnly = useReadOnly();
  const [aspect, setAspect] = useState(16 / 9);
  const [placing, setPlacing] = useState<ElementRef>();
  const [placed, setPlaced] = useState<string>();
  const board = useRef<HTMLDivElement>(null);
  const area = useRef<HTMLDivElement>(null);
  const { pins, key, concept } = entry;
  const nameOf = (ref: ElementRef) => elementOf(design, ref)?.name ?? ref.key;
  const exclude = useMemo(() => [{ kind: "lore" as const, key }, ...pins.map(({ to }) => to)], [key, pins]);

  /** They stay the same, so that moving one pin draws no other anew. */
  const acts = useRef({ onPins, onOpen });
  acts.current = { onPins, onOpen };
  const [stable] = useState(() => ({
    move: (pin: string, to: Point) =>
      acts.current.onPins((newest) => newest.map((each) => (each.id === pin ? { ...each, ...to } : each))),
    remove: (pin: string) => acts.current.onPins((newest) => newest.filter((each) => each.id !== pin)),
    open: (ref: ElementRef) => acts.current.onOpen(ref),
  }));

  useGoOnFrom(area, pins.length > 0);
  useKeys((event) => {
    if (!placing || event.key !== "Escape") return;
    event.preventDefault();
    setPlacing(undefined);
  });

  function place(point: Point): void {
    if (!placing) return;
    const pin = { id: newId("pin_"), ...point, to: placing, label: "" };
    void onPins((newest) => [...newest, pin].slice(0, MOST_PINS));
    setPlaced(pin.id);
    setPlacing(undefined);
  }
  function onClick({ clientX, clientY }: MouseEvent): void {
    const box = board.current?.getBoundingClientRect();
    if (box) place({ x: within((clientX - box.left) / box.width), y: within((clientY - box.top) / box.height) });
  }

  return (
    <div className={styles.map}>
      {/* biome-ignore lint/a11y: the button over it places by keyboard */}
      <div
        ref={board}
        className={styles.board}
        data-placing={placing !== undefined || undefined}
        style={{ aspectRatio: aspect }}
        onClick={onClick}
        onDragStart={(event) => event.preventDefault()} // after Ctrl+A the browser would drag the page's text, not the pin
      >
        {concept && (
          <Picture
            key={concept.id}
            src={gameFile(id, `images/${concept.id}.png`)}
            alt={`${entry.name}, the map`}
            way="Draw it again, or upload it: its pins are still there."
            onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
              setAspect(naturalWidth / naturalHeight || 16 / 9)
            }
          />
        )}
        {pins.map((pin) => {
          const el = elementOf(design, pin.to);
          return (
            <Pin
              key={pin.id}
              pin={pin}
              name={pin.label || (el?.name ?? pin.to.key)}
              isThere={el !== undefined}
              hangsBelow={(PIN_PX * aspect) / BOARD_PX}
              readOnly={readOnly}
              isNew={pin.id === placed}
              {...stable}
            />
          );
        })}
        {placing && (
          <div role="status" className={styles.banner}>
            Click where {nameOf(placing)} is · Esc cancels
            <Button
              size="xs"
              autoFocus // the next step for the keyboard, and it brings this line into view
              onClick={(event) => {
                event.stopPropagation();
                place({ x: 0.5, y: 0.5 });
              }}
            >
              Put it in the middle
            </Button>
          </div>
        )}
      </div>
      <div ref={area} className={styles.pins}>
        {!readOnly && (
          <ElementPicker
            exclude={exclude}
            onPick={setPlacing}
            trigger={(props) => (
              <Button size="sm" variant={pins.length === 0 ? "primary" : "secondary"} icon={MapPinIcon} {...props}>
                Pin an element
              </Button>
            )}
          />
        )}
        {pins.map(({ id: pin, to }) => (
          <span key={pin} data-item className={styles.chip}>
            <button type="button" onClick={() => onOpen(to)}>
              <ElementThumb el={elementOf(design, to)} className={styles.thumb} />
              <Words>{nameOf(to)}</Words>
            </button>
            {!readOnly && (
              <IconButton size="xs" icon={X} label={`Unpin ${nameOf(to)}`} onClick={() => stable.remove(pin)} />
            )}
          </span>
        ))}
      </div>
    </div>
  );
}

type PinProps = {
  pin: MapPin;
  name: string;
  isThere: boolean;
  /** Nearer to the top than this, the marker has no room over its point. */
  hangsBelow: number;
  readOnly: boolean;
  /** Just put there: it takes the focus, so that arrows go on moving it. */
  isNew: boolean;
  move(pin: string, to: Point): Promise<unknown>;
  remove(pin: string): void;
  open(ref: ElementRef): void;
};

type Drag = { pointer: number; x: number; y: number; box: DOMRect; moves: boolean };

const Pin = memo(function Pin({ pin, name, isThere, hangsBelow, readOnly, isNew, move, remove, open }: PinProps) {
  /** Where it is shown while it is dragged, and until the map has it there. */
  const [at, setAt] = useState<Point>();
  const drag = useRef<Drag>(undefined);
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (isNew) button.current?.focus();
  }, [isNew]);
  const { x, y } = at ?? pin;

  async function moveTo(point: Point): Promise<void> {
    setAt(point);
    try {
      await move(pin.id, point);
    } finally {
      setTimeout(() => setAt((now) => (now === point ? undefined : now)), FOLLOW_MS);
    }
  }
  function onPointerDown(event: PointerEvent<HTMLElement>): void {
    const box = event.currentTarget.parentElement?.getBoundingClientRect();
    if (event.button !== 0 || !box || readOnly || event.currentTarget.closest("[data-placing]")) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { pointer: event.pointerId, x: event.clientX, y: event.clientY, box, moves: false };
  }
  /** The point keeps its distance from the pointer: the marker stands over it. */
  function pointOf({ clientX, clientY }: PointerEvent, { x: startX, y: startY, box }: Drag): Point {
    return {
      x: within(pin.x + (clientX - startX) / box.width),
      y: within(pin.y + (clientY - startY) / box.height),
    };
  }
  function onPointerMove(event: PointerEvent): void {
    const from = drag.current;
    if (!from || from.pointer !== event.pointerId) return;
    from.moves ||= Math.hypot(event.clientX - from.x, event.clientY - from.y) >= DRAG_PX;
    if (from.moves) setAt(pointOf(event, from));
  }
  function onPointerUp(event: PointerEvent): void {
    const from = drag.current;
    if (from?.moves) void moveTo(pointOf(event, from));
  }
  function onClick(event: MouseEvent<HTMLElement>): void {
    event.stopPropagation();
    const wasDragged = drag.current?.moves;
    drag.current = undefined;
    if (!wasDragged && !event.currentTarget.closest("[data-placing]")) open(pin.to);
  }
  function onKeyDown(event: KeyboardEvent): void {
    if (readOnly) return;
    const way = { ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, -1], ArrowDown: [0, 1] }[event.key];
    const step = event.shiftKey ? BIG_STEP : STEP;
    if (way) void moveTo({ x: within(x + step * (way[0] ?? 0)), y: within(y + step * (way[1] ?? 0)) });
    else if (event.key === "Delete" || event.key === "Backspace") remove(pin.id);
    else return;
    event.preventDefault();
  }

  return (
    <button
      ref={button}
      type="button"
      data-item
      data-dragged={(at !== undefined && drag.current?.moves) || undefined}
      data-below={y < hangsBelow || undefined}
      title={isThere ? `${name}: drag to move it, click to open it` : "Not in the world any more"}
      className={styles.pin}
      style={{ left: `${x * 100}%`, top: `${y * 100}%`, "--x": x } as CSSProperties}
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={onPointerUp}
      onPointerCancel={() => {
        drag.current = undefined;
        setAt(undefined);
      }}
      onClick={onClick}
      onKeyDown={onKeyDown}
    >
      <Words className={styles.label}>{name}</Words>
      <MapPinIcon />
    </button>
  );
});
