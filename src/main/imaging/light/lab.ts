import { clamp } from "../../../shared/numbers.ts";

/** Colours as the eye sees them: lightness from 0 to 100, then how red against green, and how yellow against blue. */
type Lab = [L: number, a: number, b: number];

const LINEAR = Float64Array.from({ length: 256 }, (_, value) => {
  const c = value / 255;
  return c <= 0.04045 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4;
});
const WHITE = [0.95047, 1, 1.08883] as const;
const DARK = 216 / 24389;
const SLOPE = 24389 / 27;

const STEPS = 16_384;
const CURVE = Float64Array.from({ length: STEPS + 2 }, (_, i) => {
  const t = i / STEPS;
  return t > DARK ? Math.cbrt(t) : (SLOPE * t + 16) / 116;
});

/** From a table: a cube root for every pixel would take most of the time that a picture needs. */
function curve(t: number): number {
  const place = t * STEPS;
  const below = Math.min(STEPS, Math.floor(place));
  return CURVE[below]! + (CURVE[below + 1]! - CURVE[below]!) * (place - below);
}

function uncurve(t: number): number {
  const cube = t * t * t; // a power would take three times as long
  return cube > DARK ? cube : (116 * t - 16) / SLOPE;
}

const FINE = 65_535;
/** From light to the byte that stands for it. */
const BYTES = Uint8Array.from({ length: FINE + 1 }, (_, i) => {
  const v = i / FINE;
  return Math.round(255 * (v <= 0.0031308 ? 12.92 * v : 1.055 * v ** (1 / 2.4) - 0.055));
});

export function toLab(red: number, green: number, blue: number): Lab {
  const [r, g, b] = [LINEAR[red]!, LINEAR[green]!, LINEAR[blue]!];
  const x = curve((0.4124 * r + 0.3576 * g + 0.1805 * b) / WHITE[0]);
  const y = curve(0.2126 * r + 0.7152 * g + 0.0722 * b);
  const z = curve((0.0193 * r + 0.1192 * g + 0.9505 * b) / WHITE[2]);
  return [116 * y - 16, 500 * (x - y), 200 * (y - z)];
}

export function fromLab(L: number, a: number, b: number): [red: number, green: number, blue: number] {
  const fy = (L + 16) / 116;
  const [x, y, z] = [uncurve(fy + a / 500) * WHITE[0], uncurve(fy), uncurve(fy - b / 200) * WHITE[2]];
  const channel = (v: number) => BYTES[clamp(Math.round(v * FINE), 0, FINE)]!;
  return [
    channel(3.2406 * x - 1.5372 * y - 0.4986 * z),
    channel(-0.9689 * x + 1.8758 * y + 0.0415 * z),
    channel(0.0557 * x - 0.204 * y + 1.057 * z),
  ];
}
