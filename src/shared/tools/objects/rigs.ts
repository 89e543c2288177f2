/** Cut-out rigs: an object drawn once as separate parts, and animated by posing them. */
import { z } from "zod";
import { RigAnim, RigKey, RigMotion, RigSocket } from "../../design/records/rig.ts";
import { RigPart, RigPlan, RigPose } from "../../design/records/rig-part.ts";
import { patchOf } from "../../edits/patches.ts";
import { DEFAULT_ARTIST_CENTS, priceMark } from "../../planning/prices.ts";
import { activityChoice, activityQuote, activityText } from "../activity.ts";
import { defineTool } from "../tool.ts";
import { CONCEPT_FIRST } from "./inputs.ts";

const RIG_PART_PATCH = patchOf(RigPart, { omit: ["name", "image"], unsettable: true }).extend({
  name: z.string().min(1).max(48).describe("The part's name: an existing one is changed, otherwise a part is added"),
});

const RIG_KEY_ROW = RigPose.extend({ t: RigKey.shape.t, ease: RigKey.shape.ease.unwrap().optional() });

const OBJECT_ID = z.string().describe("The object's id");
const FACING = z.enum(["down", "up"]).optional();

export const RIG_SPECS = [
  defineTool({
    name: "set_rig",
    title: "Set an object's rig",
    description: [
      "Gives a character or creature a cut-out rig: separate parts (head, body, limbs, cloak, wings, weapon and others), drawn once and posed by the game.",
      "Choose a body plan (biped, cloaked, brute, crawler, flyer, quadruped, solid) for its parts, sockets, motion and full set of animations (idle, walk, run, jump, fall, dash, attack, attack_up, attack_down, cast, hurt, death and more); or edit parts by name, sockets and motion; or remove the rig.",
      "generate_rig draws the parts.",
      "Lengths are game pixels from the feet, y pointing down; angles are degrees clockwise.",
    ].join(" "),
    input: z.object({
      objectId: OBJECT_ID,
      plan: RigPlan.optional().describe(
        "Rebuild the whole rig (parts, sockets, motion, animations) from this body plan; part images already drawn are used again, fitted to the object's picture",
      ),
      parts: z
        .array(RIG_PART_PATCH)
        .max(32)
        .optional()
        .describe(
          "Parts to edit, by name: only the fields given change, and unset clears some (the parent, the stretched width). A new part needs at, pivot and height, and normally a parent",
        ),
      sockets: z
        .array(RigSocket)
        .max(16)
        .optional()
        .describe(
          "Named points on parts (hand, muzzle, mouth), game pixels from the part's pivot; replaces the old list",
        ),
      motion: patchOf(RigMotion)
        .optional()
        .describe(
          "Motion over every animation: lean, the point the rig turns about, blend time, and parts that trail on a spring (cloth, tails, heavy weapons); a follow list replaces the old one",
        ),
      defaults: z
        .boolean()
        .optional()
        .describe(
          "Fill in the standard moves it lacks (idle, walk, run, fly, jump, fall, land, dash, attack, hurt, death), made from the parts' roles; a custom rig without any gets them anyway",
        ),
      remove: z.boolean().optional().describe("Take the rig away: the object goes back to frame animations"),
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "shapes",
      label({ plan }) {
        const body = activityChoice(plan, RigPlan.options);
        return `Objects · rig${body ? ` (${body})` : ""}`;
      },
      detail: ({ objectId }) => activityText(objectId),
    },
  }),
  defineTool({
    name: "set_rig_animation",
    title: "Pose a rig animation",
    description: [
      'Adds or replaces a rig animation by name: key poses at times, one row a part a time; the part "" is the whole rig (lean, bob, stretch).',
      "A key names only what it moves: a channel left out keeps moving toward the next key that sets it.",
      "r is degrees clockwise from rest (a hanging limb swings back for positive values, forward for negative ones), x and y are game pixels, sx and sy scale, show hides or shows a part.",
      "Events: hit and hit_end around the impact, step on footfalls, release as a shot leaves.",
      "stride ties playback to the speed on the ground, one loop per that many pixels; layer over plays it on top of the running animation (a slash while running).",
      "A top-down character's rig has a front and a back with parts and moves of their own (facing): each side needs the move too.",
      "view_object shows the poses.",
    ].join(" "),
    input: patchOf(RigAnim, { omit: ["name", "keys"], unsettable: true }).extend({
      objectId: OBJECT_ID,
      name: RigAnim.shape.name,
      facing: FACING.describe(
        "A top-down character's front (down) or back (up) instead of its side; there, left and right are as seen in the picture (arm_right, leg_left)",
      ),
      keys: z
        .array(RIG_KEY_ROW)
        .max(400)
        .optional()
        .describe("Rows of one part at one time; rows of the same time make one key. Replaces all keys"),
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "clapper",
      label: ({ name }) => `Objects · rig animation${activityQuote(name)}`,
      detail: ({ name }) => activityText(name),
    },
  }),
  defineTool({
    name: "remove_rig_animation",
    title: "Remove a rig animation",
    description:
      "Removes the rig animation of this name; the rig falls back on a related one (run on walk, walk on idle).",
    input: z.object({
      objectId: OBJECT_ID,
      name: z.string().describe("Its name"),
      facing: FACING.describe("A top-down character's front (down) or back (up) instead of its side"),
    }),
    surfaces: ["mcp"],
    effect: "destructive",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "clapper",
      label: ({ name }) => `Objects · removed rig animation${activityQuote(name)}`,
      detail: ({ name }) => activityText(name),
    },
  }),
  defineTool({
    name: "generate_rig",
    title: "Draw a rig's parts",
    description: [
      "Draws all parts of a character's or creature's body plan (its own, or the one you give; for a custom rig the parts it lists) on one sheet that matches its image, cuts them apart, checks their colours and fits them.",
      "A top-down or isometric character's sheet has a row of parts a side (a biped: side, front, back), each fitted to its own view, so that it can walk toward, away and across; other plans use their front and back views whole.",
      "Only parts not drawn yet are drawn.",
      `One image, ${priceMark(DEFAULT_ARTIST_CENTS.key)} with the default artist.`,
      "The same plan keeps its moves, motion, sockets and a rest pose set by hand.",
      CONCEPT_FIRST,
      "After that every animation is those parts posed, with nothing to draw.",
      "Only when the user asks for it or agrees.",
    ].join(" "),
    input: z.object({ objectId: OBJECT_ID, plan: RigPlan.optional() }),
    surfaces: ["mcp"],
    effect: "costs",
    impl: "desktop",
    activity: {
      tab: "blueprints",
      icon: "image",
      label: () => "Objects · drawing rig parts",
      running: "Drawing parts…",
    },
  }),
  defineTool({
    name: "fit_rig",
    title: "Fit a rig to its image",
    description: [
      "Fits an object's cut-out rig to its own image again, free: it finds the drawn parts in the picture, so that the rest pose (head on body, cloak, arms) matches the art and every animation starts from there.",
      "A top-down character's front and back are fitted to their own views; a view that no parts were drawn from is used whole.",
      "With a plan it switches to that body plan and keeps the drawn parts; a plan that needs undrawn ones calls for generate_rig.",
      "Returns how closely the rest pose matches the image.",
    ].join(" "),
    input: z.object({
      objectId: OBJECT_ID,
      plan: RigPlan.exclude(["custom"]).optional(),
      planAnimations: z
        .boolean()
        .optional()
        .describe("Take the plan's own animations, losing edits to the rig's; a new plan always brings its own"),
    }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "desktop",
    activity: { tab: "blueprints", icon: "image", label: () => "Objects · fitting a rig", running: "Fitting…" },
  }),
];
