import { expect, test } from "vitest";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { Rig, RigAnim } from "../../shared/design/records/rig.ts";
import { fitRig } from "../../shared/rig/bodies/fit.ts";
import { channelsAt } from "../../shared/rig/channels.ts";
import { apply, partCorners } from "../../shared/rig/limbs.ts";
import { composeRig, socketPoint } from "../../shared/rig/pose.ts";
import { scaleRig } from "../../shared/rig/views.ts";
import { grabAt, partAt, pivotOf, reachTo, removeKey, setKeyPose } from "./posing.ts";
import { canHangFrom, movePart, movePivot, reparent, restStates, scalePart } from "./rest-pose.ts";
import { neededMoveEdit, planSwitchLines } from "./rig-changes.ts";

const biped = fitRig("biped", 64);

/** The corners of a rig's pictures at rest, which is all that anyone sees of it. */
function pictures(rig: Rig): number[] {
  return restStates(rig).flatMap(({ m, index }) =>
    partCorners(rig, rig.parts[index] as Rig["parts"][0]).flatMap(([x, y]) => apply(m, x, y)),
  );
}

/** How far the pictures of one rig are from those of another at most, in px. */
function distance(one: Rig, other: Rig): number {
  const places = pictures(other);
  return Math.max(...pictures(one).map((place, i) => Math.abs(place - (places[i] ?? Number.NaN))));
}

const part = (name: string, more: object) => ({
  name,
  at: { x: 0, y: 0 },
  pivot: { x: 0.5, y: 0.5 },
  height: 20,
  ...more,
});
const cloak = Rig.parse({
  parts: [
    part("torso", { at: { x: 0, y: -40 } }),
    part("cloak", { at: { x: 0, y: -30 }, turn: 20 }),
    part("leg", { parent: "cloak", at: { x: 5, y: 10 }, pin: true }),
    part("arm", { parent: "cloak", at: { x: 5, y: 0 }, turn: 10 }),
  ],
});

test("a part stays where it is when its pivot moves, and when it hangs from something else", () => {
  expect(distance(movePivot(cloak, "cloak", 4, 3), cloak)).toBeLessThan(0.05);
  for (const name of ["leg", "arm"]) {
    for (const to of ["torso", ""]) expect(distance(reparent(cloak, name, to), cloak)).toBeLessThan(0.05);
  }
  expect(reparent(cloak, "leg", "").parts[2]).not.toHaveProperty("pin");
  expect([canHangFrom(cloak, "cloak", "leg"), canHangFrom(cloak, "leg", "torso")]).toEqual([false, true]);
});

test("a hand goes on holding where it did when its arm turns about another point or grows", () => {
  const handIn = (rig: Rig) => socketPoint(rig, restStates(rig), "hand") ?? [];
  const [x = 0, y = 0] = handIn(biped);
  expect(handIn(movePivot(biped, "arm_front", 2, 3))).toEqual([expect.closeTo(x, 1), expect.closeTo(y, 1)]);
  const [, shoulder = 0] = pivotOf(restStates(biped), "arm_front") ?? [];
  expect(handIn(scalePart(biped, "arm_front", 1.5))[1]).toBeCloseTo(shoulder + 1.5 * (y - shoulder), 1);
});

test("a part goes the way it is dragged, whatever it hangs from, and grows with what hangs from it", () => {
  const [x, y] = pivotOf(restStates(movePart(cloak, "arm", 10, 0)), "arm") ?? [];
  const [fromX = 0, fromY = 0] = pivotOf(restStates(cloak), "arm") ?? [];
  expect([x, y]).toEqual([expect.closeTo(fromX + 10, 1), expect.closeTo(fromY, 1)]);
  const { parts } = scalePart(cloak, "cloak", 1.04);
  expect([parts[1]?.height, parts[2]?.at]).toEqual([20.8, { x: 5.2, y: 10.4 }]);
});

