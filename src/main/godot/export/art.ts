import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Design } from "../../../shared/design/design.ts";
import { backdropDepthOf, DEPTH_DEFAULTS } from "../../../shared/design/node-facts.ts";
import type { ImageRef } from "../../../shared/design/records/image.ts";
import type { BoardNode } from "../../../shared/design/records/node.ts";
import type { BackdropDepth, LightSpec } from "../../../shared/design/records/traits.ts";
import { fitOf, lookFrame } from "../../../shared/look/look-in-use.ts";
import { isPixelArt } from "../../../shared/look/styles.ts";
import { round2, round4 } from "../../../shared/numbers.ts";
import { recordOf } from "../../../shared/record.ts";
import { cellsOf } from "../../../shared/scale/sizes.ts";
import { atOnce } from "../../at-once.ts";
import { makeDataFolder, readText, removeData, stampOf } from "../../games/files.ts";
import { dataPath, hasImage, imagePath } from "../../games/game-folder.ts";
import type { PicturePool } from "../../imaging/pool.ts";
import { writeIfChanged } from "../project/files.ts";
import { lastWritten, noteWritten, printsByKey } from "../project/written.ts";
import { type ArtOrder, artOrder, type Look, orderHash } from "./art-order.ts";
import type { ObjectArt } from "./object-art.ts";
import { LIGHT_CACHE, Remembered, readLedger, removeLeft, writeLedger } from "./remembered.ts";
import { framesImport } from "./resource-text.ts";

/** An object's art in the game: what its data files, play-tests and the next export go by. */
export type AssetRecord = Pick<BoardNode, "key" | "name" | "kind" | "description"> &
  ObjectArt & {
    nodeId: string;
    format: ArtOrder["format"];
    path: string;
    /** In the game, in game px, then as a share of the picture's height, and in cells. */
    displayHeight: number;
    scale: number;
    cells: number;
    light?: LightSpec;
    backdrop?: { depth: BackdropDepth; scroll: number };
  };

type Threads = Pick<PicturePool, "run">;
type Drawn = BoardNode & { image: ImageRef };

/** Objects whose files are made at the same time. */
const AT_ONCE = 4;

/**
 * Brings the art in a game's project up to date with its design, and gives what is there, in the board's order. What nothing
 * has happened to isn't read, and no file is touched that stays the same.
 */
export async function syncAssets(
  game: string,
  design: Design,
  threads: Threads,
  signal?: AbortSignal,
): Promise<AssetRecord[]> {
  const before = await ledgerOf(game);
  const remembered = await Remembered.open<{ art: ObjectArt | null; kept: string[] }>(game, "art");
  const look = await lookStamp(game, design);
  const made = await Promise.all(
    design.board.filter(hasPicture).map(async (node) => {
      const order = artOrder(game, design, node);
      const from = orderHash(order, look);
      return { node, order, from, known: await remembered.get(node.id, from) };
    }),
  );

  const missing = made.filter(({ known }) => !known);
  if (missing.length > 0) {
    await makeDataFolder(dataPath(game, ...LIGHT_CACHE));
    const target = await gameLook(game, design, threads);
    const last = printsByKey(await lastWritten(game));
    await atOnce(AT_ONCE, missing, async (object) => {
      signal?.throwIfAborted(); // the game may be gone: nothing may bring its folder back
      const { node, order, from } = object;
      const known = last.get(node.key);
      const { files, prints, result } = await threads.run("exportObject", order, target, known).catch((error) => {
        throw new Error(`The art of "${node.name}" can't be put into the game: ${error.message}`, { cause: error });
      });
      await noteWritten(game, prints);
      remembered.keep(node.id, { from, files, result });
      object.known = result;
    });
  }

  const records = made.flatMap(({ node, order, known }) =>
    known?.art ? [assetRecord(design, node, order, known.art)] : [],
  );
  const written = new Set(records.flatMap(({ files }) => files));
  const left = before.filter((file) => !written.has(file));
  await removeLeft(game, "assets", left);
  await writeLedger(dataPath(game, "assets.json"), records);
  await tidyLightCache(game, new Set(made.flatMap(({ known }) => known?.kept ?? [])));
  await setImports(game, records, isPixelArt(design.style));
  await syncIcon(game, design, records, threads);
  await remembered.save();
  return records;
}

function hasPicture(node: BoardNode): node is Drawn {
  return node.image !== undefined;
}

