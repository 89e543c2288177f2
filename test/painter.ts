/**
 * Paints what a prompt of the studio's asks for, in plain shapes: the figures, views or pieces that it counts, in the order and
 * the proportions it names, with a marker where one is asked for, on the background that it wants. Each name has a colour of
 * its own, so that one sees what became whose picture. What the game of `npm run try` is made of looks like itself.
 */
import sharp from "sharp";

type Wanted = { prompt?: string; aspect_ratio?: string };

const LONG_SIDE = 1024;
const MAGENTA = "#ff00ff";

/**
 * Builds one SVG string and lets sharp turn it into a PNG. With neither field given, an empty
 * prompt becomes a square landscape.
 */
export function paint({ prompt = "", aspect_ratio = "1:1" }: Wanted): Promise<Buffer> {
  const [w = 1, h = 1] = aspect_ratio.split(":").map(Number);
  // The longer side is LONG_SIDE and the other follows the ratio, rounded to whole pixels: 16:9
  // gives 1024 by 576, and 2:3 gives 683 by 1024.
  const [width, height] = [w, h].map((side) => Math.round((LONG_SIDE * side) / Math.max(w, h))) as [number, number];
  const onKey = prompt.includes("#FF00FF");
  const isSheet = prompt.includes("concept sheet") && prompt.includes("4. back view");
  const ground = onKey ? MAGENTA : isSheet ? "#d8d8d8" : colourOf(prompt);
  // Terrain is asked for first, since such a prompt may name the key colour too and would then be
  // drawn as separate things.
  const shapes = prompt.startsWith("Terrain art")
    ? terrain(prompt, width, height)
    : onKey || isSheet
      ? things(prompt, width, height)
      : scene(width, height);
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="${ground}"/>${shapes}</svg>`;
  return sharp(Buffer.from(svg)).png().toBuffer();
}

function things(prompt: string, width: number, height: number): string {
  // A numbered line counts as a piece only with a colon and a space after its name: "2. Chest: an
  // exact square" gives the name Chest and keeps the rest as its text.
  const pieces = [...prompt.matchAll(/^\d+\. ([^\n:]+): ([^\n]*)$/gm)].map(([, name = "", text = ""]) => ({
    name,
    text,
  }));
  const views = [...prompt.matchAll(/^\d+\. (?:front|three-quarter|side|back|facing)[^\n]*$/gm)].length;
  const marker = /Hand marker:.*?(#[0-9A-F]{6})/.exec(prompt)?.[1];
  const subject = { name: /(?:sprite|character|creature|game): ([^.\n]+)/.exec(prompt)?.[1] ?? "", text: prompt };
  // Without pieces the one subject is drawn once for each view, and at least once, so the list is
  // never empty and the divisions below have no zero in them.
  const all = pieces.length > 0 ? pieces : Array.from({ length: Math.max(1, views) }, () => subject);
  // Views stand in one row however many they are, while pieces wrap after four: six pieces give 4
  // columns and 2 rows, so on 1024 by 1024 a cell is 256 by 512 and the sixth piece has its middle
  // at 384, 768.
  const columns = views > 0 ? all.length : Math.min(4, all.length);
  const rows = Math.ceil(all.length / columns);
  const [cellWidth, cellHeight] = [width / columns, height / rows];
  return all
    .map(({ name, text }, index) => {
      const x = ((index % columns) + 0.5) * cellWidth;
      const y = (Math.floor(index / columns) + 0.5) * cellHeight;
      // The square's array starts with a filler, so that its two numbers stand at 1 and 2, as in a
      // match of the first pattern.
      const box = /exact (\d+):(\d+) rectangle/.exec(text) ?? (/exact square/.test(text) ? [0, 1, 1] : null);
      const known = OWN_SHAPES[name];
      // The ready-made drawings have no hand marker in them, so a prompt that asks for one doesn't
      // get them.
      if (known && !marker) {
        const size = 0.4 * Math.min(cellWidth, cellHeight);
        return `<g transform="translate(${x} ${y}) scale(${size / 100})" stroke="#101014" stroke-width="3">${known}</g>`;
      }
      if (!box)
        return figure(x, y, Math.min(0.36 * cellWidth, 0.2 * cellHeight), 0.4 * cellHeight, colourOf(name), marker);
      const aspect = Number(box[1]) / Number(box[2]);
      // Takes the height at which both sides stay within three quarters of the cell: in one of 256
      // by 512, a 2:1 block is 96 tall and 192 wide.
      const tall = Math.min(0.75 * cellHeight, (0.75 * cellWidth) / aspect);
      return block(x, y, tall * aspect, tall, colourOf(name));
    })
    .join("");
}

/** From -100 to 100 each way, looking right. */
const OWN_SHAPES: Readonly<Record<string, string>> = {
  "Cave rat": `<path d="M-60 40Q-100 40 -98 -10" fill="none" stroke="#b98a80" stroke-width="9"/>
    <path d="M-72 52Q-78 -30 0 -34Q30 -50 56 -30L98 14Q92 34 60 38L50 56H-50Z" fill="#7b5a41"/>
    <path d="M-40 56Q-30 10 30 56Z" fill="#a58567"/><circle cx="34" cy="-38" r="20" fill="#c08f80"/>
    <circle cx="62" cy="-4" r="5" fill="#101014"/><circle cx="96" cy="14" r="6" fill="#d98f8f"/>`,
  Chest: `<path d="M-90 -10Q-90 -66 -50 -66H50Q90 -66 90 -10Z" fill="#a06a35"/><rect x="-90" y="-10" width="180" height="80" fill="#875528"/>
    <path d="M-58 -64V70M58 -64V70" stroke="#4d4a52" stroke-width="14"/><rect x="-16" y="-24" width="32" height="36" rx="5" fill="#d9b04a"/>
    <circle cx="0" cy="-8" r="5" fill="#101014"/>`,
  Sword: `<path d="M-11 40V-78L0 -98L11 -78V40Z" fill="#c3cbd6"/><path d="M0 34V-76" stroke="#8d97a6"/>
    <rect x="-34" y="38" width="68" height="12" rx="5" fill="#c9973f"/><rect x="-8" y="50" width="16" height="36" fill="#6b4428"/>
    <circle cx="0" cy="90" r="9" fill="#c9973f"/>`,
};

/**
 * Looked up by the first word of a text. Hero's value also decides in figure who wears a helmet,
 * so another entry with the same colour would get one too.
 */
const OWN_COLOURS: Readonly<Record<string, string>> = { Hero: "#4a6fb5", Rock: "#6a6070", Plank: "#94683f" };

/** Someone with a head, a body and a fist. */
function figure(x: number, y: number, w: number, h: number, colour: string, marker?: string): string {
  // The marker comes after the outlined group and not in it, so it lies on top of the body and has
  // no dark stroke around it.
  const hand = marker
    ? `<rect x="${x + 0.55 * w}" y="${y}" width="${0.1 * h}" height="${0.1 * h}" fill="${marker}"/>`
    : "";
  return `<g stroke="#101014" stroke-width="5"><ellipse cx="${x}" cy="${y + 0.3 * h}" rx="${w}" ry="${0.7 * h}" fill="${colour}"/>
    <circle cx="${x}" cy="${y - 0.6 * h}" r="${0.36 * h}" fill="#e8c8a0"/>${colour === OWN_COLOURS.Hero ? helmet(x, y - 0.6 * h, 0.36 * h) : ""}</g>${hand}`;
}

/**
 * The strokes for the eyes have no colour of their own and take it from the group in figure. Their
 * middles are at 0 and 0.6 r, so the face looks right.
 */
function helmet(x: number, y: number, r: number): string {
  return `<path d="M${x - r} ${y}A${r} ${r} 0 0 1 ${x + r} ${y}Z" fill="#aab2c0"/>
    <path d="M${x - 0.1 * r} ${y + 0.25 * r}h${0.2 * r}M${x + 0.5 * r} ${y + 0.25 * r}h${0.2 * r}" stroke-width="${0.22 * r}"/>`;
}

function block(x: number, y: number, w: number, h: number, colour: string): string {
  const [left, top] = [x - w / 2, y - h / 2];
  return `<rect x="${left}" y="${top}" width="${w}" height="${h}" fill="${colour}"/>
    <path d="M${left} ${y}H${left + w}M${x} ${top}V${y}" stroke="#20242c" stroke-width="4"/>`;
}

/** The inside of some ground as a square, and its surface as a strip beside it. */
function terrain(prompt: string, width: number, height: number): string {
  const name = /game: ([^.\n]+)/.exec(prompt)?.[1] ?? "";
  const [side, strip] = [0.36 * width, 0.11 * width];
  const top = (height - side) / 2;
  // Four rows of four, each stone in the middle of a cell of side / 4. A radius of side / 14 is
  // less than half a cell, so no stone touches another or the square's edge.
  const stones = Array.from({ length: 16 }, (_, at) => {
    const [x, y] = [0.05 * width + (((at % 4) + 0.5) * side) / 4, top + ((Math.floor(at / 4) + 0.5) * side) / 4];
    return `<circle cx="${x}" cy="${y}" r="${side / 14}" fill="#4a3a2c"/>`;
  });
  return `<rect x="${0.05 * width}" y="${top}" width="${side}" height="${side}" fill="${colourOf(name)}"/>${stones.join("")}
    <rect x="${0.5 * width}" y="${0.4 * height}" width="${0.45 * width}" height="${strip}" fill="#3f7a3a"/>
    <rect x="${0.5 * width}" y="${0.4 * height + strip / 2}" width="${0.45 * width}" height="${strip / 2}" fill="${colourOf(name)}"/>`;
}

function scene(width: number, height: number): string {
  // T mirrors the first curve, so a crest is followed by a hollow: for a y of 0.6 the line runs
  // between 0.5 and 0.7 of the height.
  const hill = (y: number, fill: string) =>
    `<path d="M0 ${y * height}Q${width / 4} ${(y - 0.2) * height} ${width / 2} ${y * height}T${width} ${y * height}V${height}H0Z" fill="${fill}"/>`;
  return `<circle cx="${0.75 * width}" cy="${0.25 * height}" r="${0.08 * height}" fill="#f6e7b0"/>${hill(0.6, "#3d5a50")}${hill(0.8, "#22332e")}`;
}

/** The same colour for the same words, far from the key and from every marker. */
function colourOf(words: string): string {
  const own = OWN_COLOURS[/^\w*/.exec(words)?.[0] ?? ""];
  if (own) return own;
  // The remainders pick one of 7 hues and 5 lightnesses, so two names can share a colour. For "A"
  // the sum is 7 * 31 + 65 = 282, which gives hue 28 and 42% lightness.
  const sum = [...words].reduce((total, letter) => (total * 31 + letter.charCodeAt(0)) % 9973, 7);
  return `hsl(${[4, 16, 28, 205, 218, 232, 248][sum % 7]}, 45%, ${34 + 4 * (sum % 5)}%)`;
}
