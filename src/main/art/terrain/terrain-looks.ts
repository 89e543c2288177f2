/** How a terrain's edges are cut, and that they are cut anew, for free, when the game changes around them. */
import { setImmediate as turn } from "node:timers/promises";
import type { Design } from "../../../shared/design/design.ts";
import { byId } from "../../../shared/design/lookup.ts";
import { isFloorTile } from "../../../shared/design/node-facts.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import { fail } from "../../../shared/edits/edit.ts";
import type { EditOrigin } from "../../../shared/history.ts";
import { isPixelArt, SPRITE_STYLES } from "../../../shared/look/styles.ts";
import { clamp } from "../../../shared/numbers.ts";
import { jobKey } from "../../../shared/planning/generating.ts";
import type { ScaledStyle } from "../../../shared/scale/resolve.ts";
import { tileSize } from "../../../shared/scale/sizes.ts";
import { type TerrainOptions, terrainBlend } from "../../imaging/terrain/atlas.ts";
import { sideOn } from "../../prompts/pieces.ts";
import type { ArtHost } from "../road/art-host.ts";

/** Floors that someone has built end in a line; natural ground fades into what is beside it. */
const BUILT_FLOOR =
  /\b(?:planks?|boards?|floorboards?|flagstones?|tiles?|tiled|bricks?|brickwork|carpets?|rugs?|parquet|mosaic|marble|paving|pavement|cobbles?|cobblestones?|metal|steel|iron|grates?|grating|decks?|decking|concrete|asphalt|tarmac|roads?|linoleum|lino)\b/i;

/** The side of an atlas's tiles. Smooth art is drawn at twice the game's size. */
export function terrainTileSize(style: ScaledStyle): number {
  return clamp(Math.round(tileSize(style) * (isPixelArt(style) ? 1 : 2)), 8, 128);
}

function blends(design: Design, object: BoardNode): boolean {
  if (sideOn(design) || !isFloorTile(object) || object.solid) return false;
  return !BUILT_FLOOR.test(`${object.name} ${object.key ?? ""}`.replaceAll("_", " "));
}

/** What an atlas of the object is cut like as the game is now. */
export function terrainCut(design: Design, object: BoardNode): TerrainOptions {
  const { preset } = design.style;
  const pixel = preset && SPRITE_STYLES[preset].pixel;
  return {
    view: sideOn(design) ? "side" : "top",
    ...(pixel && { pixel: { colours: pixel.colours } }),
    ...(blends(design, object) && { blend: terrainBlend(object.id) }),
  };
}

/** The objects whose atlases have other edges than the game asks for by now. */
export function staleTerrainLooks(design: Design): string[] {
  const isStale = (object: BoardNode) => {
    const sheet = object.terrain?.sheet;
    if (sheet?.source !== "synth" || sheet.layout !== "blob47" || sheet.painted) return false;
    return (sheet.look === "blend") !== blends(design, object);
  };
  return design.board.filter(isStale).map(({ id }) => id);
}

/** Cuts what is stale anew. What is being drawn comes out right by itself. */
async function refreshTerrainLooks(host: ArtHost): Promise<void> {
  for (const id of staleTerrainLooks(host.design)) {
    const { design, session } = host;
    const object = byId(design.board).get(id);
    const sheet = object?.terrain?.sheet;
    const drawn = sheet && !session.generating.has(jobKey.terrain(id)) ? await host.readImage(sheet.id) : null;
    if (!object || !sheet || !drawn) continue;
    const options = terrainCut(design, object);
    const { atlas } = await host.pictures.run("makeTerrain", drawn, sheet.tile, options);
    await host.writeImages(sheet.id, { terrain: atlas });
    await host.edit((live) => {
      const terrain = byId(live.board).get(id)?.terrain;
      if (terrain?.sheet?.id !== sheet.id) return fail("it has another sheet by now");
      const { look, ...others } = terrain.sheet;
      const cut = { ...others, ...(options.blend && { look: "blend" as const }) };
      return { type: "node.update", id, patch: { terrain: { ...terrain, sheet: cut } } };
    });
    await turn();
  }
}

/** By game, the pass that is running. */
const passes = new WeakMap<ArtHost, { again: boolean; over: Promise<void> }>();

/** Brings all edges up to date, one game's at a time. It never fails. */
export function queueTerrainLooks(host: ArtHost): Promise<void> {
  const running = passes.get(host);
  if (running) running.again = true;
  if (running || staleTerrainLooks(host.design).length === 0) return running?.over ?? Promise.resolve();
  const pass = { again: true, over: Promise.resolve() };
  passes.set(host, pass);
  const origin: EditOrigin = {
    author: { kind: "system", reason: "Plumora" },
    title: "Ground edges cut to match the game",
    batch: `terrain-looks-${Date.now()}`,
    isRecut: true,
  };
  const run = async () => {
    try {
      while (pass.again && staleTerrainLooks(host.design).length > 0) {
        pass.again = false;
        await refreshTerrainLooks(host);
      }
    } catch (error) {
      console.warn("cutting terrain sheets again failed:", error); // the next edit tries again
    } finally {
      passes.delete(host);
    }
  };
  pass.over = host.session.runAs(origin, run);
  return pass.over;
}

/** Resolves when no edges are being cut any more. */
export async function terrainLooksOver(host: ArtHost): Promise<void> {
  await passes.get(host)?.over;
}
