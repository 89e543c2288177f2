/** Terrain: one drawing of the ground's inside and its surface, from which the tile for every neighbourhood is made. */
import type { TerrainOutcome } from "../../../shared/art.ts";
import type { Design } from "../../../shared/design/design.ts";
import { newId } from "../../../shared/design/keys.ts";
import { byId } from "../../../shared/design/lookup.ts";
import { isTile } from "../../../shared/design/node-facts.ts";
import type { ImageRef } from "../../../shared/design/records/image.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import type { TerrainSheetRef, TerrainSpec } from "../../../shared/design/records/traits.ts";
import { type Edit, type Failure, fail } from "../../../shared/edits/edit.ts";
import { designFor } from "../../../shared/look/look-in-use.ts";
import { isPixelArt } from "../../../shared/look/styles.ts";
import { conceptInputs } from "../../../shared/planning/concepts.ts";
import { jobKey } from "../../../shared/planning/generating.ts";
import { NOTHING_DRAWN } from "../../imaging/terrain/parts.ts";
import { terrainPrompt } from "../../prompts/sheets.ts";
import { revOf } from "../animations/attach-frames.ts";
import { framed, referenceImages } from "../objects/references.ts";
import { ANY_PICTURE, type ArtHost, REMOVED_MEANWHILE } from "../road/art-host.ts";
import { makePaid, runAll } from "../road/claims.ts";
import { type Drawn, draw, storeDrawn } from "../road/drawing.ts";
import { type Coming, isOutdone, OUTDONE, payForOne } from "../road/paid-jobs.ts";
import { type Made, type PaidJob, type Pipeline, spent } from "../road/receipts.ts";
import { queueTerrainLooks, terrainCut, terrainTileSize } from "./terrain-looks.ts";

/** Ends the prompt of a tile's picture that was taken from its terrain: the next drawing brings a new one. */
const INTERIOR_MARK = "\n(terrain interior)";

const CAP_LENGTH = 200;
const STYLE_PICTURES = 2;

export type TerrainTarget = { id: string; node: BoardNode } | { id: string; error: string };

/** The tile objects that are meant, each once, by their ids, names or keys. */
export function terrainTargets({ board }: Design, references: readonly string[]): TerrainTarget[] {
  const targets = references.flatMap((given): TerrainTarget[] => {
    const reference = given.trim();
    if (!reference) return [];
    const wanted = reference.toLowerCase();
    const isNamed = ({ name, key }: BoardNode) => [name, key].some((text) => text?.trim().toLowerCase() === wanted);
    const node =
      byId(board).get(reference) ?? board.find((object) => isTile(object) && isNamed(object)) ?? board.find(isNamed);
    if (!node) return [{ id: reference, error: `No tile "${reference}".` }];
    if (!isTile(node)) return [{ id: node.id, error: `"${node.name}" isn't a tile, so it can't be terrain.` }];
    return [{ id: node.id, node }];
  });
  return [...new Map(targets.map((target) => [target.id, target])).values()];
}

type Terrain = Drawn & {
  to: string;
  /** The id that the tile's own picture gets, if it needs one. */
  interior: string;
};

export const TERRAIN: Pipeline<Terrain> = {
  name: "terrain",
  async finish(host, { to: id, interior, ...drawn }, job) {
    const image = await storeDrawn(host, job, drawn);
    const source = await host.readOrThrow(image.id);
    for (;;) {
      const { design } = host;
      const object = byId(design.board).get(id);
      if (!object) return REMOVED_MEANWHILE;
      const cut = terrainCut(design, object);
      const tile = terrainTileSize(design.style);
      const made = await host.pictures.run("makeTerrain", source, tile, cut).catch((error: Error) => {
        if (error.message !== NOTHING_DRAWN) throw error;
        return null;
      });
      if (!made) return spent(NOTHING_DRAWN); // it would be the same at every try
      await host.writeImages(image.id, { terrain: made.atlas });
      const own = await interiorPicture(host, interior, made, image);
      const sheet: TerrainSheetRef = {
        id: image.id,
        tile: made.tile,
        layout: "blob47",
        source: "synth",
        createdAt: image.createdAt,
        ...(cut.view === "side" && !isPixelArt(design.style) && { painted: true }),
        ...(cut.blend && { look: "blend" }),
      };
      const result = await host.edit((live) => {
        const now = byId(live.board).get(id);
        if (!now) return REMOVED_MEANWHILE;
        if (JSON.stringify([terrainCut(live, now), terrainTileSize(live.style)]) !== JSON.stringify([cut, tile])) {
          return STALE;
        }
        return terrainEdit(now, sheet, own, job.coming());
      });
      if (result === STALE) continue;
      if (!result.ok) return result;
      return { ok: true, ...(made.warnings.length > 0 && { warnings: made.warnings }) };
    }
  },
};

/** The game is to be cut for another way by now. */
const STALE = fail("stale");

function terrainEdit(object: BoardNode, sheet: TerrainSheetRef, own: ImageRef, coming: Coming): Edit | Failure {
  const { id, image, terrain } = object;
  if (isOutdone(sheet, [terrain?.sheet], coming)) return OUTDONE;
  const spec: TerrainSpec = { ...terrain, layout: "blob47", sheet };
  const needsPicture = !image || isInterior(image);
  return { type: "node.update", id, patch: { terrain: spec, ...(needsPicture && { image: own }) } };
}

