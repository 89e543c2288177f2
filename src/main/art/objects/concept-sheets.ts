/** Model sheets of characters and creatures: approved by the user, then followed by all their other art. */
import type { Outcome } from "../../../shared/art.ts";
import { byId } from "../../../shared/design/lookup.ts";
import type { ImageRef } from "../../../shared/design/records/image.ts";
import { designFor } from "../../../shared/look/look-in-use.ts";
import { conceptInputs } from "../../../shared/planning/concepts.ts";
import { jobKey } from "../../../shared/planning/generating.ts";
import { takesSheet } from "../../../shared/planning/stages.ts";
import { conceptSheetPrompt, storyLineOf } from "../../prompts/concept-sheets.ts";
import { promptOf } from "../../prompts/words.ts";
import { ANY_PICTURE, type ArtHost } from "../road/art-host.ts";
import { makeOne } from "../road/claims.ts";
import { draw, drawOne, onePicture } from "../road/drawing.ts";
import { referenceImages } from "./references.ts";

export const CONCEPT_SHEET = onePicture<string>("concept sheet", (host, id, sheet) =>
  host.edit({ type: "node.sheet", id, sheet }),
);

export async function drawConceptSheet(host: ArtHost, objectId: string): Promise<Outcome[]> {
  const failed = (error: string): Outcome[] => [{ id: objectId, ok: false, error }];
  const asked = byId(host.design.board).get(objectId);
  if (!asked) return failed("no such object");
  if (!takesSheet(asked)) {
    return failed(
      `${asked.name} is a ${asked.kind}: only characters and creatures drawn as sprites get a concept sheet`,
    );
  }
  const refusal = (await host.whyNot()) ?? host.refusalOf({ type: "node.sheet", id: objectId, sheet: ANY_PICTURE });
  if (refusal !== null) return failed(refusal);

  const key = jobKey.sheet(objectId);
  return makeOne(host, key, failed("its sheet is already being drawn"), async () => {
    const result = await drawOne(host, CONCEPT_SHEET, [key], objectId, async (job, dataOf) => {
      const { design } = host;
      const object = byId(design.board).get(objectId) ?? asked;
      const inputs = conceptInputs(design, object);
      const references = await referenceImages(host, undefined, object);
      const sheet = conceptSheetPrompt(designFor(design, object), object, { references: references.length > 0 });
      const prompt = promptOf([sheet, storyLineOf(design, object)]);
      return draw(host, job, { prompt, references, aspectRatio: "16:9", inputs, dataOf });
    });
    return result.ok ? [{ id: objectId, ok: true }] : failed(result.error);
  });
}

/** The object's concept sheet, to go along with its other art. */
export async function sheetReference(host: ArtHost, { sheet }: { sheet?: ImageRef }): Promise<string | null> {
  return sheet ? host.reference(sheet) : null;
}
