/*
 * Checks how a body plan becomes a rig, both as the stock figure and laid over parts found in a
 * picture. Small helpers make measures and found rectangles, the latter in px from the feet with y
 * down, and the tests read back heights, widths, joints and grips. The placement cases that expect
 * a fit include the torso, because placements count only when the plan's main part is among them.
 * The later tests cover pictures carried from one plan to another, sizes taken from a shared sheet
 * and mirrored measures.
 */
import { describe, expect, test } from "vitest";
import { Rig } from "../../design/records/rig.ts";
import { partWidth } from "../limbs.ts";
import { fitRig, fitRigView, mirrorMeasure, sheetSizes, undrawnFor } from "./fit.ts";
import type { PartMeasure } from "./fit-measures.ts";
import type { Placement } from "./snap.ts";
import { untouched } from "./untouched.ts";

const whole = (aspect: number): PartMeasure => ({ aspect, box: { x0: 0, y0: 0, x1: 1, y1: 1 } });
const place = (x: number, y: number, w: number, h: number, more: Partial<Placement> = {}): Placement => ({
  ...{ x, y, w, h },
  score: 1,
  ...more,
});
const image = (id: string, width = 50, height = 100) => ({ id, width, height, createdAt: "2026-01-01T00:00:00Z" });
const partOf = (rig: Pick<Rig, "parts">, name: string) => rig.parts.find((part) => part.name === name);

/** A biped whose parts were found there. */
const fitted = (
  placements: [string, Placement][],
  measures: [string, PartMeasure][] = [],
  sizes: [string, number][] = [],
) => fitRig("biped", 100, new Map(measures), undefined, undefined, new Map(placements), new Map(sizes));

test("without art it is the plan's figure, and holds nothing", () => {
  const rig = fitRig("biped", 100);
  expect(rig.parts.map(({ name, height }) => [name, height])).toEqual([
    ["arm_back", 36],
    ["leg_back", 44],
    ["leg_front", 44],
    ["torso", 36],
    ["head", 30],
    ["arm_front", 36],
  ]);
  // Both keys have to be absent, not just undefined: they are written only for a part that is
  // stretched or turned.
  expect(rig.parts.some((part) => "width" in part || "turn" in part)).toBe(false);
  // The lean comes from the builder and overrides the default of 0 in motionOf.
  expect(rig).toMatchObject({ height: 100, motion: { lean: 4, leanSpeed: 288, blend: 0.08 } });
});

describe("parts lie where the art has them", () => {
  const torso = place(-10, -80, 25.2, 36);

  test("as long as the figure's main part was found", () => {
    // Only the head was found, so placementsUsed drops it too and the stock figure comes out.
    const lost = fitted([["head", place(0, -60, 40, 40)]]);
    expect(lost).toEqual(fitRig("biped", 100));
    const found = fitted([
      ["torso", torso],
      ["head", place(0, -105, 27, 30)],
      ["arm_front", place(50, 50, 9, 9)],
    ]);
    expect(partOf(found, "torso")?.at).toEqual({ x: 0, y: -80 + 0.9 * 36 });
    // This arm was found without a joint, so its 9 px box is ignored and it keeps the plan's
    // height.
    expect(partOf(found, "arm_front")?.height).toBe(36);
    const [head, body] = [partOf(found, "head"), partOf(found, "torso")];
    // The head's pivot is in the middle of its width; the art moved as a whole, by what the torso was off.
    expect((head?.at.x ?? 0) + (body?.at.x ?? 0)).toBeCloseTo(13.5 - (-10 + 12.6), 3);
    expect((head?.at.y ?? 0) + (body?.at.y ?? 0)).toBeCloseTo(-105 + 0.95 * 30, 3);
  });

  test("and as wide, when that isn't their picture's shape", () => {
    // The picture is square, so these widths are 1.5% and 1.6% off its shape. PICTURE_SLACK takes
    // in the first, which gets no width; the second is stretched to 36 * 1.016 = 36.576.
    const widths = [1.015, 1.016].map(
      (more) => partOf(fitted([["torso", place(0, -80, 36 * more, 36)]], [["torso", whole(1)]]), "torso")?.width,
    );
    expect(widths).toEqual([undefined, 36.576]);
  });

  test("and whose moves are known as the plan's, however little it differs", () => {
    for (const width of [25, 25.2, 25.5, 26]) {
      const rig = fitted([["torso", place(0, -80, width, 36)]]);
      const { isMove } = untouched(rig, 100);
      expect(rig.anims.filter((move) => !isMove(move)).map(({ name }) => [width, name])).toEqual([]);
    }
  });

  test("legs reach up into the body without getting thicker, the copied one too", () => {
    // The torso ends 10 px over the ground, so the legs have 16 to go.
    const rig = fitted([["torso", place(0, -60, 35, 50)]], [["leg_front", whole(0.25)]], [["leg_front", 12]]);
    const [near, far] = [partOf(rig, "leg_front"), partOf(rig, "leg_back")];
    // The overlap is 0.12 * 50 = 6 px on top of the gap of 10. An unplaced leg gets 16 / 0.97 =
    // 16.4948, while its width stays that of the 12 px leg, 12 * 0.25 = 3.
    expect([near?.height, near?.width]).toEqual([16.4948, 3]);
    expect(far && partWidth(rig, far)).toBe(3);
    const limb = place(0, -12, 4, 12, { joint: { x: 0, y: -12 }, turn: 70 });
    const grown = fitted(
      [
        ["torso", place(0, -60, 35, 50)],
        ["leg_front", limb],
      ],
      [["leg_front", whole(0.3)]],
    );
    // A turned leg grows along its own direction, so the missing 4 px are divided by the cosine of
    // the turn. That is about 0.34 at 70 degrees and is held at 0.5, which gives 8 px more instead
    // of nearly 12.
    expect(partOf(grown, "leg_front")).toMatchObject({ height: 12 + (16 - 12) / 0.5, width: 4, turn: 70 });
  });

  test("what is held hangs from the hand that the picture shows", () => {
    const front = (x: number) => {
      const placements = new Map([
        ["torso", place(-14, -80, 28.8, 36)],
        ["item", place(x, -50, 10, 25)],
      ]);
      // The item's measure has to be given: a held part with neither a measure nor a picture is
      // left out of the rig.
      return fitRigView("biped", "down", 100, new Map([["item", whole(0.4)]]), undefined, undefined, placements);
    };
    expect([front(-30), front(20)].map((rig) => partOf(rig, "item"))).toMatchObject([
      { parent: "arm_left", pin: true },
      { parent: "arm_right", pin: true },
    ]);
  });

  test("a staff is held where the hand is, and a bag at its top", () => {
    const gripOf = (item: Placement) => {
      const rig = fitted(
        [
          ["torso", place(-12, -88, 24, 38)],
          ["item", item],
        ],
        [["item", whole(1)]],
      );
      return partOf(rig, "item")?.pivot;
    };
    // 0.54 of 110 px down from the staff's top is about 50 px over the ground. The bag reaches up
    // only 46 px, so its grip stops at its top edge.
    expect(gripOf(place(14, -110, 8, 110))?.y).toBeCloseTo(0.54, 1);
    expect(gripOf(place(-10, -46, 20, 20))?.y).toBeCloseTo(0, 1);
  });

  test("a limb found on one side stands mirrored on the other", () => {
    const arm = place(20, -70, 8, 30, { joint: { x: 24, y: -70 }, turn: -30 });
    const placements = new Map([
      ["torso", place(-14.4, -80, 28.8, 36)],
      ["arm_right", arm],
    ]);
    const rig = fitRigView("biped", "down", 100, undefined, undefined, undefined, placements);
    const [right, left] = [partOf(rig, "arm_right"), partOf(rig, "arm_left")];
    expect([right?.turn, left?.turn]).toEqual([-30, 30]);
    expect(left?.at.x).toBeCloseTo(-(right?.at.x ?? 0), 3);
  });
});

