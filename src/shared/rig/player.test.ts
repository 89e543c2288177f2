/*
 * Drives a player through a small two-part rig and checks event counts, clock times and part
 * angles. The player keeps its clock and fades between calls, so the steps within a test build on
 * one another and their order matters.
 */
import { expect, test } from "vitest";
import { Rig } from "../design/records/rig.ts";
import { RigPlayer } from "./player.ts";

const at = { x: 0, y: 0 };
/**
 * A single key holds the part at `r` degrees throughout, so a change in angle comes from blending.
 */
const key = (r: number, part = "arm") => [{ t: 0, poses: [{ part, r }] }];
const rigOf = (motion: object = {}) =>
  Rig.parse({
    parts: ["arm", "leg"].map((name) => ({ name, at, pivot: at, height: 10, width: 4 })),
    anims: [
      { name: "idle", events: [{ t: 0.01, type: "step" }] },
      { name: "walk", keys: key(40, "leg"), length: 0.9, stride: 40 },
      { name: "hurt", loop: false, length: 0.5, events: [0, 0.2, 0.5].map((t) => ({ t, type: "hit" })) },
      { name: "attack", keys: key(90), loop: false, length: 0.2, layer: "over" },
    ],
    motion: { pivot: at, ...motion },
  });

/**
 * Reads the angle in degrees from the matrix's first column; a part that is not found gives 0.
 */
const turnOf = (player: RigPlayer, name: string) => {
  const [a, b] = player.pose().find((state) => state.name === name)?.m ?? [1, 0];
  return (Math.atan2(b, a) * 180) / Math.PI;
};

test("events happen once each time they come round, and none at the very start", () => {
  const idle = new RigPlayer(rigOf());
  // The event at 0.01 comes round at 1.01, 2.01 and 3.01 as well. The steps add up to 3.55, which
  // leaves 0.55 of a one-second loop.
  const counts = [0.95, 0.1, 0, 2.5].map((seconds) => idle.step(seconds).length);
  expect([counts, idle.time]).toEqual([[1, 1, 0, 2], expect.closeTo(0.55, 9)]);
  const once = new RigPlayer(rigOf(), "hurt");
  // The event at 0 stays silent, the one at 0.5 fires as the clock stops there, and nothing
  // follows.
  expect([once.step(0.3).length, once.step(9).length, once.step(1).length]).toEqual([1, 1, 0]);
  expect([once.finished, once.time]).toEqual([true, 0.5]);
  once.play("hurt");
  expect([once.finished, once.time]).toEqual([false, 0]);
});

test("one animation blends into the next, and steps keep pace with the ground", () => {
  const player = new RigPlayer(rigOf({ blend: 0.08 }), "run");
  expect([player.name, player.anim?.name]).toEqual(["run", "walk"]);
  player.step(0.1, { vx: 80 });
  // 8 px of ground are a fifth of the 40 px stride, and a fifth of 0.9 s is 0.18.
  expect(player.time).toBeCloseTo(0.18, 9);
  player.step(0.1);
  // Without a speed, 0.1 s moves the clock by just 0.025.
  expect(player.time).toBeCloseTo(0.205, 9);
  player.play("walk");
  expect(player.time).toBeCloseTo(0.205, 9);
  player.play("idle");
  player.step(0.02);
  // A quarter of the 0.08 s blend has passed, so 30 of the leg's 40 degrees remain.
  expect(turnOf(player, "leg")).toBeCloseTo(30, 6);
  player.step(0.07);
  expect(turnOf(player, "leg")).toBeCloseTo(0, 6);
});

test("a strike fades in over what plays and out after it, and starts again where it was", () => {
  const player = new RigPlayer(rigOf({ blend: 0.1 }), "walk");
  player.play("attack");
  player.step(0.02);
  expect([turnOf(player, "arm"), turnOf(player, "leg")]).toEqual([expect.closeTo(45, 6), expect.closeTo(40, 6)]);
  player.step(0.18);
  player.step(0.04);
  const fading = turnOf(player, "arm");
  expect(fading).toBeLessThan(90);
  player.play("attack");
  // Restarting during the fade must not make the arm jump.
  expect(turnOf(player, "arm")).toBeCloseTo(fading, 6);
  player.stopOver();
  player.step(0.2);
  expect(player.over).toBeUndefined();
});

test("cloth trails the movement and comes to rest, and a squash eases back", () => {
  const player = new RigPlayer(rigOf({ follow: [{ part: "arm", amount: 16, speed: 288 }] }));
  const settle = (vx: number) => {
    for (let n = 0; n < 200; n++) player.step(0.05, { vx, facing: -1 });
    return turnOf(player, "arm");
  };
  // The lean stops at the amount of 16, though 400 exceeds the speed of 288.
  expect([settle(-400), settle(0)]).toEqual([expect.closeTo(-16, 3), expect.closeTo(0, 3)]);
  player.squash(1.2, 0.8, 0.2);
  player.step(0.1);
  const [a, , , d] = player.pose()[0]?.m ?? [0, 0, 0, 0];
  // Halfway through 0.2 s, half of each stretch is left. The arm is back at 0 degrees, so these
  // entries are pure scales.
  expect([a, d]).toEqual([expect.closeTo(1.1, 3), expect.closeTo(0.9, 3)]);
});
