/*
 * Checks the way from a GLB's bytes to the motion rows of the mannequin, and from such rows back
 * to bones. The first tests build tiny files in memory, so each expected number can be worked out
 * by hand. The later ones read the shipped mannequin once, when the module loads, and measure its
 * animations against the motion library within tolerances in metres. That parsed file is shared,
 * so a test that needs a different document changes a clone.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { MOTION_JOINTS, MOTION_LIBRARY } from "../../moves/library.ts";
import { boneMotion, bonePlaces } from "./bones.ts";
import { type Gltf, type GltfTrack, readAccessor, readGlb, sampleTrack } from "./glb.ts";
import { MANNEQUIN_BONES, motionFromGltf } from "./motion-clip.ts";
import { axis, position } from "./space.ts";

const JSON_CHUNK = 0x4e4f534a;
const BINARY = 0x004e4942;

/** A file of such chunks, its bytes beginning at an odd place in memory. */
function glb(...chunks: [type: number, data: Uint8Array][]): Uint8Array {
  const parts = chunks.flatMap(([type, data]) => [Buffer.from(new Uint32Array([data.length, type]).buffer), data]);
  // The reader looks only at the first of these three numbers and goes on at byte 12, so the total
  // length can stay 0.
  const header = Buffer.from(new Uint32Array([0x46546c67, 2, 0]).buffer);
  // Copying into a new array gives it a buffer of its own, so the view begins at exactly byte 1,
  // where a 32-bit typed array couldn't.
  return new Uint8Array(Buffer.concat([Buffer.alloc(1), header, ...parts])).subarray(1);
}

const text = (value: unknown) => new TextEncoder().encode(JSON.stringify(value));
const EMPTY = { scenes: [{ nodes: [0] }], nodes: [{}], accessors: [], bufferViews: [] };

test("a file that isn't what it should be is refused in plain words", () => {
  expect(() => readGlb(new Uint8Array(19))).toThrow("not a GLB");
  // Twenty bytes, 12 of header and 8 of a chunk's head, pass the length check, so here the zeros
  // fail as a wrong magic number.
  expect(() => readGlb(new Uint8Array(20))).toThrow("not a GLB");
  expect(() => readGlb(glb([BINARY, new Uint8Array()]))).toThrow("a GLB without its JSON or binary");
  // `text` quotes the brace, so this parses as a JSON string and it is the schema that refuses it.
  expect(() => readGlb(glb([JSON_CHUNK, text("{")], [BINARY, new Uint8Array()]))).toThrow();
});

test("numbers are read wherever they lie, and never past the end", () => {
  // Signed, byte 1 is -128, and -128 / 127 is clamped to -1. The pairs start at bytes 2, 6 and 10,
  // the last ending exactly at 12. A float at byte 8 just fits, while one at 9 would need a 13th
  // byte.
  const bin = new Uint8Array([0, 128, 127, 9, 9, 255, 255, 9, 0, 0, 128, 63]);
  const accessors = [
    { bufferView: 0, byteOffset: 1, componentType: 5120, normalized: true, count: 2, type: "SCALAR" },
    { bufferView: 1, componentType: 5121, count: 3, type: "VEC2" },
    { bufferView: 0, byteOffset: 5, componentType: 5123, normalized: true, count: 1, type: "SCALAR" },
    { bufferView: 0, byteOffset: 8, componentType: 5126, count: 1, type: "SCALAR" },
    { bufferView: 0, byteOffset: 9, componentType: 5126, count: 1, type: "SCALAR" },
    { componentType: 5126, count: 1, type: "SCALAR" },
  ];
  const document = { ...EMPTY, accessors, bufferViews: [{}, { byteOffset: 2, byteStride: 4 }] };
  // A chunk of unknown type comes first: the reader must step over it by its length to find the
  // other two.
  const file = readGlb(glb([7, bin], [JSON_CHUNK, text(document)], [BINARY, bin]));
  const read = (which: number) => readAccessor(file.gltf, file.bin, which);
  expect([0, 1, 2, 3].map(read)).toEqual([
    [[-1], [1]],
    [
      [127, 9],
      [255, 9],
      [128, 63],
    ],
    [[1]],
    [[1]],
  ]);
  expect(() => read(4)).toThrow("accessor 4 runs past its buffer");
  expect(() => read(5)).toThrow("no accessor 5");
  expect(() => read(6)).toThrow("no accessor 6");
});

test("a track holds its ends and goes the shorter way between its keys", () => {
  const track = (values: number[][], how = {}): GltfTrack => ({
    times: [1, 3],
    values,
    step: false,
    cubic: false,
    ...how,
  });
  const at = (one: GltfTrack) => [0, 2, 9].map((time) => sampleTrack(one, time, false)[0]);
  expect(at(track([[4], [8]]))).toEqual([4, 6, 8]);
  expect(at(track([[4], [8]], { step: true }))).toEqual([4, 4, 8]);
  // A cubic key holds three values with its own in the middle, so 4 and 8 are read at places 1 and
  // 4 and the tangents are ignored.
  expect(at(track([[0], [4], [0], [0], [8], [0]], { cubic: true }))).toEqual([4, 6, 8]);

  const turn = (degrees: number, sign: number) =>
    [0, Math.sin((degrees * Math.PI) / 360), 0, Math.cos((degrees * Math.PI) / 360)].map((value) => value * sign);
  // Halfway from 10° to 30° is 20°, whose quaternion has y = sin 10°. Without turning the second
  // key's sign, y would be about -0.98. The sign of the result doesn't matter, as both signs are
  // the same turn.
  const half = sampleTrack(track([turn(10, 1), turn(30, -1)]), 2, true);
  expect(Math.abs(half[1] ?? 0)).toBeCloseTo(Math.sin(Math.PI / 18), 6);
});

