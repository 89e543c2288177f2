/*
 * Checks that whole entities can be put back or taken away with `entity.restore`, and that a set
 * of changes from the account is merged with `sync.apply`. Most tests start from one small parsed
 * design with three nodes and a lore entry. Where a key has to be taken in the meantime, the
 * design that one edit returns is fed to the next, so the order of remove, add and restore matters
 * there.
 */
import { expect, test } from "vitest";
import { Design } from "../design/design.ts";
import { proveOk, proveRefused } from "./testing/prove-edit.ts";

const node = (id: string, key = id) => ({ id, key, name: key });
const design = Design.parse({
  version: 3,
  board: [node("n_1"), node("n_2"), node("n_3")],
  lore: [{ id: "lo_a", key: "hills", name: "Hills" }],
});

const order = (changed: Design) => changed.board.map(({ id }) => id);

// Index 2 lands between n_2 and n_3. The handler passes 99 on as a whole number, but turns -1 and
// 1.5 into no index at all; all three end up last.
test.each([
  [2, ["n_1", "n_2", "n_4", "n_3"]],
  [99, ["n_1", "n_2", "n_3", "n_4"]],
  [-1, ["n_1", "n_2", "n_3", "n_4"]],
  [1.5, ["n_1", "n_2", "n_3", "n_4"]],
])("an entity is put back at the index %s if that is a place in the list, else last", (index, ids) => {
  const result = proveOk(design, { type: "entity.restore", kind: "node", id: "n_4", value: node("n_4"), index });
  expect(result.id).toBe("n_4");
  expect(order(result.design)).toEqual(ids);
});

test("null takes an entity away", () => {
  const removed = proveOk(design, { type: "entity.restore", kind: "node", id: "n_1", value: null, index: 1 });
  expect(order(removed.design)).toEqual(["n_2", "n_3"]);
});

test.each([
  [{ kind: "level", id: "l_1" }, 'unknown entity kind "level"'],
  [{ kind: "node", id: "" }, "entity.restore needs an id"],
  [{ kind: "title", id: "title", value: null }, "Title can't be removed"],
  [{ kind: "lore", id: "lo_a", value: { id: "lo_b" } }, "the world entry to restore has id lo_b, not lo_a"],
])("a restore is refused: %j", (fields, error) => {
  proveRefused(design, { type: "entity.restore", ...fields }, error);
});

test("what comes back finds its key taken: the newer one keeps it, and the user is told", () => {
  const removed = proveOk(design, { type: "entity.restore", kind: "node", id: "n_1", value: null }).design;
  const taken = proveOk(removed, { type: "node.add", node: { id: "n_new", name: "n_1" } }).design;
  // Both restores go in one batch to show that the clash over n_1 doesn't keep n_4 from coming
  // back.
  const undo = [node("n_1"), node("n_4")].map((value) => ({
    type: "entity.restore",
    kind: "node",
    id: value.id,
    value,
  }));
  const { design: back, warnings } = proveOk(taken, { type: "batch", edits: undo });
  expect(back.board.map(({ id, key }) => `${id} ${key}`)).toEqual([
    "n_2 n_2",
    "n_3 n_3",
    "n_new n_1",
    "n_1 n_1_2",
    "n_4 n_4",
  ]);
  expect(warnings).toEqual([expect.stringContaining('"n_1" has the key "n_1_2" now')]);
});

test("a mechanic that comes back leaves its numbers' key to the one that has it by now", () => {
  const speed = { id: "m_1", name: "Speed", description: "", numbers: [{ key: "run", value: 1 }] };
  // m_2 stores no key: "speed" follows from its name. Put back above it at index 0, m_1 would come
  // first and claim "speed", so m_1 is the one that gets "speed_2", and m_2 must come out exactly
  // as it was.
  const start = Design.parse({ version: 3, mechanics: [{ ...speed, id: "m_2" }] });
  const restore = { type: "entity.restore", kind: "mechanic", id: "m_1", value: speed, index: 0 };
  const { design: back, warnings } = proveOk(start, restore);
  expect(back.mechanics.map(({ id, key }) => [id, key])).toEqual([
    ["m_1", "speed_2"],
    ["m_2", undefined],
  ]);
  expect([back.mechanics[1], warnings]).toEqual([
    start.mechanics[0],
    [expect.stringContaining('"Speed" has the key "speed_2" now, since another mechanic has "speed"')],
  ]);
});

test("the account's changes arrive in one edit", () => {
  const entities = {
    "node:n_1": null,
    "node:n_3": { ...node("other"), name: "Changed there" },
    "node:n_4": node("n_4"),
    "order:node": ["n_gone", "n_4", "n_1", "n_3"],
    "title:title": null,
    "style:other": {},
  };
  const result = proveOk(design, { type: "sync.apply", entities });
  // The order names n_gone, which doesn't exist, and n_1, which the same edit removes; both are
  // passed over. n_2 isn't named and goes behind the rest.
  expect(order(result.design)).toEqual(["n_4", "n_3", "n_2"]);
  // The value sent for n_3 carries the id "other": the id in the entry's name wins.
  expect(result.design.board[1]).toMatchObject({ id: "n_3", name: "Changed there" });
  expect(result.design.title).toBe(design.title);
});

test("pieces that this version doesn't know change nothing, broken ones are refused", () => {
  const unknown = { nonsense: 1, ":x": 1, "level:l_1": {}, "order:title": ["x"], "order:node": 5 };
  const fields = { "field:version": 4, "field:schemaRev": 9, "field:board": [], "field:__proto__": { title: "Evil" } };
  expect(proveOk(design, { type: "sync.apply", entities: { ...unknown, ...fields } }).design).toEqual(design);

  for (const entities of [null, 5, "text"])
    proveRefused(design, { type: "sync.apply", entities }, "sync.apply needs its things");
  // The path in the message counts places on the board: n_2 stands at index 1.
  proveRefused(design, { type: "sync.apply", entities: { "node:n_2": {}, "node:n_3": {} } }, /board\.1\.name: /);
});
