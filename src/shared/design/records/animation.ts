/*
 * Describes animations as zod schemas, from single frame events and processed strips up to the
 * whole animation with its earlier frames, and derives the static types from them. An animation
 * holds up to three strips, one per facing, in the slots `sheet`, `side` and `up`. The functions
 * at the end work on those slots: one compares two sets of frames by image id, and the other uses
 * it to move the current frames into the history without duplicates. That history has to stay
 * within the length the schema accepts.
 */
import { z } from "zod";
import { Hex } from "./primitives.ts";
import { HandFrame } from "./traits.ts";

/** The built-in moves, by the names that animations, clip requests and the mannequin know them by. */
export const MOTION_MOVES = [
  "idle",
  "walk",
  "jog",
  "run",
  "crouch",
  "sneak",
  "roll",
  "slash",
  "guard",
  "jab",
  "punch",
  "cast",
  "shoot",
  "hurt",
  "hurt_head",
  "death",
  "jump",
  "fall",
  "land",
  "interact",
  "pick_up",
  "push",
  "swim",
  "dance",
  "talk",
] as const;
/**
 * Derived from the list, so a move added there also joins this type and the enum that `Animation`
 * accepts.
 */
export type MotionMove = (typeof MOTION_MOVES)[number];

/** A move of the user's own: "pack:path", as in "my-pack:fighting/spin_kick". */
const OWN_MOVE_ID = /^[a-z0-9][a-z0-9-]{0,31}:[^:\s][^:]{0,199}$/;

/**
 * The colon is what tells the two sorts of move apart, as no built-in name has one. The pack takes
 * 1 to 32 characters and the path 1 to 200.
 */
export function isOwnMove(value: unknown): value is `${string}:${string}` {
  return typeof value === "string" && OWN_MOVE_ID.test(value);
}

export const AnimEventType = z
  .enum(["hit", "hit_end", "step", "release", "spawn", "sound", "vfx", "custom"])
  .describe("What happens on a frame");
export type AnimEventType = z.infer<typeof AnimEventType>;

/** An event's name, before `checkEventName` has held it to its type's own limit. */
export const eventName = z.string().max(80).optional().describe("Sound key, spawned object, vfx or custom name");

/** Sounds and objects are named by their keys, which may have 80 characters. Every other name has at most 40. */
export function checkEventName(event: { type: AnimEventType; name?: string }, context: z.RefinementCtx): void {
  // Keys need no further check here, since `eventName` already stops them at 80.
  const isKey = event.type === "sound" || event.type === "spawn";
  // A missing or empty name passes for every type. For a "vfx" event, 40 characters pass and 41 go
  // on to the issue below.
  if (isKey || !event.name || event.name.length <= 40) return;
  // Adding an issue makes the parse fail without throwing from here, and the path attaches the
  // error to the name rather than to the whole event.
  context.addIssue({
    code: "too_big",
    origin: "string",
    maximum: 40,
    inclusive: true,
    input: event.name,
    path: ["name"],
  });
}

/**
 * The top index of 599 matches a play order's limit of 600 steps, so an event can sit on any step.
 * The name's limit depends on the type, which a single field can't see, hence the refinement on
 * the object.
 */
export const AnimEvent = z
  .object({
    frame: z.int().min(0).max(599).describe("Frame index, from 0 (a step of the play order when the frames have one)"),
    type: AnimEventType,
    name: eventName,
  })
  .superRefine(checkEventName)
  .describe("An event on an animation frame");
export type AnimEvent = z.infer<typeof AnimEvent>;

/**
 * As `end` is not included, a move's length is `end - start`: 4 and 12 stand for the eight frames
 * 4 to 11.
 */
const GuidePiece = z.object({
  part: z.int().min(0).describe("Its facing's slot, left to right"),
  parts: z.int().min(1).max(5).describe("Slots in the clip"),
  start: z.int().min(0).describe("Its move's first frame in the clip"),
  end: z.int().min(1).describe("Its move's end in the clip (not included)"),
});

/**
 * idle is standing still, cycle any other loop. Of what plays once, strike and flinch come back to their first pose
 * and through doesn't; rise, descent and landing are a jump's parts, the first two played by the body's speed.
 */
export const SheetCut = z.enum(["idle", "cycle", "strike", "flinch", "through", "rise", "descent", "landing"]);
export type SheetCut = z.infer<typeof SheetCut>;

/**
 * Only `rows` has a default, so it is present after parsing even when the input lacks it; the
 * other optional fields stay absent. `id` is what decides whether two strips are the same, and
 * `base` is what tells whether the object's picture has changed since. With an `order` of 0, 1, 2,
 * 1, three frames play as four steps.
 */
