import { createHash } from "node:crypto";
import { inPlainWords } from "../../games/files.ts";
import { audioFileKind, gameAudioProblem, gameWav } from "../../sound/game-audio.ts";
import type { Prints } from "../project/written.ts";
import { type Exported, TracedFiles } from "./remembered.ts";

/** Where a sound is in the game, and what tells its content from another; or why it can't be there. */
export type SoundFile = { path: string; print: string } | { error: string };

/** Raise it when the same sound is written another way. */
const GAME_WAV = 1;

/** Puts one sound into a game. */
export async function exportSound(order: {
  game: string;
  key: string;
  file: string;
  loop: boolean;
  last?: Prints;
}): Promise<Exported<SoundFile>> {
  const files = new TracedFiles(order.game, order.last ?? {});
  const result = await soundFile(order, files).catch((error) => {
    throw new Error(inPlainWords(error), { cause: error }); // on its way to another thread only the words are left
  });
  return { files: await files.stamps(), prints: files.prints, result };
}

async function soundFile(
  { key, file, loop }: Parameters<typeof exportSound>[0],
  files: TracedFiles,
): Promise<SoundFile> {
  const bytes = await files.read(file);
  if (!bytes) return { error: `the file ${file} is missing` };
  const kind = audioFileKind(bytes);
  const problem = gameAudioProblem(bytes);
  if (!kind || problem) return { error: `${file} ${problem ?? "isn't a WAV, Ogg or MP3 file"}` };

  const path = `assets/sounds/${key}.${kind}`;
  const hash = createHash("sha1").update(bytes).digest("hex");
  if (kind !== "wav") {
    await files.write(path, bytes);
    return { path, print: `file:${hash}` };
  }
  await files.write(path, gameWav(bytes, loop));
  // The engine's own choice once was compression, which is heard. Without its settings it takes the project's.
  const settings = `${path}.import`;
  if (/^compress\/mode=[1-9]/m.test(`${Buffer.from((await files.read(settings)) ?? [])}`)) {
    await files.remove(settings);
  }
  return { path, print: `wav${GAME_WAV}:${hash}:${loop ? "loop" : "once"}` };
}
