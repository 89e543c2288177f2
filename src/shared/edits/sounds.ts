/*
 * Stores and removes the sounds of a design, giving back a new design and leaving the old one as
 * it was. An upsert looks for a stored sound by key and by id, validates the input, gathers
 * warnings and then writes. If the key changes, the board is rewritten too, because animation
 * events refer to a sound by its key and not by its id.
 */
import type { z } from "zod";
import { byId, byKey } from "../design/lookup.ts";
import type { AnimEvent } from "../design/records/animation.ts";
import type { BoardNode } from "../design/records/node.ts";
import { Sound } from "../design/records/sound.ts";
import { each, put, without } from "../design/write.ts";
import { isRecord } from "../record.ts";
import { fail, freshId, type Given, type HandlerTable, issues } from "./edit.ts";

/** The audio files that a sound may name. Paths in a design come from outside and must not lead anywhere else. */
export const UPLOAD_FILE = /^\.plumora\/sounds\/[A-Za-z0-9_-]+\.(wav|ogg|mp3)$/;

export const soundHandlers = {
  "sound.upsert"(design, edit: Given<{ sound: Omit<z.input<typeof Sound>, "id"> & { id?: string } }>) {
    const { sounds } = design;
    // Anything but a record becomes an empty one, so the schema reports the missing fields instead
    // of the code throwing.
    const given = isRecord(edit.sound) ? edit.sound : {};
    const id = typeof given.id === "string" ? given.id : "";
    const sameKey = byKey(sounds).get(given.key);
    const sameId = id ? byId(sounds).get(id) : undefined;
    // Writing here would leave two sounds with one key, or replace one that the caller didn't
    // mean.
    if (sameKey && sameId && sameKey !== sameId) return fail(`a sound already has the key "${given.key}"`);

    const valid = Sound.safeParse({ ...given, id });
    if (!valid.success) return fail(issues(valid.error.issues, "sound"));
    const { key, source, file } = valid.data;
    // Compared with undefined, so that an empty file name is checked and refused as well.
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
    // A stored id comes first, then the caller's, then a fresh one. Keeping the stored id is what
    // lets `put` replace the sound instead of adding another.
    const sound = { ...valid.data, id: old?.id ?? (id || freshId("snd_", sounds)) };
    let board = design.board;
    // Happens only to a sound found by id: { id: "snd_jump", key: "hop" } finds no "hop" but finds
    // "jump" by its id, so "jump" becomes "hop".
    if (old && old.key !== key) {
      board = each(board, (node) => withRenamedSound(node, old.key, key));
      warnings.push(`renamed "${old.key}" to "${key}": change the game's code where it plays "${old.key}"`);
    }
    return { ok: true, design: { ...design, board, sounds: put(sounds, sound) }, id: sound.id, warnings };
  },

  "sound.remove"(design, edit: Given<{ key: string }>) {
    const sounds = without(design.sounds, (sound) => sound.key === edit.key);
    // Relies on `without` giving back the same array when nothing was removed.
    return sounds === design.sounds ? fail(`no sound "${edit.key}"`) : { ok: true, design: { ...design, sounds } };
  },
} satisfies HandlerTable;

/** Every event that plays the sound follows: one kept with earlier frames would come back silent with them. */
function withRenamedSound(node: BoardNode, from: string, to: string): BoardNode {
  const plays = (event: PlayedEvent) => event.type === "sound" && event.name === from;
  // Unaffected objects are returned as they are, so callers can tell by identity what changed.
  if (!eventsOf(node).some(plays)) return node;
  // The events are written to below, so they must belong to a copy and not to the old design.
  const copy = structuredClone(node);
  for (const event of eventsOf(copy)) if (plays(event)) event.name = to;
  return copy;
}

type PlayedEvent = Pick<AnimEvent, "type" | "name">;

/**
 * Gives the event objects themselves, not copies, so that a caller can rename through them. A
 * source of events missed here would keep the old key after a rename; an absent rig, view or event
 * list adds nothing.
 */
function eventsOf({ animations, rig }: BoardNode): PlayedEvent[] {
  const frames = animations.flatMap((animation) => [animation, ...animation.versions]);
  const clips = [rig, rig?.views?.down, rig?.views?.up].flatMap((side) => side?.anims ?? []);
  return [...frames, ...clips].flatMap((holder): PlayedEvent[] => holder.events ?? []);
}