export const SpriteSheetRef = z
  .object({
    id: z.string().describe("Image id: images/<id>.sheet.png"),
    frames: z.int().min(1).describe("Frame count"),
    frameWidth: z.int().min(1).describe("Frame width, px"),
    frameHeight: z.int().min(1).describe("Frame height, px"),
    rev: z.string().max(16).optional().describe("A short hash of the frames' pixels"),
    createdAt: z.string().describe("When it was made"),
    model: z.string().optional().describe("The image model"),
    base: z.string().optional().describe("The object image the frames were drawn from"),
    rows: z.int().min(1).max(2).default(1).describe("Strips: animations over 8 frames are drawn as two"),
    hands: z.array(HandFrame).optional().describe("Front hand per frame, for empty-handed characters"),
    marker: Hex.optional().describe("The hand-marker colour this strip was drawn with"),
    order: z
      .array(z.int().min(0))
      .max(600)
      .optional()
      .describe("The order the frames play in, by index (frames repeat)"),
    video: z.boolean().optional().describe("Cut from a video clip"),
    clip: z.string().optional().describe("The kept clip, when the sheet shares it"),
    turnaround: z.boolean().optional().describe("Cut from its facing's third of a clip of the three views"),
    guide: GuidePiece.optional().describe("Its piece of a guided clip"),
    cut: SheetCut.optional().describe("How it was cut from its clip"),
    loop: z
      .boolean()
      .optional()
      .describe("Whether these frames loop, when they show another move than the one asked for by now"),
    feet: z
      .int()
      .min(0)
      .optional()
      .describe("The feet's row, px from the top of a frame, when the frames came with it"),
    normal: z.boolean().optional().describe("Comes with its own normal map, images/<id>.normal.png"),
  })
  .describe("An animation's processed frames");
export type SpriteSheetRef = z.infer<typeof SpriteSheetRef>;

/**
 * `fps` and `events` have no defaults here, unlike in `Animation`, so an earlier version that
 * lacks them stays without them instead of gaining values it never had.
 */
export const AnimationVersion = z
  .object({
    sheet: SpriteSheetRef.optional().describe("The frames facing down, or the one way it faces"),
    side: SpriteSheetRef.optional().describe("Top-down: the frames facing right"),
    up: SpriteSheetRef.optional().describe("Top-down: the frames facing away"),
    fps: z.number().min(1).max(30).optional().describe("Frames per second"),
    events: z.array(AnimEvent).optional().describe("Frame events"),
  })
  .describe("An animation's earlier frames");
export type AnimationVersion = z.infer<typeof AnimationVersion>;

/**
 * An id and a name are enough: parsing then gives 4 frames at 8 fps, looping, with empty events
 * and versions. `holds` allows 16 entries, as many as `frames` can ask for. The limit of 6 on
 * `versions` has to agree with `VERSIONS` below, or a history built by `keptVersions` could be
 * refused on the next parse.
 */
export const Animation = z
  .object({
    id: z.string().describe("Id"),
    name: z.string().min(1).max(40).describe("Name, e.g. idle, walk, attack, walk_up"),
    description: z.string().default("").describe("What the body does: one short, physical sentence it can do in place"),
    frames: z.int().min(2).max(16).default(4).describe("Frame count (2-16)"),
    fps: z.number().min(1).max(30).default(8).describe("Frames per second"),
    loop: z.boolean().default(true).describe("Loops"),
    holds: z
      .array(z.number().min(0.25).max(8))
      .max(16)
      .optional()
      .describe("Per-frame duration multipliers (anticipation, contact)"),
    move: z
      .union([z.enum(MOTION_MOVES), z.string().regex(OWN_MOVE_ID)])
      .optional()
      .describe(
        "A character's move from the moves library, or from the user's own motion library (pack:path), which its clip follows; unset: the one its name says",
      ),
    sheet: SpriteSheetRef.optional().describe("The frames, facing down (top-down) or the one way the object faces"),
    side: SpriteSheetRef.optional().describe("Top-down: the frames facing right"),
    up: SpriteSheetRef.optional().describe("Top-down: the frames facing away"),
    events: z.array(AnimEvent).default([]).describe("Frame events: hits, steps, releases, sounds"),
    use: z.boolean().optional().describe("An item-use animation: the held item follows the arm"),
    versions: z
      .array(AnimationVersion)
      .max(6)
      .default([])
      .describe("Its earlier frames, newest first, kept to go back to"),
  })
  .describe("An animation");
export type Animation = z.infer<typeof Animation>;

/** The frames of each facing. */
export const FACING_SHEETS = ["sheet", "side", "up"] as const;
/**
 * Both an animation and an earlier version fit this type, so the two can be compared slot by slot.
 */
export type Frames = Pick<AnimationVersion, (typeof FACING_SHEETS)[number]>;

/** The most earlier frames that an animation holds. */
const VERSIONS = 6;

/** Whether these earlier frames are the ones that the animation shows now. */
export function isCurrentVersion(animation: Frames, version: Frames): boolean {
  // A slot that is missing on both sides counts as equal, while one missing on a single side makes
  // the versions differ. Only ids are compared, so a change of `fps` or events alone doesn't make
  // another version.
  return FACING_SHEETS.every((slot) => animation[slot]?.id === version[slot]?.id);
}

/** An animation's earlier frames once its current ones are kept too: the newest first, none twice. */
export function keptVersions(animation: Animation, versions: readonly AnimationVersion[]): AnimationVersion[] {
  // With no strip in any slot there is nothing to keep, so the history comes back as a new array
  // with the same entries.
  if (!FACING_SHEETS.some((slot) => animation[slot])) return [...versions];
  const { sheet, side, up, fps, events } = animation;
  // The conditional spreads leave out the key of a facing without frames, rather than storing it
  // as undefined.
  const now = { ...(sheet && { sheet }), ...(side && { side }), ...(up && { up }), fps, events };
  // Filtering out the current frames before putting them first prevents duplicates: with A showing
  // and a history of B, A, the result is A, B. The cut comes last, so six other versions plus the
  // current one lose the oldest.
  return [now, ...versions.filter((version) => !isCurrentVersion(animation, version))].slice(0, VERSIONS);
}
