import { type Pcm, pcmFrames } from "./pcm.ts";

const PCM = 1;
const FLOAT = 3;
const EXTENSIBLE = 65534;

export type WavChunk = {
  id: string;
  /** Where its data begins in the file, and how many bytes of it are there. */
  body: number;
  size: number;
};

export type WavInfo = {
  format: number;
  /** The real format of a file whose `format` is "extensible". */
  subFormat?: number;
  channels: number;
  sampleRate: number;
  bitsPerSample: number;
  frames: number;
  dataOffset: number;
  dataBytes: number;
  seconds: number;
  /** Its first loop, in frames. `end` belongs to it. */
  loop?: { type: number; start: number; end: number };
};

/** The chunks of a WAV file, or null when it is none. The file's own length is not trusted: recordings leave it at 0. */
export function wavChunks(bytes: Uint8Array): WavChunk[] | null {
  const file = bufferOf(bytes);
  if (file.length < 12 || text(file, 0) !== "RIFF" || text(file, 8) !== "WAVE") return null;
  const chunks: WavChunk[] = [];
  for (let at = 12; at + 8 <= file.length; ) {
    const declared = file.readUInt32LE(at + 4);
    const body = at + 8;
    chunks.push({ id: text(file, at), body, size: Math.min(declared, file.length - body) });
    at = body + declared + (declared % 2);
  }
  return chunks;
}

function text(file: Buffer, at: number): string {
  return file.toString("latin1", at, at + 4);
}

