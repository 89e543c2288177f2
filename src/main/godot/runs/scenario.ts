/*
 * Turns loose input into a checked play-test, writes it to a file for the game's harness, and
 * judges the run from what it printed. `scenarioFromTool` tidies the input before the `Scenario`
 * schema parses it, `writeScenario` stores the result, and `buildRunArgs` can hand that file's
 * path to the harness as a flag. After the run, `scenarioResult` weighs the markers in the raw
 * output together with the run's own errors. Nothing is kept between the calls.
 */
import { randomInt, randomUUID } from "node:crypto";
import { z } from "zod";
import { isRecord, recordOf } from "../../../shared/record.ts";
import { writeJson } from "../../games/files.ts";
import { dataPath } from "../../games/game-folder.ts";
import { isMoment, parseRunOutput } from "../markers.ts";
import type { Shot, WorkspaceRun } from "./play.ts";

const Hold = z.number().min(0).max(10).default(0.1);
const Expression = z.string().min(1).max(300);
const Label = z.string().max(80).optional();

const ScenarioStep = z.discriminatedUnion("do", [
  z.object({ do: z.literal("press"), action: z.string().min(1), hold: Hold }),
  z.object({ do: z.literal("key"), key: z.string().min(1), hold: Hold }),
  z.object({ do: z.literal("click"), at: z.tuple([z.number(), z.number()]) }),
  z.object({ do: z.literal("wait"), seconds: z.number().min(0).max(60) }),
  z.object({
    do: z.literal("wait_until"),
    expr: Expression,
    timeout: z.number().min(0.1).max(60),
    label: Label,
  }),
  z.object({ do: z.literal("expect"), expr: Expression, label: Label }),
  z.object({ do: z.literal("shot"), label: z.string().max(40).optional() }),
]);

/**
 * From 0 to 2147483647, the same range that `runSeed` gives.
 */
const Seed = z
  .int()
  .min(0)
  .max(2 ** 31 - 1);

/** A scripted play-test, as the game's harness reads it from a file. */
export const Scenario = z
  .object({
    id: z.string().regex(/^[a-z0-9][a-z0-9_-]{1,60}$/, "must be lower case, such as shop-opens"),
    title: z.string().max(120),
    feature: z.string().optional(),
    seed: Seed.optional(),
    start: z
      .object({
        scene: z.string().startsWith("res://").optional(),
        level: z.string().optional(),
        entry: z.string().optional(),
        state: z.record(z.string(), z.unknown()).optional(),
      })
      .optional(),
    /** The longest it may run. */
    seconds: z.number().min(1).max(120).default(20),
    /** It takes pictures, and needs a window for them. */
    render: z.boolean().default(false),
    steps: z.array(ScenarioStep).min(1).max(200),
    status: z.enum(["active", "quarantined"]).default("active"),
    quarantineReason: z.string().optional(),
  })
  .refine(({ render, seconds }) => !render || seconds <= 60, {
    path: ["seconds"],
    message: "a rendering scenario runs at most 60 seconds",
  });
export type Scenario = z.infer<typeof Scenario>;

/** A scenario as the partner writes it down, with whatever its steps need filled in. */
export function scenarioFromTool(
  input: Record<string, unknown>,
): { ok: true; scenario: Scenario } | { ok: false; error: string } {
  // Each step loses its null fields, so that defaults can apply: a press with `hold: null` is held
  // for 0.1 seconds. Steps that are no list go on as they are, for the schema to refuse.
  const steps = Array.isArray(input.steps) ? input.steps.map(present) : input.steps;
  // `state` is taken out because it comes as a list of key and value pairs here, while the schema
  // wants a record.
  const { state, ...start } = present(input.start);
  const pairs = Array.isArray(state) ? state.map(recordOf) : [];
  // The order matters: the input may replace `id` and `title`, but not what follows it. One `shot`
  // step sets `render` to true whatever the input says, and with it the limit of 60 seconds, so 90
  // seconds with a picture are refused.
  const read = Scenario.safeParse({
    id: "run",
    title: "run_game scenario",
    ...present(input),
    ...(Array.isArray(steps) && steps.some((step) => step.do === "shot") && { render: true }),
    ...(isRecord(input.start) && {
      start: {
        ...start,
        ...(pairs.length > 0 && { state: Object.fromEntries(pairs.map(({ key, value = null }) => [key, value])) }),
      },
    }),
    steps,
  });
  if (read.success) return { ok: true, scenario: read.data };
  // Six problems at most, each with its place, such as `steps.2.action`. One without a path is put
  // down to the scenario as a whole.
  const told = read.error.issues.slice(0, 6).map(({ path, message }) => `${path.join(".") || "scenario"}: ${message}`);
  return { ok: false, error: `The scenario isn't valid: ${told.join("; ")}` };
}

