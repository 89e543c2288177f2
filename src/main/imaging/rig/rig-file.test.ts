/*
 * Checks the record that rigJson writes for a game against one small rig, which Rig.parse first
 * completes with its defaults. The parts differ in what they set, so the expectations show which
 * keys are written, which are left out and how numbers are rounded. The picture lookup is a stub
 * that builds a path from the facing and the part, and knows no picture for the knot.
 */
import { expect, test } from "vitest";
import { Rig } from "../../../shared/design/records/rig.ts";
import { rigJson } from "./rig-file.ts";

const rig = Rig.parse({
  plan: "custom",
  height: 60,
  parts: [
    { name: "body", at: { x: 1.0005, y: -1.0005 }, pivot: { x: 0.5, y: 1 }, height: 30, width: 20, turn: 0 },
    {
      name: "arm",
      parent: "body",
      at: { x: 0, y: -20 },
      pivot: { x: 0.5, y: 0 },
      height: 20,
      width: 8,
      bend: {},
      flip: true,
    },
    {
      name: "far_arm",
      parent: "body",
      at: { x: 2, y: -20 },
      pivot: { x: 0.5, y: 0 },
      height: 20,
      width: 8,
      of: "arm",
      pin: true,
    },
    { name: "knot", at: { x: 0, y: 0 }, pivot: { x: 0.5, y: 0.98 }, height: 5, width: 5, bend: {} },
  ],
  sockets: [{ name: "hand", part: "arm", x: 0, y: 19.98765 }],
  motion: {
    follow: [
      { part: "arm", channel: "r" },
      { part: "arm", channel: "skew" },
    ],
  },
  anims: [{ name: "idle", keys: [{ t: 0, poses: [{ part: "", r: 2 }] }], events: [{ t: 0.5, type: "step" }] }],
  views: { up: { parts: [{ name: "back", at: { x: 0, y: 0 }, pivot: { x: 0.5, y: 1 }, height: 30, width: 20 }] } },
});

test("a game gets what it poses a character by, and nothing that isn't set", () => {
  const file = rigJson(rig, 60, 2, (part, facing) => (part === "knot" ? null : `res://assets/${facing}_${part}.png`));
  expect(Object.keys(file)).toEqual([
    "version",
    "texel",
    "height",
    "plan",
    "parts",
    "sockets",
    "motion",
    "anims",
    "views",
  ]);
  const [body, arm, farArm, knot] = file.parts;
  // Halves round upwards: 1.0005 becomes 1.001, but -1.0005 becomes -1. The turn of 0 is left out,
  // while a z of 0 stays.
  expect(body).toEqual({
    name: "body",
    png: "res://assets/side_body.png",
    at: [1.001, -1],
    pivot: [0.5, 1],
    width: 20,
    height: 30,
    z: 0,
  });
  expect(arm).toMatchObject({ parent: "body", flip: true, bend: { tip: [0, 19.6], at: 0.5, soft: 0.12 } });
  const { points, uv, triangles } = arm!.bend!;
  // This fits a grid of 5 by 21 points: 105 points around 4 by 20 cells, with two triangles a
  // cell.
  expect([points.length, uv.length, triangles.length]).toEqual([105, 105, 160]);
  // The mesh spans the part around its pivot, from -4 to 4 and from 0 to 20. The flip shows in uv
  // alone: the left edge reads the picture's right one.
  expect([points[0], points[104], uv[0], uv[104]]).toEqual([
    [-4, 0],
    [4, 20],
    [1, 0],
    [0, 1],
  ]);
  expect(farArm).toMatchObject({ png: "res://assets/side_arm.png", pin: true });
  // A missing picture is written as null, not left out. The knot asks for a bend, yet gets no
  // mesh, as its pivot is already at 0.98 of its height.
  expect([knot!.png, "bend" in knot!]).toEqual([null, false]);
  expect(file.sockets).toEqual([{ name: "hand", part: "arm", x: 0, y: 19.988 }]);
  // A channel of "r" is left out, so a reader has to take a missing channel as "r".
  expect(file.motion.follow.map((follow) => follow.channel)).toEqual([undefined, "skew"]);
  expect(file.anims[0]).toEqual({
    name: "idle",
    length: 1,
    loop: true,
    keys: [{ t: 0, ease: "smooth", poses: [{ part: "", r: 2 }] }],
    events: [{ t: 0.5, type: "step" }],
  });
  expect(Object.keys(file.views!)).toEqual(["up"]);
  expect(file.views!.up!.parts[0]!.png).toBe("res://assets/up_back.png");
  expect("views" in rigJson({ ...rig, views: {} }, 60, 2, () => null)).toBe(false);
});
