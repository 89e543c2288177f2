/*
 * Checks the reduction, recolouring, doubling and posing of pixel art on pictures written as rows
 * of letters. One helper turns letters into a raster and another turns a raster back, so most
 * results compare as text. The pose tests build a small rig, prepare its art, sample it at time 0
 * and draw it on a blank target.
 */
import { describe, expect, test } from "vitest";
import { Rig } from "../../design/records/rig.ts";
import { coloursOf, type Rgb } from "../../pictures/colours.ts";
import { blank, type Raster } from "../../pictures/raster.ts";
import { sampleRig } from "../pose.ts";
import { inkDownsampleInto } from "./ink.ts";
import { despeckle, fewerShades, pixelParts, scale2x } from "./parts.ts";
import { drawPixelPose, scaledStates, snapPose } from "./pose.ts";

/**
 * Values must stay distinct, since `read` finds a letter by its colour.
 */
const COLOURS: Record<string, Rgb> = {
  S: [240, 200, 160],
  s: [236, 196, 158],
  K: [10, 10, 20],
  R: [200, 30, 30],
  G: [90, 160, 90],
};

/** A picture from its rows, a letter a pixel, each `times` as large. */
function drawn(rows: readonly string[], times = 1): Raster {
  const picture = blank((rows[0]?.length ?? 0) * times, rows.length * times);
  for (let y = 0; y < picture.height; y++) {
    for (let x = 0; x < picture.width; x++) {
      // A letter missing from the table, such as a dot, leaves the pixel as `blank` made it.
      const colour = COLOURS[rows[Math.floor(y / times)]?.[Math.floor(x / times)] ?? ""];
      if (colour) picture.data.set([...colour, 255], (y * picture.width + x) * 4);
    }
  }
  return picture;
}

function read({ width, height, data }: Raster): string[] {
  const letters = new Map(Object.entries(COLOURS).map(([letter, rgb]) => [`${rgb}`, letter]));
  return Array.from({ length: height }, (_, y) =>
    Array.from({ length: width }, (_, x) => {
      const at = (y * width + x) * 4;
      // An unlisted colour reads as a question mark, so a blended shade fails the comparison.
      return data[at + 3] === 0 ? "." : (letters.get(`${data.subarray(at, at + 3)}`) ?? "?");
    }).join(""),
  );
}

function reduced(source: Raster, width: number, height: number): string[] {
  const out = blank(width, height);
  inkDownsampleInto(source, out);
  return read(out);
}

describe("a drawing keeps its ink when it gets small", () => {
  const skin = Array.from({ length: 30 }, () => "S".repeat(30));
  const painted = (isInk: (x: number, y: number) => boolean) =>
    drawn(skin.map((row, y) => row.replace(/S/g, (_, x) => (isInk(x, y) ? "K" : "S"))));

  test("an eye that is a fifth of a cell stays one", () => {
    // A cell is 10 by 10 pixels here. The eye's 5 * 4 = 20 pixels just reach the 0.2 of a cell
    // that a mark needs.
    const eye = (x: number, y: number) => x >= 13 && x < 18 && y >= 12 && y < 16;
    expect(reduced(painted(eye), 3, 3)).toEqual(["SSS", "SKS", "SSS"]);
    // Its 12 pixels are too few for a mark. As plain ink, the share of 0.12 is rounded slightly
    // down in a Float32Array and so misses INK_CREST.
    const dot = (x: number, y: number) => x >= 13 && x < 16 && y >= 12 && y < 16;
    expect(reduced(painted(dot), 3, 3)).toEqual(["SSS", "SSS", "SSS"]);
  });

  // The line touches the picture's edge, so it is no mark. Its share of 0.2 is below INK_SURE and
  // counts because the cells beside it hold no ink.
  test("a thin line runs on through its cells, and gets no thicker", () => {
    expect(
      reduced(
        painted((x) => x === 14 || x === 15),
        3,
        3,
      ),
    ).toEqual(["SKS", "SKS", "SKS"]);
    // Four of the five columns lie in the middle cell, a share of 0.4; the fifth gives the right
    // cell 0.1, too little to thicken the line.
    const straddling = (x: number) => x >= 16 && x < 21;
    expect(reduced(painted(straddling), 3, 3)).toEqual(["SKS", "SKS", "SKS"]);
  });
});

test("rare shades join near ones, and specks what is around them", () => {
  // Of 50 pixels a colour needs two to stay, so `s` and `R` are both rare, but `R` is too far from
  // `S` to join it.
  const shades = drawn(["SSSSSSSSSS", "SSSSSSSSSS", "SSSSsSSSSS", "SSSSSSSSRS", "SSSSSSSSSS"]);
  fewerShades(shades);
  expect(read(shades)[2]).toBe("SSSSSSSSSS");
  expect(read(shades)[3]).toBe("SSSSSSSSRS");
  // The specks in the corner and the bottom row stay, because the border is not visited.
  const specks = drawn(["sSSS", "SsSS", "SSSS", "SSsS"]);
  despeckle(specks);
  expect(read(specks)).toEqual(["sSSS", "SSSS", "SSSS", "SSsS"]);
});

