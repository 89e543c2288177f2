/** The game's look before its art is drawn: the moodboard, its screenshot, and the snapshots of older games. */

import type { SnapshotAnswer } from "../../shared/art.ts";
import type { Design } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import type { Snapshot } from "../../shared/design/records/style.ts";
import { formatCents, imageCents } from "../../shared/planning/prices.ts";
import { byName, type ToolImage, type ToolOutput, toolError, toolOk } from "../../shared/tools/tool.ts";
import { counted } from "../../shared/words.ts";
import { pinImages, pinLibrary } from "../art/look/moodboard.ts";
import { newSnapshot, redrawShot } from "../art/look/snapshots.ts";
import { generateStyleFrame } from "../art/look/style-frame.ts";
import { artHost } from "../art/road/art-host.ts";
import { imagePath } from "../games/game-folder.ts";
import { plumoraNames } from "../models/names.ts";
import {
  DEFAULT_SNAPSHOT_SHOTS,
  frameScaleClaims,
  SNAPSHOT_SHOT_INFO,
  scaleFrameNote,
} from "../prompts/game-pictures.ts";
import { modelsFor } from "../session/charges.ts";
import { artJob, needKey } from "./call/art-job.ts";
import { applied } from "./call/edit-game.ts";
import type { ToolContext, ToolHandlers } from "./handler.ts";

/**
 * Caps only the game's own images that a snapshot is drawn after. Library ids aren't counted
 * against it.
 */
const MOST_IMAGES = 8;
/** The newest style references, which "game" stands for. */
const GAME_REFERENCES = 4;

/**
 * The three that draw follow one pattern: needKey first, then checks of the input, then artJob
 * with callbacks for the price, the drawing and the reply. Pinning and using a snapshot work with
 * pictures that exist already, so they skip both needKey and artJob.
 */
export const LOOKS_HANDLERS: Pick<
  ToolHandlers,
  "generate_style_frame" | "pin_to_moodboard" | "make_snapshot" | "redraw_snapshot" | "use_snapshot"
