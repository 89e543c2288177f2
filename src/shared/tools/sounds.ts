/** The game's sounds: writing the list, and having them made from their descriptions. */
import { z } from "zod";
import { Sound, STANDARD_SOUND_KEYS } from "../design/records/sound.ts";
import { MAX_SOUND_PROMPT } from "../paid-models.ts";
import { MUSIC_CENTS, priceMark, SOUND_CENTS_PER_SECOND } from "../planning/prices.ts";
import { recordOf } from "../record.ts";
import { activityCount, activityList } from "./activity.ts";
import { defineTool } from "./tool.ts";

/**
 * The 1.5 is the default length in seconds that SoundRow states for an effect, so the two have to
 * change together. At a rate of 2 cents a second, for instance, priceMark would get 3. It is
 * worked out once, when the module loads.
 */
const effectPrice = priceMark(SOUND_CENTS_PER_SECOND * 1.5);
/**
 * Uses the 20 seconds that are the stated default for ambience; write_sounds also spells out "for
 * 20 s" next to this price, so a new length has to be changed there too.
 */
const ambiencePrice = priceMark(SOUND_CENTS_PER_SECOND * 20);
/**
 * Music has a flat price per track, so no length enters into it.
 */
const musicPrice = priceMark(MUSIC_CENTS);

/** Laid over the sound with its key. */
const SoundRow = z.object({
  key: z
    .string()
    .regex(/^[a-z0-9][a-z0-9_]{0,79}$/, "a lowercase snake_case key, e.g. sword_swing")
    .describe(
      "snake_case, such as sword_swing. The game plays the sound by it: in its code, as an area's music or ambience, a voice blip or an animation's sound event",
    ),
  name: Sound.shape.name.optional().describe("Display name (default: made from the key)"),
  kind: Sound.shape.kind.unwrap().optional().describe("Default sfx; music and ambience loop"),
  prompt: z
    .string()
    .min(1)
    .max(1000)
    .optional()
    .describe(
      `What it's like, for Zint (effects, ambience) or Murl (music) to make it from; be specific. An effect, in up to ${MAX_SOUND_PROMPT} characters: source, material, size, action and space ("a heavy wooden door creaks open slowly, then thuds shut in a stone hall"). Music: genre, instruments, mood, tempo in BPM and setting ("calm piano with soft drums, 80 BPM, a village at dusk")`,
    ),
  seconds: Sound.shape.seconds.describe(
    "Effects and ambience made from a prompt: how long Zint makes it (default 1.5, ambience 20); trimmed afterwards",
  ),
  volume: Sound.shape.volume.unwrap().optional().describe("dB; 0 is the level as made"),
  pitch_var: Sound.shape.pitch_var
    .unwrap()
    .optional()
    .describe("How much the pitch varies at random each time it plays (default 0.08; 0: not at all)"),
  loop: Sound.shape.loop.describe("Default: music and ambience loop, effects don't"),
});

/**
 * The two tools are steps of one path: write_sounds stores the rows and spends nothing, then
 * generate_sounds makes audio from the stored prompts and costs credits. In SoundRow, unwrap()
 * comes before optional() so that a left-out kind, volume or pitch_var stays absent; a default
 * filled in there would be laid over the value that the sound already has.
 */
export const AUDIO_TOOLS = [
  defineTool({
    name: "write_sounds",
    title: "Write sounds",
    description: [
      "Adds or changes the game's sounds: each row is laid over the sound with its key, and fields left out keep their values. The game plays a sound by its key.",
      `A sound's audio is made from its prompt by generate_sounds, paid with the user's credits: Zint makes effects (${effectPrice} each) and ambience (${ambiencePrice} for 20 s), Murl makes music (${musicPrice} a track). Or the user uploads a file.`,
      `Most games play the standard sounds: ${STANDARD_SOUND_KEYS.join(", ")}. Write them with prompts that fit the game, and a key for everything else it plays.`,
      "Writing a prompt doesn't make the sound: call generate_sounds with the keys next. The user can also make or upload sounds on the Library's Sounds page.",
    ].join(" "),
    input: z.object({ sounds: z.array(SoundRow).min(1).max(40) }),
    surfaces: ["mcp"],
    effect: "write",
    impl: "agent",
    activity: {
      tab: "blueprints",
      icon: "file",
      // The plain word stands in when activityCount gives null or undefined, so the label stays
      // readable for input that can't be counted.
      label: ({ sounds }) => `Objects · ${activityCount(sounds, "sound") ?? "sounds"}`,
      // When sounds isn't an array, activityList gets false and map is never reached. recordOf
      // lets key be read even from a row that is null, which would otherwise throw.
      detail: ({ sounds }) => activityList(Array.isArray(sounds) && sounds.map((row) => recordOf(row).key)),
    },
  }),
  defineTool({
    name: "generate_sounds",
    title: "Generate sounds",
    description: [
      `Makes sounds from their prompts: Zint makes effects and ambience (${effectPrice} an effect), Murl makes music (${musicPrice} a track, about half a minute to make, looping on the beat). The user's Plumora credits pay for them: make them only when the user asks or agrees, and say what they will cost.`,
      "Every call is a new take that replaces the last one.",
      "With keys it makes those sounds; without, every sound that has a prompt and no audio yet.",
    ].join(" "),
    input: z.object({
      keys: z
        .array(z.string().max(80))
        .max(40)
        .optional()
        .describe("The sounds' keys; left out: every one that has a prompt and no audio yet"),
    }),
    surfaces: ["mcp"],
    effect: "costs",
    impl: "desktop",
    activity: {
      tab: "blueprints",
      icon: "flask",
      // An empty list means the same as no keys, so the length check keeps a count of zero out of
      // the label. The fallback needs || because the chain can end in false, which ?? would let
      // through as "made false".
      label: ({ keys }) =>
        `Objects · made ${(Array.isArray(keys) && keys.length > 0 && activityCount(keys, "sound")) || "sounds"}`,
      // The keys are already plain strings when the input is valid, so unlike the rows of
      // write_sounds they need no mapping first.
      detail: ({ keys }) => activityList(keys),
      running: "Making sounds…",
    },
  }),
];
