import type { Animation, AnimEvent, SpriteSheetRef } from "../design/records/animation.ts";

/**
 * An animation that many objects have. Its descriptions are sent to the image models, which draw each numbered pose.
 * They are identities too: an animation that still has one of these texts gets the variant that fits its hands.
 */
export type AnimationPreset = {
  name: string;
  frames: number;
  fps: number;
  loop: boolean;
  description: string;
  /** The description for a figure drawn empty-handed. */
  bodyOnly?: string;
  events?: readonly AnimEvent[];
  /** How long each frame is held, as a multiple of its time. */
  holds?: readonly number[];
  /** The held item follows the arm. */
  use?: boolean;
};

export const ANIMATION_PRESETS: readonly AnimationPreset[] = [
  {
    name: "idle",
    frames: 4,
    fps: 6,
    loop: true,
    description:
      "Standing at rest, breathing. 1: neutral stance. 2: body rises very slightly. 3: neutral stance. 4: body sinks very slightly. Only tiny changes between frames.",
  },
  {
    name: "walk",
    frames: 4,
    fps: 8,
    loop: true,
    description:
      "A walk cycle. 1: left leg forward, right arm forward. 2: legs passing under the body, body a little higher. 3: right leg forward, left arm forward. 4: legs passing under the body, body a little higher.",
    events: [
      { frame: 0, type: "step" },
      { frame: 2, type: "step" },
    ],
  },
  {
    name: "run",
    frames: 6,
    fps: 12,
    loop: true,
    description: "A run cycle: leaning forward, long strides, arms pumping, one foot off the ground in most frames.",
    events: [
      { frame: 1, type: "step" },
      { frame: 4, type: "step" },
    ],
  },
  {
    name: "attack",
    frames: 4,
    fps: 12,
    loop: false,
    description:
      "1: wind-up, pulling back. 2: fast strike forward. 3: full extension at the moment of impact. 4: recovering toward the neutral stance.",
    bodyOnly:
      "1: the front arm pulled back behind the body, fist closed as if gripping a handle. 2: the arm sweeping forward in a fast arc. 3: the arm fully extended in front at the moment of impact. 4: recovering toward the neutral stance.",
    events: [
      { frame: 1, type: "hit" },
      { frame: 3, type: "hit_end" },
    ],
    holds: [2, 1, 2, 1],
    use: true,
  },
  {
    name: "use",
    frames: 4,
    fps: 12,
    loop: false,
    description:
      "Using what is in the hand with one overhead-to-front swing. 1: the front arm raised overhead and behind, fist closed as if gripping a handle. 2: the arm coming forward at shoulder height. 3: the arm down in front at waist height. 4: recovering toward the neutral stance.",
    events: [
      { frame: 2, type: "hit" },
      { frame: 3, type: "hit_end" },
    ],
    holds: [2, 1, 2, 1],
    use: true,
  },
  {
    name: "punch",
    frames: 4,
    fps: 12,
    loop: false,
    description:
      "1: fist pulled back. 2: punching forward. 3: arm fully extended, fist at the target. 4: pulling the arm back.",
    events: [{ frame: 2, type: "hit" }],
  },
  {
    name: "shoot",
    frames: 3,
    fps: 12,
    loop: false,
    description: "1: aiming. 2: firing, with a small flash or release. 3: recoil.",
    bodyOnly:
      "1: the front arm raised forward at shoulder height, fist closed. 2: a small recoil of the arm and shoulder. 3: settling back (no flash or spark: effects are drawn separately).",
    events: [{ frame: 1, type: "release" }],
    use: true,
  },
  {
    name: "jump",
    frames: 4,
    fps: 10,
    loop: false,
    description:
      "The way up. 1: pushing off the ground, legs straightening. 2: launching upward, legs stretched. 3: rising, knees coming up. 4: at the top, legs tucked.",
  },
  {
    name: "fall",
    frames: 3,
    fps: 8,
    loop: false,
    description:
      "The way down, from the top of a jump until just before landing. 1: just past the top, legs tucked. 2: dropping, legs reaching down. 3: about to land, legs stretched down, arms out for balance.",
  },
  {
    name: "land",
    frames: 3,
    fps: 12,
    loop: false,
    description:
      "Landing on its feet from a jump. 1: feet touching down, knees bending. 2: crouched low, taking the landing. 3: rising back to the neutral stance.",
  },
  {
    name: "hurt",
    frames: 2,
    fps: 8,
    loop: false,
    description: "1: flinching back from a hit, pained face. 2: recoiling further, eyes shut.",
  },
  {
    name: "death",
    frames: 4,
    fps: 8,
    loop: false,
    description: "1: hit hard, knocked back. 2: collapsing. 3: falling to the ground. 4: lying still on the ground.",
  },
];

