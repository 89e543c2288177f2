/** The game's look, all but its scale: the style's own fields, and the snapshots, pins and sheets that steer it. */
import type { z } from "zod";
import type { Design } from "../design/design.ts";
import { byId } from "../design/lookup.ts";
import { ImageRef, kept } from "../design/records/image.ts";
import { ArtBible, MoodPin, Snapshot, type Style } from "../design/records/style.ts";
import type { UiTheme } from "../design/records/ui-theme.ts";
import { patched, put, without } from "../design/write.ts";
import { shotsByRank } from "../look/look-in-use.ts";
import { MOODBOARD_MAX } from "../look/moodboard.ts";
import {
  type EditResult,
  fail,
  type Given,
  type HandlerTable,
  issues,
  list,
  type Patch,
  pick,
  record,
  text,
} from "./edit.ts";
import { keepSizes } from "./scale.ts";

/**
 * The order decides which field is reported first when several are too long.
 */
const BIBLE_FIELDS = ["line", "shading", "proportions"] as const;
/**
 * Counted per field in characters, before the text is trimmed.
 */
const BIBLE_MAX = 240;

/**
 * The first group can be cleared with null. The second has no unset state, so its fields can only
 * be replaced.
 */
type StyleFields = Patch<Pick<Style, "preset" | "camera" | "reference" | "fit">> &
  Partial<Pick<Style, "direction" | "palette" | "quality" | "backdropReferences">> & {
    /**
     * Null drops the whole bible; an object changes just the fields it gives.
     */
    bible?: Partial<ArtBible> | null;
    /**
     * Null drops the whole theme; a null inside it clears that one field.
     */
    ui?: Patch<UiTheme> | null;
  };

export const styleHandlers = {
  "style.set"(design, edit: Given<StyleFields>) {
    const { fit } = edit;
    // Null and undefined pass, as they mean clear and leave alone. The range is written as what
    // must hold, so NaN, for which both comparisons are false, is refused too.
    if (fit != null && !(typeof fit === "number" && fit >= 0 && fit <= 1)) return fail("fit is from 0 to 1");
    let style = patched(design.style, pick(edit, ["preset", "camera", "reference", "fit"]));
    // These have no unset state: a null is kept for validation to refuse.
    style = { ...style, ...pick(edit, ["direction", "palette", "quality", "backdropReferences"]) };

    // From here `style` is a local copy that is built up step by step; a refusal further down
    // leaves the design as it was.
    if (edit.bible === null) style = patched(style, { bible: null });
    else if (edit.bible !== undefined) {
      const given = record(edit, "bible");
      // Parsing fills missing fields with empty text and gives a new object, so the writes in the
      // loop do not reach the stored bible.
      const bible = ArtBible.parse(style.bible ?? {});
      for (const field of BIBLE_FIELDS) {
        if (given[field] === undefined) continue;
        const words = text(given, field);
        if (words.length > BIBLE_MAX) return fail(`bible ${field} is at most ${BIBLE_MAX} characters`);
        bible[field] = words.trim();
      }
      // A bible whose fields are all blank is removed, not stored empty. With only `line` stored,
      // giving `line: " "` trims it to nothing and the bible goes.
      style = patched(style, { bible: BIBLE_FIELDS.some((field) => bible[field]) ? bible : null });
    }

    if (edit.ui === null) style = patched(style, { ui: null });
    else if (edit.ui !== undefined) {
      // Merging `{ panel: null, roundness: 0 }` into `{ panel: "wood", border: 2 }` leaves `{
      // border: 2, roundness: 0 }`. The count of keys, not their values, decides whether a theme
      // is left, so a lone 0 keeps it.
      const ui = patched(style.ui ?? {}, record(edit, "ui"));
      style = patched(style, { ui: Object.keys(ui).length > 0 ? ui : null });
    }
    return withStyle(design, style);
  },

  "style.addReference"(design, edit: Given<{ image: z.input<typeof ImageRef> }>) {
    const references = [...design.style.references, edit.image as ImageRef]; // validated with the design
    return withStyle(design, { ...design.style, references });
  },

  "style.removeReference"(design, edit: Given<{ id: string }>) {
    // Takes out every reference with this id. An unknown id is not refused, unlike in mood.unpin.
    const references = without(design.style.references, ({ id }) => id === edit.id);
    return withStyle(design, { ...design.style, references });
  },
} satisfies HandlerTable;

/** A button must not grow because the art turns into pixels: the objects keep the sizes that they have. */
function withStyle(design: Design, style: Style, id?: string): EditResult {
  // keepSizes needs the old design beside the new one to see how the scale changed. The `id` key
  // is left out altogether when there is none.
  return { ok: true, design: keepSizes(design, { ...design, style }), ...(id !== undefined && { id }) };
}

const SNAPSHOTS_KEPT = 12;
/**
 * Applies when a look is put to use; style.addReference does not check it.
 */
const REFERENCES_FROM_LOOK = 12;

