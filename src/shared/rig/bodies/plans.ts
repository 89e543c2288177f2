/** The body kinds that a character or creature can be built from, as data: what their parts are and how each is drawn. */
import type { RigPart, RigPlan, RigRole } from "../../design/records/rig-part.ts";

/**
 * "custom" has no fixed parts and so no entry in PLAN_DATA; code that takes a RigPlan has to deal
 * with it before looking there.
 */
export type BodyPlan = Exclude<RigPlan, "custom">;
/**
 * "down" faces the viewer and "up" faces away, as the drawing instructions for the two views show.
 */
export type ViewFacing = "down" | "up";

/**
 * One part as callers get it, with its drawing instruction as a function. In the plans below a
 * part either has its own instruction or borrows another's picture through `of`, never both. The
 * sizes are first estimates that hold until real pictures are measured.
 */
export type PlanPart = {
  /**
   * The key that `of`, `parent`, `follows`, `mirror` and a plan's `main` refer to, and that
   * builders use in their poses. These are all plain strings, so the compiler won't notice a name
   * that was changed in one place only.
   */
  name: string;
  /**
   * Also serves as a fallback in undrawnAspect, where a part with an unknown name takes the
   * proportions of one with the same role.
   */
  role: RigRole;
  /** Its drawn height as a share of the object's, until it is found in the object's picture. */
  share: number;
  /** Width over height, until its own picture is measured. */
  aspect: number;
  /**
   * Drawing order, where a lower number lies further back: in the biped the far arm is at -3, the
   * torso at 0 and the near arm at 2. A clip may change it for a while, as the "punch" from behind
   * does to put the arm at -1.
   */
  z: number;
  /** It shows in the object's own picture, so it can be looked for there. */
  seen?: true;
  /**
   * A colour that sets the far limb apart from the near one. In these plans it goes with `of`,
   * since both limbs share one picture.
   */
  tint?: string;
  /** It is never drawn: it reuses that part's picture. */
  of?: string;
  /**
   * The borrowed picture is mirrored left to right, as for the left limbs in the front and back
   * views. The builder has to mirror the pivot as well.
   */
  flip?: true;
  /** What it hangs from; from the feet otherwise. */
  parent?: string;
  pin?: true;
  /**
   * Set for the cloaked figure's weapon, which shows only in swings.
   */
  hidden?: true;
  /** A part without a parent that moves along when fitting moves that one. */
  follows?: string;
  /** When only that part is found, this one is placed as its mirror image. */
  mirror?: string;
  /** What the figure holds: there is such a part only once it is drawn. */
  holding?: true;
  /** How the image model is asked for it. */
  draw(subject: string): string;
};

/**
 * What planData and viewData have in common, so that a caller can treat the side view and the
 * other views alike.
 */
export type PlanParts = {
  /** The part that the figure hangs on: without it no other is looked for. */
  main: string;
  /**
   * The place in this list isn't the drawing order, which `z` gives: the biped's item comes last
   * at 1, after the near arm at 2.
   */
  parts: readonly PlanPart[];
};

/**
 * The form in which the table keeps a part: the instruction is text with "{subject}" in it, and
 * withWords turns it into a function. It is optional because a part that reuses a picture has
 * nothing to ask for.
 */
type StoredPart = Omit<PlanPart, "draw"> & { draw?: string };
/**
 * The main list describes the figure from the side, facing right; `views` adds the parts for the
 * front and the back.
 */
type StoredPlan = {
  label: string;
  /**
   * Tells which figures the plan suits, with examples in brackets.
   */
  about: string;
  /**
   * Has to be the name of one of `parts`.
   */
  main: string;
  parts: readonly StoredPart[];
  /**
   * A plan that has this must give both facings, because the Record type asks for each key.
   */
  views?: Record<ViewFacing, { main: string; parts: readonly StoredPart[] }>;
};

/** A part of the plain kind: what follows says how it differs from the others. */
function part(
  name: string,
  role: RigRole,
  share: number,
  aspect: number,
  z: number,
  more: Partial<StoredPart> = {},
): StoredPart {
  // `more` is spread last, so a value in it would win over the positional ones.
  return { name, role, share, aspect, z, ...more };
}

/** The biped from the front or the back. The left limbs are the right ones, mirrored. */
function bipedView(draw: Record<"leg_right" | "torso" | "head" | "arm_right" | "item", string>): readonly StoredPart[] {
  return [
    part("leg_left", "leg", 0.44, 0.32, -1, { of: "leg_right", flip: true, mirror: "leg_right" }),
    part("leg_right", "leg", 0.44, 0.32, -1, { draw: draw.leg_right }),
    part("torso", "body", 0.36, 0.8, 0, { seen: true, draw: draw.torso }),
    part("head", "head", 0.3, 0.9, 2, { seen: true, parent: "torso", draw: draw.head }),
    part("arm_left", "arm", 0.36, 0.3, 1, { parent: "torso", of: "arm_right", flip: true, mirror: "arm_right" }),
    part("arm_right", "arm", 0.36, 0.3, 1, { parent: "torso", draw: draw.arm_right }),
    part("item", "other", 0.3, 1, 1, { seen: true, parent: "arm_right", holding: true, draw: draw.item }),
  ];
}

