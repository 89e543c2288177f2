// The mannequin as a glTF binary: its skeleton, its body, and one animation for each move.
import { surfaceOf } from "./figure.mjs";

const FLOAT = 5126;
const SHORT = 5122;
const UNSIGNED_SHORT = 5123;
const UNSIGNED_BYTE = 5121;

/** A bone that stays this near to one place in its parent, in metres, only turns there. */
const STILL = 0.0006;

/**
 * `boneMotion`, `bonePlaces`, `BONE_PARENTS` and `MANNEQUIN_BONES` are the studio's own: it aims the same bones when it
 * shows people's own moves. The body rests in the first pose of the first move.
 */
export function mannequin(moves, { boneMotion, bonePlaces, BONE_PARENTS, MANNEQUIN_BONES, MOTION_JOINTS }) {
  // This order numbers the bones everywhere: as nodes, in the skin, in each corner's joint and in
  // the lists that `boneMotion` gives. They have to stay in step.
  const joints = Object.keys(BONE_PARENTS);
  const buffer = bufferOf();
  const rest = boneMotion({ ...moves[0], frames: moves[0].frames.slice(0, 1) });
  const places = bonePlaces(rest, 0);
  // A frame is one flat list with three numbers a joint, in the order of `MOTION_JOINTS`: the
  // joint at index 2 has the numbers 6 to 8.
  const at = Object.fromEntries(MOTION_JOINTS.map((joint, i) => [joint, moves[0].frames[0].slice(i * 3, i * 3 + 3)]));

  const surface = surfaceOf(at);
  // Each corner follows a single bone, with the full weight of 255, which normalized means 1. The
  // 34 pieces of 12 rings with 16 corners make 6528 corners, which 16-bit indices can hold.
  const primitive = {
    attributes: {
      POSITION: buffer.add(surface.places, FLOAT, "VEC3", { bounds: true }),
      NORMAL: buffer.add(surface.normals, FLOAT, "VEC3"),
      COLOR_0: buffer.add(
        surface.colours.map((colour) => [...colour.map(linear), 255]),
        UNSIGNED_BYTE,
        "VEC4",
        { normalized: true },
      ),
      JOINTS_0: buffer.add(
        surface.joints.map((joint) => [joints.indexOf(joint), 0, 0, 0]),
        UNSIGNED_BYTE,
        "VEC4",
      ),
      WEIGHTS_0: buffer.add(
        surface.joints.map(() => [255, 0, 0, 0]),
        UNSIGNED_BYTE,
        "VEC4",
        { normalized: true },
      ),
    },
    indices: buffer.add(
      surface.triangles.flat().map((corner) => [corner]),
      UNSIGNED_SHORT,
      "SCALAR",
    ),
    material: 0,
  };

  const nodes = joints.map((joint, i) => ({
    name: MANNEQUIN_BONES[joint],
    children: joints.map((_, child) => child).filter((child) => BONE_PARENTS[joints[child]] === joint),
    translation: rest[i].places[0],
    rotation: rest[i].turns[0],
  }));
  // glTF doesn't allow an empty list of children.
  for (const node of nodes) if (node.children.length === 0) delete node.children;
  // The body comes after all bones, so its index is `joints.length`, which the scene names beside
  // the pelvis. Put before them, it would shift every bone's number.
  nodes.push({ name: "Body", mesh: 0, skin: 0 });

  // The skin and the animations still add to the buffer while this object is made. So `buffers`
  // has to come after them, or its length would be too small.
  const gltf = {
    asset: { version: "2.0" },
    scene: 0,
    scenes: [{ name: "Mannequin", nodes: [joints.indexOf("pelvis"), joints.length] }],
    nodes,
    meshes: [{ name: "Body", primitives: [primitive] }],
    materials: [{ name: "Wood", pbrMetallicRoughness: { metallicFactor: 0, roughnessFactor: 0.75 } }],
    skins: [
      {
        joints: joints.map((_, i) => i),
        inverseBindMatrices: buffer.add(
          joints.map((joint) => inverse(places[joint])),
          FLOAT,
          "MAT4",
        ),
      },
    ],
    animations: moves.map((move) => animationOf(move, boneMotion(move), rest, buffer)),
    accessors: buffer.accessors,
    bufferViews: buffer.views,
    buffers: [{ byteLength: buffer.length() }],
  };
  return glb(gltf, buffer.bytes());
}

