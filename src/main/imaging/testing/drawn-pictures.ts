import sharp from "sharp";
import type { Rgb } from "../../../shared/pictures/colours.ts";
import type { Point, Raster } from "../../../shared/pictures/raster.ts";
import { numbers } from "../../../shared/testing/random.ts";

/**
 * Pictures as an image model draws them, except that the true cut-out is known: each figure is drawn on nothing, and then
 * laid on a backdrop. Figures are SVG in a square of 1000 units.
 */
export type Drawn = { figure: Raster; picture: Raster };

export const MARKER = "#00FF00";
export const KEY: Rgb = [255, 0, 255];
export const WHITE: Rgb = [252, 252, 252];

/** Where the hero's front hand is, in units. */
export const HERO_HAND: Point = { x: 668, y: 560 };

function square({ x, y }: Point, side: number, colour: string): string {
  return `<rect x="${x - side / 2}" y="${y - side / 2}" width="${side}" height="${side}" fill="${colour}"/>`;
}

const INK = `stroke="#241a2e" stroke-width="9" stroke-linejoin="round" stroke-linecap="round"`;

function hero(shirt: string): string {
  return `
    <g ${INK}>
      <path d="M440 620 L420 880 L380 900 L380 930 L480 930 L500 700 L530 930 L640 930 L630 900 L580 880 L560 620 Z" fill="#3c5a8c"/>
      <path d="M425 400 Q330 460 345 590 L385 590 Q385 500 440 470 Z" fill="#f0c090"/>
      <path d="M420 380 L580 380 L575 640 L425 640 Z" fill="${shirt}"/>
      <path d="M560 400 Q690 440 690 560 L645 560 Q630 490 560 470 Z" fill="#f0c090"/>
      <circle cx="${HERO_HAND.x}" cy="${HERO_HAND.y}" r="40" fill="#f0c090"/>
      <circle cx="500" cy="250" r="135" fill="#f4c89c"/>
      <path d="M360 250 Q350 100 500 95 Q660 100 640 250 Q600 170 500 180 Q420 180 360 250 Z" fill="#6b4226"/>
      <ellipse cx="470" cy="260" rx="26" ry="34" fill="#ffffff" stroke-width="6"/>
      <ellipse cx="570" cy="260" rx="26" ry="34" fill="#ffffff" stroke-width="6"/>
      <path d="M480 330 Q520 355 565 330" fill="none" stroke-width="7"/>
    </g>
    <circle cx="480" cy="265" r="12" fill="#101018"/>
    <circle cx="580" cy="265" r="12" fill="#101018"/>`;
}

/** A hero whose scarf, sleeves and boots have a colour. */
export function scarved(colour: string): string {
  return `${hero("#c8a050")}<g ${INK} fill="${colour}">
    <path d="M410 375 Q500 420 590 375 L600 430 L640 610 L580 600 L570 440 Q490 465 400 430 Z"/>
    <path d="M420 820 L410 880 L380 900 L380 930 L480 930 L490 820 Z M532 820 L540 930 L640 930 L630 900 L590 880 L575 820 Z"/></g>`;
}

/** A witch in a robe and a hat. */
export function witch(robe: string): string {
  return `<g ${INK}>
      <path d="M400 470 Q500 420 600 470 L720 920 Q500 960 280 920 Z" fill="${robe}"/>
      <path d="M420 480 L290 640 L340 690 L450 590 Z M580 480 L710 640 L660 690 L550 590 Z" fill="${robe}"/>
      <circle cx="500" cy="370" r="95" fill="#e8c0a0"/>
      <path d="M300 320 Q500 260 700 320 Q500 370 300 320 Z M380 300 L540 50 L620 300 Z" fill="${robe}"/>
    </g>
    <circle cx="470" cy="375" r="10" fill="#101018"/><circle cx="535" cy="375" r="10" fill="#101018"/>`;
}

/** A witch whose robe has a gold band above its hem. */
export function bandedWitch(robe: string): string {
  return `${witch(robe)}<path d="M291 850 Q500 880 706 850 L713 885 Q500 918 285 885 Z" fill="#e0b030" ${INK}/>`;
}

/** A hero in flat shoes of his shirt's colour. */
export function shod(colour: string): string {
  return `${hero(colour)}<g ${INK} fill="${colour}"><ellipse cx="425" cy="915" rx="75" ry="22"/><ellipse cx="590" cy="915" rx="75" ry="22"/></g>`;
}

