/**
 * What moves a cut-out rig, and the rig itself. Times are seconds; lengths and speeds are game px for the rig's
 * `height`. These schemas check each field by itself; `rigProblems` checks that the records fit together.
 */
import { z } from "zod";
import { AnimEventType, checkEventName, eventName } from "./animation.ts";
import { Key, Point } from "./primitives.ts";
import { RigPart, RigPartImage, RigPlan, RigPose } from "./rig-part.ts";

/**
 * The ease belongs to the key where a stretch ends: between keys at 0 s and 0.5 s, the one at 0.5
 * s decides how the motion runs.
 */
export const RigEase = z.enum(["linear", "smooth", "in", "out", "step"]).describe("How the motion reaches this key");
export type RigEase = z.infer<typeof RigEase>;

/**
 * A key needn't repeat parts that are just passing through. If an arm has `r` 0 at 0 s and 40 at 1
 * s, and a key at 0.5 s poses only the head, the arm is at 20 by then with a "linear" ease.
 * Listing the arm in the middle key would break that stretch in two.
 */
export const RigKey = z
  .object({
    t: z.number().min(0).max(60).describe("Time, seconds"),
    ease: RigEase.default("smooth").describe("How the motion reaches this key"),
    poses: z
      .array(RigPose)
      .max(64)
      .default([])
      .describe("The parts this key poses; parts it doesn't list move on to the next key that does"),
  })
  .describe("A key pose");
export type RigKey = z.infer<typeof RigKey>;

/**
 * The longest name allowed depends on `type`, which a single field's schema can't see, so
 * `checkEventName` runs on the whole object. A "sound" may have a name of 80 characters, while a
 * "custom" event is refused at 41.
 */
export const RigEvent = z
  .object({
    t: z.number().min(0).max(60).describe("Time, seconds"),
    type: AnimEventType,
    name: eventName,
  })
  .superRefine(checkEventName)
  .describe("An event at a time in a rig animation");
export type RigEvent = z.infer<typeof RigEvent>;

/**
 * `length` can't be zero, so a time can be divided by it. Key and event times have their own limit
 * of 60 s and aren't compared with `length` here. With `stride` set, speed decides the pace: at
 * 192 px/s a stride of 96 gives two loops a second, whatever the length. `layer` has no default,
 * so code that reads it meets undefined and has to take it as "base".
 */
export const RigAnim = z
  .object({
    name: z.string().min(1).max(40).describe("Animation name, e.g. idle, run, attack"),
    length: z.number().min(0.05).max(60).default(1).describe("Length, seconds"),
    loop: z.boolean().default(true).describe("Loops (idle, run) or plays once (attack, death)"),
    keys: z.array(RigKey).max(64).default([]).describe("Key poses, by time"),
    events: z.array(RigEvent).max(32).default([]).describe("Events (hit, hit_end, step, release…)"),
    stride: z
      .number()
      .min(1)
      .max(4096)
      .optional()
      .describe("Playback follows horizontal speed: one loop per this many game px travelled"),
    layer: z
      .enum(["base", "over"])
      .optional()
      .describe(
        "over: plays on top of the animation underneath, moving only the parts and channels its keys set (a slash while running keeps the legs running); base (default) replaces it",
      ),
  })
  .describe("A rig animation");
export type RigAnim = z.infer<typeof RigAnim>;

/**
 * The offset is in game px, unlike a part's `pivot`, which is in fractions of the image. 0,0 is
 * the pivot itself, and any other point swings round it as the part turns.
 */
export const RigSocket = z
  .object({
    name: Key.describe('Socket name, e.g. "hand", "muzzle", "mouth"'),
    part: Key.describe("The part it rides on"),
    x: z.number().describe("From the part's pivot, game px, in the part's space"),
    y: z.number().describe("From the part's pivot, game px"),
  })
  .describe("A named point on a part (where held items, shots or effects attach)");
export type RigSocket = z.infer<typeof RigSocket>;

/**
 * `amount` defaults to 12 whatever the channel is. That suits `r`, where it means degrees, but on
 * `sx` or `sy` the same 12 is an amount of scale, so give those channels an amount of their own.
 * `lift` is in the channel's units too. An unset `channel` stays undefined after parsing and
 * stands for `r`.
 */
export const RigFollow = z
  .object({
    part: Key.describe("The part that lags behind the motion"),
    channel: z
      .enum(["r", "b", "skew", "sx", "sy", "x", "y"])
      .optional()
      .describe(
        "What it moves: r turns it (default), skew shears it (a cloak trailing), sx/sy stretch it (a cloak flaring), x/y shift it; amounts are degrees, scale or px",
      ),
    amount: z
      .number()
      .min(-180)
      .max(180)
      .default(12)
      .describe(
        "Lag at full forward speed, in the channel's units (degrees by default; moving forward swings it back)",
      ),
    speed: z.number().min(1).max(4096).default(288).describe("Speed, px/s, that gives the full amount"),
    lift: z
      .number()
      .min(-180)
      .max(180)
      .default(0)
      .describe("How much it moves while falling at that speed, in the channel's units (negative while rising)"),
    stiffness: z.number().min(1).max(400).default(60).describe("Spring stiffness (higher = snappier)"),
    damping: z.number().min(0).max(60).default(9).describe("Spring damping"),
  })
  .describe("Secondary motion: a part that trails the movement on a spring (cloth, tails, heavy weapons)");
