/*
 * Turns what the running game reported about its levels and scenes into findings. levelFindings
 * sends each level through findingsOf, which checks placements, spawn, strays and holes, then
 * appends the camera's findings and, when there is a design, the grounding ones. The jump is
 * judged once, after the levels. sceneFindings stands apart: it reads the screens and reports each
 * sort of trouble once. Facts that are absent default to nothing wrong.
 */
import { counted, listed } from "../../shared/words.ts";
import { type Finding, plural } from "./finding.ts";
import type { LevelFacts, Playtest, PlaytestDesign } from "./record.ts";

/** How far, in cells, a standing thing may be drawn over its ground and into it. */
const FLOAT_CELLS = 0.12;
/**
 * With 16 px tiles a thing may sink 8 px on the back layer and 4 px on any other.
 */
const SINK_CELLS = { back: 0.5, other: 0.25 };
/**
 * A floor for small tiles: at 16 px the share gives only 1.92 px, so 3 px counts. Above 25 px
 * tiles the share is the larger.
 */
const LEAST_FLOAT_PX = 3;
/**
 * With a designed jump of 100 px, a measured rise of 50 passes and 49 is reported.
 */
const JUMP_SHARE = 0.5;
/** A camera limit this far out is none. */
const NO_LIMIT = 9_000_000;
/**
 * Used both for limits past the level's edge and for a level smaller than the view; exactly 4 px
 * still passes.
 */
const TOLERANCE_PX = 4;

/** What is wrong with the levels that the game built, and with the player's jump in them. */
export function levelFindings({ facts, design }: Playtest): Finding[] {
  const findings = (facts?.levels ?? []).flatMap((level) => findingsOf(level, design));
  const rise = facts?.jump?.rise;
  // A designed jump of 0 means the game isn't a platformer, so there is nothing to compare. A
  // measured rise of 0 is still reported.
  if (rise !== undefined && design && design.jump > 0 && rise < JUMP_SHARE * design.jump) {
    findings.push({
      area: "level",
      kind: "problem",
      severity: 2,
      where: "the player's movement (the scale's jump height)",
      text:
        `The player's highest jump rose ${Math.round(rise)} px, and the levels are checked for jumps of ` +
        `${Math.round(design.jump)} px. If that jump was held, the player can't make the jumps the levels ask for.`,
    });
  }
  return findings;
}

function findingsOf(level: LevelFacts, design: PlaytestDesign | undefined): Finding[] {
  const where = `level ${level.key}`;
  const findings: Finding[] = [];
  const add = (text: string, severity: 2 | 3 = 2, at = where) =>
    findings.push({ area: "level", kind: "problem", severity, where: at, text });

  const { asked = 0, missing = 0, missing_list = [], outside = 0, outside_list = [] } = level.placements ?? {};
  if (missing > 0) {
    const names = listed(
      missing_list.map(({ object, id }) => `${object} (${id})`),
      4,
    );
    add(
      `${missing} of the level's ${asked} placements never appeared in the game: ${names}. Their object scene failed to load, ` +
        "or the level's scene lost them.",
      3,
    );
  }
  // The position defaults to (0, 0) only so that it can be unpacked; it is printed only when the
  // count is above 0.
  const { inside = 0, at: [x, y] = [0, 0] } = level.spawn ?? {};
  if (inside > 0) {
    const cells = counted(inside, "solid cell");
    add(`The player starts inside solid ground at (${x}, ${y}): ${cells} overlap their body.`, 3);
  }
  if (outside > 0) {
    const names = outside_list.map(({ object, id, at: [x, y] }) => `${object} (${id}) at (${x}, ${y})`);
    add(`${outside} thing${plural(outside, "s stand", " stands")} outside the level: ${listed(names, 3)}.`);
  }
  const { count: holes = 0, materials = {}, at: cells = [] } = level.holes ?? {};
  if (holes > 0) {
    const names = listed(Object.keys(materials), 4);
    // An empty list gives an empty string, which also drops the " at" from the sentence below.
    const places = cells
      .slice(0, 3)
      .map(([x, y]) => `(${x}, ${y})`)
      .join(", ");
    add(
      `${counted(holes, "cell")} of ${names} have no tile drawn: holes in the ground${places && ` at ${places}`}.`,
      2,
      names ? `terrain material ${names}` : where,
    );
  }
  return [...findings, ...cameraFindings(level, where), ...(design ? groundingFindings(level, design) : [])];
}

