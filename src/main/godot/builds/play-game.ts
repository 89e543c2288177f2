import { readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { z } from "zod";
import type { Design } from "../../../shared/design/design.ts";
import type { RUN_GAME_INPUT } from "../../../shared/tools/build.ts";
import type { StateInput } from "../../../shared/tools/play.ts";
import { exists, placeInside, removeData } from "../../games/files.ts";
import type { PicturePool } from "../../imaging/pool.ts";
import { type Finding, shape } from "../../playtest/finding.ts";
import { measurePlaytest } from "../../playtest/measure.ts";
import type { Playtest } from "../../playtest/record.ts";
import { checkReplay, hashArgs, playToEnd, runEnding } from "../../playtest/replay.ts";
import { formatPlaytest, playtestFindings } from "../../playtest/report.ts";
import { gameOutput, isMoment, type MarkedShot, parseRunOutput } from "../markers.ts";
import type { Shot, WorkspaceRun } from "../runs/play.ts";
import {
  buildRunArgs,
  runSeed,
  type Scenario,
  type ScenarioResult,
  scenarioFromTool,
  scenarioResult,
  writeScenario,
} from "../runs/scenario.ts";
import type { GameWorkspace } from "../workspace.ts";

export type PlayRequest = z.infer<typeof RUN_GAME_INPUT>;

export type PlayResult = WorkspaceRun & {
  /** What the partner reads, and the findings in it. */
  report: string;
  findings: Finding[];
  seed: number;
  /** The end of the run in windows of other shapes, side by side. */
  shapes?: { names: string[]; path: string };
  events: Record<string, unknown>[];
  /** How often each kind of event came. */
  eventCounts: Record<string, number>;
  /** The run's log. */
  runs: Record<string, unknown>[];
  scenario?: ScenarioResult;
};

/** The shapes of the window in which the screen is looked at, too. */
const ASPECTS = ["16:9", "16:10", "21:9"];
const MOST_SHOTS = 5;
const LIMIT = { drawn: 60, unseen: 120 };

/** Plays the game by script and measures what came of it. It throws only for a scenario that isn't valid. */
export async function playGame(
  workspace: GameWorkspace,
  request: PlayRequest,
  design: Design,
  pictures: Pick<PicturePool, "run">,
): Promise<PlayResult> {
  const scenario = request.scenario && validScenario(request.scenario, request);
  const scene = scenario?.start?.scene;
  if (scene !== undefined && !(await exists(join(workspace.dir, scene.replace("res://", ""))))) {
    throw new Error(`The scenario isn't valid: start.scene: there is no ${scene}`);
  }
  const scenarioPath = scenario && (await writeScenario(workspace.dir, scenario));
  try {
    return await play(workspace, request, design, pictures, scenario, scenarioPath);
  } finally {
    // Years of play-tests would leave thousands. One that another program holds may stay.
    if (scenarioPath !== undefined) await removeData(scenarioPath).catch(() => {});
  }
}

async function play(
  workspace: GameWorkspace,
  request: PlayRequest,
  design: Design,
  pictures: Pick<PicturePool, "run">,
  scenario?: Scenario,
  scenarioPath?: string,
): Promise<PlayResult> {
  const { inputs, replay, start, screenshots: asked = [] } = request;
  const seconds = scenario?.seconds ?? Math.min(request.seconds, asked.length > 0 ? LIMIT.drawn : LIMIT.unseen);
  const screenshots = asked.length === 0 && scenario?.render ? [seconds] : asked;
  const seed = runSeed({ ...(request.seed !== undefined && { seed: request.seed }), ...(scenario && { scenario }) });
  const extraArgs = buildRunArgs({
    seed,
    ...(request.state && { state: stateOf(request.state) }),
    ...(start !== undefined && { start }),
    ...(screenshots.length > 0 && { aspects: ASPECTS }),
    ...(scenarioPath !== undefined && { scenarioPath }),
  });
  const scene = scenario?.start?.scene;
  const options = { seconds, screenshots, extraArgs, scene, ...(inputs && { inputs }) };

  const run = await playToEnd(workspace, { ...options, extraArgs: [...extraArgs, ...(replay ? hashArgs() : [])] });
  const markers = parseRunOutput(run.raw);
  const [shots, probes] = await Promise.all([
    ownOf(workspace.dir, markers.shots),
    ownOf(workspace.dir, markers.probes),
  ]);
  const played = scenario && scenarioResult(scenario, run, seed);
  const playtest: Playtest = {
    ...(await measurePlaytest(workspace.dir, design, { ...markers, shots, probes }, pictures, run.heard)),
    finished: run.finished,
    seconds: run.finished ? Number(markers.end?.t ?? seconds) : seconds, // a scenario is over with its last step
    errors: run.errors,
    ...(played && { scenario: played }),
    ...(!run.finished && { ended: runEnding(run, markers) }),
    ...(replay && run.finished && (await checkReplay(workspace, options, run))),
  };
  const title = request.scenario?.title ?? start;
  const shapes = await otherShapes(playtest.screens, shots, pictures);
  return {
    ...run,
    report: formatPlaytest(playtest, title ? { title } : {}),
    findings: playtestFindings(playtest),
    output: gameOutput(run.raw),
    screenshots: shots
      .filter(({ name }) => isMoment(name))
      .slice(0, MOST_SHOTS)
      .map(({ t, path }): Shot => ({ t, path })),
    ...(shapes && { shapes }),
    seed: markers.seed ?? seed,
    events: markers.events,
    eventCounts: markers.eventCounts,
    runs: markers.runs,
    ...(played && { scenario: played }),
  };
}

/** The game says where its pictures are, and its code isn't ours: other files of the user's are none of the AI's business. */
async function ownOf<Shown extends { path: string }>(game: string, shown: readonly Shown[]): Promise<Shown[]> {
  const places = await Promise.all(shown.map(({ path }) => placeInside(game, path)));
  return shown.filter((_, index) => places[index] !== null);
}

const SHAPE_PIXELS = 560;

/** What players with other screens see, in one small picture: what is measured there are only texts and buttons. */
async function otherShapes(
  screens: Playtest["screens"],
  shots: readonly MarkedShot[],
  pictures: Pick<PicturePool, "run">,
): Promise<PlayResult["shapes"]> {
  const own = screens.find(({ shot }) => shot === "end");
  const others = screens.flatMap(({ shot, window }) => {
    const path = shots.find(({ name }) => name === shot)?.path;
    const name = shape(window);
    return !isMoment(shot) && path !== undefined && own && name !== shape(own.window) ? [{ name, path }] : [];
  });
  const [first] = others;
  if (!first) return undefined;
  try {
    const files = await Promise.all(others.map(({ path }) => readFile(path)));
    const path = join(dirname(first.path), "shapes.png");
    await writeFile(path, await pictures.run("boardSheet", files, SHAPE_PIXELS));
    return { names: others.map(({ name }) => name), path };
  } catch {
    return undefined; // a picture that can't be read is one less to look at
  }
}

function validScenario(told: NonNullable<PlayRequest["scenario"]>, { seconds, screenshots }: PlayRequest): Scenario {
  const render = told.render || (screenshots?.length ?? 0) > 0 || told.steps.some((step) => step.do === "shot");
  const state = Object.entries(stateOf(told.start?.state ?? [])).map(([key, value]) => ({ key, value }));
  const read = scenarioFromTool({
    ...told,
    render,
    seconds: Math.min(seconds, render ? LIMIT.drawn : LIMIT.unseen),
    ...(told.start && { start: { ...told.start, state } }),
  });
  if (!read.ok) throw new Error(read.error);
  return read.scenario;
}

/** Values are told as JSON; what isn't JSON is a text. */
export function stateOf(pairs: z.infer<typeof StateInput>): Record<string, unknown> {
  return Object.fromEntries(
    pairs.map(({ key, value }) => {
      try {
        return [key, JSON.parse(value)];
      } catch {
        return [key, value];
      }
    }),
  );
}