/** Someone in a blue robe with a hem of another colour. */
export function hemmed(hem: string): string {
  return `<g ${INK}><path d="M420 380 H580 L700 930 H300 Z" fill="#3050b0"/><path d="M312 870 H688 L700 930 H300 Z" fill="${hem}"/>
    <circle cx="500" cy="270" r="120" fill="#f0c090"/></g>`;
}

/** A car without an outline. */
export function car(colour: string): string {
  return `<path d="M100 600 Q110 530 300 520 L400 470 H620 L720 520 Q900 535 900 600 Z" fill="${colour}"/>`;
}

/** A pale ghost without an outline. */
export function ghost(eyes: string): string {
  return `<path d="M300 900 Q290 400 350 250 Q500 60 650 250 Q710 400 700 900 Q660 830 620 900 Q580 960 540 890 Q500 830 460 900 Q420 960 380 890 Q340 830 300 900 Z" fill="#f6f6fa"/>
    <ellipse cx="430" cy="340" rx="34" ry="50" fill="${eyes}"/><ellipse cx="570" cy="340" rx="34" ry="50" fill="${eyes}"/>`;
}

/** A pale ghost that fades out below. */
export function fadingGhost(colour: string): string {
  return `<linearGradient id="fade" x2="0" y2="1"><stop offset="0.5" stop-color="${colour}"/><stop offset="1" stop-color="${colour}" stop-opacity="0"/></linearGradient>
    <path d="M300 920 Q290 300 500 150 Q710 300 700 920 Z" fill="url(#fade)"/><circle cx="440" cy="380" r="34" fill="#202838"/><circle cx="560" cy="380" r="34" fill="#202838"/>`;
}

/** A sword of light with a guard of metal, without outlines. */
export function lightSword(light: string, metal: string): string {
  return `<filter id="glow" x="-200%" width="500%"><feGaussianBlur stdDeviation="28"/></filter>
    <rect x="465" y="80" width="70" height="640" rx="35" fill="${light}" filter="url(#glow)" opacity="0.9"/>
    <rect x="480" y="90" width="40" height="620" rx="20" fill="#fafcff"/><rect x="400" y="710" width="200" height="36" fill="${metal}"/><rect x="476" y="746" width="48" height="170" fill="#3a2c22"/>`;
}

/** A ball of fire, smoke or ice, from its middle to its faint end. */
export function puff(...colours: [middle: string, ring: string, end: string]): string {
  const stops = colours.map(
    (colour, i) => `<stop offset="${0.5 * i}" stop-color="${colour}" stop-opacity="${[1, 0.9, 0][i]}"/>`,
  );
  return `<radialGradient id="puff">${stops.join("")}</radialGradient><circle cx="500" cy="500" r="430" fill="url(#puff)"/>`;
}

/** A blob without an outline, its edge softened by so many units, as painted styles have it. */
export function slime(colour: string, softness: number): string {
  return `<filter id="soft" x="-20%" y="-20%" width="140%" height="140%"><feGaussianBlur stdDeviation="${softness}"/></filter>
    <path d="M180 860 Q160 420 500 360 Q840 420 820 860 Q500 930 180 860 Z" fill="${colour}" filter="url(#soft)"/>
    <ellipse cx="400" cy="600" rx="40" ry="60" fill="#ffffff"/><ellipse cx="600" cy="600" rx="40" ry="60" fill="#ffffff"/>
    <circle cx="410" cy="615" r="22" fill="#101018"/><circle cx="610" cy="615" r="22" fill="#101018"/>`;
}

type Fist = {
  x: number;
  size?: number;
  marker?: string;
  skin?: string;
  arms?: string;
  glove?: string;
  sleeve?: string;
};

/** A hero whose front hand is a fist as large as its marker, in front of his body or beside it. */
export function fisted(hand: Fist): string {
  const { x, size = 56, marker, skin = "#f0c090", arms = skin, glove = arms, sleeve = arms } = hand;
  const fist = { x, y: 600 };
  return `${hero("#c8453c").replaceAll("#f0c090", arms).replaceAll("#f4c89c", skin)}<g ${INK}>
    <path d="M560 400 Q${x + 40} 430 ${x + 24} 580 L${x - 24} 580 Q${x - 10} 480 560 470 Z" fill="${sleeve}"/>
    <rect x="${x - size / 2}" y="${600 - size / 2}" width="${size}" height="${size}" rx="18" fill="${glove}"/></g>${marker ? square(fist, 46, marker) : ""}`;
}