> = {
  async generate_style_frame({ prompt = "" }, call) {
    const refusal = await needKey(call);
    if (refusal) return refusal;
    const { game } = call;
    const moment = prompt.trim();
    const claims = frameScaleClaims(moment);
    // A description that states its own scale is turned away before the job begins, so no picture
    // is drawn for it. The error quotes each claim, so the caller knows which words to leave out.
    if (claims.length > 0) {
      const said = claims.map((claim) => `"${claim}"`).join(", ");
      return toolError(
        `Describe the moment, not its size or zoom: the screenshot is drawn at the game's own scale (${scaleFrameNote(game.design)}), and this description sets its own (${said}), which the picture would follow instead, so the game could never look like it. Say it again without them.`,
      );
    }
    return artJob(call, {
      ask: {
        title: "Draw the game's look: a screenshot of it",
        lines: moment ? [moment] : [],
      },
      price: () => pictureCents(call),
      start: () => generateStyleFrame(artHost(game), moment),
      answer(drawn) {
        if (!drawn.ok) return toolError(plumoraNames(drawn.error) || "The screenshot couldn't be drawn.");
        const text =
          "Drew the game's screenshot and pinned it at the top of the moodboard as its look: every picture drawn from now on is painted to fit it. Show it to the user; when they want another look, draw another (the newest leads).";
        const { imageId } = drawn;
        // The drawing can succeed without giving an image id; the reply is then the text alone,
        // since there is no file to show.
        if (!imageId) return toolOk(text);
        const path = imagePath(game.dir, imageId);
        return { ...toolOk(text), images: [{ path, label: "the game's screenshot", pixel: false }] };
      },
    });
  },

  async pin_to_moodboard({ library = [], images = [], notes = [] }, { game }) {
    const pictures = library.filter(Boolean);
    const own = images.filter(Boolean);
    // Blank ids were dropped above, so a list of nothing but blanks is refused like an empty one.
    if (pictures.length + own.length === 0) {
      return toolError("Nothing to pin: give library (search_library ids) or images (img_… ids in this game).");
    }
    const host = artHost(game);
    // The awaits run in turn, so the library's pictures are pinned before the game's own. One list
    // of notes serves both in that order: with 2 library pictures and 1 image, the image gets the
    // third note, which is why the slice starts at the number of pictures.
    const results = [
      ...(pictures.length > 0 ? [await pinLibrary(host, pictures, { notes })] : []),
      ...(own.length > 0 ? [await pinImages(host, own, { notes: notes.slice(pictures.length) })] : []),
    ];
    const ids = results.flatMap((result) => result.ids);
    // The final full stop is cut because errors are joined with "; " and the sentence below adds
    // its own.
    const errors = results.flatMap((result) => (result.ok ? [] : [result.error.replace(/\.$/, "")]));
    // The call fails only when neither group pinned anything; a single pinned picture makes it a
    // success.
    if (ids.length === 0) {
      const why = errors.join("; ") || "Nothing was pinned";
      return toolError(`${why}. search_library finds library pictures; images must be in this game.`);
    }
    const skipped = results.flatMap((result) => result.skipped);
    // Read after the pinning, so that the count includes the new pictures.
    const count = game.design.style.moodboard.length;
    const lines = [
      `Pinned ${counted(ids.length, "picture")} to the moodboard (${count} on it now): ${ids.join(", ")}.`,
      ...(skipped.length > 0
        ? [`Skipped ${skipped.join(", ")} (not found, not in this game, or on the board already).`]
        : []),
      "The user can move, resize and note them on the Style tab; generate_style_frame draws the game's own screenshot after the board, which every picture is then drawn to fit.",
    ];
    return toolOk(lines.join("\n"), { ids });
  },

  async make_snapshot({ style: preset, name, notes, palette, shots = [], shows = [], references = [] }, call) {
    const refusal = await needKey(call);
    if (refusal) return refusal;
    const { game } = call;
    // References are resolved before the job is set up, so an empty moodboard or an unknown pin is
    // reported without asking for a price or drawing.
    const from = snapshotRefsOf(game.design, references);
    if ("error" in from) return toolError(from.error);
    // Repeated kinds are counted once, and no kinds at all means the default set. This list feeds
    // the labels, the count and the price.
    const kinds = [...new Set(shots.length > 0 ? shots : DEFAULT_SNAPSHOT_SHOTS)];
    // Captions pair with shots by position: shows[1] belongs to shots[1]. A blank one leaves the
    // caption out, and with no shots given the list is empty, so shows has no effect.
    const wanted = shots.map((kind, at) => ({ kind, ...(shows[at]?.trim() && { caption: shows[at]?.trim() }) }));
    return artJob(call, {
      ask: {
        title: `Make a snapshot${name?.trim() ? `: ${name.trim()}` : ""}`,
        lines: kinds.map((kind) => SNAPSHOT_SHOT_INFO[kind].label),
        makes: { count: kinds.length, noun: "picture" },
      },
      price: () => kinds.length * pictureCents(call),
      // Options that weren't given are left out instead of being passed as undefined. A blank name
      // is left out too, but notes are tested against undefined, so an empty text still goes
      // through as the direction.
      start: () =>
        newSnapshot(artHost(game), {
          preset,
          ...from,
          ...(name?.trim() && { name: name.trim() }),
          ...(notes !== undefined && { direction: notes }),
          ...(palette && { palette }),
          ...(wanted.length > 0 && { shots: wanted }),
        }),
      answer: (made) => snapshotReport(call, made, "Made the snapshot"),
    });
  },

  async redraw_snapshot({ snapshot: reference, shot, shows }, call) {
    const refusal = await needKey(call);
    if (refusal) return refusal;
    const { game } = call;
    // An unknown snapshot throws here, before the job is set up, so the rest can rely on the id
    // and name.
    const { id, name } = snapshotNamed(game.design, reference);
    return artJob(call, {
      ask: { title: `Redraw a picture of ${name}`, lines: [SNAPSHOT_SHOT_INFO[shot].label] },
      price: () => pictureCents(call),
      start: () => redrawShot(artHost(game), id, shot, shows?.trim() || undefined),
      answer: (made) => snapshotReport(call, made, "Redrew a picture of"),
    });
  },

  async use_snapshot({ snapshot: reference }, { game }) {
    const { id, name } = snapshotNamed(game.design, reference);
    // The whole look changes through one edit. The reply is given as a function of the design, so
    // it describes the style that applied hands to it.
    const used = await applied(
      game,
      { type: "snapshot.use", id },
      ({ style: { preset, direction, palette, references } }) => {
        // Only the parts that are there get named: with a direction but an empty palette, the
        // phrase is the sprite style and "its notes", with no mention of colours.
        const look = [
          `${preset ?? "its"} sprite style`,
          ...(direction ? ["its notes"] : []),
          ...(palette.length > 0 ? [counted(palette.length, "colour")] : []),
        ].join(", ");
        return `"${name}" is the game's look now: ${look}, and ${counted(references.length, "style reference")} (its pictures first). Art drawn in another look keeps it until it's redrawn.`;
      },
      { id },
    );
    // A failed edit keeps its own error, followed by the tools that can draw the pictures.
    return used.ok ? used : toolError(`${used.error}. make_snapshot or redraw_snapshot draws its pictures.`);
  },
};

/** What one picture costs that the artist draws. */
export function pictureCents({ deps, game }: ToolContext): number {
  // This is the price of one picture, so callers multiply it: a snapshot of 3 kinds costs 3 times
  // this. It depends on the game's style and on the image model in the settings, and changes with
  // either.
  return imageCents(game.design.style, "key", modelsFor(deps.settings).image);
}

/**
 * Tries the id first and then the name, so an id wins if it is also another snapshot's name. It
 * throws when neither fits, which spares callers a check, and the message lists the snapshots
 * there are.
 */
