/** A game reference as Markdown, for an AI. Numbers keep the reference's own units. */
import { uiThemeText } from "../design/records/ui-theme.ts";
import type { GameReference, Measure } from "./reference.ts";
import { REFERENCE_PARTS, type ReferencePart, referenceGaps } from "./references.ts";

/** The whole text: what the game is, then the parts asked for, or all of them. */
export function referenceText(ref: GameReference, parts: readonly string[] = []): string {
  // The head is there whatever parts are asked for, so a list of unknown names gives the head and
  // no error.
  const head = [`# ${ref.name} (${ref.genre}, ${ref.angle} view)`, ref.summary, "", "Pillars:", bullets(ref.pillars)];
  // An empty list means all parts. Otherwise they come in the order asked for, and a part named
  // twice is told twice.
  const asked = parts.length > 0 ? parts : REFERENCE_PARTS;
  return blocks([head.join("\n"), ...asked.map((part) => partText(ref, part))]);
}

/** One part's text; nothing for a name that is no part, or a part that the reference has nothing on. */
export function partText(ref: GameReference, part: string): string | undefined {
  // `part` can be any string. Looking at own keys only keeps a name such as "toString" from
  // reaching a method that every object inherits.
  return Object.hasOwn(PARTS, part) ? PARTS[part as ReferencePart](ref) : undefined;
}

/**
 * A value of 7.5 in "ph", found "exact" and without a note, reads "7.5 ph (exact)".
 */
function measure({ value, unit, how, note }: Measure): string {
  return `${value} ${unit} ${source(how, note)}`;
}

function bullets(lines: readonly string[]): string {
  return lines.map((line) => `- ${line}`).join("\n");
}

/**
 * An empty note takes its colon with it, so no "(exact: )" is left.
 */
function source(how: Measure["how"], note: string): string {
  return note ? `(${how}: ${note})` : `(${how})`;
}

/**
 * Drops undefined and empty texts before joining. This lets a part return "" to vanish without
 * leaving a gap of blank lines.
 */
function blocks(texts: readonly (string | undefined)[]): string {
  return texts.filter(Boolean).join("\n\n");
}

/**
 * The title stands even over an empty list, so a caller that wants neither has to test the list
 * first, as `look` does with its areas.
 */
function titledList(title: string, lines: readonly string[]): string {
  return `${title}\n${bullets(lines)}`;
}

function percentOf(fraction: number): string {
  return `${Math.round(fraction * 100)}%`;
}

/**
 * The key type demands an entry for each name in `REFERENCE_PARTS`. The entries are functions, so
 * a part's text is built only when it is asked for.
 */
