/*
 * Judges light in two ways. lightFindings compares the light each level reported with what its
 * area settings ask for: darkness, main light, look pass, haze and contact shadows.
 * pictureFindings judges the screenshots themselves, by medians over the played pictures, and uses
 * the area settings only to name a place and a cause. Both work out the darkness colour with
 * darknessOf, and colours are compared through colourGap, where an unreadable colour counts as
 * different.
 */
import { type AreaProps, areaLight, hazeOf } from "../../shared/design/records/area.ts";
import { clamp, round2 } from "../../shared/numbers.ts";
import { hexRgb, type Rgb } from "../../shared/pictures/colours.ts";
import { capital, counted, listed } from "../../shared/words.ts";
import { toLab } from "../imaging/light/lab.ts";
import { type Finding, nameOf, percent, plural } from "./finding.ts";
import {
  type AreaFacts,
  isPlay,
  type LevelFacts,
  type LightFacts,
  type PieceMeasure,
  type Playtest,
  type PlaytestDesign,
  type ShotMeasure,
} from "./record.ts";

/** The Lab distance above which two colours differ. */
const COLOUR_GAP = 6;
/**
 * Narrows a reported depth to the names that the haze lookup takes; a layer with another name
 * isn't compared.
 */
const HAZE_DEPTHS = ["sky", "far", "mid", "near", "front", "under", "stage"] as const;
/**
 * Neutral when colours are multiplied: each channel counts as 1.
 */
const WHITE: Rgb = [255, 255, 255];

function rgbOf(colour: string | undefined): Rgb | null {
  // The pattern has no end anchor, so eight digits with alpha pass as well; three-digit shorthand
  // gives null.
  return colour !== undefined && /^\s*#?[0-9a-f]{6}/i.test(colour) ? hexRgb(colour) : null;
}

/** How far apart two colours look. One that can't be read differs from every other. */
function colourGap(a: string | undefined, b: string | undefined): number {
  const [first, second] = [rgbOf(a), rgbOf(b)];
  // Infinity exceeds every threshold, so callers need no separate test for a missing colour.
  if (!first || !second) return Number.POSITIVE_INFINITY;
  const [one, other] = [toLab(...first), toLab(...second)];
  return Math.hypot(one[0] - other[0], one[1] - other[1], one[2] - other[2]);
}

/** The colour that an area's darkness multiplies its scene by, or null when it is lit. */
function darknessOf({ darkness = 0, ambient }: AreaFacts): string | null {
  const share = clamp(darkness, 0, 1);
  if (share === 0) return null;
  // Moves each channel from white toward the ambient colour, or toward black when that can't be
  // read. Darkness 0.6 with black gives 255 - 153 = 102, so #666666.
  const channels = (rgbOf(ambient) ?? [0, 0, 0]).map((channel) => Math.round(255 + (channel - 255) * share));
  return `#${channels.map((channel) => channel.toString(16).padStart(2, "0")).join("")}`;
}

/** Whether each level's light is the one that its area was designed with. */
export function lightFindings({ facts, design }: Playtest): Finding[] {
  return (facts?.levels ?? []).flatMap(({ key, light }) => (light ? areaFindings(key, light, design) : []));
}

/**
 * Runs the checks one after another; each adds at most one finding, so a level gets a short list
 * however many values differ.
 */
