/** Looking at an object, at what the user has selected, and at the pictures that steer the game's look. */

import { animatesBy, isRigged } from "../../shared/brief/animation-methods.ts";
import type { Design } from "../../shared/design/design.ts";
import { sheetFor } from "../../shared/design/node-facts.ts";
import type { Animation } from "../../shared/design/records/animation.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { FACINGS } from "../../shared/design/records/primitives.ts";
import type { Rig } from "../../shared/design/records/rig.ts";
import type { MoodPin, Snapshot } from "../../shared/design/records/style.ts";
import { directionOf } from "../../shared/references/references.ts";
import { type ToolImage, toolOk } from "../../shared/tools/tool.ts";
import { counted } from "../../shared/words.ts";
import { hasImage, imagePath } from "../games/game-folder.ts";
import type { ProjectSession } from "../session/project-session.ts";
import { objectOf } from "./call/find-object.ts";
import { noteDesign, noteTexts } from "./call/texts-read.ts";
import { blueprintReport, selectionReport } from "./design/blueprint.ts";
import type { ToolHandlers } from "./handler.ts";
import { objectPictures } from "./object-pictures.ts";
import { artModelLine, videoModelLine } from "./scale.ts";

/**
 * The caps on pictures apply before the files are looked for, so a missing file isn't replaced by
 * the next one. An answer of view_style carries at most 4 references and 3 pins.
 */
const REFERENCES_SHOWN = 4;
/**
 * Limits the text lines only: of 30 pins, 24 are listed and the last line says that there are 6
 * more.
 */
const PINS_LISTED = 24;
const PINS_SHOWN = 3;
/** A rig whose rest pose is less like the picture than this wants new parts. */
const GOOD_MATCH = 0.7;

export const VIEWING_HANDLERS: Pick<ToolHandlers, "view_object" | "get_selection" | "view_style"> = {
  async view_object({ id }, { deps, game, caller }) {
    const { design, generating } = game;
    const object = objectOf(design, id);
    const { name, kind, image, imagePrompt, description, rig } = object;
    const blueprint = blueprintReport(design, object, { busy: generating, model: deps.settings.models.image });
    // Gathered before the check for art, because an object without an image can still have a
    // concept sheet to attach.
    const images = await objectPictures(game, object, deps.pictures);
    // This answer leaves before noteTexts, so it records no prompt or description as read by the
    // caller.
    if (!image) {
      const sheet = images.length > 0 ? "; its concept sheet is attached" : "";
      return { ...toolOk(`${name} has no art yet${sheet}.\n${blueprint}`), images };
    }
    const labels = `Images in order: ${images.map(({ label }) => label).join(", ")}.`;
    // A stored rig isn't enough: the design must also animate the object by it. Otherwise the
    // object's own animations are told.
    const moves = rig && isRigged(design, object) ? rigLines(rig) : [animationsLine(design, object)];
    // Records the same text that the first line below shows: the prompt, or the description when
    // the prompt is empty. The two choices have to change together.
    await noteTexts(game, caller, [imagePrompt ? { id, imagePrompt } : { id, description }]);
    const lines = [`${name} (${kind}): ${imagePrompt || description}`, ...moves, labels, blueprint];
    return { ...toolOk(lines.join("\n")), images };
  },

  get_selection(_, { deps, game }) {
    // Only one game is in the window, and it may be none. A call for another game is still
    // answered as a success, with open set to false, so the caller can tell this from an empty
    // selection.
    if (deps.games.window !== game.id) {
      const text = "This game isn't open in the app's window right now, so nothing in it is selected.";
      return toolOk(text, { open: false, selection: [] });
    }
    const { text, data } = selectionReport(game.design, game.context);
    return toolOk(text, { open: true, ...data });
  },

  async view_style(_, { deps, game, caller }) {
    const { style } = game.design;
    const { references, snapshots, moodboard } = style;
    await noteDesign(game, caller, { sections: ["style"] });
    const { image, painter, video } = deps.settings.models;
    // Sorts a copy, so the design's own order stays. Pins go from top to bottom and, at the same
    // height, from left to right: (50, 0), (0, 20), (10, 0) become (10, 0), (50, 0), (0, 20).
    const pins = moodboard.toSorted((a, b) => a.y - b.y || a.x - b.x);
    // With several frames on the board, the last in this order counts, which is the lowest one.
    const frame = pins.findLast((pin) => pin.frame);
    // The frame goes first so that the cap can't cut it off: of A, B, C and frame D, the pictures
    // shown are D, A and B.
    const shown = [...(frame ? [frame] : []), ...pins.filter((pin) => pin !== frame)].slice(0, PINS_SHOWN);
    const steering = await existing(
      game,
      references
        .slice(0, REFERENCES_SHOWN)
        .map(({ id, prompt }) => ({ id, label: prompt.trim() || "reference", max: 1024 })),
    );
    const liked = await existing(
      game,
      shown.map((pin) => ({
        id: pin.image.id,
        label: pin.frame ? "The game's screenshot (its look)" : `Moodboard · ${pin.note || pin.source || pin.id}`,
        max: 768,
      })),
    );
    const more = liked.length > 0 ? `, then ${liked.length} from the moodboard` : "";
    const lines = [
      `Style: ${style.preset ?? "not chosen"}, camera ${style.camera ?? "not chosen"}, quality ${style.quality}.`,
      ...(directionOf(style) ? [`Notes: ${directionOf(style)}`] : []),
      bibleLine(style),
      `Pictures are drawn by ${artModelLine(image)}; backgrounds by ${artModelLine(painter)}; video animations by ${videoModelLine(video)} (set_art_models switches them).`,
      ...snapshotLines(snapshots, style.snapshot),
      ...moodboardLines(pins),
      frame
        ? `The game's screenshot (${frame.id}, on the moodboard) is its look: every picture is drawn to fit it.`
        : "No screenshot of the game yet: generate_style_frame draws one after the moodboard, which every picture is then drawn to fit (draw it before the game's objects).",
      steering.length > 0
        ? `Style references (${references.length} in all, first ${steering.length} below${more}).`
        : "No style references yet: the user can drop screenshots of games they love on the Style tab.",
    ];
    // References come before the moodboard, in the order that the text announces them.
    return { ...toolOk(lines.join("\n")), images: [...steering, ...liked] };
  },
};

