/** The game's sounds as their page lists, adds and changes them. */
import { soundAudio, soundMaker } from "../../shared/brief/sounds.ts";
import type { Design } from "../../shared/design/design.ts";
import { slugKey } from "../../shared/design/keys.ts";
import { byId, byKey } from "../../shared/design/lookup.ts";
import {
  nameFromKey,
  type Sound,
  STANDARD_SOUND_KEYS,
  STANDARD_SOUND_PROMPTS,
  type StandardSoundKey,
} from "../../shared/design/records/sound.ts";
import { type Edit, type Failure, fail } from "../../shared/edits/edit.ts";

export const isStandard = (key: string): key is StandardSoundKey => Object.hasOwn(STANDARD_SOUND_PROMPTS, key);

export function soundGroups({ sounds }: Pick<Design, "sounds">) {
  return {
    effects: sounds.filter(({ kind }) => kind === "sfx"),
    music: sounds.filter(({ kind }) => kind !== "sfx"),
    /** What most games play and this one doesn't have yet. */
    standard: STANDARD_SOUND_KEYS.filter((key) => !byKey(sounds).has(key)),
  };
}

/** Where a sound's audio comes from, or what it needs to have some. */
export function sourceText(sound: Sound): string {
  const audio = soundAudio(sound);
  if (!audio) return sound.prompt?.trim() ? "no audio: make it" : "no audio: describe it or upload a file";
  return sound.source === "uploaded" ? `${audio.kind} file` : `made by ${soundMaker(sound)}`;
}

const KIND_KEY: Readonly<Record<Sound["kind"], string>> = { sfx: "effect", music: "music", ambience: "ambience" };

/** Adds a sound of a kind under the next free key: "effect_2" is "Effect 2". */
export function newSoundEdit({ sounds }: Pick<Design, "sounds">, kind: Sound["kind"]): Edit {
  const key = slugKey(KIND_KEY[kind], new Set(sounds.map((sound) => sound.key)), "file");
  return { type: "sound.upsert", sound: { id: "", key, name: nameFromKey(key), kind } };
}

/** Adds standard sounds that the game doesn't have by then, each with the description it is made from at first. */
export function standardSoundEdits({ sounds }: Pick<Design, "sounds">, keys: readonly StandardSoundKey[]): Edit[] {
  return keys
    .filter((key) => !byKey(sounds).has(key))
    .map((key) => ({
      type: "sound.upsert",
      sound: { id: "", key, name: nameFromKey(key), kind: "sfx", prompt: STANDARD_SOUND_PROMPTS[key] },
    }));
}

/** Changes some fields of a sound and leaves the others as they are by then, a take that has just come among them. */
export function changeSound(
  id: string,
  changes: Partial<Sound> | ((newest: Sound) => Partial<Sound>),
): (design: Design) => Edit | Failure {
  return ({ sounds }) => {
    const sound = byId(sounds).get(id);
    if (!sound) return fail("it was removed meanwhile");
    return { type: "sound.upsert", sound: { ...sound, ...(typeof changes === "function" ? changes(sound) : changes) } };
  };
}

/** What goes with a sound. */
export function removeSoundLines({ key, source, file }: Sound): string[] {
  return [
    ...(source === "uploaded" && file ? ["its uploaded file"] : []),
    ...(source === "generated" && file ? ["the sound made from its description"] : []),
    isStandard(key)
      ? `the game's code plays ${key} silently`
      : `the game can't play ${key} any more (code that plays it goes quiet)`,
  ];
}