function areaFindings(key: string, light: LightFacts, design: PlaytestDesign | undefined): Finding[] {
  const where = `level ${key}'s area`;
  const problem = (text: string, severity: 1 | 2 | 3 = 2, at = where): Finding => {
    return { area: "light", kind: "problem", severity, where: at, text };
  };
  // Only an explicit false counts. Without the node the other checks would all fail for the same
  // reason, so this one finding replaces them.
  if (light.area_node === false) {
    const missing = "no darkness, main light, haze, look pass or mist";
    return [problem(`The level has no KitArea, so nothing of its area was applied: ${missing}.`, 3)];
  }
  const area = light.area ?? {};
  const findings: Finding[] = [];

  // At most one of the three cases is reported, and the order matters: a foreign modulate explains
  // why the darkness is off, and a colour is worth comparing only once it is on.
  const designed = darknessOf(area);
  if (designed && light.foreign_modulate) {
    const own = `the game's own CanvasModulate at ${light.foreign_modulate} turns the area's darkness off`;
    findings.push(
      problem(`The level is designed dark (darkness ${area.darkness}), but ${own}.`, 2, light.foreign_modulate),
    );
  } else if (designed && !light.darkness?.on) {
    const text = `The level is designed dark (darkness ${area.darkness}) and isn't: the area's darkness never came on.`;
    findings.push(problem(text));
  } else if (designed && colourGap(light.darkness?.color, designed) > COLOUR_GAP) {
    findings.push(problem(`The area's darkness is ${light.darkness?.color} where the design asks for ${designed}.`));
  }

  // The result is either the word "missing" or a list of differences; an empty list means that the
  // light is as designed or that none is wanted.
  const main = mainLightDifferences(area, light);
  if (main === "missing") {
    const text = "The area's main light is missing, so nothing shapes the objects' light maps: they're lit flat.";
    findings.push(problem(text));
  } else if (main.length > 0)
    findings.push(problem(`The area's main light isn't the designed one: ${listed(main, 4)}.`));

  const look = lookDifferences(area, light);
  if (look === "missing") findings.push(problem("The area's look pass (its grade, vignette and glow) never runs."));
  else if (look.length > 0) findings.push(problem(`The area's look pass isn't the designed one: ${listed(look, 4)}.`));

  const { backdrop } = hazeOf(area as Partial<AreaProps>);
  const hazes = (light.haze ?? []).flatMap(({ depth, amount }) => {
    const known = HAZE_DEPTHS.find((own) => own === depth);
    const wanted = known && backdrop(known);
    // Differences up to 0.02 pass: 0.31 for a wanted 0.3 is fine, 0.35 is reported.
    if (wanted === undefined || Math.abs(amount - wanted) <= 0.02) return [];
    return [`the ${depth} layer ${round2(amount)} where it should be ${round2(wanted)}`];
  });
  if (hazes.length > 0) findings.push(problem(`The backdrop isn't hazed as the area asks: ${listed(hazes, 4)}.`));

  // Only what the design says stands on the ground needs a contact shadow. Without a design
  // nothing passes this filter.
  const standing = light.contact_shadows?.without
    ? (light.contact_shadows.without_list ?? []).filter(({ object }) => design?.objects.get(object)?.stands)
    : [];
  if (standing.length > 0) {
    // Names are listed once while the count is of placements, so five crates read as 5 things and
    // one name.
    const names = listed([...new Set(standing.map(({ object, id }) => nameOf(design, object, id)))], 4);
    const things = `${counted(standing.length, "thing")} standing on the ground ${plural(standing.length, "have", "has")}`;
    const text = `${things} no contact shadow, so ${plural(standing.length, "they look", "it looks")} pasted on: ${names}.`;
    findings.push(
      problem(
        text,
        1,
        listed(
          standing.map(({ id }) => id),
          3,
        ),
      ),
    );
  }
  return findings;
}

/** The bit of the light layer that lit pieces are on. */
export const MAIN_LIGHT_LAYER = 2;

function mainLightDifferences(area: AreaFacts, { render, main }: LightFacts): string[] | "missing" {
  // Rendering with light switched off wants no main light, whatever the area says.
  const wanted = render?.light === false ? null : areaLight(area as Partial<AreaProps>);
  if (!wanted) return [];
  if (!main) return "missing";
  // An energy or angle that wasn't reported takes the wanted value and so shows no difference. The
  // colour has no such default: without one it is reported as different.
  const { on, color, energy = wanted.energy, angle = wanted.angle, mask } = main;
  // The mask is tested by bit: a mask of 1 misses layer bit 2 and is reported, while 3 includes
  // it. Checks that pass leave false or undefined-free gaps, which the filter takes out.
  return [
    !on && "it's off",
    colourGap(color, wanted.color) > COLOUR_GAP && `its colour is ${color}, not ${wanted.color}`,
    Math.abs(energy - wanted.energy) > 0.05 && `its energy is ${energy}, not ${wanted.energy}`,
    Math.abs(angle - wanted.angle) > 2 && `it comes from ${angle}°, not ${wanted.angle}°`,
    mask !== undefined && !(mask & MAIN_LIGHT_LAYER) && "it doesn't fall on the light layer the lit pieces are on",
  ].filter((difference) => typeof difference === "string");
}

function lookDifferences({ grade, vignette = 0 }: AreaFacts, { render, look }: LightFacts): string[] | "missing" {
  const isGraded = !!grade && (isTinted(grade.tint) || grade.saturation !== 1 || grade.contrast !== 1);
  // The pass is only expected when there is something for it to do: a grade that isn't neutral, a
  // vignette or a glow, with post-processing not switched off.
  if (render?.post === false || !(isGraded || vignette > 0 || (render?.glow ?? 0) > 0)) return [];
  if (!look) return "missing";
  // Gives a difference only when both values are known and lie more than 0.02 apart.
  const number = (name: string, own: number | undefined, wanted: number | undefined) =>
    own !== undefined && wanted !== undefined && Math.abs(own - wanted) > 0.02 && `${name} ${own}, not ${wanted}`;
  return [
    grade && colourGap(look.tint, grade.tint) > COLOUR_GAP && `the tint is ${look.tint}, not ${grade.tint}`,
    grade && number("saturation", look.saturation, grade.saturation),
    grade && number("contrast", look.contrast, grade.contrast),
    number("vignette", look.vignette, vignette),
    number("glow", look.glow, render?.glow),
  ].filter((difference) => typeof difference === "string");
}

