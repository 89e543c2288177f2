/** Several objects drawn on one sheet, which is cut apart: one drawing is paid for instead of up to eight. */
import { newId } from "../../../shared/design/keys.ts";
import { byId } from "../../../shared/design/lookup.ts";
import { emptyHandedIn, footprintOf, isMarking, isTile, markerInPrompt } from "../../../shared/design/node-facts.ts";
import type { ImageRef } from "../../../shared/design/records/image.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { fail } from "../../../shared/edits/edit.ts";
import { STYLE_REFERENCE_COUNT } from "../../../shared/look/look-in-use.ts";
import { conceptInputs } from "../../../shared/planning/concepts.ts";
import { inPlainWords } from "../../games/files.ts";
import { pickMarkerColour } from "../../imaging/hands/marker-colours.ts";
import { piecesHands } from "../../prompts/hands.ts";
import { piecesPrompt } from "../../prompts/pieces.ts";
import { promptOf } from "../../prompts/words.ts";
import { type ArtHost, REMOVED_BEFORE } from "../road/art-host.ts";
import { generate } from "../road/drawing.ts";
import { type Coming, payFor } from "../road/paid-jobs.ts";
import { type Made, type PaidJob, type Pipeline, spent } from "../road/receipts.ts";
import { knownColours, setDrawnImage } from "./prepare-object.ts";
import { besideThePlayer, framed, referenceImages } from "./references.ts";

/** A piece may be so many times wider or taller than its footprint. What differs more is another piece. */
const SHAPE_SLACK = 1.8;

/** A piece of a drawn sheet. For a tile, its footprint. */
type Piece = { id: string; image: ImageRef; footprint?: { w: number; h: number } };
type Sheet = { at: number; pieces: Piece[]; marker?: string };

export const PIECES: Pipeline<Sheet> = { name: "pieces", finish: attachPieces };

type SheetRequest = {
  /** All that is being redrawn with it. */
  redrawn: ReadonlySet<string>;
  /** The painted level that the objects come from. */
  concept?: Uint8Array;
};

/** Draws these objects on one sheet. Those that are gone by now are left out. */
export async function generateSheet(
  host: ArtHost,
  ids: readonly string[],
  request: SheetRequest,
): Promise<ReadonlyMap<string, Made>> {
  const { design } = host;
  const board = byId(design.board);
  const gone = ids.filter((id) => !board.has(id));
  const missing = gone.map((id) => [id, REMOVED_BEFORE] as const);
  const objects = ids.flatMap((id) => board.get(id) ?? []);
  const asked = Object.fromEntries(objects.map((object) => [object.id, conceptInputs(design, object)]));
  const drawn = await payFor(host, PIECES, asked, (job, wanted) => {
    const left = objects.filter(({ id }) => wanted.includes(id));
    return drawSheet(host, job, left, request);
  });
  return new Map([...missing, ...drawn]);
}

async function drawSheet(
  host: ArtHost,
  job: PaidJob,
  objects: readonly BoardNode[],
  { redrawn, concept }: SheetRequest,
): Promise<Sheet> {
  const [first] = objects as [BoardNode];
  const { design } = host;
  const level = concept && (await host.referenceUrl(concept));
  const player = await besideThePlayer(host, objects, redrawn);
  const style = await referenceImages(host, STYLE_REFERENCE_COUNT - (player ? 1 : 0), first, redrawn);
  const references = [...(level ? [level] : []), ...(player ? [player.url] : []), ...style];

  const isEmpty = (object: BoardNode) => emptyHandedIn(design, object);
  const marker = pickMarkerColour(knownColours(host, objects.filter(isEmpty)));
  const prompt = promptOf([
    piecesPrompt(design, objects, {
      styleReferences: style.length > 0,
      fromConcept: level !== undefined,
      frame: await framed(host, first, style),
    }),
    piecesHands(objects, marker, isEmpty),
    player?.note ?? "",
  ]);
  const aspectRatio = objects.length > 2 ? "16:9" : "1:1";
  const ids = objects.map(() => newId("img_"));
  const sheetOf = ({ at, model }: { at: number; model: string }): Sheet => {
    const createdAt = new Date().toISOString();
    const pieces = objects.map((object, place): Piece => {
      const image: ImageRef = {
        id: ids[place] as string,
        prompt: `${prompt}\n(piece ${place + 1})`,
        source: "generated",
        createdAt,
        model,
        inputs: conceptInputs(design, object), // of the design that it was drawn from
      };
      // Of a marking only the paint is drawn, and a lone line never has its footprint's shape.
      const hasShape = isTile(object) && !isMarking(object);
      return { id: object.id, image, ...(hasShape && { footprint: footprintOf(object) }) };
    });
    return { at, pieces, marker: markerInPrompt(prompt) };
  };
  return sheetOf(await generate(host, job, { prompt, references, aspectRatio }, sheetOf));
}

/** Cuts the sheet apart and gives each object its piece. */
async function attachPieces(
  host: ArtHost,
  { at, pieces, marker }: Sheet,
  job: PaidJob,
): Promise<ReadonlyMap<string, Made>> {
  const { png } = await host.pictures.run("storedPicture", await job.bytes(at));
  const aspects = pieces.map(({ footprint }) => footprint && footprint.w / footprint.h);
  const cut = await host.pictures.run("preparePieces", png, { rows: [pieces.length], aspects: [aspects], marker });
  if (!cut) {
    const whole = await host.storeImage(png).catch(() => null); // no use in the game, but the user may like to see it
    const place = whole ? ` (the sheet is kept as ${whole}.png in the project's images)` : "";
    const error = `the pieces on the sheet couldn't be told apart${place}; try again, or make them one at a time`;
    return new Map(pieces.map(({ id }) => [id, spent(error)]));
  }
  const outcomes = new Map<string, Made>();
  for (const [place, { id, image, footprint }] of pieces.entries()) {
    if (!job.keys.includes(id)) continue;
    const { png: piece, width, height } = cut[place] as (typeof cut)[number];
    const offShape = footprint && Math.abs(Math.log((width * footprint.h) / (height * footprint.w)));
    if (offShape !== undefined && offShape > Math.log(SHAPE_SLACK)) {
      const error = `its piece on the sheet came back ${width}x${height} px, not ${footprint?.w}:${footprint?.h}: the sheet missed it (another piece took its place); draw it again on its own`;
      outcomes.set(id, spent(error));
    } else outcomes.set(id, await attachPiece(host, id, image, piece, job.coming(id)));
  }
  return outcomes;
}

/** One piece that can't be kept takes no other along. */
async function attachPiece(host: ArtHost, id: string, image: ImageRef, png: Uint8Array, coming: Coming): Promise<Made> {
  const object = byId(host.design.board).get(id);
  const isThere = object && [object.image, ...object.versions].some((picture) => picture?.id === image.id);
  if (coming.isLate && isThere) return { ok: true }; // the user may have gone back to an earlier picture since
  try {
    await host.storeImage(png, image.id);
    return await setDrawnImage(host, id, image, coming);
  } catch (error) {
    return fail(inPlainWords(error));
  }
}