/** What steers a game's look: snapshots, the moodboard, and each character's concept sheet. */
export const looksHandlers = {
  "snapshot.upsert"(design, edit: Given<{ snapshot: z.input<typeof Snapshot> }>) {
    const valid = Snapshot.safeParse(edit.snapshot);
    if (!valid.success) return fail(issues(valid.error.issues));
    const snapshot = valid.data;
    const { snapshots, snapshot: inUse } = design.style;
    // Only a new id counts against the limit, so a stored snapshot can still be rewritten when all
    // 12 places are taken.
    if (!byId(snapshots).has(snapshot.id) && snapshots.length >= SNAPSHOTS_KEPT)
      return fail(`a game keeps ${SNAPSHOTS_KEPT} snapshots at most: remove one first`);
    const style = { ...design.style, snapshots: put(snapshots, snapshot) };
    // Rewriting the look in use applies it at once. Unlike snapshot.use this asks for no pictures,
    // so a rewrite without them empties the style's references.
    return withStyle(design, inUse === snapshot.id ? usingLook(style, snapshot) : style, snapshot.id);
  },

  "snapshot.remove"(design, edit: Given<{ id: string }>) {
    const { style } = design;
    if (!byId(style.snapshots).has(edit.id)) return fail(`no snapshot ${edit.id}`);
    const snapshots = without(style.snapshots, ({ id }) => id === edit.id);
    // Only the pointer to the look is cleared; the preset, palette and references it brought stay
    // in the style.
    return withStyle(design, patched(style, { snapshots, ...(style.snapshot === edit.id && { snapshot: null }) }));
  },

  "snapshot.use"(design, edit: Given<{ id: string }>) {
    const snapshot = byId(design.style.snapshots).get(edit.id);
    if (!snapshot) return fail(`no snapshot ${edit.id}`);
    // Only drawn shots count here: a snapshot with nothing but references is refused.
    if (!snapshot.shots.some((shot) => shot.image))
      return fail(`"${snapshot.name}" has no pictures yet: draw them first`);
    return withStyle(design, usingLook(design.style, snapshot), snapshot.id);
  },

  "node.sheet"(design, edit: Given<{ id: string; sheet: z.input<typeof ImageRef> | null }>) {
    const node = byId(design.board).get(edit.id);
    if (!node) return fail(`no object with id ${edit.id}`);
    // Null takes the sheet off. An undefined sheet goes on to the parse below and is refused
    // there.
    if (edit.sheet === null) {
      if (!node.sheet) return fail(`${node.name} has no concept sheet`);
      // The sheet taken off goes to the front of the earlier ones, so it can be brought back.
      const bare = patched(node, { sheet: null, sheetVersions: kept(node.sheet, node.sheetVersions) });
      return { ok: true, design: { ...design, board: put(design.board, bare) }, id: node.id };
    }
    const sheet = ImageRef.safeParse(edit.sheet);
    if (!sheet.success) return fail(issues(sheet.error.issues));
    // The new sheet is passed too, so that it is not also listed among the earlier ones when an
    // old one is taken up again.
    const sheetVersions = kept(node.sheet, node.sheetVersions, sheet.data);
    const board = put(design.board, { ...node, sheet: sheet.data, sheetVersions });
    return { ok: true, design: { ...design, board }, id: node.id };
  },

  "mood.pin"(design, edit: Given<{ pins: readonly z.input<typeof MoodPin>[] }>) {
    // Pins gather in a local list, so one bad pin refuses them all and none is stored.
    let { moodboard } = design.style;
    for (const given of list(edit, "pins")) {
      const pin = MoodPin.safeParse(given);
      if (!pin.success) return fail(issues(pin.error.issues));
      moodboard = put(moodboard, pin.data);
    }
    // Checked after all pins are in, since a pin with a stored id replaces it and adds nothing to
    // the length.
    if (moodboard.length > MOODBOARD_MAX)
      return fail(`the moodboard holds ${MOODBOARD_MAX} pictures at most: unpin some first`);
    return withStyle(design, { ...design.style, moodboard });
  },

  "mood.unpin"(design, edit: Given<{ ids: readonly string[] }>) {
    const { style } = design;
    const ids = new Set(edit.ids === undefined ? [] : list(edit, "ids"));
    const moodboard = without(style.moodboard, ({ id }) => ids.has(id));
    // `without` hands back the same list when nothing matched, so identity tells whether a pin was
    // removed. Missing ids give an empty set and end here as well.
    if (moodboard === style.moodboard) return fail("none of those are on the moodboard");
    return withStyle(design, { ...style, moodboard });
  },
} satisfies HandlerTable;

/** The style with a snapshot as the look in use. What that leaves open stays; its pictures replace the references. */
function usingLook(style: Style, snapshot: Snapshot): Style {
  const { preset, direction, palette, references } = snapshot;
  // Shots go before the snapshot's own references, so the cut at REFERENCES_FROM_LOOK drops
  // references first.
  const pictures = [...shotsByRank(snapshot.shots), ...references];
  // Keeps the first picture of each id. For level, cast, cast, ref the third finds its id at index
  // 1, not 2, and is dropped.
  const once = pictures.filter(({ id }, index) => pictures.findIndex((other) => other.id === id) === index);
  return {
    ...style,
    ...(preset && { preset }),
    ...(direction.trim() && { direction }),
    ...(palette.length > 0 && { palette }),
    references: once.slice(0, REFERENCES_FROM_LOOK),
    snapshot: snapshot.id,
  };
}
