import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { dataPath, imagePath } from "../../src/main/games/game-folder.ts";
import { prepareProject } from "../../src/main/godot/project/prepare.ts";
import { GameWorkspace } from "../../src/main/godot/workspace.ts";
import { encodePng } from "../../src/main/imaging/files.ts";
import { PicturePool } from "../../src/main/imaging/pool.ts";
import { resize } from "../../src/main/imaging/resize.ts";
import { stripOf } from "../../src/main/imaging/sheets/frame-pictures.ts";
import { drawn, FIGURES, walker } from "../../src/main/imaging/testing/drawn-pictures.ts";
import type { Design } from "../../src/shared/design/design.ts";
import { generatedGame } from "./generated-game.ts";
import { median, type Report } from "./measure.ts";

const OBJECTS = 150;

/** Bringing a game's Godot project up to date: before every check, run and build. */
export async function bench(report: Report): Promise<void> {
  const dir = await mkdtemp(join(tmpdir(), "bench-"));
  const pictures = new PicturePool({ script: join(process.env.STUDIO_BUILD ?? "", "main", "pictures.js") });
  try {
    const design = generatedGame(OBJECTS);
    await drawAll(dir, design);
    const godot = { version: "", dir: "", exe: "", templatesDir: "", build: "official" };
    const workspace = new GameWorkspace(dir, godot, "resources/game", { design: () => design });
    const timed = async (next: Design) => {
      const start = performance.now();
      await prepareProject(workspace, next, { pictures });
      return performance.now() - start;
    };
    report("prepare.first", await timed(design), "ms");
    report("prepare.unchanged", await median(() => prepareProject(workspace, design, { pictures })), "ms");
    const [first, ...others] = design.board;
    if (first)
      report("prepare.one-object", await timed({ ...design, board: [{ ...first, cells: 2 }, ...others] }), "ms");
  } finally {
    await pictures.close();
    await rm(dir, { recursive: true });
  }
}

async function drawAll(dir: string, design: Design): Promise<void> {
  await mkdir(dataPath(dir, "images"), { recursive: true });
  const figure = resize((await drawn(FIGURES.hero, 512)).figure, 256, 256);
  const frames = await Promise.all([0, 1, 2, 3, 4, 5, 6, 7].map(async (i) => (await drawn(walker(i / 8), 512)).figure));
  const still = await encodePng(figure);
  const sheet = await encodePng(stripOf(frames.map((frame) => resize(frame, 64, 96))));
  for (const { image, animations } of design.board) {
    if (image) await writeFile(imagePath(dir, image.id, "cut"), still);
    for (const animation of animations) {
      if (animation.sheet) await writeFile(imagePath(dir, animation.sheet.id, "sheet"), sheet);
    }
  }
}
