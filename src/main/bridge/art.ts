/*
 * Answers the window's requests for pictures, rigs, animations, terrain, covers and looks. Each
 * argument first passes a reader, which either makes a usable value of it or throws, so that
 * handlers work with checked types. Most handlers then open the game's session, wrap it as an art
 * host and pass it on to the function that does the work. The readers are of two kinds: what a
 * request can't do without is refused, while optional things that don't fit are dropped or cut to
 * a limit.
 */
import {
  MOST_ANIMATIONS,
  MOST_OBJECTS,
  type ShotKind,
  type SnapshotRequest,
  type UploadTarget,
} from "../../shared/art.ts";
import { isOwnMove } from "../../shared/design/records/animation.ts";
import { SpriteStyle } from "../../shared/design/records/primitives.ts";
import { RigPlan } from "../../shared/design/records/rig-part.ts";
import { ElementRef } from "../../shared/design/records/story.ts";
import { SNAPSHOT_SHOTS } from "../../shared/design/records/style.ts";
import { recordOf } from "../../shared/record.ts";
import type { Deps } from "../app/deps.ts";
import { generateAnimations } from "../art/animations/animate.ts";
import { searchForWindow } from "../art/library/library-pictures.ts";
import { generateCover, previousCover, setCoverPicture } from "../art/look/cover.ts";
import { pinLibrary } from "../art/look/moodboard.ts";
import { newSnapshot, redrawShot } from "../art/look/snapshots.ts";
import { generateStoryConcept, sendToLibrary } from "../art/look/story-art.ts";
import { generateStyleFrame } from "../art/look/style-frame.ts";
import { motionListing, ownMoveClip } from "../art/motions/motion-library.ts";
import { drawConceptSheet } from "../art/objects/concept-sheets.ts";
import { generateObjectImages } from "../art/objects/object-pictures.ts";
import { breakDownObjects } from "../art/objects/planned-objects.ts";
import { upload } from "../art/objects/uploads.ts";
import { refitRig, rigMatch } from "../art/rigs/fit-rig.ts";
import { generateRig } from "../art/rigs/rig-parts.ts";
import { artHost } from "../art/road/art-host.ts";
import { recut } from "../art/road/recuts.ts";
import { generateTerrainArt } from "../art/terrain/terrain-art.ts";
import { flags, gameId, matching, text, texts } from "./arguments.ts";

/**
 * Counted in bytes of the encoded file, with the limit itself still allowed.
 */
const MOST_BYTES = 25_000_000;
const IDEA_LENGTH = 400;