/** An animation's name without the way it faces: Walk_Up gives walk. */
function animationBaseName(name: string): string {
  return name
    .trim()
    .toLowerCase()
    .replace(/[_\-\s](?:up|down|side|left|right|front|back|north|south|east|west)$/, "");
}

export function presetFor(name: string): AnimationPreset | undefined {
  const base = animationBaseName(name);
  return ANIMATION_PRESETS.find((preset) => preset.name === base);
}

/** How frames of earlier studios were cut, which don't say it themselves: by how their animation's name begins. */
export function jumpPartOf(name: string): "rise" | "descent" | "landing" | undefined {
  if (/^\s*(?:jump|leap|hop)/i.test(name)) return "rise";
  if (/^\s*(?:fall|drop|descend)/i.test(name)) return "descent";
  if (/^\s*land/i.test(name)) return "landing";
  return undefined;
}

/** A frame's place when an animation of `from` frames becomes one of `to`: first stays first, and last stays last. */
function movedFrame(frame: number, from: number, to: number): number {
  const moved = from === to || from < 2 ? frame : Math.round((frame * (to - 1)) / (from - 1));
  return Math.max(0, Math.min(moved, to - 1));
}

export function eventsFor(events: readonly AnimEvent[], from: number, to: number): AnimEvent[] {
  return events.map((event) => ({ ...event, frame: movedFrame(event.frame, from, to) }));
}

/** How many steps play of an animation that was cut from a clip: events stand on those, whatever frames were asked for. */
export function filmedSteps({ sheet, side, up }: Pick<Animation, "sheet" | "side" | "up">): number | undefined {
  const filmed = [side, sheet, up].find((frames) => frames?.video); // the side view's blow is the one that is timed
  return filmed && (filmed.order?.length ?? filmed.frames);
}

/** An animation's events: its own that fall within its frames, or else its preset's. */
export function animationEvents(animation: Pick<Animation, "name" | "frames" | "events">): AnimEvent[] {
  const own = animation.events.filter((event) => event.frame < animation.frames);
  if (own.length > 0) return own.map((event) => ({ ...event }));
  const preset = presetFor(animation.name);
  return preset?.events ? eventsFor(preset.events, preset.frames, animation.frames) : [];
}

/** How long an animation's frames are held: its own holds, or else its preset's. */
export function animationHolds(animation: Pick<Animation, "name" | "frames" | "holds">): number[] | undefined {
  if (animation.holds) return animation.holds.slice(0, animation.frames);
  const preset = presetFor(animation.name);
  if (!preset?.holds) return undefined;
  const holds = Array<number>(Math.max(1, animation.frames)).fill(1);
  // Only the longer holds move: a 1 that lands on the same frame must not undo one.
  for (const [frame, hold] of preset.holds.entries()) {
    if (hold !== 1) holds[movedFrame(frame, preset.frames, holds.length)] = hold;
  }
  return holds;
}

/** How long a sheet's frames are held when they play. Those that were cut from a clip have its rhythm. */
export function sheetHolds(
  animation: Pick<Animation, "name" | "holds">,
  { frames, video }: Pick<SpriteSheetRef, "frames" | "video">,
): number[] | undefined {
  return video ? undefined : animationHolds({ ...animation, frames });
}

/** Whether a sheet's frames loop: what the animation says may be meant for the next ones. */
export function sheetLoops({ loop }: Pick<Animation, "loop">, sheet: Pick<SpriteSheetRef, "loop">): boolean {
  return sheet.loop ?? loop;
}

/** True when the held item follows the arm. */
export function isUseAnimation(animation: Pick<Animation, "name" | "use">): boolean {
  return animation.use ?? presetFor(animation.name)?.use ?? false;
}

/** The most frames that are drawn in one strip; a longer animation is drawn in two. */
export const STRIP_FRAMES = 8;

/** The strips that an animation is drawn in, `to` being one past a strip's last frame. */
export function animationStrips(frames: number): { from: number; to: number }[] {
  const count = Math.max(1, Math.round(frames));
  if (count <= STRIP_FRAMES) return [{ from: 0, to: count }];
  return [
    { from: 0, to: STRIP_FRAMES },
    { from: STRIP_FRAMES, to: count },
  ];
}

const FACING_WORDS: readonly [RegExp, string][] = [
  [/(?:^|[_\-\s])(?:up|back|north)$/i, "facing away from the camera (moving up the screen), seen from behind"],
  [/(?:^|[_\-\s])(?:down|front|south)$/i, "facing the camera (moving down the screen)"],
  [/(?:^|[_\-\s])(?:left|west)$/i, "facing left, seen in profile"],
  [/(?:^|[_\-\s])(?:right|side|east)$/i, "facing right, seen in profile"],
];

/** The image prompt's words for the way that an animation's name says it faces. */
export function facingFromName(name: string): string | undefined {
  return FACING_WORDS.find(([ending]) => ending.test(name))?.[1];
}
