import type { ChatEffort, ChatModel, EngineId } from "./engines.ts";
import type { ModelRole } from "./paid-models.ts";
import { recordOf } from "./record.ts";

export const ART_MODES = [
  {
    id: "ask",
    label: "Ask before art",
    note: "Each picture, animation and sound waits for your OK, with its price",
  },
  { id: "yolo", label: "YOLO art", note: "Art is made without asking, with your credits" },
  { id: "off", label: "Design only", note: "No art is made: the partner only designs" },
] as const;
export type ArtMode = (typeof ART_MODES)[number]["id"];
export const DEFAULT_ART_MODE: ArtMode = "ask";

export function isArtMode(value: unknown): value is ArtMode {
  return ART_MODES.some(({ id }) => id === value);
}

export type ChatChoices = { model: ChatModel; effort: ChatEffort; art: ArtMode };
/** How animations are drawn: frame by frame, or all frames of one in a strip. */
export type ArtLab = { animation: "frames" | "strip" };

/** A valid lab out of whatever was stored. */
export function cleanArtLab(stored: unknown): ArtLab {
  return { animation: recordOf(stored).animation === "frames" ? "frames" : "strip" };
}

export type UpdateChannel = "beta" | "stable";
export type DesignSyncMode = "ask" | "auto";

/** What the window knows of the settings; no secret is among it. */
export type WindowSettings = {
  account: { email: string; server: string } | null;
  canMakeArt: boolean;
  crashReports: boolean;
  shareChats: boolean;
  updateChannel: UpdateChannel;
  designSync: DesignSyncMode;
  chat: ChatChoices;
  lab: ArtLab;
  /** The model of each role; empty for a role that follows another. */
  models: Record<ModelRole, string>;
  projectsDir: string;
  ai: { engine: EngineId; installed: boolean };
};
