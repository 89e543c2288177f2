/** New pictures on the moodboard: from the reference library or from this game, where they cover nothing. */
import type { PinResult } from "../../../shared/art.ts";
import { newId } from "../../../shared/design/keys.ts";
import { markerInPrompt } from "../../../shared/design/node-facts.ts";
import type { ImageRef } from "../../../shared/design/records/image.ts";
import type { MoodPin } from "../../../shared/design/records/style.ts";
import { fail } from "../../../shared/edits/edit.ts";
import { pinWidth, placeNew, type Size, USUAL_ASPECT } from "../../../shared/look/moodboard.ts";
import type { Point } from "../../../shared/pictures/raster.ts";
import { library, titleOf } from "../library/library.ts";
import { entryPicture } from "../library/library-pictures.ts";
import { type ArtHost, uploaded } from "../road/art-host.ts";

/**
 * Turns chosen pictures into pins that overlap nothing already on the board. The two entry points,
 * one for the reference library and one for the game's own images, each build a list of pictures
 * and hand it to the shared pinning step, which measures, places and adds them in a single edit.
 * Ids that can't be used are collected and returned as skipped, so one bad id doesn't stop the
 * others. Placement depends on the board as it was read, so the edit is repeated with fresh places
 * whenever the board has changed in between.
 */
const MOST_AT_ONCE = 24;
/**
 * Cuts both the note and the source text of a pin.
 */
const NOTE_LENGTH = 200;

/**
 * One shared object, because the retry recognises it by identity: a new failure with the same text
 * would not match.
 */
const STALE = fail("stale");

type NewPin = { image: ImageRef; note?: string; source?: string };

function failed(error: string, skipped: string[] = []): PinResult {
  return { ok: false, ids: [], skipped, error };
}

/** Pins stored pictures, all in one change. */
export async function pinPictures(host: ArtHost, pictures: readonly NewPin[], at?: Point): Promise<PinResult> {
  if (pictures.length === 0) return failed("nothing to pin");
  // A picture whose aspect is unknown is measured with the usual one, so placing can go on.
  const aspectOf = async ({ id }: ImageRef) => (await host.aspectOf(id)) ?? USUAL_ASPECT;
  const sizes = pictures.map(async ({ image }) => {
    const aspect = await aspectOf(image);
    // Aspect is width over height: a width of 300 at aspect 1.5 gives a height of 200.
    return { w: pinWidth(aspect), h: pinWidth(aspect) / aspect };
  });
  // Measured once, outside the loop, since a changed board doesn't alter the new pictures' sizes.
  const known = await Promise.all(sizes);
  for (;;) {
    // Kept by reference: the edit below compares this very array with the live one.
    const board = host.design.style.moodboard;
    // Pins store only their width, so the height is worked out again from the picture.
    const boxes = board.map(async ({ x, y, w, image }) => ({ x, y, w, h: w / (await aspectOf(image)) }));
    const places = placeNew(await Promise.all(boxes), known, at);
    const pins = pictures.map(({ image, note = "", source }, i): MoodPin => {
      const told = source && { source: source.slice(0, NOTE_LENGTH) };
      const { x, y } = places[i] as Point;
      return { id: newId("pin_"), image, x, y, w: (known[i] as Size).w, note: note.slice(0, NOTE_LENGTH), ...told };
    });
    // The check runs within the edit, after the awaits above, so places worked out for an older
    // board are not applied.
    const result = await host.edit(({ style }) => (style.moodboard === board ? { type: "mood.pin", pins } : STALE));
    if (result === STALE) continue; // something was pinned or moved meanwhile
    return result.ok ? { ok: true, ids: pins.map(({ id }) => id), skipped: [] } : failed(result.error);
  }
}

/** `notes` belong to the pictures one by one. */
type PinOptions = { notes?: readonly string[]; at?: Point };

/** Pins pictures of the reference library that aren't there yet. */
export async function pinLibrary(host: ArtHost, ids: readonly string[], options: PinOptions = {}): Promise<PinResult> {
  if (ids.length === 0) return failed("no library pictures given");
  if (host.session.refusal !== null) return failed(host.session.refusal);
  const found = await library();
  if (!found) {
    const error = "There's no game art library on this computer (Plumora looks for it in your plumora-refs folder).";
    return failed(error, [...ids]);
  }
  // A library picture is recognised by its source text, not by its image id.
  const there = new Set(host.design.style.moodboard.map(({ source }) => source));
  const pins: NewPin[] = [];
  const skipped: string[] = [];
  // The index counts skipped ids too, so each note stays with its own picture.
  for (const [place, id] of ids.slice(0, MOST_AT_ONCE).entries()) {
    const entry = found.entries.find((one) => one.id === id);
    const source = entry && `${titleOf(found, entry.game)} · ${entry.name}`;
    const png =
      entry && !there.has(source) ? await entryPicture(host.pictures, found, entry, 1).catch(() => null) : null;
    // Covers an unknown id, one already pinned and a picture that failed to load.
    if (!png || !source) {
      skipped.push(id);
      continue;
    }
    // Noted at once, so the same id given twice is pinned once and skipped the second time.
    there.add(source);
    const image = uploaded(await host.storeImage(png), `Library: ${source}`);
    pins.push({ image, source, ...noteAt(options, place) });
  }
  const why = "none of those could be pinned (not in the library, or already on the board)";
  // The skipped list comes last in the spread, or the empty one from pinning would replace it.
  return pins.length > 0 ? { ...(await pinPictures(host, pins, options.at)), skipped } : failed(why, skipped);
}

/** Pins pictures of this game. Of an object's drawing, only the figure. */
export async function pinImages(host: ArtHost, ids: readonly string[], options: PinOptions = {}): Promise<PinResult> {
  if (host.session.refusal !== null) return failed(host.session.refusal);
  const { title, board } = host.design;
  const pins: NewPin[] = [];
  const skipped: string[] = [];
  for (const [place, id] of ids.slice(0, MOST_AT_ONCE).entries()) {
    // The form of the id is tested first, so a malformed one never reaches the host.
    const png = /^img_[a-z0-9]+$/.test(id) && (await host.takeUp(id)) ? await host.readImage(id) : null;
    if (!png) {
      skipped.push(id);
      continue;
    }
    const object = board.find(({ image }) => image?.id === id);
    // Only a generated picture that is an object's current image is cut out; any other is pinned
    // as it is.
    const figure = object?.image?.source === "generated" ? await figureOf(host, png, object.image) : null;
    // A cut-out figure is stored as a new image, while a picture without one keeps its id.
    const image = uploaded(figure ? await host.storeImage(figure) : id);
    pins.push({ image, ...(object && { source: `${title} · ${object.name}` }), ...noteAt(options, place) });
  }
  if (pins.length === 0) return failed("none of those images are in this game", skipped);
  return { ...(await pinPictures(host, pins, options.at)), skipped };
}

/** A drawn figure without its backdrop, and without the marker that later art would copy; null when there is no backdrop. */
async function figureOf(host: ArtHost, png: Uint8Array, { prompt, views }: ImageRef): Promise<Uint8Array | null> {
  const marker = markerInPrompt(prompt);
  const clean = marker ? await host.pictures.run("withoutMarker", png, marker, views ? 3 : 1) : png;
  return host.pictures.run("figureOf", clean);
}

function noteAt({ notes }: PinOptions, place: number): { note?: string } {
  // A missing or blank note leaves the field out altogether.
  const note = notes?.[place]?.trim();
  return note ? { note } : {};
}
