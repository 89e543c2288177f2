/** What holds for everything that is made for money, whatever it is. Pictures of objects go through more in `paid-jobs.test.ts`. */
import { describe, expect, test } from "vitest";
import { problem, type Route } from "../../../../test/generation-server.ts";
import type { Edit } from "../../../shared/edits/edit.ts";
import { smallGame } from "../../../shared/edits/testing/small-game.ts";
import { generateRig } from "../rigs/rig-parts.ts";
import { makeSounds } from "../sounds/sounds.ts";
import { generateTerrainArt } from "../terrain/terrain-art.ts";
import { ArtGame, soon } from "../testing/art-game.ts";
import { REMOVED_MEANWHILE } from "./art-host.ts";

type Made = { ok: boolean; error?: string };

/**
 * One row of the table: a game that holds the one thing to be made, how to ask for it, and what
 * the tests then look at.
 */
type Pipeline = {
  design: object;
  route: Route;
  /**
   * Resolves with one answer for each thing asked for, so the tests compare it with a list of one.
   */
  ask(game: ArtGame): Promise<readonly Made[]>;
  /** What is there once it has been made; nothing before. */
  result(game: ArtGame): unknown;
  /** The picture work that is done on what has been paid for. */
  work: string;
  remove: Edit;
  /**
   * The whole error sentence, since the tests compare it as it stands and not as a part of one.
   */
  busy: string;
  /** What the account is asked for in all. */
  paid?: number;
};

/**
 * The keys become the titles of the suites. Another kind of art gets the same tests through an
 * entry here.
 */
const PIPELINES: Record<string, Pipeline> = {
  "a sound": {
    design: { ...smallGame, sounds: [{ id: "snd_wind", key: "wind", name: "Wind", kind: "ambience", prompt: "wind" }] },
    route: "POST /sounds",
    ask: (game) => makeSounds(game.host, ["wind"]),
    result: (game) => game.design.sounds[0]?.file,
    work: "finishSound",
    remove: { type: "sound.remove", key: "wind" },
    busy: "already being made",
  },
  "a terrain": {
    design: { ...smallGame, board: [{ id: "n_rock", key: "rock", name: "Rock", kind: "tile", solid: true }] },
    route: "POST /images",
    ask: (game) => generateTerrainArt(game.host, ["rock"]),
    result: (game) => game.design.board[0]?.terrain?.sheet?.id,
    work: "makeTerrain",
    remove: { type: "node.remove", id: "n_rock" },
    busy: "already generating",
  },
  "a rig's parts": {
    design: { ...smallGame, board: [{ id: "n_crab", key: "crab", name: "Crab", kind: "creature" }] },
    route: "POST /images",
    ask: (game) => generateRig(game.host, "n_crab", { plan: "biped" }),
    result: (game) => game.design.board[0]?.rig?.sheet?.id,
    work: "matchColours",
    remove: { type: "node.remove", id: "n_crab" },
    busy: "already drawing its parts",
    paid: 2, // with the picture that they are drawn after
  },
};

describe.each(Object.entries(PIPELINES))("%s is paid once", (_, pipeline) => {
  const { design, route, ask, result, work, remove, busy, paid = 1 } = pipeline;

  /** Does something once, when what was paid for is there and nothing has been done with it. */
  const midway = (game: ArtGame, what: () => unknown) => game.onceBefore(work, what);
  // Waits until no record of a paid job and no claim is left, and only then counts. Counting
  // earlier could miss a request from a job that is still running.
  const isOver = async (game: ArtGame, requests = paid) => {
    await soon(async () => expect([...(await game.files("paid")), ...game.session.generating]).toEqual([]));
    // Refused requests count as well: the 402 in the last test is the 1 expected there.
    expect(game.server.count(route)).toBe(requests);
  };

  test("when it is asked for twice at once", async () => {
    await using game = await ArtGame.with(design);
    // Both are started before either is awaited, so the second meets the claim of the first.
    const [first, second] = await Promise.all([ask(game), ask(game)]);
    expect(first).toMatchObject([{ ok: true }]);
    expect(second).toMatchObject([{ ok: false, error: busy }]);
    expect(result(game)).toBeDefined();
    await isOver(game);
  });

  test("when it is asked for again just before it is there, and the account is found just after", async () => {
    await using game = await ArtGame.with(design);
    let again: Promise<readonly Made[]> | undefined;
    midway(game, () => {
      game.beforePaying = async () => {
        // Takes itself out first, so that it holds up this one request and no later one.
        game.beforePaying = () => {};
        await soon(async () => expect([result(game) !== undefined, await game.files("paid")]).toEqual([true, []]));
      };
      // Not returned to the hook: this second ask waits for the result of the first, and a first
      // that waited for it in turn would never get there.
      again = ask(game);
    });
    expect(await ask(game)).toMatchObject([{ ok: true }]);
    expect(await again).toMatchObject([{ ok: false, error: busy }]);
    await isOver(game);
  });

  test("when the studio is killed in between, and goes on at the next start", async () => {
    await using game = await ArtGame.with(design);
    // Settles once the kill is through. The hook itself returns a promise that never settles, so
    // the first run can't finish the work, and what arrives must come from the next start.
    const killed = new Promise((done) => {
      midway(game, () => {
        void game.kill().then(done);
        return new Promise(() => {});
      });
    });
    // Not awaited, as the hook holds this run up for good.
    void ask(game);
    await killed;
    // Has to be looked at before waiting for the result, because the claim goes when the work is
    // done.
    expect(game.session.generating.size).toBeGreaterThan(0); // whoever opens the game sees that it is coming
    await soon(() => expect(result(game)).toBeDefined());
    await isOver(game);
  });

  test("when what it is for is deleted meanwhile: it comes as soon as that is brought back", async () => {
    await using game = await ArtGame.with(design);
    midway(game, () => game.session.edit(remove));
    expect(await ask(game)).toMatchObject([REMOVED_MEANWHILE]);
    // Nobody asks again after this: the undo alone must bring in what was kept, without another
    // payment.
    await game.session.changes.undo(game.session.changes.list()[0]?.id ?? "");
    await soon(() => expect(result(game)).toBeDefined());
    await isOver(game);
  });

  test("and not at all when nobody can pay, or the game can't be changed", async () => {
    await using game = await ArtGame.with({ ...design, schemaRev: 99 });
    expect(await ask(game)).toMatchObject([{ ok: false, error: expect.stringContaining("open read-only") }]);
    await isOver(game, 0);
    await using other = await ArtGame.with(design);
    other.signedIn = false;
    expect((await ask(other))[0]?.error).toMatch(/sign/i);
    other.signedIn = true;
    // Holds for the next request only.
    other.server.next(route, problem(402));
    expect(await ask(other)).toMatchObject([{ ok: false }]);
    expect(result(other)).toBeUndefined();
    // The ask while signed out sent nothing, so the refused request is the only one. A rig stops
    // at 1 too, instead of its usual 2: with its first picture refused, the second is never
    // requested.
    await isOver(other, 1);
  });
});
