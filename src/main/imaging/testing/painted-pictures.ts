import sharp from "sharp";
import type { Rgb } from "../../../shared/pictures/colours.ts";
import { numbers } from "../../../shared/testing/random.ts";
import { type Drawn, KEY, render } from "./drawn-pictures.ts";

/** Light and dark over a whole figure, and brush strokes. */
const BRUSH = `<filter id="brush" x="-5%" y="-5%" width="110%" height="110%">
  <feTurbulence type="fractalNoise" baseFrequency="0.004" seed="3"/>
  <feColorMatrix values="0 0 0 0 0  0 0 0 0 0  0 0 0 0 0  2.4 0 0 0 -0.9" result="shade"/>
  <feTurbulence type="fractalNoise" baseFrequency="0.02 0.05" numOctaves="4" seed="7"/>
  <feColorMatrix values="0 0 0 0 0  0 0 0 0 0  0 0 0 0 0  1.6 0 0 0 -0.62" result="strokes"/>
  <feMerge result="paint"><feMergeNode in="SourceGraphic"/><feMergeNode in="shade"/><feMergeNode in="strokes"/></feMerge>
  <feComposite in="paint" in2="SourceAlpha" operator="in"/></filter>`;

export type Painted = {
  size?: number;
  key?: Rgb;
  /** How much darker the backdrop is at the bottom, and under the feet. */
  fade?: number;
  shadow?: number;
  /** Its soft light, which isn't painted. */
  glow?: string;
};

/**
 * A figure as image models paint it: shaded, with brush strokes and soft edges, on a backdrop that is nearly the colour asked
 * for, uneven and darker towards its corners, and all of it a JPEG.
 */
export async function painted(svg: string, options: Painted = {}): Promise<Drawn> {
  const { size = 512, key = KEY, fade = 0, shadow = 0, glow = "" } = options;
  const figure = await render(`${BRUSH}${glow}<g filter="url(#brush)">${svg}</g>`, size, size);
  const pick = numbers(5);
  const data = new Uint8Array(size * size * 4).fill(255);
  for (let pixel = 0; pixel < size * size; pixel++) {
    const [x, y] = [(pixel % size) / size, Math.floor(pixel / size) / size];
    const away = ((x - 0.5) / 0.2) ** 2 + ((y - 0.93) / 0.022) ** 2;
    const light = 1 - 0.2 * ((x - 0.5) ** 2 + (y - 0.5) ** 2) - 0.02 * (1 + Math.sin(1 + 3 * x + 2 * y));
    const shade = light * (1 - fade * y) * (1 - shadow * Math.exp(-1.3 * away));
    for (let c = 0, at = pixel * 4; c < 3; c++, at++) {
      const alpha = figure.data[pixel * 4 + 3]! / 255;
      const value = figure.data[at]! * alpha + key[c]! * shade * (1 - alpha) + (pick(201) / 100 - 1) * 3;
      data[at] = Math.min(255, Math.max(0, value));
    }
  }
  const raw = { width: size, height: size, channels: 4 } as const;
  const jpeg = await sharp(data, { raw }).removeAlpha().jpeg({ quality: 88, chromaSubsampling: "4:2:0" }).toBuffer();
  const picture = new Uint8Array(await sharp(jpeg).ensureAlpha().raw().toBuffer());
  return { figure, picture: { width: size, height: size, data: picture } };
}
