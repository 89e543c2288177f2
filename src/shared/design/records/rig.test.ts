/*
 * Pins down what parsing adds to, drops from and refuses in rig records. The expected values are
 * written out in full, so changing a default in a schema makes a test here fail.
 */
import { expect, test } from "vitest";
import { Rig, RigAnim, RigEvent, RigFollow, RigView } from "./rig.ts";
import { RigBend, RigPart } from "./rig-part.ts";

const MOTION = { lean: 0, leanSpeed: 288, follow: [], blend: 0.08 };
/**
 * Serves for the rig itself and for its `down` view, as both hold these four fields.
 */
const SIDE = { parts: [], anims: [], sockets: [], motion: MOTION };

test("what is left out of a rig gets its defaults, however deep", () => {
  expect(Rig.parse({ views: { down: {} } })).toEqual({ plan: "custom", ...SIDE, views: { down: SIDE } });
  // A motion given in part keeps its `lean` and still gets the other defaults.
  expect(RigView.parse({ motion: { lean: 5 } }).motion).toEqual({ ...MOTION, lean: 5 });
  expect(RigAnim.parse({ name: "Run Fast", keys: [{ t: 0 }] })).toEqual({
    name: "Run Fast",
    length: 1,
    loop: true,
    keys: [{ t: 0, ease: "smooth", poses: [] }],
    events: [],
  });
  expect(RigFollow.parse({ part: "tail" })).toEqual({
    part: "tail",
    amount: 12,
    speed: 288,
    lift: 0,
    stiffness: 60,
    damping: 9,
  });
  expect(RigBend.parse({})).toEqual({ at: 0.5, soft: 0.12 });
});

test("a part keeps what it names and is refused under a name that can't be a handle", () => {
  const part = { name: "leg", at: { x: 0, y: -10 }, pivot: { x: 0.5, y: 0 }, height: 10 };
  // The unknown `colour` is dropped without an error.
  expect(RigPart.parse({ ...part, colour: "red" })).toEqual({ ...part, description: "", z: 0 });
  // A capital, a leading digit, and 49 characters where 48 are allowed.
  for (const name of ["Leg", "2nd_leg", "l".repeat(49)])
    expect(RigPart.safeParse({ ...part, name }).error?.issues[0]?.message).toBe("lowercase snake_case, e.g. red_vial");
});

test("an event may name a sound or an object by its whole key, and anything else in 40 characters", () => {
  const accepted = (type: string, length: number) =>
    RigEvent.safeParse({ t: 0, type, name: "k".repeat(length) }).success;
  expect([accepted("sound", 80), accepted("spawn", 80), accepted("custom", 40)]).toEqual([true, true, true]);
  // Each is one character past its limit.
  expect([accepted("sound", 81), accepted("custom", 41)]).toEqual([false, false]);
});
