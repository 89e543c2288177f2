/*
 * Has an object drawn and animated, once as a creature and once as a character, through an account
 * server started for the run. The picture is generated before the animations, and its success is
 * the one thing asserted. What the animations come to is printed and written out as pictures, to
 * be judged by eye.
 */
import { writeFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { startAccountServer } from "../../../../test/account/server.ts";
import { smallGame } from "../../../shared/edits/testing/small-game.ts";
import { clipsIn } from "../../desktop/video.ts";
import { generateObjectImages } from "../objects/object-pictures.ts";
import { ArtGame } from "../testing/art-game.ts";
import { playsFilms } from "../testing/films.ts";
import { generateAnimations } from "./animate.ts";

test.each(["creature", "character"])(
  "real %s",
  async (kind) => {
    // Overwrites the shared object in place and never puts it back, so the second kind runs with
    // these functions too.
    Object.assign(playsFilms, clipsIn());
    await using server = await startAccountServer();
    const animations = ["walk", "attack", "jump", "fall", "land", "death"].map((name) => ({
      id: `a_${name}`,
      name,
      loop: name === "walk",
    }));
    await using game = await ArtGame.with({
      ...smallGame,
      board: [{ id: "n_0", key: "wolf", name: "Wolf", kind, animations, hands: "empty" }],
      characters: [],
    });
    // Has to come before the first generation, so that the requests reach the server whose
    // `received` is printed below.
    Object.assign(game.server, { account: server.account });
    expect(await generateObjectImages(game.host, ["n_0"])).toEqual([{ id: "n_0", ok: true }]);
    console.log(await generateAnimations(game.host, "n_0"));
    console.log(
      server.received
        .map(({ route }) => route)
        .filter((r) => r.startsWith("POST"))
        .join("\n"),
    );
    for (const a of game.design.board[0]?.animations ?? []) {
      console.log(
        a.name,
        a.sheet && { ...a.sheet, order: a.sheet.order?.length, hands: a.sheet.hands?.slice(0, 2) },
        a.events,
      );
      const png = a.sheet && (await game.host.readImage(a.sheet.id, "sheet"));
      // The folder isn't created here: without it the write rejects and the test fails.
      if (png) await writeFile(`test/.artifacts/real-${kind}-${a.name}.png`, png);
    }
  },
  120000,
);
