/*
 * Plays a rig's moves on a canvas and, when paused, lets a hand or the keys pose its parts at the
 * chosen time. While it plays, an animation loop steps a `RigPlayer` and draws its pose; while
 * paused, the pose is worked out from the move and the time, and drawn again when either changes.
 * A drag lives in a ref and shows through the `posing` state, which is laid over the stored move
 * as a key that is not saved yet. Letting go saves it through `side.changeMove`, and the overlay
 * goes away after that.
 */
import { Pause, Play, Plus, Trash2 } from "lucide-react";
import { type KeyboardEvent, type PointerEvent, useEffect, useMemo, useRef, useState } from "react";
import type { BoardNode } from "../../shared/design/records/node.ts";
import type { Rig } from "../../shared/design/records/rig.ts";
import type { RigPose } from "../../shared/design/records/rig-part.ts";
import { clamp, round1 } from "../../shared/numbers.ts";
import { channelsAt, REST, resolveAnim, wrapTime } from "../../shared/rig/channels.ts";
import type { Pair } from "../../shared/rig/limbs.ts";
import { RigPlayer } from "../../shared/rig/player.ts";
import { composeRig, type PartState, rigHeight } from "../../shared/rig/pose.ts";
import { capital } from "../../shared/words.ts";
import { Button } from "../kit/buttons.tsx";
import { NativeSelect } from "../kit/fields/choices.tsx";
import { useReadOnly } from "../kit/read-only.ts";
import { useBlueprint, useBlueprintState } from "../state/blueprint.ts";
import { AnimSettings } from "./anim-settings.tsx";
import { drawRig, pixelView, SIZE, type View } from "./draw-rig.ts";
import { grabAt, keyAt, partAt, reachTo, removeKey, setKeyPose } from "./posing.ts";
import styles from "./preview.module.css";
import { inSpaceOf } from "./rest-pose.ts";
import { endName, jointName, words } from "./rig-changes.ts";
import { useCrisp, usePartImages, usePixelRig } from "./rig-pictures.ts";
import type { RigSide } from "./use-rig.ts";

/** What a hand does to a part until it lets go. */
type Drag = {
  /** Somebody else may remove it meanwhile: then the canvas shows another one. */
  move: string;
  part: string;
  /**
   * Shift at the press makes it a "shift"; otherwise `grabAt` chooses by where along the limb the
   * part was taken.
   */
  kind: "turn" | "bend" | "reach" | "shift";
  /**
   * What the hand turns about: the pivot for a turn, the joint for a bend. Neither moves during
   * its own drag, so the place from the press stays right.
   */
  centre: Pair;
  /**
   * Where the press was, in rig space. Turns, bends and shifts are measured from here and added to
   * `start`, not to the last step, so rounding doesn't pile up.
   */
  from: Pair;
  /** The part's channels at the press. */
  start: { r: number; b: number; x: number; y: number };
  /** What it has come to. The page may not have been drawn with that yet when the hand lets go. */
  posing?: Posing;
};
/**
 * Holds just the channels that a drag sets: `r`, `b`, both of them for a reach, or `x` and `y`.
 * Others that the key already has stay as they are.
 */
type Posing = { part: string; channels: Omit<RigPose, "part"> };

/**
 * Stops at the limit instead of wrapping: 170 and 20 more give 180, not -170, so a bend doesn't
 * jump to the other side.
 */
const within180 = (degrees: number) => clamp(degrees, -180, 180);
/** How far one direction is from another, between -180 and 180 degrees. */
function turnBetween([ax, ay]: Pair, [bx, by]: Pair): number {
  // The cross and dot products give the angle directly. Subtracting two directions would jump at
  // the half turn: from 170 to -170 degrees this gives 20, not -340.
  return (Math.atan2(ax * by - ay * bx, ax * bx + ay * by) * 180) / Math.PI;
}

type PreviewProps = { object: BoardNode; rig: Rig; side: RigSide; startsWith: string | undefined };

