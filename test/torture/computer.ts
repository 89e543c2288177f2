import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { writeText } from "../../src/main/games/files.ts";
import { dataPath } from "../../src/main/games/game-folder.ts";
import { byId } from "../../src/shared/design/lookup.ts";
import { openGame, textOf, type Versions, versionsIn } from "./synced-game.ts";

/** One of several computers that change a game of the same account as fast as they can, until it is killed. */
const [root = "", server = "", token = "", me = ""] = process.argv.slice(2);
const { session, watch } = await openGame(root, server, token);
let last = Date.now() * 1000;
const next = () => ++last;
const tell = (what: string, versions: Versions) => process.stdout.write(`${JSON.stringify([what, versions])}\n`);
const images = join(dataPath(session.dir), "images");

/**
 * What all of them change just now: a few things at a time, so that they build on each other's work, and others every
 * second, so that what becomes of each can be seen in the end.
 */
function current(): string {
  return `${Math.floor(Date.now() / 1000) % 100_000}_${Math.floor(Math.random() * 3)}`;
}

for (;;) {
  const chance = Math.random();
  if (chance < 0.35) await watch.run();
  else if (chance < 0.45) {
    const path = join(images, `img_${current()}.png`);
    const versions = { ...versionsIn(await readFile(path, "utf8").catch(() => undefined)), [me]: next() };
    await writeText(path, textOf(versions));
    tell(path.slice(images.length + 1), versions);
  } else {
    const id = `n_${current()}`;
    let versions: Versions = {};
    const result = await session.applyEdits(
      (live) => {
        versions = { ...versionsIn(byId(live.board).get(id)?.description), [me]: next() };
        const description = textOf(versions);
        if (!byId(live.board).has(id)) return [{ type: "node.add", node: { id, name: id, description } }];
        return [{ type: "node.update", id, patch: { description } }];
      },
      { author: { kind: "user" } },
    );
    if (!result.ok) throw new Error(result.error);
    tell(id, versions);
  }
}
