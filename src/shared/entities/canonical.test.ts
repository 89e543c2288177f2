import { expect, test } from "vitest";
import { canonicalHash, canonicalJson, fnv1a, hashText } from "./canonical.ts";

test("canonical JSON is one text for equal values", () => {
  const cases: [unknown, string][] = [
    [{ b: 1, a: [true, null, -0], c: undefined }, '{"a":[true,null,0],"b":1}'],
    // By UTF-16 code units; JavaScript's own objects put 9 before 10, and code points would put the emoji last.
    [{ 9: 0, 10: 0, a: 0, Z: 0, "\uE000": 0, "😀": 0 }, '{"10":0,"9":0,"Z":0,"a":0,"😀":0,"\uE000":0}'],
    [[0.1, 1e21, 0.000001, 1e-7, Number.NaN, -Infinity], "[0.1,1e+21,0.000001,1e-7,null,null]"],
    ['"\\/\n\u0001\u2028é\ud800', '"\\"\\\\/\\n\\u0001\u2028é\\ud800"'],
    [[undefined, () => 1, 12n, new Date(0)], '[null,null,"12","1970-01-01T00:00:00.000Z"]'],
    [{ typed: new Float32Array([1, 2.5]), map: new Map([[1, 2]]) }, '{"map":{},"typed":[1,2.5]}'],
    [undefined, "null"],
  ];
  for (const [value, text] of cases) expect(canonicalJson(value)).toBe(text);
});

test("hashes are the ones that stored histories and the account hold", () => {
  expect(hashText("abc")).toBe("1a47e90b58756287");
  expect(hashText("")).toBe("811c9dc59e3779b9");
  expect(fnv1a("abc")).toBe(440920331);
  expect(canonicalHash({ b: 1, a: [true, null, -0], c: undefined })).toBe("9d5a102eaabb0a3a");
  expect(canonicalHash(null)).toBe("77074ba4f73b50b8");
  expect(hashText("\ud800")).toBe(hashText("\ufffd"));
});