/** What the window has drawn, cut and pinned. Paid work is drawn at once: the button that asks for it has shown its price. */
export function registerArt({ bridge, sessions, pictures }: Deps): void {
  // Opens the session if need be, so a handler can fail here before any art work begins.
  const host = async (id: string) => artHost(await sessions.session(id));
  const entry = matching(ElementRef, "a character or world entry");

  bridge.handle("project:generateImages", [gameId, objectIds, flags("alone")], async (id, ids, options) =>
    generateObjectImages(await host(id), ids, options),
  );
  bridge.handle("project:upload", [gameId, imageBytes, uploadTarget], async (id, picture, target) =>
    upload(await host(id), picture, target),
  );
  // A plan that doesn't fit the schema becomes undefined and not an error, which leaves the choice
  // to the rig code.
  const bodyPlan = (plan: unknown) => RigPlan.safeParse(plan).data;
  bridge.handle(
    "project:generateRig",
    [gameId, text("an object id"), bodyPlan, flags("noConcept")],
    async (id, objectId, plan, options) => generateRig(await host(id), objectId, { plan, ...options }),
  );
  // "custom" is no plan to fit to, so it counts as none given. `only` limits nothing unless it is
  // a text.
  bridge.handle(
    "project:refitRig",
    [
      gameId,
      text("an object id"),
      (plan) => (plan === "custom" ? undefined : bodyPlan(plan)),
      (only) => (typeof only === "string" ? only : undefined),
    ],
    async (id, objectId, plan, only) => refitRig(await host(id), objectId, { plan, only }),
  );
  // Anything but "down" or "up" is read as the side view.
  bridge.handle(
    "project:rigMatch",
    [gameId, text("an object id"), (facing) => (facing === "down" || facing === "up" ? facing : "side")],
    async (id, objectId, facing) => rigMatch(await host(id), objectId, facing),
  );
  // Keeps only `cap`, at most 200 characters of it. Blank or missing, it is undefined.
  const surface = (options: unknown) => ({ cap: words(200)(recordOf(options).cap) });
  bridge.handle("project:generateTerrain", [gameId, objectIds, surface], async (id, tiles, options) =>
    generateTerrainArt(await host(id), tiles, options),
  );
  // A missing list of ids stays undefined, which differs from an empty list.
  bridge.handle(
    "project:generateAnimations",
    [gameId, text("an object id"), animationIds, flags("missingOnly", "noConcept")],
    async (id, objectId, ids, options) => generateAnimations(await host(id), objectId, ids, options),
  );
  bridge.handle("project:recut", [gameId, texts], async (id, ids) => recut(await host(id), ids));
  bridge.handle("project:breakDownObjects", [gameId], async (id) => breakDownObjects(await host(id)));
  bridge.handle("sheets:draw", [gameId, text("an object id")], async (id, objectId) =>
    drawConceptSheet(await host(id), objectId),
  );

  bridge.handle("project:storyConcept", [gameId, entry], async (id, ref) => generateStoryConcept(await host(id), ref));
  bridge.handle("project:storyToLibrary", [gameId, entry], async (id, ref) => sendToLibrary(await host(id), ref));

  bridge.handle("project:generateCover", [gameId, words(IDEA_LENGTH)], async (id, idea) =>
    generateCover(await host(id), idea),
  );
  // The reader returns either `png` or `previous`, so the presence of the one key decides.
  bridge.handle("project:setCover", [gameId, newCover], async (id, cover) =>
    "png" in cover ? setCoverPicture(await host(id), cover.png) : previousCover(await host(id)),
  );
  // The reader gives undefined for a blank text, so the default moment applies to that as well.
  bridge.handle("project:generateStyleFrame", [gameId, words()], async (id, moment) =>
    generateStyleFrame(await host(id), moment ?? "a typical moment of play"),
  );

  // These two are for scripts that drive the page: nothing on it leads here, and the AI partner has tools of its own.
  bridge.handle("looks:newSnapshot", [gameId, snapshotInput], async (id, look) => newSnapshot(await host(id), look));
  bridge.handle(
    "looks:redrawShot",
    [gameId, text("a snapshot id"), (kind) => kind as ShotKind, words(200)],
    async (id, snapshot, kind, caption) => {
      // The reader has only cast the kind, so it is checked here. The caller gets an answer with
      // the possible kinds, not an exception.
      if (!SNAPSHOT_SHOTS.includes(kind)) {
        return { ok: false, shots: [], error: `which picture? ${SNAPSHOT_SHOTS.join(", ")}` };
      }
      return redrawShot(await host(id), snapshot, kind, caption);
    },
  );
  bridge.handle("looks:pinLibrary", [gameId, wordList(24), point], async (id, ids, at) =>
    pinLibrary(await host(id), ids, { at }),
  );
  bridge.handle("motions:library", [], () => motionListing());
  // A move that isn't one of the studio's own has no clip here, and the page gets null.
  bridge.handle("motions:clip", [(move) => String(move)], (move) => (isOwnMove(move) ? ownMoveClip(move) : null));
  // The search needs a text, so a blank or missing one becomes the empty text.
  const query = (value: unknown) => words(200)(value) ?? "";
  bridge.handle("looks:searchLibrary", [query, searchOptions], (asked, options = {}) =>
    searchForWindow(pictures, asked, options),
  );
}

function animationIds(value: unknown): string[] | undefined {
  // Cut without a word; undefined if it was no list at all.
  return texts(value)?.slice(0, MOST_ANIMATIONS);
}

function objectIds(value: unknown): string[] {
  const ids = texts(value);
  // Without a list the request makes no sense, so it is refused. A list that is too long is cut
  // instead, and one without any text in it comes out empty.
  if (!ids) throw new Error("expected object ids");
  return ids.slice(0, MOST_OBJECTS);
}

