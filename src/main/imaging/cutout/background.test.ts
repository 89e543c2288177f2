import { mkdir, writeFile } from "node:fs/promises";
import { afterAll, describe, expect, test } from "vitest";
import { alpha, crop, filledRaster, type Raster, SOLID } from "../../../shared/pictures/raster.ts";
import { drawnFigures } from "../clips/first-frame.ts";
import { decodePng, encodePng } from "../files.ts";
import { takeMarkerOut, withoutMarker } from "../hands/marker.ts";
import { prepareFigure, preparePieces } from "../prepare.ts";
import { boardSheet, layOver, resize } from "../resize.ts";
import { lastFrame } from "../sheets/frame-pictures.ts";
import { processStrips } from "../sheets/strips.ts";
import { cutTile } from "../sheets/tiles.ts";
import {
  bandedWitch,
  car,
  drawn,
  FIGURES,
  type FigureName,
  fadingGhost,
  fisted,
  ghost,
  hemmed,
  KEY,
  lightSword,
  MARKER,
  puff,
  SEA,
  scarved,
  shod,
  slime,
  strip,
  WHITE,
  witch,
} from "../testing/drawn-pictures.ts";
import { type Painted, painted } from "../testing/painted-pictures.ts";
import { fromRects, toRows } from "../testing/small-pictures.ts";
import { overKey, ownColours, removeBackground, removeKey } from "./background.ts";
import { figuresIn } from "./checks.ts";

type Faults = { lost: number; recoloured: number; keyed: number; left: number };

/** How much of a figure a cut-out lost or recoloured, how much has the key's colour, how much backdrop stayed; in percent. */
function faults(figure: Raster, cutOut: Raster): Faults {
  const cast = ({ data }: Raster, at: number) => Math.min(data[at]!, data[at + 2]!) - data[at + 1]!;
  const apartIn = (at: number) => Math.abs(figure.data[at]! - cutOut.data[at]!);
  const apart = (at: number) => Math.max(apartIn(at), apartIn(at + 1), apartIn(at + 2));
  let [total, lost, recoloured, keyed, left] = [0, 0, 0, 0, 0];
  for (let at = 0; at < figure.data.length; at += 4) {
    const [before, after] = [figure.data[at + 3]!, cutOut.data[at + 3]!];
    if (before >= SOLID) total++;
    if (before >= SOLID && after < SOLID) lost++;
    if (before === 255 && after >= SOLID && apart(at) > 40) recoloured++;
    if (before < 8 && after >= SOLID) left++;
    if (after >= 16 && cast(cutOut, at) - Math.max(0, cast(figure, at)) > 40) keyed++;
  }
  const share = (count: number) => (100 * count) / total;
  return { lost: share(lost), recoloured: share(recoloured), keyed: share(keyed), left: share(left) };
}

/** Without the ink around it. */
const flat = (svg: string) => svg.replaceAll("#241a2e", "none");

