/** Users and AI agents know models by the studio's names for them, whichever vendor's model is behind a name. */
import { ART_MODELS, MORE_NAMES, MUSIC_MODEL_NAME, SOUND_MODEL_NAME } from "../../shared/paid-models.ts";

/** Longest first: "…-flare@high" has a name of its own, and "…-flare" stands inside it. */
const NAMES = [...ART_MODELS.map(({ id, label }) => [id, label] as const), ...Object.entries(MORE_NAMES)].toSorted(
  ([a], [b]) => b.length - a.length,
);

const PROVIDER_ID =
  /\b(?:openai|google|kwaivgi|bytedance|alibaba|minimax|black-forest-labs|x-ai|runway|heygen|luma|pika|ideogram|recraft|stability-ai|elevenlabs|suno|udio|eternal|wan-ai|viggle)\/[\w.@:-]*\w/gi;

const MUSIC_ID = /lyria|music|suno|udio/i;
const SOUND_ID = /elevenlabs|sound|sfx|audio/i;
const VIDEO_ID = /veo|kling|wan-|wan2|eternal|seedance|hailuo|sora|runway|luma|pika|heygen|viggle|video/i;

function nameOfId(id: string): string {
  if (MUSIC_ID.test(id)) return MUSIC_MODEL_NAME;
  if (SOUND_ID.test(id)) return SOUND_MODEL_NAME;
  return VIDEO_ID.test(id) ? "Drivane 2.0" : "Quorvel 2.0";
}

/**
 * Vendors' names in running text. Veo, Kling, Seedance, Lyria and Flux count only with a version behind them: a game's
 * heroine may be called Lyria.
 */
const PROSE_NAMES: readonly [RegExp, string][] = [
  [/\b(?:GPT[ -]?Images?(?:[ -]?\d+(?:\.\d+)*)?(?: (?:Mini|Low|Medium|High))?\b|gpt-image-[\w.@-]+)/gi, "Quorvel 2.0"],
  [/\b(?:FLUX(?:[ .-]?\d+(?:\.\d+)*)?|Flux[ .-]?\d+(?:\.\d+)*)(?: (?:Pro|Dev|Schnell|Kontext))?\b/g, "Quorvel 2.0"],
  [
    /\b(?:Veo[ -]?\d+(?:\.\d+)*(?: (?:Lite|Fast))?|veo-[\w.-]+|Kling[ -]?v?\d+(?:\.\d+)*(?: (?:Pro|Master|Standard))?|Seedance[ -]?\d+(?:\.\d+)*(?: (?:Lite|Pro))?)\b/g,
    "Drivane 2.0",
  ],
  [/\bWan[ -]?\d+(?:\.\d+)*(?: (?:Lightning|Animate|VACE|I2V))?\b/g, "Drivane 3.0"],
  [
    /\b(?:Lyria[ -]?\d+(?:\.\d+)*(?: (?:Pro|Clip|RealTime))?|lyria-[\w.-]+|Eleven ?Music(?: v?\d+(?:\.\d+)*)?)\b/g,
    MUSIC_MODEL_NAME,
  ],
  [
    /\b(?:OpenAI|OpenRouter|Google|ByteDance|Kuaishou|Black Forest Labs|ElevenLabs|Eleven Labs|Eternal ?AI|Alibaba)\b/g,
    "Plumora",
  ],
];

/** The text with vendors' model ids replaced by the studio's names for those models, but for what `own` has too. */
export function plumoraNames(text: string, own = ""): string {
  if (!text.includes("/")) return text;
  const known = NAMES.reduce((done, [id, name]) => done.replaceAll(id, name), text);
  return known.replace(PROVIDER_ID, (id) => (own.includes(id) ? id : nameOfId(id)));
}

/** The same, and the vendors' names written in prose. `own` is what the user wrote: their game may be about Alibaba. */
export function plumoraProse(text: string, own: string): string {
  return PROSE_NAMES.reduce(
    (done, [words, name]) => done.replace(words, (found) => (own.includes(found) ? found : name)),
    plumoraNames(text, own),
  );
}
