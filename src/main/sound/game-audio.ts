import { isReadable, sampleFormat, smplChunk, wavChunks, wavInfo } from "./wav.ts";

const SAVE_AS = "save it as 16-bit PCM WAV, Ogg Vorbis or MP3";

/** What a sound file is by its first bytes, whatever its name says. */
export function audioFileKind(bytes: Uint8Array): "wav" | "ogg" | "mp3" | null {
  const start = Buffer.from(bytes.subarray(0, 12)).toString("latin1");
  if (start.length < 4) return null;
  if (start.startsWith("RIFF") && start.slice(8) === "WAVE") return "wav";
  if (start.startsWith("OggS")) return "ogg";
  if (start.startsWith("ID3")) return "mp3";
  const [first = 0, second = 0] = bytes;
  return first === 0xff && (second & 0xe0) === 0xe0 && (second & 0x06) !== 0 ? "mp3" : null;
}

const OGG_CODECS = { "\x01vorbis": "vorbis", OpusHead: "Opus", "\x7fFLAC": "FLAC", Speex: "Speex" } as const;

function oggCodec(bytes: Uint8Array): (typeof OGG_CODECS)[keyof typeof OGG_CODECS] | null {
  if (bytes.length < 27) return null;
  const payload = 27 + (bytes[26] as number);
  const start = Buffer.from(bytes.subarray(payload, payload + 8)).toString("latin1");
  return Object.entries(OGG_CODECS).find(([sign]) => start.startsWith(sign))?.[1] ?? null;
}

/** Why the game can't play a file, worded to follow its name ("hit.wav is a WAV file with no sound in it"), or null. */
export function gameAudioProblem(bytes: Uint8Array): string | null {
  const kind = audioFileKind(bytes);
  if (!kind) return "isn't a WAV, Ogg or MP3 file";
  if (kind === "ogg") {
    const codec = oggCodec(bytes);
    return codec && codec !== "vorbis" ? `is Ogg ${codec} (the game plays Ogg Vorbis); ${SAVE_AS}` : null;
  }
  if (kind === "mp3") return null;
  const info = wavInfo(bytes);
  if (!info) return `isn't a readable WAV file; ${SAVE_AS}`;
  if (info.frames === 0) return "is a WAV file with no sound in it";
  if (![1, 3].includes(sampleFormat(info))) return `is a compressed WAV file; ${SAVE_AS}`;
  if (info.channels > 2) return `has ${info.channels} channels (the game plays mono or stereo); ${SAVE_AS}`;
  if (!isReadable(info)) return `has ${info.bitsPerSample}-bit samples, which the game can't read; ${SAVE_AS}`;
  return null;
}

/**
 * A WAV file as the engine needs it: with a plain format tag, and with a loop exactly when the sound loops. Nothing else
 * in it changes, and a file that is fine is given back itself.
 */
export function gameWav(bytes: Uint8Array, loop: boolean): Uint8Array {
  const chunks = wavChunks(bytes);
  const info = wavInfo(bytes);
  if (!chunks || !info) return bytes;
  const own = info.loop;
  // The engine plays to the loop's end unchecked, past the samples if need be. An editor that shortened the file may have
  // left the old loop in it.
  const keepsLoop = loop && !!own && own.type <= 2 && own.end > own.start && own.end <= info.frames;
  const retag = info.format !== sampleFormat(info) && [1, 3].includes(sampleFormat(info));
  const addsLoop = loop && !keepsLoop;
  const dropsLoops = !keepsLoop && chunks.some(({ id }) => id === "smpl");
  if (!retag && !addsLoop && !dropsLoops) return bytes;

  const parts: Uint8Array[] = [];
  let isTagged = false;
  for (const { id, body, size } of chunks) {
    if (id === "smpl" && dropsLoops) continue;
    const chunk = Buffer.alloc(8 + size + (size % 2));
    chunk.write(id, "latin1");
    chunk.writeUInt32LE(size, 4);
    chunk.set(bytes.subarray(body, body + size), 8);
    if (id === "fmt " && size >= 16 && retag && !isTagged) {
      chunk.writeUInt16LE(sampleFormat(info), 8);
      isTagged = true;
    }
    parts.push(chunk);
  }
  if (addsLoop) parts.push(smplChunk(info.frames, info.sampleRate));
  const head = Buffer.from("RIFF\0\0\0\0WAVE", "latin1");
  head.writeUInt32LE(4 + parts.reduce((bytes, part) => bytes + part.length, 0), 4);
  return Buffer.concat([head, ...parts]);
}