/** Where a hooded figure's front hand is, in units. */
export const HOODED_HAND: Point = { x: 655, y: 560 };

/** Someone in a cloak with its hood up, whose fists are hardly larger than a marker. The other one may be hidden. */
export function hooded(cloth: string, hands: string, marker?: string, otherHand = true): string {
  const { x, y } = HOODED_HAND;
  return `<g ${INK}><path d="M400 340 Q260 600 270 900 Q500 950 730 900 Q740 600 600 340 Z" fill="${cloth}"/>
    <path d="M385 350 Q370 90 500 80 Q630 90 615 350 Q500 400 385 350 Z" fill="${cloth}"/>
    <ellipse cx="510" cy="240" rx="66" ry="88" fill="#d8a67e"/><path d="M580 380 Q680 430 680 545 L632 545 Q625 480 560 450 Z" fill="${cloth}"/>
    ${otherHand ? `<circle cx="346" cy="598" r="28" fill="${hands}"/>` : ""}<circle cx="${x}" cy="${y}" r="28" fill="${hands}"/></g>
    ${marker ? square(HOODED_HAND, 46, marker) : ""}`;
}

const STRIPES = `<pattern id="stripes" width="40" height="56" patternUnits="userSpaceOnUse">
  <rect width="40" height="56" fill="#f6f2e8"/><rect width="40" height="28" fill="#202840"/></pattern>`;

const pick = numbers(7);
const LEAVES = Array.from({ length: 130 }, () => {
  const angle = pick(360) * (Math.PI / 180);
  const reach = 300 * Math.sqrt(pick(1000) / 1000);
  const [x, y] = [500 + reach * Math.cos(angle), 340 + 0.85 * reach * Math.sin(angle)];
  const green = ["#2f7a34", "#3f9440", "#276030", "#58a84a"][pick(4)];
  return `<ellipse cx="${x}" cy="${y}" rx="38" ry="20" transform="rotate(${pick(180)} ${x} ${y})" fill="${green}"/>`;
}).join("");

export const FIGURES = {
  hero: hero("#c8453c"),
  "hero with a marker": hero("#c8453c") + square(HERO_HAND, 42, MARKER),
  "striped shirt": `<defs>${STRIPES}</defs>${hero("url(#stripes)").replace(
    `<path d="M420 380 L580 380 L575 640 L425 640 Z" fill="url(#stripes)"/>`,
    `<path d="M420 380 L580 380 L575 640 L425 640 Z" fill="url(#stripes)" stroke="none"/>`,
  )}`,
  "purple wizard": `
    <g stroke="#2a0a2e" stroke-width="8" stroke-linejoin="round">
      <path d="M500 380 L700 920 L300 920 Z" fill="#800080"/>
      <path d="M440 470 L330 640 L380 670 L470 560 Z M560 470 L690 620 L640 660 L530 560 Z" fill="#9a1a9a"/>
      <circle cx="500" cy="330" r="85" fill="#e8b890"/>
      <path d="M440 370 Q500 620 560 370 Z" fill="#f4f4f4"/>
      <path d="M380 300 L530 60 L620 300 Z" fill="#700070"/>
    </g>
    <circle cx="475" cy="325" r="9" fill="#101018"/><circle cx="530" cy="325" r="9" fill="#101018"/>`,
  "pink flower": `
    <path d="M495 560 Q480 760 500 940 L520 940 Q505 760 515 560 Z" fill="#3c8c3c"/>
    <path d="M505 780 Q620 700 700 760 Q620 840 505 800 Z" fill="#4ca04a"/>
    ${[0, 60, 120, 180, 240, 300].map((turn) => `<ellipse cx="500" cy="250" rx="85" ry="140" fill="#ff69b4" transform="rotate(${turn} 500 390)"/>`).join("")}
    <circle cx="500" cy="390" r="70" fill="#ffd040"/>`,
  lamp: `
    <defs><radialGradient id="glow"><stop offset="0.2" stop-color="#fff" stop-opacity="0.95"/>
      <stop offset="0.5" stop-color="#fff" stop-opacity="0.4"/><stop offset="1" stop-color="#fff" stop-opacity="0"/></radialGradient></defs>
    <path d="M480 420 L520 420 L530 900 L600 940 L400 940 L470 900 Z" fill="#2c3038"/>
    <circle cx="500" cy="320" r="260" fill="url(#glow)"/>
    <path d="M440 250 L560 250 L545 400 L455 400 Z" fill="#fff4c0" stroke="#2c3038" stroke-width="12"/>
    <path d="M420 250 L500 190 L580 250 Z" fill="#2c3038"/>`,
  tree: `<path d="M470 940 Q485 700 470 520 L540 520 Q525 700 550 940 Z" fill="#6a4628"/>${LEAVES}`,
  "golden ring": `<circle cx="500" cy="500" r="300" fill="none" stroke="#c89040" stroke-width="60"/>`,
  witch: witch("#901490"),
  "hero with a purple scarf": scarved("#8a1c8a"),
  "pink slime": slime("#ff69b4", 2),
  "purple slime": slime("#a020a0", 2),
  "glass flask": `<g stroke="#3a4a5c" stroke-width="10" stroke-linejoin="round">
      <path d="M440 180 L560 180 L555 430 Q760 560 740 740 Q700 920 500 920 Q300 920 260 740 Q240 560 445 430 Z" fill="#dcecf2"/>
      <path d="M290 680 Q500 640 710 680 Q740 900 500 900 Q260 900 290 680 Z" fill="#d8489a" stroke="none"/>
      <rect x="425" y="110" width="150" height="90" rx="16" fill="#a87848"/></g>
    <path d="M330 640 Q360 540 430 500" fill="none" stroke="#ffffff" stroke-width="22" stroke-linecap="round"/>`,
  ghost: ghost("#2a2a3a"),
} as const;

