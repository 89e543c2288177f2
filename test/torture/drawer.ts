/*
 * Runs random steps against one open game: edits, undo and redo, storing pictures, naming them in
 * objects, the cover or the chat, and collecting them. Three endless loops share the session and
 * its art host, so steps overlap wherever one awaits. Results are ignored, but a step that throws
 * ends the program.
 */
import { join } from "node:path";
import { setCoverPicture } from "../../src/main/art/look/cover.ts";
import { setObjectImage } from "../../src/main/art/objects/prepare-object.ts";
import { artHost, uploaded } from "../../src/main/art/road/art-host.ts";
import { collectImages } from "../../src/main/art/road/collect-pictures.ts";
import { encodePng } from "../../src/main/imaging/files.ts";
import { PicturePool } from "../../src/main/imaging/pool.ts";
import { fromRects } from "../../src/main/imaging/testing/small-pictures.ts";
import { openGame } from "./game.ts";

/** Does whatever makes pictures, names them and clears them away, some of it at once, and tells each step, until it is killed. */
const [root = ""] = process.argv.slice(2);
const session = await openGame(root, {
  pictures: new PicturePool({ script: join(process.env.STUDIO_BUILD ?? "", "main", "pictures.js") }),
  clips: { canDecode: async () => false, decode: async () => [] },
  paying: async () => null,
  textModel: () => null,
});
const host = artHost(session);
const drawing = await encodePng(fromRects(16, 16, [0, 0, 16, 16, "K"], [5, 3, 6, 12, "G"]));

/**
 * Gives undefined for an empty list, as the index is then 0; the callers below fall back to an
 * empty id.
 */
const one = <T>(list: readonly T[]): T | undefined => list[Math.floor(Math.random() * list.length)];
const object = () => one(session.design.board)?.id ?? "";
const step = () => one(session.changes.list(40))?.id ?? "";
const store = async () => uploaded(await host.storeImage(drawing));

/**
 * Each entry is equally likely, so one listed twice, like setting an object's image, comes up in 2
 * of 12 draws.
 */
const steps: (() => Promise<unknown>)[] = [
  () => session.edit({ type: "node.add", node: { name: "Thing" } }),
  () => session.edit({ type: "node.remove", id: object() }),
  () => session.changes.undo(step()),
  () => session.changes.undo(step(), [], { force: true }),
  () => session.changes.redo(step()),
  async () => session.changes.closeAll(),
  async () => setObjectImage(host, object(), await store()),
  async () => setObjectImage(host, object(), await store()),
  () => setCoverPicture(host, drawing),
  store, // and then something failed
  async () => {
    // Stored first, because the text needs its id; this step names the picture in the chat only.
    const parts = [{ type: "text", text: `See ${(await store()).id}.png` }];
    return session.threads.save("main", [{ role: "user", parts }] as never);
  },
  () => collectImages(host, { grace: 1000 }),
];

async function work(): Promise<void> {
  for (;;) {
    await one(steps)?.();
    // Written after the step has settled, so one cut short by the kill leaves no dot.
    process.stdout.write(".");
  }
}
await Promise.all([work(), work(), work()]);
