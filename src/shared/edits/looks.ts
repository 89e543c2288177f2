/*
 * Changes what steers a game's look: its saved snapshots, its moodboard and the concept sheets of
 * its objects. The handlers write into `draft` and compare with `before`, so they answer with an
 * outcome and not with a design. Snapshots, sheets and pins are parsed by their schemas before
 * they are stored. A snapshot reaches the style through `useLook`, either when it is chosen or
 * when the one in use is saved again, and `keepSizes` runs after that, adding its result to the
 * answer.
 */
import { kept, sheetToStory } from "../design/concept-links.ts";
import type { Design } from "../design/design.ts";
import { ImageRef } from "../design/records/image.ts";
import { MoodPin, Snapshot } from "../design/records/style.ts";
import { shotsByRank } from "../look/look-in-use.ts";
import { byId, fail, type HandlerTable, issues } from "./edit.ts";
import { list, without } from "./fields.ts";
import { keepSizes } from "./style.ts";

const SNAPSHOTS_KEPT = 12;
const MOODBOARD_MAX = 200;
const REFERENCES_FROM_LOOK = 12;

/** What steers a game's look: snapshots, the moodboard, and each character's concept sheet. */
export const looksHandlers: HandlerTable = {
  "snapshot.upsert"(draft, edit, { before }) {
    const valid = Snapshot.safeParse(edit.snapshot);
    if (!valid.success) return fail(issues(valid.error.issues));
    const snapshot = valid.data;
    const { snapshots } = before.style;
    const index = snapshots.findIndex(({ id }) => id === snapshot.id);
    // Only a new snapshot can hit the limit: with 12 stored, one of them can still be saved again
    // under its id.
    if (index < 0 && snapshots.length >= SNAPSHOTS_KEPT)
      return fail(`a game keeps ${SNAPSHOTS_KEPT} snapshots at most: remove one first`);
    draft.style.snapshots[index < 0 ? snapshots.length : index] = snapshot;
    // The style holds a copy of the look in use, so a change to that snapshot has to be copied
    // over again.
    if (before.style.snapshot === snapshot.id) useLook(draft, snapshot);
    return { ok: true, id: snapshot.id, ...keepSizes(draft, before) };
  },

  "snapshot.remove"({ style }, edit, { before }) {
    const { snapshots, snapshot } = before.style;
    style.snapshots = without(snapshots, ({ id }) => id === edit.id);
    if (style.snapshots.length === snapshots.length) return fail(`no snapshot ${edit.id}`);
    // Only the mark of the snapshot in use goes; the preset, direction, palette and references
    // taken from it stay in the style.
    if (snapshot === edit.id) delete style.snapshot;
    return { ok: true };
  },

  "snapshot.use"(draft, edit, { before }) {
    const snapshot = byId(before.style.snapshots, edit.id);
    if (!snapshot) return fail(`no snapshot ${edit.id}`);
    if (!snapshot.shots.some((shot) => shot.image))
      return fail(`"${snapshot.name}" has no pictures yet: draw them first`);
    useLook(draft, snapshot);
    return { ok: true, id: snapshot.id, ...keepSizes(draft, before) };
  },

  "node.sheet"(draft, edit, { before }) {
    const was = byId(before.board, edit.id);
    const node = byId(draft.board, edit.id);
    if (!was || !node) return fail(`no object with id ${edit.id}`);
    if (edit.sheet === null) {
      if (!was.sheet) return fail(`${was.name} has no concept sheet`);
      node.sheetVersions = kept(was.sheet, was.sheetVersions);
      delete node.sheet;
      return { ok: true, id: was.id };
    }
    const sheet = ImageRef.safeParse(edit.sheet);
    if (!sheet.success) return fail(issues(sheet.error.issues));
    node.sheetVersions = kept(was.sheet, was.sheetVersions, sheet.data);
    node.sheet = sheet.data;
    sheetToStory(draft, node, sheet.data);
    return { ok: true, id: was.id };
  },

  "mood.pin"({ style }, edit) {
    const { moodboard } = style;
    for (const given of list(edit, "pins")) {
      const pin = MoodPin.safeParse(given);
      if (!pin.success) return fail(issues(pin.error.issues));
      // The search runs on the list as it grows, so an id given twice in one edit takes one place,
      // and pinning a picture again on a full board stays within the limit.
      const index = moodboard.findIndex(({ id }) => id === pin.data.id);
      moodboard[index < 0 ? moodboard.length : index] = pin.data;
    }
    if (moodboard.length > MOODBOARD_MAX)
      return fail(`the moodboard holds ${MOODBOARD_MAX} pictures at most: unpin some first`);
    return { ok: true };
  },

  "mood.unpin"({ style }, edit, { before }) {
    // Without ids the set is empty, nothing is removed, and the equal lengths below turn that into
    // a failure.
    const ids = new Set(edit.ids === undefined ? [] : list(edit, "ids"));
    style.moodboard = without(before.style.moodboard, ({ id }) => ids.has(id));
    if (style.moodboard.length === before.style.moodboard.length) return fail("none of those are on the moodboard");
    return { ok: true };
  },
};

/** Makes a snapshot the look in use. What it leaves open stays the game's own; its pictures replace the style references. */
function useLook({ style }: Design, snapshot: Snapshot): void {
  const { preset, direction, palette, references } = snapshot;
  if (preset) style.preset = preset;
  if (direction.trim()) style.direction = direction;
  if (palette.length > 0) style.palette = [...palette];
  const pictures = [...shotsByRank(snapshot.shots), ...references];
  // The first picture with an id stays. Shots come before references, so the cut drops references
  // first: of 5 shots and 10 references, all different, 7 references get in.
  const once = pictures.filter(({ id }, index) => pictures.findIndex((other) => other.id === id) === index);
  style.references = once.slice(0, REFERENCES_FROM_LOOK);
  style.snapshot = snapshot.id;
}
