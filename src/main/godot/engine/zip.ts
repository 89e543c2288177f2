import { createHash } from "node:crypto";
import { createWriteStream } from "node:fs";
import { chmod, mkdir, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { Readable, Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import { crc32, createInflateRaw } from "node:zlib";
import { whileBusy } from "../../games/files.ts";
import type { HttpSource } from "./http-source.ts";

/** One entry of a ZIP archive, by what its directory says. A folder's name ends in "/". */
export type ZipEntry = {
  name: string;
  method: number;
  crc: number;
  compressedSize: number;
  size: number;
  localHeaderOffset: number;
};

const END = { signature: 0x06054b50, size: 22, longestComment: 65_535 };
const END64 = { signature: 0x06064b50, size: 56 };
const LOCATOR64 = { signature: 0x07064b50, size: 20 };
const DIRECTORY = { signature: 0x02014b50, size: 46 };
const LOCAL = { signature: 0x04034b50, size: 30 };
/** A 32-bit field says so when its value stands in the record's 64-bit part. */
const IN_64 = 0xffffffff;

/** All entries of an archive, read from its end alone. */
export async function listEntries(source: HttpSource): Promise<ZipEntry[]> {
  const tailSize = Math.min(source.size, END.size + END.longestComment + LOCATOR64.size);
  const tail = await source.read(source.size - tailSize, tailSize);
  let end = tail.length - END.size;
  while (end >= 0 && tail.readUInt32LE(end) !== END.signature) end--;
  if (end < 0) throw new Error("not a zip archive (no end-of-central-directory record)");

  let [count, size, offset] = [tail.readUInt16LE(end + 10), tail.readUInt32LE(end + 12), tail.readUInt32LE(end + 16)];
  if (count === 0xffff || size === IN_64 || offset === IN_64) {
    const locator = end - LOCATOR64.size;
    if (locator < 0 || tail.readUInt32LE(locator) !== LOCATOR64.signature) {
      throw new Error("zip64 archive without a zip64 locator");
    }
    const record = await source.read(number64(tail, locator + 8), END64.size);
    if (record.readUInt32LE(0) !== END64.signature) throw new Error("corrupt zip64 end record");
    [count, size, offset] = [number64(record, 32), number64(record, 40), number64(record, 48)];
  }

  const directory = await source.read(offset, size);
  const entries: ZipEntry[] = [];
  for (let at = 0; entries.length < count; ) {
    if (at + DIRECTORY.size > size || directory.readUInt32LE(at) !== DIRECTORY.signature) {
      throw new Error(`corrupt central directory at entry ${entries.length}`);
    }
    const [name, extra, comment] = [28, 30, 32].map((field) => directory.readUInt16LE(at + field)) as [
      number,
      number,
      number,
    ];
    const nameAt = at + DIRECTORY.size;
    const end = nameAt + name + extra + comment;
    if (end > size) throw new Error(`corrupt central directory at entry ${entries.length}`);
    const [uncompressed, compressed, header] = numbers64(directory.subarray(nameAt + name, nameAt + name + extra), [
      directory.readUInt32LE(at + 24),
      directory.readUInt32LE(at + 20),
      directory.readUInt32LE(at + 42),
    ]) as [number, number, number];
    entries.push({
      name: directory.toString("utf8", nameAt, nameAt + name),
      method: directory.readUInt16LE(at + 10),
      crc: directory.readUInt32LE(at + 16),
      compressedSize: compressed,
      size: uncompressed,
      localHeaderOffset: header,
    });
    at = end;
  }
  return entries;
}

function number64(from: Buffer, at: number): number {
  return Number(from.readBigUInt64LE(at));
}

/** The same numbers, with those that were too large for their own field taken from the extra ones. */
function numbers64(extra: Buffer, numbers: number[]): number[] {
  for (let at = 0; at + 4 <= extra.length; ) {
    const [id, length] = [extra.readUInt16LE(at), extra.readUInt16LE(at + 2)];
    const data = extra.subarray(at + 4, at + 4 + length);
    at += 4 + length;
    if (id !== 1) continue;
    let next = 0;
    return numbers.map((number) => {
      if (number !== IN_64 || next + 8 > data.length) return number;
      next += 8;
      return number64(data, next - 8);
    });
  }
  return numbers;
}

/** Each process has its own: two studios may install into one folder. */
export function partOf(file: string): string {
  return `${file}.${process.pid}.part`;
}

type ExtractOptions = {
  onProgress?(written: number, total: number): void;
  /** What the file's SHA-256 must be, where that is known from elsewhere: the archive's own sum proves no origin. */
  sha256?: string;
  mode?: number;
};

/** Writes one entry into a file. What is there stays until the new content is whole and has been checked. */
export async function extractEntry(
  source: HttpSource,
  entry: ZipEntry,
  dest: string,
  { onProgress = () => {}, sha256, mode }: ExtractOptions = {},
): Promise<void> {
  const { name, method, crc, compressedSize, size, localHeaderOffset } = entry;
  if (method !== 0 && method !== 8) throw new Error(`${name}: unsupported compression method ${method}`);
  const header = await source.read(localHeaderOffset, LOCAL.size);
  if (header.readUInt32LE(0) !== LOCAL.signature) throw new Error(`${name}: corrupt local header`);
  const start = localHeaderOffset + LOCAL.size + header.readUInt16LE(26) + header.readUInt16LE(28);

  const part = partOf(dest);
  let [written, sum] = [0, 0];
  const digest = createHash("sha256");
  const check = new Transform({
    transform(piece: Buffer, _encoding, done) {
      written += piece.length;
      sum = crc32(piece, sum);
      if (sha256) digest.update(piece);
      onProgress(written, size);
      done(null, piece);
    },
  });
  await mkdir(dirname(dest), { recursive: true });
  try {
    const content = Readable.from(source.stream(start, compressedSize));
    const unpacked = method === 8 ? [createInflateRaw()] : [];
    await pipeline([content, ...unpacked, check, createWriteStream(part, { flush: true })]);
    if (written !== size || sum !== crc) throw new Error(`${name}: checksum mismatch after extraction`);
    if (sha256 && digest.digest("hex") !== sha256)
      throw new Error(`${name} isn't the program that its makers released`);
    if (mode !== undefined) await chmod(part, mode);
    await rm(dest, { force: true });
    await whileBusy(() => rename(part, dest)); // a virus scanner looks at every new program
  } catch (error) {
    await rm(part, { force: true });
    throw error;
  }
}
