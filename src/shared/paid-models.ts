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

export const VIDEO_MODELS: readonly ArtModel[] = [
  { id: "x-ai/grok-imagine-video-1.5-lite", key: "drivane-3.6", label: "Drivane 3.6", note: "About 9¢ a clip" },
];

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
