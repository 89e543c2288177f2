import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { type AudioKind, soundAudio } from "../../../shared/brief/sounds.ts";
import type { Design } from "../../../shared/design/design.ts";
import { byKey } from "../../../shared/design/lookup.ts";
import type { Sound } from "../../../shared/design/records/sound.ts";
import { soundLoops } from "../../../shared/design/sound-facts.ts";
import { recordOf } from "../../../shared/record.ts";
import { atOnce } from "../../at-once.ts";
import { exists, inPlainWords } from "../../games/files.ts";
import { dataPath } from "../../games/game-folder.ts";
import type { PicturePool } from "../../imaging/pool.ts";
import { audioFileKind } from "../../sound/game-audio.ts";
import { lastWritten, noteWritten, printsByKey } from "../project/written.ts";
import { Remembered, readLedger, removeLeft, writeLedger } from "./remembered.ts";
import type { SoundFile } from "./sound-file.ts";

/** How a sound is in the game. */
export type SoundRecord = {
  soundId: string;
  key: string;
  kind: Sound["kind"];
  /** Null while there is no audio for it, or when that can't be used: then `error` says why. */
  path: string | null;
  /** In dB. */
  volume: number;
  pitchVar: number;
  loop: boolean;
  error?: string;
};

/** Sounds that are made ready at the same time. */
const AT_ONCE = 4;

const EXPORTED = /^assets\/sounds\/[a-z0-9][a-z0-9_]*\.(wav|ogg|mp3)$/;

/**
 * Brings the sounds in a game's project up to date with its design, each under its key and in a form that the engine plays
 * as it is meant. One that can't be used doesn't stop the others.
 */
export async function syncSounds(
  game: string,
  { sounds }: Design,
  threads: Pick<PicturePool, "run">,
  signal?: AbortSignal,
): Promise<SoundRecord[]> {
  const before = await ledgerOf(game);
  const remembered = await Remembered.open<SoundFile>(game, "sounds");
  const made = new Map<Sound, SoundFile>();
  let last: Promise<ReturnType<typeof printsByKey>> | undefined;
  await atOnce(AT_ONCE, sounds, async (sound) => {
    const audio = soundAudio(sound);
    if (!audio) return;
    const order = { game, key: sound.key, file: audio.file, loop: soundLoops(sound) };
    const from = JSON.stringify([order.key, order.file, order.loop]);
    const known = await remembered.get(sound.id, from);
    if (known) return void made.set(sound, known);
    signal?.throwIfAborted(); // the game may be gone: nothing may bring its folder back
    last ??= lastWritten(game).then(printsByKey);
    const own = (await last).get(sound.key) ?? {};
    try {
      const { files, prints, result } = await threads.run("exportSound", { ...order, last: own });
      await noteWritten(game, prints);
      remembered.keep(sound.id, { from, files, result });
      made.set(sound, result);
    } catch (error) {
      made.set(sound, { error: inPlainWords(error) });
    }
  });

  const written = sounds.flatMap((sound) => {
    const file = made.get(sound);
    return file && "path" in file ? [[file.path, file.print]] : [];
  });
  const now = Object.fromEntries(written);
  const left = before.filter((path) => !(path in now));
  await removeLeft(game, "assets/sounds", left);
  if (before.length + Object.keys(now).length > 0 || (await exists(ledgerPath(game)))) {
    await writeLedger(ledgerPath(game), { format: 1, files: now });
  }
  await remembered.save();
  return sounds.map((sound) => soundRecord(sound, made.get(sound)));
}

/** Without its file when the game has none of it. */
export function soundRecord(sound: Sound, file?: SoundFile): SoundRecord {
  return {
    soundId: sound.id,
    key: sound.key,
    kind: sound.kind,
    path: file && "path" in file ? `res://${file.path}` : null,
    volume: sound.volume,
    pitchVar: sound.pitch_var,
    loop: soundLoops(sound),
    ...(file && "error" in file && { error: file.error }),
  };
}

function ledgerPath(game: string): string {
  return dataPath(game, "sounds.json");
}

/** The files that the last export wrote. */
async function ledgerOf(game: string): Promise<string[]> {
  const { files } = recordOf(await readLedger(ledgerPath(game)));
  return Object.entries(recordOf(files)).flatMap(([path, print]) =>
    EXPORTED.test(path) && typeof print === "string" ? [path] : [],
  );
}

/** A sound as the window plays it. */
export async function soundPreview(
  game: string,
  { sounds }: Design,
  key: string,
): Promise<{ ok: true; bytes: Uint8Array; kind: AudioKind } | { ok: false; error: string }> {
  const sound = byKey(sounds).get(key);
  if (!sound) return { ok: false, error: `no sound "${key}"` };
  const audio = soundAudio(sound);
  if (!audio) {
    return { ok: false, error: `"${key}" has no audio yet: make it from its description or upload a file` };
  }
  try {
    const bytes = await readFile(join(game, audio.file));
    return { ok: true, bytes, kind: audioFileKind(bytes) ?? audio.kind };
  } catch (error) {
    return { ok: false, error: inPlainWords(error) };
  }
}
