import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { artHost } from "../../src/main/art/road/art-host.ts";
import { collectImages } from "../../src/main/art/road/collect-pictures.ts";
import { picturesNamedIn } from "../../src/main/art/testing/pictures-named.ts";
import { dataPath } from "../../src/main/games/game-folder.ts";
import type { ProjectSession } from "../../src/main/session/project-session.ts";
import { openGame } from "./game.ts";
import { untilKilled } from "./until-killed.ts";

type Outcome = { steps: number; kills: number; gone: number; left: number };

/**
 * Kills a program that draws, undoes, deletes and clears away, again and again. Afterwards every picture that the game names
 * must be there, and once more cleared away, no other.
 */
export async function torturePictures(steps: number, programs: string): Promise<Outcome> {
  const root = await mkdtemp(join(tmpdir(), "torture-"));
  const outcome: Outcome = { steps: 0, kills: 0, gone: 0, left: 0 };
  try {
    while (outcome.steps < steps) {
      outcome.steps += (await untilKilled(join(programs, "drawer.js"), [root], 2000)).length; // a sign each
      outcome.kills++;
      const session = await openGame(root);
      await collectImages(artHost(session), { grace: -10_000 });
      const [named, unfinished, stored] = [
        await picturesNamedIn(session),
        await namedInSteps(session),
        await storedIn(session),
      ];
      const gone = [...named].filter((id) => !stored.has(id));
      const left = [...stored].filter((id) => !named.has(id) && !unfinished.has(id));
      outcome.gone += gone.length;
      outcome.left += left.length;
      if (gone.length + left.length > 0) console.log(`gone: ${gone.join() || "none"}, left: ${left.join() || "none"}`);
      await session.close();
    }
  } finally {
    await rm(root, { recursive: true, force: true });
  }
  return outcome;
}

/**
 * The pictures that the history's files name. A studio that is killed may have written a step's values and not yet that there
 * was one: the game knows nothing of it, and still these stay for a week, with their pictures.
 */
async function namedInSteps({ dir }: ProjectSession): Promise<Set<string>> {
  const folder = dataPath(dir, "history", "snap");
  const files = await readdir(folder).catch(() => []);
  const texts = await Promise.all(files.map((file) => readFile(join(folder, file), "utf8")));
  return new Set(texts.join().match(/img_[a-z0-9]+/g));
}

async function storedIn({ dir }: ProjectSession): Promise<Set<string>> {
  const files = await readdir(dataPath(dir, "images")).catch(() => []);
  return new Set(files.filter((file) => file.endsWith(".png")).map((file) => file.replace(/\..*/, "")));
}