function isPicture(value: unknown): value is Uint8Array {
  // An empty array is no picture. Only size and type are checked, not whether the bytes can be
  // decoded.
  return value instanceof Uint8Array && value.byteLength > 0 && value.byteLength <= MOST_BYTES;
}

function imageBytes(value: unknown): Uint8Array {
  if (!isPicture(value)) throw new Error("expected image bytes (max 25 MB)");
  return value;
}

function newCover(value: unknown): { previous: true } | { png: Uint8Array } {
  const { previous, png } = recordOf(value);
  // The wish for the previous cover comes first: a picture sent along with it is neither checked
  // nor kept.
  if (previous === true) return { previous };
  if (!isPicture(png)) throw new Error("expected a picture (max 25 MB) or the previous cover");
  return { png };
}

function uploadTarget(value: unknown): UploadTarget {
  const { objectId, style, objectStyle } = recordOf(value);
  // The first that fits wins: an object, then an object's style, then the style of the game.
  // Everything else, even a bare text, goes to the chat. Further fields are left out.
  if (typeof objectId === "string") return { objectId };
  if (typeof objectStyle === "string") return { objectStyle };
  return style ? { style: true } : { chat: true };
}

/** A text that says something, cut to a length; undefined for anything else. */
function words(most = Number.POSITIVE_INFINITY) {
  return (value: unknown): string | undefined => {
    // Trimmed before it is cut, so leading blanks don't use up the length. With a limit of 400, a
    // blank and 500 letters give 400 letters.
    const given = typeof value === "string" ? value.trim().slice(0, most) : "";
    return given || undefined;
  };
}

function wordList(most: number) {
  // Blank items go before the cut and don't count towards the limit. Those that stay keep their
  // own spaces.
  return (value: unknown): string[] => (texts(value) ?? []).filter((item) => item.trim()).slice(0, most);
}

function point(value: unknown): { x: number; y: number } | undefined {
  const { x, y } = recordOf(value);
  // Both numbers are needed. `Number.isFinite` doesn't convert, so `{ x: 1, y: "2" }` gives no
  // point at all.
  return Number.isFinite(x) && Number.isFinite(y) ? { x: x as number, y: y as number } : undefined;
}

function searchOptions(value: unknown): { game?: string; limit?: number } {
  const { game, limit } = recordOf(value);
  const named = words(60)(game);
  // Fields that can't be used are left out, not set to undefined. A limit is rounded and kept
  // within 1 to 48: 100 becomes 48, 0 becomes 1 and 2.6 becomes 3.
  return {
    ...(named !== undefined && { game: named }),
    ...(typeof limit === "number" && Number.isFinite(limit) && { limit: Math.min(48, Math.max(1, Math.round(limit))) }),
  };
}

/** What is left out or can't be used is chosen by the studio. */
function snapshotInput(value: unknown): SnapshotRequest {
  const { name, preset, direction, palette, library, images, shots } = recordOf(value);
  const sprite = SpriteStyle.safeParse(preset);
  // A shot may come as a bare kind or as a record with a caption. `flatMap` drops unknown ones: of
  // "cast", "boss" and 7 only "cast" stays.
  const asked = (Array.isArray(shots) ? shots : []).flatMap((shot) => {
    const { kind, caption } = typeof shot === "string" ? { kind: shot } : recordOf(shot);
    const told = words(200)(caption);
    const isKnown = SNAPSHOT_SHOTS.includes(kind as ShotKind);
    return isKnown ? [{ kind: kind as ShotKind, ...(told !== undefined && { caption: told }) }] : [];
  });
  // Colours need a hash and six hex digits, and picture names must match as a whole, so a path
  // such as "../design" doesn't get through. The lists are cut before this check, so unusable
  // entries count towards the limit. If no shot is left, the field is missing, as if none had been
  // asked for.
  return {
    name: words(60)(name),
    ...(sprite.success && { preset: sprite.data }),
    direction: words(2000)(direction),
    palette: wordList(16)(palette).filter((colour) => /^#[0-9a-f]{6}$/i.test(colour)),
    library: wordList(8)(library),
    images: wordList(8)(images).filter((image) => /^img_[a-z0-9]+$/.test(image)),
    ...(asked.length > 0 && { shots: asked }),
  };
}