function snapshotNamed({ style: { snapshots } }: Design, reference: string): Snapshot {
  const wanted = reference.trim();
  const found = byId(snapshots).get(wanted) ?? byName(snapshots, wanted);
  if (found) return found;
  const known = snapshots.map(({ id, name }) => `${name} (${id})`).join(", ");
  const others = known ? `Snapshots: ${known}.` : "There are none yet: make_snapshot makes one.";
  throw new Error(`No snapshot "${wanted}". ${others}`);
}

/** The pictures that a snapshot is drawn after: those of the library by their ids there, the game's own by theirs. */
function snapshotRefsOf(
  { style }: Design,
  references: readonly string[],
): { library: string[]; images: string[] } | { error: string } {
  // Puts the pins in reading order, top row first and left to right within the same y. The order
  // matters because the cap at the end keeps the first images. toSorted returns a new array, so
  // the board itself isn't reordered.
  const pins = style.moodboard.toSorted((a, b) => a.y - b.y || a.x - b.x);
  const library: string[] = [];
  const images: string[] = [];
  // Each reference is either a keyword, a pin or a library id. The keywords match in any case,
  // while the "pin_" prefix must be lower case. Blanks are skipped, and whatever is left is taken
  // as a library id without being looked up here.
  for (const reference of references.map((given) => given.trim())) {
    const name = reference.toLowerCase();
    if (name === "moodboard") {
      if (pins.length === 0) {
        return {
          error:
            "The moodboard is empty: pin_to_moodboard puts pictures on it (or the user drops them on the Style tab).",
        };
      }
      images.push(...pins.map(({ image }) => image.id));
    } else if (name === "game") {
      if (style.references.length === 0) {
        return {
          error:
            "The game has no style references yet: give library ids (search_library) or the moodboard, or leave references out.",
        };
      }
      images.push(...style.references.slice(-GAME_REFERENCES).map(({ id }) => id));
    } else if (reference.startsWith("pin_")) {
      // A pin's id only stands for its place on the board, so it is swapped for the id of the
      // image it holds. One unknown pin fails the whole list.
      const pin = byId(pins).get(reference);
      if (!pin) return { error: `No pin ${reference} on the moodboard: view_style lists them.` };
      images.push(pin.image.id);
    } else if (reference) library.push(reference);
  }
  // Duplicates go before the cut, so an image named twice takes one place. With 7 pins and then 4
  // other images from "game" there are 11, and the cut to 8 keeps all the pins but just the first
  // of the 4.
  return { library, images: [...new Set(images)].slice(0, MOST_IMAGES) };
}

/**
 * Shared by making and redrawing, which differ only in the verb. It looks the snapshot up in the
 * design by the answer's id, and then sorts the answer's shots into drawn and failed.
 */
function snapshotReport(call: ToolContext, made: SnapshotAnswer, verb: string): ToolOutput {
  const { game } = call;
  const snapshot = byId(game.design.style.snapshots).get(made.id ?? "");
  // Without a snapshot in the design there is nothing to list, so the answer's own error is the
  // whole reply, or a general one if it has none.
  if (!snapshot) return toolError(plumoraNames(made.error ?? "") || "The snapshot couldn't be made.");
  const drawn = made.shots.filter(({ ok }) => ok).map(({ kind }) => kind);
  const failed = made.shots.flatMap((shot) =>
    shot.ok ? [] : [`${shot.kind} (${plumoraNames(shot.error) || "unknown"})`],
  );
  const labels = drawn.map((kind) => SNAPSHOT_SHOT_INFO[kind].label.toLowerCase()).join(", ");
  // The price covers only the pictures that were drawn: with 3 asked for and 1 failed, it is twice
  // the price of one.
  const price = drawn.length > 0 ? `, ${formatCents(drawn.length * pictureCents(call))}` : "";
  const lines = [
    `${verb} "${snapshot.name}" (${snapshot.id}): ${labels || "nothing"} drawn${price}.`,
    ...(failed.length > 0 ? [`Failed: ${failed.join("; ")}. redraw_snapshot tries one again.`] : []),
    ...(made.ok && made.error ? [`Note: ${made.error}.`] : []),
    ...(drawn.length > 0
      ? ["Show them to the user (they're on the Style tab); use_snapshot makes it the game's look."]
      : []),
  ];
  // A snapshot with no picture drawn counts as a failure even though it exists. The lines are
  // built first so that the error still carries its id and the reason for each failed shot.
  if (drawn.length === 0) return toolError(lines.join(" "));
  // Shows only what this call drew. After a redraw the snapshot may hold other shots as well, and
  // the test against drawn keeps those out of the reply.
  const images = snapshot.shots.flatMap(({ kind, image }): ToolImage[] => {
    if (!image || !drawn.includes(kind)) return [];
    const label = `${snapshot.name} · ${SNAPSHOT_SHOT_INFO[kind].label}`;
    return [{ path: imagePath(game.dir, image.id), label, pixel: false, max: 1024 }];
  });
  return { ok: true, text: lines.join("\n"), data: { id: snapshot.id }, images };
}
