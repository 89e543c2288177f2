/*
 * Reads the colour tokens straight from the stylesheet and works out the contrast of text on what
 * lies behind it. Pairs that fall short are gathered in a list, so one run names them all.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";

type Rgb = [number, number, number];

const css = readFileSync(new URL("./tokens.css", import.meta.url), "utf8");
const AA = 4.5;

/** A colour token as it looks on a surface: a tint lets some of it through. */
function color(name: string, under: Rgb = [0, 0, 0]): Rgb {
  // A token that isn't found becomes NaN further down, and so does its contrast.
  const value = css.match(new RegExp(`--color-${name}: ([^;]+);`))?.[1] ?? "";
  if (value.startsWith("#")) return [1, 3, 5].map((at) => Number.parseInt(value.slice(at, at + 2), 16)) as Rgb;
  // The fourth number is read as a percentage: red at 20% over [100, 100, 100] gives 255 × 0.2 +
  // 100 × 0.8 = 131 for its red part.
  const [r = Number.NaN, g = 0, b = 0, percent = 100] = (value.match(/[\d.]+/g) ?? []).map(Number);
  return [r, g, b].map((part, at) => part * (percent / 100) + (under[at] ?? 0) * (1 - percent / 100)) as Rgb;
}

function luminance(rgb: Rgb): number {
  const [r = 0, g = 0, b = 0] = rgb.map((part) => {
    const share = part / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * r + 0.7152 * g + 0.0722 * b;
}

function contrast(a: Rgb, b: Rgb): number {
  // Sorted, so the order of the arguments doesn't matter.
  const [light = 0, dark = 0] = [luminance(a), luminance(b)].sort((x, y) => y - x);
  return (light + 0.05) / (dark + 0.05);
}

test("every text colour can be read on every surface", () => {
  const surfaces = ["well", "window", "header", "panel", "raised", "raised-hover"];
  const faint: string[] = [];
  const check = (text: string, surface: string, behind: Rgb) => {
    // Negated rather than `< AA`, since NaN fails every comparison: this way an unknown token is
    // reported.
    if (!(contrast(color(text), behind) >= AA)) faint.push(`${text} on ${surface}`);
  };
  for (const surface of surfaces) {
    const behind = color(surface);
    for (const text of ["text", "text-muted", "text-faint"]) check(text, surface, behind);
    for (const tone of ["accent", "good", "warn", "bad"]) {
      check(tone, surface, behind);
      check(tone, `its tint on ${surface}`, color(`${tone}-tint`, behind));
    }
  }
  for (const fill of ["accent-fill", "accent-fill-hover"]) {
    for (const text of ["on-accent", "on-accent-muted"]) check(text, fill, color(fill));
  }
  expect(faint).toEqual([]);
});
