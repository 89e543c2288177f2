import type { Rig, RigAnim, RigEvent } from "../design/records/rig.ts";
import type { Point } from "../pictures/raster.ts";
import { blendChannels, channelsAt, keyedChannels, overlayChannels, resolveAnim, wrapTime } from "./channels.ts";
import { composeRig, leanOf, type MotionParams, type PartState } from "./pose.ts";

type OverLayer = {
  anim: RigAnim;
  /** The name that was asked for. */
  name: string;
  time: number;
  finished: boolean;
  /** How much of it shows. */
  weight: number;
};

/** The offset that a trailing part has, and its change a second. */
type FollowSpring = { value: number; vel: number };

const OVER_FADE_IN = 0.04;
/** Springs would burst over longer steps. */
const SPRING_STEP = 1 / 120;
const SLOWEST_STRIDE = 0.25;

/**
 * Plays a rig live, as a character moves in a game: one animation at a time, each blended into the next; a strike on top,
 * which moves only what it keys; steps at the pace of the ground; parts that trail the movement.
 */
export class RigPlayer {
  readonly rig: Rig;
  /** What plays; nothing for a rig without animations. */
  anim: RigAnim | undefined;
  /** The name last asked for. Something else may be playing in its place. */
  name = "";
  time = 0;
  /** An animation that plays once has reached its end. */
  finished = false;
  /** Faster or slower, for every animation. */
  speedScale = 1;
  over: OverLayer | undefined;
  prev: { anim: RigAnim; time: number } | undefined;
  blendLeft = 0;
  blendTotal = 0;
  springs: FollowSpring[] = [];
  params: MotionParams = {};
  squashLeft = 0;
  squashTotal = 0;
  squashV: Point = { x: 1, y: 1 };

  constructor(rig: Rig, name = "idle") {
    this.rig = rig;
    this.play(name);
    this.blendLeft = 0;
  }

  play(name: string, restart = false): void {
    const anim = resolveAnim(this.rig, name);
    if (anim?.layer === "over") {
      const { over } = this;
      if (!restart && over?.anim === anim && !over.finished) return;
      // It goes on from the weight of the one before, or a strike during another's end would blink.
      this.over = { anim, name, time: 0, finished: false, weight: over?.weight ?? 0 };
      return;
    }
    this.name = name;
    if (!restart && anim === this.anim && !this.finished) return;
    const { blend } = this.rig.motion;
    if (this.anim && anim !== this.anim && blend > 0) {
      this.prev = { anim: this.anim, time: this.time };
      this.blendTotal = blend;
      this.blendLeft = blend;
    }
    this.anim = anim;
    this.time = 0;
    this.finished = false;
  }

  /** Stretches the whole rig, which then eases back. */
  squash(x: number, y: number, seconds: number): void {
    this.squashV = { x, y };
    this.squashLeft = seconds;
    this.squashTotal = seconds;
  }

  /** Lets what plays on top fade out: for a preview that ends a held pose, which today's don't have. */
  stopOver(): void {
    if (this.over) this.over.finished = true;
  }

  /** Goes on by some seconds, and gives what happened in them. */
  step(dt: number, params: MotionParams = {}): RigEvent[] {
    this.params = params;
    const events: RigEvent[] = [];
    if (this.anim && !this.finished) {
      const { stride, length } = this.anim;
      const ground = params.ground ?? Math.abs(params.vx ?? 0);
      const pace = stride ? Math.max(SLOWEST_STRIDE, (ground / stride) * length) : 1;
      events.push(...this.#advance(this, this.anim, dt * this.speedScale * pace));
    }
    this.#stepOver(dt, events);
    if (this.prev) {
      this.prev.time += dt;
      this.blendLeft -= dt;
      if (this.blendLeft <= 0) this.prev = undefined;
    }
    this.squashLeft = Math.max(0, this.squashLeft - dt);
    this.#stepSprings(dt);
    return events;
  }

  #advance(playing: { time: number; finished: boolean }, anim: RigAnim, seconds: number): RigEvent[] {
    const { loop, length } = anim;
    const from = playing.time;
    let to = from + seconds;
    if (!loop && to >= length) {
      to = length;
      playing.finished = true;
    }
    playing.time = loop ? to % length : to;
    return eventsBetween(anim, from, to);
  }

  #stepOver(dt: number, events: RigEvent[]): void {
    const { over } = this;
    if (!over) return;
    if (!over.finished) events.push(...this.#advance(over, over.anim, dt * this.speedScale));
    const { blend } = this.rig.motion;
    if (!over.finished) over.weight = Math.min(1, over.weight + dt / OVER_FADE_IN);
    else over.weight = blend > 0 ? over.weight - dt / blend : 0;
    if (over.finished && over.weight <= 0) this.over = undefined;
  }

  #stepSprings(dt: number): void {
    const { vx = 0, vy = 0, facing = 1 } = this.params;
    const steps = Math.max(1, Math.ceil(dt / SPRING_STEP));
    const h = dt / steps;
    const share = (speed: number, full: number) => Math.min(1, Math.max(-1, speed / full));
    this.springs = this.rig.motion.follow.map(({ amount, lift, speed, stiffness, damping }, i) => {
      const target = -amount * share(vx * facing, speed) + lift * share(vy, speed);
      let { value, vel } = this.springs[i] ?? { value: 0, vel: 0 };
      for (let n = 0; n < steps; n++) {
        vel += (stiffness * (target - value) - damping * vel) * h;
        value += vel * h;
      }
      return { value, vel };
    });
  }

  /** Every part as it is now, in drawing order. */
  pose(): PartState[] {
    const { rig, anim, prev, over } = this;
    const at = (clip: RigAnim, time: number) => channelsAt(rig, clip, wrapTime(clip, time));
    let channels = anim ? at(anim, this.time) : channelsAt(rig, undefined, 0);
    if (prev && this.blendTotal > 0) {
      const done = Math.min(1, Math.max(0, 1 - this.blendLeft / this.blendTotal));
      channels = blendChannels(at(prev.anim, prev.time), channels, done);
    }
    if (over && over.weight > 0) {
      channels = overlayChannels(channels, at(over.anim, over.time), keyedChannels(over.anim), over.weight);
    }
    for (const [i, { part, channel = "r" }] of rig.motion.follow.entries()) {
      const pose = channels.get(part);
      const spring = this.springs[i];
      if (pose && spring) channels.set(part, { ...pose, [channel]: pose[channel] + spring.value });
    }
    const left = this.squashTotal > 0 ? this.squashLeft / this.squashTotal : 0;
    const { x, y } = this.squashV;
    const squash = { x: 1 + (x - 1) * left, y: 1 + (y - 1) * left };
    return composeRig(rig, channels, { rootR: leanOf(rig, this.params), squash });
  }
}

/** What happens after `from` and up to `to`. A loop's times go on counting over its end. */
function eventsBetween({ events, loop, length }: RigAnim, from: number, to: number): RigEvent[] {
  if (to <= from) return [];
  if (!loop) return events.filter(({ t }) => t > from && t <= to);
  const found: RigEvent[] = [];
  for (let lap = Math.floor(from / length); lap <= Math.floor(to / length); lap++) {
    found.push(...events.filter(({ t }) => lap * length + t > from && lap * length + t <= to));
  }
  return found;
}