/**
 * One of the crawler's three far legs. Its share and aspect repeat those of `leg_f0`, whose
 * picture it borrows, so a change to one has to be made to the other. At z -3 it lies behind the
 * near legs, which are at -2, and the tint sets it apart from them.
 */
function farBeetleLeg(name: string): StoredPart {
  return part(name, "leg", 0.39, 0.36, -3, { of: "leg_f0", tint: "#9a8c85" });
}

/**
 * The Record type makes the compiler ask for an entry for each body kind. Shares in a plan may add
 * up to more than 1 because the parts overlap: the biped's leg, torso and head make 0.44 + 0.36 +
 * 0.3 = 1.1. The order of the plans matters as well, since undrawnAspect takes the first part with
 * a given role, so a leg with an unknown name gets the biped's 0.32 and not the brute's 0.44.
 */
const PLAN_DATA: Readonly<Record<BodyPlan, StoredPlan>> = {
  biped: {
    label: "Biped",
    about:
      "A person or humanoid: torso, head, two arms, two legs; held items ride on the front hand (knights, villagers, adventurers)",
    main: "torso",
    parts: [
      part("arm_back", "arm", 0.36, 0.3, -3, { parent: "torso", of: "arm_front", tint: "#a6a6b3" }),
      part("leg_back", "leg", 0.44, 0.32, -2, { of: "leg_front", tint: "#a6a6b3" }),
      part("leg_front", "leg", 0.44, 0.32, -1, {
        draw: "One leg of {subject} from the hip down, straight and vertical, not bent at the knee (it bends in the game), with its foot at the bottom pointing right.",
      }),
      part("torso", "body", 0.36, 0.7, 0, {
        seen: true,
        draw: "Only the torso of {subject} (chest, belly, belt and hips, with any cloth or armour on it), seen from the side facing right. No head, no arms, no legs, and no sleeves or arm holes: the shoulder is the smooth, closed side of the body (the arm is a separate part that covers it).",
      }),
      part("head", "head", 0.3, 0.9, 1, {
        parent: "torso",
        seen: true,
        draw: "Only the head of {subject} with its hair, hat or helmet, facing right. No neck, no body.",
      }),
      part("arm_front", "arm", 0.36, 0.3, 2, {
        parent: "torso",
        draw: "One arm of {subject} hanging straight down from the shoulder at the top, not bent at the elbow (it bends in the game), with its sleeve (if any) at the top and an open hand at the bottom. Vertical. Nothing in the hand.",
      }),
      part("item", "other", 0.3, 1, 1, {
        parent: "arm_front",
        seen: true,
        holding: true,
        draw: "Only what {subject} holds or carries in the picture (a bag, a case, a tool, a phone, keys), on its own and without the hand, seen from the side facing right, exactly as in the picture: the same size, angle and colours.",
      }),
    ],
    views: {
      down: {
        main: "torso",
        parts: bipedView({
          leg_right:
            "One leg of {subject} from the hip down, seen from the front: straight and vertical, not bent at the knee, with its foot or shoe at the bottom, its toe pointing at the viewer.",
          torso:
            "Only the torso of {subject} seen from the front, facing the viewer (chest, belly, belt and hips, with any cloth or armour on it). No head, no arms, no legs, and no sleeves or arm holes: the shoulders are smooth and closed (the arms are separate parts that cover them).",
          head: "Only the head of {subject} seen from the front, facing the viewer, with its hair, hat or helmet. No neck, no body.",
          arm_right:
            "One arm of {subject} seen from the front, hanging straight down from the shoulder at the top, not bent at the elbow, with its sleeve (if any) at the top and an open hand at the bottom. Vertical. Nothing in the hand.",
          item: "Only what {subject} holds or carries in the picture (a bag, a case, a tool, a phone, keys), on its own and without the hand, seen from the front, exactly as in the picture: the same size, angle and colours.",
        }),
      },
      up: {
        main: "torso",
        parts: bipedView({
          leg_right:
            "One leg of {subject} from the hip down, seen from behind: straight and vertical, not bent at the knee, with the heel of its foot or shoe at the bottom.",
          torso:
            "Only the torso of {subject} seen from behind (its back, belt and hips, with any cloth or armour on it). No head, no arms, no legs, and no sleeves or arm holes: the shoulders are smooth and closed (the arms are separate parts that cover them).",
          head: "Only the head of {subject} seen from behind (the back of the head, with its hair, hat or helmet). No neck, no body.",
          arm_right:
            "One arm of {subject} seen from behind, hanging straight down from the shoulder at the top, not bent at the elbow, with its sleeve (if any) at the top and the back of the hand at the bottom. Vertical. Nothing in the hand.",
          item: "Only what {subject} holds or carries in the picture (a bag, a case, a tool, a phone, keys), on its own and without the hand, seen from behind, exactly as in the picture: the same size, angle and colours.",
        }),
      },
    },
  },
  cloaked: {
    label: "Cloaked",
    about: "A cloak or robe over short legs, a big head or mask, a weapon that only shows in swings (hooded wanderers)",
    main: "cloak",
    parts: [
      part("cloak", "cloak", 0.55, 1, 0, {
        seen: true,
        draw: "Only the cloak or robe of {subject}, exactly as wide at the shoulders and at the hem as in the picture, seen from the side facing right. Its top, hidden behind the head in the picture, is drawn complete (round shoulders, no collar ring). No head, no legs, no weapon.",
      }),
      part("leg_back", "leg", 0.22, 0.3, -2, { parent: "cloak", of: "leg_front", tint: "#b3b8cc", pin: true }),
      part("leg_front", "leg", 0.22, 0.3, -1, {
        parent: "cloak",
        pin: true,
        draw: "One leg of {subject}, straight and vertical, with its small foot at the bottom. Nothing else.",
      }),
      part("head", "head", 0.56, 0.75, 2, {
        seen: true,
        draw: "Only the head of {subject}, exactly as in the picture (same size and angle), with any horns, hood or hat. No neck, no body.",
      }),
      part("weapon", "weapon", 0.12, 5, 3, {
        hidden: true,
        follows: "cloak",
        draw: "Only the weapon of {subject}, lying horizontally and pointing right: the handle on the left, the blade or head on the right.",
      }),
    ],
  },
  brute: {
    label: "Brute",
    about:
      "A heavy body (torso and head in one piece) on two short legs, one arm with a big weapon (armoured husks, golems, ogres)",
    main: "body",
    parts: [
      part("leg_back", "leg", 0.29, 0.44, -2, { of: "leg_front", tint: "#9ea0ad" }),
      part("leg_front", "leg", 0.29, 0.44, -1, {
        draw: "One short thick leg of {subject}, vertical, with its foot at the bottom pointing right. Nothing else.",
      }),
      part("body", "body", 0.7, 0.8, 0, {
        seen: true,
        draw: "The torso and head of {subject} in one piece, seen from the side facing right, drawn WITHOUT arms and WITHOUT legs.",
      }),
      part("arm", "arm", 0.49, 0.53, 1, {
        parent: "body",
        seen: true,
        draw: "One arm of {subject} hanging straight down from a round shoulder at the top, its fist gripping its weapon (the weapon hangs at the bottom). Vertical.",
      }),
    ],
  },
  crawler: {
    label: "Crawler",
    about: "A shell or body on six little legs that scuttle (beetles, crawlers, mites; spiders with the legs longer)",
    main: "shell",
    parts: [
      farBeetleLeg("leg_b0"),
      farBeetleLeg("leg_b1"),
      farBeetleLeg("leg_b2"),
      part("leg_f0", "leg", 0.39, 0.36, -2, {
        draw: "One tiny thin jointed leg of {subject}, vertical, bent slightly at the middle joint, a pointed tip at the bottom.",
      }),
      part("leg_f1", "leg", 0.39, 0.36, -2, { of: "leg_f0" }),
      part("leg_f2", "leg", 0.39, 0.36, -2, { of: "leg_f0" }),
      part("shell", "body", 0.83, 1.42, 0, {
        seen: true,
        draw: "{subject} seen from the side facing right, drawn WITHOUT any legs (a flat underside).",
      }),
    ],
  },
  flyer: {
    label: "Flyer",
    about: "A body with two wings beating fast; it tilts into its flight (flies, bats, birds, wasps)",
    main: "body",
    parts: [
      part("wing_back", "wing", 0.69, 0.38, -1, { of: "wing_front", tint: "#b3bfd9", follows: "wing_front" }),
      part("body", "body", 0.69, 0.93, 0, {
        seen: true,
        draw: "{subject} seen from the side facing right, drawn WITHOUT wings.",
      }),
      part("wing_front", "wing", 0.69, 0.38, 1, {
        seen: true,
        draw: "One single wing of {subject}, pointing up, its narrow base at the bottom.",
      }),
    ],
  },
  quadruped: {
    label: "Quadruped",
    about: "A body on four legs with a head and a tail (wolves, dogs, horses, boars)",
    main: "body",
    parts: [
      part("tail", "tail", 0.4, 0.5, -3, {
        seen: true,
        draw: "Only the tail of {subject}, pointing up and back, its base at the bottom.",
      }),
      part("leg_bb", "leg", 0.45, 0.3, -2, { of: "leg_ff", tint: "#a6a6b3" }),
      part("leg_fb", "leg", 0.45, 0.3, -2, { of: "leg_ff", tint: "#a6a6b3" }),
      part("body", "body", 0.55, 1.9, 0, {
        seen: true,
        draw: "The body of {subject} seen from the side facing right, drawn WITHOUT legs, head or tail.",
      }),
      part("leg_bf", "leg", 0.45, 0.3, 1, { of: "leg_ff" }),
      part("leg_ff", "leg", 0.45, 0.3, 1, {
        draw: "One leg of {subject}, vertical, with its paw or hoof at the bottom pointing right.",
      }),
      part("head", "head", 0.45, 1.1, 2, {
        parent: "body",
        seen: true,
        draw: "Only the head of {subject} with its neck, facing right.",
      }),
    ],
  },
  solid: {
    label: "Solid",
    about: "One piece with no limbs, animated by squash, stretch, bob and tilt (slimes, ghosts, blobs, rolling rocks)",
    main: "body",
    parts: [part("body", "body", 1, 1, 0, { seen: true, draw: "{subject} seen from the side facing right." })],
  },
};

