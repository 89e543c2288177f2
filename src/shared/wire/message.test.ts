/*
 * Sends messages through `encode` and `decode` within one process and compares what comes out with
 * what went in. Each end has a `LiveMemory` of its own. Tests of single messages take fresh ones,
 * while the last test hands the same pair from step to step, because a live value's delta means
 * something only against what both ends already remember.
 */
import { expect, test } from "vitest";
import { asLive, decode, encode, LiveMemory, type Message } from "./message.ts";

/**
 * The frames are decoded in order into one memory, since each may build on the one before. Those
 * sent while a live value still grows decode to null, so the last one has the message.
 */
function cross(message: Message, from = new LiveMemory(), to = new LiveMemory()): Message | null | undefined {
  return encode(message, from)
    .map((frame) => decode(frame, to))
    .at(-1);
}

test("arguments keep their places, and absent ones stay absent", () => {
  const call: Message = { kind: "call", id: 1, channel: "a:b", args: ["x", undefined, { y: undefined, z: null }] };
  const arrived = cross(call) as Extract<Message, { kind: "call" }>;
  expect(arrived.args).toEqual(["x", undefined, { z: null }]);
  // `toEqual` takes a hole and an undefined entry for the same, so the hole is checked by itself.
  expect(1 in arrived.args).toBe(false);
  expect(cross({ kind: "answer", id: 1, value: undefined })).toStrictEqual({ kind: "answer", id: 1 });
});

test("byte arrays arrive as bytes, wherever they stand", () => {
  // The "ä" takes two bytes in UTF-8, so a text length counted in characters would cut the frame
  // in the wrong place. The byte arrays have lengths 3, 0 and 1 and are read back from 0 to 3, 3
  // to 3 and 3 to 4.
  const value = { name: "ä", files: [{ png: new Uint8Array([1, 2, 3]) }, new Uint8Array(), new Uint8Array([255])] };
  expect(cross({ kind: "push", channel: "a:b", value })).toEqual({ kind: "push", channel: "a:b", value });
  expect(value.files).toHaveLength(3);
});

test.each([
  ["a function", () => {}],
  ["a map", new Map()],
  ["a date", new Date()],
])("%s can't cross", (_, value) => {
  expect(() => encode({ kind: "push", channel: "a:b", value: { value } }, new LiveMemory())).toThrow("only plain data");
});

// Every path stands in an array of its own, because `test.each` spreads a row into arguments. With
// "kind", "0" the path is found, as a string owns its characters by index, and it is the write to
// the string that throws.
test.each([[["__proto__", "isAdmin"]], [["constructor", "prototype", "isAdmin"]], [["missing"]], [["kind", "0"]]])(
  "what a message carries can't be put at %j",
  (path) => {
    const text = new TextEncoder().encode(JSON.stringify({ message: { kind: "push" }, bytes: [{ path, length: 0 }] }));
    // The length is written by hand as four bytes, highest first. The text has to stay below 256
    // bytes, as the last of the four alone holds it.
    const frame = new Uint8Array([0, 0, 0, text.length, ...text]);
    expect(() => decode(frame, new LiveMemory())).toThrow(TypeError);
    expect({}).not.toHaveProperty("isAdmin");
  },
);

test("a live value is sent whole once, then as what changed, and still arrives whole", () => {
  const [from, to] = [new LiveMemory(), new LiveMemory()];
  // With 500 entries the list is longer than one step of 200, so it grows to 200, then to 400, and
  // the third frame brings the message with the rest.
  const board = Array.from({ length: 500 }, (_, i) => ({ id: `n_${i}`, name: "A" }));
  const push = (state: object): Message => ({ kind: "push", channel: "project:changed", value: asLive("game", state) });
  const first = cross(push({ board, cost: 1 }), from, to) as { value: { board: object[] } };

  const answer: Message = { kind: "answer", id: 4, value: { ok: true, state: asLive("game", { board, cost: 2 }) } };
  const [data = "", ...more] = encode(answer, from);
  expect(data.length).toBeLessThan(300);
  expect(more).toEqual([]);
  const second = decode(data, to) as unknown as { value: { ok: boolean; state: { board: object[] } } };
  expect(second.value).toEqual({ ok: true, state: { board, cost: 2 } });
  // Being equal isn't enough here: the page keeps the very same list, because the delta names
  // `cost` alone.
  expect(second.value.state.board).toBe(first.value.board);

  // A message that can't be sent must not count as sent.
  const two = [asLive("game", { cost: 3 }), asLive("game", { cost: 3 })];
  expect(() => encode({ kind: "push", channel: "x", value: two }, from)).toThrow("one live value");
  expect(() => encode({ kind: "push", channel: "x", value: [asLive("game", { cost: 3 }), () => {}] }, from)).toThrow();
  // The two failed calls threw before `encode` reached `memory.set`, so this change is still
  // worked out from the state with cost 2, which is what the other end has.
  expect(cross(push({ board, cost: 4 }), from, to)).toMatchObject({ value: { cost: 4, board } });
});