function isInterior({ prompt }: ImageRef): boolean {
  return prompt.endsWith(INTERIOR_MARK);
}

/** The ground's inside as a picture, for a tile that has none of its own. */
async function interiorPicture(
  host: ArtHost,
  id: string,
  { interior, drawnInterior, tile }: { interior: Uint8Array; drawnInterior: Uint8Array; tile: number },
  { prompt, createdAt, model }: ImageRef,
): Promise<ImageRef> {
  await host.storeImage(drawnInterior, id);
  await host.writeImages(id, { cut: interior });
  const sprite = { width: tile, height: tile, rev: revOf(interior) };
  return { id, prompt: prompt + INTERIOR_MARK, source: "generated", createdAt, model, sprite };
}

/** Draws terrain for tile objects. Outcomes are told apart by the objects' ids, or by what names none. */
export async function generateTerrainArt(
  host: ArtHost,
  references: readonly string[],
  { cap: given = "" }: { cap?: string } = {},
): Promise<TerrainOutcome[]> {
  const targets = terrainTargets(host.design, references);
  const cap = given.trim().slice(0, CAP_LENGTH);
  const asked = () =>
    targets.map((target) => {
      const key = jobKey.terrain(target.id);
      return "error" in target ? { key, refusal: target.error } : { key, edit: anyTerrain(target.node) };
    });
  const made = await makePaid(host, { busy: "already generating", asked }, (free, run) => {
    const ids = targets.map(({ id }) => id).filter((id) => free.has(jobKey.terrain(id)));
    const jobs = ids.map((id) => {
      const key = jobKey.terrain(id);
      return { keys: [key], run: async () => new Map([[key, await generateOne(host, id, key, cap)]]) };
    });
    return runAll(jobs, run);
  });
  if ("error" in made) return targets.map(({ id }) => ({ id, ...made }));
  void queueTerrainLooks(host); // what changed after the last edit of a tile, while it was still busy
  return targets.map(({ id }) => ({ id, ...(made.get(jobKey.terrain(id)) as Made) }));
}

/** Stands for the edit that brings a tile its terrain. */
function anyTerrain({ id, terrain }: BoardNode): Edit {
  const sheet: TerrainSheetRef = { id: ANY_PICTURE.id, tile: 16, layout: "blob47", source: "synth", createdAt: "" };
  return { type: "node.update", id, patch: { terrain: { ...terrain, layout: "blob47", sheet } } };
}

async function generateOne(host: ArtHost, id: string, key: string, cap: string): Promise<Made> {
  const wasCorners = byId(host.design.board).get(id)?.terrain?.layout === "corners16";
  const prepared = await host.edit((live) => terrainSettings(live, id, cap));
  if (!prepared.ok && prepared !== SAME) return prepared;
  const { design } = host;
  const object = byId(design.board).get(id);
  const like = object && [conceptInputs(design, object), object.terrain?.cap];
  const result = await payForOne(host, TERRAIN, key, like, (job) => drawTerrain(host, job, id));
  if (!result.ok) return result;
  const warnings = [
    ...(result.warnings ?? []),
    ...(wasCorners ? ["corners16 arrives in M2: made a blob47 sheet"] : []),
  ];
  return { ...result, ...(warnings.length > 0 && { warnings }) };
}

/** The tile is as it should be. */
const SAME = fail("same");

/** Makes the tile one that has terrain, with the surface that was asked for. */
function terrainSettings({ board }: Design, id: string, cap: string): Edit | Failure {
  const object = byId(board).get(id);
  if (!object) return fail("its tile object is gone");
  const { terrain } = object;
  if (terrain && (!cap || terrain.cap === cap)) return SAME;
  const spec = { layout: "blob47" as const, ...terrain, ...(cap && { cap }) };
  return { type: "node.update", id, patch: { terrain: spec } };
}

async function drawTerrain(host: ArtHost, job: PaidJob, id: string): Promise<Terrain> {
  const { design } = host;
  const object = byId(design.board).get(id);
  if (!object) throw new Error("its tile object is gone");
  const isPainted = terrainCut(design, object).view === "side" && !isPixelArt(design.style);
  const style = await referenceImages(host, STYLE_PICTURES, object);
  const frame = await framed(host, object, style);
  // In a painted game, the screenshot shows the ground better than its tile, which has no depth.
  const tile = frame && isPainted ? null : await tileReference(host, object);
  const attached = { styleReferences: style.length > 0, tile: tile !== null, frame };
  const interior = newId("img_");
  return draw(host, job, {
    prompt: terrainPrompt(designFor(design, object), object, { attached }),
    references: tile ? [tile, ...style] : style,
    aspectRatio: "16:9",
    dataOf: (drawn): Terrain => ({ ...drawn, to: id, interior }),
  });
}

/** The tile as it looks now, unless that was itself taken from its terrain. */
async function tileReference(host: ArtHost, { image }: BoardNode): Promise<string | null> {
  if (!image || isInterior(image)) return null;
  const picture = (await host.readImage(image.id, "cut")) ?? (await host.readImage(image.id));
  return picture && host.referenceUrl(picture);
}