/**
 * The side view of a plan with its texts. The parts are new objects on each call, so a caller that
 * changes one leaves the table as it was. Front and back views are not included; viewData gives
 * those.
 */
export function planData(plan: BodyPlan): PlanParts & { label: string; about: string } {
  const { label, about, main, parts } = PLAN_DATA[plan];
  return { label, about, main, parts: parts.map(withWords) };
}

/** Only the biped is built in parts from the front and the back too. */
export function viewData(plan: BodyPlan, facing: ViewFacing): PlanParts | undefined {
  // Undefined for a plan without views, and the caller has to handle that.
  const view = PLAN_DATA[plan].views?.[facing];
  return view && { main: view.main, parts: view.parts.map(withWords) };
}

/**
 * Replaces the stored text with a function that puts the subject in wherever "{subject}" stands. A
 * part without an instruction gets one that returns empty text, so `draw` can be called on any
 * part; check `of` to know whether there is something to draw.
 */
function withWords({ draw = "", ...stored }: StoredPart): PlanPart {
  // A function as the replacement: in a text, "$&" would stand for what was found.
  return { ...stored, draw: (subject) => draw.replaceAll("{subject}", () => subject) };
}

/** The first that a part's name holds says what a part without a role is. */
const NAME_ROLES: readonly [RegExp, RigRole][] = [
  [/leg|foot|paw|hoof/i, "leg"],
  [/arm|hand|claw/i, "arm"],
  [/head|mask|skull|face/i, "head"],
  [/wing/i, "wing"],
  [/tail/i, "tail"],
  [/cloak|cape|robe/i, "cloak"],
  [/sword|nail|axe|spear|staff|weapon|blade|club|hammer|bow/i, "weapon"],
  [/body|torso|chest|shell/i, "body"],
];