const PARTS: Record<ReferencePart, (ref: GameReference) => string> = {
  look({ look }) {
    const { pixel, areas, area } = look;
    // Begins with a space because it continues the line on the sprite style.
    const size = pixel
      ? ` Pixel art: the screen is ${pixel.screenHeight} art pixels high, the player ${pixel.playerHeight}, tiles ${pixel.tile}. ${pixel.onTop}`
      : "";
    return blocks([
      `## Look\n${look.direction}`,
      `Nearest sprite style: ${look.preset}.${size}`,
      titledList(
        "Palette:",
        look.palette.map(({ role, colors }) => `${role}: ${colors.join(" ")}`),
      ),
      titledList("Lighting:", look.lighting),
      titledList("Depth, back to front:", look.depth),
      `Characters: ${look.characters}\nEnemies: ${look.enemies}\nTerrain: ${look.terrain}\nProps: ${look.props}`,
      titledList("Effects:", look.effects),
      areas.length > 0 ? titledList("Areas:", areas) : "",
      area ? `The engine's area look that comes closest (for the game's own code): ${JSON.stringify(area)}` : "",
    ]);
  },

  camera({ camera: { width, height, playerAt, notes } }) {
    // Told only when both sizes are known. The space at its end parts it from the sentence on the
    // player.
    const screen =
      width && height ? `The screen is ${measure(width)} wide and ${measure(height)} high (ph = player heights). ` : "";
    // The test is on the place as a whole, so a player at 0 across is still told. A fraction of
    // 0.34 reads "34%".
    const player = playerAt
      ? `The player sits at ${percentOf(playerAt.x)} across and ${percentOf(playerAt.y)} down while running.`
      : "";
    // The line break comes only after a sentence; without one the notes follow the heading
    // directly.
    return `## Camera\n${screen}${player}${screen || player ? "\n" : ""}${bullets(notes)}`;
  },

  movement({ movement }) {
    // The empty text makes `blocks` leave out the part, heading included.
    if (!movement) return "";
    const { run, jumpHeight, jumpDistance, timeToApex, abilities, feel, notes } = movement;
    const top = timeToApex ? ` Time to the top of a held jump: ${measure(timeToApex)}.` : "";
    const lines = [
      "## Movement",
      `Run: ${measure(run)}. Jump height: ${measure(jumpHeight)}. Jump distance: ${measure(jumpDistance)}.${top}`,
      titledList(
        "Abilities:",
        abilities.map(
          ({ name, kind, value, note }) => `${name} (${kind}${value ? `, ${measure(value)}` : ""}): ${note}`,
        ),
      ),
    ];
    if (feel.length > 0) {
      // The unit "x" becomes a sign right after the number, as in "2.7×"; other units follow a
      // space, as in "0.12 s".
      const numbers = feel.map(
        ({ key, value, unit, how, note }) => `${key} ${value}${unit === "x" ? "×" : ` ${unit}`} ${source(how, note)}`,
      );
      lines.push(`Feel (the game's Movement mechanic, which apply_reference sets): ${numbers.join("; ")}.`);
    }
    return [...lines, bullets(notes)].join("\n");
  },

  combat({ combat }) {
    return blocks([
      `## Combat\n${combat.loop}`,
      titledList("Weapons and skills:", combat.weapons),
      titledList(
        "Feedback:",
        combat.feedback.map(({ what, note, timing }) => `${what}: ${note}${timing ? ` (${measure(timing)})` : ""}`),
      ),
      titledList("Enemies:", combat.enemies),
      `Game feel settings that come closest (for the game's own code): ${JSON.stringify(combat.juice)}.`,
    ]);
  },

  hud({ hud }) {
    return [
      "## HUD",
      hud.style,
      bullets(hud.elements.map(({ what, where, look }) => `${what} (${where}): ${look}`)),
      `The widgets that come closest (for the game's own code): ${JSON.stringify(hud.widgets)}`,
    ].join("\n");
  },

  ui({ ui: { fonts, panels, prompts, colors, theme } }) {
    // Fonts and prompts can be missing, so the lines are gathered one by one and no label is left
    // without its text.
    const lines = ["## UI"];
    if (fonts) lines.push(`Headings: ${fonts.headings}`, `Body: ${fonts.body}`, `Keys: ${fonts.keys}`);
    lines.push(`Panels: ${panels}`);
    if (prompts) lines.push(`Prompts: ${prompts}`);
    lines.push(`Colours: ${colors.map(({ role, color }) => `${role} ${color}`).join(", ")}`);
    // A theme that yields no words adds no line.
    const words = uiThemeText(theme);
    if (words) lines.push(`The engine's UI look that comes closest (style.ui, which apply_reference sets): ${words}.`);
    return lines.join("\n");
  },

  screens: ({ screens }) =>
    titledList(
      "## Screens",
      screens.map(({ name, layout }) => `${name}: ${layout}`),
    ),

  flow: ({ flow }) => ["## The loop", ...flow.map((step, index) => `${index + 1}. ${step}`)].join("\n"),

  systems: ({ systems }) =>
    titledList(
      "## Systems",
      systems.map(({ name, what }) => `${name}: ${what}`),
    ),

  levels: ({ levels: { structure, traversal, rooms } }) =>
    ["## Levels", structure, titledList("Traversal:", traversal), titledList("Rooms:", rooms)].join("\n"),

  gaps(ref) {
    // The heading counts the gaps against all of `support`, for example 11 of 45, so that a reader
    // sees how much does work.
    const gaps = referenceGaps(ref);
    return [
      `## What the engine can't do yet (${gaps.length} of ${ref.support.length})`,
      bullets(gaps.map(({ feature, status, area, how }) => `${feature} [${status}, ${area}]: ${how}`)),
      "Build these in the game's own code, approximate them, or tell the user they're missing.",
    ].join("\n");
  },
};