/** Whether the camera can show what lies outside the level. */
function cameraFindings({ bounds, camera }: LevelFacts, where: string): Finding[] {
  if (!bounds || !camera) return [];
  const [x, y, width, height] = bounds;
  // Limits are four edges, while the bounds are a corner and a size, so the far edges have to be
  // added up before they are compared.
  const [left, top, right, bottom] = camera.limits;
  const [viewWidth, viewHeight] = camera.view;
  const findings: Finding[] = [];
  const past = (limit: number, distance: number) => (Math.abs(limit) >= NO_LIMIT ? Number.POSITIVE_INFINITY : distance);
  // Positive means that the camera reaches beyond the level: a right limit of 1200 against a level
  // from 0 to 1000 gives 200. A direction in which the level is no larger than the view is left
  // out here, as the size check below deals with that.
  const sides = [
    { side: "left", over: past(left, x - left), isLarger: width > viewWidth },
    { side: "right", over: past(right, right - (x + width)), isLarger: width > viewWidth },
    { side: "top", over: past(top, y - top), isLarger: height > viewHeight },
    { side: "bottom", over: past(bottom, bottom - (y + height)), isLarger: height > viewHeight },
  ]
    .filter(({ over, isLarger }) => isLarger && over > TOLERANCE_PX && !camera.still)
    .map(({ side, over }) =>
      Number.isFinite(over) ? `${Math.round(over)} px past the ${side} edge` : `past the ${side} edge (no limit there)`,
    );
  if (sides.length > 0) {
    findings.push({
      area: "level",
      kind: "problem",
      severity: 2,
      where: `${where} (the camera's limits)`,
      text: `The camera can show empty space ${listed(sides, 4)} of the level: its limits are wider than the level.`,
    });
  }
  // One finding covers both directions, and the width is named first when both are too small.
  const isNarrower = width < viewWidth - TOLERANCE_PX;
  if (isNarrower || height < viewHeight - TOLERANCE_PX) {
    const size = isNarrower
      ? `narrower than the screen (${width} px against ${viewWidth})`
      : `shorter than the screen (${height} px against ${viewHeight})`;
    const text = `The level is ${size}: empty space shows round it.`;
    findings.push({ area: "level", kind: "problem", severity: 2, where, text });
  }
  return findings;
}

/**
 * The two lists grow together, so an id and its gap share an index. Gaps are kept without their
 * sign.
 */
type Gaps = { ids: string[]; gaps: number[] };

/** Things that stand on the ground in the design and don't in the level. */
function groundingFindings({ grounding = [], tile }: LevelFacts, design: PlaytestDesign): Finding[] {
  // The thresholds are shares of a cell, so without a tile size nothing can be judged.
  if (!tile) return [];
  const [floating, placedHigh, sunk] = [new Map<string, Gaps>(), new Map<string, Gaps>(), new Map<string, Gaps>()];
  for (const { object, id, gap, layer } of grounding) {
    const known = design.objects.get(object);
    if (!known?.stands) continue;
    const into = (layer === "back" ? SINK_CELLS.back : SINK_CELLS.other) * tile;
    // A positive gap is air under the thing, a negative one is depth in the ground. With 32 px
    // tiles, more than 3.84 px is high, and from 28.16 px it counts as placed there.
    const isHigh = gap > Math.max(LEAST_FLOAT_PX, FLOAT_CELLS * tile);
    // A picture with empty rows under it floats by a part of a cell. What hangs a whole cell up was placed there, also when a
    // tail of it is drawn lower.
    const group = isHigh ? (gap >= (1 - FLOAT_CELLS) * tile ? placedHigh : floating) : -gap > into ? sunk : null;
    if (!group) continue;
    // Keyed by the design's name, so objects that share a name are reported together.
    const own = group.get(known.name) ?? { ids: [], gaps: [] };
    own.ids.push(id);
    own.gaps.push(Math.abs(gap));
    group.set(known.name, own);
  }
  const findings = (groups: Map<string, Gaps>, kind: Finding["kind"], text: (span: string) => string): Finding[] =>
    [...groups].map(([name, { ids, gaps }]) => {
      const who = ids.length > 1 ? `${ids.length} placements of ${name} are` : `${name} is`;
      const [least, most] = [Math.round(Math.min(...gaps)), Math.round(Math.max(...gaps))];
      const span = new Set(gaps).size === 1 ? `${least} px` : `${least}-${most} px`;
      // A note carries no severity: spreading false adds no key.
      return {
        area: "level",
        kind,
        ...(kind === "problem" && { severity: 2 as const }),
        where: `${name} (${listed(ids, 3)})`,
        text: `${who} ${text(span)}`,
      };
    });
  return [
    ...findings(
      floating,
      "problem",
      (span) =>
        `drawn floating ${span} over the ground: the picture has empty rows under it, or it's placed off its feet.`,
    ),
    ...findings(sunk, "problem", (span) => `drawn ${span} into the ground.`),
    ...findings(
      placedHigh,
      "note",
      (span) => `placed ${span} over the ground. That is fine for what flies, hangs or moves.`,
    ),
  ];
}

const HEAVY_DRAW_CALLS = 2000;

/** Whether the scene's lights burn, and whether it is heavy to draw. */
export function sceneFindings({ screens }: Playtest): Finding[] {
  // Many screens can show the same trouble. The first one to show it supplies the numbers and the
  // place, and later ones are dropped.
  const findings = new Map<string, Finding>();
  const add = (key: string, finding: Finding) => {
    if (!findings.has(key)) findings.set(key, finding);
  };
  for (const { scene } of screens) {
    if (!scene) continue;
    const { scene: where, lights, counts, draw_calls = 0 } = scene;
    if (lights && lights.placed > lights.max) {
      const dark = lights.placed - lights.max;
      const text = `The level places ${lights.placed} lights but only ${lights.max} may burn at once, so ${dark} are dark. Place fewer.`;
      add("many", { area: "light", kind: "problem", where, text });
    }
    // Needs an exact 0: a scene without lights, or one whose lit count is absent, isn't reported.
    if (counts && counts.lights > 0 && counts.lights_on === 0) {
      const text = `${counts.lights} lights are in the level and none of them is on.`;
      add("off", { area: "light", kind: "problem", where, text });
    }
    if (draw_calls > HEAVY_DRAW_CALLS) {
      add("heavy", { area: "level", kind: "note", text: `${draw_calls} draw calls in a frame: heavy for a 2D game.` });
    }
  }
  return [...findings.values()];
}