function isTinted(tint: string | undefined): boolean {
  // Much stricter than COLOUR_GAP, since the question is whether there is a tint at all.
  return colourGap(tint, "#ffffff") > 1;
}

const DARK_SHARE = 0.55;
/**
 * On the 0 to 255 scale, so about 22% of full brightness.
 */
const DARK_P95 = 56;
/**
 * The distance from p5 to p95 on the same scale, about 19% of the range.
 */
const FLAT_SPAN = 48;
/** Something so much lighter or darker than what is round it stands out, or so far from it in colour. */
const SEEN_L = 14;
const SEEN_C = 20;
/** A ball and two bats on an empty field cover hardly more. */
const SEEN_SHARE = 0.0005;
/**
 * Serves both ways: a frame up to this much lighter than the pictures excuses a dark screen, and
 * one further off makes the level darker than its frame.
 */
const FRAME_DARKER = 8;
const PLAYER_DE = 10;
const PLAYER_DL = 6;

function standsOut({ around: { dL, dC } }: PieceMeasure): boolean {
  return Math.abs(dL) >= SEEN_L || dC >= SEEN_C;
}

/** Plain drawings on a plain ground, and ships in space: whatever is there is seen, however little of the picture it covers. */
function isSeenWell({ marks, pieces }: ShotMeasure): boolean {
  // With no pieces the second half holds (0 >= 0), so the marks alone decide.
  return marks >= SEEN_SHARE && pieces.filter(standsOut).length >= pieces.length / 2;
}

/** The pictures that show the game being played: a menu has a look of its own, and lies over the rest. */
export function playedPictures({ pictures = [], screens }: Pick<Playtest, "pictures" | "screens">): ShotMeasure[] {
  // Works by exclusion: a picture whose shot matches no screen is kept as play.
  const others = new Set(screens.filter((screen) => !isPlay(screen)).map(({ shot }) => shot));
  return pictures.filter(({ shot }) => !others.has(shot));
}

