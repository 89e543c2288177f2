/** An object's art: its concept sheet, its picture, and all of it cut anew. */

import type { Outcome } from "../../shared/art.ts";
import type { Design } from "../../shared/design/design.ts";
import { byId } from "../../shared/design/lookup.ts";
import { formatOf } from "../../shared/design/node-facts.ts";
import type { BoardNode } from "../../shared/design/records/node.ts";
import { takesSheet } from "../../shared/planning/stages.ts";
import { type ToolOutput, toolError, toolOk } from "../../shared/tools/tool.ts";
import { counted } from "../../shared/words.ts";
import { drawConceptSheet } from "../art/objects/concept-sheets.ts";
import { generateObjectImages } from "../art/objects/object-pictures.ts";
import { drawnFromNothing } from "../art/objects/references.ts";
import { attachImage } from "../art/objects/uploads.ts";
import { artHost } from "../art/road/art-host.ts";
import { recut } from "../art/road/recuts.ts";
import { plumoraNames } from "../models/names.ts";
import { type AskedFor, artJob, makeAgreed, needKey, priceOf, stillToMake } from "./call/art-job.ts";
import { objectOf } from "./call/find-object.ts";
import type { ToolHandlers } from "./handler.ts";

/** So many may set a look that nothing tells yet. With more, each would guess another one. */
const MOST_FROM_NOTHING = 4;

export const DRAWING_HANDLERS: Pick<
  ToolHandlers,
  "generate_object_images" | "draw_concept_sheet" | "recut_art" | "attach_image"
> = {
  async generate_object_images({ ids, withoutReferences }, call) {
    const refusal = await needKey(call);
    if (refusal) return refusal;
    const { game } = call;
    const { design } = game;
    const objects = [...new Set(ids.map((id) => objectOf(design, id)))];
    const guessed = objects.filter((object) => drawnFromNothing(design, object)).length;
    if (guessed > MOST_FROM_NOTHING && !withoutReferences) {
      return toolError(
        `${guessed} of these would be drawn in a style with no style references and nothing drawn in it yet, so each sheet would guess the look and they'd drift apart. Set the look first: search_library for the game it's like and use_library_images to make 4 to 8 of its pictures the style references (or ask the user for screenshots of games they love), or draw 2 to 4 key objects first and let the user approve them (they then anchor the rest). Pass withoutReferences: true only if the user wants it drawn anyway.`,
      );
    }
    const wanted = objects.map(({ id }) => id);
    const labels = objects.map(({ name, image }) => (image ? `${name} again (it has a picture)` : name));
    const asked: AskedFor = { design, ids: wanted, jobOf: (id) => ({ kind: "concepts", ids: [id] }) };
    return artJob(call, {
      ask: {
        title: `Draw ${labels.length === 1 ? labels[0] : `${labels.length} pictures`}`,
        lines: labels.length === 1 ? [] : labels,
        makes: { count: wanted.length, noun: "picture" },
      },
      price: () => priceOf(call, game.design, { kind: "concepts", ids: stillToMake(call, asked) }),
      start: () => makeAgreed(call, asked, (ids) => generateObjectImages(artHost(game), ids)),
      answer: (made) => outcomesReport([game.design, design], made, "image", "view_object shows them."),
    });
  },

  async draw_concept_sheet({ object: reference }, call) {
    const refusal = await needKey(call);
    if (refusal) return refusal;
    const { game } = call;
    const { design } = game;
    const { id, name } = sheetTaker(design, reference);
    const sheet = { kind: "sheet", id } as const;
    return artJob(call, {
      ask: { title: `Draw ${name}'s concept sheet`, lines: ["Front, three-quarter, side and back"] },
      price: () => priceOf(call, game.design, sheet),
      start: () =>
        makeAgreed(call, { design, ids: [id], jobOf: () => sheet }, () => drawConceptSheet(artHost(game), id)),
      answer(made) {
        const failed = failureIn(made);
        if (failed !== null) return toolError(`${name}'s concept sheet couldn't be drawn: ${failed}`);
        const next = byId(game.design.board).get(id)?.image
          ? "Its concept was drawn before this sheet: redraw the concept (generate_object_images) if it should follow the sheet."
          : "Its concept (generate_object_images), rig parts and animations will follow it.";
        return toolOk(
          `Drew ${name}'s concept sheet (front, three-quarter, side and back). view_object shows it; show it to the user before drawing the sprite. ${next}`,
        );
      },
    });
  },

  async recut_art({ ids }, { game }) {
    const wanted = ids?.length ? ids.map((id) => objectOf(game.design, id).id) : undefined;
    const { cut, failed } = await recut(artHost(game), wanted);
    const failures = failed.map(({ name, error }) => `${name} failed: ${error}`);
    if (cut === 0)
      return failures.length > 0 ? toolError(failures.join("\n")) : toolOk("No object there has art to cut.");
    const text = `Cut the art of ${counted(cut, "object")} again (free). view_object shows the result.`;
    return toolOk([text, ...failures].join("\n"), failed.length > 0 ? { failed } : undefined);
  },

  async attach_image({ imageId, objectId, asStyleReference }, { game }) {
    const isReference = asStyleReference || !objectId;
    const target = isReference ? ({ style: true } as const) : { objectId };
    const attached = await attachImage(artHost(game), target, imageId);
    if (!attached.ok) return toolError(attached.error);
    return toolOk(isReference ? "Added the image to the style references." : "Put the image on the object.");
  },
};

function sheetTaker(design: Design, reference: string): BoardNode {
  const object = objectOf(design, reference);
  if (takesSheet(object)) return object;
  const format = formatOf(object);
  const drawnAs = format === "sprite" ? "" : ` drawn as a ${format}`;
  throw new Error(
    `${object.name} is a ${object.kind}${drawnAs}: only characters and creatures drawn as sprites get a concept sheet.`,
  );
}

export function failureIn(made: readonly Outcome[]): string | null {
  for (const outcome of made) if (!outcome.ok) return plumoraNames(outcome.error);
  return null;
}

/**
 * How many were made, where to see them, and why the others weren't. What the game no longer has goes by the name that it has
 * in the next of the designs: the game as it was when these were asked for.
 */
export function outcomesReport(
  designs: readonly Design[],
  made: readonly Outcome[],
  noun: string,
  look: string,
): ToolOutput {
  const nameOf = (id: string) => designs.map((design) => outcomeName(design, id)).find(Boolean) ?? id;
  const failed = made.flatMap(({ id, ...outcome }) =>
    outcome.ok ? [] : { name: nameOf(id), error: plumoraNames(outcome.error) },
  );
  const lines = failed.map(({ name, error }) => `${name} failed: ${error}`);
  const good = new Set(made.flatMap(({ id, ok }) => (ok ? id : []))).size; // an animation is made from several sides
  const text = [`Made ${counted(good, noun)}.`, ...lines, ...(good > 0 ? [look] : [])].join("\n");
  return toolOk(text, failed.length > 0 ? { failed } : undefined);
}

/** The object's name, or whose animation it is. */
function outcomeName({ board }: Design, id: string): string | undefined {
  const object = byId(board).get(id);
  if (object) return object.name;
  for (const { name, animations } of board) {
    const animation = byId(animations).get(id);
    if (animation) return `${name}'s ${animation.name}`;
  }
  return undefined;
}
