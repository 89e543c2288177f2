/**
 * Reads glTF 2.0 binary files: the JSON document, the numbers of its accessors, and where its nodes stand at any time
 * of an animation. Every failure throws: a file is read whole or not at all.
 */
import { z } from "zod";
import { compose, IDENTITY, type Matrix, mix, multiply, slerp, type Vector } from "./space.ts";

const index = z.int().min(0);
const numbers = (length: number) => z.array(z.number()).length(length);

/** What is read of a document. Every buffer view lies in the binary chunk. */
const Gltf = z.object({
  scene: index.default(0),
  scenes: z.array(z.object({ nodes: z.array(index).default([]) })),
  nodes: z.array(
    z.object({
      name: z.string().default(""),
      children: z.array(index).default([]),
      matrix: numbers(16).optional(),
      translation: numbers(3).default([0, 0, 0]),
      rotation: numbers(4).default([0, 0, 0, 1]),
      scale: numbers(3).default([1, 1, 1]),
    }),
  ),
  accessors: z.array(
    z.object({
      bufferView: index.optional(),
      byteOffset: index.default(0),
      componentType: z.literal([5120, 5121, 5122, 5123, 5125, 5126]),
      normalized: z.boolean().default(false),
      count: index,
      type: z.enum(["SCALAR", "VEC2", "VEC3", "VEC4", "MAT2", "MAT3", "MAT4"]),
    }),
  ),
  bufferViews: z.array(z.object({ byteOffset: index.default(0), byteStride: index.optional() })),
  animations: z
    .array(
      z.object({
        name: z.string().optional(),
        channels: z.array(z.object({ sampler: index, target: z.object({ node: index.optional(), path: z.string() }) })),
        samplers: z.array(z.object({ input: index, output: index, interpolation: z.string().optional() })),
      }),
    )
    .default([]),
});
export type Gltf = z.infer<typeof Gltf>;
export type GltfAnimation = Gltf["animations"][number];

const MAGIC = 0x46546c67;
const JSON_CHUNK = 0x4e4f534a;
const BINARY_CHUNK = 0x004e4942;

/** The animation that a move is: a file can hold several. */
export function animationOf({ animations }: Gltf, move?: { animation?: string }): GltfAnimation | undefined {
  return move?.animation ? animations.find(({ name }) => name === move.animation) : animations[0];
}

export function readGlb(bytes: Uint8Array): { gltf: Gltf; bin: Uint8Array } {
  const view = viewOf(bytes);
  if (bytes.length < 20 || view.getUint32(0, true) !== MAGIC) throw new Error("not a GLB");
  let json: Uint8Array | undefined;
  let bin: Uint8Array | undefined;
  for (let at = 12; at + 8 <= bytes.length; ) {
    const length = view.getUint32(at, true);
    const type = view.getUint32(at + 4, true);
    const data = bytes.subarray(at + 8, at + 8 + length);
    if (type === JSON_CHUNK) json = data;
    if (type === BINARY_CHUNK) bin = data;
    at += 8 + length;
  }
  if (!json || !bin) throw new Error("a GLB without its JSON or binary");
  return { gltf: Gltf.parse(JSON.parse(new TextDecoder().decode(json))), bin };
}

/** A chunk may begin at any byte, where a typed array over it would throw. */
function viewOf({ buffer, byteOffset, byteLength }: Uint8Array): DataView {
  return new DataView(buffer, byteOffset, byteLength);
}

const WIDTH = { SCALAR: 1, VEC2: 2, VEC3: 3, VEC4: 4, MAT2: 4, MAT3: 9, MAT4: 16 };

type Component = { bytes: number; read(view: DataView, at: number): number; normalize?(value: number): number };

const COMPONENTS: Record<Gltf["accessors"][number]["componentType"], Component> = {
  5120: { bytes: 1, read: (view, at) => view.getInt8(at), normalize: (value) => Math.max(value / 127, -1) },
  5121: { bytes: 1, read: (view, at) => view.getUint8(at), normalize: (value) => value / 255 },
  5122: { bytes: 2, read: (view, at) => view.getInt16(at, true), normalize: (value) => Math.max(value / 32767, -1) },
  5123: { bytes: 2, read: (view, at) => view.getUint16(at, true), normalize: (value) => value / 65535 },
  5125: { bytes: 4, read: (view, at) => view.getUint32(at, true) },
  5126: { bytes: 4, read: (view, at) => view.getFloat32(at, true) },
};

