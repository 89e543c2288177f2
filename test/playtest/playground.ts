import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect } from "vitest";
import { errorsIn } from "../../src/main/godot/diagnostics.ts";
import { parseMarkers, parseRunOutput } from "../../src/main/godot/markers.ts";
import { PicturePool } from "../../src/main/imaging/pool.ts";
import { measurePlaytest } from "../../src/main/playtest/measure.ts";
import { type Playtest, RunFacts, ScreenFacts } from "../../src/main/playtest/record.ts";
import { type EndedRun, runEnding } from "../../src/main/playtest/replay.ts";
import { playtestFindings } from "../../src/main/playtest/report.ts";
import { readProject } from "../engine/project.ts";
import { runGame } from "../engine/run.ts";
import { type Options, type PlainGame, type SmallGame, severalGames } from "./games.ts";

/** Where the games lie, and the threads that measure their pictures. */
let folder: string;
let pool: PicturePool;

/** To be called by each file whose tests play games. */
export function playsGames(): void {
  beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), "playtest-"));
    pool = new PicturePool({ script: join(process.env.STUDIO_BUILD ?? "", "main", "pictures.js") });
  });
  afterAll(async () => {
    await pool.close();
    await rm(folder, { recursive: true, force: true });
  });
}

const SECONDS = 3;
const SHAPES = "--plumora-aspects=16:9,16:10,21:9";

/** The game in a folder of its own, with what the studio adds, and one way to run it. */
export async function opened({ files, ledger }: SmallGame, inputs: object[], scenario?: object) {
  const game = await mkdtemp(join(folder, "game-"));
  const shots = join(game, ".plumora", "shots");
  const runtime = Object.fromEntries(await readProject("resources/game"));
  const all = { ...runtime, ...files, ".plumora/assets.json": JSON.stringify(ledger) };
  for (const [path, content] of Object.entries(all)) {
    await mkdir(dirname(join(game, path)), { recursive: true });
    await writeFile(join(game, path), content);
  }
  await mkdir(shots, { recursive: true });
  const drawn = [`--plumora-shot-dir=${shots}`, "--plumora-shots=1", "--plumora-draw=shots", "--plumora-probe=ids"];

  async function run({ extraArgs = [] }: { extraArgs?: string[] }): Promise<EndedRun & { errors: string[] }> {
    const flags = [`--plumora-seconds=${SECONDS}`, "--plumora-seed=1", `--plumora-inputs=${JSON.stringify(inputs)}`];
    const writes: Promise<void>[] = [];
    const { lines, errors, ended, exitCode } = await runGame(game, {
      args: [
        "--fixed-fps",
        "60",
        // As the studio plays a game. With the page's own sound, one that plays music never ends there.
        ...(extraArgs.includes("--plumora-shots=1") ? ["--audio-driver", "Dummy"] : ["--headless"]),
        "--",
        ...flags,
        ...extraArgs,
      ],
      folders: [shots],
      limitMs: 200_000, // a busy computer plays a dozen games in one run
      ...(scenario && { saved: { "scenario.json": Buffer.from(JSON.stringify(scenario)) } }),
      onFile: (path, content) => path.startsWith(shots) && writes.push(writeFile(path, content)),
    });
    await Promise.all(writes);
    const raw = lines.join("\n");
    const finished = parseMarkers(raw, "PLUMORA_END").length > 0;
    return { raw, finished, timedOut: ended === "hung", exitCode, errors: errorsIn(errors.join("\n")) };
  }
  return { game, shots, run, drawn };
}

/** Plays a game as the studio does and measures the run. Without a picture nothing is drawn. */
export async function play(
  small: SmallGame,
  inputs: object[],
  flags = [SHAPES],
  isDrawn = true,
  scenario?: object,
): Promise<Playtest> {
  const { game, run, drawn } = await opened(small, inputs, scenario);
  const played = await run({ extraArgs: [...(isDrawn ? drawn : []), ...flags] });
  const markers = parseRunOutput(played.raw);
  // What the game says is what the record holds: nothing in it had to be left out.
  expect(RunFacts.parse(markers.facts ?? {})).toEqual(markers.facts ?? {});
  for (const screen of markers.screens) expect(ScreenFacts.parse(screen)).toEqual(screen);
  return {
    ...(await measurePlaytest(game, small.design, markers, pool)),
    finished: played.finished,
    seconds: SECONDS,
    errors: played.errors,
    ...(!played.finished && { ended: runEnding(played, markers) }),
  };
}

/** Plays games of one camera and style in one start of the engine, and gives the play-test of each. */
export async function playAll(games: readonly (Options | PlainGame)[]): Promise<Playtest[]> {
  const several = await severalGames(games);
  const { game, run, drawn } = await opened(several, []);
  const played = await run({ extraArgs: [...drawn, SHAPES, "--plumora-shots=900", "--plumora-seconds=900"] });
  expect(played).toMatchObject({ finished: true, errors: [] });
  const markers = parseRunOutput(played.raw);
  const facts = parseMarkers(played.raw, "PLUMORA_FACTS");
  const { screens, pictures = [], ...measured } = await measurePlaytest(game, several.design, markers, pool);
  const began = games.map((_, n) => screens.findIndex(({ shot }) => shot === `game_${n}`));
  return games.map((_, n) => ({
    ...measured,
    facts: RunFacts.parse(facts[n]),
    screens: screens.slice(began[n], began[n + 1]),
    pictures: pictures.filter(({ shot }) => shot === `game_${n}`),
    finished: true,
    seconds: 1.5,
    errors: [],
  }));
}

export function problemsIn(playtest: Playtest): string[] {
  return playtestFindings(playtest).flatMap(({ kind, text }) => (kind === "problem" ? [text] : []));
}