/** Those whose files are there, in full or as thumbnails. */
async function existing(
  game: ProjectSession,
  wanted: readonly { id: string; label: string; max: number }[],
): Promise<ToolImage[]> {
  // Promise.all keeps the order of what was wanted, whichever check ends first. A picture without
  // a file becomes an empty list, which flat then drops.
  const found = await Promise.all(
    wanted.map(async ({ id, label, max }) => {
      // The full picture is preferred, and the thumbnail is looked for only when that one is
      // missing.
      const variant = (await hasImage(game.dir, id)) ? undefined : "thumb";
      const isThere = variant === undefined || (await hasImage(game.dir, id, variant));
      return isThere ? [{ path: imagePath(game.dir, id, variant), label, pixel: false, max }] : [];
    }),
  );
  return found.flat();
}

function bibleLine({ palette, bible }: Design["style"]): string {
  const colours = palette.length > 0 ? palette.join(" ") : "";
  // The rules keep this fixed order, and one that is missing or empty is left out. With only
  // shading set to "soft", the text is "shading: soft".
  const rules = (["line", "shading", "proportions"] as const).flatMap((rule) => {
    return bible?.[rule] ? [`${rule}: ${bible[rule]}`] : [];
  });
  // The hint appears only when none of the three is written; a single one replaces it.
  const written =
    rules.join("; ") ||
    "no line, shading or proportions written yet: look at the game's screenshot and write them (set_style line, shading, proportions)";
  const known = colours ? `palette ${colours}` : "no palette yet (the game's screenshot gives it one)";
  return `Art bible: ${known}; ${written}.`;
}

function snapshotLines(snapshots: readonly Snapshot[], inUse: string | undefined): string[] {
  if (snapshots.length === 0) return [];
  // The id in use may be unset or match no snapshot. Then the head gives the count alone and no
  // line is marked.
  const used = snapshots.find(({ id }) => id === inUse);
  const head = `Snapshots (${snapshots.length}${used ? `; in use: ${used.name}` : ""}):`;
  return [head, ...snapshots.map((snapshot) => snapshotLine(snapshot, snapshot === used))];
}

