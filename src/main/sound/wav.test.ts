/*
 * Tests the reading and writing of WAV files and what the game takes, on files built in memory.
 * `wavFile` lays out the bytes by hand, apart from the encoder, so that a mistake shared by
 * `encodePcmWav` and `decodeWav` can't hide in a round trip. Such files also go to
 * `gameAudioProblem`, which answers with a message or null, and to `gameWav`, whose result
 * `wavInfo` reads back.
 */
import { expect, test } from "vitest";
import { gameAudioProblem, gameWav } from "./game-audio.ts";
import { sine, sound } from "./testing/sounds.ts";
import { decodeWav, encodePcmWav, smplChunk, wavInfo } from "./wav.ts";

type Format = { tag?: number; subFormat?: number; bits?: number; channels?: number };

/** A WAV file as some other program writes it, 8 kHz, with the samples' bytes and further chunks as they are given. */
function wavFile({ tag = 1, subFormat, bits = 16, channels = 1 }: Format, data: Buffer, ...more: Uint8Array[]): Buffer {
  const format = Buffer.alloc(subFormat === undefined ? 16 : 40);
  // Not whole for odd sample sizes: 4 bits in mono give 0.5, which is stored as 0, and 12 bits
  // give 1.5, stored as 1.
  const block = (channels * bits) / 8;
  for (const [at, value] of [
    [0, tag],
    [2, channels],
    [12, block],
    [14, bits],
  ] as const)
    format.writeUInt16LE(value, at);
  format.writeUInt32LE(8000, 4);
  if (subFormat !== undefined) format.writeUInt16LE(subFormat, 24);
  // The 3 bytes of LIST need a padding byte, which their length doesn't count. A reader that
  // forgets it lands one byte early and misses the samples.
  const all = Buffer.concat([chunk("fmt ", format), chunk("LIST", Buffer.alloc(3)), chunk("data", data), ...more]);
  const head = Buffer.from("RIFF\0\0\0\0WAVE");
  return Buffer.concat([head, all]);
}

function chunk(id: string, data: Buffer): Buffer {
  const head = Buffer.alloc(8);
  head.write(id);
  head.writeUInt32LE(data.length, 4);
  return Buffer.concat([head, data, Buffer.alloc(data.length % 2)]);
}

function bytes(size: number, write: (buffer: Buffer) => void): Buffer {
  const buffer = Buffer.alloc(size);
  write(buffer);
  return buffer;
}

test("every kind of plain WAV file is read, and what is compressed isn't", () => {
  // One sample at half of full scale in each format, as (192 - 128) / 128 or 4194304 / 8388608.
  // Floats hold 0.5 exactly, so no tolerance is needed.
  const half: [Format, Buffer][] = [
    [{ bits: 8 }, Buffer.from([192])],
    [{}, bytes(2, (data) => data.writeInt16LE(16_384))],
    [{ bits: 24 }, bytes(3, (data) => data.writeIntLE(4_194_304, 0, 3))],
    [{ tag: 65_534, subFormat: 1, bits: 24 }, bytes(3, (data) => data.writeIntLE(4_194_304, 0, 3))],
    [{ bits: 32 }, bytes(4, (data) => data.writeInt32LE(2 ** 30))],
    [{ tag: 3, bits: 32 }, bytes(4, (data) => data.writeFloatLE(0.5))],
    [{ tag: 3, bits: 64 }, bytes(8, (data) => data.writeDoubleLE(0.5))],
  ];
  for (const [format, data] of half) {
    expect(decodeWav(wavFile(format, data))).toEqual({ sampleRate: 8000, channels: [Float32Array.of(0.5)] });
  }
  expect(decodeWav(wavFile({ tag: 17, bits: 4 }, Buffer.alloc(64)))).toBeNull();
  // Half a frame at the end, a length that promises more than is there, and no format before the samples.
  const torn = wavFile({ channels: 2 }, Buffer.alloc(10));
  // A stereo frame takes 4 bytes, so the 10 that are there make 2 whole frames, whatever length is
  // written here.
  torn.writeUInt32LE(1_000_000, torn.indexOf("data") + 4);
  expect(decodeWav(torn)?.channels).toEqual([new Float32Array(2), new Float32Array(2)]);
  const backwards = Buffer.concat([
    Buffer.from("RIFF\0\0\0\0WAVE"),
    chunk("data", Buffer.alloc(8)),
    chunk("fmt ", Buffer.alloc(16)),
  ]);
  expect(wavInfo(backwards)).toBeNull();
});