/** Whether a player can see what the screenshots show. */
export function pictureFindings({ pictures: taken = [], frame, facts, screens }: Playtest): Finding[] {
  const pictures = playedPictures({ pictures: taken, screens });
  const last = pictures.at(-1);
  if (!last) return [];
  // The last played picture picks the level that is named, although the measures below span all
  // the pictures.
  const shown = levelAt(facts?.levels ?? [], screens, last.shot);
  const what = "the project's background colour, a missing backdrop, a CanvasModulate";
  const ofArea = shown?.light?.area && `level ${shown.key}'s area (darkness, ambient, grade)`;
  const where = ofArea ?? (shown ? `level ${shown.key}: ${what}` : what);
  const cause = lightCause(shown?.light?.area ?? {});
  // Stays empty without a cause, so the sentences below end cleanly.
  const because = cause && `. ${cause}`;
  const findings: Finding[] = [];
  const add = (text: string) => findings.push({ area: "light", kind: "problem", severity: 2, where, text });

  // Medians keep one odd moment, such as a fade, from deciding for the whole run.
  const dark = median(pictures.map(({ exposure }) => exposure.dark));
  const p95 = median(pictures.map(({ exposure }) => exposure.p95));
  const span = median(pictures.map(({ exposure }) => exposure.p95 - exposure.p5));
  const bands = pictures.flatMap(({ play }) => play ?? []);
  // Stays undefined without bands, which switches off both comparisons with the style frame; a
  // median of nothing would be 0 and read as black.
  const L = bands.length > 0 ? median(bands.map((band) => band.L)) : undefined;
  const wanted = frame?.play;
  // Space is black, and so is its style frame. A few ships are all that is bright there, and enough.
  const isMeantDark = !!wanted && L !== undefined && wanted.L <= L + FRAME_DARKER;
  const isClear = pictures.filter(isSeenWell).length >= pictures.length / 2;
  // A plain meadow is one colour, and everything on it is seen well. At night it is darker, and whoever carries a lamp still is.
  const hasContrast = pictures.some(({ pieces }) => pieces.some(standsOut));
  // A near-black share of 0.55 is enough even when some piece stands out. Low highlights count
  // only when no piece does: a p95 of 40 with a bright lamp in view passes.
  const isTooDark = !isMeantDark && !isClear && (dark >= DARK_SHARE || (p95 < DARK_P95 && !hasContrast));
  if (isTooDark) {
    const brightest = `its brightest parts reach only ${percent(p95 / 255)}%`;
    add(`The screen is too dark to read: ${percent(dark)}% of it is near black and ${brightest}${because}.`);
  } else if (span < FLAT_SPAN && !hasContrast && !isClear) {
    const values = `its values span only ${percent(span / 255)}% of the range`;
    add(`The picture is flat: ${values}, so nothing stands out from anything.`);
  }
  // Skipped when the screen was already called too dark. A frame at 40 against a level at 25
  // differs by 15 and is reported.
  if (!isTooDark && wanted && L !== undefined && wanted.L - L > FRAME_DARKER) {
    const sL = median(bands.map((band) => band.sL));
    // Contrast is mentioned only below 70% of the frame's: 13 against 20 is, 15 isn't.
    const flatter =
      sL < 0.7 * wanted.sL ? ` and flatter (contrast ${Math.round(sL)} where it has ${Math.round(wanted.sL)})` : "";
    const lightness = `lightness ${Math.round(L)} where the frame has ${Math.round(wanted.L)}`;
    add(`The level is drawn much darker than the game's style frame: ${lightness}${flatter}${because}.`);
  }

  const players = pictures.flatMap(({ player }) => player?.around ?? []);
  // Both must be small: a player of the same lightness is still seen when the total colour
  // difference is large enough.
  const lost = players.filter(({ dE, dL }) => dE < PLAYER_DE && Math.abs(dL) < PLAYER_DL);
  // The first test is needed because with no players measured, 0 >= 0 would hold. After that, half
  // of the measured moments is enough.
  if (lost.length > 0 && lost.length >= players.length / 2) {
    // Quotes the moment at which the player was closest to the background.
    const { dL, dC } = lost.reduce((nearest, own) => (own.dE < nearest.dE ? own : nearest));
    findings.push({
      area: "light",
      kind: "problem",
      severity: 2,
      where: "the player's art, or the light on them (a rim light, a Glow on the player)",
      text:
        `The player is hard to see against what's behind them: their lightness differs by ${Math.abs(Math.round(dL))} and ` +
        `their colour by ${Math.round(dC)} (out of 100).`,
    });
  }
  return findings;
}

function median(values: readonly number[]): number {
  const sorted = [...values].sort((a, b) => a - b);
  const middle = sorted.length / 2;
  // Averages the two middle values. For three values both indexes are 1, for four they are 1 and
  // 2. An empty list gives 0.
  return ((sorted[Math.ceil(middle) - 1] ?? 0) + (sorted[Math.floor(middle)] ?? 0)) / 2;
}

/** The level that was shown at the moment of a screenshot. */
function levelAt(levels: readonly LevelFacts[], screens: Playtest["screens"], shot: string): LevelFacts | undefined {
  const t = screens.find((screen) => screen.shot === shot)?.t ?? Number.POSITIVE_INFINITY;
  // Takes the last level that began no later than 1 after the shot, so the levels must be in order
  // of time. An unknown shot has an infinite time and gets the last level; a shot before them all
  // gets the first.
  return levels.findLast((level) => level.t <= t + 1) ?? levels[0];
}

/** What in the area's settings takes the light away, as a sentence without its full stop; empty when nothing does. */
function lightCause(area: AreaFacts): string {
  const darkness = darknessOf(area);
  const [dark, tint] = [rgbOf(darkness ?? undefined) ?? WHITE, rgbOf(area.grade?.tint) ?? WHITE];
  // Darkness and tint multiply: a channel of 102 keeps 0.4, and a tint of half strength leaves
  // 0.2, reported as 20%.
  const kept = dark.map((channel, i) => (channel / 255) * ((tint[i] as number) / 255));
  // Every channel must keep more than 80%: a tint that cuts only blue is still named as a cause.
  if (kept.every((share) => share > 0.8)) return "";
  const parts = [
    darkness && `the darkness (${area.darkness} toward ${area.ambient ?? "black"})`,
    area.grade && isTinted(area.grade.tint) && `the grade's tint (${area.grade.tint})`,
  ].filter((part) => typeof part === "string");
  const channels = ["red", "green", "blue"].map((name, i) => `${percent(kept[i] as number)}% of the ${name}`);
  const sentence = `${parts.join(" and ")} together keep only ${channels.join(", ")}`;
  return capital(sentence);
}
