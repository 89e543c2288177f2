import { current } from "immer";
import type { Design } from "../design/design.ts";
import { ArtBible, Style } from "../design/records/style.ts";
import { carrySizes } from "../scale/changes.ts";
import { scaleOf } from "../scale/resolve.ts";
import { fail, type HandlerTable } from "./edit.ts";
import { assignFields, pick, record, text, without } from "./fields.ts";

const BIBLE_FIELDS = ["line", "shading", "proportions"] as const;
const BIBLE_MAX = 240;

/** The game's look, all but its scale. */
export const styleHandlers: HandlerTable = {
  "style.set"(draft, edit, { before }) {
    const { style } = draft;
    assignFields(style, pick(edit, ["preset", "camera", "reference"]));
    // These have no unset state: a null is kept for validation to refuse.
    Object.assign(style, pick(edit, ["direction", "palette", "quality", "backdropReferences"]));

    const { fit, bible, ui } = edit;
    if (fit != null && !(typeof fit === "number" && fit >= 0 && fit <= 1)) return fail("fit is from 0 to 1");
    assignFields(style, { fit });

    if (bible === null) delete style.bible;
    else if (bible !== undefined) {
      const given = record(edit, "bible");
      const merged = ArtBible.parse(style.bible ?? {});
      for (const field of BIBLE_FIELDS) {
        if (given[field] === undefined) continue;
        const words = text(given, field);
        if (words.length > BIBLE_MAX) return fail(`bible ${field} is at most ${BIBLE_MAX} characters`);
        merged[field] = words.trim();
      }
      assignFields(style, { bible: BIBLE_FIELDS.some((field) => merged[field]) ? merged : null });
    }

    if (ui === null) delete style.ui;
    else if (ui !== undefined) {
      const merged = { ...style.ui };
      assignFields(merged, record(edit, "ui"));
      assignFields(style, { ui: Object.keys(merged).length > 0 ? merged : null });
    }
    return { ok: true, ...keepSizes(draft, before) };
  },

  "style.addReference"(draft, edit) {
    draft.style.references.push(edit.image as Style["references"][number]); // validated with the design
    return { ok: true };
  },

  "style.removeReference"(draft, edit) {
    draft.style.references = without(draft.style.references, (image) => image.id === edit.id);
    return { ok: true };
  },
};

/**
 * Sprite style and camera decide how large a cell and the screen are. When a change of either changes those, this gives
 * the design in which every object has kept its size: a button must not grow with the art turned into pixels.
 */
export function keepSizes(draft: Design, before: Design): { design?: Design } {
  const { preset, camera } = before.style;
  if (draft.style.preset === preset && draft.style.camera === camera) return {};
  const after = current(draft);
  if (!Style.safeParse(after.style).success) return {}; // validating the design says what is wrong
  const [from, to] = [scaleOf(before), scaleOf(after)];
  if (from.tile === to.tile && from.viewport.height === to.viewport.height) return {};
  return { design: carrySizes(before, after) };
}