test("another body and back again loses no picture", () => {
  const drawn = fitRig("biped", 100);
  for (const part of drawn.parts) if (part.of === undefined) part.image = image(part.name);
  const views = { down: fitRigView("biped", "down", 100) };
  const wolf = fitRig("quadruped", 100, undefined, Rig.parse({ ...drawn, views }));
  expect(wolf.views).toEqual(views);
  // The head isn't spare, since the quadruped has a part of that name and shows the picture there.
  expect(wolf.spare?.map(({ name }) => name)).toEqual(["leg_front", "torso", "arm_front"]);
  expect(undrawnFor("quadruped", wolf)).toEqual(["tail", "body", "leg_ff"]);
  const back = fitRig("biped", 100, undefined, wolf);
  expect(back.parts.map(({ image }) => image?.id)).toEqual(drawn.parts.map(({ image }) => image?.id));
  // With all pictures back on their parts the spare list is left out, not empty.
  expect([undrawnFor("biped", back), back.spare]).toEqual([[], undefined]);
  expect(undrawnFor("biped")).toEqual(["leg_front", "torso", "head", "arm_front"]);
});

test("what wasn't found takes the scale of its sheet", () => {
  const found = new Map([0.5, 0.6, 0.7, 0.8].map((scale, i) => [`part_${i}`, place(0, 0, 1, 100 * scale)]));
  const pixels = new Map([...found.keys(), "lost", "other"].map((name) => [name, 100]));
  const sheets = new Map([...found.keys(), "lost"].map((name) => [name, "a"]));
  // The scales found on sheet "a" are 0.5 to 0.8. With four of them the upper middle one, 0.7, is
  // taken, so 100 pixels become 70 px. Nothing was found on sheet "b", so "other" gets no size.
  expect(sheetSizes(found, pixels, sheets.set("other", "b"))).toEqual(new Map([["lost", 70]]));
});

test("a mirrored picture joins on its other side", () => {
  const [top, left, right] = [0.3, 0.1, 0.6].map((x) => ({ x, y: 0.5 }));
  const ends = { top, bottom: top, left, right } as NonNullable<PartMeasure["ends"]>;
  const mirrored = mirrorMeasure({ aspect: 2, box: { x0: 0.1, y0: 0, x1: 0.6, y1: 1 }, ends });
  expect(mirrored.box).toEqual({ x0: 0.4, y0: 0, x1: 0.9, y1: 1 });
  // Left and right swap as well as flip: the old right end at 0.6 becomes the left one at 0.4.
  expect([mirrored.ends?.top.x, mirrored.ends?.left.x, mirrored.ends?.right.x]).toEqual([0.7, 0.4, 0.9]);
});