/**
 * A role that is set wins. Otherwise the name is tried against the patterns from the top, ignoring
 * case and matching inside words, so the order settles names that fit several: "hammerhead" is a
 * head, because that pattern comes before the weapons. A name that fits none is "other".
 */
export function roleOf({ role, name }: Pick<RigPart, "role" | "name">): RigRole {
  return role ?? NAME_ROLES.find(([words]) => words.test(name))?.[1] ?? "other";
}

/** Width over height of a part that isn't drawn yet, so that it holds the place that its picture will need. */
export function undrawnAspect(plan: RigPlan, name: string, role: RigRole): number {
  // An empty list for "custom" leaves the lookups by front-view name and by role.
  const parts = plan === "custom" ? [] : PLAN_DATA[plan].parts;
  // The plan's own side view comes first, so "torso" in a biped gives 0.7. Names that are missing
  // there, such as "leg_left", are looked up in the biped's front view. The back view needs no
  // lookup of its own, since bipedView gives both the same numbers.
  const known =
    parts.find((part) => part.name === name) ?? PLAN_DATA.biped.views?.down.parts.find((part) => part.name === name);
  // With no part of that name, the first one with the same role in any plan's side view decides: a
  // "tail" gets the quadruped's 0.5 and a "weapon" the cloaked figure's 5. If no part has the role
  // either, the place is square.
  return (
    (
      known ??
      Object.values(PLAN_DATA)
        .flatMap((one) => one.parts)
        .find((part) => part.role === role)
    )?.aspect ?? 1
  );
}