/**
 * Leaves out null and undefined fields, at the top level only. An optional field of the schema
 * takes undefined but not null; 0, false and "" stay.
 */
function present(value: unknown): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(recordOf(value)).filter(([, field]) => field !== undefined && field !== null),
  );
}

/** Gives the file that the game reads the scenario from. */
export async function writeScenario(gameFolder: string, scenario: Scenario): Promise<string> {
  // The random part keeps two runs of one scenario from sharing a file. The pattern for `id`
  // allows no slash or dot, so the name can't lead to another folder.
  const file = dataPath(gameFolder, "runs", `${scenario.id}-${randomUUID().slice(0, 8)}.json`);
  await writeJson(file, scenario);
  return file;
}

export type RunStart = {
  seed?: number;
  /** Values for the game's state hook. */
  state?: Record<string, unknown>;
  /** A level, or a level, ":" and an entry. */
  start?: string;
  /** Shapes of the window, such as "16:9". */
  aspects?: readonly string[];
  scenarioPath?: string;
};

/** The harness's flags for how a run begins. */
export function buildRunArgs({ seed, state = {}, start = "", aspects = [], scenarioPath }: RunStart): string[] {
  // What isn't given becomes false and is filtered out. The seed is compared with undefined, so
  // that 0 still gives a flag.
  return [
    seed !== undefined && `--plumora-seed=${seed}`,
    Object.keys(state).length > 0 && `--plumora-state=${JSON.stringify(state)}`,
    start.trim() !== "" && `--plumora-start=${start.trim()}`,
    aspects.length > 0 && `--plumora-aspects=${aspects.join(",")}`,
    scenarioPath !== undefined && `--plumora-scenario=${scenarioPath}`,
  ].filter((flag) => flag !== false);
}

/** The seed that was asked for, one that is always the same for a scenario, or any. */
export function runSeed({ seed, scenario }: { seed?: number; scenario?: Pick<Scenario, "seed"> } = {}): number {
  // Clears the sign bit, which keeps any number in the schema's range: -1 becomes 2147483647.
  if (seed !== undefined) return seed & 0x7fffffff;
  // The upper bound of `randomInt` is excluded, so 2147483647 is the highest here too.
  return scenario ? (scenario.seed ?? 1) : randomInt(2 ** 31);
}

export type ScenarioResult = {
  id: string;
  ok: boolean;
  seed: number;
  /** Seconds of the game. */
  durationS: number;
  finished: boolean;
  expects: Record<string, unknown>[];
  timeouts: Record<string, unknown>[];
  startProblem?: string;
  errors: string[];
  events: Record<string, unknown>[];
  shots: (Shot & { label?: string })[];
};

export function scenarioResult({ id }: Scenario, run: WorkspaceRun, seed: number): ScenarioResult {
  const { start, result, end, expects, timeouts, events, shots: all, seed: reported } = parseRunOutput(run.raw);
  // If no picture's name passes `isMoment`, the result falls back on the run's own list, which has
  // no labels.
  const shots = all.filter(({ name }) => isMoment(name));
  // A start that reports failure counts even without a reason, hence the fixed text. Otherwise the
  // result marker may still name a problem.
  const failed = start?.ok === false ? (start.problem ?? "the start failed") : result?.start_problem;
  // The end marker alone isn't enough: the harness must have given its result too.
  const finished = run.finished && result !== undefined;
  // All of it must hold for `ok`: one error, timeout or failed expectation spoils it. A scenario
  // without expectations can pass, since `every` is true for an empty list.
  return {
    id,
    ok:
      finished && !failed && run.errors.length === 0 && timeouts.length === 0 && expects.every(({ ok }) => ok === true),
    seed: reported ?? seed,
    durationS: typeof end?.t === "number" ? end.t : 0,
    finished,
    expects,
    timeouts,
    ...(failed ? { startProblem: `${failed}` } : {}),
    errors: run.errors,
    events,
    shots: shots.length > 0 ? shots.map(({ t, path, name }) => ({ t, path, label: name })) : run.screenshots,
  };
}