export type RigFollow = z.infer<typeof RigFollow>;

/**
 * The defaults add no movement: no lean and no followers, only a short blend between animations.
 * `pivot` can't have a fixed default, because it depends on the rig's height: for a rig 96 px
 * tall, a third of the way up is y = -32.
 */
export const RigMotion = z
  .object({
    lean: z.number().min(-45).max(45).default(0).describe("Degrees the whole rig leans into its movement at leanSpeed"),
    leanSpeed: z.number().min(1).max(4096).default(288).describe("Speed, px/s, of the full lean"),
    pivot: Point.optional().describe(
      "Where the whole rig turns (lean, root poses), game px from the feet; default: a third of the way up",
    ),
    follow: z.array(RigFollow).max(16).default([]).describe("Parts that trail the movement"),
    blend: z.number().min(0).max(1).default(0.08).describe("Seconds to blend from one animation into the next"),
  })
  .describe("Motion layered on every animation");
export type RigMotion = z.infer<typeof RigMotion>;

/**
 * A rig records one sheet, while each part's image has a `sheet` id of its own. To learn whether
 * two parts share a scale, compare their images, not this record.
 */
export const RigSheet = z
  .object({
    id: z.string().describe("images/<id>.png, the generated parts sheet"),
    from: z.string().optional().describe("The object image (concept) the parts were drawn from"),
    createdAt: z.string().describe("When it was made"),
    model: z.string().optional().describe("Image model"),
  })
  .describe("The generated sheet the parts were cut from");
export type RigSheet = z.infer<typeof RigSheet>;

/**
 * Holds only what differs by side. There is no `plan`, `height`, `sheet` or `spare` here; those
 * are on the rig. `motion` uses prefault, which sends the {} through RigMotion so that its inner
 * defaults are filled in; a plain default would hand back the {} as it is, without `leanSpeed` or
 * `follow`.
 */
export const RigView = z
  .object({
    parts: z.array(RigPart).max(32).default([]).describe("Parts, drawn from this side"),
    anims: z.array(RigAnim).max(48).default([]).describe("Animations from this side"),
    sockets: z.array(RigSocket).max(16).default([]).describe("Named points on parts"),
    motion: RigMotion.prefault({}).describe("Motion layered on every animation"),
    match: z
      .number()
      .min(0)
      .max(1)
      .optional()
      .describe("How closely its rest pose overlays the object's view from this side (1 = exactly), from the last fit"),
  })
  .describe("A top-down or isometric character's rig seen from the front or the back: its own parts and moves");
export type RigView = z.infer<typeof RigView>;

/**
 * The top-level parts, animations, sockets and motion are the side view, so `views` has only
 * `down` and `up`, and either may be missing. Each side has its own lists, so a part added to one
 * doesn't appear in the others. `height` gives every length in the rig its meaning: changing it
 * alone changes the size at which the parts come out. `spare` images are held by part name, apart
 * from `parts`, so they aren't part of the drawn rig.
 */
export const Rig = z
  .object({
    plan: RigPlan.default("custom").describe("The body type the rig was built from"),
    height: z
      .number()
      .min(1)
      .max(4096)
      .optional()
      .describe(
        "The object height (game px) the rig's lengths are for; the export scales them to the object's current height",
      ),
    parts: z.array(RigPart).max(32).default([]).describe("Parts"),
    anims: z.array(RigAnim).max(48).default([]).describe("Animations"),
    sockets: z.array(RigSocket).max(16).default([]).describe("Named points on parts"),
    motion: RigMotion.prefault({}).describe("Motion layered on every animation"),
    sheet: RigSheet.optional().describe("The generated sheet the parts were cut from"),
    match: z
      .number()
      .min(0)
      .max(1)
      .optional()
      .describe("How closely the rest pose overlays the object's own image (1 = exactly), from the last fit"),
    spare: z
      .array(
        z.object({
          name: Key.describe("The part it was drawn for"),
          image: RigPartImage,
        }),
      )
      .max(32)
      .optional()
      .describe(
        "Drawn part images the current plan doesn't use, kept so switching to a plan with those parts brings them back",
      ),
    views: z
      .object({
        down: RigView.optional().describe("Facing the camera (moving down the screen)"),
        up: RigView.optional().describe("Facing away from the camera (moving up the screen)"),
      })
      .optional()
      .describe(
        "A top-down or isometric character's rig from the front (down) and the back (up); the rig itself is its side view, mirrored to face left",
      ),
  })
  .describe("A cut-out rig: the object drawn as separate parts and animated by posing them");
export type Rig = z.infer<typeof Rig>;