describe("figures drawn on the key", () => {
  const sheet: Raster[] = [];
  const SHOWN = 512;

  /** For people to look at: every cut-out on a light and on a dark ground. */
  afterAll(async () => {
    if (sheet.length === 0) return;
    await mkdir("test/.artifacts", { recursive: true });
    await writeFile("test/.artifacts/cut-outs.png", await encodePng(boardSheet(sheet, SHOWN)));
  });

  function show(cutOut: Raster): void {
    const { width, height } = cutOut;
    const scale = Math.min(1, SHOWN / Math.max(width, height));
    const shown = scale === 1 ? cutOut : resize(cutOut, Math.round(width * scale), Math.round(height * scale));
    for (const colour of [
      [232, 236, 228],
      [30, 32, 40],
    ] as const) {
      const ground = filledRaster(shown.width, shown.height, colour);
      layOver(ground, shown, 0, 0);
      sheet.push(ground);
    }
  }

  test.each(Object.keys(FIGURES) as FigureName[])("%s: whole, and without a trace of the key", async (name) => {
    const { figure, picture } = await drawn(FIGURES[name], 768);
    const cutOut = removeBackground(picture, { marker: name.includes("marker") ? MARKER : undefined }) as Raster;
    show(cutOut);
    const { lost, recoloured, keyed, left } = faults(figure, cutOut);
    expect(lost).toBeLessThan(1);
    expect(recoloured).toBeLessThan(1);
    expect(keyed).toBeLessThan(0.05);
    expect(left).toBeLessThan(0.05);

    // The pieces of a sheet are cut out, laid on the key again, and cut out once more with the object's other pictures.
    const again = removeBackground(overKey(cutOut), { marker: MARKER }) as Raster;
    expect(faults(cutOut, again).lost).toBeLessThan(0.2);
  });

  test.each([
    ["pink", "#ff69b4", 1024, 2],
    ["pink", "#ff69b4", 1024, 3],
    ["pale pink", "#f8a8c8", 1024, 3],
    ["peach", "#f0c090", 1024, 3],
    ["purple", "#a020a0", 2048, 3],
    ["pink", "#ff69b4", 1024, 6],
    ["green", "#40b050", 1024, 6],
    ["blue", "#3060d0", 1024, 6],
    ["orange", "#e08030", 1024, 6],
    ["black", "#20242c", 1024, 6],
  ])("a %s slime (%s) keeps its soft edge in a picture of %i px, %i px wide", async (_, colour, size, softness) => {
    const { figure, picture } = await drawn(slime(colour, (1000 * softness) / size), size);
    const cutOut = removeBackground(picture) as Raster;
    show(cutOut);
    const { lost, recoloured, keyed } = faults(figure, cutOut);
    expect(Math.max(lost, recoloured, keyed)).toBeLessThan(0.2);
  });

  test.each([
    ["wizards in purple", FIGURES["purple wizard"], 3],
    ["smaller ones", FIGURES["purple wizard"], 4],
    ["witches with purple outlines", witch("#d050c0").replaceAll("#241a2e", "#2a0a2e"), 4],
    ["heroes with purple outlines", FIGURES.hero.replaceAll("#241a2e", "#3a0a3e"), 4],
  ])("%s keep their thin outlines where several share a picture", async (_, svg, count) => {
    const { figure, picture } = await drawn(strip(Array(count).fill(svg)), 1024);
    const cutOut = removeBackground(picture) as Raster;
    show(crop(cutOut, { x: 0, y: 320, w: 342, h: 360 }));
    const { lost, keyed, left } = faults(figure, cutOut);
    expect(lost).toBeLessThan(0.5);
    expect(Math.max(keyed, left)).toBeLessThan(0.1);
  });

  const wall = `<path fill-rule="evenodd" d="M200 200H800V900H200Z M400 400H470V470Z M660 300L750 400L660 490Z" fill="#808890"/>`;
  test.each([
    ["edges in a shadowed gap are", wall, `<rect x="220" y="220" width="560" height="660" opacity="0.35"/>`],
    ["smoke is, out to its faint end,", puff("#505058", "#606068", "#707078"), ""],
  ])("%s as dense as drawn", async (_, svg, shadow) => {
    const [{ figure }, { picture }] = [await drawn(svg, 768), await drawn(shadow + svg, 768)];
    const cutOut = removeBackground(picture) as Raster;
    show(cutOut);
    const isOff = (value: number, at: number) => at % 4 === 3 && Math.abs(value - cutOut.data[at]!) > 30;
    expect(figure.data.filter(isOff).length).toBeLessThan(200);
  });

  test("a glow keeps its light also where many small lamps share a picture", async () => {
    const { figure, picture } = await drawn(strip(Array(12).fill(FIGURES.lamp)), 2048);
    const cutOut = removeBackground(picture) as Raster;
    show(crop(cutOut, { x: 0, y: 900, w: 340, h: 220 }));
    const { lost, recoloured, keyed } = faults(figure, cutOut);
    expect(Math.max(lost, recoloured, keyed)).toBeLessThan(1);
  });

  test.each([
    ["a dark post", "#2c3038"],
    ["a grey one, which is no green light", "#a0a4a8"],
  ])("a white glow stays white on a key that isn't quite the colour asked for, above %s", async (_, post) => {
    const { figure, picture } = await drawn(FIGURES.lamp.replace("#2c3038", post), 512, [222, 20, 218]);
    const cutOut = removeBackground(picture) as Raster;
    show(cutOut);
    const { lost, recoloured, keyed } = faults(figure, cutOut);
    expect(Math.max(lost, recoloured, keyed)).toBeLessThan(1);
  });

  test.each(["#ffd060", "#ff9030", "#80e0ff", "#80ff80"])(
    "a lamp's light (%s) keeps its colour and its strength",
    async (light) => {
      const { figure, picture } = await drawn(FIGURES.lamp.replaceAll('"#fff"', `"${light}"`), 512);
      const cutOut = removeBackground(picture) as Raster;
      show(cutOut);
      const { lost, recoloured, keyed } = faults(figure, cutOut);
      expect(lost).toBeLessThan(5);
      expect(recoloured).toBeLessThan(2);
      expect(keyed).toBeLessThan(0.2);
    },
  );

  test.each([
    ["a green sword of light with a steel guard", lightSword("#40ff40", "#8a8f98")],
    ["a red one", lightSword("#ff3020", "#8a8f98")],
    ["a fireball", puff("#fff8d0", "#ff9020", "#e02000")],
    ["dark smoke", puff("#505058", "#606068", "#707078")],
    ["a cloud of poison", puff("#b0ff60", "#60c030", "#40a020")],
    ["a blue ghost that fades out", fadingGhost("#70a0e0")],
    ["a lavender one", fadingGhost("#d0c8f0")],
  ])("%s is soft where it was drawn so, and keeps its colours", async (_, svg) => {
    const { figure, picture } = await drawn(svg, 768);
    const cutOut = removeBackground(picture) as Raster;
    show(cutOut);
    const { lost, recoloured, keyed, left } = faults(figure, cutOut);
    expect(lost).toBeLessThan(5); // how dense smoke is can't be told to the percent
    expect(Math.max(recoloured, keyed, left)).toBeLessThan(0.2);
  });

  test("a bottle of clear glass stays clear, around what is in it", async () => {
    const glass = `<path d="M430 120 H570 V400 L780 900 H220 L430 400 Z" fill="#d8eef4" fill-opacity="0.2"/>`;
    const { picture } = await drawn(`${glass}<path d="M340 600 H660 L750 870 H250 Z" fill="#50c060"/>`, 768);
    const cutOut = removeBackground(picture) as Raster;
    show(cutOut);
    const alphaAt = (x: number, y: number) => alpha(cutOut, Math.round(0.768 * x), Math.round(0.768 * y));
    expect(alphaAt(500, 300)).toBeLessThan(100);
    expect(alphaAt(500, 750)).toBe(255);
  });

  test("a witch stays whole when her concept sheet shows another purple", async () => {
    const concept = (await drawn(witch("#800080"), 512, [128, 128, 128])).picture;
    sheet.push(concept);
    for (const robe of ["#881288", "#901490", "#b030b0"]) {
      const { figure, picture } = await drawn(witch(robe), 512);
      const cutOut = removeBackground(picture, { own: ownColours(concept) }) as Raster;
      show(cutOut);
      const { lost, recoloured } = faults(figure, cutOut);
      expect(Math.max(lost, recoloured), robe).toBeLessThan(1);
    }
  });

  test.each([
    ["beside the body: the arm's", { x: 700 }, "f0c090"],
    ["in front of it: the arm's too", { x: 500 }, "f0c090"],
    ["in a sleeve: the other hand's", { x: 500, sleeve: "#e8e8e8" }, "f0c090"],
    ["in a black glove: the glove's", { x: 700, size: 72, glove: "#18161c" }, "18161c"],
    ["in a brown one: the glove's", { x: 500, size: 72, glove: "#7a4a28" }, "7a4a28"],
    ["an orc's in a sleeve: green", { x: 500, sleeve: "#e8e8e8", skin: "#58a048" }, "58a048", "#00FFFF"],
    ["an alien's: blue", { x: 500, sleeve: "#e8e8e8", skin: "#4a80d0" }, "4a80d0", "#FFFF00"],
    ["a very dark one: nearly black", { x: 500, sleeve: "#e8e8e8", skin: "#3a2418" }, "3a2418"],
    ["a very dark one beside the body: the arm's", { x: 700, skin: "#3a2418" }, "3a2418"],
    ["a ninja's in a black mask: the arm's", { x: 700, skin: "#26262e", arms: "#f0c090" }, "f0c090"],
    ["in a red glove under such a mask: the glove's", { x: 700, skin: "#26262e", arms: "#a03030" }, "a03030"],
    ["in a white glove below a very dark face: white", { x: 500, skin: "#3a2418", arms: "#f0f0f0" }, "f0f0f0"],
    ["in a blue one, as blue as the trousers: the glove's", { x: 500, skin: "#3a2418", arms: "#305a90" }, "305a90"],
  ])("the colour of a fist under its marker, %s", async (_, hand, hex, marker = MARKER) => {
    for (const size of [1024, 512]) {
      const { picture } = await drawn(fisted({ ...hand, marker }), size);
      const { raster } = takeMarkerOut(removeBackground(picture, { marker }) as Raster, marker);
      if (size === 1024) show(raster);
      const at = (Math.round(0.6 * size) * size + Math.round((hand.x * size) / 1000)) * 4;
      const off = [...Buffer.from(hex, "hex")].map((channel, c) => Math.abs(channel - raster.data[at + c]!));
      expect(Math.max(...off), `${size} px`).toBeLessThan(12); // a dark skin and the outline are but 22 apart
    }
  });

  test("a purple scarf stays in every picture that is made of several figures", async () => {
    const scarf = [0x8a, 0x1c, 0x8a];
    const shareOf = ({ data }: Raster) => {
      let [solid, purple] = [0, 0];
      for (let at = 0; at < data.length; at += 4) {
        const isKey = data[at] === 255 && data[at + 1] === 0 && data[at + 2] === 255;
        if (data[at + 3]! < SOLID || isKey) continue;
        solid++;
        if (scarf.every((channel, c) => Math.abs(channel - data[at + c]!) < 14)) purple++;
      }
      return purple / solid;
    };
    const hero = scarved("#8a1c8a");
    const base = (await drawn(hero, 256)).figure;
    const whole = 0.8 * shareOf(base);
    const three = (await drawn(strip([hero, hero, hero]), 1536)).picture;
    const six = (await drawn(strip(Array(6).fill(hero)), 1536)).picture;
    const views = await drawnFigures(await encodePng(three), { views: true });
    const pictures = {
      filmed: await decodePng(views?.[1] as Uint8Array),
      reference: withoutMarker(six, MARKER, 6),
      animation: processStrips([six], [6], base, { height: 200, anchor: "bottom" })?.sheet as Raster,
      "last frame": lastFrame(six, 6) as Raster,
    };
    for (const [name, picture] of Object.entries(pictures)) expect(shareOf(picture), name).toBeGreaterThan(whole);
    for (const view of views ?? []) show(await decodePng(view));
  });

  test("purple sleeves stay where several figures share a picture", async () => {
    const wizard = FIGURES["purple wizard"];
    const png = async (figures: string[]) => encodePng((await drawn(strip(figures), 1024)).picture);
    const spec = { height: 220, anchor: "bottom" } as const;
    const figure = await prepareFigure(await png([wizard, wizard, wizard]), { spec, views: true });
    const pieces = await preparePieces(await png([wizard, FIGURES.tree, FIGURES.hero]), { rows: [3] });
    for (const cutOut of [figure?.sprite.png, figure?.up?.png, pieces?.[0]?.png]) {
      const { data } = await decodePng(cutOut as Uint8Array);
      let [solid, sleeves] = [0, 0];
      for (let at = 0; at < data.length; at += 4) {
        if (data[at + 3]! < SOLID) continue;
        solid++;
        if (Math.abs(data[at]! - 154) < 12 && Math.abs(data[at + 1]! - 26) < 12) sleeves++;
      }
      expect(sleeves / solid).toBeGreaterThan(0.06);
    }
  });

  test("shadows under the feet go, whether their edge is soft or sharp", async () => {
    const shadow = `<ellipse cx="510" cy="925" rx="200" ry="30" opacity="0.4"`;
    const blur = `<filter id="soft"><feGaussianBlur stdDeviation="14"/></filter>`;
    const { figure } = await drawn(FIGURES.hero, 512);
    for (const svg of [`${shadow}/>`, `${blur}${shadow} filter="url(#soft)"/>`]) {
      const { picture } = await drawn(svg + FIGURES.hero, 512);
      expect(faults(figure, removeBackground(picture) as Raster)).toMatchObject({ left: expect.closeTo(0, 0) });
    }
    const wizard = FIGURES["purple wizard"];
    const dark = await drawn(`${shadow.replace("0.4", "0.6")}/>${wizard}`, 512); // as dark as his robe
    const cutOut = removeBackground(dark.picture) as Raster;
    show(cutOut);
    expect(faults((await drawn(wizard, 512)).figure, cutOut).left).toBeLessThan(1);

    const six = (svg: string) => drawn(strip(Array.from({ length: 6 }, () => svg)), 1024);
    const pale = shadow.replace("200", "220").replace("0.4", "0.25");
    const heroes = removeBackground((await six(`${pale}/>${FIGURES.hero}`)).picture) as Raster;
    show(heroes);
    expect(faults((await six(FIGURES.hero)).figure, heroes).left).toBeLessThan(0.5);
  });

  test.each([
    ["soft", 0.8, "60 8"],
    ["nearly black", 0.8, "6"],
    ["sharp", 0.65, "0.1"],
  ])("a %s shadow goes also from under thin legs, which part it", async (_, opacity, blur) => {
    const stool = `<path d="M400 430L330 930M600 430L670 930M500 440V900M300 430H700" fill="none" stroke="#5a4030" stroke-width="14"/>`;
    const shadow = `<filter id="soft" x="-50%" y="-300%" width="200%" height="700%"><feGaussianBlur stdDeviation="${blur}"/></filter>
      <ellipse cx="500" cy="920" rx="250" ry="28" opacity="${opacity}" filter="url(#soft)"/>`;
    const [{ figure }, { picture }] = [await drawn(stool, 768), await drawn(shadow + stool, 768)];
    const cutOut = removeBackground(picture) as Raster;
    show(cutOut);
    const { lost, recoloured, left } = faults(figure, cutOut);
    expect(Math.max(lost, recoloured, left)).toBeLessThan(1);
  });

  test.each([
    ["a witch without an outline", witch("#8a2a90"), 768],
    ["one in the key's own hue", witch("#901490"), 1300],
    ["boots, scarf and sleeves", scarved("#8a2a90"), 1300],
  ])("a light shadow goes from under what is purple and softly painted: %s", async (_, svg, size) => {
    const softened = `<filter id="soft"><feGaussianBlur stdDeviation="1.4"/></filter><g filter="url(#soft)">${flat(svg)}</g>`;
    const { figure } = await drawn(softened, size);
    const { picture } = await drawn(`<ellipse cx="500" cy="935" rx="230" ry="24" opacity="0.25"/>${softened}`, size);
    const cutOut = removeBackground(picture) as Raster;
    show(cutOut);
    const { lost, recoloured, left } = faults(figure, cutOut);
    expect(Math.max(lost, recoloured)).toBeLessThan(0.2);
    expect(left).toBeLessThan(1);
  });

  test("a key that isn't quite the colour asked for, or darker at its border, leaves nothing", async () => {
    const lamp = await drawn(FIGURES.lamp.replaceAll('"#fff"', '"#ffd060"'), 512, [246, 12, 232]);
    const besideItsFoot = (460 * 512 + 150) * 4 + 3;
    expect((removeBackground(lamp.picture) as Raster).data[besideItsFoot]).toBe(0);

    const { figure, picture } = await drawn(`<path d="M420 140 H580 L620 900 H380 Z" fill="#8a2be2"/>`, 512);
    for (let pixel = 0; pixel < 512 * 512; pixel++) {
      if (figure.data[pixel * 4 + 3]! > 0) continue;
      const away = Math.hypot((pixel % 512) / 512 - 0.5, Math.floor(pixel / 512) / 512 - 0.5);
      const light = 1 - 0.8 * Math.max(0, away - 0.3);
      for (let c = 0; c < 3; c++) picture.data[pixel * 4 + c]! *= light;
    }
    expect(faults(figure, removeBackground(picture) as Raster)).toMatchObject({ left: expect.closeTo(0, 0) });
  });

  test.each(["#b030c0", "#c000c0", "#800080", "#ff50d0"])("a ghost keeps its small eyes in %s", async (eyes) => {
    const { figure, picture } = await drawn(ghost(eyes), 768);
    const cutOut = removeBackground(picture) as Raster;
    show(cutOut);
    const { lost, recoloured } = faults(figure, cutOut);
    expect(Math.max(lost, recoloured)).toBeLessThan(0.2);
  });

  test.each([
    [
      "soft",
      `<radialGradient id="shade"><stop offset="0" stop-opacity="0.2"/><stop offset="1" stop-opacity="0.5"/></radialGradient>
      <rect x="390" y="390" width="90" height="90" fill="url(#shade)"/>`,
    ],
    ["light", `<rect x="220" y="220" width="560" height="660" opacity="0.15"/>`],
    ["even", `<rect x="220" y="220" width="560" height="660" opacity="0.3"/>`],
    ["dark", `<rect x="220" y="220" width="560" height="660" opacity="0.4"/>`],
  ])("the key seen through gaps goes, also in %s shadow", async (_, shade) => {
    const gaps = "M400 400H470V470H400Z M600 600H640V700H600Z M340 500L250 600L340 690Z M660 300L750 400L660 490Z";
    const wall = `<path fill-rule="evenodd" d="M200 200H800V900H200Z ${gaps}" fill="#808890"/>`;
    const { figure } = await drawn(wall, 768);
    const { picture } = await drawn(shade + wall, 768);
    const cutOut = removeBackground(picture) as Raster;
    show(cutOut);
    expect(faults(figure, cutOut).left).toBeLessThan(0.05);
  });

  const lit = `<linearGradient id="lit" y2="1"><stop stop-color="#a659a6"/><stop offset="0.45" stop-color="#800080"/><stop offset="1" stop-color="#460046"/></linearGradient>`;
  const disc = `<ellipse cx="500" cy="890" rx="340" ry="36" fill="#500050"/>`;

  test.each([
    [
      "a turtle's belly",
      `${disc}<circle cx="860" cy="800" r="62" fill="#8ab060"/><path d="M190 860Q230 600 500 590Q770 600 810 860Q500 900 190 860Z" fill="#5a8a40"/>`,
    ],
    ["a puddle with a head", `${disc}<path d="M400 890Q400 560 500 560Q600 560 600 890Z" fill="#60b0a0"/>`],
    ["a rug that is lit from one side", lit + disc.replace("#500050", "url(#lit)") + FIGURES.hero],
    ["a robe below a gold band", bandedWitch("#800080")],
    ["one without an outline", flat(bandedWitch("#800080"))],
    ["shoes", shod("#800080")],
    ["shoes without an outline", flat(shod("#800080"))],
    ["shoes in thin purple lines", shod("#800080").replaceAll("#241a2e", "#601060").replaceAll(`"9"`, `"3"`)],
    ["a hem", hemmed("#800080")],
    ["a hem that only the concept tells", flat(hemmed("#800080")), true],
    ["a hem on a robe of nearly its colour", flat(hemmed("#a000a0")).replace("#3050b0", "#800080")],
    [
      "cars below other things",
      `<g transform="translate(0 -240)">${strip([FIGURES.hero, FIGURES.tree])}</g>
      <g transform="translate(0 250)">${strip([car("#800080"), car("#901490")])}</g>`,
    ],
  ])("what is purple and lies low is no shadow: %s", async (_, svg, hasConcept = false) => {
    const { figure, picture } = await drawn(svg, 1024);
    const own = hasConcept ? ownColours((await drawn(svg, 512, [128, 128, 128])).picture) : null;
    const cutOut = removeBackground(picture, { own }) as Raster;
    show(cutOut);
    const { lost, recoloured } = faults(figure, cutOut);
    expect(Math.max(lost, recoloured)).toBeLessThan(0.2);
  });

  test("a small purple patch is kept when the figure's own colours are known", async () => {
    const gem = (colour: string) => `${FIGURES.hero}<circle cx="500" cy="480" r="22" fill="${colour}"/>`;
    const { figure, picture } = await drawn(gem("#b010b0"), 512);
    const own = ownColours((await drawn(gem("#b010b0"), 512, WHITE)).picture);
    const at = (Math.round(0.48 * 512) * 512 + 256) * 4;
    expect((removeBackground(picture, { own }) as Raster).data[at + 3]).toBe(figure.data[at + 3]);
  });
});

