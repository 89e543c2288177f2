/*
 * Holds the record of one sound, the starter descriptions for standard sounds, and the step from a
 * key to a readable name. A record passes through Sound, which checks ranges and fills defaults.
 * The standard keys and their type both come from the one prompt table, so a new entry there
 * reaches both.
 */
import { z } from "zod";
import { capital } from "../../words.ts";
import { FileKey, Origin } from "./primitives.ts";

/**
 * Fields are checked one by one, not against each other: a source of "generated" parses without a
 * prompt. loop has no default because its fallback depends on kind, so unset must stay distinct
 * from false.
 */
export const Sound = z
  .object({
    id: z.string().describe("Id"),
    key: FileKey.describe("Key, as the kit plays it"),
    name: z.string().min(1).max(60).describe("Name"),
    kind: z.enum(["sfx", "music", "ambience"]).default("sfx").describe("Kind"),
    source: z
      .enum(["uploaded", "generated", "none"])
      .default("none")
      .describe("Where the audio comes from: an uploaded file, or made from its description"),
    prompt: z
      .string()
      .max(1000)
      .optional()
      .describe("What it sounds like, in words: Zint (sound effects, ambience) or Murl (music) makes it from this"),
    seconds: z
      .number()
      .min(0.5)
      .max(30)
      .optional()
      .describe("Sound effects and ambience made from the description: how long, in seconds"),
    file: z
      .string()
      .optional()
      .describe(
        "An upload (.plumora/sounds/<id>.<wav|ogg|mp3>) or the made sound (.plumora/sounds/<id>-made-<hash>.wav)",
      ),
    volume: z.number().min(-40).max(12).default(0).describe("Volume in dB"),
    pitch_var: z.number().min(0).max(0.5).default(0.08).describe("Random pitch variation"),
    loop: z.boolean().optional().describe("Loops; default true for music and ambience"),
    origin: Origin,
  })
  .describe("A sound");
export type Sound = z.infer<typeof Sound>;

/** The sounds that most games play by themselves, each with the description it is made from at first. */
export const STANDARD_SOUND_PROMPTS = {
  jump: "a quick, light jump whoosh for a game character, short and springy",
  land: "a soft, short thud of a character landing on the ground",
  step: "one soft footstep on packed dirt, very short",
  hit: "a punchy, short impact of a weapon striking a creature",
  hurt: "a short, sharp hit with a low thump when the player takes damage, no voice",
  pickup: "a bright, short sparkle of picking up an item",
  coin: "a bright, short coin pickup chime",
  door: "a wooden door swinging open with a short creak",
  dash: "a fast, airy dash whoosh",
  blip: "a tiny, soft blip for a letter of dialogue text, very short",
  ui_click: "a crisp, soft menu button click",
  ui_move: "a very soft, short menu cursor tick",
} as const;
export type StandardSoundKey = keyof typeof STANDARD_SOUND_PROMPTS;

/**
 * Object.keys is typed as string[], hence the cast; the order is the table's, from jump to
 * ui_move.
 */
export const STANDARD_SOUND_KEYS = Object.keys(STANDARD_SOUND_PROMPTS) as StandardSoundKey[];

/** What a new sound is called before anyone names it: "ui_click" is "Ui click". */
export function nameFromKey(key: string): string {
  // Underscores turn into spaces before the trim, since trim removes only whitespace: "ui__click_"
  // becomes "ui click " and then "ui click". The cut at 60 afterwards matches Sound's limit on
  // name.
  const words = key.replace(/_+/g, " ").trim();
  return capital(words).slice(0, 60);
}