function snapshotLine({ id, name, preset, shots, direction }: Snapshot, isUsed: boolean): string {
  const drawn = shots.map(({ kind, image }) => (image ? kind : `${kind} (not drawn)`)).join(", ");
  const notes = direction ? `; notes: ${direction.slice(0, 160)}` : "";
  return `- ${name} (${id})${isUsed ? " · IN USE" : ""}: ${preset ?? "no sprite style"}; ${drawn}${notes}`;
}

/**
 * Expects pins that are already sorted, since the heading promises them from top to bottom.
 */
function moodboardLines(pins: readonly MoodPin[]): string[] {
  if (pins.length === 0) {
    return [
      "The moodboard is empty: the user drops pictures they like on the Style tab, or pin_to_moodboard pins library pictures.",
    ];
  }
  // The source stands in for a missing note and follows in brackets when both are there: "fog"
  // from "web" gives "fog (web)", without the note just "web".
  const lines = pins.slice(0, PINS_LISTED).map(({ id, note, source }) => {
    return `- ${id}: ${note || source || "(no note)"}${note && source ? ` (${source})` : ""}`;
  });
  if (pins.length > PINS_LISTED) lines.push(`…and ${pins.length - PINS_LISTED} more`);
  return [`Moodboard (${counted(pins.length, "picture")}, top to bottom):`, ...lines];
}

function animationsLine(design: Design, object: BoardNode): string {
  const filmed = animatesBy(design, object) === "video";
  const how = filmed ? " (made from video clips: generate_animations makes a clip per animation)" : "";
  return `Animations${how}: ${object.animations.map(animationText).join("; ") || "none"}.`;
}

function animationText(animation: Animation): string {
  const { name, sheet, fps, events } = animation;
  const hit = events.find(({ type }) => type === "hit");
  // Steps follow the playing order where there is one: a sheet of 6 frames with an order of 10
  // entries has 10 steps.
  const steps = sheet?.order?.length ?? sheet?.frames;
  // Put together for each animation but used only when its sheet comes from video, so missing
  // steps never reach the text.
  const film = `from video, ${steps} steps at ${fps} fps${hit ? `, hit at step ${hit.frame}` : ""}; `;
  const made = FACINGS.filter((facing) => sheetFor(animation, facing)).join(", ");
  return `${name} (${made ? `${sheet?.video ? film : ""}${made}` : "not made yet"})`;
}

function rigLines({ plan, parts, match, anims, sockets }: Rig): string[] {
  const names = parts.map(({ name, of }) => (of === undefined ? name : `${name} (copy of ${of})`)).join(", ");
  const drawn = parts.filter(({ image }) => image);
  // A part that copies another needs no drawing of its own, so it isn't reported as undrawn.
  const undrawn = parts.filter(({ of, image }) => of === undefined && !image).map(({ name }) => name);
  const missing = undrawn.length > 0 ? ` Not drawn yet: ${undrawn.join(", ")} (generate_rig).` : "";
  const poor = ": the drawn parts don't match the image well (generate_rig redraws them)";
  const moves = anims.map(({ name, length, loop, events }) => {
    const marks = events.map(({ type, t }) => `${type}@${t}`).join(" ");
    return `${name} ${length}s${loop ? " loop" : ""}${marks && ` [${marks}]`}`;
  });
  // A known match is told in percent, and the unrounded value is what is compared: 0.697 shows as
  // 70% and still counts as poor. Without a match, the hint to fit the rig appears only once some
  // part is drawn.
  return [
    `Cut-out rig, plan ${plan}: parts ${names}.${missing}`,
    ...(match !== undefined
      ? [`Its rest pose matches its image ${Math.round(match * 100)}%${match < GOOD_MATCH ? poor : ""}.`]
      : drawn.length > 0
        ? ["Not fitted to its image yet (fit_rig, free)."]
        : []),
    `Animations: ${moves.join("; ")}.`,
    ...(sockets.length > 0 ? [`Sockets: ${sockets.map(({ name, part }) => `${name} on ${part}`).join(", ")}.`] : []),
  ];
}