describe("figures painted as image models do", () => {
  const halo = `<filter id="halo" x="-50%" y="-50%" width="200%" height="200%"><feGaussianBlur stdDeviation="60"/></filter>
    <circle cx="500" cy="450" r="250" fill="#fff" fill-opacity="0.5" filter="url(#halo)"/>`;

  const PUDDLE = `<ellipse cx="500" cy="890" rx="360" ry="42" fill="#800080"/><path d="M400 890Q400 560 500 560Q600 560 600 890Z" fill="#60b0a0"/>`;

  test.each<[string, string, Painted]>([
    ["a wizard all in purple, above his shadow", FIGURES["purple wizard"], { shadow: 0.5 }],
    ["purple shoes", shod("#800080"), {}],
    ["a puddle with a head on dim magenta", PUDDLE, { key: [200, 20, 195] }],
    ["a hero on magenta that is dull and fades by a third", FIGURES.hero, { key: [236, 22, 226], fade: 0.3 }],
    ["one on chroma green", FIGURES.hero, { key: [0, 177, 64] }],
    ["one in his own light", FIGURES.hero, { glow: halo }],
    ["a golden ring on chroma blue", FIGURES["golden ring"], { key: [0, 71, 187] }],
  ])("%s", async (_, svg, options) => {
    const { figure, picture } = await painted(flat(svg), options);
    const { lost, recoloured, keyed, left } = faults(figure, removeBackground(picture) as Raster);
    expect(lost).toBeLessThan(1);
    expect(Math.max(recoloured, keyed, left)).toBeLessThan(0.5);
  });
});

