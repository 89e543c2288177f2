import { cutText } from "../cut-text.ts";
import type { Design } from "../design/design.ts";
import { type Sound, STANDARD_SOUND_KEYS } from "../design/records/sound.ts";
import { soundLoops } from "../design/sound-facts.ts";
import { UPLOAD_FILE } from "../edits/sounds.ts";
import type { Detail } from "./brief.ts";

const DEFAULT_PITCH = 0.08;
/** Of a longer description, the game told in words has the beginning. */
export const PROMPT_SHOWN = 160;

export function audioSection({ sounds }: Design, detail: Detail): string {
  if (sounds.length === 0) return "";
  if (detail === "index") return `## Audio\nSounds: ${sounds.map(({ key }) => key).join(", ")}`;
  if (detail === "summary") return `## Audio\nSounds: ${sounds.map(({ key, kind }) => `${key} (${kind})`).join(", ")}`;
  const lines = ["## Audio", "Sounds, played by key:", ...sounds.map(soundLine)];
  const keys = new Set(sounds.map(({ key }) => key));
  const lacking = STANDARD_SOUND_KEYS.filter((key) => !keys.has(key));
  if (lacking.length > 0) lines.push(`Most games also play ${lacking.join(", ")}: none of them has a sound yet.`);
  return lines.join("\n");
}

/** The name of the model that makes a sound from its description. */
export function soundMaker({ kind }: Pick<Sound, "kind">): string {
  return kind === "music" ? "Murl" : "Zint";
}

/** Where a sound comes from. */
function sourceOf(sound: Sound): string {
  const { source, file, prompt } = sound;
  if (source === "uploaded" && file) return `uploaded ${file.slice(file.lastIndexOf(".") + 1)} file`;
  if (source === "generated" && file) return `made by ${soundMaker(sound)} from its description`;
  if (prompt) return `not made yet (generate_sounds makes it with ${soundMaker(sound)})`;
  return "no audio yet (describe it, or upload a file)";
}

function soundLine(sound: Sound): string {
  const { key, name, kind, volume, pitch_var, prompt } = sound;
  const facts: string[] = [kind, sourceOf(sound)];
  if (volume !== 0) facts.push(`${volume > 0 ? "+" : ""}${volume} dB`);
  if (soundLoops(sound) !== soundLoops({ kind })) facts.push(soundLoops(sound) ? "loops" : "plays once");
  if (kind === "sfx" && pitch_var !== DEFAULT_PITCH) facts.push(`pitch variation ${pitch_var}`);
  if (prompt) facts.push(`"${prompt.length > PROMPT_SHOWN ? `${cutText(prompt, PROMPT_SHOWN - 3)}…` : prompt}"`);
  return `- ${key} (${name}) · ${facts.join(" · ")}`;
}

export type AudioKind = "wav" | "ogg" | "mp3";

/** The file that a sound's audio is in; null while there is none. */
export function soundAudio({ source, file }: Pick<Sound, "source" | "file">): { file: string; kind: AudioKind } | null {
  const kind = source === "none" ? undefined : file?.match(UPLOAD_FILE)?.[1];
  return file !== undefined && kind !== undefined ? { file, kind: kind as AudioKind } : null;
}

/** Whether a sound is described and silent. What the user has recorded is never made anew unasked. */
export function toMake(sound: Sound): boolean {
  return Boolean(sound.prompt?.trim()) && soundAudio(sound) === null;
}