const shipped = readGlb(readFileSync(new URL("../../../../resources/mannequin/mannequin.glb", import.meta.url)));

/** How far joints are from each other at most, in metres. */
function apart(a: readonly number[], b: readonly number[]): number {
  return Math.max(
    ...MOTION_JOINTS.map((_, i) => Math.hypot(...[0, 1, 2].map((k) => (a[i * 3 + k] ?? 0) - (b[i * 3 + k] ?? 0)))),
  );
}

test("the mannequin performs every built-in move, and leaves its way nowhere between two frames", () => {
  const { gltf, bin } = shipped;
  expect(gltf.animations.map(({ name }) => name)).toEqual(MOTION_LIBRARY.moves.map(({ name }) => name));
  for (const [i, move] of MOTION_LIBRARY.moves.entries()) {
    const performed = motionFromGltf(gltf, bin, gltf.animations[i] ?? never(), move);
    expect(performed.frames).toHaveLength(move.frames.length);
    for (const [frame, row] of performed.frames.entries()) {
      expect(apart(row, move.frames[frame] ?? []), `${move.name} at ${frame}`).toBeLessThan(0.003);
    }
    const twice = motionFromGltf(gltf, bin, gltf.animations[i] ?? never(), { ...move, fps: 48 }).frames;
    // Odd rows lie between two frames of the default 24 a second. A last row with no follower is
    // left out, as at the end of a loop.
    for (let half = 1; half + 1 < twice.length; half += 2) {
      const [before = [], row = [], after = []] = twice.slice(half - 1, half + 2);
      const middle = before.map((value, k) => (value + (after[k] ?? 0)) / 2);
      expect(apart(row, middle), `${move.name} at ${half / 2}`).toBeLessThan(0.08);
    }
  }
});

test("what stands in the way of reading a move is named", () => {
  const { gltf, bin } = shipped;
  const [animation = never()] = gltf.animations;
  const move = { name: "pack:walk", about: "", loop: true };
  // The copy is changed at once, but read only when `expect` calls the returned function, so that
  // it can catch the error.
  const changed = (change: (copy: Gltf) => void) => {
    const copy = structuredClone(gltf);
    change(copy);
    return () => motionFromGltf(copy, bin, animation, move);
  };
  const nodeOf = (copy: Gltf, bone: string) => copy.nodes.find(({ name }) => name === bone) ?? never();
  const without = changed((copy) => {
    nodeOf(copy, "DEF-toe.R").name = "toe";
    nodeOf(copy, "DEF-shin.L").name = "shin";
  });
  expect(without).toThrow("the mannequin's rig has no DEF-shin.L");
  expect(changed((copy) => nodeOf(copy, "DEF-toe.R").children.push(0))).toThrow("hangs from two nodes");
  // Without tracks the move lasts 0 s, which still gives one frame, the pose at rest.
  expect(motionFromGltf(gltf, bin, { channels: [], samplers: [] }, { ...move, loop: false }).frames).toHaveLength(1);
});

test("bones are aimed at the joints of a move, whoever's skeleton it was made with", () => {
  const roll = MOTION_LIBRARY.moves.find(({ name }) => name === "roll") ?? never();
  // Joints a tenth further apart no longer fit the mannequin's own bone lengths, so the bones must
  // take their places from the motion.
  const larger = { ...roll, frames: roll.frames.map((row) => row.map((value) => value * 1.1)) };
  const bones = boneMotion(larger);
  for (const [frame, row] of larger.frames.entries()) {
    const places = bonePlaces(bones, frame);
    for (const joint of Object.keys(MANNEQUIN_BONES) as (keyof typeof MANNEQUIN_BONES)[]) {
      const at = MOTION_JOINTS.indexOf(joint) * 3;
      const gap = position(places[joint]).map((value, k) => value - (row[at + k] ?? 0));
      expect(Math.hypot(...gap), `${joint} at ${frame}`).toBeLessThan(1e-6);
    }
  }
});

test("toes lie flat on the ground while the heel rises over them", () => {
  for (const move of MOTION_LIBRARY.moves) {
    const bones = boneMotion(move);
    for (const frame of move.frames.keys()) {
      for (const joint of ["toe_l", "toe_r"] as const) {
        const toes = bonePlaces(bones, frame)[joint];
        const [, height = 0] = position(toes);
        // The second axis runs along the toes, and -0.3 is about 17° below level. At a height of
        // 0.03 the toes take under 5% of the foot's pitch: 45° becomes about 2°.
        if (height < 0.03) expect(axis(toes, 1)[1], `${move.name} at ${frame}`).toBeGreaterThan(-0.3);
      }
    }
  }
});

/**
 * Returning `never` lets `?? never()` drop `undefined` from a type, and a missing item fails the
 * test at once.
 */
function never(): never {
  throw new Error("nothing there");
}
