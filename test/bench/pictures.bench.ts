/*
 * Times the work on pictures at 2,048 pixels a side: cutting out, reading and writing PNG, and
 * filling transparent parts run in this thread, while figures, clips and terrain go to the
 * PicturePool. During the pool's share the delay of this thread's event loop is watched too, to
 * show how far the pool keeps it free.
 */
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { removeBackground } from "../../src/main/imaging/cutout/background.ts";
import { decodePng, encodePng } from "../../src/main/imaging/files.ts";
import { PicturePool } from "../../src/main/imaging/pool.ts";
import { fillTransparent } from "../../src/main/imaging/sheets/textures.ts";
import {
  drawn,
  FIGURES,
  type FigureName,
  GROUND,
  MARKER,
  walker,
  walkingFilm,
} from "../../src/main/imaging/testing/drawn-pictures.ts";
import { blank } from "../../src/shared/pictures/raster.ts";
import { median, type Report } from "./measure.ts";

/** Drawings of the size that image models give, cut out and prepared. */
export async function bench(report: Report): Promise<void> {
  const size = 2048;
  for (const name of ["hero", "purple wizard", "tree", "lamp"] as FigureName[]) {
    const { picture } = await drawn(FIGURES[name], size);
    report(`cut-out.${name.replace(" ", "-")}`, await median(() => removeBackground(picture)), "ms");
  }
  const { picture } = await drawn(FIGURES["hero with a marker"], size);
  const png = await encodePng(picture);
  report("png.read", await median(() => decodePng(png)), "ms");
  report("png.write", await median(() => encodePng(picture)), "ms");
  const ring = blank(size, size);
  // Sets one white, opaque pixel in each row, four bytes at a time: for i = 1 these are bytes
  // 8,196 to 8,199. Only 2,048 of some 4.2 million pixels are set, and no row or column is without
  // one.
  for (let i = 0; i < size; i++) ring.data.fill(255, (i * size + i) * 4, (i * size + i) * 4 + 4);
  report("tile.fill-diagonal", await median(() => fillTransparent(ring)), "ms");

  // Loads the built script, so STUDIO_BUILD has to name a folder in which main/pictures.js exists.
  const pool = new PicturePool({ script: join(process.env.STUDIO_BUILD ?? "", "main", "pictures.js") });
  const prepare = () => pool.run("prepareFigure", png, { spec: { height: 400, anchor: "bottom" }, marker: MARKER });
  // Run once before the watch begins, so that the pool's start counts neither as a time nor as a
  // delay.
  await prepare();
  const pngs = await walkingFilm({ drift: 30 }); // three seconds
  const concept = await encodePng((await drawn(walker(0), 512)).figure);
  const ground = await encodePng((await drawn(GROUND, size)).picture);
  // Enabled only after the inputs have been drawn and encoded, since that work would otherwise
  // show up as a delay of the main thread.
  const held = monitorEventLoopDelay({ resolution: 1 });
  held.enable();
  report("prepare.one", await median(prepare), "ms");
  // The time until all eight are done, not the time for one. Set beside prepare.one, it shows how
  // much of the work runs side by side.
  report("prepare.eight-at-once", await median(() => Promise.all(Array.from({ length: 8 }, prepare))), "ms");
  const wanted = [{ part: 0, how: "cycle", cycleSeconds: 0.9, height: 216, loop: true } as const];
  const cut = () => pool.run("cutClipParts", { pngs, concept, wanted });
  report("clip.walk", await median(cut), "ms");
  report("clip.four-at-once", await median(() => Promise.all([cut(), cut(), cut(), cut()])), "ms");
  report("terrain.atlas", await median(() => pool.run("makeTerrain", ground, 64, {})), "ms");
  held.disable();
  // The histogram counts in nanoseconds, so 12,000,000 is reported as 12 ms. It is the longest
  // single delay, not a middle one.
  report("main-thread-held-up", held.max / 1e6, "ms");
  await pool.close();
}
