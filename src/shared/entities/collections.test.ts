import { expect, test } from "vitest";
import { Design } from "../design/design.ts";
import {
  type Collection,
  changedFields,
  collectionOf,
  collections,
  entityLabel,
  parseTargetKey,
} from "./collections.ts";

const design = Design.parse({
  version: 3,
  title: "Old",
  concept: ["a", "b", "c"].map((id) => ({ id, title: id.toUpperCase() })),
});

test("every field of a design that can change has a collection", () => {
  const fields = collections().map(({ field }) => field);
  expect(["version", "schemaRev", ...fields].sort()).toEqual(Object.keys(Design.shape).sort());
});

test("an entity is put in its place, at an index, or away", () => {
  const { put, ids, get } = collectionOf("section") as Collection;
  const cases: [id: string, index: number | undefined, ids: string[]][] = [
    ["b", undefined, ["a", "b", "c"]],
    ["d", undefined, ["a", "b", "c", "d"]],
    ["a", 1, ["b", "a", "c"]],
    ["a", 99, ["b", "c", "a"]],
    ["d", -1, ["d", "a", "b", "c"]],
  ];
  for (const [id, index, expected] of cases) {
    const changed = put(design, id, { id: "another", title: "New" }, index);
    expect(ids(changed)).toEqual(expected);
    expect(get(changed, id)).toEqual({ id, title: "New" });
  }
  expect(ids(put(put(design, "b", null, 0), "unknown", null))).toEqual(["a", "c"]);
});

test("the title can be replaced but not removed", () => {
  const { put, summarize } = collectionOf("title") as Collection;
  expect(put(put(design, "title", null), "other", "Other").title).toBe("Old");
  expect(put(design, "title", "New").title).toBe("New");
  expect(summarize("Old", "New")).toBe("Old → New");
  const long = summarize("x".repeat(100), "y".repeat(100));
  expect(long).toHaveLength(120);
  expect(long?.endsWith("y…")).toBe(true);
  expect(summarize("x".repeat(115), "🐺".repeat(9))).toBe(`${"x".repeat(115)} → …`); // half an emoji, strict servers refuse
});

test("a change is told in words", () => {
  const { summarize } = collectionOf("section") ?? {};
  expect(summarize?.(undefined, { id: "a" })).toBe("added");
  expect(summarize?.({ id: "a" }, null)).toBe("removed");
  expect(summarize?.({ id: "a" }, { id: "a" })).toBe("no visible change");
  expect(summarize?.({ b: [1], a: 1, same: { x: 1 } }, { b: [2], c: 1, same: { x: 1 } })).toBe("a, b, c");
  expect(changedFields({ b: 1, a: 1 }, null, ["b"])).toEqual(["a"]);

  expect(entityLabel({ kind: "node", id: "n_1" }, { name: "Door" })).toBe("Object · Door");
  expect(entityLabel({ kind: "node", id: "n_1" }, { name: "" })).toBe("Object · n_1");
  expect(entityLabel({ kind: "sound", id: "snd_1" }, { key: "jump" })).toBe("Sound · jump");
  expect(entityLabel({ kind: "style", id: "style" })).toBe("Style");
  expect(entityLabel({ kind: "level", id: "l_1" })).toBe("level:l_1");
});

test("a target key gives back its reference", () => {
  expect(parseTargetKey("node:n_1:2")).toEqual({ kind: "node", id: "n_1:2" });
  for (const key of ["node", ":n_1", "node:"]) expect(parseTargetKey(key)).toBeUndefined();
});
