import { expect, test } from "vitest";
import { newId, slugKey, tuningKey } from "./keys.ts";
import { FileKey, Key } from "./records/primitives.ts";

const taken = (...keys: string[]) => new Set(keys);

test.each([
  ["Red Vial!", "key", taken(), "red_vial"],
  ["Red Vial!", "key", taken("red_vial"), "red_vial_2"],
  ["Red Vial!", "key", taken("red_vial", "red_vial_2"), "red_vial_3"],
  ["Crème brûlée", "key", taken(), "cre_me_bru_le_e"],
  ["7 Seas", "key", taken(), "k_7_seas"],
  ["7 Seas", "file", taken(), "7_seas"],
  ["?!", "key", taken(), "unnamed"],
  ["?!", "file", taken("asset"), "asset_2"],
  ["a".repeat(60), "key", taken(), "a".repeat(48)],
  ["a".repeat(60), "key", taken("a".repeat(48)), `${"a".repeat(46)}_2`],
  ["a".repeat(60), "file", taken(), "a".repeat(60)],
  [`${"a".repeat(47)} b`, "key", taken(), "a".repeat(47)],
  [`7${"a".repeat(60)}`, "key", taken(), `k_7${"a".repeat(45)}`],
] as const)("%s as a %s", (name, kind, others, key) => {
  expect(slugKey(name, others, kind)).toBe(key);
  expect((kind === "key" ? Key : FileKey).safeParse(key).success).toBe(true);
});

test("a mechanic's numbers go by its name", () => {
  expect([tuningKey("Jump!"), tuningKey("jump", taken("jump")), tuningKey("…")]).toEqual([
    "jump",
    "jump_2",
    "mechanic",
  ]);
});

test("an id has its prefix and six characters, whatever the chance", () => {
  const random = Math.random;
  try {
    for (const fraction of [0, 0.5, 0.123456789]) {
      Math.random = () => fraction;
      expect(newId("n_")).toMatch(/^n_[0-9a-z]{6}$/);
    }
  } finally {
    Math.random = random;
  }
});
