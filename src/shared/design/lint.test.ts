import { expect, test } from "vitest";
import { Design } from "./design.ts";
import { lintDesign } from "./lint.ts";

const design = (fields: object) => Design.parse({ version: 3, ...fields });
const mechanic = (name: string, ...keys: string[]) => ({
  id: `m_${name}`,
  name,
  numbers: keys.map((key) => ({ key, value: 1 })),
});

test("names what points nowhere", () => {
  const found = lintDesign(
    design({
      board: [{ id: "n_hero", key: "hero", name: "Hero" }],
      characters: [
        { id: "ch_1", key: "hero", name: "Hero", object: "n_hero", parent: "oakton" },
        { id: "ch_2", key: "bard", name: "Bard", object: "n_gone", parent: "hero" },
      ],
      lore: [
        { id: "lo_1", key: "oakton", name: "Oakton", parent: "oakton" },
        { id: "lo_2", key: "inn", name: "The Inn", parent: "bard" },
      ],
    }),
  );
  expect(found.map(({ where, message }) => [where, message])).toEqual([
    [
      { kind: "character", key: "bard", field: "object" },
      "Bard is played by an object that isn't in the Library any more.",
    ],
    [{ kind: "character", key: "bard", field: "parent" }, `Bard belongs to "hero", which isn't in the Story.`],
    [{ kind: "lore", key: "inn", field: "parent" }, `The Inn is part of "bard", which isn't in the Story.`],
  ]);
});

test("names every repeated number, then the mechanics that share a tuning key", () => {
  const found = lintDesign(
    design({
      mechanics: [
        ...[mechanic("Jump", "a", "b", "a", "a"), mechanic("Double Jump", "a"), mechanic("jump!")],
        ...[mechanic("体力"), mechanic("灯り")], // each has a key of its own
      ],
    }),
  );
  const twice = {
    severity: "error",
    where: { kind: "mechanic", id: "m_Jump", field: "numbers.a" },
    message: `the mechanic "Jump" has two numbers called "a"`,
    rule: "duplicate",
  };
  const shared = {
    severity: "warning",
    where: { kind: "mechanic", id: "m_jump!" },
    message: `mechanics "Jump" and "jump!" share the tuning key "jump"; rename one`,
    rule: "duplicate",
  };
  expect(found).toEqual([twice, twice, shared]);
});

test("a rule that fails leaves the others standing", () => {
  const broken = {
    ...design({ characters: [{ id: "ch_1", key: "bard", name: "Bard", object: "n_gone" }] }),
    lore: null,
  };
  const found = lintDesign({ ...broken, mechanics: [mechanic("Jump", "a", "a")] } as unknown as Design);
  expect(found.map((issue) => issue.rule)).toEqual(["ref", "internal", "duplicate"]);
  expect(found[1]).toEqual({
    severity: "warning",
    where: {},
    message: expect.stringMatching(/^a lint rule failed: ./),
    rule: "internal",
  });
});
