import { expect, test } from "vitest";
import { Rig } from "../design/records/rig.ts";
import { apply, partCorners } from "./limbs.ts";
import { sampleRig } from "./pose.ts";
import { ROLE_CLIPS, roleClips, withRoleClips } from "./role-clips.ts";
import { rigProblems } from "./validate.ts";

const at = { x: 0, y: 0 };
const rigOf = (parts: object, anims: object[] = []) => {
  const list = Object.entries(parts).map(([name, fields]) => ({ name, at, pivot: at, height: 10, ...fields }));
  return Rig.parse({ parts: list, anims });
};
const clip = (rig: Rig, name: string, height = 64) => roleClips(rig, height, [name])[0];
const posed = (rig: Rig, name: string) =>
  new Set(clip(rig, name)?.keys.flatMap(({ poses }) => poses.map(({ part }) => part)));

test("a rig gets the moves that it lacks, valid ones, behind its own", () => {
  const rig = rigOf({ body: {}, leg_front: {}, leg_back: {}, arm: {}, head: {} }, [{ name: "walk", length: 2 }]);
  const full = withRoleClips(rig, 64);
  expect(full.anims.map(({ name }) => name)).toEqual(["walk", ...ROLE_CLIPS.filter((name) => !/walk|fly/.test(name))]);
  expect(full.anims[0]?.length).toBe(2);
  expect(Rig.parse(full)).toEqual(full);
  expect(rigProblems(full)).toEqual([]);
  const bare = rigOf({});
  expect(withRoleClips(bare, 64)).toBe(bare);
});

test("what a body has decides how it moves", () => {
  const [blob, bat] = [rigOf({ body: {} }), rigOf({ body: {}, wing_left: {}, wing_right: {} })];
  const fighter = rigOf({ leg: {}, arm: { z: 1 }, other_arm: {}, sword: { hidden: true } });
  expect([clip(blob, "fly"), clip(blob, "run")?.length, clip(blob, "walk")?.events]).toEqual([undefined, 0.744, []]);
  expect(posed(bat, "fly")).toEqual(new Set(["", "wing_left", "wing_right"]));
  expect(clip(blob, "attack")).not.toHaveProperty("layer");
  expect(posed(fighter, "attack")).toEqual(new Set(["sword", ""]));
  expect(clip(fighter, "attack")).toMatchObject({ layer: "over", length: 0.32 });
  expect(clip(fighter, "attack")?.keys.at(-1)).toEqual({
    t: 0.32,
    ease: "step",
    poses: [{ part: "sword", show: false }],
  });
  expect([clip(fighter, "walk")?.stride, clip(fighter, "walk", 128)?.stride]).toEqual([40, 80]);
});

test("whatever its shape, the dead lie on the ground", () => {
  const long = { pivot: { x: 0.5, y: 1 }, width: 90, height: 30 };
  for (const rig of [rigOf({ body: long }), rigOf({ body: {}, leg: { at: { x: 0, y: -20 }, height: 20, width: 5 } })]) {
    const dead = withRoleClips(rig, 40);
    const ends = sampleRig(dead, "death", 9)
      .filter(({ name }) => name === "body")
      .flatMap(({ m, index }) =>
        partCorners(dead, dead.parts[index] as Rig["parts"][number]).map(([x, y]) => apply(m, x, y)[1]),
      );
    expect(Math.max(...ends)).toBeCloseTo(0, 2);
  }
});