function bufferOf(bytes: Uint8Array): Buffer {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

/** What a WAV file says about itself, or null when it can't be read. */
export function wavInfo(bytes: Uint8Array): WavInfo | null {
  const chunks = wavChunks(bytes) ?? [];
  const file = bufferOf(bytes);
  const format = chunks.findIndex(({ id, size }) => id === "fmt " && size >= 16);
  const data = chunks.find(({ id }, n) => id === "data" && n > format);
  const at = chunks[format]?.body;
  if (at === undefined || !data) return null;

  const tag = file.readUInt16LE(at);
  const channels = file.readUInt16LE(at + 2);
  const sampleRate = file.readUInt32LE(at + 4);
  const blockSize = file.readUInt16LE(at + 12);
  if (channels < 1 || sampleRate < 1) return null;
  const frames = blockSize === 0 ? 0 : Math.floor(data.size / blockSize);
  const info: WavInfo = {
    format: tag,
    channels,
    sampleRate,
    bitsPerSample: file.readUInt16LE(at + 14),
    frames,
    dataOffset: data.body,
    dataBytes: data.size,
    seconds: frames / sampleRate,
  };
  if (tag === EXTENSIBLE && (chunks[format]?.size ?? 0) >= 26) info.subFormat = file.readUInt16LE(at + 24);
  const sampler = chunks.find(({ id, body, size }) => id === "smpl" && size >= 60 && file.readUInt32LE(body + 28) > 0);
  if (sampler) {
    const [type, start, end] = [40, 44, 48].map((offset) => file.readUInt32LE(sampler.body + offset));
    info.loop = { type: type as number, start: start as number, end: end as number };
  }
  return info;
}

/** The format of the samples, whichever way the file names it. */
export function sampleFormat({ format, subFormat }: WavInfo): number {
  return format === EXTENSIBLE ? (subFormat ?? format) : format;
}

type Reader = (file: Buffer, at: number) => number;

const READERS: Record<string, Reader | undefined> = {
  [`${PCM}/8`]: (file, at) => (file.readUInt8(at) - 128) / 128,
  [`${PCM}/16`]: (file, at) => file.readInt16LE(at) / 32_768,
  [`${PCM}/24`]: (file, at) => file.readIntLE(at, 3) / 8_388_608,
  [`${PCM}/32`]: (file, at) => file.readInt32LE(at) / 2_147_483_648,
  [`${FLOAT}/32`]: (file, at) => file.readFloatLE(at),
  [`${FLOAT}/64`]: (file, at) => file.readDoubleLE(at),
};

/** Whether samples of this kind can be read, here and by the game. */
export function isReadable(info: WavInfo): boolean {
  return !!READERS[`${sampleFormat(info)}/${info.bitsPerSample}`];
}

/** The sound of a WAV file, or null when there is none, or it is compressed. */
export function decodeWav(bytes: Uint8Array): Pcm | null {
  const info = wavInfo(bytes);
  const read = info && READERS[`${sampleFormat(info)}/${info.bitsPerSample}`];
  if (!read || info.frames === 0) return null;
  const file = bufferOf(bytes);
  const sampleBytes = info.bitsPerSample / 8;
  const frameBytes = info.channels * sampleBytes;
  const frames = Math.min(info.frames, Math.floor(info.dataBytes / frameBytes)); // a wrong block size promises more
  const channels = Array.from({ length: info.channels }, (_, channel) => {
    const samples = new Float32Array(frames);
    for (let frame = 0; frame < frames; frame++) {
      const sample = read(file, info.dataOffset + frame * frameBytes + channel * sampleBytes);
      samples[frame] = Number.isFinite(sample) ? sample : 0;
    }
    return samples;
  });
  return { sampleRate: info.sampleRate, channels };
}

const HEAD_BYTES = 44;

/** A 16-bit WAV file. With `loopStart` the game plays on from that frame whenever it comes to the end. */
export function encodePcmWav(pcm: Pcm, { loopStart }: { loopStart?: number } = {}): Uint8Array {
  const rate = Math.round(pcm.sampleRate);
  const count = pcm.channels.length;
  if (!(rate >= 1 && rate <= 384_000)) throw new Error(`bad sample rate ${pcm.sampleRate}`);
  if (count < 1 || count > 8) throw new Error(`can't write ${count} channels`);
  const frames = pcmFrames(pcm);
  const loop = loopStart === undefined ? null : smplChunk(frames, rate, Math.max(0, Math.round(loopStart)));
  const dataBytes = frames * count * 2;
  const file = Buffer.alloc(HEAD_BYTES + dataBytes + (loop?.length ?? 0));
  file.write("RIFF", 0, "latin1");
  file.writeUInt32LE(file.length - 8, 4);
  file.write("WAVEfmt ", 8, "latin1");
  file.writeUInt32LE(16, 16);
  file.writeUInt16LE(PCM, 20);
  file.writeUInt16LE(count, 22);
  file.writeUInt32LE(rate, 24);
  file.writeUInt32LE(rate * count * 2, 28);
  file.writeUInt16LE(count * 2, 32);
  file.writeUInt16LE(16, 34);
  file.write("data", 36, "latin1");
  file.writeUInt32LE(dataBytes, 40);
  let at = HEAD_BYTES;
  for (let frame = 0; frame < frames; frame++) {
    for (const channel of pcm.channels) {
      const sample = channel[frame] || 0; // NaN is silence
      file.writeInt16LE(Math.round(Math.min(1, Math.max(-1, sample)) * 32_767), at);
      at += 2;
    }
  }
  if (loop) file.set(loop, at);
  return file;
}

/** What makes a player loop a WAV file from `start` to its end, for ever. */
export function smplChunk(frames: number, sampleRate: number, start = 0): Uint8Array {
  const last = Math.max(0, frames - 1);
  const chunk = Buffer.alloc(68);
  chunk.write("smpl", "latin1");
  chunk.writeUInt32LE(chunk.length - 8, 4);
  chunk.writeUInt32LE(Math.round(1e9 / sampleRate), 16);
  chunk.writeUInt32LE(60, 20); // the note at which it sounds as recorded
  chunk.writeUInt32LE(1, 36);
  chunk.writeUInt32LE(Math.min(last, Math.max(0, start)), 52);
  chunk.writeUInt32LE(last, 56);
  return chunk;
}
