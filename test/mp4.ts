/** What an H.264 encoder in a page gives: its frames, and how they are to be decoded, in base64. */
export type Encoded = { chunks: { isKey: boolean; data: string }[]; description: string };

/**
 * Width and height end up in 16 bits each. From 32768 on, the shift gives a negative number, which
 * writeUInt32BE refuses.
 */
type Format = { width: number; height: number; fps: number };

/** The frames in a file, all equally long: the least that a player wants to know of them. */
export function mp4({ chunks, description }: Encoded, { width, height, fps }: Format): Buffer {
  const frames = chunks.map(({ data }) => Buffer.from(data, "base64"));
  const count = frames.length;
  // Frames are numbered from 1 here: key frames at indexes 0 and 30 give 1 and 31.
  const keys = chunks.flatMap(({ isKey }, i) => (isKey ? [i + 1] : []));
  const size = u32((width << 16) | height);
  const entry = box(
    "avc1",
    [...Array(6).fill(0), 0, 1, ...Array(16).fill(0)],
    size,
    u32(0x480000, 0x480000, 0),
    [0, 1, ...Array(32).fill(0), 0, 24, 255, 255],
    box("avcC", Buffer.from(description, "base64")),
  );
  const type = box("ftyp", Buffer.from("isom"), u32(512), Buffer.from("isomiso2avc1mp41"));
  // Depends on where the frames start, which in turn depends on its own length. The offset fills
  // four bytes whatever its value, so a first build with 0 has the final length.
  const moov = (offset: number) => {
    const table = box(
      "stbl",
      box("stsd", u32(0, 1), entry),
      box("stts", u32(0, 1, count, 1)),
      box("stss", u32(0, keys.length, ...keys)),
      box("stsc", u32(0, 1, 1, count, 1)),
      box("stsz", u32(0, 0, count, ...frames.map(({ length }) => length))),
      box("stco", u32(0, 1, offset)),
    );
    const media = box(
      "mdia",
      box("mdhd", u32(0, 0, 0, fps, count, 0x55c40000)),
      box("hdlr", u32(0, 0), Buffer.from("vide"), u32(0, 0, 0), [0]),
      box("minf", box("vmhd", u32(1, 0, 0)), box("dinf", box("dref", u32(0, 1), box("url ", u32(1)))), table),
    );
    const shown = u32(0, 0, 0, 0, 0); // its layer, its group, its sound
    const track = box("tkhd", u32(3, 0, 0, 1, 0, count), shown.subarray(0, 16), MATRIX, u32(width << 16, height << 16));
    const head = box("mvhd", u32(0, 0, 0, fps, count, 0x10000, 0x1000000, 0, 0), MATRIX, u32(0, 0, 0, 0, 0, 0, 2));
    return box("moov", head, box("trak", track, media));
  };
  // The last 8 are the head of the mdat box, which comes before the first frame.
  const offset = type.length + moov(0).length + 8;
  return Buffer.concat([type, moov(offset), box("mdat", ...frames)]);
}

function box(type: string, ...parts: (Uint8Array | number[])[]): Buffer {
  const content = Buffer.concat(parts.map((part) => Buffer.from(part)));
  const head = Buffer.alloc(8);
  // The length includes the head itself, so an empty box says 8.
  head.writeUInt32BE(content.length + 8);
  head.write(type, 4, "latin1");
  return Buffer.concat([head, content]);
}

/**
 * Big-endian, four bytes a value; a negative or larger number throws.
 */
function u32(...values: number[]): Buffer {
  const bytes = Buffer.alloc(4 * values.length);
  for (const [i, value] of values.entries()) bytes.writeUInt32BE(value, 4 * i);
  return bytes;
}

const MATRIX = u32(0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000);