/** A row for each element, with a number for each of its components. */
export function readAccessor(gltf: Gltf, bin: Uint8Array, which: number): number[][] {
  const accessor = gltf.accessors[which];
  if (accessor?.bufferView === undefined) throw new Error(`no accessor ${which}`);
  const { byteOffset, byteStride } = gltf.bufferViews[accessor.bufferView] ?? fail(`no data for accessor ${which}`);
  const width = WIDTH[accessor.type];
  const { bytes, read, normalize } = COMPONENTS[accessor.componentType];
  const size = width * bytes;
  const stride = byteStride || size;
  const base = byteOffset + accessor.byteOffset;
  if (accessor.count > 0 && base + (accessor.count - 1) * stride + size > bin.length)
    throw new Error(`accessor ${which} runs past its buffer`);
  const view = viewOf(bin);
  const convert = (accessor.normalized && normalize) || ((value: number) => value);
  return Array.from({ length: accessor.count }, (_, i) =>
    Array.from({ length: width }, (_, k) => convert(read(view, base + i * stride + k * bytes))),
  );
}

function fail(message: string): never {
  throw new Error(message);
}

type Path = "translation" | "rotation" | "scale";

/** One animated property of a node. */
export type GltfTrack = { times: number[]; values: number[][]; step: boolean; cubic: boolean };
export type NodeTracks = ReadonlyMap<number, { [path in Path]?: GltfTrack }>;

/** An animation's tracks by node. What isn't a movement of a node, such as a morph, is left out. */
export function tracksOf(gltf: Gltf, bin: Uint8Array, { channels, samplers }: GltfAnimation): NodeTracks {
  const tracks = new Map<number, { [path in Path]?: GltfTrack }>();
  for (const { sampler, target } of channels) {
    const { node, path } = target;
    if (node === undefined || (path !== "translation" && path !== "rotation" && path !== "scale")) continue;
    const { input, output, interpolation } = samplers[sampler] ?? fail(`no sampler ${sampler}`);
    const times = readAccessor(gltf, bin, input).map(([time = 0]) => time);
    const track = { times, values: readAccessor(gltf, bin, output) };
    const cubic = interpolation === "CUBICSPLINE";
    if (times.length === 0 || track.values.length < times.length * (cubic ? 3 : 1))
      fail(`sampler ${sampler} has no keys`);
    tracks.set(node, { ...tracks.get(node), [path]: { ...track, step: interpolation === "STEP", cubic } });
  }
  return tracks;
}

/** A spline's tangents are left out: its keys lie close enough. */
export function sampleTrack({ times, values, step, cubic }: GltfTrack, time: number, rotation: boolean): Vector {
  const value = (key: number) => values[cubic ? key * 3 + 1 : key] as Vector;
  const last = times.length - 1;
  if (time <= (times[0] as number)) return value(0);
  if (time >= (times[last] as number)) return value(last);
  let [low, high] = [0, last];
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if ((times[middle] as number) <= time) low = middle;
    else high = middle;
  }
  if (step) return value(low);
  const [from, to] = [times[low] as number, times[high] as number];
  const share = (time - from) / (to - from || 1);
  return (rotation ? slerp : mix)(value(low), value(high), share);
}

/** Where every node stands at a time, by its index; nothing for nodes outside the scene. */
export function worldAt(gltf: Gltf, tracks: NodeTracks, time: number): (Matrix | undefined)[] {
  const world: (Matrix | undefined)[] = new Array(gltf.nodes.length).fill(undefined);
  const visit = (which: number, parent: Matrix): void => {
    const node = gltf.nodes[which] ?? fail(`no node ${which}`);
    // A file whose nodes hang from each other in a circle, or twice, would keep this going for ever.
    if (world[which]) fail(`node ${which} hangs from two nodes`);
    const moved = tracks.get(which);
    const at = (path: Path) => {
      const track = moved?.[path];
      return track ? sampleTrack(track, time, path === "rotation") : node[path];
    };
    const own = multiply(parent, node.matrix ?? compose(at("translation"), at("rotation"), at("scale")));
    world[which] = own;
    for (const child of node.children) visit(child, own);
  };
  for (const root of gltf.scenes[gltf.scene]?.nodes ?? []) visit(root, IDENTITY);
  return world;
}