export type FigureName = keyof typeof FIGURES;

type Limb = { x: number; y: number; turn: number; bend: number; length: number; colour: string };

/** An arm or a leg of two equal parts, hanging from a point, and how low it reaches. */
function limb({ x, y, turn, bend, length, colour }: Limb): { svg: string; bottom: number } {
  const [jointX, jointY] = [x + length * Math.sin(turn), y + length * Math.cos(turn)];
  const [endX, endY] = [jointX + length * Math.sin(turn - bend), jointY + length * Math.cos(turn - bend)];
  const line = `M${x} ${y} L${jointX} ${jointY} L${endX} ${endY}`;
  const svg = `<path d="${line}" stroke="${colour}" stroke-width="52" stroke-linejoin="round" stroke-linecap="round" fill="none"/>`;
  return { svg, bottom: endY + 26 };
}

/**
 * Someone walking in place, to the right, at a time of the stride from 0 to 1. The body keeps its place from side to side,
 * and one foot is always on the ground.
 */
export function walker(time: number): string {
  const swing = Math.sin(time * 2 * Math.PI);
  const leg = (turn: number, colour: string) =>
    limb({ x: 500, y: 600, turn: 0.5 * turn, bend: 0.25 - 0.25 * turn, length: 150, colour });
  const arm = (turn: number, colour: string) =>
    limb({ x: 500, y: 390, turn: 0.7 * turn, bend: -0.4, length: 100, colour }).svg;
  const [far, near] = [leg(-swing, "#28406a"), leg(swing, "#3c5a8c")];
  return `<g transform="translate(0 ${930 - Math.max(far.bottom, near.bottom)})">${far.svg}${arm(swing, "#c89068")}
    <rect x="440" y="330" width="120" height="290" rx="50" fill="#3a8a5a"/>
    <circle cx="510" cy="250" r="95" fill="#f4c89c"/><path d="M415 240 Q420 140 520 145 Q600 150 600 220 Z" fill="${CAP}"/>
    <ellipse cx="560" cy="255" rx="12" ry="20" fill="#ffffff"/><circle cx="565" cy="258" r="7" fill="#101018"/>
    ${near.svg}${arm(-swing, "#f0c090")}</g>`;
}

/** The colour of the walker's cap, by which its head is found again. */
export const CAP = "#d8a020";

type Film = {
  frames?: number;
  /** The frames that one stride takes. */
  stride?: number;
  /** How far the walker gets from its place meanwhile, in pixels. */
  drift?: number;
  backdrop?: Rgb;
  height?: number;
};

