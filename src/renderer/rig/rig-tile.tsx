/*
 * Draws one move of a rig on a small canvas and repeats it without end. A single effect owns the
 * player, the frame loop and the visibility observer, and tears the loop and observer down
 * together. Each frame steps the player, restarts a move that has ended, and draws either the
 * pixel version of the rig or its separate part pictures.
 */
import { useEffect, useRef } from "react";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Rig, RigAnim } from "../../shared/design/records/rig.ts";
import { RigPlayer } from "../../shared/rig/player.ts";
import { rigHeight } from "../../shared/rig/pose.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { drawPart, drawPixelRig, pictureOf, placed } from "./draw-rig.ts";
import { usePartImages, usePixelRig } from "./rig-pictures.ts";

type RigTileProps = { object: BoardNode; rig: Rig; anim: RigAnim; size: number };

/** One move of a rig, played on and on; for people who ask for less motion only under the pointer. */
export function RigTile({ object, rig, anim, size }: RigTileProps) {
  const { id: gameId } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const canvas = useRef<HTMLCanvasElement>(null);
  const pictures = usePartImages(gameId, rig);
  const pixel = usePixelRig(gameId, design, object, rig, pictures);
  const { name, stride, length, layer } = anim;
  // The canvas has twice the pixels it is shown at, so a size of 100 is drawn on 200 by 200 and
  // stays sharp on dense screens.
  const side = 2 * size;

  useEffect(() => {
    const area = canvas.current;
    const pen = area?.getContext("2d");
    if (!area || !pen) return;
    // Asked again in each frame, so a changed system setting works without a new mount.
    const stillness = matchMedia("(prefers-reduced-motion: reduce)");
    let isSeen = true;
    const sight = new IntersectionObserver((entries) => {
      isSeen = entries.some((entry) => entry.isIntersecting);
    });
    sight.observe(area);
    const view = { scale: (0.78 * side) / Math.max(8, 1.1 * rigHeight(rig)), ox: side / 2, oy: 0.9 * side };
    // Made anew whenever the effect reruns, so another rig, move, size or set of pictures starts
    // the move from its beginning.
    const player = new RigPlayer(rig, name);
    const ground = stride ? stride / length : 0; // then it plays at its own pace
    let last = performance.now();
    let frame = requestAnimationFrame(function tick(now) {
      // Asked for before any early return, so the loop goes on while the tile is out of sight, and
      // `frame` holds the id that the cleanup has to cancel.
      frame = requestAnimationFrame(tick);
      if (!isSeen) return; // there are dozens of them on a page
      const isStill = stillness.matches && !area.matches(":hover");
      // `last` stands still while the tile is unseen, so the cap stops a leap on return: three
      // seconds away count as 0.05. A step of 0 holds the pose.
      player.step(isStill ? 0 : Math.min(0.05, (now - last) / 1000), { vx: 0, vy: 0, facing: 1, ground });
      last = now;
      // Moves that end, and "over" moves whose layer has run out, are started again.
      if (player.finished || (layer === "over" && !player.over)) player.play(name, true);
      const states = player.pose();
      pen.resetTransform();
      pen.clearRect(0, 0, side, side);
      if (pixel) {
        // Whole canvas pixels for each pixel of the rig, and at least one, so the pixels stay
        // even: a scale of 4.7 with g = 1 gives 4. The origin is divided by the same number.
        const t = Math.max(1, Math.floor(view.scale / pixel.g));
        drawPixelRig(pen, pixel, states, { t, fx: view.ox / t, fy: view.oy / t, size: side });
      } else {
        for (const state of states) {
          const part = rig.parts[state.index];
          // Parts that the pose hides or that have no picture are skipped.
          const picture = part && state.show && pictureOf(pictures, part);
          if (picture) drawPart(pen, rig, part, state, picture, placed(state.m, view));
        }
      }
    });
    return () => {
      cancelAnimationFrame(frame);
      sight.disconnect();
    };
  }, [rig, name, stride, length, layer, side, pictures, pixel]);

  return <canvas ref={canvas} width={side} height={side} style={{ width: size, height: size }} />;
}
