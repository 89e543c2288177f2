/*
 * Checks that a game kept in step through an account survives its computers being killed at random
 * moments. startTogether gives three folders the same game, then one loop for each computer starts
 * a program, kills it and collects from its output which versions it wrote. Once the account drops
 * no more requests, the games are reopened in this process and brought in step, and two things are
 * compared: the computers with each other, and the first one's game with what the programs said
 * they had written. The loops share one outcome and one server.
 */
import { mkdir, mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { fetchAccountGame } from "../../src/main/account/game-sync.ts";
import { dataPath } from "../../src/main/games/game-folder.ts";
import { ProjectStore } from "../../src/main/games/project-store.ts";
import { startAccountServer } from "../account/server.ts";
import { openGame, thingsIn, type Versions, versionsIn } from "./synced-game.ts";
import { untilKilled } from "./until-killed.ts";

const COMPUTERS = ["ada", "ben", "cleo"];

type Outcome = { kills: number; steps: number; lost: number; differing: number };

/**
 * Kills the computers that keep one game in step, again and again, while the account drops every twentieth request. In
 * the end all must have the same game, without a change missing that a later one didn't know of.
 */
export async function tortureSync(kills: number, programs: string): Promise<Outcome> {
  const root = await mkdtemp(join(tmpdir(), "torture-"));
  const outcome: Outcome = { kills: 0, steps: 0, lost: 0, differing: 0 };
  const written: [what: string, versions: Versions][] = [];
  await using server = await startAccountServer();
  const { token } = server.visitors.signIn(server.visitors.people.credits as never);
  const folder = (name: string) => join(root, name);
  try {
    await startTogether(server.url, token, COMPUTERS.map(folder));
    server.trouble.drops = 5;
    await Promise.all(
      COMPUTERS.map(async (name) => {
        // The three loops share this count, and nothing is awaited between the check and the
        // increment, so together they make exactly the wanted number of kills.
        while (outcome.kills < kills) {
          outcome.kills++;
          const told = await untilKilled(join(programs, "computer.js"), [folder(name), server.url, token, name], 1000);
          const lines = told.split("\n").slice(0, -1); // the kill may have cut the last one off
          written.push(...lines.map((line) => JSON.parse(line)));
        }
      }),
    );
    // Requests are dropped only while the programs are being killed, so neither the first fetch
    // nor the last rounds depend on luck.
    server.trouble.drops = 0;
    outcome.steps = written.length;

    const games = await Promise.all(COMPUTERS.map((name) => openGame(folder(name), server.url, token)));
    // The computers take turns: what cleo, the last, brings to the account in the first round
    // can't reach ada before the second.
    for (let round = 0; round < 4; round++) for (const { watch } of games) await watch.run();
    const found = await Promise.all(
      games.map(async ({ session }) => ({ ...thingsIn(session.design), ...(await picturesOf(session.dir)) })),
    );
    for (const [i, values] of found.entries()) {
      if (isDeepStrictEqual(values, found[0])) continue;
      outcome.differing++;
      console.log(`${COMPUTERS[i]} has another game: ${JSON.stringify(games[i]?.watch.status)}`);
    }
    for (const [what, versions] of written) {
      // A thing that is gone counts as having no versions, so whatever was written to it is lost.
      const now = found[0]?.[what] ?? {};
      if (!isOlder(now, versions)) continue;
      outcome.lost++;
      console.log(`${what} is at ${JSON.stringify(now)}, and ${JSON.stringify(versions)} was written on top of it`);
    }
    for (const { session } of games) await session.close();
  } finally {
    await rm(root, { recursive: true, force: true });
  }
  return outcome;
}

/** The first computer's new game, kept in the account and fetched by the others. */
async function startTogether(server: string, token: string, [first = "", ...others]: string[]): Promise<void> {
  const store = new ProjectStore(() => first);
  const id = await store.create();
  await mkdir(join(dataPath(store.dir(id)), "images"));
  const { session, watch } = await openGame(first, server, token);
  await watch.keep();
  await session.close();
  const { game } = JSON.parse(await readFile(dataPath(store.dir(id), "sync.json"), "utf8"));
  for (const root of others) {
    await mkdir(root);
    await fetchAccountGame(new ProjectStore(() => root), { server, token }, game);
  }
}

async function picturesOf(gameFolder: string): Promise<Record<string, Versions>> {
  const folder = dataPath(gameFolder, "images");
  const names = (await readdir(folder)).filter((name) => name.endsWith(".png"));
  return Object.fromEntries(
    await Promise.all(names.map(async (name) => [name, versionsIn(await readFile(join(folder, name), "utf8"))])),
  );
}

/** Whether a value knows nothing that the other doesn't, and less. */
function isOlder(value: Versions, than: Versions): boolean {
  // A name that is missing counts as 0. With {ada: 3} now, a written {ada: 3, ben: 2} is lost;
  // with {ada: 4, ben: 1} it isn't, since ada's fourth change is one that the written value didn't
  // know of.
  const names = Object.keys({ ...value, ...than });
  return (
    names.every((name) => (value[name] ?? 0) <= (than[name] ?? 0)) && names.some((name) => value[name] !== than[name])
  );
}