describe("figures drawn on white", () => {
  const plain = FIGURES.hero.replaceAll("#241a2e", "none");
  const HEN = `<path d="M200 600Q200 350 420 400Q560 420 600 260Q700 100 790 300Q780 760 520 800Q240 820 200 600Z" fill="#f4f4f4"/>
    <path d="M205 620Q230 760 520 760Q740 740 786 380Q780 760 520 800Q240 820 205 620Z" fill="#c8ccd8"/>
    <path d="M780 220L870 260L785 290ZM470 790H500V930H470Z" fill="#f0a020"/><path d="M640 200Q680 60 760 220Z" fill="#d02020"/>`;

  test.each([
    ["a ghost", FIGURES.ghost],
    ["a striped shirt", FIGURES["striped shirt"]],
    ["a white face without an outline", plain.replace("#f4c89c", "#f0f0f0")],
    ["a white shirt and trousers", plain.replace(/#c8453c|#3c5a8c/g, "#f0eef0")],
    ["a white hen with a shaded belly", HEN],
  ])("%s: paint that is nearly white stays", async (_, svg) => {
    const { figure, picture } = await drawn(svg, 512, [255, 255, 255]);
    expect(faults(figure, removeBackground(picture) as Raster).lost).toBeLessThan(1);
  });

  test.each([
    ["a disc", `<circle cx="500" cy="480" r="360" fill="#eef4f8"/>`],
    ["a sheet of paper", `<rect x="100" y="40" width="800" height="920" fill="#f0f0f0"/>`],
    ["a small disc", `<circle cx="500" cy="500" r="250" fill="#eef4f8"/>`],
    ["a halo", `<circle cx="500" cy="250" r="200" fill="#f0f0f0"/>`],
    ["a pale shadow", `<ellipse cx="500" cy="930" rx="260" ry="36" fill="#f0f0f0"/>`],
    ["a long shadow", `<path d="M380 930L640 930L900 760L760 720L600 800Z" fill="#eee"/>`],
    ["a cloud", `<path d="M100 250Q140 120 300 130Q420 60 520 250Z" fill="#f0f4f8"/>`],
    ["a watermark", `<path d="M60 700L940 300" stroke="#eee" stroke-width="90" stroke-dasharray="70 40"/>`],
    [
      "uneven light",
      `<radialGradient id="v"><stop stop-color="#eee"/><stop offset="1" stop-color="#fff"/></radialGradient>
      <rect width="1000" height="1000" fill="url(#v)"/>`,
    ],
  ])("%s behind the figure goes", async (_, behind) => {
    const { figure } = await drawn(FIGURES.hero, 512);
    const { picture } = await drawn(behind + FIGURES.hero, 512, [255, 255, 255]);
    expect(faults(figure, removeBackground(picture) as Raster).left).toBeLessThan(1);
  });
});

test("what is cut out already stays as it is, also when it is trimmed to its edges", () => {
  const barrel = fromRects(20, 20, [2, 0, 16, 20, "R"], [0, 2, 20, 16, "R"], [5, 5, 10, 10, "K"]);
  expect(removeBackground(barrel)).toEqual(barrel);
});

test("a plain backdrop loses only what reaches the border, and a key shows through everywhere", () => {
  const frame = (ground: string) =>
    fromRects(24, 24, [0, 0, 24, 24, ground], [4, 4, 16, 16, "G"], [8, 8, 8, 8, ground]);
  expect(toRows(removeBackground(frame("W")) as Raster)[12]).toBe("....GGGGWWWWWWWWGGGG....");
  expect(toRows(removeBackground(frame("K")) as Raster)[12]).toBe("....GGGG........GGGG....");
  expect(toRows(removeKey(frame("B"), [0, 0, 255]))[12]).toBe("....GGGG........GGGG....");
});

test("a pocket of the key goes with the shade and the crumbs in it", () => {
  const hole: [number, number, number, number, string] = [12, 12, 20, 20, "K"];
  const crumb = (side: number) =>
    fromRects(99, 99, [0, 0, 99, 99, "K"], [8, 8, 80, 80, "G"], hole, [18, 18, 4, 8, "S"], [22, 20, side, side, "G"]);
  const row = (side: number) => toRows(removeBackground(crumb(side)) as Raster)[22]?.slice(12, 32);
  expect([row(4), row(5)]).toEqual([".".repeat(20), `${".".repeat(10)}GGGGG.....`]);
});

test("a figure may cover much of a key's border, but little of a plain one's", () => {
  const cutOff = (ground: string) => fromRects(40, 40, [0, 0, 40, 40, ground], [4, 10, 32, 30, "G"]);
  expect(removeBackground(cutOff("W"))).toBeNull();
  expect(toRows(removeBackground(cutOff("K")) as Raster).at(-1)).toBe(`....${"G".repeat(32)}....`);
});

test("a floor that fills its picture keeps its own colour, and loses the key around it", async () => {
  const { picture } = await drawn(SEA, 256, KEY);
  expect(cutTile(picture, { seamless: true })).toBe(picture);
  const onKey = fromRects(24, 24, [0, 0, 24, 24, "K"], [4, 4, 16, 16, "G"]);
  expect(toRows(cutTile(onKey, { seamless: true }))[12]).toBe("....GGGGGGGGGGGGGGGG....");
});

test("a tile that fills its picture stays, also in pink, and a wire loses the ground that it is drawn on", async () => {
  const cracks = `<path d="M100 100 L300 260 L280 480 M700 600 L820 900" fill="none" stroke="#6a5a40" stroke-width="8"/>`;
  const tile = (colour: string) => drawn(`<rect width="1000" height="1000" fill="${colour}"/>${cracks}`, 256);
  const sand = (await tile("#d8c08a")).picture;
  expect(cutTile(sand)).toBe(sand);
  const pink = (await drawn(`<rect width="1000" height="1000" fill="#e010e0"/>`, 256)).picture;
  expect(cutTile(pink, { seamless: true })).toBe(pink);
  for (const ground of [KEY, [255, 255, 255]] as const) {
    const wire = cutTile((await drawn(cracks, 256, ground)).picture);
    expect([wire.data[3], figuresIn(wire, 0.1)]).toEqual([0, 2]);
  }
});
