/** Model sheets of characters and creatures: approved by the user, then followed by all their other art. */
import type { Outcome } from "../../../shared/art.ts";
import type { Design } from "../../../shared/design/design.ts";
import { byId } from "../../../shared/design/lookup.ts";
import { type ImageRef, kept } from "../../../shared/design/records/image.ts";
import type { Edit } from "../../../shared/edits/edit.ts";
import { designFor } from "../../../shared/look/look-in-use.ts";
import { conceptInputs } from "../../../shared/planning/concepts.ts";
import { jobKey } from "../../../shared/planning/generating.ts";
import { takesSheet } from "../../../shared/planning/stages.ts";
import { conceptSheetPrompt, storyLineOf } from "../../prompts/concept-sheets.ts";
import { promptOf } from "../../prompts/words.ts";
import { ANY_PICTURE, type ArtHost, REMOVED_BEFORE, REMOVED_MEANWHILE } from "../road/art-host.ts";
import { makeOnePaid } from "../road/claims.ts";
import { draw, drawOne, onePicture } from "../road/drawing.ts";
import { isOutdone } from "../road/paid-jobs.ts";
import { referenceImages } from "./references.ts";

export const CONCEPT_SHEET = onePicture<string>("concept sheet", (host, id, sheet, coming) =>
  host.edit((live) => {
    const object = byId(live.board).get(id);
    if (!object) return REMOVED_MEANWHILE;
    if (!isOutdone(sheet, [object.sheet, ...object.sheetVersions], coming)) return { type: "node.sheet", id, sheet };
    return { type: "node.update", id, patch: { sheetVersions: kept(sheet, object.sheetVersions, object.sheet) } };
  }),
);

export async function drawConceptSheet(host: ArtHost, objectId: string): Promise<Outcome[]> {
  const failed = (error: string): Outcome[] => [{ id: objectId, ok: false, error }];
  const first = byId(host.design.board).get(objectId);
  if (!first) return failed(REMOVED_BEFORE.error);
  if (!takesSheet(first)) {
    return failed(
      `${first.name} is a ${first.kind}: only characters and creatures drawn as sprites get a concept sheet`,
    );
  }
  const edit: Edit = { type: "node.sheet", id: objectId, sheet: ANY_PICTURE };
  const asked = ({ board }: Design) =>
    byId(board).has(objectId) ? { key: jobKey.sheet(objectId), edit } : REMOVED_BEFORE;
  const result = await makeOnePaid(host, { busy: "its sheet is already being drawn", asked }, (key) => {
    const objectIn = ({ board }: Design) => byId(board).get(objectId) ?? first;
    const like = conceptInputs(host.design, objectIn(host.design));
    return drawOne(host, CONCEPT_SHEET, key, { to: objectId, like }, async (job, dataOf) => {
      const { design } = host;
      const object = objectIn(design);
      const inputs = conceptInputs(design, object);
      const references = await referenceImages(host, undefined, object);
      const sheet = conceptSheetPrompt(designFor(design, object), object, { references: references.length > 0 });
      const prompt = promptOf([sheet, storyLineOf(design, object)]);
      return draw(host, job, { prompt, references, aspectRatio: "16:9", inputs, dataOf });
    });
  });
  return result.ok ? [{ id: objectId, ok: true }] : failed(result.error);
}

/** The object's concept sheet, to go along with its other art. */
export async function sheetReference(host: ArtHost, { sheet }: { sheet?: ImageRef }): Promise<string | null> {
  return sheet ? host.reference(sheet) : null;
}
