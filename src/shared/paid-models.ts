export type ModelRole = "chat" | "assistant" | "coder" | "image" | "painter" | "video";

export type RoleInfo = {
  role: ModelRole;
  label: string;
  purpose: string;
  /** The role whose model this one uses until it has one of its own. */
  defaultsTo?: ModelRole;
};

export const MODEL_ROLES: readonly RoleInfo[] = [
  { role: "chat", label: "Design partner", purpose: "The conversation, and quick design jobs" },
  { role: "assistant", label: "Assistants", purpose: "The Level assistant (multi-step authoring)", defaultsTo: "chat" },
  { role: "coder", label: "Programmer", purpose: "Writes and fixes the game's code when you press Build" },
  { role: "image", label: "Artist", purpose: "Sprites, tiles, character sheets, animations and level concepts" },
  {
    role: "painter",
    label: "Background painter",
    purpose: "Full-screen backgrounds and title art, drawn at high quality",
  },
  {
    role: "video",
    label: "Animator (video)",
    purpose: "Animations made from video clips, for objects animated by video",
  },
];

/** What follows the "@" is the quality a picture is asked for, not a part of the model's id. */
export const QUORVEL_MEDIUM = "openai/gpt-image-2.5-flare@medium";
export const QUORVEL_HIGH = "openai/gpt-image-2.5-flare@high";

export const DEFAULT_MODELS: Record<ModelRole, string> = {
  chat: "google/gemini-3.8-flash",
  assistant: "google/gemini-3.8-flash",
  coder: "anthropic/claude-opus-5.5",
  image: QUORVEL_HIGH,
  painter: QUORVEL_HIGH,
  video: "x-ai/grok-imagine-video-1.5-lite",
};

/** `key` is the name that the AI tools use, `label` the one that the user sees. */
export type ArtModel = { id: string; key: string; label: string; note: string };

export const IMAGE_MODELS: readonly ArtModel[] = [
  {
    id: QUORVEL_MEDIUM,
    key: "quorvel-2.0-medium",
    label: "Quorvel 2.0 Medium",
    note: "Quicker and cheaper: about 4¢ an image",
  },
  {
    id: QUORVEL_HIGH,
    key: "quorvel-2.0-high",
    label: "Quorvel 2.0 High",
    note: "The finest detail: about 7¢ an image",
  },
];

/** The most pictures that one request to an image model takes along. */
export const MAX_REFERENCES = 4;

/** No longer offered, but older pictures and settings name them. */
const CLASSIC_IMAGE_MODELS: readonly ArtModel[] = [
  { id: "openai/gpt-5.4-image-2", key: "quorvel-1.0-lite", label: "Quorvel 1.0 Lite", note: "About 4¢ an image" },
  { id: "google/gemini-3.1-flash-image", key: "quorvel-1.0-pro", label: "Quorvel 1.0 Pro", note: "About 7¢ an image" },
  { id: "google/gemini-3-pro-image", key: "quorvel-1.0-max", label: "Quorvel 1.0 Max", note: "About 14¢ an image" },
];

export const VIDEO_MODELS: readonly ArtModel[] = [
  { id: "x-ai/grok-imagine-video-1.5-lite", key: "drivane-3.6", label: "Drivane 3.6", note: "About 9¢ a clip" },
];

export const ART_MODELS: readonly ArtModel[] = [...IMAGE_MODELS, ...CLASSIC_IMAGE_MODELS, ...VIDEO_MODELS];

export const SOUND_MODEL_NAME = "Zint 1.0";
export const MUSIC_MODEL_NAME = "Murl 1.0";
/** What the sound model reads of a description. */
export const MAX_SOUND_PROMPT = 450;

/** What models outside the catalogue are called: retired ones, and those that nobody picks. */
export const MORE_NAMES: Readonly<Record<string, string>> = {
  "openai/gpt-image-2.5-flare": "Quorvel 2.0",
  "openai/gpt-image-2.5-sunburst": "Quorvel 2.0 (lab)",
  "eternal/wan2.2-i2v-a14b-lightning": "Drivane 3.0",
  "viggle/h3": "Drivane 3.5",
  "viggle/animate": "Drivane 4.0",
  "elevenlabs/sound-effects-v2": SOUND_MODEL_NAME,
  "google/lyria-3.5": MUSIC_MODEL_NAME,
};

/** A model of the catalogue by its id or by its key. */
function artModel(idOrKey: string): ArtModel | undefined {
  return ART_MODELS.find(({ id, key }) => id === idOrKey || key === idOrKey);
}

const MAKES_CLIPS = /veo|kling|wan|video/i;

export function artModelId(keyOrId: string): string {
  return artModel(keyOrId)?.id ?? keyOrId;
}

export function artModelKey(idOrKey: string): string {
  return artModel(idOrKey)?.key ?? (MAKES_CLIPS.test(idOrKey) ? "drivane-2.0" : "quorvel-2.0");
}

export function artModelName(idOrKey: string): string {
  const name = artModel(idOrKey)?.label ?? (Object.hasOwn(MORE_NAMES, idOrKey) ? MORE_NAMES[idOrKey] : undefined);
  return name ?? (MAKES_CLIPS.test(idOrKey) ? "Drivane 2.0" : "Quorvel 2.0");
}

/** What a model's note says of it before the price. */
export function modelBlurb(note: string): string {
  return note.slice(0, Math.max(0, note.indexOf(": ")));
}

export type ModelChoices = Partial<Record<ModelRole, string>>;

/** The user's pick for the role, else the model of the role it follows, else the role's default. */
function resolveModel(role: ModelRole, chosen: ModelChoices): string {
  const pick = chosen[role]?.trim();
  if (pick) return pick;
  const follows = MODEL_ROLES.find((info) => info.role === role)?.defaultsTo;
  return follows ? resolveModel(follows, chosen) : DEFAULT_MODELS[role];
}

export function resolveModels(chosen: ModelChoices): Record<ModelRole, string> {
  return Object.fromEntries(MODEL_ROLES.map(({ role }) => [role, resolveModel(role, chosen)])) as Record<
    ModelRole,
    string
  >;
}