test("doubling rounds corners, the outer ones too", () => {
  // A lone pixel stays square: its sides are all clear, and a cut needs two that differ.
  expect(read(scale2x(drawn(["R"])))).toEqual(["RR", "RR"]);
  expect(read(scale2x(drawn(["R.", ".R"])))).toEqual(["RR..", "RRR.", ".RRR", "..RR"]);
});

const PART = { at: { x: 0, y: 0 }, pivot: { x: 0.5, y: 1 }, height: 20, width: 3 };
const SWORD = Array.from({ length: 20 }, () => "RKG");

function posed(pose: object, part: object = {}, at = { x: 30.5, y: 29.5 }) {
  const anims = [{ name: "idle", keys: [{ t: 0, poses: [{ part: "sword", ...pose }] }] }];
  const rig = Rig.parse({ parts: [{ ...PART, name: "sword", ...part }], anims, motion: { pivot: { x: 0, y: 0 } } });
  const parts = pixelParts(rig, new Map([["sword", drawn(SWORD, 4)]]), [COLOURS.R, COLOURS.K, COLOURS.G] as Rgb[]);
  const target = blank(61, 61);
  const states = sampleRig(rig, "idle", 0);
  const box = drawPixelPose(target, rig, states, parts, at);
  const [state, art] = [states[0], parts.get("sword")];
  // Snapped again from origin 0, because `drawPixelPose` returns just the box.
  const snapped = state && art && rig.parts[0] && snapPose(rig, rig.parts[0], art, state, 0, 0);
  return { target, box, snapped, states };
}

test("a part that hardly turns is copied, and one that turns keeps whole steps and its colours", () => {
  // Two degrees move the far corner 0.035 * 20.06 = 0.7 px, under one, so the turn drops to 0. The
  // feet round to (31, 30), which puts the left edge at 31 - 2 = 29 and the top at 30 - 20 = 10.
  const still = posed({ r: 2 });
  expect([still.snapped?.asDrawn, still.box]).toEqual([true, [29, 10, 32, 30]]);
  expect(read(still.target)[20]?.slice(28, 33)).toBe(".RKG.");
  expect(read(posed({}, { flip: true }).target)[20]?.slice(28, 33)).toBe(".GKR.");

  const turned = posed({ r: 40 });
  const [cos = 1, sin = 0] = turned.snapped?.m ?? [];
  // The angle times the distance from pivot to far corner is the travel in pixels: 14.002 snaps to
  // 14.
  expect((Math.atan2(sin, cos) * Math.hypot(1.5, 20)) % 1).toBeCloseTo(0, 6);
  expect(coloursOf(turned.target)).toHaveLength(3);
  expect(turned.box?.[2]).toBeGreaterThan(40);
});

test("a limb bends without holes or stray pixels", () => {
  const { target, box } = posed({ b: 80 }, { pivot: { x: 0.5, y: 0 }, width: 5, bend: { at: 0.5, soft: 0.1 } });
  const [x0 = 0, y0 = 0, x1 = 0, y1 = 0] = box ?? [];
  expect([x1 - x0 > 10, y1 - y0 < 17]).toEqual([true, true]);
  const rows = read(target);
  // Clear ends are trimmed first, so a dot that remains is a hole inside the limb.
  for (const row of rows.slice(y0, y0 + 8)) expect(row.slice(x0, x1).replace(/^\.+|\.+$/g, "")).not.toContain(".");
});

test("nothing to draw leaves the picture alone, and copies share their art", () => {
  expect(posed({ show: false })).toMatchObject({ box: null, target: blank(61, 61) });
  // A width that rounds to 0 counts as one pixel, which keeps the matrix invertible.
  expect(posed({ sx: 0 }).target.data.some(Boolean)).toBe(true); // as thin as can be, and still there
  const part = (name: string, more: object = {}) => ({ ...PART, name, ...more });
  const rig = Rig.parse({
    parts: [part("leg"), part("far", { of: "leg" }), part("dark", { of: "leg", tint: "#808080" })],
  });
  const parts = pixelParts(rig, new Map([["leg", drawn(SWORD, 4)]]), []);
  // Same source, size and tint give the same cache key; a tint makes a separate entry.
  expect(parts.get("far")).toBe(parts.get("leg"));
  // 200 * 128 / 255 rounds to 100, and 30 to 15.
  expect(parts.get("dark")?.art.data.slice(0, 3)).toEqual(new Uint8Array([100, 15, 15]));
  expect(scaledStates(posed({ x: 4 }).states, 2)[0]?.m[4]).toBe(8);
});