/** A loop ends on its first pose, so that it closes. */
function animationOf({ name, loop, fps }, bones, rest, buffer) {
  const closed = (values) => (loop ? [...values, values[0]] : values);
  // One time for each pose, in seconds: a loop of 48 frames at 24 a second gets 49 times, from 0
  // to 2. All tracks of the move share them.
  const times = closed(bones[0].turns).map((_, frame) => [frame / fps]);
  const input = buffer.add(times, FLOAT, "SCALAR", { bounds: true });
  const animation = { name, channels: [], samplers: [] };
  // The channel takes the sampler's index before the sampler is pushed, so the two lines can't
  // change places.
  const track = (node, path, output) => {
    animation.channels.push({ sampler: animation.samplers.length, target: { node, path } });
    animation.samplers.push({ input, output });
  };
  bones.forEach(({ places, turns }, node) => {
    track(node, "rotation", buffer.add(closed(turns), SHORT, "VEC4", { normalized: true }));
    // The comparison is with the resting pose, not with the move's own first frame: a bone that is
    // held still in another place needs its track too. Without a track it keeps the translation of
    // its node.
    const home = rest[node].places[0];
    const moves = places.some((place) => place.some((value, i) => Math.abs(value - home[i]) > STILL));
    if (moves) track(node, "translation", buffer.add(closed(places), FLOAT, "VEC3"));
  });
  return animation;
}

/** Colours of a glTF are linear light. */
function linear(value) {
  // Wood's 208, for example, becomes 163.
  return Math.round(255 * (value / 255) ** 2.2);
}

/** Of a turn and a move, column-major. */
function inverse(m) {
  // Holds only for a turn without scaling: the turn is transposed, and the move is turned back and
  // negated. With no turn, a move of 0, 0.868, 0 becomes 0, -0.868, 0.
  const moved = [0, 1, 2].map((k) => -(m[k * 4] * m[12] + m[k * 4 + 1] * m[13] + m[k * 4 + 2] * m[14]));
  return [m[0], m[4], m[8], 0, m[1], m[5], m[9], 0, m[2], m[6], m[10], 0, ...moved, 1];
}

/**
 * Collects everything in one binary buffer. The lists of accessors and views are handed out
 * themselves, not as copies, so they go on growing with each `add`.
 */
function bufferOf() {
  const chunks = [];
  const accessors = [];
  const views = [];
  let length = 0;
  const writers = {
    [FLOAT]: Float32Array,
    [SHORT]: Int16Array,
    [UNSIGNED_SHORT]: Uint16Array,
    [UNSIGNED_BYTE]: Uint8Array,
  };
  return {
    accessors,
    views,
    length: () => length,
    bytes: () => Buffer.concat(chunks),
    /** Adds rows of numbers and gives the accessor's index. */
    add(rows, componentType, type, { bounds = false, normalized = false } = {}) {
      // Only normalized shorts are scaled here, 0.5 to 16384; bytes have to come as 0 to 255
      // already.
      const values = rows
        .flat()
        .map((value) => (normalized && componentType === SHORT ? Math.round(value * 32767) : value));
      const { buffer } = new writers[componentType](values);
      // Fills up to a multiple of four, 6 bytes with 2 and 8 with none, so that every view starts
      // aligned. The view's own length leaves the filling out.
      const padding = Buffer.alloc(-buffer.byteLength & 3);
      chunks.push(Buffer.from(buffer), padding);
      views.push({ buffer: 0, byteOffset: length, byteLength: buffer.byteLength });
      length += buffer.byteLength + padding.length;
      // Rounds to 32-bit floats first, since the bounds have to match the numbers as stored. It
      // needs at least one row.
      const least = (pick) =>
        rows[0].map((_, i) => rows.reduce((best, row) => pick(best, Math.fround(row[i])), Math.fround(rows[0][i])));
      accessors.push({
        bufferView: views.length - 1,
        componentType,
        count: rows.length,
        type,
        ...(normalized && { normalized }),
        ...(bounds && { min: least(Math.min), max: least(Math.max) }),
      });
      return accessors.length - 1;
    },
  };
}

function glb(gltf, binary) {
  const text = Buffer.from(JSON.stringify(gltf));
  // JSON may end in spaces, so they fill it up to a multiple of four. The binary part already is
  // one, as `add` pads each chunk.
  const json = Buffer.concat([text, Buffer.alloc(-text.length & 3, " ")]);
  const header = (...values) => Buffer.from(new Uint32Array(values).buffer);
  // The file's header takes 12 bytes and that of each chunk 8: with 1000 bytes of JSON and 4000 of
  // binary the total is 5028.
  const total = 12 + 8 + json.length + 8 + binary.length;
  return Buffer.concat([
    header(0x46546c67, 2, total),
    header(json.length, 0x4e4f534a),
    json,
    header(binary.length, 0x004e4942),
    binary,
  ]);
}