/** The walker as video models film it: standing first, then walking on the spot, on a plain ground. PNG files. */
export async function walkingFilm(film: Film = {}): Promise<Uint8Array[]> {
  const { frames = 72, stride = 29, drift = 0, backdrop = WHITE, height = 720 } = film;
  const [width, scale] = [Math.round((height * 16) / 9), (0.62 * height) / 790];
  return Promise.all(
    Array.from({ length: frames }, async (_, i) => {
      const left = width / 2 - 500 * scale + (drift * i) / frames;
      const place = `translate(${left} ${0.88 * height - 930 * scale}) scale(${scale})`;
      const svg = `<g transform="${place}">${walker(Math.max(0, i - 8) / stride)}</g>`;
      const { data } = laidOn(await render(svg, width, height, `0 0 ${width} ${height}`), backdrop);
      // A film's colours are coarser than its light, as a JPEG's are.
      const raw = { width, height, channels: 4 } as const;
      const frame = await sharp(data, { raw })
        .removeAlpha()
        .jpeg({ quality: 88, chromaSubsampling: "4:2:0" })
        .toBuffer();
      return new Uint8Array(await sharp(frame).png({ compressionLevel: 1 }).toBuffer());
    }),
  );
}

/** Figures side by side, as the frames of an animation are drawn. */
export function strip(figures: readonly string[]): string {
  const side = 1000 / figures.length;
  return figures
    .map((svg, i) => `<g transform="translate(${i * side} ${500 - side / 2}) scale(${side / 1000})">${svg}</g>`)
    .join("");
}

/** A floor that fills its picture to the edges. */
export const SEA = `<rect width="1000" height="1000" fill="#2a6ea8"/>
  ${Array.from({ length: 14 }, (_, i) => `<path d="M${(i * 271) % 900} ${40 + i * 68} q40 -24 80 0 t80 0" fill="none" stroke="#8cc4e8" stroke-width="9"/>`).join("")}`;

const stones = numbers(11);

/** Ground as it is drawn for a game: a texture, lighter at the left, and a strip of grass that lies on it. */
export const GROUND = `<defs><linearGradient id="light"><stop offset="0" stop-color="#fff" stop-opacity="0.16"/>
    <stop offset="1" stop-color="#000" stop-opacity="0.16"/></linearGradient></defs>
  <rect x="40" y="300" width="400" height="400" fill="#8a6242"/>
  <svg x="40" y="300" width="400" height="400">${Array.from({ length: 70 }, () => {
    const [x, y, size] = [stones(400), stones(400), 8 + stones(20)];
    const colour = ["#6e4a30", "#a47a54", "#7a5438", "#5c3c28"][stones(4)];
    return `<ellipse cx="${x}" cy="${y}" rx="${size}" ry="${0.7 * size}" fill="${colour}"/>`;
  }).join("")}</svg>
  <rect x="40" y="300" width="400" height="400" fill="url(#light)"/>
  <path d="M500 440 L960 440 L960 520 ${Array.from({ length: 23 }, (_, i) => `L${950 - 20 * i} ${530 + stones(40)} L${940 - 20 * i} 515`).join(" ")} Z" fill="#4c9a3c"/>
  <rect x="500" y="440" width="460" height="24" fill="#7cc45a"/>`;

export async function drawn(svg: string, size = 1024, backdrop: Rgb = KEY): Promise<Drawn> {
  const figure = await render(svg, size, size);
  return { figure, picture: laidOn(figure, backdrop) };
}

export async function render(svg: string, width: number, height: number, view = "0 0 1000 1000"): Promise<Raster> {
  const text = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${view}" width="${width}" height="${height}">${svg}</svg>`;
  const { data, info } = await sharp(Buffer.from(text))
    .ensureAlpha()
    .blur(0.7)
    .raw()
    .toBuffer({ resolveWithObject: true });
  return { width: info.width, height: info.height, data: new Uint8Array(data) };
}

/** From 0 to 200, for the colours of as many pixels as were asked for so far. */
let unevenness = new Uint8Array();

/** A figure laid on a backdrop, with the slight unevenness that drawn pictures have. */
export function laidOn({ width, height, data }: Raster, backdrop: Rgb, noise = 3): Raster {
  const out = new Uint8Array(data.length);
  if (unevenness.length < data.length) {
    const pick = numbers(3);
    unevenness = new Uint8Array(data.length).map((_, at) => (at % 4 === 3 ? 0 : pick(201)));
  }
  const uneven = unevenness;
  for (let i = 0; i < data.length; i += 4) {
    const alpha = data[i + 3]! / 255;
    for (let c = 0; c < 3; c++) {
      const value = data[i + c]! * alpha + backdrop[c]! * (1 - alpha) + (uneven[i + c]! / 100 - 1) * noise;
      out[i + c] = value > 0 ? Math.min(255, value + 0.5) : 0; // a byte takes the whole number below
    }
    out[i + 3] = 255;
  }
  return { width, height, data: out };
}
