/**
 * The parts of a cut-out rig, and how a key poses them. The space that all rig records share: game px from the
 * rig's origin (the feet), x to the right, y down; degrees clockwise; positions inside a part's image are fractions
 * of it, from its top left. Lengths are for the rig's `height`; the game scales them to the object's current one.
 */
import { z } from "zod";
import { Hex, Key, Point } from "./primitives.ts";

/**
 * A plan is a label on the rig, and parsing doesn't compare it with the parts listed, so a "biped"
 * without legs still parses. The value "solid" means a body in one piece and has nothing to do
 * with a board object's `solid`, which blocks movement.
 */
export const RigPlan = z
  .enum(["biped", "cloaked", "brute", "crawler", "flyer", "quadruped", "solid", "custom"])
  .describe(
    "The body type: biped (arms and legs), cloaked (a cloak over short legs), brute (a heavy body with a weapon arm), crawler (a shell on many legs), flyer (a body with wings), quadruped (four legs and a tail), solid (one piece: slimes, ghosts), custom (your own parts)",
  );
export type RigPlan = z.infer<typeof RigPlan>;

/**
 * A role can be shared where a name tells parts apart: "leg_front" and "leg_back" can both have
 * the role "leg".
 */
export const RigRole = z
  .enum(["body", "head", "arm", "hand", "leg", "wing", "tail", "cloak", "weapon", "other"])
  .describe("What the part is");
export type RigRole = z.infer<typeof RigRole>;

/**
 * `width` and `height` are pixels of the image file, not the game px of a part's drawn size. Both
 * are at least 1, so an aspect can be worked out without dividing by zero. `box` is in fractions:
 * on an image 100 px wide, x0 = 0.2 and x1 = 0.7 mean that the drawn part is 50 px wide. Images
 * with the same `sheet` can be compared in size, as they share its scale.
 */
export const RigPartImage = z
  .object({
    id: z.string().describe("images/<id>.png, the part's cut image"),
    width: z.int().min(1).describe("Image width, px"),
    height: z.int().min(1).describe("Image height, px"),
    box: z
      .object({
        x0: z.number().describe("Left"),
        y0: z.number().describe("Top"),
        x1: z.number().describe("Right"),
        y1: z.number().describe("Bottom"),
      })
      .optional()
      .describe("What's drawn (its opaque box), as fractions of the image; fitting uses it"),
    createdAt: z.string().describe("When it was made"),
    model: z.string().optional().describe("Image model"),
    sheet: z
      .string()
      .optional()
      .describe("The parts sheet it was cut from (images/<id>.png): parts cut from one sheet share its scale"),
  })
  .describe("A part's image");
export type RigPartImage = z.infer<typeof RigPartImage>;

/**
 * Shares run along the line from the part's pivot to its tip. For a limb 100 px long, the defaults
 * put the joint at 50 px and spread the bend from 38 to 62 px. `tip` and `end` stay unset after
 * parsing: a missing `tip` is read as the bottom of the image below the pivot, and without `end`
 * the record names no ankle or wrist for a pose's `f` to turn.
 */
export const RigBend = z
  .object({
    at: z
      .number()
      .min(0.1)
      .max(0.9)
      .default(0.5)
      .describe("Where it bends (the knee, the elbow), as a share of the way from its pivot to its tip"),
    tip: Point.optional().describe(
      "Its end (the foot, the hand), as fractions of its image like its pivot; unset = below the pivot at the bottom of the image",
    ),
    soft: z
      .number()
      .min(0.02)
      .max(0.3)
      .default(0.12)
      .describe(
        "How far the bend spreads on each side of the joint, as a share of its length (smaller: a sharper joint)",
      ),
    end: z
      .number()
      .min(0.5)
      .max(0.98)
      .optional()
      .describe(
        "Where its end turns (the ankle, the wrist), as a share of the way to its tip: its poses' f turn the foot or hand below it",
      ),
  })
  .describe(
    "A part that bends in the middle (an arm at the elbow, a leg at the knee): drawn once and straight, bent by its poses' b",
  );
export type RigBend = z.infer<typeof RigBend>;