/** Plays a rig's moves as the game does; paused, its parts can be posed at any time of a move. */
export function Preview({ object, rig, side, startsWith }: PreviewProps) {
  const { id: gameId } = useBlueprint();
  const design = useBlueprintState(({ project }) => project.design);
  const readOnly = useReadOnly();
  const canvas = useRef<HTMLCanvasElement>(null);
  // Read on the first render only: a later change of `startsWith` doesn't switch the move.
  const [animName, setAnimName] = useState(
    () => startsWith ?? (rig.anims.find(({ name }) => name === "idle") ?? rig.anims[0])?.name ?? "idle",
  );
  const [speed, setSpeed] = useState(0);
  const [facing, setFacing] = useState<1 | -1>(1);
  const [paused, setPaused] = useState(false);
  const [time, setTime] = useState(0);
  const [selected, setSelected] = useState<string>();
  const [posing, setPosing] = useState<Posing>();
  const drag = useRef<Drag>(null);

  // The canvas has `SIZE * k` px a side while places are still reckoned in `SIZE`, so `k` must
  // reach both the canvas's size and `drawRig`.
  const k = useCrisp(canvas, SIZE);
  const pictures = usePartImages(gameId, rig);
  const pixel = usePixelRig(gameId, design, object, rig, pictures);
  const view = useMemo((): View => {
    // A rig 100 px high gets a scale of 201.6 / 110, about 1.83, with its feet at 88% of the
    // height. The least divisor of 8 keeps a tiny or empty rig from being blown up without bound.
    const fit = { scale: (0.72 * SIZE) / Math.max(8, 1.1 * rigHeight(rig)), ox: SIZE / 2, oy: 0.88 * SIZE };
    // Rounds the scale down so that a game pixel covers whole canvas px: at 1.83 with `k` 2 and
    // `g` 0.5, 7.33 becomes 7 and the scale 1.75. The pointer is read with the same view, so it
    // still meets what is drawn.
    return pixel ? pixelView(fit, k, pixel.g) : fit;
  }, [rig, pixel, k]);

  const stored = resolveAnim(rig, animName);
  // `setKeyPose` returns a new move, so the stored one is untouched and dropping `posing` is
  // enough to go back.
  const shown = useMemo(
    () => stored && posing && setKeyPose(stored, time, posing.part, posing.channels),
    [stored, posing, time],
  );
  const move = shown ?? stored;
  const isPosed = paused && move !== undefined;
  // These include the unsaved pose. `states` follow from them, so a grab is tested against what is
  // on the canvas.
  const channels = useMemo(() => channelsAt(rig, move, move ? wrapTime(move, time) : 0), [rig, move, time]);
  const states = useMemo(() => composeRig(rig, channels), [rig, channels]);

  // A changed rig makes a new player, and the effect below then starts the move on it.
  const player = useMemo(() => new RigPlayer(rig), [rig]);
  useEffect(() => {
    if (!paused) player.play(animName, true);
  }, [player, animName, paused]);

  // Paused, one drawing per change is enough, with the selected part outlined. The loop of the run
  // before has been cancelled by its cleanup by then.
  useEffect(() => {
    const pen = canvas.current?.getContext("2d");
    if (!pen) return;
    const draw = (pose: readonly PartState[], outlined?: string) =>
      drawRig(pen, rig, pose, pictures, { ...view, facing, k, pixel, selected: outlined });
    if (isPosed) {
      draw(states, selected);
      return;
    }
    // Taken anew at each start of the loop, so that the time spent paused doesn't count as a step.
    let last = performance.now();
    let frame = requestAnimationFrame(function tick(now) {
      // A step is at most 0.05 s: after three seconds in a hidden tab the rig goes on from where
      // it was instead of leaping ahead.
      player.step(Math.min(0.05, (now - last) / 1000), { vx: speed * facing, vy: 0, facing });
      last = now;
      // A move that ends is started again, so that it can be watched for as long as one likes.
      if (player.finished) player.play(player.name, true);
      draw(player.pose());
      frame = requestAnimationFrame(tick);
    });
    // `frame` is set anew at each tick, so this cancels the one that is pending and not the first.
    return () => cancelAnimationFrame(frame);
  }, [rig, player, pictures, view, facing, k, pixel, isPosed, states, selected, speed]);

  /** Where the pointer is, in the rig's own space. */
  function placeOf({ clientX, clientY, currentTarget }: PointerEvent): Pair {
    // The canvas may be shown at another size than `SIZE`, so the pointer is first taken as a
    // share of its box. Facing left mirrors x about the feet: with `ox` 140 and a scale of 2, x
    // 180 is 20 facing right and -20 facing left.
    const { left, top, width, height } = currentTarget.getBoundingClientRect();
    const x = ((clientX - left) / width) * SIZE;
    const y = ((clientY - top) / height) * SIZE;
    return [((x - view.ox) / view.scale) * facing, (y - view.oy) / view.scale];
  }

  function onPointerDown(event: PointerEvent): void {
    if (!isPosed || !stored) return;
    const from = placeOf(event);
    const part = partAt(rig, states, ...from);
    // Comes before the check for read-only, so a part can still be selected there. A press on
    // empty ground selects nothing.
    setSelected(part);
    if (!part || readOnly) return;
    const grab = grabAt(rig, states, part, ...from);
    const kind = event.shiftKey ? "shift" : grab.kind;
    const start = channels.get(part) ?? REST;
    // Keeps the name of the move that was found, which need not be `animName`, so the save goes to
    // the move that the hand saw.
    drag.current = { move: stored.name, part, kind, centre: grab.centre, from, start };
    // Moves and the release still arrive here when the pointer leaves the canvas.
    event.currentTarget.setPointerCapture(event.pointerId);
  }

  function onPointerMove(event: PointerEvent): void {
    if (!drag.current) return;
    const { part, kind, centre, from, start } = drag.current;
    const [x, y] = placeOf(event);
    const pose = (channels: Posing["channels"]) => {
      if (drag.current) drag.current.posing = { part, channels };
      setPosing(drag.current?.posing);
    };
    if (kind === "reach") {
      // Takes the channels of now and not those of the press: `reachTo` subtracts `r` from the
      // angle in `states` to find the parent's turn, so both must belong to the same pose.
      const reached = reachTo(rig, states, part, channels.get(part) ?? REST, x, y);
      if (reached) pose(reached);
    } else if (kind === "shift") {
      const parent = rig.parts.find(({ name }) => name === part)?.parent;
      // The pointer's step is in rig space, whereas `x` and `y` count in the space of what the
      // part hangs from.
      const [dx, dy] = inSpaceOf(states, parent, x - from[0], y - from[1]);
      pose({ x: round1(start.x + dx), y: round1(start.y + dy) });
    } else {
      const [cx, cy] = centre;
      const turn = turnBetween([from[0] - cx, from[1] - cy], [x - cx, y - cy]);
      pose(kind === "bend" ? { b: within180(round1(start.b + turn)) } : { r: round1(start.r + turn) });
    }
  }

  async function onPointerUp(): Promise<void> {
    const { move: posed, posing: made } = drag.current ?? {};
    // Cleared before the wait, so that moves of the pointer during the save change nothing. A
    // press without a move has no `posing` and saves nothing. The comparison after the save spares
    // the pose of a drag begun meanwhile.
    drag.current = null;
    if (!posed || !made) return;
    await side.changeMove(posed, (anim) => setKeyPose(anim, time, made.part, made.channels));
    // It stays on the canvas until the design has it, or else the part would jump back for a moment.
    setPosing((now) => (now === made ? undefined : now));
  }

  const part = rig.parts.find(({ name }) => name === selected);

  /** Built on the move as it is by then, so that a key that is held down counts each time. */
  function nudge(channel: "r" | "b", by: number): void {
    if (!part || !stored || readOnly) return;
    void side.changeMove(stored.name, (anim) => {
      const now = channelsAt(rig, anim, wrapTime(anim, time)).get(part.name) ?? REST;
      // Between keys this starts from the value in between: at 10 degrees, two presses of "]" make
      // a key with 14. Only a bend is held within 180 degrees.
      const value = round1(now[channel] + by);
      return setKeyPose(anim, time, part.name, { [channel]: channel === "b" ? within180(value) : value });
    });
  }

  function dropKey(): void {
    if (stored) void side.changeMove(stored.name, (anim) => removeKey(anim, time));
  }

  // Asked of the shown move, so a drag at a time without a key already counts as one.
  const hasKey = move !== undefined && keyAt(move, time) !== undefined;

  // Only keys that did something are kept from the browser; Tab, or a brace on a part that doesn't
  // bend, goes on as usual.
  function onKeyDown(event: KeyboardEvent): void {
    if (event.key === "[" || event.key === "]") nudge("r", event.key === "]" ? 2 : -2);
    else if ((event.key === "{" || event.key === "}") && part?.bend) nudge("b", event.key === "}" ? 4 : -4);
    else if ((event.key === "Delete" || event.key === "Backspace") && isPosed && hasKey && !readOnly) dropKey();
    else if (event.key === "Escape" && selected) setSelected(undefined);
    else return;
    event.preventDefault();
  }

  function choose(name: string): void {
    const { stride, layer } = rig.anims.find((anim) => anim.name === name) ?? {};
    player.play(name, true); // also the one that was chosen last
    setAnimName(name);
    setTime(0);
    setSelected(undefined);
    // With a stride of 60, a standing rig gets a speed of 120, while one already at 200 keeps it.
    // A move without a stride stops it.
    if (layer !== "over") setSpeed(stride ? speed || Math.round(2 * stride) : 0); // what it plays over goes on
  }

  return (
    <div className={styles.preview}>
      {/* biome-ignore lint/a11y/useSemanticElements: buttons of which one is on, not a form's */}
      <div role="group" aria-label="Moves" className={styles.moves}>
        {rig.anims.map(({ name }) => (
          <Button key={name} size="xs" aria-pressed={name === animName} onClick={() => choose(name)}>
            {name}
          </Button>
        ))}
      </div>
      <div className={styles.stage}>
        <canvas
          ref={canvas}
          tabIndex={0}
          aria-label="The rig"
          width={SIZE * k}
          height={SIZE * k}
          data-posed={isPosed || undefined}
          className={styles.canvas}
          onPointerDown={onPointerDown}
          onPointerMove={onPointerMove}
          onPointerUp={() => void onPointerUp()}
          onPointerCancel={() => {
            // A cancelled pointer drops the pose without saving it, and the part goes back to the
            // stored move.
            drag.current = null;
            setPosing(undefined);
          }}
          onKeyDown={onKeyDown}
        />
        <div className={styles.row}>
          <Button size="sm" icon={paused ? Play : Pause} onClick={() => setPaused(!paused)}>
            {paused ? "Play" : "Pose"}
          </Button>
          <Button size="sm" title="Face the other way" onClick={() => setFacing(facing === 1 ? -1 : 1)}>
            {facing === 1 ? "→" : "←"}
          </Button>
          <label className={styles.speed}>
            speed
            <input
              type="range"
              min={0}
              max={500}
              step={10}
              value={speed}
              onChange={({ target }) => setSpeed(Number(target.value))}
            />
            <span>{speed}</span>
          </label>
        </div>
        {isPosed && (
          <>
            <div className={styles.time}>
              {move.keys.map(({ t }) => (
                <span key={t} style={{ left: `calc(8px + (100% - 16px) * ${t / move.length})` }} />
              ))}
              <input
                type="range"
                aria-label="Time"
                min={0}
                max={move.length}
                step={0.01}
                value={time}
                onChange={({ target }) => setTime(Number(target.value))}
              />
            </div>
            <div className={styles.row}>
              <span className={styles.at}>
                {time.toFixed(2)}s / {move.length}s{hasKey && " · key"}
              </span>
              <NativeSelect
                aria-label="The part that is posed"
                value={selected ?? ""}
                onChange={({ target }) => setSelected(target.value || undefined)}
              >
                <option value="">No part</option>
                {rig.parts.map(({ name }) => (
                  <option key={name} value={name}>
                    {words(name)}
                  </option>
                ))}
              </NativeSelect>
              {!readOnly && (
                <>
                  <Button
                    size="sm"
                    icon={Plus}
                    disabled={!part}
                    title="Make this pose a key"
                    onClick={() => {
                      // Fixes the turn and bend that the part has at this time, even between keys.
                      // `b` is written only for a part that bends; `x` and `y` are left alone.
                      const { r, b } = channels.get(selected ?? "") ?? REST;
                      if (!part) return;
                      void side.changeMove(move.name, (anim) =>
                        setKeyPose(anim, time, part.name, { r, ...(part.bend && { b }) }),
                      );
                    }}
                  >
                    Key
                  </Button>
                  <Button
                    size="sm"
                    icon={Trash2}
                    disabled={!hasKey}
                    title="Remove the key at this time"
                    onClick={dropKey}
                  >
                    Key
                  </Button>
                </>
              )}
            </div>
            <p className={styles.hint}>
              {part
                ? hintOf(part.bend !== undefined, endName(part), jointName(part))
                : "Click a part to pose it at this time."}
            </p>
          </>
        )}
      </div>
      <AnimSettings object={object} rig={rig} name={animName} onName={setAnimName} side={side} />
    </div>
  );
}

/**
 * For a part that doesn't bend this gives "Drag to turn, shift-drag to move, [ ] to nudge."; the
 * capital is set last, as either phrase may come first.
 */
function hintOf(bends: boolean, end: string, joint: string): string {
  const limb = bends ? `drag its ${end} to reach, below the ${joint} to bend it, ` : "";
  const hint = `${limb}drag to turn, shift-drag to move, [ ] to nudge${bends ? ", { } to bend" : ""}`;
  return `${capital(hint)}.`;
}
