/*
 * Checks that art cut anew in the background after a change of style adds no step of its own to
 * undo and redo. An object with a picture gets a new style and a new animation; both are undone,
 * then redone, while a gate on the picture work decides when the cutting goes on. At either end
 * the design must be equal to what it was there before, cuts included.
 */
import { expect, test } from "vitest";
import { smallGame } from "../../../shared/edits/testing/small-game.ts";
import type { EditOrigin } from "../../../shared/history.ts";
import { encodePng } from "../../imaging/files.ts";
import { drawn, strip, walker } from "../../imaging/testing/drawn-pictures.ts";
import { setObjectImage } from "../objects/prepare-object.ts";
import { ArtGame } from "../testing/art-game.ts";
import { recutsOver } from "./recuts.ts";

const VIEWS = await encodePng((await drawn(strip([0, 0.25, 0.5].map(walker)), 512)).picture);
const USER: EditOrigin = { author: { kind: "user" } };
const AI: EditOrigin = { author: { kind: "mcp", client: "Codex" } };

async function gameWithKeeper(): Promise<ArtGame> {
  const game = await ArtGame.with(smallGame);
  const id = await game.host.storeImage(VIEWS);
  await setObjectImage(game.host, "n_keeper", { id, prompt: "", source: "generated", createdAt: "2026" });
  game.session.changes.closeAll();
  return game;
}

/** What Ctrl+Z takes back. */
function newestStep({ session }: ArtGame): string {
  const { history } = session.changes.state();
  // A step counts until all its items are undone, so once Wave is taken back this finds the style
  // change.
  return history.find(({ author, items, undone }) => author.kind !== "system" && items > undone)?.id ?? "none";
}

test.each([
  ["the user's", "waits for each cut", USER],
  ["the user's", "is quicker than the cutting", USER],
  ["an AI's", "waits for each cut", AI],
  ["an AI's", "is quicker than the cutting", AI],
])("a new style's cutting is no step between %s own, for someone who %s", async (_, pace, origin) => {
  await using game = await gameWithKeeper();
  const { changes } = game.session;
  const start = game.design;
  let cut = () => {};
  // Opens the gate, lets later picture work through and waits for the queue to run empty. Calling
  // it again does no harm: the promise is resolved already.
  const whenCut = async () => {
    cut();
    game.beforePictures = () => {};
    await recutsOver(game.host);
  };
  const step = async (what: Promise<{ ok: boolean }>) => {
    expect(await what).toMatchObject({ ok: true });
    changes.closeAll(); // some seconds have passed
    if (pace === "waits for each cut") await whenCut();
  };
  // Picture work waits for this promise, so at the quick pace both edits are in before a cut can
  // be.
  const held = () => {
    const ready = new Promise<void>((done) => (cut = done));
    game.beforePictures = () => ready;
  };
  held();
  await step(game.session.edit({ type: "style.set", preset: "pixel-16" }, origin));
  await step(game.session.edit({ type: "animation.upsert", nodeId: "n_keeper", name: "Wave" }, origin));
  await whenCut();
  const end = game.design;
  // If the sprite were the same, the comparisons below would pass with nothing cut.
  expect(end.board[0]?.image?.sprite).not.toEqual(start.board[0]?.image?.sprite);

  const steps = [newestStep(game)];
  held();
  await step(changes.undo(newestStep(game)));
  expect(game.design.board[0]?.animations).toEqual(start.board[0]?.animations);
  expect(game.design.style.preset).toBe("pixel-16");
  // Goes in front: what was undone last must be redone first.
  steps.unshift(newestStep(game));
  await step(changes.undo(newestStep(game)));
  await whenCut();
  expect(game.design).toEqual(start);

  held();
  for (const id of steps) await step(changes.redo(id));
  await whenCut();
  expect(game.design).toEqual(end);
});