/**
 * Places add up along the parents: a body at y = -40 and a head at y = -20 from it put the head's
 * pivot 60 px above the feet while nothing is turned, since y points down. An image of 50x100 with
 * `height` 40 is drawn 20 px wide unless `width` stretches it. A pose adds to `turn`, so 30 at
 * rest with `r` = -10 stands at 20 degrees. `parent` and `of` are checked here as well-formed
 * names only, not as parts that exist.
 */
export const RigPart = z
  .object({
    name: Key.describe('Part name, e.g. "head", "leg_front"'),
    role: RigRole.optional().describe("What the part is"),
    description: z.string().max(300).default("").describe("What the part looks like"),
    parent: Key.optional().describe("The part it hangs from; unset = it hangs from the rig's origin (the feet)"),
    pin: z
      .boolean()
      .optional()
      .describe(
        "Pinned to a point on its parent: moves with the parent but doesn't turn, stretch or skew with it (legs under a cloak)",
      ),
    hidden: z
      .boolean()
      .optional()
      .describe("Hidden at rest; animations show it (a weapon that only appears in swings)"),
    at: Point.describe(
      "Where its pivot sits, game px: from the parent's pivot in the parent's space (root parts: from the feet)",
    ),
    pivot: Point.describe("Its rotation point, as fractions of its image (0..1; 0,0 is the top-left)"),
    height: z.number().min(1).max(2048).describe("Drawn height, game px (the image scales to it and keeps its aspect)"),
    width: z
      .number()
      .min(1)
      .max(2048)
      .optional()
      .describe(
        "Drawn width, game px, when fitting it to the object's own image stretched it; unset = its image's aspect",
      ),
    turn: z
      .number()
      .min(-180)
      .max(180)
      .optional()
      .describe(
        "Its angle at rest, degrees clockwise: drawn upright, it stands turned this much (an arm hanging out from the body); poses turn it from there",
      ),
    z: z.int().min(-50).max(50).default(0).describe("Draw order: higher is drawn on top"),
    of: Key.optional().describe("Reuse this part's image (the second leg, the back wing)"),
    tint: Hex.optional().describe("A multiply colour, e.g. to darken the far limbs"),
    flip: z.boolean().optional().describe("Mirror the image"),
    bend: RigBend.optional().describe("Bends at a joint along it (knee, elbow): its poses' b turns its lower half"),
    image: RigPartImage.optional().describe("The part's image, once drawn"),
  })
  .describe("A part of a rig");
export type RigPart = z.infer<typeof RigPart>;

/** A channel left out isn't set by this key; a value counts from the part's rest, not from the pose before. */
export const RigPose = z
  .object({
    part: z.string().max(48).describe('The part; "" poses the whole rig (lean, bob, stretch)'),
    r: z.number().min(-1080).max(1080).optional().describe("Rotation, degrees clockwise from rest"),
    b: z
      .number()
      .min(-180)
      .max(180)
      .optional()
      .describe(
        "Bend, degrees clockwise: how far a bending part's lower half (below the knee, the elbow) turns from straight",
      ),
    f: z
      .number()
      .min(-180)
      .max(180)
      .optional()
      .describe(
        "Foot or hand, degrees clockwise: how far a bending part's end (below the ankle, the wrist) turns from the way it was drawn",
      ),
    x: z.number().min(-2048).max(2048).optional().describe("Offset, game px, in the parent's space"),
    y: z.number().min(-2048).max(2048).optional().describe("Offset, game px (down is positive)"),
    sx: z.number().min(-8).max(8).optional().describe("Horizontal scale (1 = as drawn)"),
    sy: z.number().min(-8).max(8).optional().describe("Vertical scale (1 = as drawn)"),
    skew: z.number().min(-80).max(80).optional().describe("Skew, degrees"),
    show: z.boolean().optional().describe("Shown (default) or hidden"),
    z: z.int().min(-50).max(50).optional().describe("Draw order while this pose holds"),
  })
  .describe("One part's pose at a key: offsets from its rest pose");
/**
 * Test a channel against undefined, not for truth: `r: 0` brings the part back to its rest angle
 * and `show: false` hides it, while leaving them out says nothing. Rest is 0 for turns and offsets
 * but 1 for `sx` and `sy`, where a negative value mirrors. `part` is a plain string because Key
 * would refuse the "" that stands for the whole rig.
 */
export type RigPose = z.infer<typeof RigPose>;