test("a written sound comes back, limited to what 16 bits hold, with its loop", () => {
  const pcm = { sampleRate: 44_100, channels: [Float32Array.of(0.25, 1.5, -1.5, Number.NaN)] };
  const file = encodePcmWav(pcm, { loopStart: 2 });
  const [samples] = decodeWav(file)?.channels ?? [];
  // Samples are written times 32767 but read back over 32768: 0.25 becomes 8191.75, rounded to
  // 8192, and what is out of range stops at 32767 either way.
  expect([...(samples ?? [])].map((sample) => Math.round(sample * 32_768))).toEqual([8192, 32_767, -32_767, 0]);
  expect(wavInfo(file)?.loop).toEqual({ type: 0, start: 2, end: 3 });
  // A start past the end moves to the last of the 4 frames, number 3.
  expect(wavInfo(encodePcmWav(pcm, { loopStart: 99 }))?.loop?.start).toBe(3);
  expect(encodePcmWav({ ...pcm, channels: [new Float32Array()] }, { loopStart: 0 })).toHaveLength(112);
  expect(() => encodePcmWav({ ...pcm, sampleRate: 0 })).toThrow("bad sample rate 0");
  expect(() => encodePcmWav({ ...pcm, channels: [] })).toThrow("can't write 0 channels");
});

const SAVE_AS = "save it as 16-bit PCM WAV, Ogg Vorbis or MP3";

/**
 * Byte 26 counts the entries of the segment table. With a single one, at byte 27, the first packet
 * begins at 28, where the codec names itself.
 */
function ogg(codec: string): Buffer {
  const page = Buffer.alloc(28 + 16);
  page.write("OggS");
  page.writeUInt8(1, 26);
  page.write(codec, 28, "latin1");
  return page;
}

// Null means that the file can be played. The MP3 rows differ in their second byte: 251 has the
// layer bits 01, for Layer III, and 225 has 00, for none.
test.each([
  ["text", Buffer.from("no sound at all"), "isn't a WAV, Ogg or MP3 file"],
  ["three bytes", Buffer.from("ID3").subarray(0, 2), "isn't a WAV, Ogg or MP3 file"],
  ["a head alone", Buffer.from("RIFF\0\0\0\0WAVE"), `isn't a readable WAV file; ${SAVE_AS}`],
  ["no samples", wavFile({}, Buffer.alloc(0)), "is a WAV file with no sound in it"],
  ["ADPCM", wavFile({ tag: 17, bits: 8 }, Buffer.alloc(8)), `is a compressed WAV file; ${SAVE_AS}`],
  [
    "surround",
    wavFile({ channels: 6 }, Buffer.alloc(24)),
    `has 6 channels (the game plays mono or stereo); ${SAVE_AS}`,
  ],
  ["12 bits", wavFile({ bits: 12 }, Buffer.alloc(8)), `has 12-bit samples, which the game can't read; ${SAVE_AS}`],
  ["Opus", ogg("OpusHead"), `is Ogg Opus (the game plays Ogg Vorbis); ${SAVE_AS}`],
  ["Vorbis", ogg("\x01vorbis"), null],
  ["an unknown Ogg", ogg("other"), null],
  ["MP3 without a tag", Buffer.from([255, 251, 0, 0]), null],
  ["no layer", Buffer.from([255, 225, 0, 0]), "isn't a WAV, Ogg or MP3 file"],
  ["a WAV file", encodePcmWav(sound(0.01, sine(440))), null],
])("what the game can't play is told of: %s", (_, file, problem) => {
  expect(gameAudioProblem(file)).toBe(problem);
});

test("a WAV file loops in the game exactly when its sound does, and never past its end", () => {
  // 100 frames of 16 bits, so the last is 99. The loop of `own` runs from 10 to 59, within the
  // sound; that of `shortened` ends at 4999, far behind it.
  const data = Buffer.alloc(200);
  const plain = wavFile({}, data);
  const own = wavFile({}, data, smplChunk(60, 8000, 10));
  const shortened = wavFile({}, data, smplChunk(5000, 8000, 10));
  // `toBe` asks for the very same object: a file that already fits is handed back, not written
  // anew.
  expect(gameWav(plain, false)).toBe(plain);
  expect(gameWav(own, true)).toBe(own);
  expect(wavInfo(gameWav(own, false))?.loop).toBeUndefined();
  for (const file of [plain, shortened])
    expect(wavInfo(gameWav(file, true))?.loop).toMatchObject({ start: 0, end: 99 });

  const extensible = gameWav(wavFile({ tag: 65_534, subFormat: 1 }, data), false);
  expect(wavInfo(extensible)).toMatchObject({ format: 1, frames: 100 });
  expect(Buffer.from(extensible).readUInt32LE(4)).toBe(extensible.length - 8);
});
