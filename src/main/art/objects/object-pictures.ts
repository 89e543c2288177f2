/** Draws the objects of the board: each on a picture of its own, or several on a sheet that is cut apart. */
import type { Outcome } from "../../../shared/art.ts";
import type { Design } from "../../../shared/design/design.ts";
import { byId } from "../../../shared/design/lookup.ts";
import { emptyHandedIn, formatOf, isDirectional } from "../../../shared/design/node-facts.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { designFor, STYLE_REFERENCE_COUNT } from "../../../shared/look/look-in-use.ts";
import { conceptBatches, conceptInputs } from "../../../shared/planning/concepts.ts";
import { withHands } from "../../prompts/hands.ts";
import { isActor, objectImagePrompt, turnaroundPrompt } from "../../prompts/objects.ts";
import {
  NOT_ON_A_CARD,
  ONE_FIGURE,
  promptOf,
  SHEET_IS_FIRST,
  SHEET_IS_FIRST_ONE,
  STYLE_REFERENCES_NOTE,
} from "../../prompts/words.ts";
import { ANY_PICTURE, type ArtHost, REMOVED_BEFORE } from "../road/art-host.ts";
import { type Asked, makePaid, runAll } from "../road/claims.ts";
import { type Drawn, draw, drawOne, onePicture, storeDrawn } from "../road/drawing.ts";
import type { PaidJob } from "../road/receipts.ts";
import { sheetReference } from "./concept-sheets.ts";
import { generateSheet } from "./piece-sheets.ts";
import { cutFigure, markerFor, setDrawnImage } from "./prepare-object.ts";
import { type Beside, besideThePlayer, framed, referenceImages } from "./references.ts";

type RequestOptions = {
  /** Every object is drawn on a picture of its own. */
  alone?: boolean;
  /** The painted level that the objects come from. */
  concept?: Uint8Array;
};

/** Draws objects. Results are told apart by their ids: they come in the order in which the objects were drawn. */
export async function generateObjectImages(
  host: ArtHost,
  objectIds: readonly string[],
  { alone = false, concept }: RequestOptions = {},
): Promise<Outcome[]> {
  const ids = [...new Set(objectIds)];
  const asked = ({ board }: Design) =>
    ids.map(
      (id): Asked =>
        byId(board).has(id)
          ? { key: id, edit: { type: "node.update", id, patch: { image: ANY_PICTURE } } }
          : { key: id, refusal: REMOVED_BEFORE.error },
    );
  const made = await makePaid(host, { busy: "already generating", asked }, (free, run) => {
    const { design } = host;
    const board = byId(design.board);
    const objects = [...free].flatMap((id) => board.get(id) ?? []);
    const batches = conceptBatches(design, objects, { alone, fromConcept: concept !== undefined });
    const redrawn = new Set(ids);
    const jobs = [
      ...batches.alone.map(({ id }) => ({ keys: [id], run: () => generateSingle(host, id, redrawn) })),
      ...batches.sheets.map((sheet) => {
        const keys = sheet.map(({ id }) => id);
        return { keys, run: () => generateSheet(host, keys, { redrawn, concept }) };
      }),
    ];
    return runAll(jobs, run);
  });
  if ("error" in made) return ids.map((id) => ({ id, ...made }));
  return [...made].map(([id, one]) => (one.ok ? { id, ok: true } : { id, ...one }));
}

export const OBJECT_PICTURE = onePicture<string>("object picture", setDrawnImage);

async function generateSingle(host: ArtHost, id: string, redrawn: ReadonlySet<string>) {
  const object = byId(host.design.board).get(id);
  const like = object && conceptInputs(host.design, object);
  return new Map([
    [id, await drawOne(host, OBJECT_PICTURE, id, { to: id, like }, (job) => drawObject(host, job, id, redrawn))],
  ]);
}

/** Draws one object, and once more when the drawing shows something else besides. */
async function drawObject(
  host: ArtHost,
  job: PaidJob,
  id: string,
  redrawn: ReadonlySet<string>,
): Promise<Drawn & { to: string }> {
  const { design } = host;
  const object = byId(design.board).get(id); // as it is now: the user may have changed it since they asked
  if (!object) throw new Error(REMOVED_BEFORE.error);
  const inputs = conceptInputs(design, object);
  const sheet = await sheetReference(host, object);
  const player = await besideThePlayer(host, [object], redrawn);
  const limit = STYLE_REFERENCE_COUNT - (player ? 1 : 0);
  const style = await referenceImages(host, limit, object, redrawn);
  const references = [...(sheet ? [sheet] : []), ...(player ? [player.url] : []), ...style];

  const hasViews = isDirectional(design.style, object);
  const seen = designFor(design, object);
  const empty = emptyHandedIn(design, object);
  const marker = empty ? await markerFor(host, object) : "";
  const words = hasViews
    ? turnaroundPrompt(seen, object)
    : objectImagePrompt(seen, object, {
        references: references.length > 0,
        sheetFirst: Boolean(sheet),
        frame: await framed(host, object, style),
      });
  const isBackground = formatOf(object) === "background";
  const prompt = promptOf([
    sheet ? (hasViews ? SHEET_IS_FIRST : SHEET_IS_FIRST_ONE) : "",
    withHands(words, object, { marker, empty, one: !hasViews }),
    player?.note ?? "",
  ]);
  const drawOnce = (noted: string) => {
    const sent = hasViews && references.length > 0 ? `${noted}\n${STYLE_REFERENCES_NOTE}` : noted;
    const aspectRatio = hasViews || isBackground ? "16:9" : "1:1";
    const dataOf = (drawn: Drawn) => ({ ...drawn, to: id });
    return draw(host, job, { prompt: sent, noted, references, aspectRatio, painting: isBackground, inputs, dataOf });
  };

  const first = await drawOnce(prompt);
  if (hasViews || !isActor(object) || formatOf(object) !== "sprite") return first;
  const correction = await faultOf(host, job, object, first, player).catch(() => null); // a check never costs a picture
  if (!correction) return first;
  // What is paid for is better than nothing.
  return drawOnce(`${prompt}\n${correction}`).catch(() => first);
}

/**
 * One who is told to be many is drawn as many. A word that is missing here costs a second drawing, which shows as many again;
 * one too many, only a check.
 */
const SEVERAL =
  /\b(?:swarms?|packs?|flocks?|schools?|pairs?|twins?|zwillinge?|schwarm|rudel|jumeaux|jumelles|essaim|meute|gemel[ao]s|enjambre|manada|gemell[ei]|sciame)\b|双|雙|群|つがい|ペア|쌍둥이|무리|떼|близнец|стая/i;

/** What to tell the model so that the figure comes out alone; null when it is. */
async function faultOf(
  host: ArtHost,
  job: PaidJob,
  object: BoardNode,
  drawn: Drawn,
  player: Beside | null,
): Promise<string | null> {
  await storeDrawn(host, job, drawn);
  const figure = await cutFigure(host, object, drawn.image);
  if (!figure) return null;
  if (figure.onCard) return NOT_ON_A_CARD;
  if (SEVERAL.test(`${object.name} ${object.imagePrompt.trim() || object.description}`)) return null;
  if (figure.figures > 1) return ONE_FIGURE;
  return player && figure.smallFigures > 1 ? player.again : null;
}