/** Changes with the look that pictures are fitted to. */
async function lookStamp(game: string, { style }: Design): Promise<string> {
  const frame = fitOf(style) > 0 ? lookFrame(style) : null;
  const isThere = frame && (await hasImage(game, frame.id));
  return isThere ? `${frame.id} ${await stampOf(imagePath(game, frame.id))}` : "";
}

/** What a game's pictures are fitted to. Without a look, or when its picture can't be read, they stay as they are. */
async function gameLook(game: string, { style }: Design, threads: Threads): Promise<Look> {
  const fit = fitOf(style);
  const frame = fit > 0 ? lookFrame(style) : null;
  if (!frame) return { target: null, fit: 0 };
  try {
    const target = await threads.run("lookTarget", await readFile(imagePath(game, frame.id)));
    return { target, fit: target ? fit : 0 };
  } catch {
    return { target: null, fit: 0 };
  }
}

function assetRecord(design: Design, node: Drawn, order: ArtOrder, art: ObjectArt): AssetRecord {
  const { id, key, name, kind, description, light, backdrop } = node;
  const { width, height, cutout, files, ...rest } = art;
  const depth = backdropDepthOf(design.style, node);
  return {
    nodeId: id,
    ...{ key, name, kind, format: order.format, description },
    path: `res://assets/${key}.png`,
    ...{ width, height, cutout },
    displayHeight: order.height,
    scale: round4(order.height / height),
    cells: round2(cellsOf(design.style, node)),
    files,
    ...(light && { light }),
    ...(order.format === "background" && {
      backdrop: { depth, scroll: backdrop?.scroll ?? DEPTH_DEFAULTS[depth].scroll },
    }),
    ...rest,
  };
}

/** The files that the last export wrote. */
async function ledgerOf(game: string): Promise<string[]> {
  const ledger = await readLedger(dataPath(game, "assets.json"));
  const records = Array.isArray(ledger) ? ledger.map(recordOf) : [];
  return records
    .flatMap(({ files, path }) => (Array.isArray(files) ? files : [path]))
    .flatMap((file) => (typeof file === "string" ? [file.replace(/^res:\/\//, "")] : []));
}

/** Removes the derived pictures that no object needs any more. */
async function tidyLightCache(game: string, needed: ReadonlySet<string>): Promise<void> {
  const folder = dataPath(game, ...LIGHT_CACHE);
  const left = (await readdir(folder).catch(() => [])).filter((name) => !needed.has(name));
  await Promise.all(left.map((name) => removeData(join(folder, name))));
}

/** Tells the engine how to keep the frames. */
async function setImports(game: string, records: readonly AssetRecord[], isPixelGame: boolean): Promise<void> {
  const sheets = records.flatMap(({ files }) => files.filter((file) => /\.frames(_\d+)?\.png$/.test(file)));
  const remembered = await Remembered.open<true>(game, "imports");
  const from = String(isPixelGame);
  await Promise.all(
    sheets.map(async (sheet) => {
      const settings = `${sheet}.import`;
      if (await remembered.get(settings, from)) return;
      const files = { [settings]: await stampOf(join(game, settings)) };
      const text = framesImport(await readText(join(game, settings)), isPixelGame);
      if (text !== null) await writeIfChanged(game, settings, text);
      else remembered.keep(settings, { from, files, result: true });
    }),
  );
  await remembered.save();
}

/** The game's icon is its hero: the first character that is cut out, or the next best object. */
async function syncIcon(
  game: string,
  { style }: Design,
  records: readonly AssetRecord[],
  threads: Threads,
): Promise<void> {
  const hero =
    records.find(({ kind, cutout }) => kind === "character" && cutout) ??
    records.find(({ cutout }) => cutout) ??
    records[0];
  const remembered = await Remembered.open<true>(game, "icon");
  const from = JSON.stringify([hero?.path, isPixelArt(style)]);
  if (await remembered.get("icon", from)) return;
  const picture = hero?.path.replace("res://", "") ?? null;
  const last = await lastWritten(game);
  const { files, prints, result } = await threads.run("exportIcon", game, picture, isPixelArt(style), {
    ...(last["icon.png"] && { "icon.png": last["icon.png"] }),
  });
  await noteWritten(game, prints);
  remembered.keep("icon", { from, files, result });
  await remembered.save();
}
