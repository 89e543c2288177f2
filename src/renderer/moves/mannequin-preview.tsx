import { useEffect, useRef } from "react";
import type { Facing } from "../../shared/design/records/primitives.ts";
import type { Camera } from "../../shared/design/records/style.ts";
import { guideView } from "../../shared/moves/guided.ts";
import { motionMove } from "../../shared/moves/library.ts";

const TURN = { front: 0, right: 90, back: 180 } as const;

type MannequinPreviewProps = {
  move: string;
  camera: Camera | undefined;
  facing: Facing;
  title?: string;
  className?: string;
};

/** A move as the mannequin performs it, seen as the game's camera sees an object that faces this way. */
export function MannequinPreview({ move, camera, facing, title, className }: MannequinPreviewProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    let isGone = false;
    let detach: (() => void) | undefined;
    const view = guideView(camera, facing);
    const show = {
      move,
      loop: motionMove(move)?.loop ?? true,
      turn: TURN[view.facing] + (view.yaw ?? 0),
      pitch: view.pitch,
    };
    const sizes = new ResizeObserver(() => {
      const area = canvas.current;
      if (!area) return;
      area.width = Math.round(area.clientWidth * devicePixelRatio);
      area.height = Math.round(area.clientHeight * devicePixelRatio);
    });
    if (canvas.current) sizes.observe(canvas.current);
    import("./mannequin-viewer.ts").then(
      ({ attach }) => {
        if (!isGone && canvas.current) detach = attach(canvas.current, show)?.detach;
      },
      () => {}, // then the move's name has to do
    );
    return () => {
      isGone = true;
      sizes.disconnect();
      detach?.();
    };
  }, [move, camera, facing]);
  return <canvas ref={canvas} title={title} className={className} />;
}
