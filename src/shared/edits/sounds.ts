import type { Design } from "../design/design.ts";
import type { AnimEvent } from "../design/records/frame-events.ts";
import type { BoardNode } from "../design/records/node.ts";
import { Sound } from "../design/records/sound.ts";
import { isRecord } from "../record.ts";
import { fail, type HandlerTable, issues } from "./edit.ts";
import { freshId, without } from "./fields.ts";

/** The audio files that a sound may name. Paths in a design come from outside and must not lead anywhere else. */
export const UPLOAD_FILE = /^\.plumora\/sounds\/[A-Za-z0-9_-]+\.(wav|ogg|mp3)$/;

export const audioHandlers: HandlerTable = {
  "sound.upsert"(draft, edit, { before }) {
    const { sounds } = before;
    const given = isRecord(edit.sound) ? edit.sound : {};
    const id = typeof given.id === "string" ? given.id : "";
    const sameKey = sounds.find((sound) => sound.key === given.key);
    const sameId = id ? sounds.find((sound) => sound.id === id) : undefined;
    if (sameKey && sameId && sameKey !== sameId) return fail(`a sound already has the key "${given.key}"`);

    const valid = Sound.safeParse({ ...given, id });
    if (!valid.success) return fail(issues(valid.error.issues, "sound"));
    const { key, source, file } = valid.data;
    if (file !== undefined && !UPLOAD_FILE.test(file))
      return fail(
        `sound.file: "${file}" isn't an uploaded sound (.plumora/sounds/<id>.wav, .ogg or .mp3); upload files in the Sound inspector`,
      );

    const warnings: string[] = [];
    if (source === "uploaded" && !file)
      warnings.push(`"${key}" is marked uploaded but has no file yet: it's silent until one is uploaded`);
    if (source === "generated" && !file)
      warnings.push(`"${key}" is marked made from its description but hasn't been made yet: generate_sounds makes it`);

    const old = sameKey ?? sameId;
    const sound = { ...valid.data, id: old?.id ?? (id || freshId("snd_", sounds)) };
    draft.sounds[old ? sounds.indexOf(old) : sounds.length] = sound;
    if (old && old.key !== key) {
      renameSound(draft, before, old.key, key);
      warnings.push(`renamed "${old.key}" to "${key}": change the game's code where it plays "${old.key}"`);
    }
    return { ok: true, id: sound.id, warnings };
  },

  "sound.remove"(draft, edit, { before }) {
    draft.sounds = without(before.sounds, (sound) => sound.key === edit.key);
    return draft.sounds.length < before.sounds.length ? { ok: true } : fail(`no sound "${edit.key}"`);
  },
};

/** Every event that plays the sound follows: one kept with earlier frames would come back silent with them. */
function renameSound(draft: Design, before: Design, from: string, to: string): void {
  const plays = (event: PlayedEvent) => event.type === "sound" && event.name === from;
  for (const [index, node] of before.board.entries()) {
    if (!eventsOf(node).some(plays)) continue;
    for (const event of eventsOf(draft.board[index] as BoardNode)) if (plays(event)) event.name = to;
  }
}

type PlayedEvent = Pick<AnimEvent, "type" | "name">;

function eventsOf({ animations, rig }: BoardNode): PlayedEvent[] {
  const frames = animations.flatMap((animation) => [animation, ...animation.versions]);
  const clips = [rig, rig?.views?.down, rig?.views?.up].flatMap((side) => side?.anims ?? []);
  return [...frames, ...clips].flatMap((holder): PlayedEvent[] => holder.events ?? []);
}
