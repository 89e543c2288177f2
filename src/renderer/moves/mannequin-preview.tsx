import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from "react";
import { type LibraryMove, ownMoveInfo } from "../../shared/moves/library.ts";
import { classes } from "../kit/classes.ts";
import styles from "./mannequin-preview.module.css";
import type { MannequinHandle, MannequinShow } from "./mannequin-viewer.ts";

/** How the camera sees the figure. */
type MannequinView = {
  /** Where it faces in the picture. */
  facing: "front" | "right" | "back" | "left";
  /** Degrees by which the camera looks down on it. */
  pitch: number;
  /** A further turn: a negative one turns its front toward the picture's right. */
  yaw?: number;
};

export const THREE_QUARTER: MannequinView = { facing: "front", pitch: 12, yaw: -35 };

const FACING_ANGLE = { front: 0, right: -90, back: 180, left: 90 } as const;
const DEGREES_PER_PX = 0.8;
const DEGREES_PER_KEY = 15;

export function showOf({ facing, pitch, yaw = 0 }: MannequinView): Pick<MannequinShow, "turn" | "pitch"> {
  return { turn: -(FACING_ANGLE[facing] + yaw), pitch };
}

/** The height that the viewer has in view by itself, in metres. */
const FRAMED = 2.5;

/** How much must be in view for an own move that reaches further than a standing figure. */
export function framingOf(move: string): Pick<MannequinShow, "framed" | "lookAt"> {
  const bounds = ownMoveInfo(move)?.bounds;
  if (bounds?.length !== 6) return {};
  const [minX, minY, minZ, maxX, maxY, maxZ] = bounds as [number, number, number, number, number, number];
  const low = Math.min(0, minY); // the ground stays in view
  const high = Math.max(1.9, maxY + 0.25);
  const reach = Math.max(...[minX, minZ, maxX, maxZ].map(Math.abs));
  const framed = Math.min(9, Math.max(FRAMED, high - low + 0.3, 2 * reach + 0.5));
  return framed > FRAMED ? { framed, lookAt: Math.max(0.95, (low + high) / 2) } : {};
}

type MannequinPreviewProps = {
  move: Pick<LibraryMove, "name" | "loop">;
  view?: MannequinView;
  /** Off where it shows what the game's camera will see. */
  turnable?: boolean;
  /** One of many: for people who ask for less motion it plays only under the pointer. */
  calm?: boolean;
  title?: string;
  className?: string;
};

/** A move as a mannequin performs it, which the user can turn round. */
export function MannequinPreview({
  move,
  view = THREE_QUARTER,
  turnable = true,
  calm = false,
  title,
  className,
}: MannequinPreviewProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const handle = useRef<MannequinHandle>(null);
  const [hasFailed, setFailed] = useState(false);
  const [turned, setTurned] = useState(0);
  const drag = useRef<{ x: number; turned: number }>(null);

  const [hovered, setHovered] = useState(false);
  const still = calm && !hovered && matchMedia("(prefers-reduced-motion: reduce)").matches;
  const hover = { onPointerEnter: () => setHovered(true), onPointerLeave: () => setHovered(false) };

  const { name, loop } = move;
  const { turn: facing, pitch } = showOf(view);
  const turn = facing + turned;
  const { framed, lookAt } = framingOf(name);
  const latest = useRef<MannequinShow>(null);
  useEffect(() => {
    latest.current = { move: name, loop, still, turn, pitch, framed, lookAt };
    handle.current?.set(latest.current);
  }, [name, loop, still, turn, pitch, framed, lookAt]);

  useEffect(() => {
    const area = canvas.current;
    if (!area) return;
    let isGone = false;
    const sizes = new ResizeObserver(() => {
      const ratio = devicePixelRatio || 1;
      area.width = Math.max(1, Math.round(area.clientWidth * ratio));
      area.height = Math.max(1, Math.round(area.clientHeight * ratio));
    });
    sizes.observe(area);
    void import("./mannequin-viewer.ts").then(({ attach }) => {
      if (isGone || !latest.current) return;
      handle.current = attach(area, latest.current);
      if (!handle.current) setFailed(true);
    });
    return () => {
      isGone = true;
      sizes.disconnect();
      handle.current?.detach();
      handle.current = null;
    };
  }, []);

  if (hasFailed) return <span className={classes(styles.none, className)}>No 3D on this computer</span>;
  if (!turnable) return <canvas ref={canvas} title={title} className={className} {...hover} />;

  function onPointerDown(event: PointerEvent<HTMLCanvasElement>): void {
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { x: event.clientX, turned };
  }
  function onPointerMove({ clientX }: PointerEvent): void {
    if (drag.current) setTurned(drag.current.turned + (clientX - drag.current.x) * DEGREES_PER_PX);
  }
  function onPointerEnd(): void {
    drag.current = null;
  }
  function onKeyDown(event: KeyboardEvent): void {
    const way = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!way) return;
    event.preventDefault();
    setTurned(turned + way * DEGREES_PER_KEY);
  }

  return (
    <canvas
      ref={canvas}
      role="slider"
      tabIndex={0}
      aria-label="Turn it round"
      aria-valuenow={Math.round(((turn % 360) + 360) % 360)}
      aria-valuemin={0}
      aria-valuemax={360}
      title={title ?? "Drag to turn it round"}
      className={classes(styles.turnable, className)}
      {...hover}
      onMouseDown={(event) => event.preventDefault()} // whoever searches moves goes on typing after a look from behind
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={onPointerEnd}
      onPointerCancel={onPointerEnd}
      onKeyDown={onKeyDown}
    />
  );
}
