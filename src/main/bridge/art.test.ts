/*
 * Checks how the art requests read their arguments, without a game or any drawing. A bridge that
 * only collects readers takes the place of the real one, and each case runs one reader by channel
 * and position. The first table holds input that is cut or tidied, the second input that is
 * refused.
 */
import { expect, test } from "vitest";
import type { Deps } from "../app/deps.ts";
import type { Reader } from "./arguments.ts";
import { registerArt } from "./art.ts";

const readers = new Map<string, Reader<unknown>[]>();
/**
 * The handlers are dropped here, so nothing in these tests can start paid work.
 */
const bridge = { handle: (channel: string, read: Reader<unknown>[]) => void readers.set(channel, read) };
registerArt({ bridge } as unknown as Deps);

const manyIds = Array.from({ length: 100 }, (_, n) => `n_${n}`);
/**
 * Usable and unusable values side by side: a blank name, an unknown preset, a colour with five
 * digits, a path instead of a picture, an unknown shot and a number.
 */
const look = {
  name: " ",
  preset: "oil",
  palette: ["#12345", "#ABCDEF"],
  images: ["img_a1", "../design"],
  shots: ["cast", { kind: "title", caption: " Dusk " }, { kind: "boss" }, 7],
};

// The 7 is filtered out before the list is cut, so the 96 ids that remain run from n_0 to n_95.
test.each([
  ["project:generateImages", 1, [7, ...manyIds], manyIds.slice(0, 96)],
  ["project:generateCover", 1, ` ${"a".repeat(500)}`, "a".repeat(400)],
  ["project:generateStyleFrame", 1, "  ", undefined],
  ["project:upload", 2, { objectId: "n_a", more: 1 }, { objectId: "n_a" }],
  ["project:upload", 2, "chat", { chat: true }],
  ["project:setCover", 1, { previous: true, png: new Uint8Array(3) }, { previous: true }],
  [
    "looks:newSnapshot",
    1,
    look,
    {
      palette: ["#ABCDEF"],
      library: [],
      images: ["img_a1"],
      shots: [{ kind: "cast" }, { kind: "title", caption: "Dusk" }],
    },
  ],
  ["looks:newSnapshot", 1, { shots: ["boss"] }, { palette: [], library: [], images: [] }],
  ["looks:pinLibrary", 2, { x: 1, y: "2" }, undefined],
  ["looks:searchLibrary", 1, { limit: 100 }, { limit: 48 }],
])("%s makes of argument %i what it can use", (channel, index, given, read) => {
  // `toEqual` passes over fields that are undefined, such as the blank name of the look.
  expect(readers.get(channel)?.[index]?.(given)).toEqual(read);
});

test.each([
  ["project:generateImages", 1, "n_a", "expected object ids"],
  ["project:upload", 1, new Uint8Array(25_000_001), "expected image bytes (max 25 MB)"],
  ["project:setCover", 1, { png: new Uint8Array() }, "expected a picture (max 25 MB) or the previous cover"],
  ["project:storyConcept", 1, { kind: "sound", key: "a" }, "expected a character or world entry"],
])("%s refuses an argument %i that it can't use", (channel, index, given, reason) => {
  // A text given to `toThrow` has to occur in the message.
  expect(() => readers.get(channel)?.[index]?.(given)).toThrow(reason);
});