test("times that are nearly the same are one key", () => {
  const move = RigAnim.parse({ name: "wave", keys: [{ t: 0.4, poses: [{ part: "arm", r: 5, x: 1 }] }] });
  const timesOf = ({ keys }: RigAnim) => keys.map(({ t }) => t);
  expect(setKeyPose(move, 0.403, "arm", { r: 9 }).keys).toMatchObject([{ t: 0.4, poses: [{ r: 9, x: 1 }] }]);
  expect(timesOf(setKeyPose(move, 0.406, "arm", { r: 9 }))).toEqual([0.4, 0.406]);
  expect(timesOf(setKeyPose(move, 1.3, "leg", { r: 9 }))).toEqual([0.4, 1]);
  expect(timesOf(removeKey(move, 0.397))).toEqual([]);
});

test("a hand on a leg turns it, bends it or takes its foot along", () => {
  const states = composeRig(biped, channelsAt(biped, undefined, 0));
  const [x, y] = pivotOf(states, "leg_front") as [number, number];
  const kinds = [0.2, 0.65, 0.9].map((share) => grabAt(biped, states, "leg_front", x, y * (1 - share)).kind);
  expect(kinds).toEqual(["turn", "bend", "reach"]);
  expect(partAt(biped, states, x, y * 0.1)).toBe("leg_front");

  const [tx, ty] = [x + 8, y * 0.3];
  const reached = reachTo(biped, states, "leg_front", { r: 0, b: 0 }, tx, ty);
  const posed = setKeyPose(RigAnim.parse({ name: "step" }), 0, "leg_front", reached ?? {});
  const after = composeRig(biped, channelsAt(biped, posed, 0));
  expect(grabAt(biped, after, "leg_front", tx, ty - 0.5).kind).toBe("reach"); // the foot is there now
  expect(reached?.b).toBeGreaterThan(0); // as a knee bends
});

test("another body costs the moves that were changed by hand, and the parts that were added", () => {
  const waved = { ...biped, anims: [...biped.anims, RigAnim.parse({ name: "wave_back" })] };
  expect(planSwitchLines(biped, "solid", 90)).toEqual([]);
  expect(planSwitchLines(waved, "solid", 90)).toEqual(["its move wave back goes: Solid brings its own"]);
  expect(planSwitchLines(waved, "biped", 90)).toEqual([]);
  const caped = {
    ...biped,
    parts: [...biped.parts, ...Rig.parse({ parts: [part("cape", {}), part("tail", {})] }).parts],
  };
  expect(planSwitchLines(caped, "quadruped", 90)).toEqual(["its part cape goes: Quadruped has no place for it"]);

  // Fitted to drawn parts, each move has other numbers than the stock figure's.
  const box = { x0: 0.1, y0: 0.05, x1: 0.9, y1: 0.95 };
  const measures = new Map(["torso", "leg_front"].map((name) => [name, { aspect: 0.6, box }]));
  const torso = new Map([["torso", { x: -18, y: -88, w: 37, h: 52, score: 1 }]]);
  const drawn = fitRig("biped", 100, measures, undefined, undefined, torso);
  const image = { id: "img_1", width: 60, height: 100, box, createdAt: "" };
  for (const one of drawn.parts) if (measures.has(one.name)) one.image = image;
  const lost = (rig: Rig) => planSwitchLines(rig, "solid", 100).filter((line) => line.startsWith("its move"));
  expect(lost(drawn)).toEqual([]);
  const death = drawn.anims.find(({ name }) => name === "death") as RigAnim;
  const slower = drawn.anims.map((move) => (move === death ? setKeyPose(death, 0.35, "head", { r: 25 }) : move));
  expect(lost({ ...drawn, anims: slower })).toEqual(["its move death goes: Solid brings its own"]);
  expect(lost(scaleRig(fitRig("brute", 60), 1.7))).toEqual([]);
});

test.each([
  ["walk", true, { type: "rig.set" }],
  ["juggle", true, { type: "rig.anim", anim: { name: "juggle", keys: [] } }],
])("a move that the game needs: %s", (name, ok, edit) => {
  const object = { id: "n_1", rig: cloak } as BoardNode;
  expect(neededMoveEdit(object, name, 64)).toMatchObject({ ok, edit });
  expect(neededMoveEdit({ id: "n_1" } as BoardNode, name, 64)).toMatchObject({ ok: false });
});
